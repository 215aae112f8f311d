/*
 * Public calls for editing by selection and for the scrap, each handed through enter to its _priv
 * counterpart. Copying and cutting return a movie, which has the type that PasteMovieSelection
 * takes as its source; pasting and clearing return nothing.
 */
#include "kinemo/clipboard.h"

#include "editing/clipboard.h"
#include "entry/enter.h"

Movie CopyMovieSelection(Movie movie) { return enter(CopyMovieSelection_priv, movie); }
Movie CutMovieSelection(Movie movie) { return enter(CutMovieSelection_priv, movie); }
void PasteMovieSelection(Movie movie, Movie source) { enter(PasteMovieSelection_priv, movie, source); }
void ClearMovieSelection(Movie movie) { enter(ClearMovieSelection_priv, movie); }

void PutMovieOnScrap(Movie movie, std::uint32_t flags) { enter(PutMovieOnScrap_priv, movie, flags); }
Movie NewMovieFromScrap(std::uint32_t flags) { return enter(NewMovieFromScrap_priv, flags); }
Component IsScrapMovie(Track track) { return enter(IsScrapMovie_priv, track); }
void PasteHandleIntoMovie(Handle data, OSType type, Movie movie, std::uint32_t flags,
                          ComponentInstance importer) {
  enter(PasteHandleIntoMovie_priv, data, type, movie, flags, importer);
}
