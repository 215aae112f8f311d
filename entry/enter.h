// What every entry point does: it forgets the thread's movies error, then the operation does the work. When
// memory is short for one of its containers the answer is -108 or NULL, and -108 is the movies error.
//
//   OSErr KMSetAtomID(KMAtomContainer c, KMAtom a, KMAtomID id) { return enter(KMSetAtomID_priv, c, a, id); }
#pragma once

#include <utility>

#include "foundation/movies_error.h"

template <typename Result, typename... Parameters, typename... Arguments>
inline Result enter(Result (*operation)(Parameters...), Arguments&&... arguments) {
  ZeroOutMoviesError();
  return withoutExceptions([&]() -> Result { return operation(std::forward<Arguments>(arguments)...); },
                           [] { RSetMoviesError_priv(memFullErr); });
}
