// Fixed blocks, the classic error, and what is asked about the heap as a whole.
#include <atomic>
#include <iterator>

#include "host/kept.h"
#include "host/memory.h"
#include "host/memory/block.h"

#ifdef __clang__  // which says it in its own way
#if __has_feature(address_sanitizer)
#define __SANITIZE_ADDRESS__
#endif
#endif

namespace {

constinit thread_local OSErr classicError = noErr;
constexpr std::int32_t plenty = 0x7FFFFFFF;

Ptr newBlock(Size size, bool clear, OSErr* error) {
  char* block = allocateBlock(size, clear);
  if (block) *headerOf(block) = {nullptr, size};
  if (error) *error = block ? noErr : memFullErr;
  return block;
}

}  // namespace

Ptr QRMemNewPtr(Size size, OSErr* error) { return newBlock(size, false, error); }
Ptr QRMemNewPtrClear(Size size, OSErr* error) { return newBlock(size, true, error); }

OSErr QRMemDisposePtr(void* block) {
  if (!block) return nilHandleErr;
  freeBlock(static_cast<char*>(block));
  return noErr;
}

void QRMemRetirePtr(void* block) {
#ifdef __SANITIZE_ADDRESS__
  QRMemDisposePtr(block);  // the sanitizer keeps its address back, and finds who still uses it
#else
  static constinit std::atomic<void*> retired[4096]{};
  static constinit std::atomic<std::size_t> count = 0;
  QRMemDisposePtr(retired[count++ % std::size(retired)].exchange(block));
#endif
}

OSErr QRMemSetPtrSize(void* block, Size size) {
  if (!block) return nilHandleErr;
  Size& current = headerOf(block)->fixedSize;
  if (size < 0 || size > current) return memFullErr;
  current = size;
  return noErr;
}

Size QRMemGetPtrSize(const void* block, OSErr* error) {
  if (error) *error = block ? noErr : nilHandleErr;
  return block ? headerOf(block)->fixedSize : 0;
}

std::int32_t PurgeSpace(std::int32_t* contiguous) {
  if (contiguous) *contiguous = plenty;
  return plenty;
}
std::int32_t FreeMem() { return plenty; }

OSErr MemError() { return classicError; }
void LMSetMemErr(OSErr error) { classicError = error; }
