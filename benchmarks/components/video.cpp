// Frames of movies at 1080p, from data in memory into a world, beside the same pixels handled by plain loops.
// An uncompressed frame goes through a picture of its own, so it takes two copies, and one that is turned,
// blended or translucent takes them besides its loop.
#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

// Times how movie frames of several kinds reach a 32-bit world, with plain loops over arrays of
// the same size as a measure. Film builds a movie of two samples in memory, and its play method
// moves from one to the other so that each pass has a new picture to draw. turn and mix change how
// the track is drawn and are called before play.
constexpr std::int16_t width = 1920, height = 1080;
constexpr Rect bounds{0, 0, height, width};
constexpr std::size_t pixelCount = std::size_t{width} * height;

// Two frames that take turns.
class Film {
 public:
  explicit Film(OSType codec, std::size_t frameSize) {
    EnterMovies();
    NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
    SetGWorld(world_, nullptr);
    movie_ = NewMovie(newMovieActive);
    // Track sizes are fixed-point numbers with 16 bits of fraction, hence the shifts.
    track_ = NewMovieTrack(movie_, width << 16, height << 16, 0);
    const Handle data = data_;
    Handle reference = nullptr;
    // The reference holds the value of the handle, not its contents: the samples added below go
    // into data_ itself.
    QRMemPtrToHand(&data, &reference, sizeof data);
    const OwnedHandle owned(reference);
    media_ = NewTrackMedia(track_, 'vide', 600, reference, 'hndl');
    const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
    auto& image = *reinterpret_cast<ImageDescription*>(*Handle{description});
    image.size = sizeof image;
    image.codec = codec;
    image.width = width;
    image.height = height;
    image.depth = 32;
    // A zero here, as the cleared handle has it, would announce a color table behind the
    // description.
    image.colorTableID = -1;
    BeginMediaEdits(media_);
    // In the 32-bit frames this byte is also the alpha, so both are translucent when alpha counts.
    for (const char shade : {60, 120}) {
      const std::vector<char> frame(frameSize, shade);
      AddMediaSample2(media_, frame.data(), static_cast<Size>(frameSize), 300, 0,
                      reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr);
    }
    EndMediaEdits(media_);
    // Two samples of 300 units make the 600 that are inserted, one second at normal speed.
    InsertMediaIntoTrack(track_, 0, 0, 600, 0x10000);
    SetMovieGWorld(movie_, world_, nullptr);
  }
  ~Film() {
    // The movie goes first because it draws into the world, and the port is set to another before
    // the world is disposed of.
    DisposeMovie(movie_);
    SetGWorld(nullptr, GetMainDevice());
    DisposeGWorld(world_);
    ExitMovies();
  }
  Film(const Film&) = delete;
  Film& operator=(const Film&) = delete;

  void turn(int degrees) {
    MatrixRecord matrix = identityMatrix;
    // Turns about the center of the picture, starting from the identity, so a second call replaces
    // the first instead of adding to it.
    RotateMatrix(&matrix, degrees * 0x10000, width / 2 * 0x10000, height / 2 * 0x10000);
    SetTrackMatrix(track_, &matrix);
  }
  void mix(std::int32_t mode) {
    // The weight for blendMode, about half for each color.
    constexpr RGBColor half{0x8000, 0x8000, 0x8000};
    MediaSetGraphicsMode(GetMediaHandler(media_), mode, &half);
  }
  void play(benchmark::State& state) {
    for (int i = 0; i < 2; ++i) showNext();  // the first ones need new memory
    for (auto _ : state) showNext();
    // Asked after the loop, to stay out of the measured time.
    if (GetMoviesError() != noErr) state.SkipWithError("not drawn");
  }

 private:
  void showNext() {
    time_ = 300 - time_;
    SetMovieTimeValue(movie_, time_);
    MoviesTask(movie_, 0);
  }

  // Holds the samples. As a member it is released after the destructor's body, when the movie is
  // already gone.
  const OwnedHandle data_{QRMemNewHandle(0)};
  GWorldPtr world_ = nullptr;
  Movie movie_ = nullptr;
  Track track_ = nullptr;
  Media media_ = nullptr;
  TimeValue time_ = 0;
};

void copy(benchmark::State& state) {
  // Two sources by turns, like the two samples of a film, so that a pass does not reread the 8 MB
  // just copied.
  const std::vector<std::uint32_t> frames[] = {std::vector<std::uint32_t>(pixelCount, 7),
                                               std::vector<std::uint32_t>(pixelCount, 8)};
  std::vector<std::uint32_t> to(pixelCount);
  bool isSecond = false;
  for (auto _ : state) {
    std::memcpy(to.data(), frames[isSecond].data(), 4 * pixelCount);
    isSecond = !isSecond;
    benchmark::ClobberMemory();
  }
}
BENCHMARK(copy)->Unit(benchmark::kMicrosecond);

void uncompressedFrame(benchmark::State& state) { Film('raw ', 4 * pixelCount).play(state); }
BENCHMARK(uncompressedFrame)->Unit(benchmark::kMicrosecond);
void videoFrame(benchmark::State& state) { Film('2vuy', 2 * pixelCount).play(state); }
BENCHMARK(videoFrame)->Unit(benchmark::kMicrosecond);

// Each pixel from where it comes from, in constant steps.
void turnedByPlainLoop(benchmark::State& state) {
  const std::vector<std::uint32_t> from(pixelCount, 7);
  std::vector<std::uint32_t> to(pixelCount);
  // In units of 1/65536: 56756 is 0.866 and 32768 is 0.5.
  constexpr int cosine = 56756, sine = 32768;  // of 30 degrees
  for (auto _ : state) {
    for (int v = 0; v < height; ++v) {
      std::uint32_t* const row = &to[static_cast<std::size_t>(v) * width];
      int x = (v - height / 2) * sine - width / 2 * cosine + width / 2 * 0x10000;
      int y = (v - height / 2) * cosine + width / 2 * sine + height / 2 * 0x10000;
      for (int h = 0; h < width; ++h, x += cosine, y -= sine) {
        // The shift rounds down, so a position just left of 0 becomes -1 and is skipped instead of
        // counting as column 0.
        const int column = x >> 16, line = y >> 16;
        if (column >= 0 && column < width && line >= 0 && line < height) row[h] = from[line * width + column];
      }
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(turnedByPlainLoop)->Unit(benchmark::kMicrosecond);

void turnedFrame(benchmark::State& state) {
  Film film('raw ', 4 * pixelCount);
  film.turn(30);
  film.play(state);
}
BENCHMARK(turnedFrame)->Unit(benchmark::kMicrosecond);

void mixedByPlainLoop(benchmark::State& state) {
  const std::vector<std::uint8_t> from(4 * pixelCount, 7);
  std::vector<std::uint8_t> to(4 * pixelCount);
  for (auto _ : state) {
    for (std::size_t i = 0; i < from.size(); i += 4) {
      const int alpha = from[i];
      for (std::size_t k = 1; k < 4; ++k) {
        // Adding 128 rounds the division by 256. With alpha 128, 200 over 100 gives 38428 / 256,
        // so 150. The first byte of each pixel in the target stays as it is.
        to[i + k] = static_cast<std::uint8_t>((from[i + k] * alpha + to[i + k] * (255 - alpha) + 128) / 256);
      }
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(mixedByPlainLoop)->Unit(benchmark::kMicrosecond);

void translucentFrame(benchmark::State& state) {
  Film film('raw ', 4 * pixelCount);
  film.mix(straightAlphaMode);
  film.play(state);
}
BENCHMARK(translucentFrame)->Unit(benchmark::kMicrosecond);

void blendedFrame(benchmark::State& state) {
  Film film('raw ', 4 * pixelCount);
  film.mix(blendMode);
  film.play(state);
}
BENCHMARK(blendedFrame)->Unit(benchmark::kMicrosecond);

}  // namespace
