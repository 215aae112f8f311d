// What every entry point does: it forgets the thread's movies error, then the operation does the work.
//
//   OSErr KMSetAtomID(KMAtomContainer c, KMAtom a, KMAtomID id) { return enter(KMSetAtomID_priv, c, a, id); }
#pragma once

#include <utility>

#include "foundation/movies_error.h"

template <typename Result, typename... Parameters, typename... Arguments>
inline Result enter(Result (*operation)(Parameters...), Arguments&&... arguments) {
  ZeroOutMoviesError();
  return operation(std::forward<Arguments>(arguments)...);
}
