// What one image is: how it is compressed, how large it is, and its colours.
#pragma once

#include "host/types.h"

// As it lies in sample descriptions, pictures and handles. A colour table follows when `colorTableID` is 0,
// then extensions, which are atoms.
struct ImageDescription {
  Big<std::int32_t> size;  // of all, in bytes
  Big<OSType> codec;       // 'raw ' for pixels of Grevel's own depths
  std::uint8_t reserved[6];
  Big<std::int16_t> dataRefIndex;
  Big<std::int16_t> version, revision;  // of the codec
  Big<OSType> vendor;
  Big<std::uint32_t> temporalQuality, spatialQuality;  // up to 0x400: lossless
  Big<std::int16_t> width, height;
  Big<Fixed> hRes, vRes;       // dots an inch
  Big<std::int32_t> dataSize;  // 0 when unknown
  Big<std::int16_t> frameCount;
  std::uint8_t name[32];           // of the codec; length byte first
  Big<std::int16_t> depth;         // bits a pixel; 33, 34, 36 and 40 for greys
  Big<std::int16_t> colorTableID;  // that of a standard table; -1: the usual one of the depth
};
static_assert(sizeof(ImageDescription) == 86 && alignof(ImageDescription) == 1);
using ImageDescriptionHandle = ImageDescription**;
