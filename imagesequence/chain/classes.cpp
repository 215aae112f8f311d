/*
 * Sorts matrices, clips and pixel formats into a few classes. A matrix is judged by its type
 * first, and by its scales if it is one that scales. A clip is found by turning the rectangle into
 * a region and cutting it with the given one. A format is looked up in one table after the other.
 * The functions share no state that changes.
 */
#include "imagesequence/chain/classes.h"

#include "host/fixed.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/pixel_formats.h"
#include "kinemo/matrices.h"
#include "kinemo/pixel_formats.h"

namespace {

struct KnownScale {
  Fixed x, y;
  std::uint32_t kind;
};
// Only exact matches count: a scale of 2 in both directions is found here, one of 2 by 3 falls
// through to the ranges in classifyScale.
constexpr KnownScale knownScales[] = {
    {2 * fixedOne, 2 * fixedOne, 0x300812}, {4 * fixedOne, 4 * fixedOne, 0x300814},
    {8 * fixedOne, 8 * fixedOne, 0x300818}, {fixedOne, fixedOne / 2, 0x300C20},
    {fixedOne / 2, fixedOne, 0x300C40},     {fixedOne / 2, fixedOne / 2, 0x300C80},
    {fixedOne / 4, fixedOne / 4, 0x300D00}, {fixedOne / 8, fixedOne / 8, 0x300E00},
};

std::uint32_t classifyScale(Fixed x, Fixed y) {
  for (const KnownScale& scale : knownScales) {
    if (x == scale.x && y == scale.y) return scale.kind;
  }
  // What the table lacks goes by range: 3 by 3 gives 0x300810, a third by a third 0x300C00, and 3
  // by a third 0x300800. A scale of zero counts as negative.
  if (x > 0 && y > 0) {
    if (x >= fixedOne && y >= fixedOne) return 0x300810;
    return x <= fixedOne && y <= fixedOne ? 0x300C00 : 0x300800;
  }
  if (y > 0) return x == -fixedOne && y == fixedOne ? 0x301000 : 0x302000;
  if (x > 0) return x == fixedOne && y == -fixedOne ? 0x304000 : 0x308000;
  return x == -fixedOne && y == -fixedOne ? 0x310000 : 0x320000;
}

// Formats of other codecs, of which only this is known.
constexpr struct {
  OSType format;
  DepthClass depth;
} otherFormats[] = {
    {'cmyk', {24, DepthClass::colorAlpha, 32}}, {'YVYU', {24, DepthClass::color, 16}},
    {'UYVY', {24, DepthClass::color, 16}},      {'Y211', {24, DepthClass::color, 16}},
    {'yuvx', {24, DepthClass::color, 16}},      {'YVU9', {24, DepthClass::color, 9}},
    {'Y411', {24, DepthClass::color, 12}},      {'myuv', {24, DepthClass::color, 12}},
    {'syv9', {24, DepthClass::color, 18}},
};

// Colours of 15 and of 16 bits count the same, and an alpha of one bit counts for nothing.
DepthClass classOf(const PixelFormat& format) {
  const auto& [alpha, first, second, third] = format.parts;
  // Other kinds count the bits of their first part three times: 8 become 24. Colours of 5, 5 and 5
  // bits make 15, which becomes 16.
  int depth = format.kind == PixelKind::colors ? first.bits + second.bits + third.bits : 3 * first.bits;
  if (depth == 15) depth = 16;
  const bool hasAlpha = alpha.bits > 1;
  std::int16_t kind = hasAlpha ? DepthClass::colorAlpha : DepthClass::color;
  if (format.kind == PixelKind::greys) kind = hasAlpha ? DepthClass::greyAlpha : DepthClass::grey;
  return {static_cast<std::int16_t>(depth), kind, format.bitsPerPixel()};
}

}  // namespace

std::uint32_t classifyMatrix(const MatrixRecord& matrix) {
  switch (GetMatrixType(&matrix)) {
    case identityMatrixType:
    case translateMatrixType:
      return 0x300C11;
    case scaleMatrixType:
    case scaleTranslateMatrixType:
      return classifyScale(matrix.a, matrix.d);
    case linearMatrixType:
    case linearTranslateMatrixType:
      return 0x300000;
    default:
      return 0x200000;
  }
}

OSErr classifyClipRegion(const Rect& rect, const MatrixRecord& matrix, RgnHandle region, std::int32_t* clip) {
  *clip = clippedToShape;
  const OwnedRgn drawn(NewRgn()), shown(NewRgn());
  if (!drawn || !shown) return memFullErr;
  RectRgn(drawn.get(), &rect);
  // A matrix that cannot turn the rectangle into a region is no error: the clip keeps the worst
  // class, clippedToShape.
  if (ComplexTransformRgn(&matrix, drawn.get()) != noErr) return noErr;
  SectRgn(drawn.get(), region, shown.get());
  if (GVError() != noErr) return GVError();
  if (EqualRgn(drawn.get(), shown.get())) {
    *clip = nothingIsClipped;
  } else if (IsRegionRectangular(region)) {
    Rect all, part;
    GetRegionBounds(drawn.get(), &all);
    GetRegionBounds(region, &part);
    // Where the sides agree, only rows are lost: an image of 320 by 240 and a region of 320 by 100
    // with the same left edge give rowsAreClipped.
    const bool isUpright = GetMatrixType(&matrix) <= scaleTranslateMatrixType;
    *clip = isUpright && all.left == part.left && all.right == part.right ? rowsAreClipped : clippedToRect;
  }
  return noErr;
}

DepthClass getDepthClassFromPixelFormat(OSType format) {
  if (const PixelFormat* const known = findPixelFormat(format)) return classOf(*known);
  if (isIndexed(format)) {
    const auto bits = static_cast<std::int16_t>(bitsOfDepth(format));
    // Format 1 and those above 32 count as greys: 8 is colour, 40 is grey.
    return {bits, format == 1 || format > 32 ? DepthClass::grey : DepthClass::color, bits};
  }
  for (const auto& other : otherFormats) {
    if (other.format == format) return other.depth;
  }
  const std::int16_t bits = KMGetPixelSize(format);
  return {bits, DepthClass::unknown, bits};
}
