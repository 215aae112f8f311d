/*
 * Decides where the bytes of a movie go: into a handle that stays in memory, into a resource, or
 * to a file or data handler. SetUpPutPartials_priv stores a room procedure and a patch procedure
 * for the target in the state. Bytes gather in the buffer, where base is the target position of
 * its first byte and offset is how much of it is filled. For resources and files a buffer that
 * cannot grow is written out and filled again from its start. CleanupPutPartials_priv must come
 * last, since it writes what is still in the buffer.
 */
#include "moviefile/write_target.h"

#include <cstring>

#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/errors.h"
#include "movie/ask_handler.h"
#include "moviefile/files/open_files.h"

namespace {

// Added when the buffer grows, so that a run of small puts does not resize it each time.
constexpr std::uint32_t spareRoom = 1024;
constexpr std::int16_t byDataHandler = -1;
constexpr OSErr pastLimit = -34;

using WriteBytes = OSErr (*)(PublicMovieWriteState* state, std::uint32_t position, const void* bytes,
                             std::uint32_t size);

OSErr writeResource(PublicMovieWriteState* state, std::uint32_t position, const void* bytes,
                    std::uint32_t size) {
  return WritePartialResource(state->resource, static_cast<Size>(position), bytes, static_cast<Size>(size));
}

OSErr writeFile(PublicMovieWriteState* state, std::uint32_t position, const void* bytes, std::uint32_t size) {
  // Positions count from where the movie starts in the file. The sum has 64 bits, so it does not
  // wrap at 4 GB.
  std::int64_t at = state->startPosition + std::int64_t{position};
  if (state->fileReference != byDataHandler) {
    const OSErr error = DKWrite64_priv(state->fileReference, static_cast<Size>(size), bytes, at, nullptr);
    return error == noErr ? DKFlush_priv(state->fileReference) : error;
  }
  auto result = DataHWrite64(state->dataHandler, bytes, &at, size, nullptr, 0);
  // The older call takes a 32-bit position, so it is a second try just for places below 4 GB.
  if (result != noErr && at >> 32 == 0) {
    result = DataHWrite(state->dataHandler, bytes, static_cast<std::uint32_t>(at), size, nullptr, 0);
  }
  return static_cast<OSErr>(result);
}

OSErr writeBuffer(PublicMovieWriteState* state, WriteBytes write) {
  if (state->offset == 0) return noErr;
  const HandleLock lock(state->buffer);
  const OSErr error = write(state, state->base, *state->buffer, state->offset);
  // base and offset stay as they were, so the bytes still count as unwritten.
  if (error != noErr) return recorded(error);
  state->base += state->offset;
  state->offset = 0;
  return noErr;
}

std::uint64_t roomEnd(const PublicMovieWriteState* state, std::uint32_t size) {
  // Widened before adding, since two 32-bit numbers could wrap and look like enough room.
  return std::uint64_t{state->offset} + size;
}

OSErr grow(PublicMovieWriteState* state, std::uint64_t size) {
  if (size > UINT32_MAX) return memFullErr;
  const OSErr error = QRMemSetHandleSize(state->buffer, static_cast<Size>(size));
  // capacity changes after a success alone, so it keeps matching the real size of the handle.
  if (error == noErr) state->capacity = static_cast<std::uint32_t>(size);
  return error;
}

OSErr handleNeedRoom(PublicMovieWriteState* state, std::uint32_t size) {
  const std::uint64_t end = roomEnd(state, size);
  // The comparison is strict: with a capacity of 4, putting 4 bytes at offset 0 grows the buffer
  // to 1028. Nothing can be written out here, so a failure to grow is final.
  return end < state->capacity ? OSErr{noErr} : recorded(grow(state, end + spareRoom));
}

// What no longer fits into memory is written out.
OSErr needRoom(PublicMovieWriteState* state, std::uint32_t size, WriteBytes write) {
  // Tries the present room, then a larger buffer, then writing out. With capacity 3000, offset
  // 2500 and size 800 it asks for 4324 bytes. If that fails, the 2500 bytes are written, offset
  // becomes 0 and the 800 fit.
  const std::uint64_t end = roomEnd(state, size);
  if (end < state->capacity || grow(state, end + spareRoom) == noErr) return noErr;
  if (const OSErr error = writeBuffer(state, write)) return error;
  return size > state->capacity ? grow(state, size) : OSErr{noErr};
}
OSErr resNeedRoom(PublicMovieWriteState* state, std::uint32_t size) {
  return needRoom(state, size, writeResource);
}
OSErr fileNeedRoom(PublicMovieWriteState* state, std::uint32_t size) {
  // The end is a place in the file, startPosition included. A limit of 0 means there is none.
  const std::int64_t end =
      state->startPosition + std::int64_t{state->base} + static_cast<std::int64_t>(roomEnd(state, size));
  return state->limit && end > state->limit ? pastLimit : needRoom(state, size, writeFile);
}

OSErr patch(PublicMovieWriteState* state, std::uint32_t position, std::uint32_t value, WriteBytes write) {
  const Big<std::uint32_t> stored = value;
  // What lies before base has left the buffer and is changed in the target. With base 5000,
  // position 4000 goes to the target and 5200 to byte 200 of the buffer. The four bytes must lie
  // wholly on one side, which holds for a number put as part of one record.
  if (position < state->base) return recorded(write(state, position, &stored, sizeof stored));
  std::memcpy(*state->buffer + (position - state->base), &stored, sizeof stored);
  return noErr;
}
OSErr handlePatchLong(PublicMovieWriteState* state, std::uint32_t position, std::uint32_t value) {
  // No write procedure is needed: base stays 0 for a handle, so the patch lands in the buffer.
  return patch(state, position, value, nullptr);
}
OSErr resPatchLong(PublicMovieWriteState* state, std::uint32_t position, std::uint32_t value) {
  return patch(state, position, value, writeResource);
}
OSErr filePatchLong(PublicMovieWriteState* state, std::uint32_t position, std::uint32_t value) {
  return patch(state, position, value, writeFile);
}

}  // namespace

OSErr SetUpPutPartials_priv(PublicMovieWriteState* state, bool isResource, std::int16_t fileReference) {
  state->limit = 0;
  state->movie = nullptr;
  state->base = state->offset = 0;
  state->fileReference = fileReference;
  state->partial = fileReference || isResource;
  state->resource = nullptr;
  // startPosition is set to 0 for the other targets but left alone here, so the caller has to
  // supply it for a file.
  if (fileReference) {
    state->needRoom = fileNeedRoom;
    state->patchLong = filePatchLong;
  } else {
    state->startPosition = 0;
    state->needRoom = isResource ? resNeedRoom : handleNeedRoom;
    state->patchLong = isResource ? resPatchLong : handlePatchLong;
    // The caller passes the resource in buffer. The swap leaves buffer empty, so a separate one is
    // made below.
    if (isResource) std::swap(state->resource, state->buffer);
  }
  OSErr error = noErr;
  if (!state->buffer) state->buffer = QRMemNewHandle(sizeof(std::uint32_t), &error);
  // A handle that the caller brought keeps its size as capacity, and it is filled from its first
  // byte.
  state->capacity = state->buffer ? static_cast<std::uint32_t>(QRMemGetHandleSize(state->buffer)) : 0;
  return error;
}

OSErr CleanupPutPartials_priv(PublicMovieWriteState* state) {
  if (state->fileReference) return writeBuffer(state, writeFile);
  if (!state->partial) return noErr;
  const OSErr error = writeBuffer(state, writeResource);
  // The buffer made for a resource is disposed of even when the last write failed.
  const OwnedHandle buffer(state->buffer);
  state->buffer = nullptr;
  return error;
}
