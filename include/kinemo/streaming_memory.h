// Memory for media data on its way through streaming components, and the messages that it travels in.
//
// All calls may be made on any thread. A message belongs to one thread at a time; copies that share its data
// may be elsewhere. Every address must be there.
#pragma once

#include "host/types.h"

// How KMSAllocMemPtr gets its memory.
enum KMSAllocFlags : std::uint32_t {
  kmsAllocCleared = 0x1,        // a block that was used before is cleared too
  kmsAllocMarked = 0x1000,      // for whoever looks at the blocks
  kmsAllocOnlyReused = 0x10000  // only memory that is there already
};

struct KMSStreamBufferData {
  char *base, *limit;
  std::uint32_t references;  // how many buffers have this data
  std::uint8_t reserved[10];
};

// The bytes from `read` to `write` are the buffer's. A message is a chain of buffers.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif
struct KMSStreamBuffer {
  KMSStreamBuffer *next, *previous;  // in a queue
  KMSStreamBuffer* continuation;     // the next buffer of the message
  char *read, *write;
  std::uint32_t own;  // copies do not have it, nor `ownToo`
  std::uint8_t description[16];
  std::uint32_t furtherDescription;
  KMSStreamBufferData* data;
  std::uint32_t flags;  // 1: lies in one block with its data
  std::uint32_t ownToo;
  std::uint8_t moreDescription[32];
};
#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(KMSStreamBuffer) == 88);
#endif

extern "C" {

// NULL when there is no memory. A block that is released is kept for the next one of its size.
void* KMSAllocMemPtr(std::uint32_t size, std::uint32_t flags);
// Ignores NULL and what has been released already.
void KMSReleaseMemPtr(void* block);
// The selector 'mafm' stores the free memory in the second word; unknownStreamSelector for any other.
OSErr KMSMemAllocGetInfo(OSType selector, std::uint32_t* info);
OSErr KMSMemAllocSetInfo(OSType selector, std::uint32_t* info);
OSErr KMSMemAllocSetHints(std::uint32_t hints);

// Ordinary memory. `error`, which may be NULL, is set to 0; the memory manager has the error of a failure.
Handle KMSNewHandle(Size size, std::uint32_t flags, OSErr* error);
Ptr KMSNewPtr(Size size, std::uint32_t flags, OSErr* error);

// --- Messages. NULL, or an error, when there is no memory.

KMSStreamBuffer* KMSAllocBuffer(std::uint32_t size);
OSErr KMSNewStreamBuffer(std::uint32_t size, std::uint32_t flags, KMSStreamBuffer** buffer);
void KMSFreeMessage(KMSStreamBuffer* message);

// Copies that share the data, or have their own, or have all of it in one buffer.
KMSStreamBuffer* KMSDupMessage(const KMSStreamBuffer* message);
KMSStreamBuffer* KMSCopyMessage(const KMSStreamBuffer* message);
KMSStreamBuffer* KMSFlattenMessage(const KMSStreamBuffer* message);
// The same with flags: 1 copies the data, 2 makes one buffer.
OSErr KMSDuplicateMessage(const KMSStreamBuffer* message, std::uint32_t flags, KMSStreamBuffer** copy);
OSErr KMSDuplicateBuffer(const KMSStreamBuffer* buffer, std::uint32_t flags, KMSStreamBuffer** copy);

std::uint32_t KMSMessageLength(const KMSStreamBuffer* message);
// Either address may be NULL.
void KMSStreamBufferDataInfo(const KMSStreamBuffer* buffer, char** limit, std::uint32_t* size);

}  // extern "C"
