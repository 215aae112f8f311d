#include "movie/next_turn.h"

#include <new>
#include <utility>

#include "foundation/movie_list.h"
#include "foundation/thread_storage.h"
#include "host/drop_error.h"
#include "host/service_role.h"
#include "movie/listed_movie.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/track.h"
#include "movie/valid.h"

namespace {

Movie movieOf(Movie movie) { return isMovie(movie) ? movie : nullptr; }
Movie movieOf(Track track) { return isTrack(track) ? movieOf((*track)->movie) : nullptr; }
Movie movieOf(Media media) { return isMedia(media) ? movieOf((*media)->track) : nullptr; }

bool isMarked(Movie movie) {
  const Lock lock(workplaces);
  return isMovie(movie) && (*movie)->goesWithNextTurn;
}

template <typename Reference>
bool takeMark(Reference reference) {
  const Lock lock(workplaces);
  return reference && std::exchange((*reference)->goesWithNextTurn, false);
}

// Whoever hears that one thing goes may change everything else. So only one goes at a time. More may be
// marked meanwhile, on the clock's thread.
bool disposeOfOneMarked(Movie movie) {
  if (takeMark(movie)) return DisposeMovie_priv(movie), true;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if (takeMark(track)) return DisposeMovieTrack_priv(track), true;
    if (takeMark((*track)->media)) return DisposeTrackMedia_priv((*track)->media), true;
  }
  return false;
}

template <typename Reference>
bool isLeftToNextTurn(Reference reference) {
  if (!IsServiceThread()) return false;
  Movie movie = nullptr;
  {
    const Lock lock(workplaces);
    movie = movieOf(reference);
    if (movie) (*reference)->goesWithNextTurn = true;
  }
  if (movie) bringNextTurn(movie);
  return true;
}

}  // namespace

void doWhatWasLeft(KMSyncTask) {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv();) {
    Movie movie = nullptr;
    bool hasGone = false;
    {
      const ListedMovie listed(index);
      movie = listed.get();
      if (movie) tellMovieWhatWasLeft((*movie)->timeBase);
      hasGone = movie && disposeOfOneMarked(movie);
    }
    // One that cannot go yet is marked anew, for the next turn.
    if (!hasGone || isMarked(movie)) ++index;
  }
}

bool leftToNextTurn(Movie movie) {
  if (!isLeftToNextTurn(movie)) return false;
  // The clock would go on calling until that turn.
  if (isMovie(movie)) stopCallBacks((*movie)->timeBase);
  return true;
}
bool leftToNextTurn(Track track) { return isLeftToNextTurn(track); }
bool leftToNextTurn(Media media) { return isLeftToNextTurn(media); }

void abandonMovie(Movie movie) {
  bool wasLeft = false;
  {
    const Lock lock(workplaces);
    (*movie)->ownerThread = std::thread::id();
    wasLeft = std::exchange((*movie)->goesWithNextTurn, false);
  }
  if (wasLeft) DisposeMovie_priv(movie);
}

// One that belongs to no thread has no turn. So it goes with the next turn of this thread, or for the library's own
// threads of those that share their movies, unless it came to another thread until then.
static void bringTurnOfOthers(Movie movie) {
  struct Turn : KMSyncTaskRecord {
    Movie movie;
  };
  const auto dispose = [](KMSyncTask task) {
    const Movie left = static_cast<Turn*>(task)->movie;
    delete static_cast<Turn*>(task);
    if (isMovie(left) && (*left)->isDetached() && takeMark(left)) DisposeMovie_priv(left);
  };
  auto* const turn = new (std::nothrow) Turn{{nullptr, dispose}, movie};
  if (turn) dropError("there is a task, and a thread", QueueSyncTask_priv(turn));
}

void bringNextTurn(Movie movie) {
  if ((*movie)->isDetached()) return bringTurnOfOthers(movie);
  bringNextTurnOf((*movie)->timeBase);
}

void bringNextTurnOf(TimeBase base) {
  const OwnerInUse thread(base);
  if (thread)
    dropError(
        "it waits in the queue already",
        QueueSyncTaskOnTimeBaseThread_priv(&static_cast<MoviesPerThreadStorage*>(thread)->nextTurn, base));
}
