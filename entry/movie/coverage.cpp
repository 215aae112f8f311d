/*
 * Public entry points for a movie's drawing targets, callbacks and color table. Each one hands its
 * _priv counterpart and the untouched arguments to enter and returns what enter yields, so no
 * argument is checked at this level. Changing a parameter list here therefore means looking at the
 * matching _priv function as well.
 */
#include "kinemo/coverage.h"
#include "entry/enter.h"
#include "movie/coverage.h"

OSErr SetMovieCompositeBufferFlags(Movie movie, std::uint32_t flags) {
  return enter(SetMovieCompositeBufferFlags_priv, movie, flags);
}
OSErr GetMovieCompositeBufferFlags(Movie movie, std::uint32_t* flags) {
  return enter(GetMovieCompositeBufferFlags_priv, movie, flags);
}
void SetMovieBufferGWorld(Movie movie, GWorldPtr world, GDHandle device) {
  return enter(SetMovieBufferGWorld_priv, movie, world, device);
}
void SetTrackGWorld(Track track, GWorldPtr world, GDHandle device, TrackTransferUPP transfer, Word refCon) {
  return enter(SetTrackGWorld_priv, track, world, device, transfer, refCon);
}
std::int16_t GetMovieMaxBitDepth(Movie movie, Track track, GDHandle* device) {
  return enter(GetMovieMaxBitDepth_priv, movie, track, device);
}
// uncover stands before cover and both have the same type, so a swapped pair would compile and go
// unnoticed. GetMovieCoverProcs keeps the same order.
void SetMovieCoverProcs(Movie movie, MovieRgnCoverUPP uncover, MovieRgnCoverUPP cover, Word refCon) {
  return enter(SetMovieCoverProcs_priv, movie, uncover, cover, refCon);
}
OSErr GetMovieCoverProcs(Movie movie, MovieRgnCoverUPP* uncover, MovieRgnCoverUPP* cover, Word* refCon) {
  return enter(GetMovieCoverProcs_priv, movie, uncover, cover, refCon);
}
void SetMovieDrawingCompleteProc(Movie movie, std::uint32_t flags, MovieDrawingCompleteUPP procedure,
                                 Word refCon) {
  return enter(SetMovieDrawingCompleteProc_priv, movie, flags, procedure, refCon);
}
OSErr SetMovieColorTable(Movie movie, CTabHandle colors) {
  return enter(SetMovieColorTable_priv, movie, colors);
}
OSErr GetMovieColorTable(Movie movie, CTabHandle* colors) {
  return enter(GetMovieColorTable_priv, movie, colors);
}
