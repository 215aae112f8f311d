/*
 * Helps to convert the pixels of one buffer into another. viewOf and areaOf describe where pixels
 * lie, but neither locks the buffer; LockedPair does that for source and destination together.
 * gammaOf, has709Matrix and changesMatrix read from the attachments what the colours mean, and
 * Propagation decides which attachments the destination takes over. The last functions work on
 * finished pixels: they correct gamma in place and blacken what lies outside the clean area.
 */
#include "imagesession/transfer/conversion.h"

#include <array>
#include <cstring>
#include <utility>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/grevel/worlds.h"
#include "host/vistrel/rows/loops.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/numbers.h"

void PixelConversion::toss() {
  // Each field is emptied before what it held is disposed of, so a second toss finds nothing left
  // to end.
  if (sequence) CDSequenceEnd(std::exchange(sequence, nullptr));
  if (world) DisposeGWorld(std::exchange(world, nullptr));
  toColors.reset();
  staging = {};
  gamma = {};
  converter = nullptr;
  source.format = 0;
}

// The view starts at pixel x, y. The format must be one that findPixelFormat knows, as the result
// is used without a check. Of a planar buffer only plane 0 is described, and for 'a2vy' also the
// alpha in plane 1, which has one byte for each pixel: x = 6, y = 2 starts 2 rows and 6 bytes into
// it.
PixelView viewOf(VIPixelBufferRef buffer, std::int32_t x, std::int32_t y, std::int32_t width,
                 std::int32_t height) {
  const OSType format = VIPixelBufferGetPixelFormatType(buffer);
  const bool isPlanar = VIPixelBufferIsPlanar(buffer);
  const auto start = [&](void* base, std::size_t rowBytes, std::size_t left) {
    return static_cast<std::uint8_t*>(base) + static_cast<std::size_t>(y) * rowBytes + left;
  };
  const auto column = static_cast<std::size_t>(x);
  PixelView view{format, nullptr, 0, static_cast<std::size_t>(width), static_cast<std::size_t>(height)};
  view.rowBytes =
      isPlanar ? VIPixelBufferGetBytesPerRowOfPlane(buffer, 0) : VIPixelBufferGetBytesPerRow(buffer);
  view.pixels =
      start(isPlanar ? VIPixelBufferGetBaseAddressOfPlane(buffer, 0) : VIPixelBufferGetBaseAddress(buffer),
            view.rowBytes, findPixelFormat(format)->bytesOf(column));
  if (format == 'a2vy') {
    view.alphaRowBytes = VIPixelBufferGetBytesPerRowOfPlane(buffer, 1);
    view.alpha = start(VIPixelBufferGetBaseAddressOfPlane(buffer, 1), view.alphaRowBytes, column);
  }
  return view;
}

Propagation::Propagation(VIPixelBufferRef source, VIPixelBufferRef destination)
    : source_(source), destination_(destination) {
  const bool areVideo = isVideoFormat(VIPixelBufferGetPixelFormatType(source)) &&
                        isVideoFormat(VIPixelBufferGetPixelFormatType(destination));
  // A colour attachment passes only between two video formats, and only if the source has it and
  // the destination does not. The answers are taken here once; carryOut does not look for these
  // three again.
  const auto passes = [&](MRStringRef key) {
    return areVideo && VIBufferGetAttachment(source, key, nullptr) &&
           !VIBufferGetAttachment(destination, key, nullptr);
  };
  passesMatrix_ = passes(kVIImageBufferYCbCrMatrixKey);
  passesTransferFunction_ = passes(kVIImageBufferTransferFunctionKey);
  passesPrimaries_ = passes(kVIImageBufferColorPrimariesKey);
}

void Propagation::carryOut(bool withGamma) const {
  // Lists the keys that are not to be copied. If all conditions hold there are 3 + 2 + 1 + 1 + 1 +
  // 2 = 10, which just fills the array; another key needs a larger one.
  std::array<MRStringRef, 10> kept;
  std::size_t count = 0;
  const auto keep = [&](bool isKept, std::initializer_list<MRStringRef> keys) {
    for (const MRStringRef key : keys) {
      if (isKept) kept[count++] = key;
    }
  };
  keep(true, {kVIImageBufferCleanApertureKey, kVIImageBufferPreferredCleanApertureKey,
              kVIImageBufferPixelAspectRatioKey});
  // Count and detail stay together: a destination with a field count of its own takes neither from
  // the source.
  keep(VIBufferGetAttachment(destination_, kVIImageBufferFieldCountKey, nullptr),
       {kVIImageBufferFieldCountKey, kVIImageBufferFieldDetailKey});
  keep(!passesMatrix_, {kVIImageBufferYCbCrMatrixKey});
  keep(!passesTransferFunction_, {kVIImageBufferTransferFunctionKey});
  keep(!passesPrimaries_, {kVIImageBufferColorPrimariesKey});
  keep(!withGamma, {kVIImageBufferGammaLevelKey, kVIImageBufferPVColorSpaceKey});
  dropError("the pixels are right without them",
            icmPropagateBufferAttachmentsExcept(source_, destination_, {kept.data(), count}));
}

LockedPair::LockedPair(VIPixelBufferRef source, VIPixelBufferRef destination)
    : source_(source), destination_(destination), error_(VIPixelBufferLockBaseAddress(source, 0)) {
  if (error_ != noErr) return;
  error_ = VIPixelBufferLockBaseAddress(destination, 0);
  // Either both buffers are locked or none is. The destructor does nothing after an error, so the
  // first lock must be undone here.
  if (error_ != noErr) VIPixelBufferUnlockBaseAddress(source, 0);
}
LockedPair::~LockedPair() {
  if (error_ != noErr) return;
  VIPixelBufferUnlockBaseAddress(destination_, 0);
  VIPixelBufferUnlockBaseAddress(source_, 0);
}

// Gives 0 when the buffer states no gamma, or one that is not above 0.
double gammaOf(VIPixelBufferRef buffer) {
  const MRNumberRef gamma = asNumber(VIBufferGetAttachment(buffer, kVIImageBufferGammaLevelKey, nullptr));
  return gamma && realNumber(gamma) > 0 ? realNumber(gamma) : 0;
}

bool has709Matrix(VIPixelBufferRef buffer) {
  const MRTypeRef matrix = VIBufferGetAttachment(buffer, kVIImageBufferYCbCrMatrixKey, nullptr);
  return matrix && MREqual(matrix, kVIImageBufferYCbCrMatrix_ITU_R_709_2);
}

// What counts is whether each side is 709 or not, and a source without the attachment counts as
// not. A destination without one never needs a change: Propagation can hand it the matrix of the
// source.
bool changesMatrix(VIPixelBufferRef source, VIPixelBufferRef destination) {
  const auto isVideo = [](VIPixelBufferRef buffer) {
    return isVideoFormat(VIPixelBufferGetPixelFormatType(buffer));
  };
  return isVideo(source) && isVideo(destination) &&
         VIBufferGetAttachment(destination, kVIImageBufferYCbCrMatrixKey, nullptr) &&
         has709Matrix(source) != has709Matrix(destination);
}

PixelArea areaOf(VIPixelBufferRef buffer) {
  PixelArea area{findPixelFormat(VIPixelBufferGetPixelFormatType(buffer)),
                 VIPixelBufferGetWidth(buffer),
                 {},
                 has709Matrix(buffer)};
  // An unknown format gives an area without format or planes, so callers have to test format
  // first.
  if (!area.format) return area;
  const bool isPlanar = VIPixelBufferIsPlanar(buffer);
  for (std::size_t i = 0; i < static_cast<std::size_t>(area.format->planeCount()); ++i) {
    void* const start =
        isPlanar ? VIPixelBufferGetBaseAddressOfPlane(buffer, i) : VIPixelBufferGetBaseAddress(buffer);
    const std::size_t rowBytes =
        isPlanar ? VIPixelBufferGetBytesPerRowOfPlane(buffer, i) : VIPixelBufferGetBytesPerRow(buffer);
    area.planes[i] = {static_cast<std::uint8_t*>(start), static_cast<std::ptrdiff_t>(rowBytes)};
  }
  return area;
}

// Brightness, or each colour, has one byte in the formats that converters write.
void correctGamma(const PixelView& view, const GammaTable& table) {
  if (!table.isActive()) return;
  const PixelFormat& format = *findPixelFormat(view.format);
  // Part 0 is passed over. For colours the parts 1 to 3 are corrected, for other kinds part 1
  // alone, which is brightness.
  const std::size_t last = format.kind == PixelKind::colors ? 3 : 1, step = format.planes[0].bytes,
                    bytes = format.bytesOf(view.width);
  for (std::size_t v = 0; v < view.height; ++v) {
    for (std::size_t part = 1; part <= last; ++part) {
      const PixelPart& each = format.parts[part];
      for (std::size_t sample = 0; sample < format.pixels; ++sample) {
        // Places count in bits from the start of a group of pixels. If a group has 4 bytes and its
        // two samples lie at bits 8 and 24, the first round changes bytes 1, 5, 9 and so on, the
        // second 3, 7, 11.
        std::uint8_t* const row = view.row(v) + each.places[sample] / 8;
        for (std::size_t i = 0; i < bytes; i += step) row[i] = table[row[i]];
      }
    }
  }
}

void correctGamma(const PixelArea& area, const TransferSide& side, GammaTable& table) {
  if (!table.isActive() || !area.format) return;
  // Only the clean area is corrected; pixels around it keep their values.
  for (std::int32_t v = 0; v < side.cleanHeight; ++v) {
    mapRow(area, side.x, side.y + v, side.cleanWidth, table.wide());
  }
}

OSErr icmFillUncleanPixels(VIPixelBufferRef destination, const TransferSide& side) {
  const PixelArea area = areaOf(destination);
  if (!area.format) return notApplicable;
  const std::int32_t right = side.x + side.cleanWidth, bottom = side.y + side.cleanHeight;
  // The bands surround the clean area without overlapping; the corners belong to the top and
  // bottom ones. With 704 x 480 clean pixels at 8, 3 in 720 x 486, they are 3 rows above, 8
  // columns on each side and 3 rows below. A band without width or height is skipped by the loop.
  const struct {
    std::int32_t x, y, width, height;
  } bands[] = {{0, 0, side.width, side.y},
               {0, side.y, side.x, side.cleanHeight},
               {right, side.y, side.width - right, side.cleanHeight},
               {0, bottom, side.width, side.height - bottom}};
  // One row as wide as the buffer serves all bands. Each pixel is 255, 0, 0, 0: opaque black with
  // alpha first.
  std::vector<std::uint8_t> black(4 * static_cast<std::size_t>(side.width));
  for (std::size_t i = 0; i < black.size(); i += 4) black[i] = 255;
  for (const auto& band : bands) {
    for (std::int32_t v = 0; band.width > 0 && v < band.height; ++v) {
      writeRow(area, band.x, band.y + v, band.width, black.data());
    }
  }
  return noErr;
}
