// How much a compressed image is like the pixels that it was made from.
#include <algorithm>
#include <cstdlib>

#include "host/cut.h"
#include "host/grevel/colors.h"
#include "host/grevel/devices.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/pixel_formats.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_transfer.h"
#include "imagecodec/single_images.h"
#include "imagesequence/sequence.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"

namespace {

// A row of pixels; its first one may lie within a byte.
struct Row {
  // `first` and `h` count pixels from this address, not bytes.
  const std::uint8_t* bytes;
  std::int32_t first;

  // Serves depths up to 8, with the leftmost pixel in the high bits. At depth 2 with first + h =
  // 5, `bit` is 10, so byte 1 is shifted right by 8 - 2 - 2 = 4 and masked with 3. A depth above 8
  // would make the shift negative; areAlike keeps those away.
  std::uint32_t index(std::int32_t h, int depth) const {
    const std::int32_t bit = (first + h) * depth;
    return bytes[bit / 8] >> (8 - depth - bit % 8) & ((1u << depth) - 1);
  }
  template <typename Value>
  std::uint32_t direct(std::int32_t h) const {
    return reinterpret_cast<const Big<Value>*>(bytes)[first + h];
  }
};

// Takes coordinates of the map's bounds, which need not begin at 0. The result points into the
// map's pixels and holds only while they stay in place.
Row rowOf(PixMapHandle map, std::int32_t left, std::int32_t top) {
  const Rect& bounds = (*map)->bounds;
  const char* row = GetPixBaseAddr(map) + std::ptrdiff_t{top - bounds.top} * KMGetPixMapHandleRowBytes(map);
  return {reinterpret_cast<const std::uint8_t*>(row), left - bounds.left};
}

// With a threshold of 8, values 7 apart are near and values 8 apart are not. Without the signed
// casts a smaller `a` would wrap round.
bool isNear(std::uint32_t a, std::uint32_t b, int threshold) {
  return std::abs(static_cast<int>(a) - static_cast<int>(b)) < threshold;
}

// Pixels of 16 bits must agree but for the top bit. At 32 bits the top byte is ignored. Indices
// are compared by their colors, so different ones can still be alike.
bool areAlike(const Row& a, const Row& b, std::int32_t h, int depth) {
  if (depth == 16) return ((a.direct<std::uint16_t>(h) ^ b.direct<std::uint16_t>(h)) & 0x7FFF) == 0;
  if (depth == 32) {
    const std::uint32_t one = a.direct<std::uint32_t>(h), other = b.direct<std::uint32_t>(h);
    const auto isNearAt = [&](int shift) { return isNear(one >> shift & 0xFF, other >> shift & 0xFF, 8); };
    return isNearAt(16) && isNearAt(8) && isNearAt(0);
  }
  if (depth > 8) return false;
  RGBColor one, other;
  Index2Color(a.index(h, depth), &one);
  Index2Color(b.index(h, depth), &other);
  // The same tolerance as for 32 bits, on components of 16 bits: 0x800 >> 8 is 8.
  constexpr int threshold = 0x800;
  return isNear(one.red, other.red, threshold) && isNear(one.green, other.green, threshold) &&
         isNear(one.blue, other.blue, threshold);
}

// The share of alike pixels in 16.16 form: 3 of 4 give (3 << 16) / 4 = 0xC000, or 0.75. `width`
// must not be 0, which the SectRect test in GetSimilarity ensures.
Fixed similarityOf(const Row& a, const Row& b, std::int32_t width, int depth) {
  std::int64_t alike = 0;
  for (std::int32_t h = 0; h < width; ++h) alike += areAlike(a, b, h, depth);
  return static_cast<Fixed>((alike << 16) / width);
}

// Compares a part of the pixels with that of the image, whose corner lies at `origin`, band by band. The last
// rows weigh most.
OSErr measureSimilarity(PixMapHandle source, const Rect& rect, Point origin, const CompressedImage& image,
                        Fixed* similarity) {
  CodecInfo info;
  if (CachedGetCodecInfo(anyCodec, (*image.description)->codec, false, &info) != noErr)
    info.minimumHeight = 0;
  const std::int32_t width = rect.right - rect.left, height = rect.bottom - rect.top;
  const int depth = (*source)->pixelSize;
  GWorldPtr made = nullptr;
  const BandWorld wanted{width,
                         height,
                         std::clamp<std::int32_t>(info.minimumHeight, 1, height),
                         1,
                         formatOf(**source),
                         depth <= 8 ? (*source)->colorTable : nullptr,
                         nullptr,
                         0,
                         false};
  if (const OSErr error = GetNewGWorld(&made, wanted)) return error;
  const OwnedWorld world(made);
  const SavedWorld before;
  SetGWorld(made, nullptr);
  const PixMapHandle pixels = GetPortPixMap(made);
  LockPixels(pixels);
  // Bands are as high as the world that was made. With 40 rows, a height of 100 is done as 40, 40
  // and 20.
  const std::int32_t rows = (*pixels)->bounds.bottom;
  Fixed all = 0;
  for (std::int32_t top = 0; top < height; top += rows) {
    const std::int32_t count = std::min(rows, height - top);
    // `to` lies at the top of the world, `from` in the image. If the caller's rectangle starts at
    // column 20 and the part within the map at 30, the image is read from column 10.
    Rect from = rectOf(0, 0, count, width);
    const Rect to = from;
    OffsetRect(&from, static_cast<std::int16_t>(rect.left - origin.h),
               static_cast<std::int16_t>(rect.top - origin.v + top));
    MatrixRecord matrix;
    RectMatrix(&matrix, &from, &to);
    const OSErr error =
        PrivateDecompressImage(image, {.source = &from, .matrix = &matrix, .mode = ditherMode});
    if (error != noErr) return error;
    for (std::int32_t row = 0; row < count; ++row) {
      const Row original = rowOf(source, rect.left, rect.top + top + row);
      // Each row halves the weight of those before it. As `all` starts at 0, rows that are fully
      // alike give 0x8000, 0xC000, 0xE000 and so on.
      all = (similarityOf(original, rowOf(pixels, 0, row), width, depth) + all) / 2;
    }
  }
  *similarity = all;
  return noErr;
}

}  // namespace

// The codec's own answer counts, errors included, unless it does not implement the call; only then
// are the pixels compared here.
OSErr GetSimilarity(PixMapHandle source, const Rect* sourceRect, ImageDescriptionHandle description,
                    const void* data, Fixed* similarity) {
  if (!source || !*source || !isImageDescription(description) || !data || !similarity) return paramErr;
  const CodecInUse decompressor(anyCodec, (*description)->codec, false);
  if (!decompressor) return decompressor.error();
  const Rect rect = sourceRect ? *sourceRect : (*source)->bounds;
  const ComponentResult answer =
      ImageCodecGetSimilarity(decompressor, source, &rect, description, data, similarity);
  if (!notImplemented(answer) && answer != unimplementedEntry) return static_cast<OSErr>(answer);
  Rect inside;
  if (!SectRect(&rect, &(*source)->bounds, &inside)) return emptyImage;
  // Taken from the rectangle before clipping, because the image's corner belongs there even when
  // that lies outside the map.
  const Point origin{rect.top, rect.left};
  if (isGrevels(formatOf(**source)))
    return measureSimilarity(source, inside, origin, {description, data}, similarity);
  // Other formats are first copied to 32 bits. The world gets `inside` as its bounds, so the same
  // rectangle and origin still apply.
  GWorldPtr made = nullptr;
  if (const OSErr error = KMNewGWorld(&made, 32, &inside, nullptr, nullptr, 0)) return error;
  const OwnedWorld plain(made);
  // Clears an earlier error, so that GVError() tells of this copy.
  LMSetGVErr(noErr);
  DoCopyBits(*source, *GetPortPixMap(made), &inside, &inside, copyMode, nullptr, false, nullptr);
  if (GVError() != noErr) return GVError();
  return measureSimilarity(GetPortPixMap(made), inside, origin, {description, data}, similarity);
}
