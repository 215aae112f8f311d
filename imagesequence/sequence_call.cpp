/*
 * Keeps a list of the calls in progress, whose links are the SequenceCall objects themselves. Each
 * enters itself if its sequence is known, and on leaving wakes the waiters, who then look through
 * the list again.
 */
#include "imagesequence/sequence_call.h"

#include <condition_variable>
#include <utility>

#include "foundation/mutexes.h"
#include "host/lasting.h"
#include "imagesequence/sequence.h"

namespace {

std::condition_variable& hasEnded() {
  static Lasting<std::condition_variable> condition;
  return *condition;
}

}  // namespace

constinit Mutex SequenceCall::mutex_;
constinit SequenceCall* SequenceCall::first_ = nullptr;

SequenceCall::SequenceCall(ICMSequence sequence) : sequence_(sequence) {
  // Held over both the check and the entry, so that the sequence cannot leave the manager's list
  // under this lock in between.
  const MutexHold hold(InitCodecManager()->sequenceLock);
  isKnown_ = isKnown(sequence);
  if (!isKnown_) return;
  const Lock lock(mutex_);
  next_ = std::exchange(first_, this);
}

SequenceCall::~SequenceCall() {
  if (!isKnown_) return;
  const Lock lock(mutex_);
  SequenceCall** link = &first_;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
  hasEnded().notify_all();
}

bool SequenceCall::isOthers(ICMSequence sequence) {
  const SequenceCall* each = first_;
  // The thread's own calls do not count, or it would wait for itself.
  while (each && (each->sequence_ != sequence || each->thread_ == std::this_thread::get_id())) {
    each = each->next_;
  }
  return each != nullptr;
}

void waitForCalls(ICMSequence sequence) {
  Lock lock(SequenceCall::mutex_);
  hasEnded().wait(lock.toWait(), [&] {
    SequenceCall::mutex_.isHeld();
    return !SequenceCall::isOthers(sequence);
  });
}

// Returns after the time is up even if calls remain, and does not say so.
void waitForCalls(ICMSequence sequence, std::chrono::seconds longest) {
  Lock lock(SequenceCall::mutex_);
  hasEnded().wait_for(lock.toWait(), longest, [&] {
    SequenceCall::mutex_.isHeld();
    return !SequenceCall::isOthers(sequence);
  });
}
