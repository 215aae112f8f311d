// Pixels at 1080p that change on their way, beside plain loops that do the same. At most 1.5 times the loop;
// to colour tables it takes 8 times as long, since the nearest entry is looked for and not only a near one.
#include <benchmark/benchmark.h>

#include <cstdint>
#include <vector>

#include "host/big.h"
#include "host/grevel.h"

namespace {

// CopyBits converts between two offscreen worlds of different depth or blends them, and a plain
// loop does comparable arithmetic on worlds of the same kind. The rectangles are equal on both
// sides, so no scaling enters the times.
constexpr std::int16_t width = 1920, height = 1080;
constexpr Rect whole{0, 0, height, width};

class World {
 public:
  explicit World(std::int16_t depth) {
    NewGWorld(&world_, depth, &whole, nullptr, nullptr, noNewDevice);
    for (int v = 0; v < height; ++v) {
      // A row has width * depth / 8 bytes, 7680 at depth 32. The pattern h + v wraps at 256 and
      // shifts by one from row to row, so neighbouring pixels differ.
      for (int h = 0; h < width * depth / 8; ++h) row<std::uint8_t>(v)[h] = static_cast<std::uint8_t>(h + v);
    }
  }
  ~World() { DisposeGWorld(world_); }
  // The destructor disposes of the world, so a copy would dispose of it twice.
  World(const World&) = delete;
  World& operator=(const World&) = delete;
  const PixMap& map() const { return **GetPortPixMap(world_); }
  template <typename Value>
  Value* row(int v) const {
    // The top two bits of rowBytes are not part of the row length and are masked off. Rows may be
    // longer than their pixels, so each one has to be reached through this stride.
    return reinterpret_cast<Value*>(GetPixBaseAddr(GetPortPixMap(world_)) + v * (map().rowBytes & 0x3FFF));
  }

 private:
  GWorldPtr world_ = nullptr;
};

void convert(benchmark::State& state, std::int16_t fromDepth, std::int16_t toDepth, std::int16_t mode) {
  const World from(fromDepth), to(toDepth);
  for (auto _ : state) CopyBits(&from.map(), &to.map(), &whole, &whole, mode, nullptr);
}

// The depths follow from the pixel types, 8 bits for std::uint8_t and 16 for Word16. convert also
// gets the old destination pixel, which only blending uses.
template <typename From, typename To, typename Convert>
void plainLoop(benchmark::State& state, Convert convert) {
  const World from(8 * sizeof(From)), to(8 * sizeof(To));
  for (auto _ : state) {
    for (int v = 0; v < height; ++v) {
      const From* const in = from.row<From>(v);
      To* const out = to.row<To>(v);
      for (int h = 0; h < width; ++h) out[h] = convert(in[h], out[h]);
    }
    benchmark::ClobberMemory();
  }
}

using Word16 = Big<std::uint16_t>;
using Word32 = Big<std::uint32_t>;
// Averages four bytes at once, rounding down. Bits that both share count in full and differing
// bits count half; the mask removes bits that the shift moves into the byte below. For bytes 5 and
// 8: (13 >> 1) + 0 = 6.
constexpr std::uint32_t half(std::uint32_t a, std::uint32_t b) {
  return ((a ^ b) >> 1 & 0x7F7F7F7F) + (a & b);
}

void to16Bits(benchmark::State& state) { convert(state, 32, 16, copyMode); }
void to16BitsByPlainLoop(benchmark::State& state) {
  plainLoop<Word32, Word16>(state, [](std::uint32_t p, Word16) {
    // Keeps the top five bits of each colour: 0x00FF8040 becomes 0x7C00 | 0x200 | 0x8 = 0x7E08.
    return Word16(static_cast<std::uint16_t>((p >> 9 & 0x7C00) | (p >> 6 & 0x3E0) | (p >> 3 & 0x1F)));
  });
}
void from16Bits(benchmark::State& state) { convert(state, 16, 32, copyMode); }
void from16BitsByPlainLoop(benchmark::State& state) {
  plainLoop<Word16, Word32>(state, [](std::uint32_t p, Word32) {
    // Each five-bit value goes to the top of its byte, and its upper three bits are then repeated
    // below it, so that 31 becomes 255 and not 248, and 16 becomes 0x84.
    const std::uint32_t five = (p & 0x7C00) << 9 | (p & 0x3E0) << 6 | (p & 0x1F) << 3;
    return Word32(0xFF000000 | five | (five >> 5 & 0x070707));
  });
}
void from8Bits(benchmark::State& state) { convert(state, 8, 32, copyMode); }
void from8BitsByPlainLoop(benchmark::State& state) {
  // All entries are alike, since only the cost of reading the table counts here, not the colours.
  const std::vector<Word32> colors(256, Word32(7));
  plainLoop<std::uint8_t, Word32>(state, [&](std::uint8_t p, Word32) { return colors[p]; });
}
void to8Bits(benchmark::State& state) { convert(state, 32, 8, copyMode); }
void to8BitsByPlainLoop(benchmark::State& state) {
  const std::vector<std::uint8_t> indices(4096, 7);
  plainLoop<Word32, std::uint8_t>(state, [&](std::uint32_t p, std::uint8_t) {
    // The top four bits of each colour form an index below 4096: 0x00FF8040 gives 0xF84.
    return indices[(p >> 12 & 0xF00) | (p >> 8 & 0xF0) | (p >> 4 & 0xF)];
  });
}
void blended(benchmark::State& state) { convert(state, 32, 32, blendMode); }
// The pixels are read as plain integers, because averaging byte by byte gives the same bytes in
// either byte order.
void blendedByPlainLoop(benchmark::State& state) { plainLoop<std::uint32_t, std::uint32_t>(state, half); }

BENCHMARK(to16Bits)->Unit(benchmark::kMicrosecond);
BENCHMARK(to16BitsByPlainLoop)->Unit(benchmark::kMicrosecond);
BENCHMARK(from16Bits)->Unit(benchmark::kMicrosecond);
BENCHMARK(from16BitsByPlainLoop)->Unit(benchmark::kMicrosecond);
BENCHMARK(from8Bits)->Unit(benchmark::kMicrosecond);
BENCHMARK(from8BitsByPlainLoop)->Unit(benchmark::kMicrosecond);
BENCHMARK(to8Bits)->Unit(benchmark::kMicrosecond);
BENCHMARK(to8BitsByPlainLoop)->Unit(benchmark::kMicrosecond);
BENCHMARK(blended)->Unit(benchmark::kMicrosecond);
BENCHMARK(blendedByPlainLoop)->Unit(benchmark::kMicrosecond);

}  // namespace
