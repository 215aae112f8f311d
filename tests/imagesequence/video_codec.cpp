/*
 * Stores pictures by copying rows of pixels unchanged, so that tests can follow a video format
 * through compressing and decompressing. One global object holds the pixel format and the block
 * size, and both directions work out their sizes from it. The prepare calls ask for that format
 * and for room up to whole blocks, after which the band calls move the rows through one shared
 * copy function.
 */
#include "video_codec.h"

#include <cstring>

#include "host/components.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"

// Its values are read afresh in every call, so they must not change between a prepare call and the
// copying that follows, or between writing data and reading it back.
VideoCodec videoCodec;

namespace {

// Rounds up to a multiple of the block, which must be at least 1: with blocks of 16, 22 becomes 37
// / 16 * 16 = 32.
std::int32_t whole(std::int32_t length) {
  return (length + videoCodec.block - 1) / videoCodec.block * videoCodec.block;
}

// Only the excess is stated: a width of 22 in blocks of 16 asks for 10 more columns.
CodecCapabilities capabilitiesFor(std::int32_t width, std::int32_t height) {
  return {.extendWidth = static_cast<std::int16_t>(whole(width) - width),
          .extendHeight = static_cast<std::int16_t>(whole(height) - height)};
}

OSErr describe(Word, CodecInfo* info) {
  *info = {};
  info->formatFlags = 0x20;  // 32 bits
  return noErr;
}

// Both sides lie in pixels whose blocks are whole, the first one at a corner.
OSErr copy(const ImageDescription& image, const PixMap& pixels, const Rect& rect, char* data, bool writes) {
  const std::int32_t rows = videoCodec.rows(image.height), rowBytes = videoCodec.rowBytes(image.width);
  const Rect& room = pixels.bounds;
  // All this is checked before any byte moves. Rows are copied from their first byte, so the rect
  // has to start at the left edge, and the rounded size has to fit in the pixels.
  if (pixels.pixelFormat != Word(videoCodec.format) || rect.left != room.left ||
      rect.left + whole(image.width) > room.right || rect.top + rows > room.bottom) {
    return codecCannotDoIt;
  }
  for (std::int32_t i = 0; i < rows; ++i) {
    // The base address belongs to the top of the bounds, which need not be row 0, so the offset
    // counts from there.
    char* const row =
        pixels.baseAddr + std::ptrdiff_t{rect.top - room.top + i} * KMGetPixMapPtrRowBytes(&pixels);
    char* const stored = data + std::ptrdiff_t{i} * rowBytes;
    std::memcpy(writes ? row : stored, writes ? stored : row, static_cast<std::size_t>(rowBytes));
  }
  return noErr;
}

OSErr prepareToWrite(Word, CodecDecompressParams* parameters) {
  // Static, because the caller reads the list after this returns. The second entry stays 0 and
  // ends the list.
  static Big<OSType> formats[2];
  formats[0] = videoCodec.format;
  const ImageDescription& image = **parameters->description;
  *parameters->capabilities = capabilitiesFor(image.width, image.height);
  parameters->wantedPixelFormats = formats;
  return noErr;
}
OSErr write(Word, CodecDecompressParams* parameters) {
  return copy(**parameters->description, parameters->destination, parameters->destinationRect,
              const_cast<char*>(parameters->data), true);
}

OSErr prepareToRead(Word, CodecCompressParams* parameters) {
  // The size comes from the source rect here, while the copying goes by the description.
  const Rect& rect = parameters->sourceRect;
  *parameters->capabilities = capabilitiesFor(rect.right - rect.left, rect.bottom - rect.top);
  parameters->wantedPixelFormat = videoCodec.format;
  return noErr;
}
OSErr read(Word, CodecCompressParams* parameters) {
  const ImageDescription& image = **parameters->description;
  parameters->dataSize = videoCodec.rows(image.height) * videoCodec.rowBytes(image.width);
  return copy(image, parameters->source, parameters->sourceRect, parameters->data, false);
}

// The names are meant from the side of the pixels: compressing reads them and decompressing writes
// them.
constexpr ComponentOperation reading[] = {{ImageCodecGetCodecInfoSelector, receiveCall<describe>},
                                          {ImageCodecPreCompressSelector, receiveCall<prepareToRead>},
                                          {ImageCodecBandCompressSelector, receiveCall<read>}};
constexpr ComponentOperation writing[] = {{ImageCodecGetCodecInfoSelector, receiveCall<describe>},
                                          {ImageCodecPreDecompressSelector, receiveCall<prepareToWrite>},
                                          {ImageCodecBandDecompressSelector, receiveCall<write>}};

}  // namespace

std::int32_t VideoCodec::rowBytes(std::int32_t width) const {
  const std::int32_t pixels = whole(width);
  switch (format) {
    case 'v308':
      return pixels * 3;
    // Six pixels share 16 bytes and a started group counts in full: 22 pixels take 27 / 6 = 4
    // groups, or 64 bytes.
    case 'v210':
      return (pixels + 5) / 6 * 16;
    // Two pixels share 4 bytes, so an odd width is rounded up: 21 pixels take 11 pairs, or 44
    // bytes.
    default:
      return (pixels + 1) / 2 * 4;
  }
}

std::int32_t VideoCodec::rows(std::int32_t height) const { return whole(height); }

void addVideoCodec() {
  RegisterComponent({{'imco', 'vide', 'test', 0, 0}, 1, "Video", reading, {}});
  RegisterComponent({{'imdc', 'vide', 'test', 0, 0}, 1, "Video", writing, {}});
}
