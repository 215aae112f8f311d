// Region arithmetic. At most: with two ovals 1,000 rows high 5 times std::merge of two sorted arrays of the
// same size, with two rectangles 20 times SectRect.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

#include "host/grevel.h"
#include "host/memory.h"

namespace {

// The ovals are built from one rectangle a row before timing starts, then combined again and again
// into one output region. Merging sorted arrays is the measure for them, and SectRect is the
// measure for plain rectangles. The caller owns the returned region.
RgnHandle ovalRegion(int left, int top) {
  constexpr int size = 1000;
  const RgnHandle oval = NewRgn(), row = NewRgn();
  for (int v = 0; v < size; ++v) {
    // y is the row's middle scaled to -1 to 1, and x half the oval's width there. Row 0 has x of
    // about 22.4 and so runs from left + 477 to left + 522.
    const double y = (v + 0.5) / size * 2 - 1, x = std::sqrt(1 - y * y) * size / 2;
    SetRectRgn(row, static_cast<std::int16_t>(left + size / 2 - x), static_cast<std::int16_t>(top + v),
               static_cast<std::int16_t>(left + size / 2 + x), static_cast<std::int16_t>(top + v + 1));
    UnionRgn(oval, row, oval);
  }
  DisposeRgn(row);
  return oval;
}

void mergeOfArrays(benchmark::State& state) {
  const RgnHandle oval = ovalRegion(0, 0);
  // The size of the region in 16-bit numbers, so each array is as long as the data of one oval.
  const std::size_t count = static_cast<std::size_t>(GetHandleSize(reinterpret_cast<Handle>(oval))) / 2;
  std::mt19937 random(1);
  std::vector<std::int16_t> a(count), b(count), out(2 * count);
  for (auto* array : {&a, &b}) {
    for (std::int16_t& number : *array) number = static_cast<std::int16_t>(random());
    // std::merge needs both inputs sorted.
    std::sort(array->begin(), array->end());
  }
  for (auto _ : state) {
    std::merge(a.begin(), a.end(), b.begin(), b.end(), out.begin());
    benchmark::ClobberMemory();
  }
  DisposeRgn(oval);
}
BENCHMARK(mergeOfArrays);

// Takes over a and b and disposes of them after the loop, so callers must not use them again. The
// same output region serves all passes.
void arithmetic(benchmark::State& state, void (*operation)(RgnHandle, RgnHandle, RgnHandle), RgnHandle a,
                RgnHandle b) {
  const RgnHandle out = NewRgn();
  for (auto _ : state) operation(a, b, out);
  DisposeRgn(out);
  DisposeRgn(a);
  DisposeRgn(b);
}
void ovals(benchmark::State& state, void (*operation)(RgnHandle, RgnHandle, RgnHandle)) {
  // The second oval is moved by 300 columns and 200 rows, so the two overlap only in part and no
  // operation has a trivial result.
  arithmetic(state, operation, ovalRegion(0, 0), ovalRegion(300, 200));
}
BENCHMARK_CAPTURE(ovals, SectRgn, SectRgn);
BENCHMARK_CAPTURE(ovals, UnionRgn, UnionRgn);
BENCHMARK_CAPTURE(ovals, DiffRgn, DiffRgn);

void sectRect(benchmark::State& state) {
  // A Rect lists top, left, bottom, right, so the overlap is rows 20 to 100 and columns 30 to 100.
  Rect a{0, 0, 100, 100}, b{20, 30, 200, 300}, out;
  for (auto _ : state) {
    benchmark::DoNotOptimize(SectRect(&a, &b, &out));
    benchmark::ClobberMemory();
  }
}
BENCHMARK(sectRect);

void rectangles(benchmark::State& state, void (*operation)(RgnHandle, RgnHandle, RgnHandle)) {
  const RgnHandle a = NewRgn(), b = NewRgn();
  SetRectRgn(a, 0, 0, 100, 100);
  // SetRectRgn takes left before top, so here the overlap is columns 20 to 100 and rows 30 to 100.
  SetRectRgn(b, 20, 30, 200, 300);
  arithmetic(state, operation, a, b);
}
BENCHMARK_CAPTURE(rectangles, SectRgn, SectRgn);
BENCHMARK_CAPTURE(rectangles, UnionRgn, UnionRgn);
BENCHMARK_CAPTURE(rectangles, DiffRgn, DiffRgn);

}  // namespace
