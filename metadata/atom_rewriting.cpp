#include "metadata/atom_rewriting.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "kinemo/error_numbers.h"
#include "metadata/atom_lists.h"

namespace {

constexpr std::uint32_t headSize = sizeof(AtomHead);

AtomHead atReadOffset(const KMAtomUtilProcessState& state) {
  return *reinterpret_cast<const AtomHead*>(*state.source + state.readOffset);
}

// How many bytes the whole atoms from the read offset to the end have.
std::uint32_t sizeOfAtoms(KMAtomUtilProcessState state, std::uint32_t end) {
  const std::uint32_t start = state.readOffset;
  std::uint32_t size = 0;
  while (KMAtomUtilGetAtomID(&state, nullptr, &size, end) == noErr && size >= headSize &&
         size <= end - state.readOffset && size <= state.sourceSize - state.readOffset) {
    state.readOffset += size;
  }
  return state.readOffset - start;
}

}  // namespace

OSErr KMAtomUtilBeginProcessing(KMAtomUtilProcessState* state, Handle source, Handle destination) {
  OSErr error = noErr;
  const Size sourceSize = source ? QRMemGetHandleSize(source, &error) : 0;
  const Size written = destination && error == noErr ? QRMemGetHandleSize(destination, &error) : 0;
  const auto end = static_cast<std::uint32_t>(written);
  *state = {source, static_cast<std::uint32_t>(sourceSize), 0, destination, end, end};
  return error;
}

OSErr KMAtomUtilProcessAtomContainer(KMAtomUtilProcessState* state, std::uint32_t end,
                                     std::int16_t handlerCount, KMAtomUtilHandler* handlers,
                                     std::uint32_t flags) {
  const std::span all(handlers, static_cast<std::size_t>(std::max<std::int16_t>(handlerCount, 0)));
  for (KMAtomUtilHandler& handler : all) handler.flags &= ~atomWasSeen;
  while (state->readOffset != end) {
    OSType type = 0;
    std::uint32_t size = 0;
    OSErr error = KMAtomUtilGetAtomID(state, &type, &size, end);
    if (error != noErr) return error;
    if (size > end - state->readOffset) break;
    if (size < headSize) return badMovieAtom;
    const auto handler = std::ranges::find(all, type, &KMAtomUtilHandler::type);
    if (handler != all.end()) {
      if (handler->flags & atomIsSingle && handler->flags & atomWasSeen) return badMovieAtom;
      handler->flags |= atomWasSeen;
      error = handler->procedure(state, type, size, handler->refCon);
    } else if (flags & skipOtherAtoms) {
      state->readOffset += size;
    } else {
      error = flags & copyOtherAtoms ? KMAtomUtilCopyAtom(state, size, nullptr, nullptr) : badMovieAtom;
    }
    if (error != noErr) return error;
  }
  const bool isComplete = std::ranges::all_of(all, [](const KMAtomUtilHandler& handler) {
    return !(handler.flags & atomIsRequired) || handler.flags & atomWasSeen;
  });
  return isComplete ? OSErr{noErr} : badMovieAtom;
}

OSErr KMAtomUtilProcessGenericAtomList(KMAtomUtilProcessState* state, std::int16_t handlerCount,
                                       KMAtomUtilHandler* handlers, OSType type, std::uint32_t size,
                                       std::uint32_t flags) {
  if (size < headSize || size > state->sourceSize - state->readOffset) return badMovieAtom;
  const std::uint32_t end = state->readOffset + size;
  std::uint32_t start = 0;
  OSErr error = KMAtomUtilPutAtomSizeID(state, &start, type);
  if (error != noErr) return error;
  state->readOffset += headSize;
  error = KMAtomUtilProcessAtomContainer(state, end, handlerCount, handlers, flags);
  if (error == noErr) KMAtomUtilPatchAtomSize(state, start);
  return error;
}

OSErr KMAtomUtilGetAtomID(const KMAtomUtilProcessState* state, OSType* type, std::uint32_t* size,
                          std::uint32_t end) {
  if (std::uint64_t{state->readOffset} + headSize > std::min(end, state->sourceSize)) return badMovieAtom;
  const AtomHead head = atReadOffset(*state);
  if (type) *type = head.type;
  if (size) *size = head.size;
  return noErr;
}

OSErr KMAtomUtilCopyAtom(KMAtomUtilProcessState* state, std::uint32_t length, std::uint32_t* readOffset,
                         std::uint32_t* writeOffset) {
  if (readOffset) *readOffset = state->readOffset;
  if (writeOffset) *writeOffset = state->writeOffset;
  const OSErr error = KMAtomUtilPutHandleData(state, state->source, state->readOffset, length);
  if (error == noErr) state->readOffset += length;
  return error;
}
OSErr KMAtomUtilCopyAtomList(KMAtomUtilProcessState* state, std::uint32_t end, std::uint32_t* readOffset,
                             std::uint32_t* writeOffset) {
  return KMAtomUtilCopyAtom(state, sizeOfAtoms(*state, end), readOffset, writeOffset);
}
void KMAtomUtilSkipAtomList(KMAtomUtilProcessState* state, std::uint32_t end, std::uint32_t* start,
                            std::uint32_t* stop) {
  *start = state->readOffset;
  *stop = state->readOffset += sizeOfAtoms(*state, end);
}

OSErr KMAtomUtilPutAtomSizeID(KMAtomUtilProcessState* state, std::uint32_t* offset, OSType type) {
  *offset = state->writeOffset;
  const AtomHead head{0, type};
  return KMAtomUtilPutPtrData(state, &head, 0, headSize);
}
void KMAtomUtilPatchAtomSize(KMAtomUtilProcessState* state, std::uint32_t offset) {
  reinterpret_cast<AtomHead*>(*state->destination + offset)->size = state->writeOffset - offset;
}

OSErr KMAtomUtilPutPtrData(KMAtomUtilProcessState* state, const void* data, std::uint32_t offset,
                           std::uint32_t length) {
  char* room = nullptr;
  const OSErr error = KMAtomUtilMakeRoom(state, length, &room);
  if (error != noErr) return error;
  std::memcpy(room, static_cast<const char*>(data) + offset, length);
  state->writeOffset += length;
  return noErr;
}
OSErr KMAtomUtilPutHandleData(KMAtomUtilProcessState* state, Handle data, std::uint32_t offset,
                              std::uint32_t length) {
  if (std::uint64_t{offset} + length > static_cast<std::uint64_t>(QRMemGetHandleSize(data))) return paramErr;
  const HandleLock lock(data);
  return KMAtomUtilPutPtrData(state, *data, offset, length);
}

OSErr KMAtomUtilMakeRoom(KMAtomUtilProcessState* state, std::uint32_t size, char** room) {
  constexpr std::uint32_t spare = 1024;
  if (size > state->capacity - state->writeOffset) {
    const std::uint64_t growth = size <= spare ? spare : std::uint64_t{size} + spare;
    if (growth > INT32_MAX) return memFullErr;
    const OSErr error = HandleUtilMakeRoomInHandle(state->destination, static_cast<Size>(state->capacity),
                                                   static_cast<Size>(growth));
    if (error != noErr) return error;
    state->capacity += static_cast<std::uint32_t>(growth);
  }
  *room = *state->destination + state->writeOffset;
  return noErr;
}
OSErr KMAtomUtilMakeRoomBetween(KMAtomUtilProcessState* state, std::uint32_t offset, std::uint32_t size) {
  if (offset > state->writeOffset) return paramErr;
  char* room = nullptr;
  const OSErr error = KMAtomUtilMakeRoom(state, size, &room);
  if (error != noErr) return error;
  char* const place = *state->destination + offset;
  std::memmove(place + size, place, state->writeOffset - offset);
  std::memset(place, 0, size);
  return noErr;
}
