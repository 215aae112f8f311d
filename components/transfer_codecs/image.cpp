/*
 * Works out how the rows of an uncompressed image lie in memory, checks them against the size of
 * the data, and hands them on as a PixelArea or a PixMap. A description has to pass isKnownImage
 * first, because leastBytes looks up its format without a test for null. SourceImage::open then
 * settles the row length, fetches the data through a procedure if there is one, and leaves the
 * result in rows_, which makePixMap reads. rows_ only points at its pixels: they belong to the
 * caller or to copy_, so a change of copy_ needs new rows_ as well.
 */
#include "image.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "image_codecs/frame.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// isDepth accepts every number up to 40; for 'raw ' only these count.
constexpr OSType depths[] = {1, 2, 4, 8, 16, 24, 32, 33, 34, 36, 40};

OSType formatOf(const ImageDescription& image) {
  return image.codec == 'raw ' ? static_cast<OSType>(+image.depth) : +image.codec;
}

// Bits are rounded up to whole bytes: ten pixels of one bit take (10 + 7) / 8 = 2.
std::int64_t leastBytes(OSType format, int width) {
  return isDepth(format)
             ? (std::int64_t{width} * bitsOfDepth(format) + 7) / 8
             : static_cast<std::int64_t>(findPixelFormat(format)->bytesOf(static_cast<std::size_t>(width)));
}

bool hasPlanes(OSType code) {
  const PixelFormat* const format = findPixelFormat(code);
  return format && format->planeCount() > 1;
}

// Where the last one ends; 0 when they do not lie within so many bytes.
std::int64_t endOfPlanes(const PixelFormat& format, const void* data, int width, int height,
                         std::int64_t size) {
  const auto count = static_cast<std::size_t>(format.planeCount());
  // The records themselves must fit before one of them is read.
  if (size < static_cast<std::int64_t>(sizeof(PlaneRecord) * count)) return 0;
  std::int64_t last = 0;
  const auto* const records = static_cast<const PlaneRecord*>(data);
  for (std::size_t i = 0; i < count; ++i) {
    const std::int64_t offset = records[i].offset, rowBytes = records[i].rowBytes;
    const auto least = static_cast<std::int64_t>(format.bytesOf(static_cast<std::size_t>(width), i));
    // Rounded up, so that a plane with one row for every two of the image has (5 + 2 - 1) / 2 = 3
    // rows at a height of 5.
    const std::int64_t rows = (height + format.planes[i].rows - 1) / format.planes[i].rows;
    // The last row needs no padding: offset 64, three rows 32 bytes apart and 20 bytes of pixels
    // end at 64 + 64 + 20 = 148.
    const std::int64_t end = offset + rowBytes * (rows - 1) + least;
    // A negative rowBytes fails here too, as it is less than the pixels need.
    if (offset < 0 || rowBytes < least || end > size) return 0;
    last = std::max(last, end);
  }
  return last;
}

// 0 where the description does not say it.
std::int32_t statedRowBytes(ImageDescriptionHandle description) {
  std::int32_t stated = 0;
  return ICMImageDescriptionGetProperty(description, 'idsc', 'rowb', sizeof stated, &stated, nullptr) == noErr
             ? std::max(stated, 0)
             : 0;
}

}  // namespace

OSErr getSizeOfImage(Word, ImageDescriptionHandle description, const char* data, std::int32_t dataSize,
                     const ICMDataProcRecord* dataProc, std::int32_t* size) {
  if (!description || !*description || !size) return paramErr;
  const ImageDescription& image = **description;
  if (!isKnownImage(image)) return codecCannotDoIt;
  const OSType format = formatOf(image);
  // Stays negative for planes whose records can't be read here; then only a size in the
  // description helps.
  std::int64_t whole = -1;
  if (!hasPlanes(format)) {
    const std::int32_t stated = statedRowBytes(description);
    whole = (stated > 0 ? stated : leastBytes(format, image.width)) * image.height;
  } else if (data && !(dataProc && dataProc->procedure)) {
    // endOfPlanes counts back from the number of rows, so it needs at least one.
    if (image.width < 1 || image.height < 1) return damagedFrame;
    const std::int64_t room = dataSize > 0 ? dataSize : INT32_MAX;
    whole = endOfPlanes(*findPixelFormat(format), data, image.width, image.height, room);
    if (whole == 0) return damagedFrame;
  }
  // A size in the description wins over the computed one, but damaged planes have already been
  // refused.
  if (image.dataSize > 0) whole = image.dataSize;
  if (whole < 0 || whole > INT32_MAX) return codecCannotDoIt;
  *size = static_cast<std::int32_t>(whole);
  return noErr;
}

bool isKnownImage(const ImageDescription& image) {
  // A codec that is itself a small number is refused, so that depths come in only through 'raw '.
  if (image.codec != 'raw ') return !isDepth(image.codec) && findPixelFormat(image.codec);
  return std::find(std::begin(depths), std::end(depths), formatOf(image)) != std::end(depths);
}

OSType formatOf(const PixMap& map) {
  const auto format = map.pixelFormat.to<OSType>();
  return format ? format : static_cast<OSType>(map.pixelSize);
}

bool has709Matrix(ImageDescriptionHandle description) {
  ColorParameters colors;
  if (ICMImageDescriptionGetProperty(description, 'idsc', 'nclc', sizeof colors, &colors, nullptr) != noErr)
    return false;
  // Those of early HD and of UHD are much nearer to it than to the other one.
  constexpr std::uint16_t bt709 = 1, smpte240M = 7, bt2020 = 9;
  return colors.matrix == bt709 || colors.matrix == smpte240M || colors.matrix == bt2020;
}

// With several planes, rowBytes is ignored in favour of the records, which are read unchecked:
// image data must have passed endOfPlanes before.
PixelArea areaAt(OSType format, void* pixels, std::ptrdiff_t rowBytes, int width, bool is709) {
  PixelArea area{findPixelFormat(format), width, {}, is709};
  if (!area.format) return area;
  auto* const base = static_cast<std::uint8_t*>(pixels);
  const int planes = area.format->planeCount();
  area.planes[0] = {base, rowBytes};
  for (std::size_t i = 0; planes > 1 && i < static_cast<std::size_t>(planes); ++i) {
    const PlaneRecord record = reinterpret_cast<const PlaneRecord*>(base)[i];
    area.planes[i] = {base + record.offset, record.rowBytes};
  }
  return area;
}

// The format must be a known one with a single plane, as the buffer holds nothing but tight rows,
// without records.
std::vector<std::uint8_t> Rows::read(const Rect& part, OSType format) const {
  const int columns = part.right - part.left;
  const std::size_t step = findPixelFormat(format)->bytesOf(static_cast<std::size_t>(columns));
  std::vector<std::uint8_t> pixels(step * static_cast<std::size_t>(part.bottom - part.top));
  const PixelArea to = areaAt(format, pixels.data(), static_cast<std::ptrdiff_t>(step), columns, area.is709);
  for (int v = part.top; v < part.bottom; ++v) copyRow(area, part.left, v, to, 0, v - part.top, columns);
  return pixels;
}

// Copies no pixels, so the data must outlive rows_. The area takes over is709_ as it is now, which
// therefore has to be set before.
void SourceImage::setRows(OSType format, const void* data, std::ptrdiff_t rowBytes, int width, int height) {
  rows_ = {format,   static_cast<const std::uint8_t*>(data),
           rowBytes, width,
           height,   areaAt(format, const_cast<void*>(data), rowBytes, width, is709_)};
}

OSErr SourceImage::open(const CodecDecompressParams& parameters) {
  const ImageDescription& image = **parameters.description;
  if (!isKnownImage(image)) return codecCannotDoIt;
  const OSType format = formatOf(image);
  const int width = image.width, height = image.height;
  if (width < 1 || height < 1) return damagedFrame;
  is709_ = has709Matrix(parameters.description);
  const void* data = parameters.data;
  std::int64_t size = parameters.dataSize > 0 ? parameters.dataSize : +image.dataSize;
  const std::int32_t stated = statedRowBytes(parameters.description);
  // Without a stated length the data is divided evenly, which keeps padding: 6400 bytes in 10 rows
  // give 640, even if the pixels fill only 600.
  const std::int64_t least = leastBytes(format, width), rowBytes = stated > 0 ? stated
                                                                   : size > 0 ? size / height
                                                                              : least;
  if (size <= 0) size = rowBytes * height;
  // Rows below the source rectangle are neither fetched nor required, so after open they must not
  // be read.
  const int lastRow = std::clamp<int>(parameters.sourceRect.bottom, 1, height);

  if (parameters.dataProc.procedure) {
    // Planes may lie anywhere in the data, so all of it is fetched; packed rows are needed only
    // down to the last one used.
    const std::int64_t needed = hasPlanes(format) ? size : rowBytes * lastRow;
    copy_.resize(static_cast<std::size_t>(std::clamp<std::int64_t>(needed, 0, INT32_MAX)));
    FrameSource source(parameters.data, size, parameters.dataProc);
    if (const OSErr error = source.read(copy_.data(), copy_.size())) return error;
    data = copy_.data();
  }
  // Has to come before setRows, which follows the records.
  if (hasPlanes(format) && endOfPlanes(*findPixelFormat(format), data, width, height, size) == 0) {
    return damagedFrame;
  }
  setRows(format, data, static_cast<std::ptrdiff_t>(rowBytes), width, height);
  if (hasPlanes(format)) return noErr;
  // Asked before the usual check, which such short rows are not meant to pass.
  if (endsWithinPair()) {
    if (rowBytes * lastRow > size) return damagedFrame;
    completePairs(lastRow);
    return noErr;
  }
  // Again the last row may lack its padding: ten rows of 640 bytes with 600 in use need 9 * 640 +
  // 600 = 6360.
  return rowBytes >= least && rowBytes * (lastRow - 1) + least <= size ? noErr : damagedFrame;
}

// With 4 bytes to a pair, 5 pixels in rows of exactly 4 / 2 * 5 = 10 bytes end within a pair;
// whole pairs would take 12.
bool SourceImage::endsWithinPair() const {
  const PixelFormat* const format = rows_.area.format;
  return format && format->pixels == 2 && rows_.width % 2 != 0 &&
         rows_.rowBytes == format->planes[0].bytes / 2 * rows_.width;
}

// Without room for the second half of its last pair, a row is copied to where there is some.
void SourceImage::completePairs(int height) {
  const std::size_t half = rows_.area.format->planes[0].bytes / 2u,
                    tight = half * static_cast<std::size_t>(rows_.width), wide = tight + half;
  std::vector<std::uint8_t> padded(wide * static_cast<std::size_t>(height));
  // Taken before setRows, which points rows_ at the new buffer.
  const std::uint8_t* from = rows_.data;
  setRows(rows_.format, padded.data(), static_cast<std::ptrdiff_t>(wide), rows_.width, rows_.height);
  for (int v = 0; v < height; ++v, from += tight) {
    std::uint8_t* const row = rows_.area.row(v);
    // The second colour is that of the pair before, or none.
    constexpr std::uint8_t black[] = {255, 0, 0, 0};
    // A single pixel has no pair before it. Black is written first, and the copy below then
    // replaces the first half.
    if (rows_.width == 1) writeRow(rows_.area, 0, v, 1, black);
    std::memcpy(row, from, tight);
    // At 5 pixels of 2 bytes, bytes 6 and 7, the second half of the pair before, go to 10 and 11.
    if (rows_.width > 1) std::memcpy(row + tight, row + tight - 2 * half, half);
  }
  // Only now, as the loop may still read from the old copy_. The move keeps the buffer's address,
  // so rows_ stays valid.
  copy_ = std::move(padded);
}

// The pixels must be height rows of equal length, with height above 0, since the row length comes
// from dividing; is709_ stays as it was.
void SourceImage::replace(OSType format, std::vector<std::uint8_t> pixels, int width, int height) {
  copy_ = std::move(pixels);
  setRows(format, copy_.data(), std::ssize(copy_) / height, width, height);
}

// On success the caller owns the map but not its pixels, which stay with this object or the source
// data.
OSErr SourceImage::makePixMap(ImageDescriptionHandle description, const Rect& part, OSType format,
                              PixMapHandle* map) {
  const bool isConverted = rows_.area.format && rows_.format != 32 && rows_.format != 16;
  const OSType depth = isConverted ? 32 : rows_.format;
  *map = NewPixMap();
  if (!*map) return memFullErr;
  PixMap& pixels = ***map;
  pixels.version = 0;
  pixels.pixelFormat = pixels.pixelSize = static_cast<std::int16_t>(bitsOfDepth(depth));
  pixels.pixelType = pixels.pixelSize > 8 ? directColor : std::int16_t{0};
  std::int32_t rowBytes = static_cast<std::int32_t>(rows_.rowBytes);
  if (isConverted) {
    // The map points into converted_, so another converting call makes the pixels of an earlier
    // map invalid.
    converted_ = rows_.read(part, format);
    rowBytes = (part.right - part.left) * 4;
    pixels.baseAddr = reinterpret_cast<Ptr>(converted_.data());
    // Only the part was converted, so the bounds keep its place in the image and the same
    // coordinates still apply.
    pixels.bounds = part;
  } else {
    pixels.baseAddr = const_cast<Ptr>(reinterpret_cast<const char*>(rows_.data));
    pixels.bounds = {0, 0, static_cast<std::int16_t>(rows_.height), static_cast<std::int16_t>(rows_.width)};
  }
  OSErr error = KMSetPixMapHandleRowBytes(*map, rowBytes);
  if (error == noErr && pixels.pixelSize <= 8) {
    CTabHandle colors = nullptr;
    error = GetImageDescriptionCTable(description, &colors);
    if (error == noErr && colors) {
      // The table that came with the new map is released before the description's takes its place.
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
