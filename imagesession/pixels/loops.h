// Rows of pixels from one layout to another. The plug-in of the transfer codecs is compiled from these files
// too, so they need nothing of the library.
//
//   32        A R G B
//   'BGRA'    B G R A
//   'b64a'    A R G B, big-endian words of 16 bits
//   '2vuy'    Cb Y0 Cr Y1, for two pixels; brightness 16 to 235, colours 16 to 240 around 128
//   'yuvs'    Y0 Cb Y1 Cr
//   'a2vy'    a plane of '2vuy' and one of alpha bytes
//   'r408'    A Y Cb Cr, black is 0
//   'v408'    Cb Y Cr A, alpha 16 to 235
//
// A row of an odd number of pixels ends with a whole pair: the second half is written like the first, and not
// read.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/types.h"

inline constexpr OSType transferFormats[] = {32, 'BGRA', 'b64a', '2vuy', 'yuvs', 'a2vy', 'r408', 'v408'};
bool isTransferFormat(OSType format);
bool isPairFormat(OSType format);  // '2vuy' and 'yuvs'

// The bytes of so many pixels; for 'a2vy' of its first plane.
std::size_t bytesOfPixels(OSType format, std::size_t count);

// To and from 32. `alpha` is the row of the second plane of 'a2vy', and NULL for other formats.
void readPixels(OSType format, const std::uint8_t* row, const std::uint8_t* alpha, std::size_t count,
                bool is709, std::uint8_t* argb);
void writePixels(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* row,
                 std::uint8_t* alpha);

// --- For scaling: one byte of each kind for each pixel

void joinPlanes(const std::uint8_t* y, const std::uint8_t* cb, const std::uint8_t* cr, std::size_t count,
                bool is709, std::uint8_t* argb);
void splitIntoPlanes(const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* y,
                     std::uint8_t* cb, std::uint8_t* cr);

// '2vuy' or 'yuvs', with the colours of a pair once.
void splitPairs(OSType format, const std::uint8_t* row, std::size_t count, std::uint8_t* y, std::uint8_t* cb,
                std::uint8_t* cr);
void joinPairs(OSType format, const std::uint8_t* y, const std::uint8_t* cb, const std::uint8_t* cr,
               std::size_t count, std::uint8_t* row);
// From '2vuy' to 'yuvs' and back.
void swapPairs(const std::uint8_t* from, std::size_t count, std::uint8_t* to);

// From one matrix to the other, in place.
void changeMatrix(OSType format, std::uint8_t* row, std::size_t count, bool to709);
