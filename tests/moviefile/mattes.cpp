#include "moviefile/atoms/mattes.h"

#include "tests/imagecodec/painted_world.h"
#include "tests/moviefile/stored_movie.h"

namespace {

constexpr Rect bounds{0, 0, 20, 50};

std::string movieWithMatte(PixMapHandle matte) {
  Movie movie = NewMovie(0);
  Track track = NewMovieTrack(movie, 320 << 16, 240 << 16, 0);
  NewTrackMedia(track, 'vide', 600, nullptr, 0);
  SetTrackMatte(track, matte);
  const std::string bytes = written(movie);
  DisposeMovie(movie);
  return bytes;
}

int wrongPixels(const PaintedWorld& original, PixMapHandle matte) {
  int count = 0;
  for (std::int16_t v = 0; v < bounds.bottom; ++v) {
    for (std::int16_t h = 0; h < bounds.right; ++h) {
      RGBColor color;
      GetPixel(*matte, h, v, &color);
      count += !(color == original.at(h, v));
    }
  }
  return count;
}

// The matte of the movie's track, or NULL and an error.
PixMapHandle readMatte(const std::string& bytes, OSErr* error) {
  Movie movie = read(bytes, error);
  Track track = GetMovieIndTrack(movie, 1);
  const PixMapHandle matte = track ? GetTrackMatte(track) : nullptr;
  DisposeMovie(movie);
  return matte;
}

}  // namespace

TEST(StoredMattes, LoseNothing) {
  const Library library;
  for (const std::int16_t depth : {1, 4, 8, 16, 32}) {
    const PaintedWorld original(bounds, depth);
    const std::string bytes = movieWithMatte(original.pixels());
    OSErr error;
    const PixMapHandle matte = readMatte(bytes, &error);
    ASSERT_NE(matte, nullptr) << depth << " " << error;
    EXPECT_EQ((*matte)->bounds, bounds);
    EXPECT_EQ((*matte)->pixelSize, depth);
    EXPECT_EQ(wrongPixels(original, matte), 0) << depth;
    DisposeMatte(matte);
  }
}

TEST(StoredMattes, EndWithTheirData) {
  const PaintedWorld original(bounds);
  ImageDescriptionHandle description = nullptr;
  Handle made = nullptr;
  ASSERT_EQ(CompressMatte_priv(original.pixels(), &description, &made), noErr);
  const OwnedHandle image(reinterpret_cast<Handle>(description)), data(made);
  const Size size = QRMemGetHandleSize(data);
  EXPECT_EQ(size, (*description)->dataSize);
  for (const Size left : {size, size / 2, Size{0}}) {
    ASSERT_EQ(QRMemSetHandleSize(data, left), noErr);
    PixMapHandle matte = nullptr;
    EXPECT_EQ(DeCompressMatte_priv(&matte, description, data) == noErr, left == size) << left;
    EXPECT_EQ(matte != nullptr, left == size) << left;
    DisposeMatte(matte);
  }
}
