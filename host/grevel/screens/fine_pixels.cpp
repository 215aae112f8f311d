/*
 * Keeps finer pixels beside a picture that has one pixel in a point. There are three layers: `own`
 * is the plain picture, `fine` has scale by scale pixels for each point, and `drawn` records what
 * `own` held when both last agreed. Where `own` and `drawn` differ, somebody has drawn without
 * knowing of the fine layer, and FinePixels copies that into it before new drawing. Its
 * destructor, or ShowFinePixels(), makes the two agree again.
 */
#include "host/grevel/fine_pixels.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "host/cut.h"
#include "host/fast_loop.h"
#include "host/grevel/fine_worlds.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"
#include "host/grevel/window_pixels.h"

namespace {

Pixel* pixelAt(const Surface& surface, int v, int h) {
  return reinterpret_cast<Pixel*>(surface.row(v)) + (h - surface.bounds.left);
}

template <typename See>
void forEachRow(const SpanList& area, See see) {
  for (const Band& band : area) {
    for (int v = band.top; v < band.bottom; ++v) {
      for (const Span span : band.spans) see(v, span.left, span.right - span.left);
    }
  }
}

// Each point is the mean of its pixels.
FAST_LOOP void halve(const std::uint8_t* __restrict above, const std::uint8_t* __restrict below, int count,
                     std::uint8_t* __restrict points) {
  for (int i = 0; i < count; ++i) {
    for (int k = 0; k < 4; ++k) {
      // Adding 2 before dividing by 4 rounds to the nearest value: 10, 11, 11 and 11 add up to 43
      // and give 45 / 4 = 11.
      const int sum = above[8 * i + k] + above[8 * i + 4 + k] + below[8 * i + k] + below[8 * i + 4 + k];
      points[4 * i + k] = static_cast<std::uint8_t>((sum + 2) / 4);
    }
  }
}
void makeSmaller(const std::uint8_t* fine, std::ptrdiff_t rowBytes, int scale, int count,
                 std::uint8_t* points) {
  const int all = scale * scale;
  for (int i = 0; i < 4 * count; ++i) {
    int sum = all / 2;
    // i / 4 is the point and i % 4 the channel, while n runs over the pixels of its square. With
    // scale 3, i = 6 and n = 4 this is the second row, pixel 4, channel 2, so byte 18 of that row.
    for (int n = 0; n < all; ++n) sum += fine[n / scale * rowBytes + 4 * (i / 4 * scale + n % scale) + i % 4];
    points[i] = static_cast<std::uint8_t>(sum / all);
  }
}

}  // namespace

bool fitsScaled(const Rect& rect, int scale) {
  // Coordinates have 16 bits: a side of 20000 does not fit at scale 2, because 40000 is above
  // 32767.
  const auto fits = [&](int side) { return cut(side * scale) == side * scale; };
  return fits(rect.left) && fits(rect.top) && fits(rect.right) && fits(rect.bottom);
}

Rect scaled(const Rect& rect, int scale) {
  return {cut(rect.top * scale), cut(rect.left * scale), cut(rect.bottom * scale), cut(rect.right * scale)};
}

void enlarge(SpanList& list, int scale) { map(list, {0, 0, 1, 1}, scaled({0, 0, 1, 1}, scale)); }

// An early return leaves `scale` untouched, and users test it for 1 before they go near the other
// surfaces.
FineSurfaces::FineSurfaces(const BitMap* record) {
  const int perPoint = pixelsPerPoint();
  if (perPoint == 1 || !record) return;
  own = Surface(record);
  const FineMemory memory = fineMemoryOf(record->baseAddr);
  if (!memory.pixels) {
    findInWorld(perPoint);
    return;
  }
  const std::ptrdiff_t rowBytes = windowSurface(record->baseAddr).rowBytes;
  // The record must have the window's row length, or dividing `place` by it would not give a row,
  // and 32 bits, because the layers are read as Pixel.
  if (!own || own.depth != 32 || own.rowBytes != rowBytes || !fitsScaled(own.bounds, perPoint)) return;
  // The record may begin anywhere in the window.
  const std::ptrdiff_t place = record->baseAddr - firstWindowPixel(record->baseAddr);
  scale = perPoint;
  drawn = fine = own;
  drawn.base = reinterpret_cast<std::uint8_t*>(memory.drawn) + place;
  fine.rowBytes = scale * rowBytes;
  // Rows and bytes within a row grow separately. With rowBytes 400, scale 2 and place 808 the
  // record begins in row 2 at byte 8, so the fine pixels begin at 2 * 2 * 800 + 16 = 3216.
  fine.base = reinterpret_cast<std::uint8_t*>(memory.pixels) + place / rowBytes * scale * fine.rowBytes +
              place % rowBytes * scale;
  fine.bounds = scaled(own.bounds, scale);
}

void FineSurfaces::findInWorld(int perPoint) {
  const FineWorldMemory memory = fineMemoryOf(own);
  if (!memory.pixels || !fitsScaled(own.bounds, perPoint)) return;
  scale = perPoint;
  drawn = fine = own;
  drawn.base = memory.drawn;
  fine.base = memory.pixels;
  fine.rowBytes = scale * own.rowBytes;
  fine.bounds = scaled(own.bounds, scale);
}

// ownArea_ stays in the record's points for comparing the layers, while `area` is the same in fine
// pixels for who draws.
FinePixels::FinePixels(const BitMap* record, const SpanList& wanted) : all_(record) {
  if (all_.scale == 1) return;
  combine(wanted, SpanList(all_.own.bounds), SetOperation::intersect, ownArea_);
  area = ownArea_;
  const int side = scale();
  enlarge(area, side);
  // What others have drawn lies under what comes now.
  forEachRow(ownArea_, [&](int v, int left, int count) {
    const Pixel *own = pixelAt(all_.own, v, left), *drawn = pixelAt(all_.drawn, v, left);
    for (int i = 0; i < count; ++i) {
      if (own[i] == drawn[i]) continue;
      // One point fills a whole square: with side 2 the point at v = 3, h = 5 goes to rows 6 and
      // 7, pixels 10 and 11.
      for (int row = v * side; row < (v + 1) * side; ++row)
        std::fill_n(pixelAt(all_.fine, row, (left + i) * side), side, own[i]);
    }
  });
}

FinePixels::~FinePixels() {
  if (all_.scale == 1) return;
  forEachRow(ownArea_, [&](int v, int left, int count) {
    const Pixel* const own = pixelAt(all_.own, v, left);
    Pixel* const drawn = pixelAt(all_.drawn, v, left);
    if (!isGivenUp_) return void(std::memcpy(drawn, own, sizeof(Pixel) * static_cast<std::size_t>(count)));
    // The complement differs from `own` at each point, so the next FinePixels replaces all fine
    // pixels here by the plain ones.
    for (int i = 0; i < count; ++i) drawn[i] = ~own[i];
  });
}

void PixelsChanged(const BitMap* record, const Rect* changed, RgnHandle within) {
  if (!record || !changed) return;
  withoutExceptions([&] {
    SpanList area(*changed), limits;
    if (within) {
      readRegion(within, limits);
      combine(area, limits, SetOperation::intersect, area);
    }
    std::optional<ScreenUse> use;
    // The use begins before FineSurfaces looks up addresses and lasts until the drawing is noted,
    // so the window's pixels cannot move in between.
    if (screenOf(record)) use.emplace();
    // Where they have the value that they had before, what was finer there would show through.
    if (const FineSurfaces all(record); all.scale > 1) {
      SpanList seen;
      combine(area, SpanList(all.own.bounds), SetOperation::intersect, seen);
      forEachRow(seen, [&](int v, int left, int count) {
        const Pixel* const own = pixelAt(all.own, v, left);
        Pixel* const drawn = pixelAt(all.drawn, v, left);
        for (int i = 0; i < count; ++i) drawn[i] = ~own[i];
      });
    }
    if (!area.empty()) noteDrawing(*record, area.bounds());
  });
}

// Returns how many fine pixels a point has across; with NULL for `fine` it does only that. A
// result of 1 means that there is nothing to use in *fine, even if a failing row length has left
// it partly filled.
int GetFinePixels(const PixMap* record, PixMap* fine) {
  const FineSurfaces all(record);
  if (all.scale == 1 || !fine) return all.scale;
  *fine = *record;
  fine->extension = nullptr;
  fine->baseAddr = reinterpret_cast<Ptr>(all.fine.base);
  fine->bounds = all.fine.bounds;
  return setRowLength(*fine, static_cast<std::int32_t>(all.fine.rowBytes)) == noErr ? all.scale : 1;
}

void ShowFinePixels(const PixMap* record, const Rect* changed) {
  const FineSurfaces all(record);
  Rect seen;
  if (all.scale == 1 || !changed || !SectRect(changed, &all.own.bounds, &seen)) return;
  const int count = seen.right - seen.left;
  for (int v = seen.top; v < seen.bottom; ++v) {
    const auto* const fine =
        reinterpret_cast<std::uint8_t*>(pixelAt(all.fine, v * all.scale, seen.left * all.scale));
    auto* const own = reinterpret_cast<std::uint8_t*>(pixelAt(all.own, v, seen.left));
    all.scale == 2 ? halve(fine, fine + all.fine.rowBytes, count, own)
                   : makeSmaller(fine, all.fine.rowBytes, all.scale, count, own);
    // With `drawn` equal to `own` again, these points do not count as drawn by others, and the
    // fine pixels survive the next FinePixels.
    std::memcpy(pixelAt(all.drawn, v, seen.left), own, sizeof(Pixel) * static_cast<std::size_t>(count));
  }
}
