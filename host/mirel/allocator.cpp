/*
 * Serves memory requests by calling the procedures in an allocator's context; contextOf puts the
 * malloc-based defaultAllocator in place of a NULL allocator. A procedure that the context leaves
 * out is not called: allocation then gives NULL, deallocation does nothing, and resizeBlock
 * allocates, copies and deallocates instead. The null allocator works this way, with an empty
 * context. An allocator is an instance itself, so finalize hands the context's info to its release
 * procedure at the end.
 */
#include "host/mirel/allocator.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "host/memory/block.h"
#include "host/mirel/instance.h"

namespace {

// Filling a large block costs more time for its small pages than for its contents.
void* withLargePages(void* block, Size size) {
  constexpr std::uintptr_t pageSize = 2 << 20;
  const auto start = reinterpret_cast<std::uintptr_t>(block);
  // Only whole 2 MiB pages inside the block qualify, so the start is rounded up and the end down.
  // A block of 4 MiB at address 3 MiB gives the range from 4 to 6 MiB; one of 1 MiB at the same
  // place gives an empty range and no call. The advice is a mere hint, so its result is not looked
  // at.
  const std::uintptr_t first = (start + pageSize - 1) / pageSize * pageSize;
  const std::uintptr_t end = (start + static_cast<std::uintptr_t>(size)) / pageSize * pageSize;
  if (block && first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
  return block;
}

void* allocateFromHeap(Size size, std::uint32_t, void*) {
  return shallFail() ? nullptr : withLargePages(std::malloc(static_cast<std::size_t>(size)), size);
}

void* reallocateOnHeap(void* block, Size size, std::uint32_t, void*) {
  return shallFail() ? nullptr : withLargePages(std::realloc(block, static_cast<std::size_t>(size)), size);
}

void freeOnHeap(void* block, void*) { std::free(block); }

constinit MRAllocator nullAllocator{ENDLESS_OBJECT(allocatorType), {}};

const MRAllocatorContext& contextOf(MRAllocatorRef allocator) {
  return allocator ? allocator->context : defaultAllocator.context;
}

void finalize(void* object) {
  const MRAllocatorContext& context = static_cast<MRAllocator*>(object)->context;
  if (context.release) context.release(context.info);
}

MRStringRef describe(MRTypeRef object) {
  const MRAllocatorContext& context = static_cast<MRAllocatorRef>(object)->context;
  return context.copyDescription ? context.copyDescription(context.info) : nullptr;
}

}  // namespace

constinit MRAllocator defaultAllocator{
    ENDLESS_OBJECT(allocatorType),
    {nullptr, nullptr, nullptr, nullptr, allocateFromHeap, reallocateOnHeap, freeOnHeap, nullptr}};
constinit const MRAllocatorRef kMRAllocatorNull = &nullAllocator;

constinit const MRRuntimeClass allocatorClass{
    .name = "MRAllocator", .finalize = finalize, .copyDebugDescription = describe};

MRAllocatorRef MRAllocatorGetDefault() { return &defaultAllocator; }

MRAllocatorRef MRAllocatorCreate(MRAllocatorRef allocator, const MRAllocatorContext* context) {
  if (!context) return nullptr;
  auto* made = createInstance<MRAllocator>(allocator, allocatorType);
  if (!made) return nullptr;
  made->context = *context;
  // What retain answers replaces info, and finalize later passes that answer to release.
  if (context->retain) made->context.info = context->retain(context->info);
  return made;
}

void MRAllocatorGetContext(MRAllocatorRef allocator, MRAllocatorContext* out) { *out = contextOf(allocator); }

void* MRAllocatorAllocate(MRAllocatorRef allocator, Size size, std::uint32_t hint) {
  const MRAllocatorContext& context = contextOf(allocator);
  return size > 0 && context.allocate ? context.allocate(size, hint, context.info) : nullptr;
}

void MRAllocatorDeallocate(MRAllocatorRef allocator, void* block) {
  const MRAllocatorContext& context = contextOf(allocator);
  if (block && context.deallocate) context.deallocate(block, context.info);
}

void* resizeBlock(MRAllocatorRef allocator, void* block, Size oldSize, Size newSize) {
  const MRAllocatorContext& context = contextOf(allocator);
  if (block && context.reallocate) return context.reallocate(block, newSize, 0, context.info);
  void* larger = MRAllocatorAllocate(allocator, newSize, 0);
  // A NULL here leaves the old block untouched and still the caller's. Without an old block there
  // is nothing to copy.
  if (!larger || !block) return larger;
  // Growing from 16 to 64 bytes copies 16, and so does shrinking from 64 to 16.
  std::memcpy(larger, block, static_cast<std::size_t>(oldSize < newSize ? oldSize : newSize));
  MRAllocatorDeallocate(allocator, block);
  return larger;
}

Size preferredSize(MRAllocatorRef allocator, Size size) {
  const MRAllocatorContext& context = contextOf(allocator);
  // The context can raise the size but not lower it.
  return context.preferredSize ? std::max(size, context.preferredSize(size, 0, context.info)) : size;
}
