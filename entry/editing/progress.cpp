/*
 * Sets, reads and calls the progress procedure of a movie, which enter keeps meanwhile.
 */
#include "kinemo/progress.h"

#include "editing/progress.h"
#include "entry/enter.h"

void SetMovieProgressProc(Movie movie, MovieProgressUPP procedure, Word refCon) {
  enter(SetMovieProgressProc_priv, movie, procedure, refCon);
}
// For a refused movie neither pointer is written.
void GetMovieProgressProc(Movie movie, MovieProgressUPP* procedure, Word* refCon) {
  enter(GetMovieProgressProc_priv, movie, procedure, refCon);
}
OSErr CallKMProgressProc(Movie movie, std::uint32_t amount) {
  return enter(CallKMProgressProc_priv, movie, amount);
}
