// What every entry point does: it forgets the thread's movies error, and the operation does the work. Its
// movies, tracks and media stay until it returns, whatever clients do that are called meanwhile. When memory is
// short for one of its containers the answer is memFullErr or NULL, and memFullErr is the movies error.
//
//   OSErr KMSetAtomID(KMAtomContainer c, KMAtom a, KMAtomID id) { return enter(KMSetAtomID_priv, c, a, id); }
#pragma once

#include <tuple>
#include <type_traits>
#include <utility>

#include "foundation/movies_error.h"
#include "movie/in_use.h"

// What is kept of an argument: movies, tracks and media.
template <typename Argument>
struct KeptInCall {
  explicit KeptInCall(const Argument&) {}
};
template <typename Argument>
requires std::is_same_v<Argument, Movie> || std::is_same_v<Argument, Track> || std::is_same_v<Argument, Media>
struct KeptInCall<Argument> {
  explicit KeptInCall(Argument argument) : inUse(argument) {}
  const MovieInUse inUse;
};

template <typename Result, typename... Parameters, typename... Arguments>
inline Result enter(Result (*operation)(Parameters...), Arguments&&... arguments) {
  ZeroOutMoviesError();
  [[maybe_unused]] const std::tuple<KeptInCall<std::decay_t<Arguments>>...> kept{arguments...};
  return withoutExceptions([&]() -> Result { return operation(std::forward<Arguments>(arguments)...); },
                           [] { RSetMoviesError_priv(memFullErr); });
}
