#include "streaming/toolkit/buffers.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/errors.h"
#include "kinemo/streaming_memory.h"

namespace {

OSErr resize(KMSSimpleBuffer& buffer, std::uint64_t size) {
  if (size > 0x7FFFFFFF) return memFullErr;
  SetHandleSize(buffer.handle, static_cast<Size>(size));
  if (const OSErr error = MemError()) return error;
  buffer.capacity = static_cast<std::uint32_t>(size);
  return noErr;
}

// Appends at the given place, which is not behind the end.
OSErr write(KMSSimpleBuffer& buffer, std::uint32_t place, const void* data, std::uint32_t length,
            bool endsInZero) {
  const std::uint64_t end = std::uint64_t{place} + length + endsInZero;
  if (end > 0x7FFFFFFF) return memFullErr;
  if (const OSErr error = KMSSimpleBufferInsureHandleSize(&buffer, static_cast<std::uint32_t>(end))) {
    return error;
  }
  if (length > 0) std::memcpy(*buffer.handle + place, data, length);
  if (endsInZero) (*buffer.handle)[end - 1] = 0;
  buffer.length = static_cast<std::uint32_t>(end);
  return noErr;
}

void cut(KMSSimpleBuffer& buffer, std::uint32_t end, std::uint32_t offset, std::uint32_t count) {
  if (offset >= end) return;
  count = std::min(count, end - offset);
  char* const place = *buffer.handle + offset;
  std::memmove(place, place + count, buffer.length - offset - count);
  buffer.length -= count;
}

}  // namespace

void KMSSimpleBufferInitialize(std::uint32_t flags, KMSSimpleBuffer* buffer) {
  *buffer = {nullptr, 0, 0, 512, 0, flags};
}

void KMSSimpleBufferDispose(KMSSimpleBuffer* buffer) {
  if (Handle handle = KMSSimpleBufferDetachBufferHandle(buffer)) DisposeHandle(handle);
}

OSErr KMSSimpleBufferInsureHandleSize(KMSSimpleBuffer* buffer, std::uint32_t size) {
  const std::uint64_t whole = (std::uint64_t{size} + buffer->granule - 1) / buffer->granule * buffer->granule;
  if (!buffer->handle) {
    if (whole > 0x7FFFFFFF) return memFullErr;
    buffer->handle = KMSNewHandle(static_cast<Size>(whole), 0, nullptr);
    if (!buffer->handle) return memFullErr;
    buffer->capacity = static_cast<std::uint32_t>(whole);
    buffer->length = 0;
    return noErr;
  }
  if (size > buffer->capacity) return resize(*buffer, whole);
  if (size < buffer->capacity && buffer->flags & bufferShrinks) return resize(*buffer, size);
  return noErr;
}

OSErr KMSSimpleBufferSetBuffer(KMSSimpleBuffer* buffer, const void* data, std::uint32_t length) {
  return write(*buffer, 0, data, length, false);
}

OSErr KMSSimpleBufferConcatenateBuffer(KMSSimpleBuffer* buffer, const void* data, std::uint32_t length) {
  return write(*buffer, buffer->length, data, length, false);
}

OSErr KMSSimpleBufferConcatenateChar(KMSSimpleBuffer* buffer, char character) {
  return write(*buffer, buffer->length, &character, 1, false);
}

OSErr KMSSimpleBufferResetBuffer(KMSSimpleBuffer* buffer) {
  const OSErr error = KMSSimpleBufferInsureHandleSize(buffer, 0);
  buffer->length = 0;
  return error;
}

char* KMSSimpleBufferGetBufferData(const KMSSimpleBuffer* buffer) {
  return buffer->handle ? *buffer->handle : nullptr;
}

std::uint32_t KMSSimpleBufferGetBufferLength(const KMSSimpleBuffer* buffer) { return buffer->length; }

OSErr KMSSimpleBufferLock(KMSSimpleBuffer* buffer) {
  if (!buffer->handle) {
    if (const OSErr error = KMSSimpleBufferInsureHandleSize(buffer, 0)) return error;
  }
  if (buffer->lockCount++ == 0) HLock(buffer->handle);
  return noErr;
}

void KMSSimpleBufferUnlock(KMSSimpleBuffer* buffer) {
  if (buffer->lockCount > 0 && --buffer->lockCount == 0 && buffer->handle) HUnlock(buffer->handle);
}

bool KMSSimpleBufferIsLocked(const KMSSimpleBuffer* buffer) {
  return buffer->handle && buffer->lockCount > 0;
}

Handle KMSSimpleBufferDetachBufferHandle(KMSSimpleBuffer* buffer) {
  buffer->length = buffer->capacity = buffer->lockCount = 0;
  return std::exchange(buffer->handle, nullptr);
}

OSErr KMSStringBufferInitialize(std::uint32_t flags, KMSStringBuffer* buffer) {
  KMSSimpleBufferInitialize(flags, buffer);
  return KMSStringBufferResetBuffer(buffer);
}

void KMSStringBufferDispose(KMSStringBuffer* buffer) { KMSSimpleBufferDispose(buffer); }

OSErr KMSStringBufferSetString(KMSStringBuffer* buffer, const char* text, std::uint32_t length) {
  return write(*buffer, 0, text, length, true);
}

OSErr KMSStringBufferConcatenateString(KMSStringBuffer* buffer, const char* text, std::uint32_t length) {
  return length ? write(*buffer, KMSStringBufferGetStringLength(buffer), text, length, true) : noErr;
}

OSErr KMSStringBufferResetBuffer(KMSStringBuffer* buffer) { return write(*buffer, 0, nullptr, 0, true); }

char* KMSStringBufferGetString(const KMSStringBuffer* buffer) { return KMSSimpleBufferGetBufferData(buffer); }

std::uint32_t KMSStringBufferGetStringLength(const KMSStringBuffer* buffer) {
  return buffer->length ? buffer->length - 1 : 0;
}

OSErr KMSStringBufferCopySection(KMSStringBuffer* source, std::uint32_t offset, std::uint32_t length,
                                 KMSStringBuffer* destination) {
  if (const OSErr error = KMSStringBufferLock(source)) return error;
  const std::uint32_t there = KMSStringBufferGetStringLength(source);
  offset = std::min(offset, there);
  const OSErr error =
      KMSStringBufferSetString(destination, *source->handle + offset, std::min(length, there - offset));
  KMSStringBufferUnlock(source);
  return error;
}

OSErr KMSStringBufferRemoveChars(KMSStringBuffer* buffer, std::uint32_t offset, std::uint32_t count) {
  cut(*buffer, KMSStringBufferGetStringLength(buffer), offset, count);
  return noErr;
}

OSErr KMSStringBufferRemove(KMSStringBuffer* buffer, std::uint32_t offset, std::uint32_t count) {
  cut(*buffer, buffer->length, offset, count);
  return noErr;
}

OSErr KMSStringBufferLock(KMSStringBuffer* buffer) {
  // Also a new handle ends in a zero byte.
  const OSErr error = buffer->handle ? OSErr{noErr} : KMSStringBufferResetBuffer(buffer);
  return error == noErr ? KMSSimpleBufferLock(buffer) : error;
}
void KMSStringBufferUnlock(KMSStringBuffer* buffer) { KMSSimpleBufferUnlock(buffer); }
bool KMSStringBufferIsLocked(const KMSStringBuffer* buffer) { return KMSSimpleBufferIsLocked(buffer); }
