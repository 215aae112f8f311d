// Bitmaps and pixel maps: records that say where pixels lie and how to read them.
//
// The first pixel of a byte lies in its high bits. 16-bit pixels are one unused bit and three times five
// bits, 32-bit pixels the bytes alpha, red, green, blue; both are big-endian on every machine.
#pragma once

#include <cstddef>

#include "host/grevel/colors.h"
#include "host/types.h"

// Only where addresses have 4 bytes: the layout that codecs and callers of that machine know.
#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif

struct BitMap {
  Ptr baseAddr;
  std::int16_t rowBytes;  // with pixelMapMark: this is the head of a PixMap
  Rect bounds;            // the place of the pixels; its top-left corner is the first one
};

// The `Word` fields are numbers. They are as wide as an address because records of compressed images
// (`packType` -1) keep other things in them.
struct PixMap : BitMap {
  std::int16_t version;   // pixelsInHandle, or other bits for a plain address
  std::int16_t packType;  // compressedPixels, or how pictures pack the rows
  Word packSize;
  Word hRes, vRes;         // dots an inch, 16.16
  std::int16_t pixelType;  // directColor, or 0 for indices into the colour table
  std::int16_t pixelSize;  // bits
  Word components;         // how many x 65536 + bits of each
  Word pixelFormat;        // 0: see pixelSize; below 65536: a depth; else four characters
  CTabHandle colorTable;   // never NULL in a pixel map that Grevel made
  Handle extension;        // a PixMapExtension, or NULL
};

#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(BitMap) == 14 && sizeof(PixMap) == 50);
#endif

using PixMapHandle = PixMap**;

inline constexpr std::int16_t pixelsInHandle = 2;     // a bit of `version`: the address is a handle
inline constexpr std::int16_t compressedPixels = -1;  // in `packType`: no pixels, `extension` is a number
inline constexpr std::int16_t directColor = 16;       // in `pixelType`
inline constexpr std::uint16_t pixelMapMark = 0x8000;
inline constexpr std::uint16_t rowBytesInExtension =
    0xBF3F;  // in `rowBytes`, for rows of 16,384 bytes and more

// Hung on a pixel map for what has no room in its record.
struct PixMapExtension {
  Big<std::int32_t> size;  // of this block
  std::uint8_t reserved1[12];
  Big<Fixed> gammaLevel, requestedGammaLevel;  // 0: not stated
  std::uint8_t reserved2[4];
  Big<std::int32_t> rowBytes;
  Big<OSType> signature;  // 'pmEx'
  std::uint8_t reserved3[4];
};
static_assert(sizeof(PixMapExtension) == 40);

// A pixel map without pixels, of the main screen's depth. It owns its colour table and its extension, but
// never its pixels. NULL when memory is short.
PixMapHandle NewPixMap();
void CopyPixMap(PixMapHandle from, PixMapHandle to);
void DisposePixMap(PixMapHandle map);

// Keep the pixels of a pixel handle where they are, so that their address can be used. The record itself does
// not change. With a plain address there is nothing to do, and LockPixels answers true; it answers false when
// the pixels are gone. Drawing calls do this by themselves.
bool LockPixels(PixMapHandle map);
void UnlockPixels(PixMapHandle map);
std::uint32_t GetPixelsState(PixMapHandle map);
void SetPixelsState(PixMapHandle map, std::uint32_t state);

// The address of the first pixel, wherever the pixels lie.
Ptr GetPixBaseAddr(PixMapHandle map);
