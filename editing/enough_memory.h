// Errors that say no, and the one that says nothing.
#pragma once

#include <new>

#include "kinemo/errors.h"

// The answer of somebody whose errors mean something to the film: "this does not go together", "there is none".
// When memory was too short to tell, this throws as a container does, so that nobody edits as if that were the answer.
template <typename Result>
Result withEnoughMemory(Result result) {
  if (result == memFullErr) throw std::bad_alloc();
  return result;
}
