// What a pixel buffer is made of.
#pragma once

#include <vector>

#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "host/mutex.h"
#include "host/vistrel/layout.h"

struct PixelBufferState {
  PixelLayout layout;
  char* memory = nullptr;  // as it was allocated, or as the client gave it
  VIPixelBufferReleaseBytesCallback release = nullptr;
  void* releaseData = nullptr;
  bool isOwn = false;           // the memory was allocated here
  VIPixelBufferPoolRef pool{};  // retained; gets the memory back

  Mutex mutex;
  // By mode. They are replaced and never changed, so that a reader can go on with one.
  Owned<MRDictionaryRef> attachments[2] GUARDED_BY(mutex);
};

struct VIPixelBuffer : MRObject, PixelBufferState {};

struct PixelPoolState {
  PixelLayout layout;
  Owned<MRDictionaryRef> openGLAttributes;
  Mutex mutex;
  std::vector<char*> unused GUARDED_BY(mutex);  // with room for as many as are ever kept
};

struct VIPixelBufferPool : MRObject, PixelPoolState {};

// NULL when memory is short. New memory is cleared.
char* allocatePixels(std::size_t size);
void freePixels(char* pixels);

// Over this memory, or NULL for new one.
[[nodiscard]] OSErr createPixelBuffer(MRAllocatorRef allocator, const PixelLayout& layout, char* memory,
                                      VIPixelBufferRef* buffer);
