// Uncompressed images: 'raw ' in all of Grevel's depths, the greys and 24 bits, and the formats of
// host/pixel_formats.h.
#pragma once

#include <memory>
#include <vector>

#include "host/grevel/worlds.h"
#include "host/memory.h"
#include "host/vistrel/rows/rows.h"
#include "kinemo/codec_parameters.h"

constexpr bool isDepth(OSType format) { return format <= 40; }
bool isKnownImage(const ImageDescription& image);
// What GetCompressedImageSize asks: no codec has changed how long the rows are, so the data need not be read,
// unless it has planes, which say themselves where they lie.
[[nodiscard]] OSErr getSizeOfImage(Word, ImageDescriptionHandle description, const char* data,
                                   std::int32_t dataSize, const ICMDataProcRecord* dataProc,
                                   std::int32_t* size);

// The format of pixels in memory: a depth or a four-character code.
OSType formatOf(const PixMap& map);

// Pixels in memory; of several planes, their records. Without a format where only Grevel knows them: indexed ones.
PixelArea areaAt(OSType format, void* pixels, std::ptrdiff_t rowBytes, int width, bool is709);

struct Rows {
  OSType format = 0;
  const std::uint8_t* data = nullptr;
  std::ptrdiff_t rowBytes = 0;
  int width = 0, height = 0;
  PixelArea area{};

  // A part of it in another format, where the area has one.
  std::vector<std::uint8_t> read(const Rect& part, OSType format = 32) const;
};

// An image as it is handed to a decompressor.
class SourceImage {
 public:
  // damagedFrame: there is less data than the image needs.
  [[nodiscard]] OSErr open(const CodecDecompressParams& parameters);
  // Goes on with this image in its place.
  void replace(OSType format, std::vector<std::uint8_t> pixels, int width, int height);
  const Rows& rows() const { return rows_; }
  // The same for Grevel, with the colours that it needs; of formats that it does not know the part, in one of
  // four bytes that it takes for 32.
  [[nodiscard]] OSErr makePixMap(ImageDescriptionHandle description, const Rect& part, OSType format,
                                 PixMapHandle* map);

 private:
  void setRows(OSType format, const void* data, std::ptrdiff_t rowBytes, int width, int height);
  bool endsWithinPair() const;
  void completePairs(int height);

  Rows rows_;
  bool is709_ = false;
  std::vector<std::uint8_t> copy_, converted_;
};

bool has709Matrix(ImageDescriptionHandle description);
