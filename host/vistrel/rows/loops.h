// The fast ways between rows of pixels, for the formats in which most pictures come.
//
// A row of an odd number of pixels ends with a whole pair: the second half is written like the first, and not
// read.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "host/types.h"

bool isVideoOfBytes(OSType format);  // '2vuy', 'yuvs', 'a2vy', 'r408' and 'v408'
bool isPairFormat(OSType format);    // '2vuy' and 'yuvs'

// Video of bytes to and from 32. `alpha` is the row of the second plane of 'a2vy', and NULL for other formats.
void readPixels(OSType format, const std::uint8_t* row, const std::uint8_t* alpha, std::size_t count,
                bool is709, std::uint8_t* argb);
void writePixels(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, std::uint8_t* row,
                 std::uint8_t* alpha);

// Four bytes a pixel in another order: which byte of the old pixel each one is. The two rows are not the
// same.
using ByteOrder = std::array<std::uint8_t, 4>;
void reorderBytes(const std::uint8_t* from, std::size_t count, ByteOrder order, std::uint8_t* to);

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
// From '2vuy' to 'yuvs' and back, not in place.
void swapPairs(const std::uint8_t* from, std::size_t count, std::uint8_t* to);
// From '2vuy' or 'yuvs' to 'v408', where each pixel has colours of its own, and back.
void pairsToPixels(OSType format, const std::uint8_t* pairs, std::size_t count, std::uint8_t* pixels);
void pixelsToPairs(OSType format, const std::uint8_t* pixels, std::size_t count, std::uint8_t* pairs);

// From one matrix to the other, in place.
void changeMatrix(OSType format, std::uint8_t* row, std::size_t count, bool to709);
