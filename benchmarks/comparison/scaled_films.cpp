// Frames of 1080p films in windows of another size, beside the bilinear scaling of libswscale.
#if __has_include(<libswscale/swscale.h>)
extern "C" {
#include <libavutil/pixfmt.h>
#include <libswscale/swscale.h>
}

#include <vector>

#include "benchmarks/comparison/comparison.h"
#include "benchmarks/comparison/film.h"
#include "host/grevel/owned_world.h"
#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"

namespace {

// Draws a 1080p film into a world of another size and times each frame, beside sws_scale doing the
// conversion and bilinear scaling alone. showFrame takes the bytes of a pixel buffer as both
// samples of a film and moves between them, while scaleByHand works on plain arrays. Both derive
// the width from the rows in the same way, so they fill equally many pixels.
constexpr std::int16_t width = 1920, height = 1080;

// Two frames as decoders deliver them, shown in turn.
double showFrame(int rows) {
  constexpr OSType format = 'y420';
  constexpr Rect all{0, 0, height, width};
  // Multiplies before it divides, as 1920 / 1080 would be cut to 1: 720 rows give 1280 columns,
  // 1440 give 2560.
  const Rect window{0, 0, static_cast<std::int16_t>(rows), static_cast<std::int16_t>(rows * width / height)};
  Owned<VIPixelBufferRef> buffer;
  VIPixelBufferCreate(nullptr, width, height, format, nullptr, buffer.out());
  GWorldPtr source = nullptr, port = nullptr;
  // This world draws on the buffer's own memory. The buffer is declared first and therefore
  // released after it.
  KMNewGWorldFromPtr(&source, format, &all, nullptr, nullptr, 0, VIPixelBufferGetBaseAddress(buffer),
                     static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer)));
  NewGWorld(&port, 32, &window, nullptr, nullptr, 0);
  const OwnedWorld ownedSource(source), ownedPort(port);
  ImageDescriptionHandle description = nullptr;
  MakeImageDescriptionForPixMap(GetPortPixMap(source), &description);
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  const auto* const pixels = static_cast<const char*>(VIPixelBufferGetBaseAddress(buffer));
  // The description made from the pixel map tells how many bytes a frame has.
  const std::string frame(pixels, static_cast<std::size_t>(+(*description)->dataSize));

  constexpr TimeValue duration = 100;
  const Film film('vide', width, height);
  BeginMediaEdits(film.media);
  for (int i = 0; i < 2; ++i) film.add(frame, duration, owned);
  EndMediaEdits(film.media);
  film.play();
  SetMovieGWorld(film.movie, port, nullptr);
  SetMovieBox(film.movie, &window);
  TimeValue time = 0;
  return costOf([&] {
    time = duration - time;
    SetMovieTimeValue(film.movie, time);
    MoviesTask(film.movie, 0);
  });
}

double scaleByHand(int rows) {
  const int columns = rows * width / height;
  SwsContext* const context = sws_getContext(width, height, AV_PIX_FMT_YUV420P, columns, rows,
                                             AV_PIX_FMT_BGRA, SWS_BILINEAR, nullptr, nullptr, nullptr);
  constexpr std::size_t pixels = std::size_t{width} * height;
  const std::vector<std::uint8_t> frame(pixels * 3 / 2);
  // Leaves room for 16 more pixels, 64 bytes, behind the picture.
  std::vector<std::uint8_t> window(std::size_t{4} * static_cast<std::size_t>(columns * rows + 16));
  // Full brightness first, then two color planes of a quarter of the size each: they start at
  // bytes 2073600 and 2592000 of 3110400.
  const std::uint8_t* const planes[] = {frame.data(), frame.data() + pixels, frame.data() + pixels * 5 / 4};
  const int rowBytes[] = {width, width / 2, width / 2}, newRowBytes[] = {4 * columns};
  std::uint8_t* const to[] = {window.data()};
  const double cost = costOf([&] { sws_scale(context, planes, rowBytes, 0, height, to, newRowBytes); });
  sws_freeContext(context);
  return cost;
}
const Comparison smaller("a 1080p film in a window of so many rows", 720, 2, showFrame, scaleByHand);
const Comparison larger("a 1080p film in a larger window, by rows", 1440, 2, showFrame, scaleByHand);

}  // namespace
#endif
