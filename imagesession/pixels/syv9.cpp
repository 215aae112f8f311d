/*
 * Turns three planes of two-byte samples, with one colour sample for each four by four pixels,
 * into rows of '2vuy'. Two stretched rows of each colour lie in the caller's scratch memory; every
 * four rows the lower one moves up and a new one is read below it. Each row written mixes the two
 * by its place among the four.
 */
#include "imagesession/pixels/syv9.h"

#include <algorithm>
#include <utility>

namespace {

int average(int a, int b) { return (a + b) >> 1; }

// A row of colours in twice as many columns.
void stretchRow(const std::uint8_t* samples, std::int32_t count, std::uint8_t* row) {
  for (std::int32_t i = 0; i < count; ++i) {
    // The last sample has no next one and is averaged with itself: 100 and 110 give 100, 105, 110,
    // 110.
    const int here = samples[2 * i + 1], next = samples[2 * std::min(i + 1, count - 1) + 1];
    row[2 * i] = static_cast<std::uint8_t>(here);
    row[2 * i + 1] = static_cast<std::uint8_t>(average(here, next));
  }
}

// The colours of one of the four rows between two rows of samples.
std::uint8_t colorAt(int a, int b, int row) {
  const int middle = average(a, b);
  // Quarter steps by halving twice: 100 and 120 give 100, 105, 110, 115.
  const int colors[] = {a, average(a, middle), middle, average(b, middle)};
  return static_cast<std::uint8_t>(colors[row]);
}

}  // namespace

std::size_t icm_GetScratchByteCountFor_syv9_2vuy(std::int32_t width, std::int32_t) {
  // More than the copy uses: four rows of 2 * samples bytes are 24 for a width of 10, where this
  // gives 260.
  return 10 * static_cast<std::size_t>(width) + 160;
}

void icm_Copy_syv9_2vuy(SamplePlane y, SamplePlane cb, SamplePlane cr, std::uint8_t* destination,
                        std::ptrdiff_t destinationRowBytes, std::int32_t width, std::int32_t height,
                        void* scratch) {
  const std::int32_t samples = (width + 3) / 4;
  auto* const rows = static_cast<std::uint8_t*>(scratch);
  // For each colour the row of samples above and the one below.
  std::uint8_t *cbAbove = rows, *cbBelow = cbAbove + 2 * samples;
  std::uint8_t *crAbove = cbBelow + 2 * samples, *crBelow = crAbove + 2 * samples;
  // The first swap moves these up, so they must be in the lower rows before the loop.
  if (height > 0) stretchRow(cb.start, samples, cbBelow), stretchRow(cr.start, samples, crBelow);
  for (std::int32_t v = 0; v < height; ++v) {
    if (v % 4 == 0) {
      std::swap(cbAbove, cbBelow);
      std::swap(crAbove, crBelow);
      // The last rows have none below.
      const std::ptrdiff_t next = v + 4 < height ? v / 4 + 1 : v / 4;
      stretchRow(cb.start + next * cb.rowBytes, samples, cbBelow);
      stretchRow(cr.start + next * cr.rowBytes, samples, crBelow);
    }
    const std::uint8_t* const lumas = y.start + v * y.rowBytes;
    std::uint8_t* const pairs = destination + v * destinationRowBytes;
    for (std::int32_t i = 0; i < (width + 1) / 2; ++i) {
      pairs[4 * i] = colorAt(cbAbove[i], cbBelow[i], v % 4);
      pairs[4 * i + 1] = lumas[4 * i + 1];
      pairs[4 * i + 2] = colorAt(crAbove[i], crBelow[i], v % 4);
      // An odd width repeats its last brightness to fill the pair.
      pairs[4 * i + 3] = lumas[2 * std::min(2 * i + 1, width - 1) + 1];
    }
  }
}
