// Every row of the table of pixel formats goes all the way: a picture in it is recorded, saved, shown and
// converted.
#include "host/pixel_formats.h"

#include <cmath>
#include <cstdlib>

#include "host/grevel/owned_world.h"
#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"
#include "imagesequence/chain/classes.h"
#include "tests/movie/video.h"
#include "tests/support/saving.h"

namespace {

// Both are even, so the 2 by 2 blocks the test paints fill the picture exactly: 11 across and 6
// down.
constexpr std::int16_t width = 22, height = 12;
constexpr Rect all{0, 0, height, width};

// Pixels that share a colour have the same.
RGBColor colorAt(int h, int v) {
  // Multiplying by 257 puts the same byte in both halves, 200 becoming 0xC8C8, so a shift by 8
  // later gives back exactly 200.
  const auto level = [](int value) { return static_cast<std::uint16_t>(value * 257); };
  // The division comes first, so columns 6 and 7 both get 40 + 3 * 16 = 88 for red. Over the whole
  // picture red runs from 40 to 200, green from 220 to 60 and blue from 60 to 160, so each fits a
  // byte before it is widened.
  return {level(40 + h / 2 * 16), level(220 - h / 2 * 16), level(60 + v / 2 * 20)};
}

// A pixel buffer, and a world over it.
struct Pixels {
  explicit Pixels(OSType format) {
    EXPECT_EQ(VIPixelBufferCreate(nullptr, width, height, format, nullptr, buffer.out()), noErr);
    GWorldPtr made = nullptr;
    // The world draws straight into the buffer's memory, so it has to step from row to row by the
    // buffer's own row bytes.
    EXPECT_EQ(KMNewGWorldFromPtr(&made, format, &all, nullptr, nullptr, 0, data(),
                                 static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer))),
              noErr);
    world.reset(made);
  }
  char* data() const { return static_cast<char*>(VIPixelBufferGetBaseAddress(buffer)); }
  // Four bytes a pixel are assumed, so this suits just the buffers made with format 32.
  const std::uint8_t* at(int h, int v) const {
    return reinterpret_cast<const std::uint8_t*>(data()) + v * VIPixelBufferGetBytesPerRow(buffer) + 4 * h;
  }
  PixMapHandle map() const { return GetPortPixMap(world.get()); }
  void copyTo(const Pixels& other) const {
    CodecCopyBits(*map(), *other.map(), &all, &all, copyMode, nullptr);
  }

  // Declared before the world, so it is destroyed after it and the world never outlives its
  // pixels.
  Owned<VIPixelBufferRef> buffer;
  OwnedWorld world;
};

std::string textOf(OSType format) {
  const Big<OSType> stored = format;
  return format < 100 ? std::to_string(format) : std::string(reinterpret_cast<const char*>(&stored), 4);
}

// How far the colours may be off.
int stepOf(const PixelFormat& format) {
  // Parts of one bit are passed over, as they would stretch the tolerance to 128. With five bits
  // as the smallest part it is 256 >> 5 = 8.
  int least = 8;
  for (const PixelPart& part : format.parts) least = part.bits > 1 ? std::min<int>(least, part.bits) : least;
  return std::max(format.kind == PixelKind::video ? 4 : 1, 256 >> least);
}

void expectGradient(const Pixels& pixels, const PixelFormat& format) {
  int worst = 0;
  for (std::int16_t v = 0; v < height; ++v) {
    for (std::int16_t h = 0; h < width; ++h) {
      const std::uint8_t* const shown = pixels.at(h, v);
      const RGBColor color = colorAt(h, v);
      int wanted[] = {color.red >> 8, color.green >> 8, color.blue >> 8};
      // Greys are compared with the weighted brightness in all three channels: the first pixel,
      // 40, 220, 60, should come out as 148.
      if (format.kind == PixelKind::greys) {
        const double grey = 0.299 * wanted[0] + 0.587 * wanted[1] + 0.114 * wanted[2];
        for (int& each : wanted) each = static_cast<int>(std::lround(grey));
      }
      for (int i = 0; i < 3; ++i) {
        // The byte at 0 is skipped, as the colours start at 1. Keeping the largest error gives one
        // check for the whole picture.
        worst = std::max(worst, std::abs(shown[1 + i] - wanted[i]));
      }
    }
  }
  EXPECT_LE(worst, stepOf(format));
}

void save(const ImageDescriptionHandle description, const std::string& pixels, const FSSpec& file) {
  const Movie movie = NewMovie(0);
  const MemoryTrack track(movie, 'vide', all);
  track.add(reinterpret_cast<Handle>(description), pixels, 600);
  // Flattening returns a movie of its own, which is disposed of at once. The flag lets each format
  // replace the film of the one before.
  DisposeMovie(
      FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, createMovieFileDeleteCurFile));
  DisposeMovie(movie);
}

void show(const FSSpec& file, CGrafPtr port) {
  std::int16_t fork = 0;
  Movie movie = nullptr;
  ASSERT_EQ(OpenMovieFile(&file, &fork, 1), noErr);
  ASSERT_EQ(NewMovieFromFile(&movie, fork, nullptr, nullptr, newMovieActive, nullptr), noErr);
  SetMovieGWorld(movie, port, nullptr);
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  // The movie goes before the file it reads from is closed.
  DisposeMovie(movie);
  CloseMovieFile(fork);
}

}  // namespace

TEST(PixelFormats, GoAllTheWay) {
  EnterMovies();
  FSSpec file;
  NativePathNameToFSSpec((savingFolder() / "film").c_str(), &file);
  const Pixels original(32);
  SetGWorld(original.world.get(), nullptr);
  for (std::int16_t v = 0; v < height; v += 2) {
    for (std::int16_t h = 0; h < width; h += 2) {
      const RGBColor color = colorAt(h, v);
      const Rect block{v, h, static_cast<std::int16_t>(v + 2), static_cast<std::int16_t>(h + 2)};
      RGBForeColor(&color);
      PaintRect(&block);
    }
  }
  for (const PixelFormat& format : pixelFormats()) {
    SCOPED_TRACE(textOf(format.code));
    EXPECT_NE(getDepthClassFromPixelFormat(format.code).kind, DepthClass::unknown);
    const Pixels recorded(format.code), port(format.code), shown(32), converted(32);
    original.copyTo(recorded);
    ImageDescriptionHandle description = nullptr;
    ASSERT_EQ(MakeImageDescriptionForPixMap(recorded.map(), &description), noErr);
    const OwnedHandle owned(reinterpret_cast<Handle>(description));
    save(description, std::string(recorded.data(), static_cast<std::size_t>(+(**description).dataSize)),
         file);
    show(file, shown.world.get());
    expectGradient(shown, format);
    // The second way round draws the film into a world of the format itself, so writing the format
    // is tried as well as reading it.
    show(file, port.world.get());
    port.copyTo(converted);
    expectGradient(converted, format);
  }
}
