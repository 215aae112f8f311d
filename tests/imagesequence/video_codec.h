// A compressor and a decompressor for tests that are as particular as real ones for video: they read and
// write one pixel format, in whole blocks, and neither scale nor cut. A frame is its pixels, row by row.
#pragma once

#include <cstdint>

#include "host/types.h"

struct VideoCodec {
  OSType format = '2vuy';  // or 'v308', 'v210'
  int block = 1;           // the side of one, in pixels

  // From one row of a frame to the next, and how many there are: all blocks are whole.
  std::int32_t rowBytes(std::int32_t width) const;
  std::int32_t rows(std::int32_t height) const;
};
extern VideoCodec videoCodec;

// 'vide', until the end of the test's process.
void addVideoCodec();
