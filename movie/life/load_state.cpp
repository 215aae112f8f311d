/*
 * Answers two questions about a movie or track: what is wrong with it, and how far it has loaded.
 * The status calls look for trouble in a fixed order and return the first that counts, while the
 * load state calls start from loadProgressOf and lower its state to the smallest one the media or
 * the monitor report. An invalid movie or track counts as having no error, and an invalid movie as
 * complete.
 */
#include "movie/load_state.h"

#include <algorithm>

#include "host/errors.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/media_handlers.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"
#include "moviefile/other_atoms.h"

namespace {

// The slowest enabled track decides. Tracks without a handler, the excepted handler and handlers
// that fail to answer are passed over, so a movie with none left counts as complete.
std::int32_t stateOfMedia(Movie movie, ComponentInstance except) {
  std::int32_t state = loadStateComplete;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    std::int32_t answer = loadStateComplete;
    if (!((*track)->versionFlags & trackEnabled) || !handler || handler == except ||
        MediaGetLoadState(handler, &answer) != noErr) {
      continue;
    }
    state = std::min(state, answer);
  }
  return state;
}

// What the movie's monitor knows.
std::int32_t monitoredState(Movie movie) {
  bool needsTable = false;
  // The monitor is asked only for movies that need the table. Here and below a failure counts as
  // complete, so that it can't lower the caller's state.
  if (KMMovieNeedsTimeToExtentTable_priv(movie, &needsTable) != noErr || !needsTable) {
    return loadStateComplete;
  }
  const Owned<KMMovieStatus> status(mvCopyMovieStatusObject(movie));
  std::int32_t state = loadStateComplete;
  const OSErr error = KMMovieStatusGetProperty_priv(status, 'moov', 'ply?', sizeof state, &state, nullptr);
  return error == noErr ? std::min<std::int32_t>(state, loadStateComplete) : loadStateComplete;
}

ComponentResult statusOf(Track track) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  std::int32_t status = 0;
  ComponentResult error = MediaGetStatus(handler, &status);
  // The first answer may be out of date: when followClips returns true the handler is asked again,
  // and the second answer replaces the first.
  if (status != noErr && followClips((*track)->media)) error = MediaGetStatus(handler, &status);
  return error != noErr ? error : status;
}

}  // namespace

ComponentResult GetMovieStatus_priv(Movie movie, Track* problem) {
  // Stays null when the error belongs to the movie as a whole, such as badMovieAtom, so callers
  // must not expect a track with each error.
  if (problem) *problem = nullptr;
  if (!isValid(movie)) return noErr;
  if ((*movie)->loading.status != noErr) return (*movie)->loading.status;
  ComponentResult found = noErr;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    takeBackData(track);
    // A track without its data was disabled when the movie was opened, and is what the user misses.
    const bool isMissed = (*track)->versionFlags & trackEnabled || (*track)->stateFlags & trackIsUnresolved;
    if (!isMissed) continue;
    const ComponentResult status = statusOf(track);
    // A clip that is gone counts for more than one that has only lost its end.
    if (status == noErr || (found != noErr && status != unresolvedDataRef)) continue;
    if (problem) *problem = track;
    found = status;
    // After eofErr the search goes on, since a later track may be worse: eofErr, noErr,
    // unresolvedDataRef gives unresolvedDataRef and the third track. A second eofErr does not
    // replace the first.
    if (found != eofErr) break;
  }
  if (found != noErr) return found;
  if (lacksTracks(movie)) return badMovieAtom;
  if ((*movie)->importing.error != noErr) return (*movie)->importing.error;
  if (const OSErr error = whyMovieDoesNotArrive(movie)) return error;
  if (!isMovie(movie)) return noErr;
  const MovieCoverage& coverage = (*movie)->coverage;
  const bool lacksBuffer =
      coverage.bufferWanted && !coverage.compositeGWorld && !coverage.bufferChangePending;
  return lacksBuffer ? memFullErr : noErr;
}

ComponentResult GetTrackStatus_priv(Track track) { return isValid(track) ? statusOf(track) : noErr; }

std::int32_t PrivateGetMovieLoadState_priv(Movie movie, std::uint32_t flags, ComponentInstance except) {
  if (!isValid(movie)) return loadStateComplete;
  const LoadProgress progress = loadProgressOf(movie, flags, except);
  std::int32_t state = progress.state;
  if (state == loadStateError || !isMovie(movie)) return state;
  if (!(flags & loadStateWithoutMedia)) state = std::min(state, stateOfMedia(movie, except));
  // Comes after the media have had their say: if one of them has lowered the state below playable,
  // playsThrough is not asked.
  if (state == loadStatePlayable && playsThrough(movie, progress)) state = loadStatePlaythroughOK;
  // While nopeValue is set the movie can't count as complete, however much of it is there; lower
  // states pass unchanged.
  return (*movie)->loading.nopeValue != 0 ? std::min<std::int32_t>(state, loadStatePlaythroughOK) : state;
}
std::int32_t GetMovieLoadState_priv(Movie movie) { return PrivateGetMovieLoadState_priv(movie, 0, nullptr); }

std::int32_t PrivateKMGetMoviePlayabilityState_priv(Movie movie) {
  if (!isValid(movie)) return loadStateComplete;
  const LoadProgress progress = loadProgressOf(movie);
  // Unlike the load state, which passes loadStateError on, playability reports a failed movie as
  // complete.
  if (progress.state == loadStateError || !isMovie(movie)) return loadStateComplete;
  const std::int32_t state = progress.state == loadStatePlayable && playsThrough(movie, progress)
                                 ? std::int32_t{loadStatePlaythroughOK}
                                 : progress.state;
  return std::min(state, monitoredState(movie));
}
std::int32_t KMGetMoviePlayabilityState_priv(Movie movie) {
  return PrivateKMGetMoviePlayabilityState_priv(movie);
}
