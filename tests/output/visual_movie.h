// A movie whose pictures a client takes out of a visual context, or sees in a port.
#pragma once

#include <vector>

#include "host/grevel.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"
#include "tests/movie/video.h"

// Red, green and blue of all pixels.
using Pixels = std::vector<int>;

// Sets up a movie, a port that it draws into and a visual context, for tests that compare what
// either shows. It does not connect the context to the movie: that is left to the test.
class VisualMovie {
 public:
  static constexpr std::int16_t width = 24, height = 20;

  VisualMovie() {
    EnterMovies();
    const Rect bounds{0, 0, height, width};
    EXPECT_EQ(KMNewGWorld(&port, 32, &bounds, nullptr, nullptr, 0), noErr);
    // The port must be current before NewMovie, because a new movie draws into the current one.
    // Erasing it gives the pixels a known start.
    SetGWorld(port, nullptr);
    EraseRect(&bounds);
    movie = NewMovie(newMovieActive);
    EXPECT_EQ(KMPixelBufferContextCreate(nullptr, nullptr, context.out()), noErr);
  }
  ~VisualMovie() {
    // A test may dispose of the movie itself if it then sets the member to null. The movie goes
    // before the port it draws into.
    if (movie) DisposeMovie(movie);
    SetGWorld(nullptr, GetMainDevice());
    DisposeGWorld(port);
    ExitMovies();
  }
  VisualMovie(const VisualMovie&) = delete;
  VisualMovie& operator=(const VisualMovie&) = delete;
  operator Movie() const { return movie; }

  // What the port shows where the movie is.
  Pixels drawn() const {
    Rect box;
    GetMovieBox(movie, &box);
    Pixels all;
    const PixMapHandle map = GetPortPixMap(port);
    for (int y = box.top; y < box.bottom; ++y) {
      const auto* const row =
          reinterpret_cast<const std::uint8_t*>(GetPixBaseAddr(map)) + y * KMGetPixMapHandleRowBytes(map);
      // A pixel has four bytes, of which the first is skipped. A box of 24 by 20 gives 24 * 20 * 3
      // = 1440 numbers.
      for (int x = box.left; x < box.right; ++x) all.insert(all.end(), row + 4 * x + 1, row + 4 * x + 4);
    }
    return all;
  }

  Owned<VIPixelBufferRef> image() const {
    Owned<VIPixelBufferRef> image;
    EXPECT_EQ(KMVisualContextCopyImageForTime(context, nullptr, nullptr, image.out()), noErr);
    return image;
  }
  static Pixels pixelsOf(VIPixelBufferRef image) {
    Pixels all;
    // No image gives an empty list, which equals no picture that has pixels.
    if (!image) return all;
    const auto* row = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(image));
    for (int y = 0; y < VIPixelBufferGetHeight(image); ++y, row += VIPixelBufferGetBytesPerRow(image)) {
      for (int x = 0; x < VIPixelBufferGetWidth(image); ++x) {
        all.insert(all.end(), row + 4 * x + 1, row + 4 * x + 4);
      }
    }
    return all;
  }

  template <typename Value>
  Value get(OSType property) const {
    Value value{};
    EXPECT_EQ(KMGetMovieProperty(movie, 'visu', property, sizeof value, &value, nullptr), noErr);
    return value;
  }
  template <typename Value>
  OSErr set(OSType property, Value value) const {
    // The error is returned and not checked, so that tests can also expect a refusal.
    return KMSetMovieProperty(movie, 'visu', property, sizeof value, &value);
  }

  Movie movie = nullptr;
  GWorldPtr port = nullptr;
  Owned<KMVisualContext> context;
};
