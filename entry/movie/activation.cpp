#include "kinemo/activation.h"

#include "entry/enter.h"
#include "movie/activation.h"

void SetMovieActive(Movie movie, bool active) { return enter(SetMovieActive_priv, movie, active); }
void PlayMoviePreview(Movie movie, MoviePreviewCallOutUPP callOut, Word refCon) {
  return enter(PlayMoviePreview_priv, movie, callOut, refCon);
}
OSErr PrerollMovie(Movie movie, TimeValue time, Fixed rate) {
  return enter(PrerollMovie_priv, movie, time, rate);
}
OSErr PrePrerollMovie(Movie movie, TimeValue time, Fixed rate, PrePrerollCompleteUPP completion,
                      Word refCon) {
  return enter(PrePrerollMovie_priv, movie, time, rate, completion, refCon);
}
void AbortPrePrerollMovie(Movie movie, OSErr error) { return enter(AbortPrePrerollMovie_priv, movie, error); }
