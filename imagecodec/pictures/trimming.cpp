// Drawing only a part of a picture: what lies outside is passed over before it costs anything.
#include <algorithm>

#include "host/grevel/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/picture_opcodes/pixel_drawing.h"
#include "imagecodec/pictures/own_procedures.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/matrices.h"
#include "kinemo/picture_files.h"

// What this thread draws, for the procedures of the port.
struct TrimmedDrawing {
  OwnedRgn clip{NewRgn()};
  GVProcs underlying;
  std::int16_t dithering;
};

namespace {

const TrimmedDrawing& currentDrawing() { return *ICMGetPerThreadStorage()->trimming; }

Rect clipBounds() {
  Rect bounds;
  GetRegionBounds(currentDrawing().clip.get(), &bounds);
  return bounds;
}

bool isSeen(const Rect& rect) { return RectInRgn(&rect, currentDrawing().clip.get()); }

std::int16_t modeFor(std::int16_t mode) {
  const std::int16_t dithering = currentDrawing().dithering;
  const int plain = mode & ~fastDrawing;
  const bool dithers = dithering & ditherEverything;
  if (plain == copyMode && dithers) return static_cast<std::int16_t>(mode | ditherMode);
  if (plain == ditherMode && dithering == ditherNothing) return static_cast<std::int16_t>(mode & ~ditherMode);
  return mode;
}

// --- Shapes

void TrimStdLine(Point to) {
  PenState pen;
  GetPenState(&pen);
  const Point from = pen.location;
  const auto cut = [](int value) { return static_cast<std::int16_t>(std::min(value, 0x7FFF)); };
  const Rect covered{std::min(from.v, to.v), std::min(from.h, to.h), cut(std::max(from.v, to.v) + pen.size.v),
                     cut(std::max(from.h, to.h) + pen.size.h)};
  // The next line begins where this one ends, also when it is not drawn.
  isSeen(covered) ? currentDrawing().underlying.line(to) : MoveTo(to.h, to.v);
}

void TrimStdRect(std::int8_t verb, const Rect* rect) {
  if (isSeen(*rect)) currentDrawing().underlying.rect(verb, rect);
}
void TrimStdOval(std::int8_t verb, const Rect* rect) {
  if (isSeen(*rect)) currentDrawing().underlying.oval(verb, rect);
}
void TrimStdRRect(std::int8_t verb, const Rect* rect, std::int16_t ovalWidth, std::int16_t ovalHeight) {
  if (isSeen(*rect)) currentDrawing().underlying.rRect(verb, rect, ovalWidth, ovalHeight);
}
void TrimStdArc(std::int8_t verb, const Rect* rect, std::int16_t start, std::int16_t angle) {
  if (isSeen(*rect)) currentDrawing().underlying.arc(verb, rect, start, angle);
}

void TrimStdPoly(std::int8_t verb, PolyHandle polygon) {
  Rect covered = (**polygon).bounds;
  if (verb == frameVerb) {
    PenState pen;
    GetPenState(&pen);
    covered.bottom = static_cast<std::int16_t>(std::min(covered.bottom + pen.size.v, 0x7FFF));
    covered.right = static_cast<std::int16_t>(std::min(covered.right + pen.size.h, 0x7FFF));
  }
  if (isSeen(covered)) currentDrawing().underlying.poly(verb, polygon);
}

void TrimStdRgn(std::int8_t verb, RgnHandle region) {
  const OwnedRgn part(NewRgn());
  if (part) SectRgn(region, currentDrawing().clip.get(), part.get());
  const bool isKnown = part && GVError() == noErr;
  if (isKnown && EmptyRgn(part.get())) return;
  // The frame of a part is not a part of the frame.
  currentDrawing().underlying.rgn(verb, isKnown && verb != frameVerb ? part.get() : region);
}

// --- Bits

// One side of a part that is to be drawn: it moves towards its end of the whole until it lies between two
// pixels of the source too. Otherwise the part would be drawn a little larger or smaller than in the whole.
void widenSide(int end, int toLength, int fromLength, int& to, int& from) {
  const int step = end > to ? 1 : -1;
  while (to != end && std::int64_t{to} * fromLength % toLength != 0) to += step;
  from = static_cast<int>(std::int64_t{to} * fromLength / toLength);
}

void widen(std::int16_t fromStart, std::int16_t fromEnd, std::int16_t toStart, std::int16_t toEnd,
           std::int16_t& fromLow, std::int16_t& fromHigh, std::int16_t& toLow, std::int16_t& toHigh) {
  const int toLength = toEnd - toStart, fromLength = fromEnd - fromStart;
  int low = toLow - toStart, high = toHigh - toStart, first, last;
  widenSide(0, toLength, fromLength, low, first);
  widenSide(toLength, toLength, fromLength, high, last);
  toLow = static_cast<std::int16_t>(toStart + low);
  toHigh = static_cast<std::int16_t>(toStart + high);
  fromLow = static_cast<std::int16_t>(fromStart + first);
  fromHigh = static_cast<std::int16_t>(fromStart + last);
}

void TrimStdBits(const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode, RgnHandle mask) {
  const Rect clip = clipBounds();
  Rect part, sourcePart = *from;
  if (EmptyRect(from) || !SectRect(to, &clip, &part)) return;
  widen(from->left, from->right, to->left, to->right, sourcePart.left, sourcePart.right, part.left,
        part.right);
  widen(from->top, from->bottom, to->top, to->bottom, sourcePart.top, sourcePart.bottom, part.top,
        part.bottom);
  currentDrawing().underlying.bits(source, &sourcePart, &part, modeFor(mode), mask);
}

// --- Images

// What of the source shows, in whole pixels.
Rect trimRectFor(const MatrixRecord* matrix) {
  const Rect clip = clipBounds();
  MatrixRecord inverse;
  constexpr Rect everything{-0x7FFF, -0x7FFF, 0x7FFF, 0x7FFF};
  if (!matrix) return clip;
  // What lies behind the eye of a perspective has no place there.
  if (!InverseMatrix(matrix, &inverse)) return everything;
  FixedRect shown{clip.left * 0x10000, clip.top * 0x10000, clip.right * 0x10000, clip.bottom * 0x10000};
  TransformFixedRect(&inverse, &shown, nullptr);
  const auto down = [](Fixed value) { return static_cast<std::int16_t>(value >> 16); };
  const auto up = [](Fixed value) {
    return static_cast<std::int16_t>(std::min<std::int64_t>((std::int64_t{value} + 0xFFFF) >> 16, 0x7FFF));
  };
  return {down(shown.top), down(shown.left), up(shown.bottom), up(shown.right)};
}

// An image that is drawn larger or smaller is cut where its pixels meet those of the port. False for one that is
// mirrored as well.
bool cutBetweenPixels(const Rect& from, Rect* part, MatrixRecord* matrix) {
  const std::int16_t type = GetMatrixType(matrix);
  if (type != scaleMatrixType && type != scaleTranslateMatrixType) return true;
  if (matrix->a <= 0 || matrix->d <= 0) return false;
  Rect whole = from, to;
  TransformRect(matrix, &whole, nullptr);
  const Rect clip = clipBounds();
  if (!SectRect(&whole, &clip, &to)) return false;
  widen(from.left, from.right, whole.left, whole.right, part->left, part->right, to.left, to.right);
  widen(from.top, from.bottom, whole.top, whole.bottom, part->top, part->bottom, to.top, to.bottom);
  RectMatrix(matrix, part, &to);
  return true;
}

// Draws what the codec leaves of the image. False when it cannot trim it.
bool drawTrimmed(const ImageInRecord& image, const Placement& place, std::int16_t flags) {
  if (!isImageDescription(image.description)) return false;
  const CodecInUse codec(bestSpeedCodec, (**image.description).codec, false);
  Handle copy = reinterpret_cast<Handle>(image.description);
  if (!codec || QRMemHandToHand(&copy) != noErr) return false;
  const OwnedHandle owned(copy);
  const auto description = reinterpret_cast<ImageDescriptionHandle>(copy);
  const std::int32_t room = (**description).dataSize;
  const OwnedHandle data(room > 0 ? QRMemNewHandle(room) : nullptr);
  Rect kept = place.from;
  if (!data || ImageCodecTrimImage(codec, description, image.data, image.bufferSize, image.dataProc, *data,
                                   room, nullptr, &kept, nullptr) != noErr) {
    return false;
  }
  const std::int32_t size = isImageDescription(description) ? std::int32_t{(**description).dataSize} : 0;
  PixMap map{};
  Rect from;
  if (size <= 0 || size > room || !SectRect(&place.from, &kept, &from) ||
      SetCompressedPixMapInfo(&map, description, *data, size, nullptr, nullptr) != noErr) {
    return false;
  }
  // What is left begins at (0, 0).
  OffsetRect(&from, static_cast<std::int16_t>(-kept.left), static_cast<std::int16_t>(-kept.top));
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, kept.left * 0x10000, kept.top * 0x10000);
  ConcatMatrix(place.matrix, &matrix);
  currentDrawing().underlying.pixel(&map, &from, &matrix, place.mode, place.mask, nullptr, nullptr, flags);
  return true;
}

void TrimStdPix(const PixMap* source, const Rect* from, const MatrixRecord* matrix, std::int16_t mode,
                RgnHandle mask, const PixMap* matte, const Rect* matteRect, std::int16_t flags) {
  Rect part = trimRectFor(matrix);
  if (!SectRect(&part, from, &part)) return;
  // The port's bits procedure is one of these, and has nothing to add.
  flags = static_cast<std::int16_t>(flags & ~drawsThroughPortsBits);
  MatrixRecord partMatrix = matrix ? *matrix : identityMatrix;
  ImageInRecord image;
  if (!matte && cutBetweenPixels(*from, &part, &partMatrix) && part != *from && image.read(*source) &&
      drawTrimmed(image, {part, &partMatrix, modeFor(mode), 0, mask, nullptr, nullptr}, flags)) {
    return;
  }
  // The clip cuts the rest off. Cut rectangles would move a matte, and round the place of an image that is
  // drawn larger or smaller.
  currentDrawing().underlying.pixel(source, from, matrix, modeFor(mode), mask, matte, matteRect, flags);
}

void trimEverything(GVProcs* procedures) {
  procedures->line = TrimStdLine;
  procedures->rect = TrimStdRect;
  procedures->rRect = TrimStdRRect;
  procedures->oval = TrimStdOval;
  procedures->arc = TrimStdArc;
  procedures->poly = TrimStdPoly;
  procedures->rgn = TrimStdRgn;
  procedures->bits = TrimStdBits;
  procedures->pixel = TrimStdPix;
}

// Makes this the drawing of the thread as long as the object lives.
class CurrentDrawing {
 public:
  CurrentDrawing(CodecThreadState& thread, TrimmedDrawing& drawing)
      : thread_(thread), before_(std::exchange(thread.trimming, &drawing)) {}
  ~CurrentDrawing() { thread_.trimming = before_; }
  CurrentDrawing(const CurrentDrawing&) = delete;
  CurrentDrawing& operator=(const CurrentDrawing&) = delete;

 private:
  CodecThreadState& thread_;
  TrimmedDrawing* before_;
};

OSErr DoDrawTrimmedPicture(PicHandle picture, std::int16_t reference, const Rect* to, RgnHandle mask,
                           std::int16_t dithering, const ICMProgressProcRecord* progress) {
  InitCodecManager();
  dithering = static_cast<std::int16_t>(dithering & 0xFF);
  if (!mask) return kmDoDrawPictureFile(picture, reference, to, dithering, progress, nullptr);
  if (!to || EmptyRect(to)) return paramErr;
  CodecThreadState* thread = ICMGetPerThreadStorage();
  const SavedClip before;
  const OwnedRgn frame(NewRgn());
  TrimmedDrawing drawing{.dithering = dithering};
  if (!thread || !before || !frame || !drawing.clip) return memFullErr;
  RectRgn(frame.get(), to);
  OSErr error = GVError();
  if (error == noErr) SectRgn(frame.get(), mask, frame.get()), error = GVError();
  if (error == noErr) GetClip(drawing.clip.get()), error = GVError();
  if (error == noErr) SectRgn(drawing.clip.get(), frame.get(), drawing.clip.get()), error = GVError();
  if (error != noErr) return error;
  SetClip(drawing.clip.get());
  const CurrentDrawing current(*thread, drawing);
  OwnProcedures procedures;
  drawing.underlying = procedures;
  trimEverything(&procedures);
  return kmDoDrawPictureFile(picture, reference, to, ditherAsRecorded, progress, nullptr);
}

}  // namespace

OSErr DrawTrimmedPicture(PicHandle picture, const Rect* to, RgnHandle mask, std::int16_t dithering,
                         const ICMProgressProcRecord* progress) {
  return picture ? DoDrawTrimmedPicture(picture, 0, to, mask, dithering, progress) : OSErr{paramErr};
}

OSErr DrawTrimmedPictureFile(std::int16_t reference, const Rect* to, RgnHandle mask, std::int16_t dithering,
                             const ICMProgressProcRecord* progress) {
  return DoDrawTrimmedPicture(nullptr, reference, to, mask, dithering, progress);
}
