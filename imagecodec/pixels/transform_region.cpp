// Regions that are mapped like pictures.
#include "host/errors.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/matrices.h"

OSErr TransformRgn(const MatrixRecord* matrix, RgnHandle region) {
  InitCodecManager();
  const std::int16_t kind = GetMatrixType(matrix);
  if (kind == identityMatrixType) return noErr;
  // Mirroring and the matrix types from linear on can't be done by moving and stretching the
  // bounds.
  if (kind >= linearMatrixType || matrix->a < 0 || matrix->d < 0) return ComplexTransformRgn(matrix, region);
  Rect from;
  GetRegionBounds(region, &from);
  Rect to = from;
  const bool isRect = TransformRect(matrix, &to, nullptr);
  // For a rectangle the transformed bounds are already the whole result; other shapes are
  // stretched from the old bounds to the new.
  if (IsRegionRectangular(region)) {
    RectRgn(region, &to);
  } else {
    MapRgn(region, &from, &to);
  }
  return isRect ? noErr : paramErr;
}
