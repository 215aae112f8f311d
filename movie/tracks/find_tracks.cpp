// Finding a movie's tracks, and calling something for all of them.
#include <algorithm>
#include <cstddef>

#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_walk.h"
#include "movie/valid.h"

namespace {

// Calls the procedure for each track, also after a failure.
template <typename Procedure>
OSErr forEachTrack(Movie movie, Procedure procedure) {
  if (!isValid(movie)) return invalidMovie;
  OSErr first = noErr;
  // The procedure may add, remove or reorder tracks, which a plain index would not survive; the
  // walk finds its place again each time.
  for (TrackWalk walk(movie); const Track track = walk.next();) {
    const OSErr error = procedure(track);
    // Later errors do not replace the first one.
    if (first == noErr) first = error;
  }
  return recorded(first);
}

// A handler that fails to answer counts as not having the characteristic.
bool hasCharacteristic(ComponentInstance handler, OSType characteristic) {
  bool has = false;
  return MediaHasCharacteristic(handler, characteristic, &has) == noErr && has;
}

}  // namespace

// Finds its place again by the tracks themselves: behind the latest one, else at the one that
// followed it, else at the same index. With A, B and C, removing A after its turn leaves B and C;
// A is not found, B is, and so B comes next.
Track TrackWalk::next() {
  // The movie can go away between two calls, which ends the walk.
  if (!isMovie(movie_)) return nullptr;
  const Track* const tracks = (*movie_)->tracks;
  const std::ptrdiff_t count = (*movie_)->trackCount;
  // Gives the count for a track that is not in the list.
  const auto find = [&](Track track) { return std::find(tracks, tracks + count, track) - tracks; };
  if (latest_) {
    const bool isWhereItWas = place_ < count && tracks[place_] == latest_;
    if (const std::ptrdiff_t latest = isWhereItWas ? place_ : find(latest_); latest < count) {
      place_ = latest + 1;
    } else if (const std::ptrdiff_t following = find(following_); following < count) {
      place_ = following;
    }
  }
  // The following track is noted now, because it could no longer be told from the list once the
  // latest one is removed.
  latest_ = place_ < count ? tracks[place_] : nullptr;
  following_ = place_ + 1 < count ? tracks[place_ + 1] : nullptr;
  return latest_;
}

OSErr ForEachTrack_priv(Movie movie, TrackProc procedure, Word refCon) {
  return forEachTrack(movie, [&](Track track) { return procedure(track, refCon); });
}

// A track without media counts as a success and does not end the loop.
OSErr ForEachMedia_priv(Movie movie, MediaProc procedure, Word refCon) {
  return forEachTrack(movie, [&](Track track) {
    return (*track)->media ? procedure((*track)->media, refCon) : OSErr{noErr};
  });
}

// A disabled track's handler is not told.
OSErr tellMediaActiveChanged(Track track, Word active) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler || !((*track)->versionFlags & trackEnabled)) return noErr;
  return static_cast<OSErr>(MediaEnable(handler, active.to<bool>()));
}

Track GetMovieIndTrack_priv(Movie movie, std::int32_t index) {
  if (!isValid(movie)) return nullptr;
  if (index >= 1 && index <= (*movie)->trackCount) return (*movie)->tracks[index - 1];
  RSetMoviesError_priv(noTrackAtIndex);
  return nullptr;
}

// Checks neither the movie nor records an error, so the movie must be valid; GetMovieTrack_priv
// does both.
Track PrivateGetMovieTrack_priv(Movie movie, std::int32_t trackID) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    if ((*track)->trackID == trackID) return track;
  }
  return nullptr;
}

Track GetMovieTrack_priv(Movie movie, std::int32_t trackID) {
  if (!isValid(movie)) return nullptr;
  Track track = PrivateGetMovieTrack_priv(movie, trackID);
  if (!track) RSetMoviesError_priv(noTrackWithID);
  return track;
}

// The index counts from 1 and only among the matching tracks, not among all tracks of the movie.
Track GetMovieIndTrackType_priv(Movie movie, std::int32_t index, OSType type, std::int32_t flags) {
  if (!isValid(movie)) return nullptr;
  const bool byType = flags & matchesMediaType, byCharacteristic = flags & matchesMediaCharacteristic;
  if (index == 0 || type == 0 || flags == 0 || (byType && byCharacteristic)) {
    RSetMoviesError_priv(paramErr);
    return nullptr;
  }
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    const std::uint32_t trackFlags = (*track)->versionFlags;
    Media media = (*track)->media;
    // The track must be used in the movie's present mode: its flags and playMode have to share a
    // bit. Tracks without media are passed over, as the tests below read it.
    if (!media || !(trackFlags & static_cast<std::uint32_t>((*movie)->playMode)) ||
        ((flags & onlyEnabledTracks) && !(trackFlags & trackEnabled))) {
      continue;
    }
    // If the flags ask for neither type nor characteristic, nothing matches and the result is
    // null, with no error recorded here.
    const bool matches = byType             ? (*media)->handlerDesc.subType == type
                         : byCharacteristic ? hasCharacteristic((*media)->handler, type)
                                            : false;
    // Only a match lowers the index, so 2 reaches 0 at the second matching track.
    if (matches && --index == 0) return track;
  }
  return nullptr;
}

// Counts down from the last track, so a track that is not in the list ends at 0. The track is read
// without a check and must exist.
std::int32_t FindTrackIndex_priv(Track track) {
  Movie movie = (*track)->movie;
  if (!isMovie(movie)) return 0;
  std::int32_t index = (*movie)->trackCount;
  while (index > 0 && (*movie)->tracks[index - 1] != track) --index;
  return index;
}
