// Bringing a changed frame of a movie to the display, beside copying as many bytes.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "host/grevel/screen_use.h"
#include "host/grevel/simulatedscreen.h"

namespace {

// Each pass marks the whole screen as drawn, collects the drawn rectangles and copies their pixels
// into a picture in memory. The measure is a memcpy of 1920 * 1080 * 4 = 8,294,400 bytes.
constexpr std::int16_t width = 1920, height = 1080;

void ShowFrame(benchmark::State& state) {
  // The mode has to match the picture's size, since rectangles on the screen are used as places in
  // it.
  SetScreenMode(GetMainDevice(), width, height, 32);
  std::vector<std::uint32_t> picture(std::size_t{width} * height);
  std::vector<Rect> rects;
  for (auto _ : state) {
    noteDrawing({0, 0, height, width});
    takeDrawnRects(rects);
    for (const Rect& rect : rects) {
      // The target starts at the rectangle's own corner in the picture: top 2 and left 10 give
      // pixel 2 * 1920 + 10 = 3850.
      copyShownPixels((**(**GetMainDevice()).pixMap).baseAddr, rect,
                      &picture[std::size_t{width} * static_cast<std::size_t>(rect.top) +
                               static_cast<std::size_t>(rect.left)],
                      width);
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(ShowFrame);

void CopyFrame(benchmark::State& state) {
  std::vector<std::uint32_t> from(std::size_t{width} * height, 1), to(from.size());
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), sizeof from[0] * from.size());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(CopyFrame);

}  // namespace
