// Changing all tracks of a movie at once.
#include "editing/coming_media.h"
#include "editing/editing.h"
#include "editing/track_pairs.h"
#include "movie/movie_settings.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

// From the last track to the first; when one fails, none is changed. One that still grows has yet to come to that time.
template <typename Action>
OSErr forEachTrackLongerThan(Movie movie, TimeValue time, Action action) {
  return editAsWhole(movie, [&] {
    return editTracksOf(movie, [&](Track track) {
      return (*track)->duration <= time && !isExpectingMedia(track) ? OSErr{noErr} : action(track);
    });
  });
}

}  // namespace

OSErr InsertEmptyMovieSegment_priv(Movie movie, TimeValue time, TimeValue duration) {
  if (!isValid(movie)) return invalidMovie;
  if (duration < 0) return recorded(badDuration);
  if (time < 0 || time >= (*movie)->duration) return recorded(noSampleAtTime);
  return forEachTrackLongerThan(
      movie, time, [&](Track track) { return InsertEmptyTrackSegment_priv(track, time, duration); });
}

OSErr DeleteMovieSegment_priv(Movie movie, TimeValue time, TimeValue duration) {
  if (!isValid(movie)) return invalidMovie;
  const OSErr error = forEachTrackLongerThan(
      movie, -1, [&](Track track) { return DeleteTrackSegment_priv(track, time, duration); });
  if (error == noErr && isMovie(movie)) keepTimesInMovie(movie);
  return error;
}

OSErr ScaleMovieSegment_priv(Movie movie, TimeValue time, TimeValue oldDuration, TimeValue newDuration) {
  if (!isValid(movie)) return invalidMovie;
  const OSErr error = forEachTrackLongerThan(movie, time, [&](Track track) {
    return ScaleTrackSegment_priv(track, time, oldDuration, newDuration);
  });
  if (error == noErr && isMovie(movie)) keepTimesInMovie(movie);
  return error;
}
