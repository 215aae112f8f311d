// Building, combining and inverting matrices. Mapping with them is in transforms.cpp.
#include "foundation/arithmetic/matrices.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "foundation/arithmetic.h"
#include "host/fixed.h"
#include "kinemo/arithmetic.h"

namespace {

constexpr Fract fractOne = 0x40000000;

// The nine values as rows and columns.
using Rows = std::int32_t[3][3];
Rows& rowsOf(MatrixRecord* matrix) { return *reinterpret_cast<Rows*>(matrix); }
const Rows& rowsOf(const MatrixRecord* matrix) { return *reinterpret_cast<const Rows*>(matrix); }

bool fits(wide value) { return value == low32(value); }
int highestBit(std::uint64_t value) { return 63 - std::countl_zero(value); }  // -1 for 0
std::int32_t added(std::int32_t a, std::int32_t b) { return low32(wide{a} + b); }

template <typename Operation>
void changeAbout(MatrixRecord* matrix, Fixed aboutX, Fixed aboutY, Operation changeRow) {
  if (!matrix) return;
  TranslateMatrix(matrix, low32(-wide{aboutX}), low32(-wide{aboutY}));
  for (auto& row : rowsOf(matrix)) changeRow(row[0], row[1]);
  TranslateMatrix(matrix, aboutX, aboutY);
}

// Scales a perspective matrix so that its values use the bits that they have.
void rescalePerspective(MatrixRecord* matrix) {
  Rows& rows = rowsOf(matrix);
  std::uint64_t all = 0;
  for (const auto& row : rows) {
    for (std::int32_t value : row) all |= magnitude(value);
  }
  int shift = highestBit(all) - 30;
  const std::uint64_t uv = magnitude(matrix->u) + magnitude(matrix->v);
  if (uv != 0) {
    int other = highestBit(uv) - 29;
    const std::uint64_t limit = 0x3FFF0000;
    if (other >= 0 ? uv > limit << other : uv << -other > limit) ++other;
    shift = std::max(shift, other);
  } else if (std::popcount(static_cast<std::uint32_t>(matrix->w)) > 1) {
    const auto w = static_cast<std::uint32_t>(matrix->w);
    const bool fitsDivided = std::all_of(std::begin(rows), std::end(rows), [w](const auto& row) {
      return magnitude(row[0]) / 2 < w && magnitude(row[1]) / 2 < w;
    });
    if (fitsDivided) {
      for (auto& row : rows) {
        row[0] = FracDiv(row[0], matrix->w);
        row[1] = FracDiv(row[1], matrix->w);
      }
      matrix->w = fractOne;
      return;
    }
  }
  for (auto& row : rows) {
    for (std::int32_t& value : row) value = low32(WideShift(value, shift));
  }
}

// A matrix of 64-bit values becomes a record. The precisions are those of a to d, of u and v, of tx and ty,
// and of w.
struct Precisions {
  int linear, perspective, translation, w;
  int of(int row, int column) const {
    if (row < 2) return column < 2 ? linear : perspective;
    return column < 2 ? translation : w;
  }
};

void MxWideNorm(const wide (&values)[3][3], const Precisions& precisions, MatrixRecord* matrix) {
  int shift = -64;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      if (values[i][j] == 0) continue;
      shift = std::max(shift, highestBit(magnitude(values[i][j])) - precisions.of(i, j) - 30);
    }
  }
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      rowsOf(matrix)[i][j] = low32(WideShift(values[i][j], precisions.of(i, j) + shift));
    }
  }
  if (GetMatrixType(matrix) == perspectiveMatrixType) rescalePerspective(matrix);
}

// The short ways of ConcatMatrix. False when a value does not fit; `b` is then as it was.
bool concatLinear(const MatrixRecord* aMatrix, std::int16_t aType, MatrixRecord* bMatrix) {
  const Rows& a = rowsOf(aMatrix);
  const Rows& b = rowsOf(bMatrix);
  const bool bIsPerspective = GetMatrixType(bMatrix) == perspectiveMatrixType;
  MatrixRecord result = *bMatrix;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 2; ++j) {
      wide sum = b[i][j];
      if (aType >= scaleMatrixType) sum = WideShift(WideMultiply(b[i][j], a[j][j]), 16);
      if (!fits(sum)) return false;
      if (aType >= linearMatrixType) {
        const wide product = WideShift(WideMultiply(b[i][1 - j], a[1 - j][j]), 16);
        sum += product;
        if (!fits(product) || !fits(sum)) return false;
      }
      if (aType & 1) {
        wide translation = 0;
        if (bIsPerspective) {
          translation = WideShift(WideMultiply(b[i][2], a[2][j]), 30);
        } else if (i == 2) {
          translation = a[2][j];
        }
        sum += translation;
        if (!fits(translation) || !fits(sum)) return false;
      }
      rowsOf(&result)[i][j] = low32(sum);
    }
  }
  *bMatrix = result;
  return true;
}

// a * b - c * d
wide determinant(std::int32_t a, std::int32_t b, std::int32_t c, std::int32_t d) {
  return WideSubtract(WideMultiply(a, b), WideMultiply(c, d));
}

void invertLinear(const MatrixRecord& m, bool hasTranslation, MatrixRecord* inverse) {
  const Fixed det = low32(wide{FixMul(m.a, m.d)} - FixMul(m.b, m.c));
  // A large determinant has a reciprocal that fits a Fract, which is more exact.
  const bool isSmall = det >= -0x8000 && det <= 0x8000;
  const std::int32_t reciprocal = isSmall ? FixDiv(fixedOne, det) : FracDiv(fixedOne, det);
  const auto times = [&](std::int32_t value) {
    return isSmall ? FixMul(reciprocal, value) : FracMul(reciprocal, value);
  };
  const auto minus = [](std::int32_t value) { return low32(-wide{value}); };
  inverse->a = times(m.d);
  inverse->b = times(minus(m.b));
  inverse->c = times(minus(m.c));
  inverse->d = times(m.a);
  if (!hasTranslation) return;
  inverse->tx = times(low32(wide{FixMul(m.c, m.ty)} - FixMul(m.d, m.tx)));
  inverse->ty = times(low32(wide{FixMul(m.b, m.tx)} - FixMul(m.a, m.ty)));
}

void invertPerspective(const MatrixRecord& m, MatrixRecord* inverse) {
  wide adjugate[3][3] = {
      {determinant(m.d, m.w, m.v, m.ty), determinant(m.u, m.ty, m.b, m.w), determinant(m.b, m.v, m.u, m.d)},
      {determinant(m.v, m.tx, m.c, m.w), determinant(m.a, m.w, m.tx, m.u), determinant(m.u, m.c, m.a, m.v)},
      {determinant(m.c, m.ty, m.tx, m.d), determinant(m.tx, m.b, m.a, m.ty),
       determinant(m.a, m.d, m.c, m.b)}};
  // This is the inverse times the determinant. With a negative one all points would lie behind the eye.
  const auto product = [](std::int32_t a, wide b) { return static_cast<double>(a) * static_cast<double>(b); };
  if (product(m.a, adjugate[0][0]) + product(m.b, adjugate[1][0]) + product(m.u, adjugate[2][0]) < 0) {
    for (auto& row : adjugate) {
      for (wide& value : row) value = WideSubtract(0, value);
    }
  }
  MxWideNorm(adjugate, {30, 16, 16, 2}, inverse);
}

// Moves, scales each column by the ratio of the sizes, and moves again.
void mapRectangles(MatrixRecord* matrix, const Rect& from, const Rect& to) {
  const auto fixed = [](std::int32_t whole) { return low32(wide{whole} * fixedOne); };
  const Fixed scaleX = FixDiv(fixed(to.right - to.left), fixed(from.right - from.left));
  const Fixed scaleY = FixDiv(fixed(to.bottom - to.top), fixed(from.bottom - from.top));
  matrix->tx = added(matrix->tx, fixed(-from.left));
  matrix->ty = added(matrix->ty, fixed(-from.top));
  for (auto& row : rowsOf(matrix)) {
    row[0] = FixMul(row[0], scaleX);
    row[1] = FixMul(row[1], scaleY);
  }
  matrix->tx = added(matrix->tx, fixed(to.left));
  matrix->ty = added(matrix->ty, fixed(to.top));
}

}  // namespace

std::int16_t GetMatrixType(const MatrixRecord* m) {
  if (!m) return identityMatrixType;
  if (m->u != 0 || m->v != 0 || m->w != fractOne) return perspectiveMatrixType;
  std::int16_t type = identityMatrixType;
  if (m->b != 0 || m->c != 0) {
    type = linearMatrixType;
  } else if (m->a != fixedOne || m->d != fixedOne) {
    type = scaleMatrixType;
  }
  return m->tx != 0 || m->ty != 0 ? static_cast<std::int16_t>(type + 1) : type;
}

void SetIdentityMatrix(MatrixRecord* matrix) { *matrix = identityMatrix; }
void CopyMatrix(const MatrixRecord* source, MatrixRecord* destination) { *destination = *source; }
bool EqualMatrix(const MatrixRecord* a, const MatrixRecord* b) {
  return (a ? *a : identityMatrix) == (b ? *b : identityMatrix);
}

void TranslateMatrixTo(MatrixRecord* matrix, Fixed x, Fixed y) {
  if (!matrix) return;
  const bool isWhole = matrix->w == fractOne;
  matrix->tx = isWhole ? x : FracMul(matrix->w, x);
  matrix->ty = isWhole ? y : FracMul(matrix->w, y);
}

void TranslateMatrix(MatrixRecord* matrix, Fixed dx, Fixed dy) {
  if (!matrix || (dx == 0 && dy == 0)) return;
  if (GetMatrixType(matrix) != perspectiveMatrixType) {
    matrix->tx = added(matrix->tx, dx);
    matrix->ty = added(matrix->ty, dy);
    return;
  }
  for (auto& row : rowsOf(matrix)) {
    const Fixed distances[] = {dx, dy};
    for (int j = 0; j < 2; ++j) {
      const wide sum = row[j] + WideShift(WideMultiply(row[2], distances[j]), 30);
      row[j] = low32(sum);
      if (!fits(sum)) return;
    }
  }
}

void ScaleMatrix(MatrixRecord* matrix, Fixed scaleX, Fixed scaleY, Fixed aboutX, Fixed aboutY) {
  changeAbout(matrix, aboutX, aboutY, [=](Fixed& p, Fixed& q) {
    p = FixMul(p, scaleX);
    q = FixMul(q, scaleY);
  });
}

void SkewMatrix(MatrixRecord* matrix, Fixed skewX, Fixed skewY, Fixed aboutX, Fixed aboutY) {
  changeAbout(matrix, aboutX, aboutY, [=](Fixed& p, Fixed& q) {
    const Fixed oldP = p;
    p = added(p, FixMul(q, skewX));
    q = added(q, FixMul(oldP, skewY));
  });
}

void RotateMatrix(MatrixRecord* matrix, Fixed degrees, Fixed aboutX, Fixed aboutY) {
  Fract cosine = 0;
  const Fract sine = FracSinCos(degrees, &cosine);
  changeAbout(matrix, aboutX, aboutY, [=](Fixed& p, Fixed& q) {
    const Fixed oldP = p;
    p = low32(wide{FracMul(p, cosine)} - FracMul(q, sine));
    q = added(FracMul(oldP, sine), FracMul(q, cosine));
  });
}

void RectMatrix(MatrixRecord* matrix, const Rect* source, const Rect* destination) {
  *matrix = identityMatrix;
  mapRectangles(matrix, *source, *destination);
}

void MapMatrix(MatrixRecord* matrix, const Rect* from, const Rect* to) { mapRectangles(matrix, *from, *to); }

void ConcatMatrix(const MatrixRecord* a, MatrixRecord* b) {
  const std::int16_t aType = GetMatrixType(a);
  if (aType == identityMatrixType) return;
  if (GetMatrixType(b) == identityMatrixType) {
    *b = *a;
    return;
  }
  if (aType != perspectiveMatrixType && concatLinear(a, aType, b)) return;
  const Rows& left = rowsOf(b);
  const Rows& right = rowsOf(a);
  wide product[3][3];
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      product[i][j] =
          WideAdd(WideShift(WideMultiply(left[i][2], right[2][j]), 14),
                  WideAdd(WideMultiply(left[i][1], right[1][j]), WideMultiply(left[i][0], right[0][j])));
    }
  }
  MxWideNorm(product, {16, 16, 16, 16}, b);
}

bool InverseMatrix(const MatrixRecord* matrix, MatrixRecord* inverse) {
  const MatrixRecord m = matrix ? *matrix : identityMatrix;  // the two may be one record
  const std::int16_t type = GetMatrixType(&m);
  *inverse = m;
  switch (type) {
    case identityMatrixType:
      break;
    case translateMatrixType:
      inverse->tx = low32(-wide{m.tx});
      inverse->ty = low32(-wide{m.ty});
      break;
    case scaleMatrixType:
    case scaleTranslateMatrixType:
      inverse->a = FixDiv(fixedOne, m.a);
      inverse->d = FixDiv(fixedOne, m.d);
      if (type == scaleTranslateMatrixType) {
        inverse->tx = low32(-wide{FixDiv(m.tx, m.a)});
        inverse->ty = low32(-wide{FixDiv(m.ty, m.d)});
      }
      break;
    case linearMatrixType:
    case linearTranslateMatrixType:
      invertLinear(m, type == linearTranslateMatrixType, inverse);
      break;
    default:
      invertPerspective(m, inverse);
      return false;
  }
  return true;
}

void DSubAffineTransform3x3(const double a[9], const double b[9], double out[9]) {
  const double product[9] = {
      std::fma(a[0], b[0], a[1] * b[3]),        std::fma(a[0], b[1], a[1] * b[4]),        0,
      std::fma(a[3], b[0], a[4] * b[3]),        std::fma(a[3], b[1], a[4] * b[4]),        0,
      std::fma(a[6], b[0], a[7] * b[3]) + b[6], std::fma(a[6], b[1], a[7] * b[4]) + b[7], 1};
  std::copy(product, product + 9, out);
}
