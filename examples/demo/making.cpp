// A short movie: a ball that jumps over hills, a round window that stands askew and lets them shine through, a
// caption, and a tone for each jump.
#include <host/fixed.h>
#include <host/grevel.h>
#include <kinemo/calls/media_handler.h>

#include <cmath>
#include <string>
#include <vector>

#include "movie.h"

namespace {

constexpr TimeScale scale = 600;
constexpr int jumps = 5, picturesASecond = 25;
// 600 / 25 gives 24 units for a frame, and 5 * 600 gives 3000 for the movie, which makes 125
// frames. A jump lasts one second, as does each tone. The scale should stay divisible by the frame
// rate, since the division drops any remainder.
constexpr TimeValue frameDuration = scale / picturesASecond, movieDuration = jumps * scale;
constexpr Fixed one = fixedOne;
constexpr std::uint32_t lossless = 0x400;
constexpr std::int16_t width = 640, height = 360, windowSize = 180;
constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF}, half{0x9000, 0x9000, 0x9000}, black{},
    sky{0x8800, 0xC800, 0xF800}, sun{0xFFFF, 0xE800, 0x9000}, farHills{0x6800, 0xB000, 0xA000},
    grass{0x3800, 0x9000, 0x4800}, shadow{0x2C00, 0x7800, 0x3C00}, ballColor{0xE800, 0x3800, 0x2800},
    shine{0xF800, 0x8800, 0x7000}, glass{0x2800, 0x3000, 0xA000}, moon{0xFFFF, 0xF000, 0xB000};

void paint(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  PaintRect(&rect);
}
// Takes the middle from left to right, but the upper edge from top to bottom. Each edge is rounded
// by itself.
void paintOval(double middle, double top, double width, double height, const RGBColor& color) {
  const Rect rect = rectOf(std::lround(top), std::lround(middle - width / 2), std::lround(top + height),
                           std::lround(middle + width / 2));
  RGBForeColor(&color);
  PaintOval(&rect);
}

// They draw twice as large as the picture is, which makes its edges smooth. `part` runs from 0 to 1 in the course
// of the movie.
void drawLandscape(double part) {
  // Later shapes cover earlier ones, so the order runs from the sky to the shine on the ball.
  paint({0, 0, 2 * height, 2 * width}, sky);
  paintOval(1060, 60, 130, 130, sun);
  paintOval(250, 390, 900, 600, farHills);
  paintOval(1000, 430, 1100, 600, farHills);
  paintOval(640, 520, 2600, 900, grass);
  // The fraction of the current jump goes through a parabola that is 0 at both ends and 1 halfway.
  // A part of 0.1 gives a jump of 0.5 and so an altitude of 1.
  const double jump = part * jumps - std::floor(part * jumps), altitude = 4 * jump * (1 - jump);
  // The ball goes from 100 to 1180 in a picture 1280 wide. The ground follows the round hill: 590
  // in the middle, and about 36 further down at the start and the end.
  const double middle = 100 + part * 1080, ground = 590 + std::pow(middle / 640 - 1, 2) * 50;
  // The shadow stays on the ground and shrinks from 110 by 24 to 60 by 14 while the ball rises.
  paintOval(middle, ground - 12, 110 - 50 * altitude, 24 - 10 * altitude, shadow);
  const double top = ground - 110 - 330 * altitude;
  paintOval(middle, top, 110, 110, ballColor);
  paintOval(middle - 18, top + 16, 36, 28, shine);
}
void drawWindow(double part) {
  paint({0, 0, 2 * windowSize, 2 * windowSize}, glass);
  const double size = 60 + part * 220;
  // In the doubled picture windowSize is the middle, so the moon grows from 60 to 280 around that
  // point.
  paintOval(windowSize, windowSize - size / 2, size, size, moon);
}
// How much is seen of the window: half of it, where it is round.
void drawShape(double) {
  paint({0, 0, 2 * windowSize, 2 * windowSize}, black);
  // Red becomes the alpha in setAlpha: 0x90 of 0xFF inside the circle, and 0 in the corners. A
  // margin of 4 doubled pixels keeps the edge inside the picture.
  paintOval(windowSize, 4, 2 * windowSize - 8, 2 * windowSize - 8, half);
}

// A picture that is drawn twice as large.
class SmoothPicture {
 public:
  SmoothPicture(std::int16_t width, std::int16_t height)
      : large_(2 * width, 2 * height), small_(width, height), bounds_{0, 0, height, width} {}

  // The pixels that come back belong to this object, and the next call draws over them. Whoever
  // needs two pictures at once needs two objects, as addPictures does for picture and shape.
  PixMapHandle draw(void (*draw)(double part), double part) {
    const PixMapHandle from = GetPortPixMap(large_.world()), to = GetPortPixMap(small_.world());
    SetGWorld(large_.world(), nullptr);
    draw(part);
    SetGWorld(small_.world(), nullptr);
    // CopyBits tints what it copies with the foreground color, and black leaves the colors as they
    // are.
    RGBForeColor(&black);
    CopyBits(*from, *to, &(*from)->bounds, &bounds_, copyMode | ditherMode, nullptr);
    return to;
  }
  const Rect& bounds() const { return bounds_; }

 private:
  const easy::Canvas large_, small_;
  const Rect bounds_;
};

// Pixels are alpha, red, green and blue, a byte each.
void setAlpha(PixMapHandle pixels, PixMapHandle shape) {
  // Both must have the same size, as the bounds of the first serve for both. Rows are found by the
  // row bytes of each, since a row may be longer than its pixels.
  const Rect& bounds = (*pixels)->bounds;
  for (int row = 0; row < bounds.bottom; ++row) {
    char* const to = GetPixBaseAddr(pixels) + row * KMGetPixMapHandleRowBytes(pixels);
    const char* const from = GetPixBaseAddr(shape) + row * KMGetPixMapHandleRowBytes(shape);
    for (int i = 0; i < 4 * bounds.right; i += 4) to[i] = from[i + 1];
  }
}

Track addPictures(const easy::NewMovie& movie, std::int16_t width, std::int16_t height,
                  void (*draw)(double part), void (*drawShape)(double part) = nullptr) {
  const Track track = easy::newTrack(movie, 'vide', width, height, scale, movie.path());
  const OwnedHandle description(NewHandle(0));
  SmoothPicture picture(width, height), shape(width, height);
  // The shape is the same for the whole movie and is drawn once. Its alpha has to go into every
  // frame again, because each draw replaces the pixels.
  const PixMapHandle alpha = drawShape ? shape.draw(drawShape, 0) : nullptr;
  // The part runs from 0 to 2976 / 3000, so it stays just below 1.
  for (TimeValue time = 0; time < movieDuration; time += frameDuration) {
    const PixMapHandle pixels = picture.draw(draw, static_cast<double>(time) / movieDuration);
    if (alpha) setAlpha(pixels, alpha);
    constexpr OSType codec = 'rle ';
    std::int32_t most = 0;
    // The buffer is made for the worst case. How much of it was used is in the description after
    // compression, and just that much goes into the movie.
    GetMaxCompressionSize(pixels, &picture.bounds(), 0, lossless, codec, nullptr, &most);
    std::string data(static_cast<std::size_t>(most), 0);
    const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
    easy::check(CompressImage(pixels, &picture.bounds(), lossless, codec, image, data.data()));
    const auto size = static_cast<std::size_t>((*image)->dataSize);
    easy::addSamples(track, description, data.data(), size, frameDuration, 1, movie.path());
  }
  return track;
}

Track addCaption(const easy::NewMovie& movie, const std::string& text) {
  const Track track = easy::newTrack(movie, 'text', width, 40, scale, movie.path());
  TextDescription look{};
  look.alignment = alignTextCenter;
  // This has to be the color that arrange makes transparent, or a bar would show behind the
  // letters.
  look.background = sky;
  look.color = white;
  look.fontSize = 28;
  look.face = boldFace;
  easy::addText(track, look, text, movieDuration, movie.path());
  return track;
}

// A soft tone when the ball leaves the ground, each higher than the one before.
void addTones(const easy::NewMovie& movie) {
  constexpr int rate = 44100;
  constexpr double pitches[jumps] = {261.6, 329.6, 392.0, 440.0, 523.3};
  std::vector<Big<std::int16_t>> levels;
  for (const double pitch : pitches) {
    for (int i = 0; i < rate; ++i) {
      const double time = double(i) / rate, phase = 6.2832 * pitch * time;
      // Rises within 5 milliseconds and then fades. The last factor brings it to nearly 0 at the
      // end of the second, so that neither end clicks.
      const double loudness = std::min(time * 200, 1.0) * std::exp(-5 * time) * (1 - time);
      // The three sines add up to at most 1.375, so a level stays within 8250 and fits into 16
      // bits.
      levels.push_back(static_cast<std::int16_t>(
          6000 * loudness * (std::sin(phase) + std::sin(2 * phase) / 4 + std::sin(3 * phase) / 8)));
    }
  }
  SoundDescription sound{};
  sound.size = sizeof sound;
  sound.format = 'twos';
  sound.channelCount = 1;
  sound.sampleSize = 16;
  // The rate is a fixed-point number with 16 bits behind the point. 44100 << 16 is too large for a
  // signed 32-bit number, hence the unsigned one.
  sound.sampleRate = std::uint32_t{rate} << 16;
  // The time scale of the track is the sample rate, so each sample lasts one unit.
  easy::addSamples(easy::newTrack(movie, 'soun', 0, 0, rate, movie.path()), sound, levels.data(),
                   2 * levels.size(), 1, static_cast<std::int32_t>(levels.size()), movie.path());
}

void arrange(const easy::NewMovie& movie) {
  addPictures(movie, width, height, drawLandscape);
  const Track window = addPictures(movie, windowSize, windowSize, drawWindow, drawShape),
              caption = addCaption(movie, "Made by a program");
  addTones(movie);

  // The window is round and stands askew, and half of it is what lies behind.
  MatrixRecord matrix;
  SetIdentityMatrix(&matrix);
  // Scaling comes before rotation, which makes the circle an ellipse that leans. Both leave the
  // center at 90, 90, and the translation then brings it to 450, 150.
  ScaleMatrix(&matrix, 5 * one / 4, 3 * one / 4, windowSize / 2 * one, windowSize / 2 * one);
  RotateMatrix(&matrix, 30 * one, windowSize / 2 * one, windowSize / 2 * one);
  TranslateMatrix(&matrix, 360 * one, 60 * one);
  SetTrackMatrix(window, &matrix);
  // Lower layers lie further in front, so the caption at -2 comes before the window at -1.
  SetTrackLayer(window, -1);
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(window)), straightAlphaMode, &black);

  // Only the letters are seen of the caption.
  SetIdentityMatrix(&matrix);
  // With its height of 40 the caption ends at 352, 8 above the lower edge.
  TranslateMatrix(&matrix, 0, 312 * one);
  SetTrackMatrix(caption, &matrix);
  SetTrackLayer(caption, -2);
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(caption)), transparentMode, &sky);
}

}  // namespace

void makeMovie(const std::string& path) {
  easy::NewMovie movie(path);
  arrange(movie);
  movie.save();
}
