#include "movie/in_use.h"

#include <atomic>
#include <new>
#include <utility>

#include "dataobjects/property_listeners.h"
#include "foundation/movie_list.h"
#include "foundation/movies_error.h"
#include "foundation/spread.h"
#include "foundation/thread_storage.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/service_role.h"
#include "movie/listed_movie.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/take_down.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"

namespace {

// Beside the number of users: the movie goes with the last of them. In one word with it, because after that a
// record may be gone.
constexpr std::int32_t goesWithLastUser = 1 << 30;

std::atomic_ref<std::int32_t> usersOf(Movie movie) { return std::atomic_ref((*movie)->users); }

std::atomic_ref<std::thread::id> disposerOf(Movie movie) { return std::atomic_ref((*movie)->disposer); }

// Held while a record goes, and by a call that just begins to use it. Whoever takes several goes from the media to the
// movie, and comes to `workplaces` last.
template <typename Record>
Mutex& lockOf(Record** reference) {
  static constinit Spread<Mutex, 256> locks;
  return locks.of(reference);
}

Movie movieOf(Movie movie) { return isMovie(movie) ? movie : nullptr; }
Movie movieOf(Track track) { return isTrack(track) ? movieOf((*track)->movie) : nullptr; }
Movie movieOf(Media media) { return isMedia(media) ? movieOf((*media)->track) : nullptr; }

// Callbacks have ended before. Who hears how far an operation is asks before each call.
void forgetProcedures(Movie movie) {
  MovieType& record = **movie;
  record.tasking.drawingComplete.forget();
  record.coverage.uncover.forget();
  record.coverage.cover.forget();
  if (record.loading.arrival)
    dropError("the movie is there", SetMovieUseTrackForTimeTableCallBack_priv(movie, nullptr, {}));
  if (const Handle list = record.controller.wiredActionProcs) QRMemSetHandleSize(list, 0);
  stopListeningToAudioDevice(movie);
  removeAllListeners(record.listeners);
  for (std::int32_t i = 0; i < record.trackCount; ++i) {
    TrackType& track = **record.tracks[i];
    track.coverage.transfer.forget();
    removeAllListeners(track.listeners);
  }
}

void markForNextTurn(Movie movie) REQUIRES(workplaces) {
  (*movie)->goesWithNextTurn = true;
  (*movie)->visits.isClosed = false;  // that turn finds it in the list, and uses it
  usersOf(movie) &= ~goesWithLastUser;
}

// For the last user of a movie that belongs to another thread. That may just begin to end it, or leave it.
void leaveToItsThread(Movie movie) {
  const MoviesErrorKeeper error;
  {
    const Lock lock(workplaces);
    if (usersOf(movie) != (goesWithLastUser | 1) || (*movie)->isDetached()) return;
    markForNextTurn(movie);
  }
  bringNextTurn(movie);
}

// Ends one use. True when the movie goes with it, on this thread. What goes on another one is left to that while it is
// still in use here: after that it may be gone.
bool goesWithThisUse(Movie movie) {
  constexpr std::int32_t last = goesWithLastUser | 1;
  std::int32_t users = usersOf(movie);
  do {
    while (users == last && !FindMovieInGlobals_priv(movie) && !(*movie)->isDetached()) {
      leaveToItsThread(movie);
      users = usersOf(movie);
    }
  } while (!usersOf(movie).compare_exchange_weak(users, users - 1));
  return users == last;
}

// The calls with movies that this thread is in, the latest first.
constinit thread_local const MovieInUse* latestUse = nullptr;

}  // namespace

// With the locks: another thread may just free the records.
void MovieInUse::keep(Media media) {
  const Lock lock(lockOf(media));
  if (isMedia(media)) keep((*media)->track);
}

void MovieInUse::keep(Track track) {
  const Lock lock(lockOf(track));
  if (isTrack(track)) keep((*track)->movie);
}

void MovieInUse::keep(Movie movie) {
  const Lock lock(lockOf(movie));
  if (!isMovie(movie)) return;
  if (IsServiceThread()) {
    const Lock visitors(workplaces);
    visit_.enter((*movie)->visits);
    isRefused_ = !visit_.isInside();
    return;
  }
  // In one step: another thread may just begin to dispose of it.
  std::int32_t users = usersOf(movie);
  do {
    isRefused_ = users >= goesWithLastUser && ownUses(movie) == 0;
    if (isRefused_) return;
  } while (!usersOf(movie).compare_exchange_weak(users, users + 1));
  movie_ = movie;
  outer_ = std::exchange(latestUse, this);
}

// How often this thread is counted among the movie's users.
std::int32_t MovieInUse::ownUses(Movie movie) {
  std::int32_t count = disposerOf(movie).load() == std::this_thread::get_id();
  for (const MovieInUse* each = latestUse; each; each = each->outer_) count += each->movie_ == movie;
  return count;
}

MovieInUse::MovieInUse(Movie movie) { keep(movie); }
MovieInUse::MovieInUse(Track track) { keep(track); }
MovieInUse::MovieInUse(Media media) { keep(media); }

MovieInUse::~MovieInUse() {
  if (!movie_) return;
  latestUse = outer_;
  const MovieUse& use = (*movie_)->use;
  if ((use.tracks || use.media) && (usersOf(movie_) & ~goesWithLastUser) == 1) disposeOfUsed(movie_);
  if (!goesWithThisUse(movie_)) return;
  const MoviesErrorKeeper error;
  DisposeMovie_priv(movie_);
}

bool isDisposedOf(Movie movie) { return isMovie(movie) && usersOf(movie) >= goesWithLastUser; }

void useAsDisposer(Movie movie) {
  disposerOf(movie) = std::this_thread::get_id();
  ++usersOf(movie);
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

MovieProcedure::MovieProcedure(Movie movie) : inUse_(movie) {
  {
    const Lock lock(workplaces);
    if (!inUse_.isRefused() && isMovie(movie)) inside_.enter((*movie)->procedures);
  }
  // Whoever leaves the library waits for those that are inside by then.
  if (!IsServiceThread() && isLibraryLeft()) inside_.leave();
}

bool hasProcedures(Movie movie) {
  const Lock lock(workplaces);
  return !(*movie)->procedures.isClosed;
}

bool waitsForItsUsers(Movie movie) {
  {
    const Lock lock(workplaces);
    ++usersOf(movie);  // first: the others may leave the movie meanwhile, and none of them is the last
    const std::int32_t users = (usersOf(movie).fetch_or(goesWithLastUser) & ~goesWithLastUser) - 1;
    const bool isOnlyUsedHere = users <= MovieInUse::ownUses(movie);
    // Where it stays for another call than this one, its client may still free at once what his procedures use.
    if (isOnlyUsedHere && (users <= 1 || (*movie)->disposing)) {
      --usersOf(movie);
      return users > 0;
    }
  }
  endProceduresOf(movie);
  return usersOf(movie).fetch_sub(1) != (goesWithLastUser | 1);
}

namespace {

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

template <typename Reference>
void disposeHandleOf(Reference reference) {
  const Lock lock(lockOf(reference)), marks(workplaces);
  QRMemDisposeHandle(reinterpret_cast<Handle>(reference));
}

}  // namespace

namespace {
constinit thread_local ListedMovie* latestPass = nullptr;
}

ListedMovie::ListedMovie(std::int32_t index)
    : movie_(enterListedMovie(index, &pass_)), link_(this), inUse_(movie_) {}
ListedMovie::Link::Link(ListedMovie* pass) : outer(std::exchange(latestPass, pass)) {}
ListedMovie::Link::~Link() { latestPass = outer; }

void leavePassesWith(Movie movie) {
  for (ListedMovie* each = latestPass; each; each = each->link_.outer) {
    if (each->movie_ == movie) each->pass_.leave();
  }
}

void closeProceduresOf(Movie movie) {
  {
    const Lock lock(workplaces);
    (*movie)->procedures.isClosed = true;
  }
  waitForOthers((*movie)->procedures);
}

void endProceduresOf(Movie movie) {
  closeProceduresOf(movie);
  callAtDisposal((*movie)->timeBase);
  forgetProcedures(movie);
}

void forgetProceduresInCall() {
  for (const MovieInUse* each = latestUse; each; each = each->outer_) forgetProcedures(each->movie_);
}

void forgetThreadsProcedures() {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv(); ++index) {
    const Movie movie = movieListEntry(index).movie;
    if (isMovie(movie)) forgetProcedures(movie);
  }
}

void waitForTurns() {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv(); ++index) {
    const ListedMovie listed(index);
    if (!listed.get()) continue;
    waitForOthers((*listed.get())->visits);
    closeProceduresOf(listed.get());
  }
}

void callAtMoviesDisposal() {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv(); ++index) {
    const ListedMovie listed(index);
    if (listed.get()) callAtDisposal((*listed.get())->timeBase);
  }
}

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

void disposeWithNextTurn(Movie movie) {
  {
    const Lock lock(workplaces);
    markForNextTurn(movie);
  }
  bringNextTurn(movie);
}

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

void disposeRecord(Movie movie) { disposeHandleOf(movie); }
void disposeRecord(Track track) { disposeHandleOf(track); }
void disposeRecord(Media media) { disposeHandleOf(media); }
