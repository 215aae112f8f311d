// A frame of 640 x 480 pixels on its way into a window: straight into the window's port, and into a movie
// view with its controller. The second may take a tenth longer.
#include <benchmark/benchmark.h>

#include <vector>

#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

constexpr std::int16_t width = 640, height = 480, barHeight = 16;
constexpr TimeValue duration = 300;

// A window, and a movie of two such frames that lie in memory.
class WindowWithMovie {
 public:
  WindowWithMovie() {
    EnterMovies();
    // The content has room for the controller below the picture: 480 + 16 = 496 rows, from 60 to
    // 556, and columns from 60 to 700.
    const Rect content{60, 60, 60 + height + barHeight, 60 + width};
    CreateNewWindow(documentWindow, windowHasStandardHandler | windowIsCompositing, &content, &window);
    ShowWindow(window);
    movie = NewMovie(newMovieActive);
    const Track track = NewMovieTrack(movie, width << 16, height << 16, 0);
    const Handle data = QRMemNewHandle(0);
    OwnedHandle reference;
    QRMemPtrToHand(&data, reference.out(), sizeof data);
    const Media media = NewTrackMedia(track, 'vide', 600, reference, 'hndl');
    const OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
    ImageDescription& image = *reinterpret_cast<ImageDescription*>(*Handle{description});
    image.size = sizeof image;
    image.codec = 'raw ';
    image.width = width;
    image.height = height;
    image.depth = 32;
    BeginMediaEdits(media);
    // Each shade fills one frame of 4 * 640 * 480 = 1,228,800 bytes. The vector lives for one turn
    // only, so the sample has to be added within it.
    for (const char shade : {'\x40', '\x80'}) {
      const std::vector<char> pixels(std::size_t{4} * width * height, shade);
      AddMediaSample2(media, pixels.data(), static_cast<Size>(pixels.size()), duration, 0,
                      reinterpret_cast<SampleDescriptionHandle>(Handle{description}), 1, 0, nullptr);
    }
    EndMediaEdits(media);
    // Both samples of 300 units, hence 600, at a rate of 1 in 16.16 fixed point.
    InsertMediaIntoTrack(track, 0, 0, 2 * duration, 0x10000);
  }
  // The window goes first: a view in it still refers to the movie, and has to be gone before that
  // is disposed of.
  ~WindowWithMovie() {
    DisposeWindow(window);
    DisposeMovie(movie);
    ExitMovies();
  }
  WindowWithMovie(const WindowWithMovie&) = delete;
  WindowWithMovie& operator=(const WindowWithMovie&) = delete;

  // Only moves the time, from 0 to 300 and back. Drawing is left to the caller, who does it with
  // MoviesTask or through the controller, and that is the difference to be measured.
  void goToNext() { SetMovieTimeValue(movie, time_ = duration - time_); }

  WindowRef window = nullptr;
  Movie movie;

 private:
  TimeValue time_ = 0;
};

void FrameInAPort(benchmark::State& state) {
  WindowWithMovie shown;
  SetMovieGWorld(shown.movie, GetWindowPort(shown.window), nullptr);
  for (auto _ : state) {
    shown.goToNext();
    MoviesTask(shown.movie, 0);
  }
}
BENCHMARK(FrameInAPort)->Unit(benchmark::kMicrosecond);

void FrameInAView(benchmark::State& state) {
  WindowWithMovie shown;
  UXViewRef view = nullptr;
  UXMovieViewCreate(shown.movie, movieViewShowsController | movieViewIsServed, &view);
  // The frame takes in the bar as well, 640 x 496, and so fills the content of the window.
  const UXRect frame{{0, 0}, width, height + barHeight};
  UXViewAddSubview(UXViewGetRoot(shown.window), view);
  UXViewSetFrame(view, &frame);
  // The window's root view holds the view from here on, so the creator's reference can go; the
  // view lives until the window is disposed of.
  UXViewRelease(view);
  // A tenth of a second for the events that showing the window and placing the view have caused,
  // so that they do not fall into the measured loop.
  RunEventLoop(0.1);
  const ComponentInstance controller = UXMovieViewGetMovieController(view);
  for (auto _ : state) {
    shown.goToNext();
    // Here the controller gives the movie its time, in place of a direct MoviesTask.
    MCIdle(controller);
  }
}
BENCHMARK(FrameInAView)->Unit(benchmark::kMicrosecond);

}  // namespace
