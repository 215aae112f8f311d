// Allocators: where objects and other blocks come from.
#pragma once

#include "host/mirel/object.h"

// The procedures of an allocator. Each gets `info`, and each may be NULL: without `allocate` there are no
// blocks, which is enough for something that only frees; without `deallocate` nothing is freed; without
// `reallocate` blocks are copied when they grow. `retain` is called once when the allocator is made, and its
// answer takes the place of `info`; `release` is called once, after the allocator's last block. Blocks must
// be aligned for any type.
struct MRAllocatorContext {
  void* info;
  void* (*retain)(void* info);
  void (*release)(void* info);
  MRStringRef (*copyDescription)(void* info);
  void* (*allocate)(Size size, std::uint32_t hint, void* info);
  void* (*reallocate)(void* block, Size size, std::uint32_t hint, void* info);
  void (*deallocate)(void* block, void* info);
  Size (*preferredSize)(Size size, std::uint32_t hint, void* info);
};

extern "C" {

// An allocator of one's own; its record comes from the first allocator. An object holds on to its allocator:
// the last release hands the object's block to `deallocate` and then lets go of the allocator.
MRAllocatorRef MRAllocatorCreate(MRAllocatorRef allocator, const MRAllocatorContext* context);

// The procedures with which the allocator was made; the default one has such a record too.
void MRAllocatorGetContext(MRAllocatorRef allocator, MRAllocatorContext* out);

// A block of at least that many bytes, or NULL. The hint is handed on to the allocator.
void* MRAllocatorAllocate(MRAllocatorRef allocator, Size size, std::uint32_t hint);

// Frees a block of this allocator. NULL is ignored.
void MRAllocatorDeallocate(MRAllocatorRef allocator, void* block);

MRAllocatorRef MRAllocatorGetDefault();

// Allocates nothing and frees nothing: for data whose bytes belong to somebody else.
extern const MRAllocatorRef kMRAllocatorNull;
}
