#include "movie/in_use.h"

#include <atomic>
#include <thread>
#include <utility>

#include "foundation/movie_list.h"
#include "foundation/movies_error.h"
#include "foundation/spread.h"
#include "host/memory.h"
#include "host/service_role.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/next_turn.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/valid.h"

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

template <typename Reference>
void disposeHandleOf(Reference reference) {
  const Lock lock(lockOf(reference)), marks(workplaces);
  QRMemDisposeHandle(reinterpret_cast<Handle>(reference));
}

}  // namespace

void forgetProceduresInCall() {
  for (const MovieInUse* each = latestUse; each; each = each->outer_) forgetProcedures(each->movie_);
}

void disposeWithNextTurn(Movie movie) {
  {
    const Lock lock(workplaces);
    markForNextTurn(movie);
  }
  bringNextTurn(movie);
}

void disposeRecord(Movie movie) { disposeHandleOf(movie); }
void disposeRecord(Track track) { disposeHandleOf(track); }
void disposeRecord(Media media) { disposeHandleOf(media); }
