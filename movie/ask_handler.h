// What the calls of this folder that a media's handler answers have in common.
#pragma once

#include "movie/media.h"
#include "movie/records.h"
#include "movie/valid.h"

inline bool hasNoHandler(Media media) { return isMedia(media) && !(*media)->handler; }

// The error of a call that a handler need not answer.
[[nodiscard]] constexpr OSErr ifAnswered(ComponentResult result) {
  return notImplemented(result) ? OSErr{noErr} : static_cast<OSErr>(result);
}

// Checks the media, hands the arguments on to its handler, and records what that answers.
template <typename Call, typename... Arguments>
[[nodiscard]] OSErr askHandler(Media media, Call call, Arguments... arguments) {
  if (!isValid(media)) return invalidMedia;
  return recorded(static_cast<OSErr>(call((*media)->handler, arguments...)));
}

// The same for calls that change the media when they succeed.
template <typename Call, typename... Arguments>
[[nodiscard]] OSErr changeByHandler(Media media, Call call, Arguments... arguments) {
  const OSErr error = askHandler(media, call, arguments...);
  if (error == noErr) BumpMediaSeed_priv(media);
  return error;
}

// The same for calls that answer a number, which is 0 after an error.
template <typename Number, typename Call>
Number countByHandler(Media media, Call call) {
  Number count = 0;
  return askHandler(media, call, &count) == noErr ? count : 0;
}

template <typename Value, typename Source>
void store(Value* output, Source value) {
  if (output) *output = static_cast<Value>(value);
}
