/*
 * Forwards requests to load a time range of a movie, track or media into memory, and the query for
 * missing components, through enter.
 */
#include "kinemo/loading.h"

#include "entry/enter.h"
#include "movie/loading.h"

// The range is a start and a length, not a start and an end: the span from 600 to 900 is passed as
// 600 and 300.
OSErr LoadMovieIntoRam(Movie movie, TimeValue time, TimeValue duration, std::uint32_t flags) {
  return enter(LoadMovieIntoRam_priv, movie, time, duration, flags);
}
OSErr LoadTrackIntoRam(Track track, TimeValue time, TimeValue duration, std::uint32_t flags) {
  return enter(LoadTrackIntoRam_priv, track, time, duration, flags);
}
OSErr LoadMediaIntoRam(Media media, TimeValue time, TimeValue duration, std::uint32_t flags) {
  return enter(LoadMediaIntoRam_priv, media, time, duration, flags);
}
OSErr KMGetMovieMissingComponents(Movie movie, MRDictionaryRef options, MRArrayRef* missing) {
  return enter(KMGetMovieMissingComponents_priv, movie, options, missing);
}
