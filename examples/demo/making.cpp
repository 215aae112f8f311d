// A short movie: a ball that jumps over hills, a round window that stands askew and lets them shine through, a
// caption, and a tone for each jump.
#include <host/fixed.h>
#include <host/grevel.h>
#include <host/memory.h>
#include <kinemo/calls/media_handler.h>
#include <kinemo/kinemo.h>

#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "movie.h"

namespace {

constexpr TimeScale scale = 600;
constexpr int jumps = 5, picturesASecond = 25;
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
void paintOval(double middle, double top, double width, double height, const RGBColor& color) {
  const auto side = [](double place) { return static_cast<std::int16_t>(std::lround(place)); };
  const Rect rect{side(top), side(middle - width / 2), side(top + height), side(middle + width / 2)};
  RGBForeColor(&color);
  PaintOval(&rect);
}

// They draw twice as large as the picture is, which makes its edges smooth. `part` runs from 0 to 1 in the course
// of the movie.
void drawLandscape(double part) {
  paint({0, 0, 2 * height, 2 * width}, sky);
  paintOval(1060, 60, 130, 130, sun);
  paintOval(250, 390, 900, 600, farHills);
  paintOval(1000, 430, 1100, 600, farHills);
  paintOval(640, 520, 2600, 900, grass);
  const double jump = part * jumps - std::floor(part * jumps), altitude = 4 * jump * (1 - jump);
  const double middle = 100 + part * 1080, ground = 590 + std::pow(middle / 640 - 1, 2) * 50;
  paintOval(middle, ground - 12, 110 - 50 * altitude, 24 - 10 * altitude, shadow);
  const double top = ground - 110 - 330 * altitude;
  paintOval(middle, top, 110, 110, ballColor);
  paintOval(middle - 18, top + 16, 36, 28, shine);
}
void drawWindow(double part) {
  paint({0, 0, 2 * windowSize, 2 * windowSize}, glass);
  const double size = 60 + part * 220;
  paintOval(windowSize, windowSize - size / 2, size, size, moon);
}
// How much is seen of the window: half of it, where it is round.
void drawShape(double) {
  paint({0, 0, 2 * windowSize, 2 * windowSize}, black);
  paintOval(windowSize, 4, 2 * windowSize - 8, 2 * windowSize - 8, half);
}

// A picture that is drawn twice as large.
class SmoothPicture {
 public:
  SmoothPicture(std::int16_t width, std::int16_t height)
      : large_(2 * width, 2 * height), small_(width, height), bounds_{0, 0, height, width} {}

  PixMapHandle draw(void (*draw)(double part), double part) {
    const PixMapHandle from = GetPortPixMap(large_.world()), to = GetPortPixMap(small_.world());
    SetGWorld(large_.world(), nullptr);
    draw(part);
    SetGWorld(small_.world(), nullptr);
    RGBForeColor(&black);
    CopyBits(*from, *to, &(*from)->bounds, &bounds_, copyMode | ditherMode, nullptr);
    return to;
  }
  const Rect& bounds() const { return bounds_; }

 private:
  const easy::Canvas large_, small_;
  const Rect bounds_;
};

Track newTrack(Movie movie, OSType type, int width, int height, TimeScale timeScale = scale) {
  Track track = NewMovieTrack(movie, width * one, height * one, 0x100);
  NewTrackMedia(track, type, timeScale, nullptr, 0);  // its data goes into the movie's file
  return track;
}

// Adds one sample, or several of the same duration, and answers whether that worked.
bool addSample(Media media, const std::string& data, TimeValue duration, Handle description,
               std::int32_t count = 1) {
  return AddMediaSample2(media, data.data(), static_cast<Size>(data.size()), duration, 0,
                         reinterpret_cast<SampleDescriptionHandle>(description), count, 0, nullptr) == noErr;
}

template <typename Description>
Description& clearedIn(Handle description) {
  auto& record = *reinterpret_cast<Description*>(*description);
  std::memset(static_cast<void*>(&record), 0, sizeof record);
  record.size = sizeof record;
  return record;
}

// Pixels are alpha, red, green and blue, a byte each.
void setAlpha(PixMapHandle pixels, PixMapHandle shape) {
  const Rect& bounds = (*pixels)->bounds;
  for (int row = 0; row < bounds.bottom; ++row) {
    char* const to = GetPixBaseAddr(pixels) + row * KMGetPixMapHandleRowBytes(pixels);
    const char* const from = GetPixBaseAddr(shape) + row * KMGetPixMapHandleRowBytes(shape);
    for (int i = 0; i < 4 * bounds.right; i += 4) to[i] = from[i + 1];
  }
}

Track addPictures(Movie movie, std::int16_t width, std::int16_t height, void (*draw)(double part),
                  void (*drawShape)(double part) = nullptr) {
  Track track = newTrack(movie, 'vide', width, height);
  Media media = GetTrackMedia(track);
  const OwnedHandle description(NewHandle(0));
  SmoothPicture picture(width, height), shape(width, height);
  const PixMapHandle alpha = drawShape ? shape.draw(drawShape, 0) : nullptr;
  bool isGood = BeginMediaEdits(media) == noErr;
  for (TimeValue time = 0; time < movieDuration && isGood; time += frameDuration) {
    const PixMapHandle pixels = picture.draw(draw, static_cast<double>(time) / movieDuration);
    if (alpha) setAlpha(pixels, alpha);
    constexpr OSType codec = 'rle ';
    std::int32_t most = 0;
    GetMaxCompressionSize(pixels, &picture.bounds(), 0, lossless, codec, nullptr, &most);
    std::string data(static_cast<std::size_t>(most), 0);
    const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
    isGood = CompressImage(pixels, &picture.bounds(), lossless, codec, image, data.data()) == noErr;
    if (isGood) data.resize(static_cast<std::size_t>((*image)->dataSize));
    isGood = isGood && addSample(media, data, frameDuration, description);
  }
  EndMediaEdits(media);
  return isGood && InsertMediaIntoTrack(track, 0, 0, movieDuration, one) == noErr ? track : nullptr;
}

Track addCaption(Movie movie, const std::string& text) {
  Track track = newTrack(movie, 'text', width, 40);
  Media media = GetTrackMedia(track);
  const OwnedHandle handle(KMNewHandle(sizeof(TextDescription), nullptr));
  auto& description = clearedIn<TextDescription>(handle);
  description.type = 'text';
  description.alignment = alignTextCenter;
  description.background = sky;
  description.color = white;
  description.fontSize = 28;
  description.face = boldFace;
  BeginMediaEdits(media);
  const bool isGood =
      addSample(media, std::string{'\0', static_cast<char>(text.size())} + text, movieDuration, handle);
  EndMediaEdits(media);
  return isGood && InsertMediaIntoTrack(track, 0, 0, movieDuration, one) == noErr ? track : nullptr;
}

// A soft tone when the ball leaves the ground, each higher than the one before.
Track addTones(Movie movie) {
  constexpr int rate = 44100;
  constexpr double pitches[jumps] = {261.6, 329.6, 392.0, 440.0, 523.3};
  std::vector<Big<std::int16_t>> levels;
  for (const double pitch : pitches) {
    for (int i = 0; i < rate; ++i) {
      const double time = double(i) / rate, phase = 6.2832 * pitch * time;
      const double loudness = std::min(time * 200, 1.0) * std::exp(-5 * time) * (1 - time);
      levels.push_back(static_cast<std::int16_t>(
          6000 * loudness * (std::sin(phase) + std::sin(2 * phase) / 4 + std::sin(3 * phase) / 8)));
    }
  }
  Track track = newTrack(movie, 'soun', 0, 0, rate);
  Media media = GetTrackMedia(track);
  const OwnedHandle handle(KMNewHandle(sizeof(SoundDescription), nullptr));
  auto& description = clearedIn<SoundDescription>(handle);
  description.format = 'twos';
  description.channelCount = 1;
  description.sampleSize = 16;
  description.sampleRate = std::uint32_t{rate} << 16;
  BeginMediaEdits(media);
  const auto count = static_cast<std::int32_t>(levels.size());
  const std::string data(reinterpret_cast<const char*>(levels.data()), 2 * levels.size());
  const bool isGood = addSample(media, data, 1, handle, count);
  EndMediaEdits(media);
  return isGood && InsertMediaIntoTrack(track, 0, 0, count, one) == noErr ? track : nullptr;
}

bool arrange(Movie movie) {
  Track landscape = addPictures(movie, width, height, drawLandscape),
        window = addPictures(movie, windowSize, windowSize, drawWindow, drawShape),
        caption = addCaption(movie, "Made by a program"), tones = addTones(movie);
  if (!landscape || !window || !caption || !tones) return false;

  // The window is round and stands askew, and half of it is what lies behind.
  MatrixRecord matrix;
  SetIdentityMatrix(&matrix);
  ScaleMatrix(&matrix, 5 * one / 4, 3 * one / 4, windowSize / 2 * one, windowSize / 2 * one);
  RotateMatrix(&matrix, 30 * one, windowSize / 2 * one, windowSize / 2 * one);
  TranslateMatrix(&matrix, 360 * one, 60 * one);
  SetTrackMatrix(window, &matrix);
  SetTrackLayer(window, -1);
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(window)), straightAlphaMode, &black);

  // Only the letters are seen of the caption.
  SetIdentityMatrix(&matrix);
  TranslateMatrix(&matrix, 0, 312 * one);
  SetTrackMatrix(caption, &matrix);
  SetTrackLayer(caption, -2);
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(caption)), transparentMode, &sky);
  return true;
}

}  // namespace

OSErr makeMovie(const FSSpec& file) {
  std::int16_t reference = 0;
  Movie movie = nullptr;
  constexpr std::uint32_t flags = createMovieFileDeleteCurFile | createMovieFileDontCreateResFile;
  OSErr error = CreateMovieFile(&file, 'demo', 0, flags, &reference, &movie);
  if (error != noErr) return error;
  error = arrange(movie) ? AddMovieResource(movie, reference, nullptr, nullptr) : GetMoviesError();
  CloseMovieFile(reference);
  DisposeMovie(movie);
  return error;
}
