#include "movie/in_use.h"

#include <atomic>
#include <utility>

#include "foundation/app_globals.h"
#include "foundation/movie_list.h"
#include "foundation/movies_error.h"
#include "foundation/thread_storage.h"
#include "host/service_role.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/time/record.h"
#include "movie/time_callbacks.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

// A callback on the clock's thread has movies in use too.
std::atomic_ref<std::int32_t> usersOf(Movie movie) { return std::atomic_ref((*movie)->users); }
std::atomic_ref<bool> isDisposedLater(Movie movie) { return std::atomic_ref((*movie)->isDisposedLater); }

// That one leaves the tracks to the movie's own thread.
std::vector<Track> tracksInReach(Movie movie) {
  if (IsServiceThread()) return {};
  return {(*movie)->tracks, (*movie)->tracks + (*movie)->trackCount};
}

}  // namespace

MovieInUse::MovieInUse(Movie movie) : MovieInUse(movie, tracksInReach(movie)) {}

MovieInUse::MovieInUse(Track track) : MovieInUse((*track)->movie, {track}) {}

MovieInUse::MovieInUse(Movie movie, std::vector<Track> tracks)
    : movie_(movie), tracks_(std::move(tracks)), isInLibrary_(GetAppGlobals_priv() != nullptr) {
  ++usersOf(movie);
  for (Track track : tracks_) ++(*track)->refCount;
  if (isInLibrary_) ++GetAppGlobals_priv()->enterCount;
}

MovieInUse::~MovieInUse() {
  const MoviesErrorKeeper error;
  for (Track track : tracks_) InternalDisposeTrack_priv(track);
  if (--usersOf(movie_) == 0 && isDisposedLater(movie_).exchange(false)) DisposeMovie_priv(movie_);
  if (isInLibrary_) ExitMovies_priv();
}

bool waitsForItsUsers(Movie movie) {
  isDisposedLater(movie) = true;
  return usersOf(movie) > 0 || !isDisposedLater(movie).exchange(false);
}

namespace {

// Whoever hears that one thing goes may change everything else. So only one goes at a time.
bool disposeOfOneMarked(Movie movie) {
  const auto isMarked = [](auto reference) {
    return reference && std::exchange((*reference)->goesWithNextTurn, false);
  };
  if (isMarked(movie)) return DisposeMovie_priv(movie), true;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if (isMarked(track)) return DisposeMovieTrack_priv(track), true;
    if (isMarked((*track)->media)) return DisposeTrackMedia_priv((*track)->media), true;
  }
  return false;
}

}  // namespace

void disposeOfMarked(KMSyncTask) {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv();) {
    const Movie movie = movieListEntry(index).movie;
    if (!isMovie(movie) || !disposeOfOneMarked(movie)) ++index;
  }
}

bool leftToNextTurn(Movie movie, bool* goesWithNextTurn) {
  if (!IsServiceThread()) return false;
  *goesWithNextTurn = true;
  bringNextTurn(movie);
  return true;
}

void bringNextTurn(Movie movie) {
  const TimeBase base = (*movie)->timeBase;
  if (MoviesPerThreadStorage* const thread = threadOf(base))
    QueueSyncTaskOnTimeBaseThread_priv(&thread->disposals, base);
}
