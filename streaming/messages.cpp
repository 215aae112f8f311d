/*
 * Makes, copies and frees messages, which are chains of buffers linked by continuation. Each
 * buffer marks a range from read to write inside data that counts its references, so several
 * buffers can share the same bytes. KMSDuplicateMessage either shares or copies them, depending on
 * its flags, and the three calls after it only choose those flags. KMSFreeMessage gives up one
 * reference per buffer and releases the data with the last.
 */
#include <cstring>

#include "host/errors.h"
#include "streaming/memory.h"

namespace {

// Marks a buffer that lies in the same block as its data and so must not be released by itself.
constexpr std::uint32_t livesWithData = 1;

// What KMSAllocBuffer gets in one block, with the bytes behind it.
struct OwnBuffer {
  // Must stay first: KMSFreeMessage releases the whole block through the pointer to the data.
  KMSStreamBufferData data;
  KMSStreamBuffer buffer;
};

std::size_t lengthOf(const KMSStreamBuffer& buffer) {
  // A write position before the read position counts as empty; the difference would become a huge
  // length otherwise.
  return buffer.write > buffer.read ? static_cast<std::size_t>(buffer.write - buffer.read) : 0;
}

void append(KMSStreamBuffer* target, const KMSStreamBuffer& source) {
  const std::size_t length = lengthOf(source);
  // There is no check for room. Callers allocate the target with the full length beforehand.
  std::memcpy(target->write, source.read, length);
  target->write += length;
}

void describe(KMSStreamBuffer* target, const KMSStreamBuffer& source) {
  std::memcpy(target->description, source.description, sizeof source.description);
  target->furtherDescription = source.furtherDescription;
  std::memcpy(target->moreDescription, source.moreDescription, sizeof source.moreDescription);
}

}  // namespace

KMSStreamBuffer* KMSAllocBuffer(std::uint32_t size) {
  // Otherwise the sum below could wrap around and give a block that is too small.
  if (size > UINT32_MAX - sizeof(OwnBuffer)) return nullptr;
  auto* const made = static_cast<OwnBuffer*>(
      KMSAllocMemPtr(static_cast<std::uint32_t>(sizeof(OwnBuffer)) + size, kmsAllocCleared));
  if (!made) return nullptr;
  char* const base = reinterpret_cast<char*>(made + 1);
  made->data = {base, base + size, 1, {}};
  // Both at the start: the buffer is empty, with all of size free for writing.
  made->buffer.read = made->buffer.write = base;
  made->buffer.data = &made->data;
  made->buffer.flags = livesWithData;
  return &made->buffer;
}
OSErr KMSNewStreamBuffer(std::uint32_t size, std::uint32_t, KMSStreamBuffer** buffer) {
  if (!buffer) return paramErr;
  *buffer = KMSAllocBuffer(size);
  return *buffer ? noErr : memFullErr;
}

void KMSFreeMessage(KMSStreamBuffer* message) {
  while (message) {
    // Read before anything is released, as message may be gone after that.
    KMSStreamBuffer* const next = message->continuation;
    KMSStreamBufferData* const data = message->data;
    // A shared duplicate has its own block. An original stays until its data goes: if it is freed
    // while a duplicate exists, the count falls from 2 to 1 and the block remains for the
    // duplicate.
    if (!(message->flags & livesWithData)) KMSReleaseMemPtr(message);
    // The last one that has it: others may still be let go of on another thread.
    if (__atomic_fetch_sub(&data->references, 1, __ATOMIC_ACQ_REL) == 1) KMSReleaseMemPtr(data);
    message = next;
  }
}

OSErr KMSDuplicateBuffer(const KMSStreamBuffer* buffer, std::uint32_t flags, KMSStreamBuffer** copy) {
  constexpr std::uint32_t copiesData = 1;
  if (flags & copiesData) {
    *copy = KMSAllocBuffer(static_cast<std::uint32_t>(lengthOf(*buffer)));
    if (!*copy) return memFullErr;
    append(*copy, *buffer);
    describe(*copy, *buffer);
    return noErr;
  }
  *copy = static_cast<KMSStreamBuffer*>(KMSAllocMemPtr(sizeof(KMSStreamBuffer), 0));
  if (!*copy) return memFullErr;
  **copy = *buffer;
  (*copy)->next = (*copy)->previous = (*copy)->continuation = nullptr;
  (*copy)->flags &= ~livesWithData;
  // Relaxed is enough, because the caller's buffer already holds a reference and the data can't go
  // meanwhile.
  __atomic_fetch_add(&buffer->data->references, 1, __ATOMIC_RELAXED);
  return noErr;
}

OSErr KMSDuplicateMessage(const KMSStreamBuffer* message, std::uint32_t flags, KMSStreamBuffer** copy) {
  constexpr std::uint32_t inOneBuffer = 2;
  if (!copy) return paramErr;
  if (!message) return noErr;
  *copy = nullptr;
  // A single buffer takes the way below, which also keeps its description.
  if (flags & inOneBuffer && message->continuation) {
    *copy = KMSAllocBuffer(KMSMessageLength(message));
    if (!*copy) return memFullErr;
    for (; message; message = message->continuation) append(*copy, *message);
    return noErr;
  }
  // Points to where the next copy belongs: first *copy, then the continuation of the copy made
  // last. So the order stays and the first one needs no special case.
  KMSStreamBuffer** end = copy;
  for (; message; message = message->continuation) {
    // Ends the chain after the last good copy, so that exactly those made so far are freed.
    if (const OSErr error = KMSDuplicateBuffer(message, flags, end)) {
      *end = nullptr;
      KMSFreeMessage(*copy);
      *copy = nullptr;
      return error;
    }
    end = &(*end)->continuation;
  }
  return noErr;
}

KMSStreamBuffer* KMSDupMessage(const KMSStreamBuffer* message) {
  KMSStreamBuffer* copy = nullptr;
  KMSDuplicateMessage(message, 0, &copy);
  return copy;
}
KMSStreamBuffer* KMSCopyMessage(const KMSStreamBuffer* message) {
  KMSStreamBuffer* copy = nullptr;
  KMSDuplicateMessage(message, 1, &copy);
  return copy;
}
KMSStreamBuffer* KMSFlattenMessage(const KMSStreamBuffer* message) {
  KMSStreamBuffer* copy = nullptr;
  // 3 joins both flags: the bytes are copied, and several buffers become one.
  KMSDuplicateMessage(message, 3, &copy);
  return copy;
}

KMSStreamBuffer* KMSCatMessage(KMSStreamBuffer* message, KMSStreamBuffer* tail) {
  while (message->continuation) message = message->continuation;
  // The tail now belongs to the chain and is freed with it. message must not be null.
  message->continuation = tail;
  return message;
}

std::uint32_t KMSMessageLength(const KMSStreamBuffer* message) {
  std::size_t length = 0;
  for (; message; message = message->continuation) length += lengthOf(*message);
  return static_cast<std::uint32_t>(length);
}

void KMSStreamBufferDataInfo(const KMSStreamBuffer* buffer, char** limit, std::uint32_t* size) {
  if (limit) *limit = buffer->data->limit;
  // The whole capacity, whatever has been read or written.
  if (size) *size = static_cast<std::uint32_t>(buffer->data->limit - buffer->data->base);
}
