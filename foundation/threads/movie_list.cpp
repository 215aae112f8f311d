#include "foundation/movie_list.h"

#include "foundation/app_globals.h"
#include "foundation/idle_manager.h"
#include "foundation/mutexes.h"
#include "foundation/thread_storage.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "movie/listed_movie.h"
#include "movie/movie.h"
#include "movie/next_task.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/valid.h"

namespace {

constexpr double frequentInterval = 0.02;
constexpr double restingInterval = 1;  // while nothing plays
constexpr std::int32_t listStep = 4;

// The shared block's list belongs to several threads.
class ListHold {
 public:
  ListHold() : block(MoviesGetPerThreadStorage()), hold_(block->movieListMutex) {}
  MoviesPerThreadStorage* const block;

  MovieListEntry* entries() const {
    return block->movieList ? reinterpret_cast<MovieListEntry*>(*block->movieList) : nullptr;
  }
  std::int32_t find(Movie movie) const {
    for (std::int32_t i = 0; i < block->movieCount; ++i) {
      if (entries()[i].movie == movie) return i;
    }
    return -1;
  }

 private:
  MutexHold hold_;
};

bool threadSharesMovies() {
  std::uint32_t ownMovies = 0;
  KMGetCurrentThreadInfo(kmThreadHasOwnMovies, &ownMovies);
  return !ownMovies;
}

// For the timer and its procedure: threads that share movies install and remove it.
constinit Mutex timerLock;

OSErr installTimer(AppGlobals* globals) REQUIRES(timerLock) {
  return InstallEventLoopTimer(GetMainEventLoop(), 0.0, frequentInterval, globals->frequentTaskProc, nullptr,
                               &globals->frequentTimer);
}

OSErr removeTimer(AppGlobals* globals) REQUIRES(timerLock) {
  if (!globals->frequentTimer) return noErr;
  const OSErr error = RemoveEventLoopTimer(globals->frequentTimer);
  globals->frequentTimer = nullptr;
  return error;
}

// Whether a movie that is over has nothing to do either for a while.
bool rests(Movie movie) {
  constexpr TimeScale milliseconds = 1000;
  TimeValue wait = 0;
  return IsMovieDone_priv(movie) && KMGetTimeUntilNextTask_priv(&wait, milliseconds) == noErr &&
         wait >= restingInterval * milliseconds;
}

}  // namespace

OSErr AddMovieToGlobals_priv(Movie movie) {
  ListHold list;
  MoviesPerThreadStorage* block = list.block;
  OSErr error = noErr;
  if (!block->movieList) {
    block->movieList = QRMemNewHandle(listStep * sizeof(MovieListEntry), &error);
    if (!block->movieList) return error;
  }
  const Size needed = (block->movieCount + 1) * static_cast<Size>(sizeof(MovieListEntry));
  if (QRMemGetHandleSize(block->movieList) < needed) {
    error = QRMemSetHandleSize(block->movieList,
                               (block->movieCount + listStep) * static_cast<Size>(sizeof(MovieListEntry)));
    if (error != noErr) return error;
  }
  list.entries()[block->movieCount++] = {GetAppID(), movie};

  AppGlobals* globals = GetAppGlobals_priv();
  if (block->movieCount > 1 || !threadSharesMovies() || !globals) return noErr;
  const Lock lock(timerLock);
  if (globals->frequentTaskProc && !globals->frequentTimer) installTimer(globals);
  return noErr;
}

void RemoveMovieFromGlobals_priv(Movie movie) {
  ListHold list;
  const std::int32_t index = list.find(movie);
  if (index < 0) return;
  MovieListEntry* entries = list.entries();
  --list.block->movieCount;
  for (std::int32_t i = index; i < list.block->movieCount; ++i) entries[i] = entries[i + 1];
  if (list.block->movieCount > 0 || !threadSharesMovies()) return;
  if (AppGlobals* globals = GetAppGlobals_priv()) removeFrequentTimer(globals);
}

std::int32_t FindMovieInGlobals_priv(Movie movie) { return ListHold().find(movie) + 1; }

Movie FindMovieInGlobalsByMediaContextID(const KMUUID* identifier) {
  ListHold list;
  for (std::int32_t i = 0; i < list.block->movieCount; ++i) {
    Movie movie = list.entries()[i].movie;
    if (*movie && (*movie)->movieUUID == *identifier) return movie;
  }
  return nullptr;
}

std::int32_t GetNumMoviesInGlobals_priv() { return ListHold().block->movieCount; }

Handle GetMovieListFromGlobals_priv(std::int32_t* count) {
  ListHold list;
  if (count) *count = list.block->movieCount;
  return list.block->movieList;
}

MovieListEntry movieListEntry(std::int32_t index) {
  ListHold list;
  return index >= 0 && index < list.block->movieCount ? list.entries()[index] : MovieListEntry{};
}

// Whoever disposes of a movie takes it from the list last. So it is there as long as the list is held.
Movie enterListedMovie(std::int32_t index, AtWork* pass) {
  const ListHold list;
  if (index < 0 || index >= list.block->movieCount) return nullptr;
  const auto [applicationID, movie] = list.entries()[index];
  if (!isMovie(movie) || (GetAppGlobals_priv() && applicationID != GetAppID())) return nullptr;
  const Lock lock(workplaces);
  pass->enter((*movie)->visits);
  return pass->isInside() ? movie : nullptr;
}

OSErr KMInstallFrequentTimer_priv() {
  AppGlobals* globals = GetAppGlobals_priv();
  if (!globals) return paramErr;
  const Lock lock(timerLock);
  removeTimer(globals);
  globals->frequentTaskProc = frequentlyTaskMovies;
  return installTimer(globals);
}

OSErr KMRemoveFrequentTimer_priv() {
  AppGlobals* globals = GetAppGlobals_priv();
  if (!globals) return paramErr;
  const Lock lock(timerLock);
  // Without the procedure a first movie brings no timer back.
  globals->frequentTaskProc = nullptr;
  return removeTimer(globals);
}

void removeFrequentTimer(AppGlobals* globals) {
  const Lock lock(timerLock);
  removeTimer(globals);
}

OSErr PrivateKMInstallFrequentTimer() { return KMInstallFrequentTimer_priv(); }
OSErr PrivateKMRemoveFrequentTimer() { return KMRemoveFrequentTimer_priv(); }

void wakeFrequentTimer() {
  const AppGlobals* globals = GetAppGlobals_priv();
  if (!globals || !threadSharesMovies()) return;
  EventLoopTimerRef timer = nullptr;
  {
    const Lock lock(timerLock);
    timer = globals->frequentTimer;
  }
  if (timer) SetEventLoopTimerNextFireTime(timer, 0);
}

void frequentlyTaskMovies(EventLoopTimerRef timer, void*) {
  callBackTask_priv(MoviesGetPerThreadStorage(), 0);
  bool anyPlays = false;
  // A movie's own callbacks may dispose of movies, so the list is looked at anew after each.
  for (std::int32_t i = 0; i < GetNumMoviesInGlobals_priv(); ++i) {
    const ListedMovie listed(i);
    const Movie movie = listed.get();
    if (!movie) continue;
    takeOver(movie);
    // Its own rate follows that of its time base only when it is tasked.
    const bool stands = (*movie)->rate == 0 && GetTimeBaseRate_priv((*movie)->timeBase) == 0;
    if (!(*movie)->active || stands) {
      // Where controllers have a timer of their own, it must not come all the time for what only the program serves.
      if (!timer && !(*movie)->controller.instance) passOver((*movie)->idleManager);
      continue;
    }
    TaskMovie_priv(movie, movieTaskCheckPortOrigin, nullptr);
    anyPlays = anyPlays || !rests(movie);
  }
  if (!anyPlays) SetEventLoopTimerNextFireTime(timer, restingInterval);
}
