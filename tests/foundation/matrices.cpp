/*
 * Checks the arithmetic of 3 by 3 matrices: their types, joining and inverting them, and mapping
 * points, rectangles and regions through them. Coordinates and scales are fixed-point numbers with
 * 16 fraction bits, while u and w have 30, so 1 is 0x10000 in the former and 0x40000000 in the
 * latter. Three helpers each start from the identity and apply one step to it. The expected
 * results are worked out by hand, or follow from an inverse undoing its matrix.
 */
#include "foundation/arithmetic/matrices.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "host/grevel.h"

namespace {
constexpr Fixed one = 0x10000;

MatrixRecord translation(Fixed x, Fixed y) {
  MatrixRecord m = identityMatrix;
  TranslateMatrix(&m, x, y);
  return m;
}
MatrixRecord scale(Fixed x, Fixed y) {
  MatrixRecord m = identityMatrix;
  ScaleMatrix(&m, x, y, 0, 0);
  return m;
}
MatrixRecord turned(Fixed degrees) {
  MatrixRecord m = identityMatrix;
  RotateMatrix(&m, degrees, 0, 0);
  return m;
}
}  // namespace

TEST(Matrices, TypesAndEquality) {
  MatrixRecord perspective = identityMatrix;
  // Halving w is enough to make a matrix count as one with perspective, the type 6.
  perspective.w /= 2;
  MatrixRecord mirrored = identityMatrix;
  mirrored.a = -one;
  const std::pair<MatrixRecord, int> cases[] = {
      {identityMatrix, 0}, {translation(one, 0), 1}, {mirrored, 2}, {turned(90 * one), 4}, {perspective, 6}};
  for (const auto& [matrix, type] : cases) EXPECT_EQ(GetMatrixType(&matrix), type);
  // A null matrix is treated as the identity, here and in comparisons.
  EXPECT_EQ(GetMatrixType(nullptr), 0);
  EXPECT_TRUE(EqualMatrix(nullptr, nullptr));
  EXPECT_TRUE(EqualMatrix(nullptr, &identityMatrix));
  EXPECT_FALSE(EqualMatrix(&mirrored, nullptr));
}

TEST(Matrices, ConcatAppliesTheSecondAfterTheFirst) {
  MatrixRecord b = translation(5 * one, 7 * one);
  const MatrixRecord twice = scale(2 * one, 3 * one);
  // The result replaces b and means b first, then the other: 5 is moved and then doubled to 10,
  // and 7 is tripled to 21. In the other order, below, the move stays 5.
  ConcatMatrix(&twice, &b);
  EXPECT_EQ(b, (MatrixRecord{2 * one, 0, 0, 0, 3 * one, 0, 10 * one, 21 * one, 0x40000000}));
  b = twice;
  const MatrixRecord move = translation(5 * one, 7 * one);
  ConcatMatrix(&move, &b);
  EXPECT_EQ(b.tx, 5 * one);

  // A sum that does not fit gives half of everything, which maps alike.
  const MatrixRecord far = translation(32767 * one, 0);
  // 32767 + 32767 = 65534 is too large for 16 whole bits with a sign. Halved it is 32767 again,
  // with a scale of 0x8000 and a w of 0x20000000.
  b = far;
  ConcatMatrix(&far, &b);
  EXPECT_EQ(b, (MatrixRecord{0x8000, 0, 0, 0, 0x8000, 0, 0x7FFF0000, 0, 0x20000000}));
}

TEST(Matrices, InversesUndo) {
  MatrixRecord skewed = translation(12 * one, -3 * one);
  SkewMatrix(&skewed, one / 4, one / 8, 0, 0);
  MatrixRecord perspective = identityMatrix;
  perspective.u = 0x40000000 / 1024;
  MatrixRecord mirrored = perspective;
  mirrored.a = -one;
  mirrored.tx = 100 * one;
  for (MatrixRecord m : {translation(9 * one, one), scale(2 * one, one / 4), turned(30 * one), skewed,
                         perspective, mirrored}) {
    MatrixRecord inverse;
    // The result is false for the type with perspective, although the inverse still leads the
    // point back.
    EXPECT_EQ(InverseMatrix(&m, &inverse), GetMatrixType(&m) != 6);
    FixedPoint point{40 * one, 25 * one};
    EXPECT_EQ(TransformFixedPoints(&m, &point, 1), 0);
    EXPECT_EQ(TransformFixedPoints(&inverse, &point, 1), 0);
    // 200 of 65536 parts is about 0.003, which leaves room for rounding on the way there and back.
    EXPECT_NEAR(point.x, 40 * one, 200);
    EXPECT_NEAR(point.y, 25 * one, 200);
  }
  MatrixRecord inverse;
  InverseMatrix(&perspective, &inverse);
  EXPECT_EQ(inverse.u, -0x40000000 / 1024);
  const MatrixRecord flat = scale(0, one);
  // A width of 0 has no inverse. The call still returns true and puts the largest number in place
  // of 1/0.
  EXPECT_TRUE(InverseMatrix(&flat, &inverse));
  EXPECT_EQ(inverse.a, INT32_MAX);
}

TEST(Matrices, PointsThatDoNotFit) {
  // Doubled, 20000 becomes 40000, above the 32767 that fits.
  FixedPoint point{20000 * one, 0};
  const MatrixRecord twice = scale(2 * one, 2 * one);
  EXPECT_EQ(TransformFixedPoints(&twice, &point, 1), paramErr);
  point = {INT32_MAX, 0};
  Point corners[] = {{0, 20000}, {0, 1}};  // the first one that does not fit is told
  EXPECT_EQ(TransformPoints(&twice, corners, 2), paramErr);
  const MatrixRecord move = translation(one, 0);
  EXPECT_EQ(TransformFixedPoints(&move, &point, 1), 0);
  // A coordinate that is already the largest number stays there when moved, and this is no error.
  EXPECT_EQ(point.x, INT32_MAX);
  MatrixRecord behind = identityMatrix;
  // u is -1, so at x = 5 the divisor is 1 - 5 = -4. The point lies behind the viewer, the call
  // returns -1, and the point is not changed.
  behind.u = -0x40000000;
  point = {5 * one, 0};
  EXPECT_EQ(TransformFixedPoints(&behind, &point, 1), -1);
  EXPECT_EQ(point.x, 5 * one);
}

TEST(Matrices, Rectangles) {
  // The sides are top, left, bottom, right. A width of 20 becomes 10 and a height of 10 becomes
  // 20, so the scales are 1/2 and 2.
  const Rect from{10, 10, 20, 30}, to{0, 100, 20, 110};
  MatrixRecord m;
  RectMatrix(&m, &from, &to);
  Rect mapped = from;
  EXPECT_TRUE(TransformRect(&m, &mapped, nullptr));
  EXPECT_EQ(mapped, to);
  // Is added to what m does already, so both steps together lead from back to itself.
  MapMatrix(&m, &to, &from);
  mapped = from;
  TransformRect(&m, &mapped, nullptr);
  EXPECT_EQ(mapped, from);
  // Moves the result to the corner at 0, 0 and keeps its size.
  AlignMatrix(&m, &from, 0, 0);
  mapped = from;
  TransformRect(&m, &mapped, nullptr);
  EXPECT_EQ(mapped, (Rect{0, 0, 10, 20}));
  const MatrixRecord quarter = turned(90 * one);
  FixedPoint corners[4];
  mapped = {0, 0, 10, 20};
  // False, because a turned rectangle is not one in general. The rectangle given back is the one
  // around the corners: a quarter turn takes x, y to -y, x, so the left side is at -10 and the
  // bottom at 20.
  EXPECT_FALSE(TransformRect(&quarter, &mapped, corners));
  EXPECT_EQ(mapped, (Rect{0, -10, 20, 0}));
}

TEST(Matrices, Regions) {
  RgnHandle region = NewRgn(), hole = NewRgn(), expected = NewRgn();
  SetRectRgn(region, 0, 0, 10, 10);
  const MatrixRecord quarter = turned(90 * one);
  EXPECT_EQ(ComplexTransformRgn(&quarter, region), 0);
  SetRectRgn(expected, -10, 0, 0, 10);
  EXPECT_TRUE(EqualRgn(region, expected));

  // A frame, doubled in size and moved.
  SetRectRgn(region, 0, 0, 10, 10);
  SetRectRgn(hole, 2, 2, 8, 8);
  DiffRgn(region, hole, region);
  MatrixRecord m = scale(2 * one, 2 * one);
  TranslateMatrix(&m, 5 * one, 7 * one);
  EXPECT_EQ(ComplexTransformRgn(&m, region), 0);
  SetRectRgn(expected, 5, 7, 25, 27);
  // The hole from 2 to 8 is doubled to 4 to 16, then moved by 5 and 7.
  SetRectRgn(hole, 9, 11, 21, 23);
  DiffRgn(expected, hole, expected);
  EXPECT_TRUE(EqualRgn(region, expected));

  // 20 pixels shrink to 0.2, so nothing is left, and that is no error.
  const MatrixRecord tiny = scale(one / 100, one / 100);
  EXPECT_EQ(ComplexTransformRgn(&tiny, region), 0);
  EXPECT_TRUE(EmptyRgn(region));
  for (RgnHandle r : {region, hole, expected}) DisposeRgn(r);
}

TEST(Matrices, AffineDoubles) {
  // The move stands in the last row. It is applied first, so the scale acts on it too: 5 * 2 = 10
  // and 7 * 3 = 21.
  const double move[9] = {1, 0, 0, 0, 1, 0, 5, 7, 1}, twice[9] = {2, 0, 0, 0, 3, 0, 0, 0, 1};
  double out[9];
  DSubAffineTransform3x3(move, twice, out);
  const double expected[9] = {2, 0, 0, 0, 3, 0, 10, 21, 1};
  EXPECT_TRUE(std::equal(out, out + 9, expected));
}
