// '2vuy' to 32-bit pixels at 1080p, beside a copy of as many bytes and libyuv's conversion. At most 1.5 times
// as long as the latter, with AVX-512; 2 times with AVX2.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "host/mirel/owned.h"
#include "kinemo/pixel_transfers.h"

#if __has_include(<libyuv.h>)
#include <libyuv.h>
#define HAS_YARDSTICK
#endif

namespace {

// Converts one '2vuy' buffer into a 32-bit one through a pixel conversion helper, and with libyuv
// where that is present. A plain copy into the same kind of target shows what writing that many
// bytes costs. Each benchmark has its own Buffers, and the helper is made once and used for all
// passes of Transfer, so creating them is not timed.
constexpr int width = 1920, height = 1080;

struct Buffers {
  Owned<VIPixelBufferRef> video, colors;
  Buffers() {
    VIPixelBufferCreate(nullptr, width, height, '2vuy', nullptr, video.out());
    VIPixelBufferCreate(nullptr, width, height, 32, nullptr, colors.out());
    // Uses the buffer's own bytes per row, which may exceed 1920 * 2, so padding is filled as
    // well.
    std::memset(VIPixelBufferGetBaseAddress(video), 100, VIPixelBufferGetBytesPerRow(video) * height);
  }
};

void Transfer(benchmark::State& state) {
  // The const covers the references, not the pixels behind them, so the conversion can still write
  // into colors.
  const Buffers buffers;
  ICMPixelConversionHelper helper;
  ICMCreatePixelConversionHelper(&helper);
  for (auto _ : state) {
    ICMCopyFromPixelBufferToPixelBufferWithHelper(buffers.video, buffers.colors, helper, 0, 0);
  }
  ICMReleasePixelConversionHelper(helper);
}
BENCHMARK(Transfer);

void Copy(benchmark::State& state) {
  const Buffers buffers;
  // Sized as the 32-bit result, 8,294,400 bytes, not as the video, which has half of that.
  const std::vector<char> source(std::size_t{width} * height * 4, 1);
  for (auto _ : state) {
    std::memcpy(VIPixelBufferGetBaseAddress(buffers.colors), source.data(), source.size());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(Copy);

#ifdef HAS_YARDSTICK
void Yardstick(benchmark::State& state) {
  const Buffers buffers;
  for (auto _ : state) {
    libyuv::UYVYToARGB(static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(buffers.video)),
                       width * 2, static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(buffers.colors)),
                       width * 4, width, height);
  }
}
BENCHMARK(Yardstick);
#endif

}  // namespace
