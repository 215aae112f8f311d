// Transfers that whatever codecs are installed carry out.
#include <cmath>
#include <new>

#include "host/cut.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "imagesequence/sequence.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/numbers.h"
#include "imagesession/transfer/conversion.h"
#include "kinemo/image_properties.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"

namespace {

Rect cleanRectOf(const TransferSide& side) {
  const auto edge = [](std::int32_t at) { return static_cast<std::int16_t>(at); };
  // A Rect lists top, left, bottom, right, in 16 bits each.
  return {edge(side.y), edge(side.x), edge(side.y + side.cleanHeight), edge(side.x + side.cleanWidth)};
}

// The destination's pixels, as a world has them.
struct Pixels {
  // Holds a bare address, so it is good only while the buffer is locked; `draw` makes one after
  // taking its lock.
  Ptr address;
  std::int32_t rowBytes;
  explicit Pixels(VIPixelBufferRef buffer)
      : address(static_cast<Ptr>(VIPixelBufferGetBaseAddress(buffer))),
        rowBytes(static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer))) {}
};

// Codecs learn of the matrix of video, read or written, from the description alone.
OSErr describeMatrix(ImageDescriptionHandle description, bool is709) {
  constexpr std::uint16_t unspecified = 2, bt709 = 1, bt601 = 6;
  ColorParameters colors;
  if (ICMImageDescriptionGetProperty(description, 'idsc', 'nclc', sizeof colors, &colors, nullptr) != noErr) {
    // A description without colour parameters is left alone for BT.601. For BT.709 it gets new
    // ones that state nothing but the matrix.
    if (!is709) return noErr;
    colors = {'nclc', unspecified, unspecified, unspecified};
  }
  // Parameters that were already there keep their other fields.
  colors.matrix = is709 ? bt709 : bt601;
  return ICMImageDescriptionSetProperty(description, 'idsc', 'nclc', sizeof colors, &colors);
}

// Starts over with a new world and sequence. It relies on `toss` leaving `sourceDescription` in
// place, since that is copied below.
OSErr build(PixelConversion& conversion, const TransferSide& from, const TransferSide& to,
            const Pixels& pixels, bool is709) {
  conversion.toss();
  const Rect source = cleanRectOf(from), destination = cleanRectOf(to);
  const Rect bounds = rectOf(0, 0, to.height, to.width);
  MatrixRecord matrix;
  // Maps the clean area of the source onto that of the destination, so scaling and offset both
  // come from this matrix.
  RectMatrix(&matrix, &source, &destination);
  // The world lies directly over the destination's memory, so what the sequence draws lands in the
  // buffer without another copy.
  OSErr error = KMNewGWorldFromPtr(&conversion.world, to.format, &bounds, nullptr, nullptr, 0, pixels.address,
                                   pixels.rowBytes);
  if (error != noErr) return error;
  // The one that is kept must stay as the buffer describes itself.
  Handle copy = conversion.sourceDescription;
  if (QRMemHandToHand(&copy) != noErr) return memFullErr;
  const OwnedHandle described(copy);
  const auto description = reinterpret_cast<ImageDescriptionHandle>(copy);
  error = describeMatrix(description, is709);
  constexpr std::uint32_t exact = 0x3FF;
  if (error == noErr) {
    error = DecompressSequenceBegin(&conversion.sequence, description, conversion.world, nullptr, &source,
                                    &matrix, ditherMode, nullptr, 0, exact, nullptr);
  }
  if (error != noErr) return error;
  // Noted only once the sequence has begun; `draw` compares them to decide whether it can be used
  // again.
  conversion.source = from;
  conversion.destination = to;
  conversion.sourceIs709 = is709;
  return noErr;
}

// Draws into other memory from now on. For the codecs nothing has changed.
OSErr retarget(PixelConversion& conversion, const Pixels& pixels) {
  // Puts the kept world over the memory of another buffer, which spares beginning a new sequence
  // for each frame.
  const PixMapHandle map = GetPortPixMap(conversion.world);
  const std::int32_t rowBytes = KMGetPixMapHandleRowBytes(map);
  (*map)->baseAddr = pixels.address;
  if (rowBytes != pixels.rowBytes) return KMSetPixMapHandleRowBytes(map, pixels.rowBytes);
  PortChanged(conversion.world);
  // The sequence has its own note of the destination's address, which would otherwise still name
  // the previous buffer.
  conversion.sequence->last.destination.address = pixels.address;
  return noErr;
}

// Keeps the world and sequence in `conversion` from one call to the next and rebuilds them only
// when something they depend on has changed. Gamma is first requested of the world, and what the
// drawing did not achieve is corrected afterwards with a table.
OSErr draw(VIPixelBufferRef source, VIPixelBufferRef destination, PixelConversion& conversion,
           const TransferSide& from, const TransferSide& to, std::uint32_t flags) {
  // The bounds and clean area of the destination are stored in a Rect, whose edges have 16 bits.
  if (to.width > INT16_MAX || to.height > INT16_MAX) return paramErr;
  const LockedPair locked(source, destination);
  if (locked.error() != noErr) return locked.error();
  const double wantedGamma = gammaOf(destination);
  // Needed only when the destination states a gamma and the source does not.
  const bool assumesGamma = flags & assumeUsualGamma && wantedGamma != 0 && gammaOf(source) == 0;

  if (!conversion.sourceDescription) {
    // Made once, zeroed, and then updated in place, so that the call below can tell through
    // `isNew` whether this buffer is described differently from the last.
    conversion.sourceDescription.reset(QRMemNewHandleClear(sizeof(ImageDescription)));
  }
  if (!conversion.sourceDescription) return memFullErr;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{conversion.sourceDescription});
  bool isNew = true;
  OSErr error = icmUpdateImageDescriptionForVIPixelBufferInternal(source, description, &isNew, assumesGamma);
  if (error != noErr) return error;

  const Pixels pixels(destination);
  const std::size_t rowBytes = VIPixelBufferGetBytesPerRow(source);
  // The matrix belongs to the side that holds video: the source's when it does, otherwise the
  // destination's.
  const bool is709 = has709Matrix(isVideoFormat(from.format) ? source : destination);
  const bool fits = !isNew && conversion.sequence && conversion.world && conversion.source == from &&
                    conversion.destination == to && conversion.sourceRowBytes == rowBytes &&
                    conversion.sourceIs709 == is709 && conversion.requestedGamma == wantedGamma;
  error = fits ? retarget(conversion, pixels) : build(conversion, from, to, pixels, is709);
  // Set after the choice above, which compares against the values of the previous draw.
  conversion.sourceRowBytes = rowBytes;
  conversion.requestedGamma = wantedGamma;
  // The world can be missing after a failed build; `map` is used only when there was no error.
  const PixMapHandle map = conversion.world ? GetPortPixMap(conversion.world) : nullptr;
  if (error == noErr && wantedGamma != 0) {
    // As Fixed, 2.2 becomes 144179.
    error = KMSetPixMapHandleRequestedGammaLevel(map, static_cast<Fixed>(std::lround(wantedGamma * 65536)));
  }
  if (error == noErr) {
    error = DecompressSequenceFrameS(
        conversion.sequence, VIPixelBufferGetBaseAddress(source),
        static_cast<std::int32_t>(rowBytes * static_cast<std::size_t>(from.height)), 0, nullptr, nullptr);
  }
  if (error != noErr) return error;

  // The matrix draws into the clean area alone, so the pixels around it are filled separately.
  dropError("nobody sees what lies outside", icmFillUncleanPixels(destination, to));
  // Read after the frame is drawn, because the level the world ends up with may differ from the
  // one requested. A difference of up to 0.01 is let pass.
  const double drawnGamma = KMGetPixMapHandleGammaLevel(map) / 65536.0;
  if (wantedGamma != 0 && std::abs(drawnGamma - wantedGamma) > 0.01) {
    conversion.gamma.update(drawnGamma, wantedGamma, to.format);
    correctGamma(areaOf(destination), to, conversion.gamma);
  }
  return noErr;
}

// Codecs write video with the matrix that they read, so that another one begins with colours.
OSErr drawColors(VIPixelBufferRef source, VIPixelBufferRef destination, PixelConversion& conversion,
                 const TransferSide& from, const TransferSide& to, std::uint32_t flags) {
  const auto isDeep = [](OSType format) { return findPixelFormat(format)->isDeep(); };
  // The intermediate keeps the source's size and clean area, so the first step changes only the
  // pixel format and any scaling happens in the second.
  TransferSide between = from;
  // The deep format is worth its memory only when both ends are deep.
  between.format = isDeep(from.format) && isDeep(to.format) ? 'b64a' : 32;
  Owned<VIPixelBufferRef> colors;
  OSErr error = VIPixelBufferCreate(nullptr, from.width, from.height, between.format, nullptr, colors.out());
  if (error != noErr) return error;
  // Each step has its own conversion, so both sequences survive until the next frame instead of
  // replacing one another.
  if (!conversion.toColors) conversion.toColors.reset(new (std::nothrow) PixelConversion);
  if (!conversion.toColors) return memFullErr;
  // `colors` is new and states no gamma, so this step requests and corrects none; that is left to
  // the second.
  error = draw(source, colors, *conversion.toColors, from, between, flags);
  if (error != noErr) return error;
  // Has to precede the second `draw`, which reads the gamma from `colors`.
  Propagation(source, colors).carryOut(true);
  // The source still has no gamma to pass on, so the one usual for its format is written on the
  // intermediate. Without it the second step would see an unknown gamma, as the first did.
  if (flags & assumeUsualGamma && gammaOf(source) == 0 && gammaOf(destination) != 0) {
    VIBufferSetAttachment(colors, kVIImageBufferGammaLevelKey, newNumber(usualGammaOf(from.format)),
                          kVIAttachmentModeShouldPropagate);
  }
  return draw(colors, destination, conversion, between, to, flags);
}

}  // namespace

// Goes through an intermediate picture when the matrix changes and draws directly otherwise.
OSErr copyWithSequence(VIPixelBufferRef source, VIPixelBufferRef destination, PixelConversion& conversion,
                       const TransferSide& from, const TransferSide& to, std::uint32_t flags) {
  const Propagation propagation(source, destination);
  // A destination that states a gamma has had its pixels brought to it, so `carryOut` is told
  // below whether there was one.
  const bool keepsGamma = gammaOf(destination) != 0;
  const OSErr error = (changesMatrix(source, destination) ? drawColors : draw)(source, destination,
                                                                               conversion, from, to, flags);
  if (error == noErr) propagation.carryOut(!keepsGamma);
  return error;
}
