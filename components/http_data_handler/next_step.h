// What a download does when it has no answer to read: it asks for what is missing, waits, or gives up. All
// that this depends on stands here, so that a table can try it.
#pragma once

#include "answer_meaning.h"
#include "stretches.h"

// What readers have, and what they wait for.
struct Wanted {
  Stretches there;
  std::int64_t place = -1;  // where a reader misses something; -1: nowhere
  std::int64_t soon = 0;    // how many bytes would come in the time that a new question takes
  int endsHere = 0;         // how many answers in a row have broken off at the same byte
};

struct Next {
  enum Kind { ask, pause, giveUp } kind;
  // What to ask for. An end of -1 is that of the data.
  std::int64_t start = 0, end = -1;
  Parts parts = Parts::notPromised;
  OSErr error = noErr;  // why it gives up
};

Next nextStep(const KnownData& known, const AnswerEnd& last, const Wanted& wanted);

// Whether a reader waits for what will not come soon when the data is sent from this place on.
bool isElsewhere(const KnownData& known, const Wanted& wanted, std::int64_t place);
