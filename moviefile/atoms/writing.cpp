/*
 * Puts bytes, records and whole atoms at the current write position. The puts end in putBytes,
 * which gets room through state->needRoom, copies the bytes and moves offset on. The size of an
 * atom is known only after its contents, so PutAtomSizeID_priv puts a head with size 0 and
 * PatchAtomSize_priv fills in the number through state->patchLong.
 */
#include "moviefile/atoms/writing.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "host/memory.h"
#include "kinemo/errors.h"
#include "moviefile/atoms/reading.h"

namespace {

// Counts what was already written out too, so a remembered start stays right after the buffer is
// emptied.
std::uint32_t positionOf(const PublicMovieWriteState* state) { return state->base + state->offset; }

// The number that a block begins with: how many bytes it has.
std::uint32_t sizeOfSized(Handle data) {
  Big<std::uint32_t> size;
  const auto there = static_cast<std::size_t>(QRMemGetHandleSize(data));
  if (there < sizeof size) return 0;
  std::memcpy(&size, *data, sizeof size);
  // A block that claims 100 bytes in a handle of 60 gives 60, so no reading goes past the handle.
  return static_cast<std::uint32_t>(std::min<std::size_t>(size, there));
}

}  // namespace

OSErr MakeRoom_priv(PublicMovieWriteState* state, std::uint32_t size, Ptr* room) {
  // May move the buffer or set offset back to 0, so the address is worked out afterwards. offset
  // is not moved on; the caller does that.
  const OSErr error = state->needRoom(state, size);
  *room = *state->buffer + (error == noErr ? state->offset : 0);
  return error;
}

OSErr CheckRoom(PublicMovieWriteState* state, std::uint32_t size, Ptr* room) {
  constexpr OSErr noRoom = -2016;
  *room = *state->buffer + state->offset;
  const auto end = static_cast<Size>(std::uint64_t{state->offset} + size);
  // One byte must stay over: with 100 bytes and offset 60, a size of 39 passes and 40 does not.
  return QRMemGetHandleSize(state->buffer) > end ? OSErr{noErr} : noRoom;
}

OSErr putBytes(PublicMovieWriteState* state, const void* bytes, Size size) {
  if (size < 0 || size > std::numeric_limits<std::int32_t>::max()) return paramErr;
  Ptr room = nullptr;
  const OSErr error = MakeRoom_priv(state, static_cast<std::uint32_t>(size), &room);
  if (error != noErr) return error;
  std::memcpy(room, bytes, static_cast<std::size_t>(size));
  state->offset += static_cast<std::uint32_t>(size);
  return noErr;
}

OSErr PutAtomSizeID_priv(PublicMovieWriteState* state, std::uint32_t* start, OSType type) {
  *start = positionOf(state);
  return putRecord(state, AtomHead{0, type});
}
OSErr PatchAtomSize_priv(PublicMovieWriteState* state, std::uint32_t start) {
  // The size includes the head: an atom from 100 to 120 gets 20.
  return state->patchLong(state, start, positionOf(state) - start);
}

OSErr PutHandleOfSize_priv(PublicMovieWriteState* state, Handle data, std::uint32_t size) {
  if (!data || std::uint64_t{size} > static_cast<std::uint64_t>(QRMemGetHandleSize(data))) return paramErr;
  // Making room may move memory, and *data has to stay valid until the copy is done.
  const HandleLock lock(data);
  return putBytes(state, *data, static_cast<Size>(size));
}
OSErr PutSizedHandle_priv(PublicMovieWriteState* state, Handle data) {
  const std::uint32_t size = data ? sizeOfSized(data) : 0;
  // No data still puts a size of 0, so a reader finds the number it expects.
  return size ? PutHandleOfSize_priv(state, data, size) : putRecord(state, Big<std::uint32_t>(0));
}

OSErr PutHandleSizedAtom_priv(PublicMovieWriteState* state, Handle data, OSType type) {
  if (!data) return noErr;
  return putAtom(state, type, [&] {
    return PutHandleOfSize_priv(state, data, static_cast<std::uint32_t>(QRMemGetHandleSize(data)));
  });
}
