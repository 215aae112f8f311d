#include "kinemo/clipboard.h"

#include "editing/clipboard.h"
#include "entry/enter_movie.h"

Movie CopyMovieSelection(Movie movie) { return enterMovie(CopyMovieSelection_priv, movie); }
Movie CutMovieSelection(Movie movie) { return enterMovie(CutMovieSelection_priv, movie); }
void PasteMovieSelection(Movie movie, Movie source) { enterMovie(PasteMovieSelection_priv, movie, source); }
void ClearMovieSelection(Movie movie) { enterMovie(ClearMovieSelection_priv, movie); }

void PutMovieOnScrap(Movie movie, std::uint32_t flags) { enter(PutMovieOnScrap_priv, movie, flags); }
Movie NewMovieFromScrap(std::uint32_t flags) { return enter(NewMovieFromScrap_priv, flags); }
Component IsScrapMovie(Track track) { return enter(IsScrapMovie_priv, track); }
void PasteHandleIntoMovie(Handle data, OSType type, Movie movie, std::uint32_t flags,
                          ComponentInstance importer) {
  enterMovie(PasteHandleIntoMovie_priv, data, type, movie, flags, importer);
}
