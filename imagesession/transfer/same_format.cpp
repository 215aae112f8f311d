// Transfers in which only the bytes have to move.
#include <cmath>
#include <cstring>

#include "host/errors.h"
#include "host/grevel/errors.h"
#include "imagesession/numbers.h"
#include "imagesession/transfer/conversion.h"

namespace {

constexpr OSErr missingInSystem = -4960;

// How the pixels of a format are grouped.
struct Blocks {
  // `bits` is the size of one whole block, not of one pixel.
  std::int64_t width = 1, height = 1, bits = 0;
};

// Answers depthErr when the format has no description or no bit count, and fills `blocks` before
// checking the numbers, so they count only after noErr.
OSErr readBlocks(OSType format, Blocks* blocks) {
  const VIPixelFormatDescriptionCreator create = VIFindPixelFormatDescriptionCreateWithPixelFormatType();
  if (!create) return missingInSystem;
  const Owned<MRDictionaryRef> description(create(nullptr, format));
  if (!description) return depthErr;
  auto bits = wholeNumberIn(description, kVIPixelFormatBitsPerBlock);
  if (!bits) {
    // Some descriptions state the bits per plane instead of at the top; the first plane then
    // speaks for the format.
    const MRArrayRef planes = asArray(MRDictionaryGetValue(description, kVIPixelFormatPlanes));
    bits = planes ? wholeNumberIn(asDictionary(MRArrayGetValueAtIndex(planes, 0)), kVIPixelFormatBitsPerBlock)
                  : std::nullopt;
  }
  if (!bits) return depthErr;
  *blocks = {wholeNumberIn(description, kVIPixelFormatBlockWidth).value_or(1),
             wholeNumberIn(description, kVIPixelFormatBlockHeight).value_or(1), *bits};
  // The width becomes a divisor in the caller, so zero must not get through.
  if (blocks->width <= 0 || blocks->height <= 0 || blocks->bits <= 0) return paramErr;
  // Blocks of several rows do not fit a copy that goes row by row.
  return blocks->height == 1 ? noErr : notApplicable;
}

// An unknown gamma (0) or a missing matrix agrees with anything. Only two known gammas 0.01 or
// more apart, or two different matrices, count as a difference.
bool haveSameColors(VIPixelBufferRef source, VIPixelBufferRef destination) {
  const double a = gammaOf(source), b = gammaOf(destination);
  const auto matrixOf = [](VIPixelBufferRef buffer) {
    return VIBufferGetAttachment(buffer, kVIImageBufferYCbCrMatrixKey, nullptr);
  };
  const MRTypeRef one = matrixOf(source), other = matrixOf(destination);
  return (a == 0 || b == 0 || std::abs(a - b) < 0.01) && (!one || !other || MREqual(one, other));
}

}  // namespace

// Answers notApplicable before any pixel is written, so the destination's pixels are still
// untouched when the caller turns to another way.
OSErr icmCopyUsing1xSpecialCaseIfPossible(VIPixelBufferRef source, VIPixelBufferRef destination) {
  const OSType format = VIPixelBufferGetPixelFormatType(source);
  const std::int32_t width = VIPixelBufferGetWidth(source), height = VIPixelBufferGetHeight(source);
  const bool areAlike = format == VIPixelBufferGetPixelFormatType(destination) &&
                        width == VIPixelBufferGetWidth(destination) &&
                        height == VIPixelBufferGetHeight(destination) && !VIPixelBufferIsPlanar(source);
  if (!areAlike) return notApplicable;
  Blocks blocks;
  if (const OSErr error = readBlocks(format, &blocks)) return error;
  if (!haveSameColors(source, destination)) return notApplicable;
  const Propagation propagation(source, destination);
  const LockedPair locked(source, destination);
  if (locked.error() != noErr) return locked.error();
  // The width is rounded up to whole blocks and the bits to whole bytes. With blocks of 6 pixels
  // and 128 bits, 100 pixels take 17 blocks, 2176 bits, 272 bytes.
  const auto length =
      static_cast<std::size_t>(((width + blocks.width - 1) / blocks.width * blocks.bits + 7) / 8);
  const std::size_t fromStep = VIPixelBufferGetBytesPerRow(source),
                    toStep = VIPixelBufferGetBytesPerRow(destination);
  // With a shorter step, `memcpy` would run into the next row and, at the last one, past the end.
  if (fromStep < length || toStep < length) return notApplicable;
  const auto* from = static_cast<const char*>(VIPixelBufferGetBaseAddress(source));
  auto* to = static_cast<char*>(VIPixelBufferGetBaseAddress(destination));
  // Copies only the bytes that hold pixels, so the two buffers may pad their rows differently and
  // the destination's padding stays as it was.
  for (std::int32_t v = 0; v < height; ++v, from += fromStep, to += toStep) std::memcpy(to, from, length);
  // Reached only after all rows are copied; every earlier return skips it.
  propagation.carryOut(true);
  return noErr;
}
