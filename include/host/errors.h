// The host's error numbers, and what calls answer in place of an exception.
#pragma once

#include <new>
#include <stdexcept>
#include <type_traits>

#include "host/types.h"

inline constexpr OSErr noErr = 0;
inline constexpr OSErr queueErr = -1;                      // not in this queue
inline constexpr OSErr dskFulErr = -34;                    // no room on the volume
inline constexpr OSErr ioErr = -36;                        // any other input or output error
inline constexpr OSErr bdNamErr = -37;                     // bad or empty name
inline constexpr OSErr eofErr = -39;                       // end of data
inline constexpr OSErr fnfErr = -43;                       // no such item
inline constexpr OSErr dupFNErr = -48;                     // exists already
inline constexpr OSErr paramErr = -50;                     // bad argument
inline constexpr OSErr permErr = -54;                      // no permission, or another writer has the file
inline constexpr OSErr memFullErr = -108;                  // no memory
inline constexpr OSErr nilHandleErr = -109;                // no handle, or one that is gone
inline constexpr OSErr memLockedErr = -117;                // a locked block would have to move
inline constexpr OSErr dirNFErr = -120;                    // a folder on the way is missing or is a file
inline constexpr OSErr userCanceledErr = -128;             // the user, or a filter, said stop
inline constexpr OSErr resNotFound = -192;                 // no such resource
inline constexpr OSErr resFNotFound = -193;                // no such resource file
inline constexpr OSErr errForkNotOpen = -1404;             // not an open fork
inline constexpr OSErr errNameTooLong = -1410;             // name or path too long
inline constexpr OSErr errNoMoreItems = -1417;             // end of a folder
inline constexpr OSErr componentNotThreadSafeErr = -2098;  // component not thread-safe on a restricted thread
inline constexpr OSErr invalidComponentErr = -3000;        // no such component or instance
inline constexpr OSErr textEncodingUnknownErr = -8738;     // no such text encoding on this machine
inline constexpr OSErr textOutputFullErr = -8785;          // converted text needs more room

// The number for a value of `errno`; 0 gives 0.
OSErr errorFromErrno(int value);

namespace host_detail {
template <typename Result>
constexpr Result shortMemoryAnswer() {
  if constexpr (std::is_void_v<Result>) {
    return;
  } else if constexpr (std::is_integral_v<Result> && std::is_signed_v<Result> && sizeof(Result) > 1) {
    return memFullErr;
  } else {
    return Result{};
  }
}
}  // namespace host_detail

// Makes a call whose containers throw when memory is short. No exception may leave a component, a callback or
// an exported function, unless that answers a container itself: the answer is then memFullErr where the
// result can be an error number, and otherwise NULL, false or zero. `tell` is called before that.
template <typename Call, typename Tell>
auto withoutExceptions(Call&& call, Tell&& tell) -> decltype(call()) {
  try {
    return call();
  } catch (const std::bad_alloc&) {
    tell();
  } catch (const std::length_error&) {  // more than any memory holds
    tell();
  }
  return host_detail::shortMemoryAnswer<decltype(call())>();
}
template <typename Call>
auto withoutExceptions(Call&& call) -> decltype(call()) {
  return withoutExceptions(call, [] {});
}

// The same with another answer, for numbers that are no errors.
template <typename Result, typename Call>
Result withoutExceptionsOr(Result otherwise, Call&& call) {
  Result result = otherwise;
  withoutExceptions([&] { result = call(); });
  return result;
}
