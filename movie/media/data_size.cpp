/*
 * Adds up the data sizes of a movie's tracks over a span of movie time. The two shorter forms ask
 * for all tracks, and the last cuts the sum to 32 bits.
 */
#include "movie/data_size.h"

#include <algorithm>
#include <climits>

#include "editing/editing.h"
#include "movie/records.h"
#include "movie/valid.h"

OSErr GetMovieDataSize64WithFlags(Movie movie, TimeValue start, TimeValue duration, std::int64_t* size,
                                  std::uint32_t flags) {
  if (!size) {
    return recorded(paramErr);
  }
  *size = 0;
  if (!isValid(movie)) return invalidMovie;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    if (flags & enabledTracksOnly && !((*track)->versionFlags & trackEnabled)) continue;
    // Counted in 64 bits, so that a negative start can't overflow. A track of 600 asked from 500
    // for 300 has 100 left, and only those are asked for.
    const TimeValue64 left = TimeValue64{(*track)->duration} - start;
    const auto asked = static_cast<TimeValue>(std::min<TimeValue64>(duration, left));
    std::int64_t ofTrack = 0;
    // A track that is over by start, or whose size can't be told, adds nothing.
    if (left > 0 && asked != 0 && GetTrackDataSize64_priv(track, start, asked, &ofTrack) == noErr) {
      *size += ofTrack;
    }
  }
  return noErr;
}

OSErr GetMovieDataSize64_priv(Movie movie, TimeValue start, TimeValue duration, std::int64_t* size) {
  return GetMovieDataSize64WithFlags(movie, start, duration, size, 0);
}

std::int32_t GetMovieDataSize_priv(Movie movie, TimeValue start, TimeValue duration) {
  std::int64_t size = 0;
  if (GetMovieDataSize64_priv(movie, start, duration, &size) != noErr) return 0;
  return static_cast<std::int32_t>(std::min<std::int64_t>(size, INT_MAX));
}
