// What a data handler answers later: perhaps on a thread of its own, perhaps twice, or when nobody waits any more.
#pragma once

#include <cstdint>
#include <optional>

#include "host/mutex.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

// Waits for one answer at a time:
//
//   DataHReadAsync(handler, buffer, size, &offset, AwaitedAnswer::come, answer.expect());
class AwaitedAnswer {
 public:
  AwaitedAnswer();
  ~AwaitedAnswer();
  AwaitedAnswer(const AwaitedAnswer&) = delete;
  AwaitedAnswer& operator=(const AwaitedAnswer&) = delete;

  // The reference constant for the next request. Answers to earlier ones count no longer.
  Word expect();
  // The handler's completion procedure.
  static void come(Word, Word refCon, OSErr error);
  // Each answer once; nothing while there is none.
  std::optional<OSErr> take();

 private:
  static Mutex mutex_;
  static AwaitedAnswer* first_ GUARDED_BY(mutex_);
  static std::intptr_t lastNumber_ GUARDED_BY(mutex_);

  std::intptr_t number_ GUARDED_BY(mutex_) = 0;  // 0 while nothing is expected
  std::optional<OSErr> error_ GUARDED_BY(mutex_);
  AwaitedAnswer* next_ GUARDED_BY(mutex_);
};
