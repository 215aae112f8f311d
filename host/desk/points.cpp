#include "host/desk/points.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>

#include "host/cut.h"
#include "host/desk/display_connection.h"
#include "host/plain_locale.h"

namespace {

std::atomic<int> pixels = 1, unit = 1;

// Wayland enlarges windows by itself, unless they bring more pixels.
double pixelsOfPoint(SDL_Window* window) {
#if SDL_VERSION_ATLEAST(2, 26, 0)
  int points = 0, all = 0;
  SDL_GetWindowSize(window, &points, nullptr);
  SDL_GetWindowSizeInPixels(window, &all, nullptr);
  return points > 0 ? double(all) / points : 1;
#else
  return 1;
#endif
}

}  // namespace

void findPointSize(SDL_Window* window) {
  const char* const wanted = std::getenv("HALDEN_SCALE");
  const bool isOnX11 = isOn("x11");
  const double scale = !isOnX11            ? pixelsOfPoint(window)
                       : wanted && *wanted ? strtod_l(wanted, nullptr, PlainLocale::plain())
                                           : scaleOf(window);
  pixels = static_cast<int>(std::lround(std::clamp(scale, 1.0, 4.0)));
  if (isOnX11) unit = pixels.load();
}
int pixelsInPoint() { return pixels; }

// Downwards, also left of the main display.
int toPoints(int length) { return length >= 0 ? length / unit : -((unit - 1 - length) / unit); }
int fromPoints(int points) { return points * unit; }

// A pixel that is left over belongs to the last point.
Rect toPoints(const SDL_Rect& rect) {
  const int left = toPoints(rect.x), top = toPoints(rect.y), more = unit - 1;
  return {cut(top), cut(left), cut(top + toPoints(rect.h + more)), cut(left + toPoints(rect.w + more))};
}
