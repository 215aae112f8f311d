// The pixel buffers of a session as the destination of a chain.
#pragma once

#include <vector>

#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"

// What buffers a codec can fill that writes one of these formats, the best first, in this size. The extra
// columns and rows lie at the right and at the bottom. NULL when memory is short.
struct CodecsBuffers {
  std::vector<OSType> formats;
  std::int32_t width, height;
  std::int32_t extraWidth, extraHeight;
};
Owned<MRDictionaryRef> createPixelBufferAttributes(const CodecsBuffers& buffers);

// Whether a session can go on from pixels of this format.
bool isFormatForBuffers(OSType format);

// How little an image of this format and size is what the session wants. Its attributes may be NULL.
std::int64_t costOfOtherBuffer(MRDictionaryRef wanted, OSType format, std::int32_t width, std::int32_t height,
                               bool isScaled);
