/*
 * Compresses images into frames: a head, then each strip's length and code. The templates are made
 * for every entry of kinds, and compressorOf ties them to the component's selectors. The calls
 * about sizes and abilities keep nothing, while compress() takes one band at a time and carries
 * the target and the pixel counts from band to band in a Compressor. The first band starts these
 * anew and the last one reports the totals and flushes, so a frame's bands have to come in order.
 */
#include <algorithm>
#include <cstring>

#include "host/components.h"
#include "kinds.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

// Made when the component is opened and filled by the first band of each frame.
struct Compressor {
  FrameTarget target;
  std::int64_t pixels = 0, samePixels = 0;  // as in the frame before
};

template <const ImageKind& kind>
OSErr getCompressorInfo(Word, CodecInfo* info) {
  return describeCodec(kind, info);
}

template <const ImageKind& kind>
OSErr getMostBytes(Word, PixMapHandle source, const Rect* rect, std::int16_t depth, std::uint32_t,
                   std::int32_t* size) {
  // Without a depth there must be an image to take it from.
  if (!rect || !size || (depth == 0 && (!source || !*source))) return paramErr;
  if (depth == 0) depth = (*source)->pixelSize;
  if (!hasDepth(kind, depth)) return codecCannotDoIt;
  const auto coder = kind.makeCoder(depth, 0);
  const int width = rect->right - rect->left, height = rect->bottom - rect->top;
  // Rounded up, since a last strip with fewer rows still has its own length and code.
  const std::int64_t strips = (height + coder->height() - 1) / coder->height();
  // The bound is the head plus, for each strip, four bytes of length and the longest code. For 16
  // by 10 pixels in colour cells that is 16 + 3 * (4 + 4 * 33) = 424. It is reckoned in 64 bits
  // and cut to what the result can hold.
  const std::int64_t most = static_cast<std::int64_t>(coder->longest(width, bitsOf(pixelFormatOf(depth))));
  *size = static_cast<std::int32_t>(
      std::min<std::int64_t>(std::int64_t{sizeof(FrameHead)} + strips * (4 + most), INT32_MAX));
  return noErr;
}

template <const ImageKind& kind>
OSErr prepareToCompress(Word, CodecCompressParams* parameters) {
  const std::int16_t depth = (*parameters->description)->depth;
  if (!hasDepth(kind, depth)) return codecCannotDoIt;
  // Bands are asked for in whole strips, because compress() begins a new strip at the first row of
  // every band.
  const auto rows = static_cast<std::int16_t>(kind.makeCoder(depth, 0)->height());
  *parameters->capabilities = {.flags = kind.hasDifferences ? 0 : std::uint32_t{codecKeepsNoPrevious},
                               .wantedPixelSize = pixelFormatOf(depth),
                               .bandMinimum = rows,
                               .bandIncrement = rows};
  parameters->wantedPixelFormat = static_cast<OSType>(pixelFormatOf(depth));
  return noErr;
}

// The image can only be shown in its own colours when its description has them.
OSErr keepColors(const CodecCompressParams& parameters) {
  const bool isIndexed = parameters.source.pixelSize <= 8 && (*parameters.description)->depth <= 8;
  return isIndexed && parameters.source.colorTable
             ? SetImageDescriptionCTable(parameters.description, parameters.source.colorTable)
             : noErr;
}

// Behind the last pixel a row may have anything.
bool isSameRow(const Strip& strip, const Strip& before, int row) {
  // Only the bits that belong to pixels are compared. Ten pixels of one bit make one whole byte,
  // and shifting the next one by 8 - 2 = 6 leaves its two top bits.
  const std::size_t bits = std::size_t{1} * strip.width * strip.depth, whole = bits / 8;
  const std::uint8_t *a = strip.row(row), *b = before.row(row);
  return std::memcmp(a, b, whole) == 0 && (bits % 8 == 0 || (a[whole] ^ b[whole]) >> (8 - bits % 8) == 0);
}

template <typename Pixel>
int countSame(const std::uint8_t* a, const std::uint8_t* b, std::size_t bytes) {
  int same = 0;
  for (std::size_t i = 0; i < bytes; i += sizeof(Pixel)) {
    // Copied out, so that the rows need not be aligned for Pixel.
    Pixel one, other;
    std::memcpy(&one, a + i, sizeof one);
    std::memcpy(&other, b + i, sizeof other);
    same += one == other;
  }
  return same;
}

// Of those that share a byte, all or none count.
int samePixelsIn(const Strip& strip, const Strip& before, int row) {
  if (isSameRow(strip, before, row)) return strip.width;
  const std::uint8_t *a = strip.row(row), *b = before.row(row);
  const std::size_t bytes = std::size_t{1} * strip.width * strip.depth / 8;
  if (strip.depth == 32) return countSame<std::uint32_t>(a, b, bytes);
  if (strip.depth == 16) return countSame<std::uint16_t>(a, b, bytes);
  // Equal bytes times the pixels in each: at two bits, three equal bytes make 3 * 8 / 2 = 12
  // pixels. A last byte that is only partly used is not in bytes and does not count, unless the
  // whole row was the same.
  return countSame<std::uint8_t>(a, b, bytes) * 8 / strip.depth;
}

template <const ImageKind& kind>
OSErr compress(Compressor* self, CodecCompressParams* parameters) {
  const ImageDescription& image = **parameters->description;
  const PixMap& previous = parameters->previous;
  // Worked out again for every band, while the head records it at the first one. The temporal
  // quality and the frame before must therefore stay as they are until the last band.
  const bool isDifference = kind.hasDifferences && parameters->temporalQuality != 0 && previous.baseAddr &&
                            previous.pixelSize == parameters->source.pixelSize;
  if (parameters->conditionFlags & codecConditionFirstBand) {
    *self = {FrameTarget(parameters->data, parameters->bufferSize, parameters->flushProc)};
    const FrameHead head{kind.mark,
                         1,
                         static_cast<std::uint16_t>(bitsOf(image.depth)),
                         static_cast<std::uint16_t>(image.width),
                         static_cast<std::uint16_t>(image.height),
                         isDifference ? frameBuildsOnLast : 0};
    if (const OSErr error = self->target.write(&head, sizeof head)) return error;
    if (const OSErr error = keepColors(*parameters)) return error;
  }
  const auto coder = kind.makeCoder((*parameters->description)->depth, parameters->spatialQuality);
  const Rect& rect = parameters->sourceRect;
  const int rows = rect.bottom - rect.top;
  std::string code;
  for (int row = 0; row < rows; row += coder->height()) {
    const Strip strip = stripAt(parameters->source, rect, row, coder->height());
    // Where there is no frame to build on, an empty Strip stands in, and its pixels tell both the
    // loop below and the coder that there is nothing to compare.
    const Strip before =
        isDifference ? stripAt(previous, parameters->previousRect, row, coder->height()) : Strip{};
    int same = 0;
    for (int i = 0; before.pixels && i < std::min(strip.height, before.height); ++i)
      same += samePixelsIn(strip, before, i);
    self->pixels += strip.height * strip.width;
    self->samePixels += same;
    code.clear();
    // A strip that has not changed at all gets an empty code, which draw() takes as leaving the
    // old pixels there. Without a difference same stays 0, so the strip is encoded.
    if (same < strip.height * strip.width) coder->encode(strip, before, &code);
    if (const OSErr error = self->target.writeStrip(code)) return error;
    if (isStopped(parameters->progress, row, rows)) return codecAborted;
  }
  if (!(parameters->conditionFlags & codecConditionLastBand)) return noErr;
  parameters->dataSize = self->target.written();
  // A difference reports 1 to 255, and 0 is kept for frames that stand alone. With 300 of 1000
  // pixels the same it is 300 * 255 / 1000 = 76.
  parameters->similarity =
      isDifference
          ? static_cast<std::int32_t>(std::max<std::int64_t>(1, self->samePixels * 255 / self->pixels))
          : 0;
  return self->target.flush();
}

template <const ImageKind& kind>
constexpr ComponentOperation compressorOf[] = {
    {openComponentSelector, receiveCall<makeStorage<Compressor>>},
    {closeComponentSelector, receiveCall<deleteStorage<Compressor>>},
    {ImageCodecGetCodecInfoSelector, receiveWhole<getCompressorInfo<kind>>},
    {ImageCodecGetMaxCompressionSizeSelector, receiveCall<getMostBytes<kind>>},
    {ImageCodecPreCompressSelector, receiveWhole<prepareToCompress<kind>>},
    {ImageCodecBandCompressSelector, receiveWhole<compress<kind>>},
};

}  // namespace

// A template argument must be a constant, so a table over all kinds is built and the index picks
// from it at run time. The index must be below the number of kinds.
std::span<const ComponentOperation> compressorOperations(std::size_t kind) {
  return [&]<std::size_t... each>(std::index_sequence<each...>) {
    const std::span<const ComponentOperation> all[] = {compressorOf<kindAt<each>>...};
    return all[kind];
  }
  (std::make_index_sequence<std::size(kinds)>());
}
