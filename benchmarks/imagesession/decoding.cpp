// Frames of 1080p through a decompression session, beside the same frames through their codec alone. At most
// 1.1 times as long.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "host/grevel.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"

namespace {

// Decodes the same ten 'rle ' frames through a decompression session and through a decompression
// sequence. Film paints and compresses them in its constructor, and keeps them with the
// description that both ways need to begin. The argument tells whether frames may be stored as
// differences from the one before. Such frames make sense only in order, so each pass goes through
// the film from its first frame, and one pass stands for ten frames.
constexpr Rect bounds{0, 0, 1080, 1920};

// Bars, and a square that is somewhere else in each frame.
struct Film {
  explicit Film(bool hasDifferences) {
    KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0);
    SetGWorld(world, nullptr);
    EraseRect(&bounds);
    for (std::int16_t i = 0; i < 960; ++i) {
      const RGBColor color{static_cast<std::uint16_t>(i * 68), static_cast<std::uint16_t>(i * 911), 0x8000};
      const Rect bar{0, static_cast<std::int16_t>(2 * i), 1080, static_cast<std::int16_t>(2 * i + 2)};
      RGBForeColor(&color);
      PaintRect(&bar);
    }
    ICMSequence sequence = nullptr;
    // A temporal quality of 0 makes each frame stand by itself; 1024 allows differences. With a
    // key frame rate of 1000, ten frames are too few to force another key frame after the first.
    CompressSequenceBegin(&sequence, GetPortPixMap(world), nullptr, nullptr, nullptr, 32, 'rle ', anyCodec,
                          1024, hasDifferences ? 1024 : 0, 1000, nullptr, frameBecomesPrevious,
                          description());
    for (std::int16_t i = 0; i < 10; ++i) {
      // Moves 50 down and 90 right each time; the last square ends at 650 and 1010, well within
      // the picture. Earlier squares are not erased, so a frame differs from the one before by one
      // new square.
      const Rect square{static_cast<std::int16_t>(50 * i), static_cast<std::int16_t>(90 * i),
                        static_cast<std::int16_t>(50 * i + 200), static_cast<std::int16_t>(90 * i + 200)};
      const RGBColor color{static_cast<std::uint16_t>(i * 6000), 0, 0};
      RGBForeColor(&color);
      PaintRect(&square);
      // Room for five bytes per pixel, 10,368,000 in all, more than the four of the source. It is
      // cut to the real size below, because both benchmarks pass frame.size() on.
      std::vector<char> data(std::size_t{1920} * 1080 * 5);
      std::int32_t size = 0;
      std::uint8_t similarity;
      CompressSequenceFrame(sequence, GetPortPixMap(world), nullptr, frameBecomesPrevious, data.data(), &size,
                            &similarity, nullptr);
      data.resize(static_cast<std::size_t>(size));
      frames.push_back(std::move(data));
    }
    CDSequenceEnd(sequence);
  }
  ~Film() { DisposeGWorld(world); }
  Film(const Film&) = delete;
  Film& operator=(const Film&) = delete;
  ImageDescriptionHandle description() const {
    return reinterpret_cast<ImageDescriptionHandle>(Handle{handle});
  }

  GWorldPtr world = nullptr;
  // Made before the constructor's body runs, although declared below it, so CompressSequenceBegin
  // gets a valid handle.
  const OwnedHandle handle{QRMemNewHandleClear(sizeof(ImageDescription))};
  std::vector<std::vector<char>> frames;
};

void ThroughSession(benchmark::State& state) {
  const Film film(state.range(0));
  // Left empty: no callback is given, so no time goes into handling the decoded frames here.
  const ICMDecompressionTrackingCallbackRecord tracking{};
  Owned<ICMDecompressionSessionRef> session;
  ICMDecompressionSessionCreate(nullptr, film.description(), nullptr, nullptr, &tracking, session.out());
  for (auto _ : state) {
    for (const auto& frame : film.frames) {
      ICMDecompressionSessionDecodeFrame(session, frame.data(), frame.size(), nullptr, nullptr, nullptr);
    }
  }
}
BENCHMARK(ThroughSession)->ArgName("differences")->Arg(0)->Arg(1);

void ThroughCodec(benchmark::State& state) {
  const Film film(state.range(0));
  ICMSequence sequence = nullptr;
  DecompressSequenceBegin(&sequence, film.description(), film.world, nullptr, nullptr, nullptr, copyMode,
                          nullptr, 0, 0x200, anyCodec);
  for (auto _ : state) {
    for (const auto& frame : film.frames) {
      DecompressSequenceFrameS(sequence, frame.data(), static_cast<std::int32_t>(frame.size()),
                               frameUpdatesNoScreen, nullptr, nullptr);
    }
  }
  CDSequenceEnd(sequence);
}
BENCHMARK(ThroughCodec)->ArgName("differences")->Arg(0)->Arg(1);

}  // namespace
