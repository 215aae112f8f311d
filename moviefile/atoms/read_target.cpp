/*
 * Fills the buffer of a reading state from a file, a procedure or a resource. SetUpGetPartials
 * stores the source and a matching fillProc in the state, then either has the whole atom brought
 * in or leaves an empty buffer for reading in parts. Later loads go through that fillProc to
 * refill, which moves the buffer's beginning to the current offset. The state's base is thus the
 * position in the stored movie of the buffer's first byte, and the read procedures take their
 * place from it.
 */
#include "moviefile/atoms/read_target.h"

#include <algorithm>
#include <cstring>

#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/error_numbers.h"
#include "moviefile/atoms/reading.h"
#include "moviefile/files/open_files.h"

namespace {

using ReadBytes = OSErr (*)(PublicMovieReadState* state, std::uint32_t size);

// A file reference of 0 means that a MovieSource delivers the bytes. It gets the position within
// the movie, without startPosition.
OSErr readFile(PublicMovieReadState* state, std::uint32_t size) {
  if (state->fileReference == 0) {
    const auto source = state->readRefCon.to<const MovieSource*>();
    return source->read(state->base, size, *state->buffer, source->refCon);
  }
  Size count = size;
  // Added in 64 bits, so a movie may lie beyond the first 4 GB of its file.
  return DKRead64_priv(state->fileReference, &count, *state->buffer,
                       state->startPosition + std::int64_t{state->base}, nullptr);
}
OSErr readResource(PublicMovieReadState* state, std::uint32_t size) {
  return ReadPartialResource(state->resource, static_cast<Size>(state->base), *state->buffer,
                             static_cast<Size>(size));
}

// Lets the buffer begin at the state's offset and have these bytes.
OSErr refill(PublicMovieReadState* state, std::uint32_t size, ReadBytes read) {
  // Comes before the read, which goes by the base. With base 1000 and offset 200 the bytes are
  // read from 1200, and the offset is then 0.
  state->base += state->offset;
  // The buffer only grows here; a smaller request reuses it.
  if (state->allocated < size) {
    if (const OSErr error = QRMemSetHandleSize(state->buffer, static_cast<Size>(size))) return error;
    state->allocated = size;
  }
  // Locked only after the resizing, which may have to move the block.
  const HandleLock lock(state->buffer);
  const OSErr error = read(state, size);
  state->offset = 0;
  state->dataEnd = size;
  return error;
}

// The whole atom in a new buffer of that size at first, which can be had or not.
OSErr readWhole(PublicMovieReadState* state, std::uint32_t size) {
  OSErr error = noErr;
  OwnedHandle buffer(QRMemNewHandle(static_cast<Size>(size), &error));
  if (error != noErr) return error;
  // The state borrows the handle, since fillProc reads into the state's buffer. Ownership passes
  // to it only on success.
  state->buffer = buffer;
  state->allocated = size;
  error = state->fillProc(state, size);
  if (error == noErr) {
    buffer.release();
  } else {
    // The handle is disposed of on return, so the state must not keep it.
    state->buffer = nullptr;
    state->allocated = state->dataEnd = 0;
  }
  return error;
}

}  // namespace

OSErr getFileData(PublicMovieReadState* state, std::uint32_t size) { return refill(state, size, readFile); }
OSErr getResData(PublicMovieReadState* state, std::uint32_t size) {
  return refill(state, size, readResource);
}

OSErr dataForkGetFileData(std::uint32_t position, std::uint32_t count, void* destination, Word refCon) {
  const auto& movie = *refCon.to<const DataForkMovie*>();
  auto bytes = static_cast<char*>(destination);
  std::int64_t from = movie.position + position;
  // A request for 100 bytes at 0 gets the 8 made-up ones and 92 from the file, beginning 8 behind
  // the stored position. One for 8 bytes does not touch the file.
  if (position == 0) {
    const AtomHead head{movie.size, 'moov'};
    const std::uint32_t made = std::min<std::uint32_t>(count, sizeof head);
    std::memcpy(bytes, &head, made);
    bytes += made;
    count -= made;
    from += made;
  }
  if (count == 0) return noErr;
  Size size = count;
  return DKRead64_priv(movie.fileReference, &size, bytes, from, nullptr);
}

OSErr SetUpGetPartials(PublicMovieReadState* state, bool isResource, bool inParts, bool* whole,
                       std::uint32_t size, const MovieCreationOptions* options) {
  // Of larger atoms only as much is in memory as somebody reads at a time.
  constexpr std::uint64_t largestWhole = 0x13FFFFF;
  *whole = false;
  // Everything not copied over below starts at zero, so leftovers in the caller's state have no
  // effect.
  PublicMovieReadState fresh{};
  fresh.parentDataRef = state->parentDataRef;
  fresh.parentDataRefType = state->parentDataRefType;
  fresh.options = options;
  if (isResource) {
    fresh.resource = state->buffer;
    fresh.fillProc = getResData;
    // Replaces the size that was passed in.
    size = static_cast<std::uint32_t>(ResourceSizeOnDisk(fresh.resource));
  } else {
    fresh.fileReference = state->fileReference;
    fresh.startPosition = state->startPosition;
    fresh.readRefCon = state->readRefCon;
    fresh.fillProc = getFileData;
  }
  *state = fresh;

  // Two and a half times the size must fit, reckoned in 64 bits so that it cannot wrap: 8388607
  // bytes give 20971517 and are read whole, 8388608 give 20971520 and are not.
  if (!inParts && std::uint64_t{size} * 2 + size / 2 <= largestWhole) {
    if (isResource && LoadResource(state->resource) == noErr) {
      // The loaded resource serves as the buffer itself, without a copy.
      state->buffer = state->resource;
      state->dataEnd = size;
      *whole = true;
      return noErr;
    }
    const OSErr error = readWhole(state, size);
    *whole = error == noErr;
    // When data is still arriving the caller is told so at once. Other errors, such as too little
    // memory, lead to reading in parts.
    if (*whole || error == dataStillArriving) return error;
    state->base = state->offset = 0;
  }
  OSErr error = noErr;
  // Empty, with nothing counted as allocated, so the first refill gives it its size.
  state->buffer = QRMemNewHandle(0, &error);
  state->partialRead = 1;
  return error;
}
