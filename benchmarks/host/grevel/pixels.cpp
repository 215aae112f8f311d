// Copies and fills of 1920 x 1080 pixels of depth 32 beside plain loops over the same pixels. At most: a copy
// 1.3 times memcpy row by row, through a round mask 2 times the copy without one, a fill 1.3 times std::fill,
// halving 1.5 times the plain loop.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "host/grevel.h"

namespace {

// The timed work runs between offscreen worlds of depth 32 that are made and filled before the
// loop. Plain loops set the measure for copying, filling, halving and averaging, and the last pair
// compares switching the current world with saving and restoring three thread-local variables.
constexpr std::int16_t width = 1920, height = 1080;
constexpr Rect whole{0, 0, height, width}, half{0, 0, height / 2, width / 2};

class World {
 public:
  explicit World(const Rect& bounds) {
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, noNewDevice);
    // Sets all bytes of row v to the low byte of v, which also touches the memory before any
    // timing. Counting from 0 to bottom and right assumes bounds that start at 0, 0.
    for (int v = 0; v < bounds.bottom; ++v)
      std::memset(row(v), v, 4 * static_cast<std::size_t>(bounds.right));
  }
  ~World() { DisposeGWorld(world_); }
  operator GWorldPtr() const { return world_; }
  const PixMap& map() const { return **GetPortPixMap(world_); }
  std::uint32_t* row(int v) const {
    // The stride comes from rowBytes without its top two bits, which are not part of the length.
    return reinterpret_cast<std::uint32_t*>(GetPixBaseAddr(GetPortPixMap(world_)) +
                                            v * (map().rowBytes & 0x3FFF));
  }

 private:
  GWorldPtr world_;
};

void rowsWithMemcpy(benchmark::State& state) {
  const World from(whole), to(whole);
  for (auto _ : state) {
    // Copied row by row, since the stride may be longer than the 4 * width bytes of pixels.
    for (int v = 0; v < height; ++v) std::memcpy(to.row(v), from.row(v), 4 * width);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(rowsWithMemcpy)->Unit(benchmark::kMicrosecond);

void copyBits(benchmark::State& state) {
  const World from(whole), to(whole);
  for (auto _ : state) CopyBits(&from.map(), &to.map(), &whole, &whole, copyMode, nullptr);
}
BENCHMARK(copyBits)->Unit(benchmark::kMicrosecond);

void copyBitsThroughRoundMask(benchmark::State& state) {
  const World from(whole), to(whole);
  const RgnHandle mask = NewRgn(), row = NewRgn();
  for (std::int16_t v = 0; v < height; ++v) {
    // y is the middle of the row scaled to -1 to 1, and x is half the width of the oval there. Row
    // 0 has x of about 41.3, so its rectangle runs from 918 to 1001, while the middle rows span
    // nearly the whole width.
    const double y = (v + 0.5) / height * 2 - 1, x = std::sqrt(1 - y * y) * width / 2;
    SetRectRgn(row, static_cast<std::int16_t>(width / 2 - x), v, static_cast<std::int16_t>(width / 2 + x),
               static_cast<std::int16_t>(v + 1));
    // The mask grows by one rectangle a row, all before the loop, so only copying through it is
    // timed.
    UnionRgn(mask, row, mask);
  }
  DisposeRgn(row);
  for (auto _ : state) CopyBits(&from.map(), &to.map(), &whole, &whole, copyMode, mask);
  DisposeRgn(mask);
}
BENCHMARK(copyBitsThroughRoundMask)->Unit(benchmark::kMicrosecond);

void rowsWithFill(benchmark::State& state) {
  const World to(whole);
  for (auto _ : state) {
    for (int v = 0; v < height; ++v) std::fill(to.row(v), to.row(v) + width, 0xFF204060u);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(rowsWithFill)->Unit(benchmark::kMicrosecond);

void eraseRect(benchmark::State& state) {
  const World to(whole);
  CGrafPtr port;
  GDHandle device;
  // The current port and device are kept here because drawing calls such as RGBBackColor and
  // EraseRect work on the current world.
  GetGWorld(&port, &device);
  SetGWorld(to, nullptr);
  constexpr RGBColor color{0x4000, 0x8000, 0xC000};
  RGBBackColor(&color);
  for (auto _ : state) EraseRect(&whole);
  // Must come before the end of the function, where to is disposed of and would otherwise still be
  // the current world.
  SetGWorld(port, device);
}
BENCHMARK(eraseRect)->Unit(benchmark::kMicrosecond);

void halvingByPlainLoop(benchmark::State& state) {
  const World from(whole), to(half);
  for (auto _ : state) {
    for (int v = 0; v < height / 2; ++v) {
      // Takes the lower right pixel of each block of two by two: pixel 0, 0 comes from 1, 1 of the
      // source.
      const std::uint32_t* in = from.row(2 * v + 1);
      std::uint32_t* out = to.row(v);
      for (int h = 0; h < width / 2; ++h) out[h] = in[2 * h + 1];
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(halvingByPlainLoop)->Unit(benchmark::kMicrosecond);

void halvingByCopyBits(benchmark::State& state) {
  const World from(whole), to(half);
  for (auto _ : state) CopyBits(&from.map(), &to.map(), &whole, &half, copyMode, nullptr);
}
BENCHMARK(halvingByCopyBits)->Unit(benchmark::kMicrosecond);

void averagingByPlainLoop(benchmark::State& state) {
  const World from(whole), to(half);
  for (auto _ : state) {
    for (int v = 0; v < height / 2; ++v) {
      const auto* above = reinterpret_cast<const std::uint8_t*>(from.row(2 * v));
      const auto* below = reinterpret_cast<const std::uint8_t*>(from.row(2 * v + 1));
      auto* out = reinterpret_cast<std::uint8_t*>(to.row(v));
      for (int h = 0; h < width / 2; ++h) {
        for (int i = 0; i < 4; ++i) {
          // Two source pixels take 8 bytes, so for h = 1 and i = 2 the bytes at 10 and 14 are
          // taken from both rows.
          const int place = 8 * h + i;
          // Adding 2 before the division rounds to the nearest value: 1 + 1 + 0 + 0 gives 1. The
          // largest sum, 4 * 255 + 2 = 1022, gives 255 and still fits a byte.
          out[4 * h + i] = static_cast<std::uint8_t>(
              (above[place] + above[place + 4] + below[place] + below[place + 4] + 2) / 4);
        }
      }
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(averagingByPlainLoop)->Unit(benchmark::kMicrosecond);

void averagingByCopyBits(benchmark::State& state) {
  const World from(whole), to(half);
  // Only the mode differs from halvingByCopyBits, so the two times show what averaging costs over
  // picking pixels.
  for (auto _ : state) CopyBits(&from.map(), &to.map(), &whole, &half, ditherMode, nullptr);
}
BENCHMARK(averagingByCopyBits)->Unit(benchmark::kMicrosecond);

struct Current {
  CGrafPtr port;
  GDHandle device;
  OSErr error;
};
// Thread-local like a current world that each thread has for itself; they are the measure for
// currentWorldAndBack.
thread_local CGrafPtr plainPort;
thread_local GDHandle plainDevice;
thread_local OSErr plainError;

void threeThreadLocals(benchmark::State& state) {
  for (auto _ : state) {
    const Current saved{plainPort, plainDevice, plainError};
    plainPort = nullptr;
    plainDevice = nullptr;
    plainError = 0;
    // Without this barrier the compiler could drop the stores above, since the ones below
    // overwrite them.
    benchmark::ClobberMemory();
    plainPort = saved.port;
    plainDevice = saved.device;
    plainError = saved.error;
    benchmark::ClobberMemory();
  }
}
BENCHMARK(threeThreadLocals);

void currentWorldAndBack(benchmark::State& state) {
  const World world(half);
  for (auto _ : state) {
    CGrafPtr port;
    GDHandle device;
    GetGWorld(&port, &device);
    SetGWorld(world, nullptr);
    // Each pass ends with the world it began with, so world is no longer current when it is
    // disposed of.
    SetGWorld(port, device);
  }
}
BENCHMARK(currentWorldAndBack);

}  // namespace
