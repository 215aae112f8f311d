// Transfers that whatever codecs are installed carry out.
#include <cmath>

#include "host/errors.h"
#include "host/fixed.h"
#include "imagesequence/sequence.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/transfer/conversion.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"

namespace {

Rect cleanRectOf(const TransferSide& side) {
  const auto edge = [](std::int32_t at) { return static_cast<std::int16_t>(at); };
  return {edge(side.y), edge(side.x), edge(side.y + side.cleanHeight), edge(side.x + side.cleanWidth)};
}

// The destination's pixels, as a world has them.
struct Pixels {
  Ptr address;
  std::int32_t rowBytes;
  explicit Pixels(VIPixelBufferRef buffer)
      : address(static_cast<Ptr>(VIPixelBufferGetBaseAddress(buffer))),
        rowBytes(static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer))) {}
};

OSErr build(PixelConversion& conversion, const TransferSide& from, const TransferSide& to,
            const Pixels& pixels) {
  conversion.toss();
  const Rect source = cleanRectOf(from), destination = cleanRectOf(to);
  const Rect bounds{0, 0, static_cast<std::int16_t>(to.height), static_cast<std::int16_t>(to.width)};
  MatrixRecord matrix;
  RectMatrix(&matrix, &source, &destination);
  OSErr error = KMNewGWorldFromPtr(&conversion.world, to.format, &bounds, nullptr, nullptr, 0, pixels.address,
                                   pixels.rowBytes);
  if (error != noErr) return error;
  constexpr std::uint32_t exact = 0x3FF;
  error = DecompressSequenceBegin(
      &conversion.sequence, reinterpret_cast<ImageDescriptionHandle>(Handle{conversion.sourceDescription}),
      conversion.world, nullptr, &source, &matrix, ditherMode, nullptr, 0, exact, nullptr);
  if (error != noErr) return error;
  conversion.source = from;
  conversion.destination = to;
  return noErr;
}

// Draws into other memory from now on. For the codecs nothing has changed.
OSErr retarget(PixelConversion& conversion, const Pixels& pixels) {
  const PixMapHandle map = GetPortPixMap(conversion.world);
  const std::int32_t rowBytes = KMGetPixMapHandleRowBytes(map);
  (*map)->baseAddr = pixels.address;
  if (rowBytes != pixels.rowBytes) return KMSetPixMapHandleRowBytes(map, pixels.rowBytes);
  PortChanged(conversion.world);
  conversion.sequence->lastDestination.address = pixels.address;
  return noErr;
}

}  // namespace

OSErr copyWithSequence(VIPixelBufferRef source, VIPixelBufferRef destination, PixelConversion& conversion,
                       const TransferSide& from, const TransferSide& to, std::uint32_t flags) {
  if (to.width > INT16_MAX || to.height > INT16_MAX) return paramErr;
  const Propagation propagation(source, destination);
  const LockedPair locked(source, destination);
  if (locked.error() != noErr) return locked.error();
  const double wantedGamma = gammaOf(destination);
  const bool assumesGamma = flags & assumeUsualGamma && wantedGamma != 0 && gammaOf(source) == 0;

  if (!conversion.sourceDescription) {
    conversion.sourceDescription.reset(QRMemNewHandleClear(sizeof(ImageDescription)));
  }
  if (!conversion.sourceDescription) return memFullErr;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{conversion.sourceDescription});
  bool isNew = true;
  OSErr error = icmUpdateImageDescriptionForVIPixelBufferInternal(source, description, &isNew, assumesGamma);
  if (error != noErr) return error;

  const Pixels pixels(destination);
  const std::size_t rowBytes = VIPixelBufferGetBytesPerRow(source);
  const bool fits = !isNew && conversion.sequence && conversion.world && conversion.source == from &&
                    conversion.destination == to && conversion.sourceRowBytes == rowBytes;
  error = fits ? retarget(conversion, pixels) : build(conversion, from, to, pixels);
  conversion.sourceRowBytes = rowBytes;
  const PixMapHandle map = conversion.world ? GetPortPixMap(conversion.world) : nullptr;
  if (error == noErr && wantedGamma != 0) {
    error = KMSetPixMapHandleRequestedGammaLevel(map, static_cast<Fixed>(std::lround(wantedGamma * 65536)));
  }
  if (error == noErr) {
    error = DecompressSequenceFrameS(
        conversion.sequence, VIPixelBufferGetBaseAddress(source),
        static_cast<std::int32_t>(rowBytes * static_cast<std::size_t>(from.height)), 0, nullptr, nullptr);
  }
  if (error != noErr) return error;

  icmFillUncleanPixels(destination, to);
  const double drawnGamma = KMGetPixMapHandleGammaLevel(map) / 65536.0;
  if (wantedGamma != 0 && std::abs(drawnGamma - wantedGamma) > 0.01) {
    conversion.gamma.update(drawnGamma, wantedGamma, to.format);
    correctGamma(viewOf(destination, to), conversion.gamma);
  }
  propagation.carryOut(wantedGamma == 0);
  return noErr;
}
