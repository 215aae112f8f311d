// Calls that are at work on a sequence. Codecs make some on threads of their own, and whoever ends the
// sequence waits for them: a codec's thread that took the sequence down would wait for itself.
#pragma once

#include <chrono>
#include <thread>

#include "host/mutex.h"
#include "kinemo/types.h"

// Notes a call until the end of the scope. The record of the sequence stays meanwhile, unless the calling
// thread itself takes it down. False: there is no such sequence.
class SequenceCall {
 public:
  explicit SequenceCall(ICMSequence sequence);
  ~SequenceCall();
  SequenceCall(const SequenceCall&) = delete;
  SequenceCall& operator=(const SequenceCall&) = delete;
  explicit operator bool() const { return isKnown_; }

 private:
  // Whether another thread is at work.
  static bool isOthers(ICMSequence sequence) REQUIRES(mutex_);
  friend void waitForCalls(ICMSequence sequence);
  friend void waitForCalls(ICMSequence sequence, std::chrono::seconds longest);

  static Mutex mutex_;
  static SequenceCall* first_ GUARDED_BY(mutex_);

  ICMSequence sequence_;
  bool isKnown_;
  std::thread::id thread_ = std::this_thread::get_id();
  SequenceCall* next_ GUARDED_BY(mutex_) = nullptr;
};

// Waits for the calls of other threads.
void waitForCalls(ICMSequence sequence);
void waitForCalls(ICMSequence sequence, std::chrono::seconds longest);
