#include "host/angles.h"

#include <algorithm>
#include <cmath>

#include "host/fixed.h"

namespace {

constexpr double degree = 3.14159265358979323846 / 180;

// The arc tangent of a number from 0 to 1, in degrees: the second machine's own cannot be relied on. Whole
// degrees are found by looking for them.
int nearestAngle(double tangent) {
  int best = 0;
  double distance = 2;
  for (int angle = 0; angle <= 45; ++angle) {
    const double apart = std::fabs(sineOf(angle * degree) - tangent * cosineOf(angle * degree));
    if (apart >= distance) continue;
    distance = apart;
    best = angle;
  }
  return best;
}

}  // namespace

void PtToAngle(const Rect* rect, Point point, std::int16_t* angle) {
  const double width = std::max(rect->right - rect->left, 1), height = std::max(rect->bottom - rect->top, 1);
  const double right = (2.0 * point.h - (rect->left + rect->right)) / width;
  const double up = (rect->top + rect->bottom - 2.0 * point.v) / height;
  const double a = std::fabs(right), b = std::fabs(up);
  if (a == 0 && b == 0) {
    *angle = 0;
    return;
  }
  const int fromTop = a <= b ? nearestAngle(a / b) : 90 - nearestAngle(b / a);  // in the upper right quarter
  const int half = up >= 0 ? fromTop : 180 - fromTop;
  *angle = static_cast<std::int16_t>(right >= 0 ? half % 360 : (360 - half) % 360);
}

Fixed SlopeFromAngle(std::int16_t angle) {
  const double cosine = cosineOf(angle * degree), sine = sineOf(angle * degree);
  const double slope = std::fabs(cosine) < 1e-9 ? -32768.0 * sine : -sine / cosine;
  return static_cast<Fixed>(std::clamp(std::round(slope * 65536), double{INT32_MIN}, double{INT32_MAX}));
}
