// Which movies are served, and when the next time is.
#include "foundation/idle_manager.h"
#include "foundation/movie_list.h"
#include "foundation/thread_storage.h"
#include "host/clock.h"
#include "kinemo/time_bases.h"
#include "movie/activation.h"
#include "movie/listed_movie.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/valid.h"

namespace {

// Zero sets no limit. A negative number is over at the first question, so one movie is served. 5
// milliseconds end 5000 microseconds after construction.
class Deadline {
 public:
  explicit Deadline(std::int32_t milliseconds) : isSet_(milliseconds != 0) {
    Microseconds(&end_);
    if (milliseconds > 0) end_ += static_cast<std::uint64_t>(milliseconds) * 1000;
  }
  bool isOver() const {
    std::uint64_t now = 0;
    if (isSet_) Microseconds(&now);
    return isSet_ && now >= end_;
  }

 private:
  bool isSet_;
  std::uint64_t end_ = 0;
};

// Serving a movie may open and dispose of others, so the list is looked at anew each time.
void taskAllMovies(const Deadline& deadline) {
  std::int32_t index = MoviesGetPerThreadStorage()->taskResumeIndex;
  // The list may have shrunk since the last call, or that call may have reached its end.
  if (index >= GetNumMoviesInGlobals_priv()) index = 0;
  while (index < GetNumMoviesInGlobals_priv()) {
    // The index moves on before the movie is served, so stopping early resumes at the next one. If
    // time runs out after movie 1 of 0 to 3, 2 is stored and the next call starts there.
    const ListedMovie listed(index++);
    const Movie movie = listed.get();
    if (!movie) continue;
    takeOver(movie);
    if (!isActive(movie)) continue;
    TaskMovie_priv(movie, 0, nullptr);
    // Asked only after a movie has been served, so even a tiny limit lets one active movie go on.
    if (deadline.isOver()) break;
  }
  MoviesGetPerThreadStorage()->taskResumeIndex = index;
}

}  // namespace

void MoviesTask_priv(Movie movie, std::int32_t maxMilliseconds) {
  callBackTask_priv(MoviesGetPerThreadStorage(), 0);
  if (!movie) {
    taskAllMovies(Deadline(maxMilliseconds));
  } else if (isValid(movie)) {
    takeOver(movie);
    if (isActive(movie)) TaskMovie_priv(movie, 0, nullptr);
  }
}

void takeOver(Movie movie) {
  // An empty id means that the movie belongs to no thread, and it stays so.
  std::thread::id owner = (*movie)->ownerThread;
  if (owner == std::thread::id() || owner == std::this_thread::get_id()) return;
  // The exchange succeeds only if the owner is still the one read above, so a takeover by another
  // thread in between is not overwritten.
  if (threadOf((*movie)->timeBase) == MoviesGetPerThreadStorage())
    (*movie)->ownerThread.compare_exchange_strong(owner, std::this_thread::get_id());
}

bool IsMovieDone_priv(Movie movie) {
  if (!isValid(movie)) return false;
  const std::int32_t status = GetTimeBaseStatus_priv((*movie)->timeBase, nullptr);
  // Playing backwards ends before the start. A rate of zero counts as forwards.
  return status & ((*movie)->rate < 0 ? timeBaseIsBeforeStart : timeBaseIsAfterStop);
}

void wantTask(Movie movie) {
  MovieTasking& tasking = (*movie)->tasking;
  tasking.isWanted = true;
  // During a pass only the flag is set, and no new idle time is asked for here.
  if (!tasking.inTask) setupNextTaskMovieTime_priv(movie);
}

void setupNextTaskMovieTime_priv(Movie movie) {
  KMIdleManager manager = (*movie)->idleManager;
  if (!manager) return;
  const UpdateCheckState check = (*movie)->tasking.updateCheck.state;
  // The most urgent reason wins: something to do now, then a look at the server in a tenth of a
  // second, else no time at all.
  if ((*movie)->clock.timeChangedSinceTask || (*movie)->tasking.isWanted ||
      check == UpdateCheckState::isDue) {
    KMIdleManagerSetNextIdleTimeNow_priv(manager);
  } else if (check == UpdateCheckState::waitsForServer) {
    constexpr TimeScale tenths = 10;
    KMIdleManagerSetNextIdleTimeDelta_priv(manager, 1, tenths);
  } else {
    KMIdleManagerSetNextIdleTimeNever_priv(manager);
  }
}
