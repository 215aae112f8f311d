// `enter` for calls on a time base, which clients keep for longer than it lives. It stays until the call
// returns; paramErr is the movies error for one that is gone, and for none. Its movie and the library are not kept:
// the call touches the time base alone, and keeps the movie only while it tells that (tellMedia).
#pragma once

#include "entry/enter.h"
#include "movie/time/record.h"
#include "movie/time_base.h"

// What a call answers for a reference that leads to nothing, which is the movies error.
template <typename Result>
Result noAnswer() {
  RSetMoviesError_priv(paramErr);
  if constexpr (std::is_same_v<Result, OSErr>) {
    return paramErr;
  } else {
    return Result();
  }
}

template <typename Result, typename... Parameters, typename... Arguments>
inline Result enterTimeBase(Result (*operation)(TimeBase, Parameters...), TimeBase base,
                            Arguments&&... arguments) {
  const Kept<TimeBaseRecord> held = liveTimeBase(base);
  if (held) return enter(operation, held.get(), std::forward<Arguments>(arguments)...);
  ZeroOutMoviesError();
  return noAnswer<Result>();
}
