#include "host/desk/points.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>

#include "host/cut.h"
#include "host/desk/display_connection.h"

namespace {

std::atomic<int> pixels = 1;

}  // namespace

void findPointSize(SDL_Window* window) {
  if (!isOn("x11")) return;  // others enlarge the windows themselves
  const char* const wanted = std::getenv("HALDEN_SCALE");
  const double scale = wanted && *wanted ? std::atof(wanted) : scaleOf(window);
  pixels = std::clamp(static_cast<int>(std::lround(std::clamp(scale, 1.0, 4.0))), 1, 4);
}
int pixelsInPoint() { return pixels; }

// Downwards, also left of the main display.
int toPoints(int length) {
  const int unit = pixels;
  return length >= 0 ? length / unit : -((unit - 1 - length) / unit);
}
int toPixels(int points) { return points * pixels; }

// A pixel that is left over belongs to the last point.
Rect toPoints(const SDL_Rect& rect) {
  const int left = toPoints(rect.x), top = toPoints(rect.y), more = pixels - 1;
  return {cut(top), cut(left), cut(top + toPoints(rect.h + more)), cut(left + toPoints(rect.w + more))};
}
