// Rastra: images of bytes in other sizes.
//
// A sample of the result is the average of the samples that it covers, or lies between the nearest ones; at
// the edges the last samples go on. Buffers must not overlap.
#pragma once

#include "host/errors.h"
#include "host/matrix.h"
#include "host/types.h"

struct RastraBuffer {
  void* data;
  std::uint32_t height, width;  // in pixels
  std::size_t rowBytes;
};

enum RastraFlags : std::uint32_t {
  rastraEdgeExtend = 8,
  rastraHighQuality = 32,
};

// How much scratch memory a call below can use, at 1 or 4 bytes a pixel. The flags change nothing.
std::size_t RastraGetMinimumGeometryTempBufferSize(const RastraBuffer* source,
                                                   const RastraBuffer* destination, std::uint32_t flags,
                                                   std::uint32_t bytesPerPixel);

// Scales all of the source to all of the destination. Without scratch memory (NULL) they allocate their own.
// paramErr for a side without pixels, memFullErr.
OSErr RastraScale_Planar8(const RastraBuffer* source, const RastraBuffer* destination, void* scratch,
                          std::uint32_t flags);
OSErr RastraScale_ARGB8888(const RastraBuffer* source, const RastraBuffer* destination, void* scratch,
                           std::uint32_t flags);
// Pixels of 64 bits, 16 for each number, the higher byte first.
OSErr RastraScale_ARGB16(const RastraBuffer* source, const RastraBuffer* destination, void* scratch,
                         std::uint32_t flags);

// A part of what scaling the source to so many pixels gives, with its corner at (left, top): always the same
// pixels, however much is asked for.
OSErr RastraScalePart_ARGB8888(const RastraBuffer* source, std::uint32_t width, std::uint32_t height,
                               std::uint32_t left, std::uint32_t top, const RastraBuffer* part);
OSErr RastraScalePart_ARGB16(const RastraBuffer* source, std::uint32_t width, std::uint32_t height,
                             std::uint32_t left, std::uint32_t top, const RastraBuffer* part);

// Turned images, mirrored ones and those in perspective: `back` leads from the result to the source. Makes the
// part of the result with its corner at (left, top). Beside the source its edge goes on.
OSErr RastraTransform_ARGB8888(const RastraBuffer* source, const MatrixRecord* back, std::int32_t left,
                               std::int32_t top, const RastraBuffer* part);
OSErr RastraTransform_ARGB16(const RastraBuffer* source, const MatrixRecord* back, std::int32_t left,
                             std::int32_t top, const RastraBuffer* part);

// A filter for rows that become so many times as long. NULL for a scale that is not positive, or when memory
// is short.
using RastraResamplingFilter = struct RastraFilter*;
RastraResamplingFilter RastraNewResamplingFilter(float scale, std::uint32_t flags);
void RastraDestroyResamplingFilter(RastraResamplingFilter filter);

// Scales the rows only, from a corner of the source on, and moves each by the translation and its number
// times the slope. What comes from beyond the source is its edge with rastraEdgeExtend, else the background.
OSErr RastraHorizontalShear_Planar8(const RastraBuffer* source, const RastraBuffer* destination,
                                    std::size_t sourceX, std::size_t sourceY, float translation, float slope,
                                    RastraResamplingFilter filter, std::uint8_t background,
                                    std::uint32_t flags);
OSErr RastraHorizontalShear_ARGB8888(const RastraBuffer* source, const RastraBuffer* destination,
                                     std::size_t sourceX, std::size_t sourceY, float translation, float slope,
                                     RastraResamplingFilter filter, const std::uint8_t background[4],
                                     std::uint32_t flags);
