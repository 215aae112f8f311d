// A frame of 1920 x 1080 pixels on its way out of a movie: into a port, into a visual context by either
// compositor, and beside that one copy of its bytes.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "host/grevel.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"

namespace {

constexpr std::int16_t width = 1920, height = 1080;
// Four bytes for each pixel of 32 bits: 4 * 1920 * 1080 makes 8,294,400 bytes a frame.
constexpr std::size_t frameSize = std::size_t{4} * width * height;

// A movie of two such frames that lie in memory.
class LargeMovie {
 public:
  LargeMovie() {
    EnterMovies();
    // A Rect goes top, left, bottom, right, so the height stands before the width.
    const Rect bounds{0, 0, height, width};
    KMNewGWorld(&port, 32, &bounds, nullptr, nullptr, 0);
    SetGWorld(port, nullptr);
    movie = NewMovie(newMovieActive);
    const Track track = NewMovieTrack(movie, width << 16, height << 16, 0);
    const Handle data = QRMemNewHandle(0);
    Handle reference = nullptr;
    // The data reference is a handle that holds another handle: `sizeof data` copies the pointer
    // itself, not what it leads to. With 'hndl' the media then keeps its samples in that memory,
    // and no disk takes part in the measurement.
    QRMemPtrToHand(&data, &reference, sizeof data);
    const Media media = NewTrackMedia(track, 'vide', 600, reference, 'hndl');
    const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
    ImageDescription& image = *reinterpret_cast<ImageDescription*>(*Handle{description});
    image.size = sizeof image;
    image.codec = 'raw ';
    image.width = width;
    image.height = height;
    image.depth = 32;
    BeginMediaEdits(media);
    // Two shades, so that going from one sample to the other changes the picture. Each lasts 300
    // of the media's 600 units a second.
    for (const char shade : {'\x40', '\x80'}) {
      const std::vector<char> pixels(frameSize, shade);
      AddMediaSample2(media, pixels.data(), frameSize, 300, 0,
                      reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr);
    }
    EndMediaEdits(media);
    // 600 units cover both samples; 0x10000 is a rate of 1 in 16.16 fixed point.
    InsertMediaIntoTrack(track, 0, 0, 600, 0x10000);
  }
  // The movie goes before the port that it draws into, and the port stops being the current one
  // before it is disposed of.
  ~LargeMovie() {
    DisposeMovie(movie);
    SetGWorld(nullptr, GetMainDevice());
    DisposeGWorld(port);
    ExitMovies();
  }
  LargeMovie(const LargeMovie&) = delete;
  LargeMovie& operator=(const LargeMovie&) = delete;

  void showNext() {
    // Goes 0, 300, 0 and so on, so each call lands on the other frame and there is something new
    // to draw.
    SetMovieTimeValue(movie, time_ = 300 - time_);
    MoviesTask(movie, 0);
  }

  Movie movie;
  GWorldPtr port = nullptr;

 private:
  TimeValue time_ = 0;
};

void IntoAPort(benchmark::State& state) {
  LargeMovie movie;
  for (auto _ : state) movie.showNext();
}
BENCHMARK(IntoAPort)->Unit(benchmark::kMillisecond);

void IntoAContext(benchmark::State& state) {
  LargeMovie movie;
  Owned<KMVisualContext> context;
  KMPixelBufferContextCreate(nullptr, nullptr, context.out());
  SetMovieVisualContext(movie.movie, context);
  const auto compositor = static_cast<std::uint32_t>(state.range());
  KMSetMovieProperty(movie.movie, 'visu', 'cmpf', sizeof compositor, &compositor);
  for (auto _ : state) {
    movie.showNext();
    // Declared within the loop, so that each image is given up before the next turn and the time
    // for that counts too.
    Owned<VIPixelBufferRef> image;
    KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out());
    if (!image) state.SkipWithError("no image");
  }
}
BENCHMARK(IntoAContext)->ArgName("compositor")->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

void OneCopy(benchmark::State& state) {
  // Both vectors are filled here, so the first touch of their memory falls outside the measured
  // loop.
  std::vector<char> from(frameSize, 'a'), to(frameSize);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), frameSize);
    // Nobody reads the copy; without these two calls the compiler could drop it.
    benchmark::DoNotOptimize(to.data());
    benchmark::ClobberMemory();
  }
}
BENCHMARK(OneCopy)->Unit(benchmark::kMillisecond);

}  // namespace
