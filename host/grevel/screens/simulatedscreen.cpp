// Looking at pixels: for tests, and for whoever wants a picture file.
#include "host/grevel/simulatedscreen.h"

#include <cerrno>
#include <cstdio>
#include <memory>
#include <vector>

#include "host/grevel/mapping.h"
#include "host/grevel/screens.h"

namespace {

// Reads pixels of a row, black where the record has none.
void readRow(const BitMap* record, int v, int h, std::span<Pixel> row) {
  // The row starts out black because the surfaces may cover just a part of it, or nothing.
  std::fill(row.begin(), row.end(), opaque);
  const Rect wanted{cut(v), cut(h), cut(v + 1), cut(h + static_cast<int>(row.size()))};
  forEachSurface(record, wanted, [&](const Surface& surface) {
    Rect part;
    if (!SectRect(&surface.bounds, &wanted, &part)) return;
    // Pixels land at their distance from h: with h at -5 and a surface starting at 0, the first
    // one goes to row[5].
    readPixels(surface, Palette(surface), v, part.left, part.right - part.left, &row[part.left - h]);
  });
}

}  // namespace

void GetPixel(const PixMap* map, std::int16_t h, std::int16_t v, RGBColor* color) {
  Pixel pixel = 0;
  readRow(map, v, h, {&pixel, 1});
  *color = colorOf(pixel);
}

OSErr SavePixMap(const PixMap* map, const char* path) {
  return withoutExceptions([&]() -> OSErr {
    const Rect bounds = map->bounds;
    if (EmptyRect(&bounds)) return paramErr;
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path, "wb"), std::fclose);
    if (!file) return errorFromErrno(errno);
    const std::size_t width = static_cast<std::size_t>(bounds.right - bounds.left);
    // The header of a binary PPM file: width, height and greatest value. After it come three bytes
    // a pixel, without padding between rows.
    std::fprintf(file.get(), "P6\n%zu %d\n255\n", width, bounds.bottom - bounds.top);
    std::vector<Pixel> row(width);
    std::vector<std::uint8_t> bytes(3 * width);
    for (int v = bounds.top; v < bounds.bottom; ++v) {
      readRow(map, v, bounds.left, row);
      for (std::size_t i = 0; i < width; ++i) {
        bytes[3 * i] = static_cast<std::uint8_t>(redOf(row[i]));
        bytes[3 * i + 1] = static_cast<std::uint8_t>(greenOf(row[i]));
        bytes[3 * i + 2] = static_cast<std::uint8_t>(blueOf(row[i]));
      }
      std::fwrite(bytes.data(), 1, bytes.size(), file.get());
    }
    // Written bytes may still wait in the buffer, and the result of fclose is not seen here.
    // Flushing first brings out a late failure, and ferror tells of one in an earlier row.
    return std::fflush(file.get()) == 0 && !std::ferror(file.get()) ? OSErr{noErr} : errorFromErrno(errno);
  });
}
