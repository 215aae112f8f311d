// The matrices that place pictures: host/matrix.h says what their nine values are. A NULL matrix stands for
// the identity wherever it is only read; otherwise every address must be there. A matrix and its multiples
// map points alike, and where a result does not fit otherwise, a call may answer such a multiple.
#pragma once

#include "host/grevel/regions.h"
#include "host/matrix.h"

// What a matrix does, simplest first. The calls below take the shortest way for each.
enum MatrixKind : std::int16_t {
  identityMatrixType = 0,
  translateMatrixType = 1,
  scaleMatrixType = 2,
  scaleTranslateMatrixType = 3,
  linearMatrixType = 4,
  linearTranslateMatrixType = 5,
  perspectiveMatrixType = 6,
};

extern "C" {

std::int16_t GetMatrixType(const MatrixRecord* matrix);
void SetIdentityMatrix(MatrixRecord* matrix);
void CopyMatrix(const MatrixRecord* source, MatrixRecord* destination);
bool EqualMatrix(const MatrixRecord* a, const MatrixRecord* b);

// --- Appending to what a matrix does. Scales, skews and turns go about a point.

void TranslateMatrix(MatrixRecord* matrix, Fixed dx, Fixed dy);
void ScaleMatrix(MatrixRecord* matrix, Fixed scaleX, Fixed scaleY, Fixed aboutX, Fixed aboutY);
void SkewMatrix(MatrixRecord* matrix, Fixed skewX, Fixed skewY, Fixed aboutX, Fixed aboutY);
void RotateMatrix(MatrixRecord* matrix, Fixed degrees, Fixed aboutX, Fixed aboutY);
// What `matrix` maps into `from` lands in `to` afterwards.
void MapMatrix(MatrixRecord* matrix, const Rect* from, const Rect* to);
// `b` does what it did, then what `a` does.
void ConcatMatrix(const MatrixRecord* a, MatrixRecord* b);

// --- Setting

// Replaces the translation.
void TranslateMatrixTo(MatrixRecord* matrix, Fixed x, Fixed y);
// Maps `source` onto `destination`.
void RectMatrix(MatrixRecord* matrix, const Rect* source, const Rect* destination);
// Moves the top-left corner of what `rect` is mapped to, to a point.
void AlignMatrix(MatrixRecord* matrix, const Rect* rect, Fixed x, Fixed y);
// False for a perspective matrix, whose inverse is written all the same. The entries of a matrix that has no
// inverse are limited.
bool InverseMatrix(const MatrixRecord* matrix, MatrixRecord* inverse);

// --- Mapping in place. 0, or paramErr for a point that does not fit and -1 for one behind the eye of a
// perspective.

std::int16_t TransformFixedPoints(const MatrixRecord* matrix, FixedPoint* points, std::int32_t count);
std::int16_t TransformPoints(const MatrixRecord* matrix, Point* points, std::int32_t count);

// The bounds of the mapped rectangle, whose corners are stored in `corners` unless it is NULL: top left, top
// right, bottom right, bottom left. True when the result is still that rectangle: not for turned or skewed
// ones.
bool TransformFixedRect(const MatrixRecord* matrix, FixedRect* rect, FixedPoint* corners);
bool TransformRect(const MatrixRecord* matrix, Rect* rect, FixedPoint* corners);

// After an error the region is as it was.
std::int16_t ComplexTransformRgn(const MatrixRecord* matrix, RgnHandle region);

}  // extern "C"
