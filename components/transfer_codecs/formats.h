// The pixel formats that have a codec here: those of imagesession/pixels/loops.h, and these.
//
//   'v210'  4:2:2 video in 10 bits: Cb Y Cr Y ..., three in each little-endian word; six pixels in 16 bytes
//   'v216'  the same in little-endian words of 16 bits, for two pixels
//   'yuvu', 'yuv2'  Y0 Cb Y1 Cr with colours around 0
//   'v308'  Cr Y Cb
//   'v410'  Cb Y Cr in 10 bits each, from bit 2 of a little-endian word on
//   'y420'  planes of Y, Cb and Cr, the last two with a quarter of the samples
//   'RGBA', 'ABGR', '24BG' (B G R)
//   'b48r'  R G B in big-endian words of 16 bits; 'b32a' grey and alpha; 'b16g' grey
//   'L555', 'L565', '5551' (with one bit of alpha), 'B565'  little-endian words, the last one big-endian
//
// All of them pass through 8 bits for each colour on their way to another format.
#pragma once

#include <cstddef>
#include <cstdint>

#include "kinemo/offscreen_worlds.h"

inline constexpr OSType codedFormats[] = {'BGRA', 'b64a', '2vuy', 'yuvs', 'a2vy', 'r408', 'v408', 'v210',
                                          'v216', 'yuvu', 'yuv2', 'v308', 'v410', 'RGBA', 'ABGR', '24BG',
                                          'y420', 'b48r', 'b32a', 'b16g', 'L555', 'L565', '5551', 'B565'};
// Also true for 24 (R G B) and 32.
bool isPackedFormat(OSType format);
// Pixels that lie in memory as a whole.
int pixelsInBlock(OSType format);
std::size_t bytesOfRow(OSType format, std::size_t count);  // in the first plane

// Of pixels in several planes, which lie behind their records; 0 for packed ones.
int planesOf(OSType format);
// Whether the planes lie within so many bytes.
bool hasPlanes(OSType format, const PlaneRecord* records, int width, int height, std::int64_t size);

// A row from a column on, where a block begins.
struct PixelRow {
  std::uint8_t* planes[3];
  bool sharesColors;  // with the row above
};
PixelRow rowInPlanes(OSType format, std::uint8_t* base, std::size_t column, std::ptrdiff_t row);

// To and from 32.
void readRow(OSType format, const PixelRow& row, std::size_t count, bool is709, std::uint8_t* argb);
void writeRow(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, const PixelRow& row);

// Tells the library of those that it does not know by itself.
void registerFormats();
