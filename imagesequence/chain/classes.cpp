#include "imagesequence/chain/classes.h"

#include <algorithm>

#include "host/fixed.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/matrices.h"
#include "kinemo/pixel_formats.h"

namespace {

struct KnownScale {
  Fixed x, y;
  std::uint32_t kind;
};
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
  if (x > 0 && y > 0) {
    if (x >= fixedOne && y >= fixedOne) return 0x300810;
    return x <= fixedOne && y <= fixedOne ? 0x300C00 : 0x300800;
  }
  if (y > 0) return x == -fixedOne && y == fixedOne ? 0x301000 : 0x302000;
  if (x > 0) return x == fixedOne && y == -fixedOne ? 0x304000 : 0x308000;
  return x == -fixedOne && y == -fixedOne ? 0x310000 : 0x320000;
}

struct KnownFormat {
  OSType format;
  DepthClass depth;
};
using D = DepthClass;
constexpr KnownFormat knownFormats[] = {
    {1, {1, D::grey, 1}},
    {2, {2, D::color, 2}},
    {4, {4, D::color, 4}},
    {8, {8, D::color, 8}},
    {16, {16, D::color, 16}},
    {'L555', {16, D::color, 16}},
    {'5551', {16, D::color, 16}},
    {'B565', {16, D::color, 16}},
    {'L565', {16, D::color, 16}},
    {24, {24, D::color, 24}},
    {'24BG', {24, D::color, 24}},
    {32, {24, D::colorAlpha, 32}},
    {'BGRA', {24, D::colorAlpha, 32}},
    {'ABGR', {24, D::colorAlpha, 32}},
    {'RGBA', {24, D::colorAlpha, 32}},
    {33, {1, D::grey, 1}},
    {34, {2, D::grey, 2}},
    {36, {4, D::grey, 4}},
    {40, {8, D::grey, 8}},
    {'cmyk', {24, D::colorAlpha, 32}},
    {'b64a', {48, D::colorAlpha, 64}},
    {'b48r', {48, D::color, 48}},
    {'b32a', {48, D::greyAlpha, 32}},
    {'b16g', {48, D::grey, 16}},
    {'yuv2', {24, D::color, 16}},
    {'yuvs', {24, D::color, 16}},
    {'yuvu', {24, D::color, 16}},
    {'YVYU', {24, D::color, 16}},
    {'UYVY', {24, D::color, 16}},
    {'Y211', {24, D::color, 16}},
    {'2vuy', {24, D::color, 16}},
    {'yuvx', {24, D::color, 16}},
    {'YVU9', {24, D::color, 9}},
    {'Y411', {24, D::color, 12}},
    {'myuv', {24, D::color, 12}},
    {'y420', {24, D::color, 12}},
    {'syv9', {24, D::color, 18}},
    {'v308', {24, D::color, 24}},
    {'v216', {48, D::color, 48}},
    {'v210', {30, D::color, 16}},
    {'v410', {30, D::color, 32}},
    {'v408', {24, D::colorAlpha, 32}},
    {'r408', {24, D::colorAlpha, 32}},
};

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
  const OwnedRgn drawn(NewRgn()), shown(NewRgn());
  if (!drawn || !shown) return memFullErr;
  *clip = clippedToShape;
  RectRgn(drawn.get(), &rect);
  if (ComplexTransformRgn(&matrix, drawn.get()) != noErr) return noErr;
  SectRgn(drawn.get(), region, shown.get());
  if (GVError() != noErr) return GVError();
  if (EqualRgn(drawn.get(), shown.get())) {
    *clip = nothingIsClipped;
  } else if (IsRegionRectangular(region)) {
    Rect all, part;
    GetRegionBounds(drawn.get(), &all);
    GetRegionBounds(region, &part);
    const bool isUpright = GetMatrixType(&matrix) <= scaleTranslateMatrixType;
    *clip = isUpright && all.left == part.left && all.right == part.right ? rowsAreClipped : clippedToRect;
  }
  return noErr;
}

DepthClass getDepthClassFromPixelFormat(OSType format) {
  const auto* known = std::find_if(std::begin(knownFormats), std::end(knownFormats),
                                   [&](const KnownFormat& f) { return f.format == format; });
  if (known != std::end(knownFormats)) return known->depth;
  const std::int16_t bits = KMGetPixelSize(format);
  return {bits, DepthClass::unknown, bits};
}
