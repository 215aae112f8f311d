/*
 * Forwards invalidation, updating, preflighting and picture capture for movies and tracks through
 * enter to the _priv functions.
 */
#include "kinemo/movie_pictures.h"
#include "entry/enter.h"
#include "movie/movie_pictures.h"

OSErr InvalidateMovieRegion(Movie movie, RgnHandle region) {
  return enter(InvalidateMovieRegion_priv, movie, region);
}
OSErr UpdateMovie(Movie movie) { return enter(UpdateMovie_priv, movie); }
// Flags go in signed and come back unsigned, so a result with bit 31 set reads as 2147483648 or
// more, not as a negative number.
OSErr PreflightMovie(Movie movie, Track track, std::int32_t flags, std::uint32_t* outFlags) {
  return enter(PreflightMovie_priv, movie, track, flags, outFlags);
}
PicHandle GetMoviePict(Movie movie, TimeValue time) { return enter(GetMoviePict_priv, movie, time); }
PicHandle GetMoviePosterPict(Movie movie) { return enter(GetMoviePosterPict_priv, movie); }
PicHandle GetTrackPict(Track track, TimeValue time) { return enter(GetTrackPict_priv, track, time); }
void ShowMoviePoster(Movie movie) { enter(ShowMoviePoster_priv, movie); }
