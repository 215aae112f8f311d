// The fast ways to and from 32 for colours with a byte or a word of 16 bits for each number, and for those that
// share one word.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/pixel_formats.h"

bool hasPackedColors(const PixelFormat& format);
void readPackedColors(const PixelFormat& format, const std::uint8_t* row, std::size_t count,
                      std::uint8_t* argb);
void writePackedColors(const PixelFormat& format, const std::uint8_t* argb, std::size_t count,
                       std::uint8_t* row);
