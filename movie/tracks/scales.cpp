// Times in the scales of movies and media.
#include "host/fixed.h"
#include "kinemo/arithmetic.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/time_scale.h"

namespace {

// Converts times between the scales of movies and media. A track counts in the scale of its movie,
// so the way leads from media to track to movie, and each link must exist because nothing here
// checks it.
Movie movieOf(Track track) { return (*track)->movie; }
Movie movieOf(Media media) { return movieOf((*media)->track); }

TimeValue converted(TimeValue value, TimeScale from, TimeScale to) {
  return static_cast<TimeValue>(convertedToScale(value, from, to));
}

}  // namespace

TimeValue64 trackToMediaTime(Track track, TimeValue64 value, Fixed rate) {
  return playedDuration(value, (*movieOf(track))->timeScale, (*(*track)->media)->timeScale, rate);
}

TimeValue64 mediaToTrackTime(Media media, TimeValue64 value, Fixed rate) {
  const TimeScale mediaScale = (*media)->timeScale, movieScale = (*movieOf(media))->timeScale;
  // A rate of 0 counts as normal speed, which also keeps it from becoming the divisor below.
  if (rate == 0 || rate == fixedOne) return convertedToScale(value, mediaScale, movieScale);
  wide time = value;
  std::uint32_t remainder = 0;
  // Enlarging the value first keeps fractions until the division by the rate, which is enlarged by
  // the same factor. With equal scales, 300 units at double rate give 150.
  CompMulDivTrunc(&time, fixedOne, 1, &remainder);
  if (movieScale > 0 && mediaScale > 0) CompMulDivTrunc(&time, movieScale, mediaScale, &remainder);
  CompMulDiv(&time, 1, rate);
  return time;
}

TimeValue MediaTimeScaleToMediaTimeScale_priv(Media from, Media to, TimeValue value) {
  return converted(value, (*from)->timeScale, (*to)->timeScale);
}
TimeValue MovieTimeScaleToMediaTimeScale(Movie movie, Media media, TimeValue value) {
  return converted(value, (*movie)->timeScale, (*media)->timeScale);
}
TimeValue MovieTimeScaleToMovieTimeScale_priv(Movie from, Movie to, TimeValue value) {
  return converted(value, (*from)->timeScale, (*to)->timeScale);
}
TimeValue TrackTimeScaleToTrackTimeScale_priv(Track from, Track to, TimeValue value) {
  return MovieTimeScaleToMovieTimeScale_priv(movieOf(from), movieOf(to), value);
}
