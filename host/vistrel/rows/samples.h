// The numbers of pixels, wherever their bits lie in a block, as 16 bits: colours, greys and alpha from 0 to
// 65535, brightness and colours of video as they are in formats with so many bits.
#pragma once

#include <cstdint>

#include "host/pixel_formats.h"

// One number for each pixel, also where several share one. Both touch what is stored of so many pixels.
void readSamples(const PixelFormat& format, std::size_t part, const std::uint8_t* block, int count,
                 std::uint16_t* values);
// Of pixels that share a number the first one counts. Bits that are set already stay so where numbers have no
// bytes of their own.
void writeSamples(const PixelFormat& format, std::size_t part, const std::uint16_t* values, int count,
                  std::uint8_t* block);
