// What codecs are handed to decompress an image with (ImageCodecPreDecompress and ImageCodecBandDecompress).
#pragma once

#include "host/grevel/regions.h"
#include "host/grevel/worlds.h"
#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"

// What the codec answers before it begins.
enum CodecCapabilityFlags : std::uint32_t {
  codecCanMask = 0x2,  // it takes a mask bitmap
};
struct CodecCapabilities {
  std::uint32_t flags;
  std::int16_t wantedPixelSize;            // of the destination
  std::int16_t extendWidth, extendHeight;  // pixels that it needs beyond the destination rectangle
};

struct CodecDecompressParams {
  ICMSequence sequence;  // NULL for a single image
  ImageDescriptionHandle description;
  const char* data;
  std::int32_t startLine, stopLine;  // the band
  std::uint32_t conditionFlags;      // what has changed since the last call
  CodecCapabilities* capabilities;
  CGrafPtr port;
  PixMap destination;      // its address is that of the pixels
  const BitMap* maskBits;  // 1 where to draw, from the destination rectangle's corner on; or NULL
  Rect sourceRect;         // in the image
  const MatrixRecord* matrix;
  std::int16_t matrixType;
  std::uint32_t accuracy;
  std::int16_t transferMode;
  Rect destinationRect;
  RgnHandle maskRegion;  // NULL for none
};
