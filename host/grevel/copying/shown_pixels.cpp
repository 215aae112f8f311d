#include "host/fast_loop.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/surface.h"
#include "host/grevel/window_pixels.h"

namespace {

// This goes over every frame that is shown. From bytes alpha, red, green and blue to numbers of the machine.
FAST_LOOP void toNumbers(const Pixel* row, int count, std::uint32_t* out) {
  for (int i = 0; i < count; ++i) out[i] = bigEndian ? row[i] : __builtin_bswap32(row[i]);
}

}  // namespace

bool copyShownPixels(const char* pixels, const Rect& part, std::uint32_t* out, std::size_t rowLength) {
  const ScreenUse use;
  const Surface screen =
      areWindowPixels(pixels) ? windowSurface(pixels) : Surface((**GetMainDevice()).pixMap);
  Rect inside;
  if (!screen || !SectRect(&screen.bounds, &part, &inside) || inside != part) return false;
  const Palette palette(screen);
  const int count = part.right - part.left;
  for (int v = part.top; v < part.bottom; ++v, out += rowLength) {
    const Pixel* row = out;
    if (screen.depth == 32) {
      row = reinterpret_cast<const Pixel*>(screen.row(v)) + part.left;
    } else {
      readPixels(screen, palette, v, part.left, count, out);
    }
    toNumbers(row, count, out);
  }
  return true;
}
