/*
 * Keeps the living objects in one list under one mutex, so that a late answer finds its receiver
 * by number and never through a pointer to an object that is gone.
 */
#include "foundation/awaited_answer.h"

#include <utility>

constinit Mutex AwaitedAnswer::mutex_;
constinit AwaitedAnswer* AwaitedAnswer::first_ = nullptr;
constinit std::intptr_t AwaitedAnswer::lastNumber_ = 0;

AwaitedAnswer::AwaitedAnswer() {
  const Lock lock(mutex_);
  next_ = std::exchange(first_, this);
}

AwaitedAnswer::~AwaitedAnswer() {
  const Lock lock(mutex_);
  AwaitedAnswer** link = &first_;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
}

Word AwaitedAnswer::expect() {
  const Lock lock(mutex_);
  error_.reset();
  // All objects share one rising count, so an answer to an earlier request matches nobody.
  return number_ = ++lastNumber_;
}

void AwaitedAnswer::come(Word, Word refCon, OSErr error) {
  const auto number = refCon.to<std::intptr_t>();
  if (number == 0) return;
  const Lock lock(mutex_);
  for (AwaitedAnswer* each = first_; each; each = each->next_) {
    if (each->number_ != number) continue;
    // A second answer to the same request then finds no receiver.
    each->number_ = 0;
    each->error_ = error;
    return;
  }
}

std::optional<OSErr> AwaitedAnswer::take() {
  const Lock lock(mutex_);
  return std::exchange(error_, std::nullopt);
}
