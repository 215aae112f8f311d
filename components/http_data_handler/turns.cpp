/*
 * Lines downloads up and gives each one a service thread when its turn comes. add() puts a Work at
 * the end of the waiting list, and fill() starts those at the front while fewer than two run,
 * dropping the ones that nobody wants any more. A needed arrival skips the line and starts at
 * once, however many are running. Its thread, in receive(), calls end() to give up its place,
 * which lets the next one start. Both lists change only under lock_.
 */
#include "turns.h"

#include <algorithm>
#include <iterator>
#include <list>
#include <new>
#include <utility>

#include "host/mutex.h"
#include "host/system.h"
#include "receiver.h"

namespace {

struct Work {
  std::shared_ptr<Arrival> arrival;
  std::shared_ptr<ArrivingFile> file;
};

void receive(Word parameter);
void renew(Word parameter);

class Turns {
 public:
  OSErr add(std::unique_ptr<Work> work) {
    const Lock lock(lock_);
    // Taken before work is moved into the list, which empties it.
    Arrival* const arrival = work->arrival.get();
    waiting_.push_back({arrival, std::move(work)});
    if (arrival->isNeeded) return start(std::prev(waiting_.end()));
    fill();
    return noErr;
  }
  void hurry(Arrival& arrival) {
    arrival.missedAt = HostNanoseconds();
    // The flag is set before the lock is taken, so an add() under way either sees it or leaves an
    // entry to be found below. Later calls only refresh missedAt.
    if (arrival.isNeeded.exchange(true)) return;
    const Lock lock(lock_);
    const auto found = std::ranges::find(waiting_, &arrival, &Turn::arrival);
    if (found != waiting_.end()) startOrEnd(found);
  }
  void end(const Arrival& arrival) {
    const Lock lock(lock_);
    // Finds nothing when the turn has already ended, so receive() may call this more than once.
    running_.remove_if([&](const Turn& each) { return each.arrival == &arrival; });
    fill();
  }
  // In a child made by fork. The threads of those that run begin anew, and end their turns.
  void renew() { new (&lock_) Mutex; }

 private:
  struct Turn {
    Arrival* arrival;
    std::unique_ptr<Work> work;  // until it has a thread
  };
  using Place = std::list<Turn>::iterator;

  OSErr start(Place turn) REQUIRES(lock_) {
    if (StartServiceThread(receive, turn->work.get(), ::renew) != noErr) {
      waiting_.erase(turn);
      return memFullErr;
    }
    // The thread owns the Work from here on. Before that the list does, so erasing the turn after
    // a failed start frees it.
    static_cast<void>(turn->work.release());
    running_.splice(running_.end(), waiting_, turn);
    return noErr;
  }
  void startOrEnd(Place turn) REQUIRES(lock_) {
    // Held here because a failed start() erases the turn and its Work, and the arrival still has
    // to be told.
    const std::shared_ptr<Arrival> arrival = turn->work->arrival;
    if (const OSErr error = start(turn)) {
      const Change change(*arrival);
      arrival->end(error);
    }
  }
  // Those that somebody waits for have the connection to themselves, as far as they need it.
  void fill() REQUIRES(lock_) {
    constexpr std::size_t most = 2;
    while (running_.size() < most && !waiting_.empty()) {
      const Place next = waiting_.begin();
      if (next->arrival->isWanted()) {
        startOrEnd(next);
      } else {
        waiting_.erase(next);
      }
    }
  }

  Mutex lock_;
  std::list<Turn> waiting_ GUARDED_BY(lock_), running_ GUARDED_BY(lock_);
};
Turns& turns() {
  static auto& made = *new Turns;
  return made;
}

bool hasEnded(const Arrival& arrival) {
  const Lock lock(arrival.lock);
  return arrival.hasEnded;
}
void receive(Word parameter) {
  const std::unique_ptr<Work> work(parameter.to<Work*>());
  Arrival& arrival = *work->arrival;
  const OSErr error = withoutExceptions([&] {
    Receiver receiver(arrival, work->file);
    if (arrival.isLeftAlone) {
      // Gives up the place before the wait, so that others can start meanwhile.
      turns().end(arrival);
      arrival.waitUntilUsed();
    }
    if (!hasEnded(arrival)) {  // before the fork that has made this process
      if (!arrival.isWanted()) return OSErr{ioErr};
      receiver.run();
    }
    turns().end(arrival);
    while (arrival.waitForQuestion()) receiver.run();
    receiver.close();
    return OSErr{noErr};
  });
  if (error != noErr) {
    const Change change(arrival);
    arrival.end(error);
  }
  turns().end(arrival);
  work->file.reset();
  arrival.linger();
}
void renew(Word parameter) {
  parameter.to<Work*>()->arrival->renew();
  turns().renew();
}

}  // namespace

OSErr receiveInTurn(std::shared_ptr<Arrival> arrival, std::shared_ptr<ArrivingFile> file) {
  return turns().add(std::unique_ptr<Work>(new Work{std::move(arrival), std::move(file)}));
}
void hurry(Arrival& arrival) { turns().hurry(arrival); }
