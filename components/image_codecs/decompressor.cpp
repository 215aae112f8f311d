/*
 * Turns frames back into pixels. prepareToDecompress() tells the caller which pixels and bands
 * suit the coder; draw() then decodes one band a call, strip by strip, straight into the
 * destination. The first band opens the source and checks the head, and later bands read on from
 * where the last one stopped, so they have to come in order. getSize() walks over the same strips
 * without decoding them, with a Decompressor of its own.
 */
#include <algorithm>

#include "host/components.h"
#include "kinds.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

// The head stays here after the first band, because its flags decide in every band whether an
// empty strip is allowed.
struct Decompressor {
  FrameSource source;
  FrameHead head;
};

template <const ImageKind& kind>
OSErr getDecompressorInfo(Word, CodecInfo* info) {
  return describeCodec(kind, info);
}

template <const ImageKind& kind>
OSErr prepareToDecompress(Word, CodecDecompressParams* parameters) {
  const ImageDescription& image = **parameters->description;
  if (!hasDepth(kind, image.depth)) return codecCannotDoIt;
  const auto rows = static_cast<std::int16_t>(kind.makeCoder(image.depth, 0)->height());
  // A difference needs the frame before just as it was, and no window in front of it.
  const bool needsOwnPixels = image.temporalQuality != 0 || bitsOf(image.depth) < 8;
  *parameters->capabilities = {.flags = needsOwnPixels ? std::uint32_t{codecNeedsBuffer} : 0,
                               .wantedPixelSize = pixelFormatOf(image.depth),
                               .bandMinimum = rows,
                               .bandIncrement = rows};
  return noErr;
}

// The description must agree with the head, since strips are later measured and drawn by the
// description alone.
OSErr readHead(Decompressor& self, const ImageKind& kind, const ImageDescription& image) {
  if (const OSErr error = self.source.read(&self.head, sizeof self.head)) return error;
  const FrameHead& head = self.head;
  const bool isRight = head.mark == kind.mark && head.version == 1 && head.depth == bitsOf(image.depth) &&
                       head.width == image.width && head.height == image.height;
  return isRight ? noErr : damagedFrame;
}

template <const ImageKind& kind>
OSErr draw(Decompressor* self, CodecDecompressParams* parameters) {
  const ImageDescription& image = **parameters->description;
  if (!hasDepth(kind, image.depth)) return codecCannotDoIt;
  if (parameters->conditionFlags & codecConditionFirstBand) {
    // Without a size from the caller, the one in the description counts.
    const std::int32_t size = parameters->dataSize > 0 ? parameters->dataSize : +image.dataSize;
    self->source = FrameSource(parameters->data, size, parameters->dataProc);
    if (const OSErr error = readHead(*self, kind, image)) return error;
  }
  const PixMap& pixels = parameters->destination;
  Rect rect = parameters->destinationRect;
  // The width comes from the image and not from the caller's rectangle, because each strip's code
  // covers the image's full width. It is cut to the largest coordinate that 16 bits hold.
  rect.right = static_cast<std::int16_t>(std::min<int>(rect.left + image.width, 0x7FFF));
  Rect inside;
  // Coders neither convert nor clip, so the depths must match and the whole rectangle must lie
  // within the destination.
  if (bitsOf(pixelFormatOf(image.depth)) != pixels.pixelSize || !SectRect(&rect, &pixels.bounds, &inside) ||
      !(inside == rect)) {
    return codecCannotDoIt;
  }
  const auto coder = kind.makeCoder(image.depth, 0);
  const int rows = rect.bottom - rect.top;
  for (int row = 0; row < rows; row += coder->height()) {
    std::string_view code;
    if (const OSErr error = self->source.readStrip(coder->longest(image.width, pixels.pixelSize), &code))
      return error;
    // An empty code leaves the pixels of the frame before as they are, which makes sense only when
    // the head says that this frame builds on it. Any other code must decode completely.
    if (code.empty() ? !(self->head.flags & frameBuildsOnLast)
                     : !coder->decode(code, stripAt(pixels, rect, row, coder->height()))) {
      return damagedFrame;
    }
    // The strips drawn up to here stay in the destination.
    if (isStopped(parameters->progress, row, rows)) return codecAborted;
  }
  return noErr;
}

// Adds up the lengths of the strips, since the head has no total. The size 0 that goes with a
// procedure means to FrameSource that the end is unknown.
template <const ImageKind& kind>
OSErr getSize(Word, ImageDescriptionHandle description, const char* data, std::int32_t dataSize,
              const ICMDataProcRecord* dataProc, std::int32_t* size) {
  if (!description || !*description || !size) return paramErr;
  const ImageDescription& image = **description;
  if (!hasDepth(kind, image.depth)) return codecCannotDoIt;
  // With a procedure the size is only that of the buffer.
  Decompressor self{
      dataProc && dataProc->procedure ? FrameSource(data, 0, *dataProc) : FrameSource(data, dataSize, {}),
      {}};
  if (const OSErr error = readHead(self, kind, image)) return error;
  const auto coder = kind.makeCoder(image.depth, 0);
  std::int64_t whole = sizeof(FrameHead);
  for (int row = 0; row < image.height; row += coder->height()) {
    std::string_view code;
    if (const OSErr error =
            self.source.readStrip(coder->longest(image.width, bitsOf(pixelFormatOf(image.depth))), &code)) {
      return error;
    }
    // Each strip counts its four bytes of length even when its code is empty: codes of 10 and 0
    // bytes make 16 + 14 + 4 = 34.
    whole += 4 + static_cast<std::int64_t>(code.size());
  }
  *size = static_cast<std::int32_t>(whole);
  return noErr;
}

template <const ImageKind& kind>
constexpr ComponentOperation decompressorOf[] = {
    {openComponentSelector, receiveCall<makeStorage<Decompressor>>},
    {closeComponentSelector, receiveCall<deleteStorage<Decompressor>>},
    {ImageCodecGetCodecInfoSelector, receiveWhole<getDecompressorInfo<kind>>},
    {ImageCodecPreDecompressSelector, receiveWhole<prepareToDecompress<kind>>},
    {ImageCodecBandDecompressSelector, receiveWhole<draw<kind>>},
    {ImageCodecGetCompressedImageSizeSelector, receiveCall<getSize<kind>>},
};

}  // namespace

// The array of spans is local, but each span points at a constant table that lasts as long as the
// program, so the one returned stays good.
std::span<const ComponentOperation> decompressorOperations(std::size_t kind) {
  return [&]<std::size_t... each>(std::index_sequence<each...>) {
    const std::span<const ComponentOperation> all[] = {decompressorOf<kindAt<each>>...};
    return all[kind];
  }
  (std::make_index_sequence<std::size(kinds)>());
}
