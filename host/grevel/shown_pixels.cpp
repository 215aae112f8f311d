#include <cstring>

#include "host/grevel/screen_use.h"
#include "host/grevel/surface.h"

bool copyShownPixels(const Rect& part, std::uint32_t* out, std::size_t rowLength) {
  const ScreenUse use;
  const Surface screen((**GetMainDevice()).pixMap);
  Rect inside;
  if (!screen || !SectRect(&screen.bounds, &part, &inside) || inside != part) return false;
  const Palette palette(screen);
  const int count = part.right - part.left;
  for (int v = part.top; v < part.bottom; ++v, out += rowLength) {
    const auto* row = screen.depth == 32 ? reinterpret_cast<const Pixel*>(screen.row(v)) + part.left : out;
    if (screen.depth != 32) readPixels(screen, palette, v, part.left, count, out);
    if constexpr (bigEndian) {
      std::memmove(out, row, sizeof(Pixel) * static_cast<std::size_t>(count));
    } else {
      for (int i = 0; i < count; ++i) out[i] = __builtin_bswap32(row[i]);
    }
  }
  return true;
}
