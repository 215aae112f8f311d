// Uncompressed images: 'raw ' in all of Grevel's depths, the greys and 24 bits, and the formats of
// imagesession/pixels/loops.h.
#pragma once

#include <vector>

#include "host/grevel/worlds.h"
#include "host/memory.h"
#include "kinemo/codec_parameters.h"

constexpr bool isDepth(OSType format) { return format <= 40; }
constexpr int bitsOfDepth(OSType depth) { return static_cast<int>(depth > 32 ? depth - 32 : depth); }
bool isKnownImage(const ImageDescription& image);
// What GetCompressedImageSize asks: no codec has changed how long the rows are, so the data need not be read.
OSErr getSizeOfImage(Word, ImageDescriptionHandle description, const char* data, std::int32_t dataSize,
                     const ICMDataProcRecord* dataProc, std::int32_t* size);

// The format of pixels in memory: a depth or a four-character code.
OSType formatOf(const PixMap& map);

// Rows of pixels of any of these formats.
struct Rows {
  OSType format = 0;
  const std::uint8_t* data = nullptr;  // of 'a2vy' the records of its planes
  std::ptrdiff_t rowBytes = 0;
  int width = 0, height = 0;
  bool is709 = false;

  // To 32, from a column on that is even where pixels come in pairs. Not of indexed or 16-bit pixels.
  void read(int x, int y, int count, std::uint8_t* argb) const;
  bool canBeRead() const;
};

// An image as it is handed to a decompressor.
class SourceImage {
 public:
  // damagedFrame: there is less data than the image needs.
  OSErr open(const CodecDecompressParams& parameters);
  const Rows& rows() const { return rows_; }
  // The same for Grevel, with the colours that it needs; of other formats the part in 32-bit pixels.
  OSErr makePixMap(ImageDescriptionHandle description, const Rect& part, PixMapHandle* map);

 private:
  Rows rows_;
  std::vector<std::uint8_t> copy_, converted_;
};

bool has709Matrix(ImageDescriptionHandle description);
