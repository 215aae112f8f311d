// Memory: relocatable blocks behind handles, and fixed blocks.
//
// A handle is the address of a master pointer, and `*handle` is the block. A block moves only when it is
// resized while it is unlocked; keep no pointer into it across such a call. After disposal the master
// pointer stays readable and is NULL, and it is handed out again only after some thousand others: so
// `*handle == nullptr` still tells, long afterwards, that the thing behind the handle is gone.
//
// Every call may be made on any thread, but one handle is for one thread at a time. Blocks are aligned for
// any type, and a size of 0 is legal. Where a call has an error pointer, it may be NULL. All calls answer
// nilHandleErr for NULL and for a handle that was disposed of, and memFullErr when memory is short.
#pragma once

#include <utility>

#include "host/errors.h"
#include "host/types.h"

// A new block of `size` bytes, NULL when memory is short. The second form fills it with zeroes.
Handle QRMemNewHandle(Size size, OSErr* error = nullptr);
Handle QRMemNewHandleClear(Size size, OSErr* error = nullptr);

// A handle without a block: its master pointer is NULL and its size 0. QRMemReallocateHandle and
// QRMemSetHandleSize give it one.
Handle QRMemNewEmptyHandle(OSErr* error = nullptr);

// Whether an address is that of a handle which was not disposed of. Only for addresses from outside, such as
// one in a file: all other calls trust their argument, and this one is slow.
bool IsHandle(Handle candidate);

OSErr QRMemDisposeHandle(Handle handle);

// Frees the block and keeps the handle, as an empty one. memLockedErr when it is locked.
OSErr QRMemEmptyHandle(Handle handle);

// Replaces the block by a new one, whose contents are not defined.
OSErr QRMemReallocateHandle(Handle handle, Size size);

// Keeps the contents up to the smaller size. The block may move; one that is locked does not, and answers
// memLockedErr when it would have to. After an error the block is as it was. Shrinking always works.
OSErr QRMemSetHandleSize(Handle handle, Size size);
Size QRMemGetHandleSize(Handle handle, OSErr* error = nullptr);

// The state byte: bit 0x80 says that the block is locked, the other bits are the caller's own.
inline constexpr std::uint8_t lockedHandleState = 0x80;
std::uint8_t QRMemHGetState(Handle handle, OSErr* error = nullptr);
OSErr QRMemHSetState(Handle handle, std::uint8_t state);

// The handle whose block begins at this address; NULL and nilHandleErr for a fixed block.
Handle QRMemRecoverHandle(const void* block, OSErr* error = nullptr);

// Replaces the handle in the variable by a new copy of it. On failure the variable stays as it was.
OSErr QRMemHandToHand(Handle* handle);

// Copies bytes into a new handle, which is NULL after an error, or in place of a handle's contents.
OSErr QRMemPtrToHand(const void* bytes, Handle* handle, Size size);
OSErr QRMemPtrToXHand(const void* bytes, Handle handle, Size size);

// Append bytes, or the contents of another handle (or of the same one), to a handle.
OSErr QRMemPtrAndHand(const void* bytes, Handle handle, Size size);
OSErr QRMemHandAndHand(Handle from, Handle to);

// Finds `find` from the offset on, puts `with` in its place and answers the offset behind that, or -1 when
// it is not found. `find` NULL stands for the `findSize` bytes at the offset, or for all from there on when
// `findSize` is negative. `with` NULL only finds: the answer is then the place. With a `withSize` of 0 and
// any address in `with` the bytes are removed. Neither may lie in the handle itself.
Size QRMemMunger(Handle handle, Size offset, const void* find, Size findSize, const void* with, Size withSize,
                 OSErr* error = nullptr);

// Fixed blocks. They never move, so QRMemSetPtrSize only shrinks them and answers memFullErr for a larger
// size.
Ptr QRMemNewPtr(Size size, OSErr* error = nullptr);
Ptr QRMemNewPtrClear(Size size, OSErr* error = nullptr);
OSErr QRMemDisposePtr(void* block);
OSErr QRMemSetPtrSize(void* block, Size size);
Size QRMemGetPtrSize(const void* block, OSErr* error = nullptr);

// The room that is left, as far as anyone can tell: 0x7FFFFFFF each.
std::int32_t PurgeSpace(std::int32_t* contiguous);
std::int32_t FreeMem();

// Holds a handle and disposes of it at the end. `out()` is for calls that answer a new handle.
class OwnedHandle {
 public:
  OwnedHandle() = default;
  explicit OwnedHandle(Handle handle) : handle_(handle) {}
  OwnedHandle(OwnedHandle&& other) noexcept : handle_(other.release()) {}
  OwnedHandle& operator=(OwnedHandle&& other) noexcept {
    reset(other.release());
    return *this;
  }
  ~OwnedHandle() { reset(); }

  operator Handle() const { return handle_; }
  operator Word() const { return handle_; }
  Handle release() { return std::exchange(handle_, nullptr); }
  void reset(Handle handle = nullptr) {
    if (Handle old = std::exchange(handle_, handle)) QRMemDisposeHandle(old);
  }
  Handle* out() {
    reset();
    return &handle_;
  }

 private:
  Handle handle_ = nullptr;
};

// A handle that somebody else owns and may dispose of at any time. Its master pointer may serve another
// handle by then, and this one knows the two apart.
class LentHandle {
 public:
  LentHandle() = default;
  explicit LentHandle(Handle handle);
  // NULL when there was none, and when it is gone.
  Handle get() const;

 private:
  Handle handle_ = nullptr;
  std::uint32_t use_ = 0;
};

// Keeps a handle locked, then gives it back the state that it had.
class HandleLock {
 public:
  explicit HandleLock(Handle handle) : handle_(handle), state_(QRMemHGetState(handle)) {
    QRMemHSetState(handle, state_ | lockedHandleState);
  }
  ~HandleLock() { QRMemHSetState(handle_, state_); }
  HandleLock(const HandleLock&) = delete;
  HandleLock& operator=(const HandleLock&) = delete;

 private:
  Handle handle_;
  std::uint8_t state_;
};

// The classic names: the same calls, which leave their error in MemError(), one for each thread.
OSErr MemError();
void LMSetMemErr(OSErr error);

namespace host_detail {
template <typename Call, typename... Arguments>
auto leavingMemError(Call call, Arguments... arguments) {
  OSErr error = noErr;
  auto result = call(arguments..., &error);
  LMSetMemErr(error);
  return result;
}
inline OSErr asMemError(OSErr error) {
  LMSetMemErr(error);
  return error;
}
}  // namespace host_detail

inline Handle NewHandle(Size size) { return host_detail::leavingMemError(QRMemNewHandle, size); }
inline Handle NewHandleClear(Size size) { return host_detail::leavingMemError(QRMemNewHandleClear, size); }
inline Handle NewEmptyHandle() { return host_detail::leavingMemError(QRMemNewEmptyHandle); }
inline void DisposeHandle(Handle handle) { host_detail::asMemError(QRMemDisposeHandle(handle)); }
inline void EmptyHandle(Handle handle) { host_detail::asMemError(QRMemEmptyHandle(handle)); }
inline Size GetHandleSize(Handle handle) { return host_detail::leavingMemError(QRMemGetHandleSize, handle); }
inline void SetHandleSize(Handle handle, Size size) {
  host_detail::asMemError(QRMemSetHandleSize(handle, size));
}
inline std::uint8_t HGetState(Handle handle) { return host_detail::leavingMemError(QRMemHGetState, handle); }
inline void HSetState(Handle handle, std::uint8_t state) {
  host_detail::asMemError(QRMemHSetState(handle, state));
}
inline void HLock(Handle handle) { HSetState(handle, HGetState(handle) | lockedHandleState); }
inline void HUnlock(Handle handle) {
  HSetState(handle, static_cast<std::uint8_t>(HGetState(handle) & ~lockedHandleState));
}
inline OSErr HandToHand(Handle* handle) { return host_detail::asMemError(QRMemHandToHand(handle)); }
inline OSErr HandAndHand(Handle from, Handle to) {
  return host_detail::asMemError(QRMemHandAndHand(from, to));
}
inline OSErr PtrToHand(const void* bytes, Handle* handle, Size size) {
  return host_detail::asMemError(QRMemPtrToHand(bytes, handle, size));
}
inline OSErr PtrToXHand(const void* bytes, Handle handle, Size size) {
  return host_detail::asMemError(QRMemPtrToXHand(bytes, handle, size));
}
inline OSErr PtrAndHand(const void* bytes, Handle handle, Size size) {
  return host_detail::asMemError(QRMemPtrAndHand(bytes, handle, size));
}
inline Size Munger(Handle handle, Size offset, const void* find, Size findSize, const void* with,
                   Size withSize) {
  return host_detail::leavingMemError(QRMemMunger, handle, offset, find, findSize, with, withSize);
}
inline Ptr NewPtr(Size size) { return host_detail::leavingMemError(QRMemNewPtr, size); }
inline Ptr NewPtrClear(Size size) { return host_detail::leavingMemError(QRMemNewPtrClear, size); }
inline void DisposePtr(void* block) { host_detail::asMemError(QRMemDisposePtr(block)); }
inline Size GetPtrSize(const void* block) { return host_detail::leavingMemError(QRMemGetPtrSize, block); }
inline void SetPtrSize(void* block, Size size) { host_detail::asMemError(QRMemSetPtrSize(block, size)); }
