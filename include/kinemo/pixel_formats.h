// Pixel formats: how the pixels of an image lie in memory.
//
// A format below 65536 is one of Grevel's depths: 1, 2, 4, 8, 16, 24 and 32 in colour, 33, 34, 36 and 40 in
// grey. All others are four-character codes, which codecs may add to: a format that nobody has registered yet
// is asked of the codecs of that type, which register it while they are opened. unknownPixelFormat: nobody
// knows it.
//
// The pixels of depth 32 are the bytes alpha, red, green, blue. 'BGRA', 'RGBA' and 'ABGR' have them in the
// order of their letters; for video there are '2vuy' (Cb, Y, Cr, Y), 'yuvs' (Y, Cb, Y, Cr), 'y420' in planes,
// and others. pixelFormats() in host/pixel_formats.h has them all.
#pragma once

#include "host/component_call.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"

enum PixelFormatFlags : std::uint32_t {
  pixelFormatPlanes = 0x0F,  // how many planes; 0 and 1: one, of packed pixels
  pixelFormatIsIndexed = 0x10,
  pixelFormatIsSupportedByGrevel = 0x20,  // Grevel makes worlds of it
  pixelFormatIsMonochrome = 0x40,
  pixelFormatHasAlphaChannel = 0x80,
};

// Arrays have one value for each plane.
struct ICMPixelFormatInfo {
  std::int32_t size;  // of the record, as far as it is filled in; of the buffer, for whoever asks
  std::uint32_t flags;
  std::int16_t bitsPerPixel[14];
  Fixed defaultGammaLevel;                                          // 0: not stated
  std::int16_t horizontalSubsampling[14], verticalSubsampling[14];  // below 1 is 1
  std::uint32_t reserved;
};
static_assert(sizeof(ICMPixelFormatInfo) == 100);

extern "C" {

// Registers a format for good. paramErr when it is there already.
OSErr ICMSetPixelFormatInfo(OSType format, const ICMPixelFormatInfo* info);
// Fills in as much of the record as its size says, and sets the size to what is known.
OSErr ICMGetPixelFormatInfo(OSType format, ICMPixelFormatInfo* info);

// Bits of a pixel in the first plane; 0 for an unknown format.
std::int16_t KMGetPixelSize(OSType format);
// The gamma that its values are usually encoded with, 0 when not stated; and for images of this size.
Fixed KMGetPixelFormatGammaLevel(OSType format);
Fixed KMGetPixelFormatGammaLevelForDimensions(OSType format, std::int32_t width, std::int32_t height);
// The depth that an image description states for such pixels.
std::int16_t KMGetPixelFormatDepthForImageDescription(OSType format);

// For codecs that list the formats they want: appends the one for a depth of the destination at the cursor.
// `indexed` stands for depth 8 unless it is 0. paramErr for other depths than 8, 16, 24 and 32.
OSErr ICMListWantedPixelFormats(std::int16_t depth, Big<OSType>** cursor, OSType indexed);

// In which format an image is best handed to a compressor of another type, with which quality to decompress
// it, and whether half its rows will do. The compressor or its type may be 0, and so may the size; a hint
// other than 0, 16, 24 and 32 is taken as it is. Each result may be NULL. noCodec: no such compressor.
OSErr SuggestIntermediatePixelFormatForRecompression(ImageDescriptionHandle description, Component compressor,
                                                     OSType compressorType, std::int32_t width,
                                                     std::int32_t height, OSType formatHint,
                                                     bool lowerQuality, Word reserved, OSType* format,
                                                     std::uint32_t* quality, bool* halfHeight);

}  // extern "C"
