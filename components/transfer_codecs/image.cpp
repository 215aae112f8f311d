#include "image.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "formats.h"
#include "image_codecs/frame.h"
#include "imagesession/pixels/loops.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/offscreen_worlds.h"

namespace {

constexpr OSType depths[] = {1, 2, 4, 8, 16, 24, 32, 33, 34, 36, 40};

OSType formatOf(const ImageDescription& image) {
  return image.codec == 'raw ' ? static_cast<OSType>(+image.depth) : +image.codec;
}

std::int64_t leastBytes(OSType format, int width) {
  return isDepth(format) ? (std::int64_t{width} * bitsOfDepth(format) + 7) / 8
                         : static_cast<std::int64_t>(bytesOfRow(format, static_cast<std::size_t>(width)));
}

// 0 where the description does not say it.
std::int32_t statedRowBytes(ImageDescriptionHandle description) {
  std::int32_t stated = 0;
  return ICMImageDescriptionGetProperty(description, 'idsc', 'rowb', sizeof stated, &stated, nullptr) == noErr
             ? std::max(stated, 0)
             : 0;
}

}  // namespace

OSErr getSizeOfImage(Word, ImageDescriptionHandle description, const char*, std::int32_t,
                     const ICMDataProcRecord*, std::int32_t* size) {
  if (!description || !*description || !size) return paramErr;
  const ImageDescription& image = **description;
  if (!isKnownImage(image) || planesOf(formatOf(image))) return codecCannotDoIt;
  const std::int32_t stated = statedRowBytes(description);
  const std::int64_t row = stated > 0 ? stated : leastBytes(formatOf(image), image.width);
  const std::int64_t whole = image.dataSize > 0 ? std::int64_t{image.dataSize} : row * image.height;
  if (whole < 0 || whole > INT32_MAX) return codecCannotDoIt;
  *size = static_cast<std::int32_t>(whole);
  return noErr;
}

bool isKnownImage(const ImageDescription& image) {
  if (image.codec != 'raw ') return isPackedFormat(image.codec) && image.codec != OSType{32};
  return std::find(std::begin(depths), std::end(depths), formatOf(image)) != std::end(depths);
}

OSType formatOf(const PixMap& map) {
  const auto format = map.pixelFormat.to<OSType>();
  return format ? format : static_cast<OSType>(map.pixelSize);
}

bool has709Matrix(ImageDescriptionHandle description) {
  ColorParameters colors;
  return ICMImageDescriptionGetProperty(description, 'idsc', 'nclc', sizeof colors, &colors, nullptr) ==
             noErr &&
         colors.matrix == 1;
}

bool Rows::canBeRead() const { return isPackedFormat(format); }

void Rows::read(int x, int y, int count, std::uint8_t* argb) const {
  const auto column = static_cast<std::size_t>(x), pixels = static_cast<std::size_t>(count);
  auto* const bytes = const_cast<std::uint8_t*>(data);
  if (planesOf(format)) {
    return readRow(format, rowInPlanes(format, bytes, column, y), pixels, is709, argb);
  }
  std::uint8_t* const row = bytes + y * rowBytes;
  readRow(format, {{row + bytesOfRow(format, column)}, false}, pixels, is709, argb);
}

OSErr SourceImage::open(const CodecDecompressParams& parameters) {
  const ImageDescription& image = **parameters.description;
  if (!isKnownImage(image)) return codecCannotDoIt;
  rows_ = {formatOf(image),
           reinterpret_cast<const std::uint8_t*>(parameters.data),
           0,
           image.width,
           image.height,
           has709Matrix(parameters.description)};
  if (rows_.width < 1 || rows_.height < 1) return damagedFrame;
  std::int64_t size = parameters.dataSize > 0 ? parameters.dataSize : +image.dataSize;
  const std::int32_t stated = statedRowBytes(parameters.description);
  const std::int64_t least = leastBytes(rows_.format, rows_.width);
  rows_.rowBytes = static_cast<std::ptrdiff_t>(stated > 0 ? stated : size > 0 ? size / rows_.height : least);
  if (size <= 0) size = std::int64_t{rows_.rowBytes} * rows_.height;
  const int lastRow = std::clamp<int>(parameters.sourceRect.bottom, 1, rows_.height);

  if (parameters.dataProc.procedure) {
    const std::int64_t needed = planesOf(rows_.format) ? size : std::int64_t{rows_.rowBytes} * lastRow;
    copy_.resize(static_cast<std::size_t>(std::clamp<std::int64_t>(needed, 0, INT32_MAX)));
    FrameSource source(parameters.data, size, parameters.dataProc);
    if (const OSErr error = source.read(copy_.data(), copy_.size())) return error;
    rows_.data = copy_.data();
  }
  if (planesOf(rows_.format)) {
    const auto* const records = reinterpret_cast<const PlaneRecord*>(rows_.data);
    return hasPlanes(rows_.format, records, rows_.width, rows_.height, size) ? noErr : damagedFrame;
  }
  // Without room for the second half of its last pair, a row is copied to where there is some.
  if (isPairFormat(rows_.format) && rows_.width % 2 != 0 && rows_.rowBytes == 2 * rows_.width) {
    if (std::int64_t{rows_.rowBytes} * lastRow > size) return damagedFrame;
    const std::size_t tight = 2 * static_cast<std::size_t>(rows_.width), wide = tight + 2;
    std::vector<std::uint8_t> padded(wide * static_cast<std::size_t>(lastRow));
    for (std::size_t v = 0; v < static_cast<std::size_t>(lastRow); ++v) {
      std::uint8_t* const row = &padded[v * wide];
      std::memcpy(row, rows_.data + v * tight, tight);
      // The second colour is that of the pair before.
      if (tight > 2) std::memcpy(row + tight, row + tight - 2, 2);
      if (tight == 2) row[2] = row[3] = 128;
    }
    copy_ = std::move(padded);
    rows_.data = copy_.data();
    rows_.rowBytes = static_cast<std::ptrdiff_t>(wide);
    return noErr;
  }
  const bool isWhole =
      rows_.rowBytes >= least && std::int64_t{rows_.rowBytes} * (lastRow - 1) + least <= size;
  return isWhole ? noErr : damagedFrame;
}

OSErr SourceImage::makePixMap(ImageDescriptionHandle description, const Rect& part, PixMapHandle* map) {
  const bool isConverted = rows_.canBeRead() && rows_.format != 32;
  const OSType format = isConverted ? 32 : rows_.format;
  *map = NewPixMap();
  if (!*map) return memFullErr;
  PixMap& pixels = ***map;
  pixels.version = 0;
  pixels.pixelFormat = pixels.pixelSize = static_cast<std::int16_t>(bitsOfDepth(format));
  pixels.pixelType = pixels.pixelSize > 8 ? directColor : std::int16_t{0};
  std::int32_t rowBytes = static_cast<std::int32_t>(rows_.rowBytes);
  if (isConverted) {
    const int left = part.left - part.left % pixelsInBlock(rows_.format), width = part.right - left,
              height = part.bottom - part.top;
    rowBytes = width * 4;
    converted_.resize(static_cast<std::size_t>(rowBytes) * static_cast<std::size_t>(height));
    for (int v = 0; v < height; ++v) {
      rows_.read(left, part.top + v, width, &converted_[static_cast<std::size_t>(v) * rowBytes]);
    }
    pixels.baseAddr = reinterpret_cast<Ptr>(converted_.data());
    pixels.bounds = {part.top, static_cast<std::int16_t>(left), part.bottom, part.right};
  } else {
    pixels.baseAddr = const_cast<Ptr>(reinterpret_cast<const char*>(rows_.data));
    pixels.bounds = {0, 0, static_cast<std::int16_t>(rows_.height), static_cast<std::int16_t>(rows_.width)};
  }
  OSErr error = KMSetPixMapHandleRowBytes(*map, rowBytes);
  if (error == noErr && pixels.pixelSize <= 8) {
    CTabHandle colors = nullptr;
    error = GetImageDescriptionCTable(description, &colors);
    if (error == noErr && colors) {
      QRMemDisposeHandle(reinterpret_cast<Handle>((**map)->colorTable));
      (**map)->colorTable = colors;
    }
  }
  if (error != noErr) {
    DisposePixMap(*map);
    *map = nullptr;
  }
  return error;
}
