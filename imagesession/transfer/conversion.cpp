#include "imagesession/transfer/conversion.h"

#include <array>
#include <cstring>
#include <utility>

#include "host/errors.h"
#include "host/grevel/worlds.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/numbers.h"
#include "imagesession/pixels/loops.h"

void PixelConversion::toss() {
  if (sequence) CDSequenceEnd(std::exchange(sequence, nullptr));
  if (world) DisposeGWorld(std::exchange(world, nullptr));
  toColors.reset();
  staging = {};
  gamma = {};
  converter = nullptr;
  source.format = 0;
}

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
            view.rowBytes, bytesOfPixels(format, column));
  if (format == 'a2vy') {
    view.alphaRowBytes = VIPixelBufferGetBytesPerRowOfPlane(buffer, 1);
    view.alpha = start(VIPixelBufferGetBaseAddressOfPlane(buffer, 1), view.alphaRowBytes, column);
  }
  return view;
}

Propagation::Propagation(VIPixelBufferRef source, VIPixelBufferRef destination)
    : source_(source), destination_(destination) {
  const bool areVideo = isYCbCrFormat(VIPixelBufferGetPixelFormatType(source)) &&
                        isYCbCrFormat(VIPixelBufferGetPixelFormatType(destination));
  const auto passes = [&](MRStringRef key) {
    return areVideo && VIBufferGetAttachment(source, key, nullptr) &&
           !VIBufferGetAttachment(destination, key, nullptr);
  };
  passesMatrix_ = passes(kVIImageBufferYCbCrMatrixKey);
  passesTransferFunction_ = passes(kVIImageBufferTransferFunctionKey);
  passesPrimaries_ = passes(kVIImageBufferColorPrimariesKey);
}

void Propagation::carryOut(bool withGamma) const {
  std::array<MRStringRef, 10> kept;
  std::size_t count = 0;
  const auto keep = [&](bool isKept, std::initializer_list<MRStringRef> keys) {
    for (const MRStringRef key : keys) {
      if (isKept) kept[count++] = key;
    }
  };
  keep(true, {kVIImageBufferCleanApertureKey, kVIImageBufferPreferredCleanApertureKey,
              kVIImageBufferPixelAspectRatioKey});
  keep(VIBufferGetAttachment(destination_, kVIImageBufferFieldCountKey, nullptr),
       {kVIImageBufferFieldCountKey, kVIImageBufferFieldDetailKey});
  keep(!passesMatrix_, {kVIImageBufferYCbCrMatrixKey});
  keep(!passesTransferFunction_, {kVIImageBufferTransferFunctionKey});
  keep(!passesPrimaries_, {kVIImageBufferColorPrimariesKey});
  keep(!withGamma, {kVIImageBufferGammaLevelKey, kVIImageBufferPVColorSpaceKey});
  icmPropagateBufferAttachmentsExcept(source_, destination_, {kept.data(), count});
}

LockedPair::LockedPair(VIPixelBufferRef source, VIPixelBufferRef destination)
    : source_(source), destination_(destination), error_(VIPixelBufferLockBaseAddress(source, 0)) {
  if (error_ != noErr) return;
  error_ = VIPixelBufferLockBaseAddress(destination, 0);
  if (error_ != noErr) VIPixelBufferUnlockBaseAddress(source, 0);
}
LockedPair::~LockedPair() {
  if (error_ != noErr) return;
  VIPixelBufferUnlockBaseAddress(destination_, 0);
  VIPixelBufferUnlockBaseAddress(source_, 0);
}

double gammaOf(VIPixelBufferRef buffer) {
  const MRNumberRef gamma = asNumber(VIBufferGetAttachment(buffer, kVIImageBufferGammaLevelKey, nullptr));
  return gamma && realNumber(gamma) > 0 ? realNumber(gamma) : 0;
}

bool has709Matrix(VIPixelBufferRef buffer) {
  const MRTypeRef matrix = VIBufferGetAttachment(buffer, kVIImageBufferYCbCrMatrixKey, nullptr);
  return matrix && MREqual(matrix, kVIImageBufferYCbCrMatrix_ITU_R_709_2);
}

bool changesMatrix(VIPixelBufferRef source, VIPixelBufferRef destination) {
  const auto isVideo = [](VIPixelBufferRef buffer) {
    return isYCbCrFormat(VIPixelBufferGetPixelFormatType(buffer));
  };
  return isVideo(source) && isVideo(destination) &&
         VIBufferGetAttachment(destination, kVIImageBufferYCbCrMatrixKey, nullptr) &&
         has709Matrix(source) != has709Matrix(destination);
}

void correctGamma(const PixelView& view, const GammaTable& table) {
  if (!table.isActive()) return;
  const OSType format = view.format;
  const bool isPairs = isPairFormat(format) || format == 'a2vy';
  const bool isSingle = format == 'r408' || format == 'v408';
  if (format != 32 && !isPairs && !isSingle) return;
  for (std::size_t v = 0; v < view.height; ++v) {
    std::uint8_t* const row = view.row(v);
    const std::size_t bytes = bytesOfPixels(format, view.width);
    const std::size_t first = format == 'yuvs' ? 0 : 1, step = isPairs ? 2 : 4;
    for (std::size_t i = first; i < bytes; i += step) {
      row[i] = table[row[i]];
      if (format != 32) continue;
      row[i + 1] = table[row[i + 1]];
      row[i + 2] = table[row[i + 2]];
    }
  }
}

namespace {

// `bytes` is what a unit of one or two pixels holds when it is black.
void blacken(const PixelView& view, const std::uint8_t (&bytes)[4]) {
  for (std::size_t v = 0; v < view.height; ++v) {
    std::uint8_t* const row = view.row(v);
    const std::size_t size = bytesOfPixels(view.format, view.width);
    for (std::size_t i = 0; i < size; ++i) row[i] = bytes[i % 4];
    if (view.alpha) std::memset(view.alphaRow(v), 255, view.width);
  }
}

}  // namespace

OSErr icmFillUncleanPixels(VIPixelBufferRef destination, const TransferSide& side) {
  struct Black {
    OSType format;
    std::uint8_t bytes[4];
  };
  static constexpr Black blacks[] = {{32, {255, 0, 0, 0}},          {'BGRA', {0, 0, 0, 255}},
                                     {'2vuy', {128, 16, 128, 16}},  {'yuvs', {16, 128, 16, 128}},
                                     {'v408', {128, 16, 128, 235}}, {'r408', {255, 0, 128, 128}},
                                     {'a2vy', {128, 16, 128, 16}}};
  const Black* black = std::begin(blacks);
  while (black != std::end(blacks) && black->format != side.format) ++black;
  if (black == std::end(blacks)) return notApplicable;
  const std::int32_t right = side.x + side.cleanWidth, bottom = side.y + side.cleanHeight;
  const struct {
    std::int32_t x, y, width, height;
  } bands[] = {{0, 0, side.width, side.y},
               {0, side.y, side.x, side.cleanHeight},
               {right, side.y, side.width - right, side.cleanHeight},
               {0, bottom, side.width, side.height - bottom}};
  for (const auto& band : bands) {
    if (band.width <= 0 || band.height <= 0) continue;
    blacken(viewOf(destination, band.x, band.y, band.width, band.height), black->bytes);
  }
  return noErr;
}
