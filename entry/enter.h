// What every entry point does: it forgets the thread's movies error, and the operation does the work. Its
// movies, tracks and media stay until it returns, whatever clients do that are called meanwhile. When memory is
// short for one of its containers the answer is memFullErr or NULL, and memFullErr is the movies error.
//
//   OSErr KMSetAtomID(KMAtomContainer c, KMAtom a, KMAtomID id) { return enter(KMSetAtomID_priv, c, a, id); }
#pragma once

#include <tuple>
#include <type_traits>
#include <utility>

#include "foundation/library_in_use.h"
#include "foundation/movies_error.h"
#include "movie/in_use.h"

// What is kept of an argument: movies, tracks and media.
template <typename Argument>
struct KeptInCall {
  explicit KeptInCall(const Argument&) {}
  static constexpr bool isRefused() { return false; }
};
template <typename Argument>
requires std::is_same_v<Argument, Movie> || std::is_same_v<Argument, Track> || std::is_same_v<Argument, Media>
struct KeptInCall<Argument> {
  explicit KeptInCall(Argument argument) : inUse(argument) {}
  bool isRefused() const { return inUse.isRefused(); }
  const MovieInUse inUse;
};

// Calls that make or open movies keep the library, which the program may leave on another thread.
struct NothingInUse {};
template <typename Result, typename... Parameters>
using LibraryInCall =
    std::conditional_t<(std::is_same_v<Result, Movie> || ... || std::is_same_v<Parameters, Movie*>),
                       LibraryInUse, NothingInUse>;

template <typename Result>
Result refusal() {
  RSetInvalidMovie_priv();
  if constexpr (std::is_same_v<Result, OSErr>) {
    return invalidMovie;
  } else {
    return Result();
  }
}

template <typename Result, typename... Parameters, typename... Arguments>
inline Result enter(Result (*operation)(Parameters...), Arguments&&... arguments) {
  ZeroOutMoviesError();
  [[maybe_unused]] const LibraryInCall<Result, Parameters...> library;
  [[maybe_unused]] const std::tuple<KeptInCall<std::decay_t<Arguments>>...> kept{arguments...};
  if (std::apply([](const auto&... each) { return (each.isRefused() || ...); }, kept))
    return refusal<Result>();
  return withoutExceptions([&]() -> Result { return operation(std::forward<Arguments>(arguments)...); },
                           [] { RSetMoviesError_priv(memFullErr); });
}
