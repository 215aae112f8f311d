// What Grevel's standard pixel procedure does.
#include <optional>

#include "host/grevel/errors.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/pictures.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/pixel_formats.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/picture_opcodes/format.h"
#include "imagecodec/picture_opcodes/pixel_drawing.h"
#include "imagecodec/pixel_transfer.h"
#include "imagecodec/single_images.h"
#include "kinemo/errors.h"
#include "kinemo/matrices.h"

namespace {

// The mode carries only the fastDrawing bit through a pixel procedure, so just these two
// accuracies arrive. DoDecompressImage sets the bit for 0x200 and less, and PrivateStdPix turns it
// back: 0x100 arrives as 0x200, 0x400 as 0x300.
constexpr std::uint32_t normalAccuracy = 0x300, lowAccuracy = 0x200;

// True when a rectangle is at most moved and scaled, so that a source and a destination rectangle
// say it all. A scale of -1 passes the test of the type although it mirrors, hence the look at a
// and d.
bool keepsRectangles(const MatrixRecord* matrix) {
  return !matrix || (GetMatrixType(matrix) <= scaleTranslateMatrixType && matrix->a > 0 && matrix->d > 0);
}

// Needs a matrix that keepsRectangles accepts. After a rotation the result would be no more than a
// box around the drawing.
Rect destinationOf(const Placement& place) {
  Rect to = place.from;
  TransformRect(place.matrix, &to, nullptr);
  return to;
}

CGrafPtr currentPort() {
  CGrafPtr port;
  GetPort(&port);
  return port;
}

// The current port's own bits procedure, if the drawing is to pass through that.
BitsProcedure ownBitsProcedure(std::int16_t flags) {
  // NULL also stands for a port whose procedure is merely StdBits, unless drawsThroughStandardBits
  // asks for that one too.
  const GVProcs* procedures = GetPortProcs(currentPort());
  if (!(flags & drawsThroughPortsBits) || !procedures) return nullptr;
  const bool isWanted = procedures->bits != StdBits || flags & drawsThroughStandardBits;
  return isWanted ? procedures->bits : nullptr;
}

// Draws pixels as if they were compressed. An image begins at (0, 0), pixels where their bounds say.
OSErr decompressPixels(const PixMap* source, const Placement& place, PixMapHandle matte,
                       const Rect* matteRect, BitsProcedure bits) {
  const WholeRecord map(*source, WholeRecord::ofPort);
  if (!map) return memFullErr;
  const Rect bounds = map->bounds;
  Rect from;
  if (!SectRect(&place.from, &bounds, &from)) return noErr;
  // Moves the source rectangle into the image's own coordinates, which the translation undoes
  // before the caller's matrix applies. With bounds that begin at left 10, a source from 15 to 30
  // becomes 5 to 20, and the matrix adds 10.0 in 16.16 fixed point.
  OffsetRect(&from, static_cast<std::int16_t>(-bounds.left), static_cast<std::int16_t>(-bounds.top));
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, bounds.left * 0x10000, bounds.top * 0x10000);
  if (place.matrix) ConcatMatrix(place.matrix, &matrix);

  ImageDescriptionHandle description = nullptr;
  if (const OSErr error = MakeImageDescriptionForPixMap(map.handle(), &description)) return error;
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  const PixMapForCodec pixels(*map);
  return PrivateDecompressImage({description, pixels.record.baseAddr}, {.source = &from,
                                                                        .matrix = &matrix,
                                                                        .mode = place.mode,
                                                                        .mask = place.mask,
                                                                        .matte = matte,
                                                                        .matteRect = matteRect,
                                                                        .accuracy = place.accuracy,
                                                                        .codec = bestSpeedCodec,
                                                                        .bits = bits});
}

// --- Into a picture

OSErr recordBits(const BitMap* source, const Placement& place) {
  // StdBits takes neither a matte nor a matrix, only two rectangles, so whatever needs more is
  // written by PutRDinPict.
  if (place.matte || !keepsRectangles(place.matrix)) return PutRDinPict(source, place, StdBits);
  const Rect to = destinationOf(place);
  StdBits(source, &place.from, &to, place.mode, place.mask);
  return GVError();
}

OSErr recordPixels(const PixMap* source, const Placement& place) {
  if (!(source->rowBytes & pixelMapMark)) return recordBits(source, place);
  if (isGrevels(formatOf(*source))) {
    PixMap map = *source;
    // The extension counts only when rowBytes has this special value. Otherwise it is cleared, in
    // a copy because the source belongs to the caller.
    if (static_cast<std::uint16_t>(map.rowBytes) != rowBytesInExtension) map.extension = nullptr;
    return recordBits(&map, place);
  }
  // Other formats are converted to 32 bits first, and only the part in use. The world takes that
  // part's bounds, so its pixels keep the source's coordinates and place.from still fits them.
  Rect shown;
  if (!SectRect(&source->bounds, &place.from, &shown)) return noErr;
  GWorldPtr made = nullptr;
  if (const OSErr error = NewGWorld(&made, 32, &shown, nullptr, nullptr, 0)) return error;
  const OwnedWorld world(made);
  {
    // Gives back the port at the end of the block. With the offscreen world still current, the
    // recording below would miss the picture.
    const SavedWorld before;
    SetGWorld(made, nullptr);
    EraseRect(&shown);
    // A plain copy: matrix, mask, matte and mode wait for the recording at the end, or they would
    // apply twice.
    const Placement copy{.from = shown, .mode = copyMode, .accuracy = normalAccuracy};
    if (const OSErr error = decompressPixels(source, copy, nullptr, nullptr, nullptr)) return error;
  }
  return recordBits(*GetPortPixMap(made), place);
}

// --- Onto pixels, or through a bits procedure

// The matte as pixels. NULL when there is none.
class DrawnMatte {
 public:
  // Leaves map NULL when there is no matte or its rectangle is empty, and callers then draw
  // without one. Bitmaps become black and white, so that the port's colours cannot change what the
  // matte lets through.
  OSErr make(const PixMap* matte, const Rect* matteRect) {
    if (!matte) return noErr;
    rect = matteRect ? *matteRect : matte->bounds;
    if (EmptyRect(&rect)) return noErr;
    if (ImageInRecord image; image.read(*matte)) return decompress(image);
    record_.emplace(*matte, WholeRecord::blackAndWhite);
    if (!*record_) return memFullErr;
    map = record_->handle();
    return noErr;
  }

  PixMapHandle map = nullptr;
  Rect rect{};

 private:
  // The world is kept in this object because map refers to its pixels until the drawing is done.
  OSErr decompress(const CompressedImage& image) {
    if (!isImageDescription(image.description)) return paramErr;
    GWorldPtr made = nullptr;
    if (const OSErr error = NewImageGWorld(&made, image.description, 0)) return error;
    world_.reset(made);
    const SavedWorld before;
    SetGWorld(made, nullptr);
    const Rect bounds = (**GetPortPixMap(made)).bounds;
    EraseRect(&bounds);
    map = GetPortPixMap(made);
    return PrivateDecompressImage(image, {.accuracy = normalAccuracy, .codec = bestSpeedCodec});
  }

  std::optional<WholeRecord> record_;
  OwnedWorld world_;
};

// Bits procedures do the work where two rectangles suffice. Formats unknown to Grevel, and
// matrices that turn or mirror, go through the decompressor.
OSErr drawPixels(const PixMap* source, const Placement& place, const DrawnMatte& matte, BitsProcedure bits) {
  const bool isKnown = !(source->rowBytes & pixelMapMark) || isGrevels(formatOf(*source));
  if (!isKnown || !keepsRectangles(place.matrix)) {
    return decompressPixels(source, place, matte.map, matte.map ? &matte.rect : nullptr, bits);
  }
  const Rect to = destinationOf(place);
  if (matte.map) {
    CheapCopyDeepMask(source, *matte.map, *GetPortPixMap(currentPort()), &place.from, &matte.rect, &to,
                      place.mode, place.mask, bits);
  } else {
    (bits ? bits : StdBits)(source, &place.from, &to, place.mode, place.mask);
  }
  return GVError();
}

// The order of the tests matters. The port's own bits procedure goes before recording, so it gets
// the drawing even while a picture is open. Recording goes before the pen level, so a hidden pen
// keeps pixels off the port but not out of the picture. The matte is unpacked only when something
// is to be drawn.
OSErr draw(const PixMap* source, const Placement& place, std::int16_t flags) {
  ImageInRecord image;
  const bool isCompressed = image.read(*source);
  if (isCompressed && !isImageDescription(image.description)) return paramErr;

  const BitsProcedure bits = ownBitsProcedure(flags);
  if (!bits && CheckPictureRecording()) {
    return isCompressed ? PutCDinPict(image, place, !(flags & recordsNoLegend)) : recordPixels(source, place);
  }
  if (!bits && GetPortPenLevel(currentPort()) < 0) return noErr;
  DrawnMatte matte;
  if (const OSErr error = matte.make(place.matte, place.matteRect)) return error;
  if (!isCompressed) return drawPixels(source, place, matte, bits);
  return PrivateDecompressImage(image, {.source = &place.from,
                                        .matrix = place.matrix,
                                        .mode = place.mode,
                                        .mask = place.mask,
                                        .matte = matte.map,
                                        .matteRect = matte.map ? &matte.rect : nullptr,
                                        .accuracy = place.accuracy,
                                        .codec = bestSpeedCodec,
                                        .progress = image.progress.procedure ? &image.progress : nullptr,
                                        .bits = bits});
}

// Called as the progress procedure, this stops the decompressor once a drawing error is set.
ComponentResult abortProc(Word, Word, Word) { return GVError() == noErr ? noErr : codecAborted; }

}  // namespace

// The result goes to two places. The thread's drawingResult takes it after each call, even noErr,
// while the drawing error is set only if there is none yet, so that the first cause is kept.
void PrivateStdPix(const PixMap* source, const Rect* from, const MatrixRecord* matrix, std::int16_t mode,
                   RgnHandle mask, const PixMap* matte, const Rect* matteRect, std::int16_t flags) {
  InitCodecManager();
  const auto plainMode = static_cast<std::int16_t>(mode & ~fastDrawing);
  const std::uint32_t accuracy = mode & fastDrawing ? lowAccuracy : normalAccuracy;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    if (!source || !from) return paramErr;
    const SavedWorld before;
    return draw(source, {*from, matrix, plainMode, accuracy, mask, matte, matteRect}, flags);
  });
  if (CodecThreadState* thread = ICMGetPerThreadStorage()) thread->drawingResult = error;
  if (error != noErr && GVError() == noErr) LMSetGVErr(error);
}

// Clears the drawing error, so that GVError() afterwards tells of this call alone. Without a
// registered procedure nothing is drawn, and no error is set.
void StdPix(const PixMap* source, const Rect* from, const MatrixRecord* matrix, std::int16_t mode,
            RgnHandle mask, const PixMap* matte, const Rect* matteRect, std::int16_t flags) {
  const PixelProcedure standard = InitCodecManager()->standardPixels;
  LMSetGVErr(noErr);
  if (standard) standard(source, from, matrix, mode, mask, matte, matteRect, flags);
}

PixelProcedure pixelProcedureOfPort() {
  const GVProcs* own = GetPortProcs(currentPort());
  return own && own->pixel ? own->pixel : StdPix;
}

// Packs the image into a pixel map record, the form that pixel procedures accept; the standard one
// unpacks it again with ImageInRecord. An error in packing replaces the drawing error, and nothing
// is drawn.
void DoDecompressImage(const CompressedImage& image, const Placement& place) {
  PixMap map{};
  const ICMProgressProcRecord progress{abortProc, 0};
  const OSErr error = SetCompressedPixMapInfo(&map, image.description, image.data, image.bufferSize,
                                              image.dataProc, &progress);
  if (error != noErr) return LMSetGVErr(error);
  const std::int16_t mode = place.accuracy <= lowAccuracy ? place.mode | fastDrawing : place.mode;
  pixelProcedureOfPort()(&map, &place.from, place.matrix, mode, place.mask, place.matte, place.matteRect,
                         drawsThroughPortsBits);
}

void CodecOpcode(const Rect* frame, const Rect* to, std::uint16_t opcode) {
  switch (opcode) {
    case matteOpcode:
      return MatteOpcode(frame, to);
    case compressedImageOpcode:
    case olderCompressedImageOpcode:
      return CompressedOpcode(frame, to);
  }
}
