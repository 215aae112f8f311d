// Images of a port whose marked tiles alone are drawn: what sprite worlds and the codec 'blit' tell each other.
#pragma once

#include "host/big.h"
#include "host/types.h"

inline constexpr OSType tileCodec = 'blit', tilePixels = 'pxfm', tileMarks = 'mask';

// What the pixels are, in the description's extension `tilePixels`.
struct TilePixels {
  Big<OSType> codec;
  Big<std::uint32_t> depth;
};
// The description of the data source `tileMarks`. Its data has a big-endian word for each row, the highest bit for the
// first tile.
struct TileRows {
  Big<std::uint32_t> side, rows;
};
