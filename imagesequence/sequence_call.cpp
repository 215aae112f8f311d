#include "imagesequence/sequence_call.h"

#include <condition_variable>
#include <mutex>
#include <utility>

#include "foundation/mutexes.h"
#include "host/lasting.h"
#include "imagesequence/sequence.h"

namespace {

constinit std::mutex callsMutex;
constinit SequenceCall* first = nullptr;

std::condition_variable& hasEnded() {
  static Lasting<std::condition_variable> condition;
  return *condition;
}

}  // namespace

SequenceCall::SequenceCall(ICMSequence sequence) : sequence_(sequence) {
  const MutexHold hold(InitCodecManager()->sequenceLock);
  isKnown_ = isKnown(sequence);
  if (!isKnown_) return;
  const std::lock_guard lock(callsMutex);
  next_ = std::exchange(first, this);
}

SequenceCall::~SequenceCall() {
  if (!isKnown_) return;
  const std::lock_guard lock(callsMutex);
  SequenceCall** link = &first;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
  hasEnded().notify_all();
}

// Whether another thread is at work; the caller holds the lock.
bool SequenceCall::isOthers(ICMSequence sequence) {
  const SequenceCall* each = first;
  while (each && (each->sequence_ != sequence || each->thread_ == std::this_thread::get_id())) {
    each = each->next_;
  }
  return each != nullptr;
}

void waitForCalls(ICMSequence sequence) {
  std::unique_lock lock(callsMutex);
  hasEnded().wait(lock, [&] { return !SequenceCall::isOthers(sequence); });
}

void waitForCalls(ICMSequence sequence, std::chrono::seconds longest) {
  std::unique_lock lock(callsMutex);
  hasEnded().wait_for(lock, longest, [&] { return !SequenceCall::isOthers(sequence); });
}
