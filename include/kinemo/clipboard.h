// The edit commands of a movie player, and movies on the clipboard.
//
// The commands work on a movie's selection. A new movie that one answers is the caller's. It refers to the
// data of the movie that it comes from.
#pragma once

#include "host/components.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

// For PutMovieOnScrap.
enum : std::uint32_t { movieScrapDontZeroScrap = 0x1, movieScrapOnlyPutMovie = 0x2 };
// For PasteHandleIntoMovie.
enum : std::uint32_t { pasteInParallel = 0x1, showUserSettingsDialog = 0x2 };

extern "C" {

// NULL after an error.
Movie CopyMovieSelection(Movie movie);
Movie CutMovieSelection(Movie movie);
// The source takes the place of the selection, and is selected then.
void PasteMovieSelection(Movie movie, Movie source);
void ClearMovieSelection(Movie movie);

// Puts the movie on the clipboard with a picture of what it shows now, in place of what is there.
void PutMovieOnScrap(Movie movie, std::uint32_t flags);
// noTypeErr when there is none.
Movie NewMovieFromScrap(std::uint32_t flags);
// The importer that can take what is on the clipboard, or NULL; with a track only one for its media.
Component IsScrapMovie(Track track);

// Lets an importer put data of some type into the movie, in place of the selection; or beside what is there,
// and then it gets the length of the selection. Without a handle the data is that of the clipboard. Importer
// and, for the clipboard, type may be 0: then the library chooses. noHandlerFound when there is no importer.
void PasteHandleIntoMovie(Handle data, OSType type, Movie movie, std::uint32_t flags,
                          ComponentInstance importer);

}  // extern "C"
