#include <cstring>

#include "host/grevel/screen_use.h"
#include "host/grevel/surface.h"

namespace {

// Four pixels at once, because this goes over every frame that is shown.
using FourPixels = Pixel __attribute__((vector_size(16)));
constexpr int four = 4;

// From bytes alpha, red, green and blue to numbers of the machine.
void toNumbers(const Pixel* row, int count, std::uint32_t* out) {
  int i = 0;
  for (; i + four <= count; i += four) {
    FourPixels p;
    std::memcpy(&p, row + i, sizeof p);
    if constexpr (!bigEndian) p = p << 24 | p >> 24 | (p & 0xFF00) << 8 | (p >> 8 & 0xFF00);
    std::memcpy(out + i, &p, sizeof p);
  }
  for (; i < count; ++i) out[i] = bigEndian ? row[i] : __builtin_bswap32(row[i]);
}

}  // namespace

bool copyShownPixels(const Rect& part, std::uint32_t* out, std::size_t rowLength) {
  const ScreenUse use;
  const Surface screen((**GetMainDevice()).pixMap);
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
