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

Movie movieOf(Track track) { return isTrack(track) ? (*track)->movie : nullptr; }

AppGlobals* stayInLibrary() {
  AppGlobals* const globals = GetAppGlobals_priv();
  if (globals) ++globals->enterCount;
  return globals;
}

// Nearly always the library stays, and then nothing else is to do.
void leaveLibrary(AppGlobals& globals) {
  std::atomic<std::int32_t>& count = globals.enterCount;
  std::int32_t others = count;
  while (others > 1) {
    if (count.compare_exchange_weak(others, others - 1)) return;
  }
  const MoviesErrorKeeper error;
  ExitMovies_priv();
}

}  // namespace

MovieInUse::MovieInUse(Movie movie)
    : movie_(isMovie(movie) ? movie : nullptr), library_(movie_ ? stayInLibrary() : nullptr) {
  if (movie_) ++usersOf(movie_);
}
MovieInUse::MovieInUse(Track track) : MovieInUse(movieOf(track)) {}
MovieInUse::MovieInUse(Media media) : MovieInUse(isMedia(media) ? (*media)->track : nullptr) {}

MovieInUse::~MovieInUse() {
  if (!movie_) return;
  // The clock's thread leaves it to the next call on the movie's own.
  const MovieUse& use = (*movie_)->use;
  if (usersOf(movie_) == 1 && !IsServiceThread() && (use.tracks || use.media)) disposeOfUsed(movie_);
  if (--usersOf(movie_) == 0 && isDisposedLater(movie_).exchange(false)) {
    const MoviesErrorKeeper error;
    DisposeMovie_priv(movie_);
  }
  if (library_) leaveLibrary(*library_);
}

void disposeAfterUse(Track track) {
  Track& first = (*(*track)->movie)->use.tracks;
  // It may have come back by undoing, and be taken away once more.
  for (Track each = first; each; each = (*each)->nextUsed) {
    if (each == track) return InternalDisposeTrack_priv(track);
  }
  (*track)->nextUsed = std::exchange(first, track);
}

void disposeAfterUse(Media media) {
  const Track track = (*media)->track;
  ++(*track)->refCount;
  (*media)->nextUsed = std::exchange((*(*track)->movie)->use.media, media);
}

// What goes calls clients, who may dispose of more.
void disposeOfUsed(Movie movie) {
  const MoviesErrorKeeper error;
  for (;;) {
    if (const Media media = (*movie)->use.media) {
      (*movie)->use.media = (*media)->nextUsed;
      const Track track = (*media)->track;
      DisposeMedia_priv(media);
      InternalDisposeTrack_priv(track);
    } else if (const Track track = (*movie)->use.tracks) {
      (*movie)->use.tracks = (*track)->nextUsed;
      InternalDisposeTrack_priv(track);
    } else {
      return;
    }
  }
}

bool waitsForItsUsers(Movie movie) {
  isDisposedLater(movie) = true;
  return usersOf(movie) > 0 || !isDisposedLater(movie).exchange(false);
}

namespace {

// Whoever hears that one thing goes may change everything else. So only one goes at a time. More may be marked
// meanwhile, on the clock's thread.
bool disposeOfOneMarked(Movie movie) {
  const auto isMarked = [](auto reference) {
    return reference && std::atomic_ref((*reference)->goesWithNextTurn).exchange(false);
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
  std::atomic_ref(*goesWithNextTurn).store(true);
  bringNextTurn(movie);
  return true;
}

void bringNextTurn(Movie movie) {
  const TimeBase base = (*movie)->timeBase;
  if (MoviesPerThreadStorage* const thread = threadOf(base))
    QueueSyncTaskOnTimeBaseThread_priv(&thread->disposals, base);
}
