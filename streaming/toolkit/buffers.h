// Growable runs of bytes, and of text that always ends in a zero byte, each in one handle.
#pragma once

#include "host/memory.h"

struct KMSSimpleBuffer {
  Handle handle;  // NULL until there is something in it
  std::uint32_t length;
  std::uint32_t capacity;
  std::uint32_t granule;
  std::uint32_t lockCount;
  std::uint32_t flags;
};
inline constexpr std::uint32_t bufferShrinks = 2;  // the handle gives back what is not needed

void KMSSimpleBufferInitialize(std::uint32_t flags, KMSSimpleBuffer* buffer);
void KMSSimpleBufferDispose(KMSSimpleBuffer* buffer);
// Makes room for so many bytes. An error leaves the buffer as it was, here and below.
[[nodiscard]] OSErr KMSSimpleBufferInsureHandleSize(KMSSimpleBuffer* buffer, std::uint32_t size);
[[nodiscard]] OSErr KMSSimpleBufferSetBuffer(KMSSimpleBuffer* buffer, const void* data, std::uint32_t length);
[[nodiscard]] OSErr KMSSimpleBufferConcatenateBuffer(KMSSimpleBuffer* buffer, const void* data,
                                                     std::uint32_t length);
[[nodiscard]] OSErr KMSSimpleBufferConcatenateChar(KMSSimpleBuffer* buffer, char character);
[[nodiscard]] OSErr KMSSimpleBufferResetBuffer(KMSSimpleBuffer* buffer);
// Good until the buffer grows, or as long as it is locked.
char* KMSSimpleBufferGetBufferData(const KMSSimpleBuffer* buffer);
std::uint32_t KMSSimpleBufferGetBufferLength(const KMSSimpleBuffer* buffer);
[[nodiscard]] OSErr KMSSimpleBufferLock(KMSSimpleBuffer* buffer);
void KMSSimpleBufferUnlock(KMSSimpleBuffer* buffer);
bool KMSSimpleBufferIsLocked(const KMSSimpleBuffer* buffer);
// The handle is the caller's then, and the buffer is empty.
Handle KMSSimpleBufferDetachBufferHandle(KMSSimpleBuffer* buffer);

// The length counts the zero byte at the end.
using KMSStringBuffer = KMSSimpleBuffer;

[[nodiscard]] OSErr KMSStringBufferInitialize(std::uint32_t flags, KMSStringBuffer* buffer);
void KMSStringBufferDispose(KMSStringBuffer* buffer);
[[nodiscard]] OSErr KMSStringBufferSetString(KMSStringBuffer* buffer, const char* text, std::uint32_t length);
[[nodiscard]] OSErr KMSStringBufferConcatenateString(KMSStringBuffer* buffer, const char* text,
                                                     std::uint32_t length);
[[nodiscard]] OSErr KMSStringBufferResetBuffer(KMSStringBuffer* buffer);
char* KMSStringBufferGetString(const KMSStringBuffer* buffer);
std::uint32_t KMSStringBufferGetStringLength(const KMSStringBuffer* buffer);  // without the zero byte
// What lies outside of the source is left out.
[[nodiscard]] OSErr KMSStringBufferCopySection(KMSStringBuffer* source, std::uint32_t offset,
                                               std::uint32_t length, KMSStringBuffer* destination);
// Leaves the zero byte at the end alone.
[[nodiscard]] OSErr KMSStringBufferRemoveChars(KMSStringBuffer* buffer, std::uint32_t offset,
                                               std::uint32_t count);
// Removes the zero byte too when the count reaches it.
[[nodiscard]] OSErr KMSStringBufferRemove(KMSStringBuffer* buffer, std::uint32_t offset, std::uint32_t count);
[[nodiscard]] OSErr KMSStringBufferLock(KMSStringBuffer* buffer);
void KMSStringBufferUnlock(KMSStringBuffer* buffer);
bool KMSStringBufferIsLocked(const KMSStringBuffer* buffer);
