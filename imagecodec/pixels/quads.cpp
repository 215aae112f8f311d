// Mapping four corners onto four others.
#include <algorithm>
#include <cmath>

#include "host/errors.h"
#include "host/fixed.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/matrices.h"

namespace {

double pixels(Fixed value) { return value / 65536.0; }

// A Fract has 30 bits after the point: 0.5 becomes 0x20000000. NaN becomes 0, and the clamp is
// needed because a cast from a double out of range is undefined.
Fract toFract(double value) {
  const double scaled = std::floor(value * 0x40000000 + 0.5);
  return std::isnan(scaled) ? 0 : static_cast<Fract>(std::clamp<double>(scaled, INT32_MIN, INT32_MAX));
}

}  // namespace

// Builds the matrix that takes the rectangle from (0, 0) to (width, height) onto the quad: corner
// 0 is the image of the origin, 3 that of (width, 0), 1 that of (0, height), and 2 is the far one.
void map4Pt(const FixedPoint* quad, MatrixRecord* matrix, double width, double height) {
  const double x0 = pixels(quad[0].x), x1 = pixels(quad[1].x), x2 = pixels(quad[2].x), x3 = pixels(quad[3].x);
  const double y0 = pixels(quad[0].y), y1 = pixels(quad[1].y), y2 = pixels(quad[2].y), y3 = pixels(quad[3].y);
  // How much the far corner bends the parallelogram of the other three: two equations for two terms.
  const double sumX = x0 - x1 + x2 - x3, sumY = y0 - y1 + y2 - y3;
  const double determinant = (x3 - x2) * (y1 - y2) - (x1 - x2) * (y3 - y2);
  // Both terms are 0 for a parallelogram. The corners (0, 0), (0, 100), (100, 100), (50, 0) give
  // sumX = 50, sumY = 0, a determinant of -10000, g = 0 and h = -0.5.
  const double g = determinant == 0 ? 0 : (sumX * (y1 - y2) - (x1 - x2) * sumY) / determinant;
  const double h = determinant == 0 ? 0 : ((x3 - x2) * sumY - sumX * (y3 - y2)) / determinant;
  *matrix = {X2Fix((g * x3 + x3 - x0) / width),
             X2Fix((g * y3 + y3 - y0) / width),
             toFract(g / width),
             X2Fix((h * x1 + x1 - x0) / height),
             X2Fix((h * y1 + y1 - y0) / height),
             toFract(h / height),
             quad[0].x,
             quad[0].y,
             0x40000000};
}

OSErr QuadToQuadMatrix(const FixedPoint* from, const FixedPoint* to, MatrixRecord* matrix) {
  InitCodecManager();
  if (!from || !to || !matrix) return paramErr;
  const double dx = pixels(from[1].x) - pixels(from[0].x), dy = pixels(from[1].y) - pixels(from[0].y);
  const double height = std::sqrt(dx * dx + dy * dy);
  // The height is the length of the edge from corner 0 to 1, the width the distance of corner 3
  // from that edge.
  const double width =
      (dx * (pixels(from[0].y) - pixels(from[3].y)) + dy * (pixels(from[3].x) - pixels(from[0].x))) / height;
  MatrixRecord fromRect, toRect;
  map4Pt(from, &fromRect, width, height);
  map4Pt(to, &toRect, width, height);
  // The result leads from the first quad back to the rectangle and then on to the second, so both
  // maps must use the same width and height.
  InverseMatrix(&fromRect, matrix);
  ConcatMatrix(&toRect, matrix);
  return noErr;
}
