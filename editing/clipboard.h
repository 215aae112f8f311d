// Cutting, copying and pasting inside the library. The calls that clients have too are described in
// kinemo/clipboard.h.
#pragma once

#include <memory>

#include "editing/progress.h"
#include "host/components.h"
#include "movie/movie.h"

Movie CopyMovieSelection_priv(Movie movie);
Movie CutMovieSelection_priv(Movie movie);
// For either operation; also a cut leaves the movie as it is.
Movie LocalCopyMovieSelection_priv(Movie movie, ProgressOperation operation);
void PasteMovieSelection_priv(Movie movie, Movie source);
[[nodiscard]] OSErr ClearMovieSelection_priv(Movie movie);
// Disposes of tracks that play nothing at all.
void removeUnusedTracks_priv(Movie movie);
// A clip lasts as long as what was selected, also where that ends with nothing: the gap comes back with it.
[[nodiscard]] OSErr keepEmptyEnd(Movie clip, TimeValue duration);

// The clipboard belongs to the main threads of programs.
bool mayUseClipboard();
[[nodiscard]] OSErr PutMovieOnScrap_priv(Movie movie, std::uint32_t flags);
// The files of the movie that this program has last put on the clipboard, if it was stored in these bytes;
// else NULL.
std::shared_ptr<const HeldFiles> filesOfClip(Handle stored);
// -102 when there is no movie on the clipboard.
[[nodiscard]] OSErr NewMovieFromScrapPriv(Movie* movie, std::uint32_t flags,
                                          const MovieCreationOptions* options);
Movie NewMovieFromScrap_priv(std::uint32_t flags);
Component IsScrapMovie_priv(Track track);
void PasteHandleIntoMovie_priv(Handle data, OSType type, Movie movie, std::uint32_t flags,
                               ComponentInstance importer);
