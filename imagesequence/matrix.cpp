// Where the frames of a sequence are drawn: source rectangle, matrix and destination rectangle.
#include <algorithm>

#include "imagesequence/chain/building.h"
#include "imagesequence/sequence.h"

namespace {

constexpr std::int32_t widthOf(const Rect& r) { return r.right - r.left; }
constexpr std::int32_t heightOf(const Rect& r) { return r.bottom - r.top; }

Rect transformed(const MatrixRecord& matrix, Rect rect) {
  TransformRect(&matrix, &rect, nullptr);
  return rect;
}

// One element of a matrix that maps a side of the source onto a side of the destination, and the translation
// that belongs to it.
struct Side {
  Fixed scale, offset;
};
// Works in 16.16 fixed point. A source from 0 to 320 onto 10 to 650 gives 640 * 0x10000 / 320 =
// 0x20000, a scale of 2, and an offset of 10. A negative wanted element mirrors: scale -2 and
// offset 650, so 0 lands on 650 and 320 on 10. Values too large for Fixed are clamped, and
// fromLength must not be 0.
Side fit(Fixed wanted, int from, int fromLength, int to, int toEnd) {
  const auto limited = [](std::int64_t value) {
    return static_cast<Fixed>(std::clamp<std::int64_t>(value, -0x7FFFFFFF, 0x7FFFFFFF));
  };
  const std::int64_t ratio = std::int64_t{toEnd - to} * 0x10000 / fromLength;
  const Fixed scale = limited(wanted < 0 ? -ratio : ratio);
  const std::int64_t origin = std::int64_t{wanted < 0 ? toEnd : to} * 0x10000;
  return {scale, limited(origin - std::int64_t{scale} * from)};
}

// The wanted matrix, changed so that the source lands on whole pixels.
MatrixRecord fittedMatrix(ICMSequence sequence) {
  const MatrixRecord& wanted = sequence->wantedMatrix;
  const Rect& source = sequence->sourceRect;
  const std::int16_t type = GetMatrixType(&wanted);
  // The wanted matrix stays as it is when the client asks for that, when the source is empty,
  // since fit divides by its sides, and for types below scaling.
  if (sequence->settings & sequenceKeepsMatrix || EmptyRect(&source) || type < scaleMatrixType) return wanted;
  const bool isUpright = type <= scaleTranslateMatrixType;
  const bool isQuarterTurn = type <= linearTranslateMatrixType && wanted.a == 0 && wanted.d == 0;
  if (!isUpright && !isQuarterTurn) return wanted;

  Rect to = transformed(wanted, source);
  // A side that rounds to nothing still gets one pixel; otherwise its scale would become 0.
  if (widthOf(to) < 1) to.right = static_cast<std::int16_t>(to.left + 1);
  if (heightOf(to) < 1) to.bottom = static_cast<std::int16_t>(to.top + 1);
  MatrixRecord matrix{};
  matrix.w = identityMatrix.w;
  if (isUpright) {
    const Side x = fit(wanted.a, source.left, widthOf(source), to.left, to.right);
    const Side y = fit(wanted.d, source.top, heightOf(source), to.top, to.bottom);
    matrix.a = x.scale, matrix.tx = x.offset;
    matrix.d = y.scale, matrix.ty = y.offset;
  } else {
    // After a quarter turn x depends on the source's y through c, and y on the source's x through
    // b, so the sides of the source change places.
    const Side x = fit(wanted.c, source.top, heightOf(source), to.left, to.right);
    const Side y = fit(wanted.b, source.left, widthOf(source), to.top, to.bottom);
    matrix.c = x.scale, matrix.tx = x.offset;
    matrix.b = y.scale, matrix.ty = y.offset;
  }
  return matrix;
}

// `placing` is the matrix that says where the source lands.
void place(ICMSequence sequence, const MatrixRecord& matrix, const MatrixRecord& placing) {
  sequence->matrix = matrix;
  sequence->matrixType = GetMatrixType(&matrix);
  sequence->destinationRect = transformed(placing, sequence->sourceRect);
  // A mirrored frame counts as otherScale even when its size is unchanged.
  const bool isUpright = sequence->matrixType <= scaleTranslateMatrixType && matrix.a >= 0 && matrix.d >= 0;
  sequence->scaleClass =
      isUpright ? scaleClassOf(sequence->sourceRect, sequence->destinationRect) : otherScale;
  sequence->last.destination = {};
  sequence->screens.clipIsKept = false;
}

}  // namespace

ScaleClass scaleClassOf(const Rect& source, const Rect& destination) {
  const std::int32_t width = widthOf(source), height = heightOf(source);
  const std::int32_t toWidth = widthOf(destination), toHeight = heightOf(destination);
  if (toWidth == width && toHeight == height) return sameSize;
  if (toWidth == 2 * width && toHeight == 2 * height) return doubleSize;
  // This is whole division: 321 by 241 onto 160 by 120 still counts as half. Both sides must
  // agree.
  if (toWidth == width / 2 && toHeight == height / 2) return halfSize;
  return otherScale;
}

OSErr SetDSequenceMatrix(ICMSequence sequence, const MatrixRecord* matrix) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  if (!matrix) matrix = &identityMatrix;
  // Compared with what the client last wanted, not with the fitted matrix, which may differ from
  // it.
  if (*matrix == sequence->wantedMatrix) return noErr;
  sequence->wantedMatrix = *matrix;
  const MatrixRecord fitted = fittedMatrix(sequence);
  // Must come before place, which overwrites the matrix in use so far.
  const bool codecGoesOn = CanReplaceChainSearchMatrix(sequence, fitted);
  place(sequence, fitted, *matrix);
  sequence->changes |= codecGoesOn ? matrixMoved : matrixChanged;
  return noErr;
}

// Gives the fitted matrix, so a client may read back something other than it set.
OSErr GetDSequenceMatrix(ICMSequence sequence, MatrixRecord* matrix) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !matrix) return paramErr;
  *matrix = sequence->matrix;
  return noErr;
}

OSErr SetDSequenceSrcRect(ICMSequence sequence, const Rect* source) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  if (!source || *source == sequence->sourceRect) return noErr;
  const Rect bounds = boundsOf(**sequence->description);
  // A source outside the image leaves an empty rectangle, for which fittedMatrix hands back the
  // wanted matrix. Each fit starts from wantedMatrix, so rounding does not add up over repeated
  // changes.
  SectRect(source, &bounds, &sequence->sourceRect);
  fitMatrixAnew(sequence);
  return noErr;
}

void fitMatrixAnew(ICMSequence sequence) {
  const MatrixRecord fitted = fittedMatrix(sequence);
  // Here the destination rectangle follows the fitted matrix; SetDSequenceMatrix takes it from the
  // client's own.
  place(sequence, fitted, fitted);
  sequence->changes |= sourceRectChanged;
}
