// A short movie: a ball that rolls over a landscape, a window that stands askew and lets the landscape shine
// through, and a caption.
#include <host/fixed.h>
#include <host/grevel.h>
#include <host/memory.h>
#include <kinemo/calls/media_handler.h>
#include <kinemo/kinemo.h>

#include <cmath>
#include <cstring>
#include <string>

#include "movie.h"

namespace {

constexpr TimeScale scale = 600;
constexpr TimeValue frameDuration = 40, movieDuration = 1200;  // 15 pictures a second for two seconds
constexpr Fixed one = fixedOne;
constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF}, sky{0x9000, 0xC800, 0xFFFF}, grass{0x3000, 0x9000, 0x3800},
    ballColor{0xE800, 0x3000, 0x2000}, glass{0x2000, 0x2000, 0xA000}, star{0xFFFF, 0xE000, 0x4000};

void paint(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  PaintRect(&rect);
}
void paintOval(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  PaintOval(&rect);
}

// `part` runs from 0 to 1 in the course of the movie.
void drawLandscape(double part) {
  paint({0, 0, 120, 160}, sky);
  paint({90, 0, 120, 160}, grass);
  const auto left = static_cast<std::int16_t>(part * 130);
  const auto top = static_cast<std::int16_t>(64 - 50 * std::fabs(std::sin(part * 9)));
  paintOval({top, left, static_cast<std::int16_t>(top + 28), static_cast<std::int16_t>(left + 28)},
            ballColor);
}
void drawWindow(double part) {
  paint({0, 0, 80, 80}, glass);
  const auto size = static_cast<std::int16_t>(8 + part * 24);
  paintOval({static_cast<std::int16_t>(40 - size), static_cast<std::int16_t>(40 - size),
             static_cast<std::int16_t>(40 + size), static_cast<std::int16_t>(40 + size)},
            star);
}

Track newTrack(Movie movie, OSType type, int width, int height) {
  Track track = NewMovieTrack(movie, width * one, height * one, 0);
  NewTrackMedia(track, type, scale, nullptr, 0);  // its data goes into the movie's file
  return track;
}

// Adds one sample and answers whether that worked.
bool addSample(Media media, const std::string& data, TimeValue duration, Handle description) {
  return AddMediaSample2(media, data.data(), static_cast<Size>(data.size()), duration, 0,
                         reinterpret_cast<SampleDescriptionHandle>(description), 1, 0, nullptr) == noErr;
}

template <typename Description>
Description& clearedIn(Handle description) {
  auto& record = *reinterpret_cast<Description*>(*description);
  std::memset(static_cast<void*>(&record), 0, sizeof record);
  record.size = sizeof record;
  return record;
}

// Draws every picture into a world of 32-bit pixels and takes them from there.
Track addPictures(Movie movie, std::int16_t width, std::int16_t height, void (*draw)(double part)) {
  Track track = newTrack(movie, 'vide', width, height);
  Media media = GetTrackMedia(track);
  const OwnedHandle handle(KMNewHandle(sizeof(ImageDescription), nullptr));
  auto& description = clearedIn<ImageDescription>(handle);
  description.codec = 'raw ';
  description.width = width;
  description.height = height;
  description.depth = 32;

  GWorldPtr world = nullptr;
  const Rect bounds{0, 0, height, width};
  if (NewGWorld(&world, 32, &bounds, nullptr, nullptr, 0) != noErr) return nullptr;
  CGrafPtr port = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&port, &device);
  SetGWorld(world, nullptr);
  bool isGood = BeginMediaEdits(media) == noErr;
  for (TimeValue time = 0; time < movieDuration && isGood; time += frameDuration) {
    draw(static_cast<double>(time) / movieDuration);
    const PixMapHandle pixels = GetPortPixMap(world);
    std::string data;
    for (int row = 0; row < height; ++row) {
      data.append(GetPixBaseAddr(pixels) + row * KMGetPixMapHandleRowBytes(pixels), std::size_t{4} * width);
    }
    isGood = addSample(media, data, frameDuration, handle);
  }
  SetGWorld(port, device);
  DisposeGWorld(world);
  EndMediaEdits(media);
  return isGood && InsertMediaIntoTrack(track, 0, 0, movieDuration, one) == noErr ? track : nullptr;
}

Track addCaption(Movie movie, const std::string& text) {
  Track track = newTrack(movie, 'text', 320, 24);
  Media media = GetTrackMedia(track);
  const OwnedHandle handle(KMNewHandle(sizeof(TextDescription), nullptr));
  auto& description = clearedIn<TextDescription>(handle);
  description.type = 'text';
  description.alignment = alignTextCenter;
  description.background = sky;
  description.color = white;
  description.fontSize = 18;
  description.face = boldFace;
  BeginMediaEdits(media);
  const bool isGood =
      addSample(media, std::string{'\0', static_cast<char>(text.size())} + text, movieDuration, handle);
  EndMediaEdits(media);
  return isGood && InsertMediaIntoTrack(track, 0, 0, movieDuration, one) == noErr ? track : nullptr;
}

bool arrange(Movie movie) {
  Track landscape = addPictures(movie, 160, 120, drawLandscape),
        window = addPictures(movie, 80, 80, drawWindow), caption = addCaption(movie, "Made by a program");
  if (!landscape || !window || !caption) return false;

  MatrixRecord matrix;
  SetIdentityMatrix(&matrix);
  ScaleMatrix(&matrix, 2 * one, 2 * one, 0, 0);
  SetTrackMatrix(landscape, &matrix);

  // The window is round and stands askew, and half of it is what lies behind.
  const RgnHandle round = NewRgn();
  const Rect edge{0, 0, 80, 80};
  OpenRgn();
  FrameOval(&edge);
  CloseRgn(round);
  SetTrackClipRgn(window, round);
  DisposeRgn(round);
  SetIdentityMatrix(&matrix);
  ScaleMatrix(&matrix, 3 * one / 2, one, 40 * one, 40 * one);
  RotateMatrix(&matrix, 30 * one, 40 * one, 40 * one);
  TranslateMatrix(&matrix, 190 * one, 50 * one);
  SetTrackMatrix(window, &matrix);
  SetTrackLayer(window, -1);
  constexpr RGBColor half{0x8000, 0x8000, 0x8000};
  MediaSetGraphicsMode(GetMediaHandler(GetTrackMedia(window)), blendMode, &half);

  // Only the letters are seen of the caption.
  SetIdentityMatrix(&matrix);
  TranslateMatrix(&matrix, 0, 205 * one);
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
