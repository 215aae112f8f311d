/*
 * Sends track mattes through a stored movie and compares what comes back, pixel by pixel, with
 * what went in. The helpers write a movie with a matte to bytes and read the matte out of those
 * bytes again. A further test leaves out the movie and calls the compressor and decompressor
 * directly, to see what happens when the image data is cut short.
 */
#include "moviefile/atoms/mattes.h"

#include "host/grevel/owned_world.h"
#include "kinemo/pixel_copies.h"
#include "tests/imagecodec/painted_world.h"
#include "tests/moviefile/stored_movie.h"

namespace {

// Top, left, bottom, right: 20 rows of 50 pixels.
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
  // The movie is disposed of before the matte is returned, so the matte has to outlast it. The
  // caller then owns the matte and passes it to DisposeMatte.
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

TEST(StoredMattes, KeepTheirPlaceWhateverTheirPixels) {
  const Library library;
  // 24 rows of 32 pixels that begin at neither 0 nor the same distance on both axes, so a matte
  // that came back at the origin, or with its axes swapped, would be noticed.
  constexpr Rect place{10, 20, 34, 52};
  const PaintedWorld original(place);
  for (const OSType format : {OSType{8}, OSType{32}, OSType{'2vuy'}, OSType{'v210'}, OSType{'b64a'},
                              OSType{'b48r'}, OSType{'y420'}}) {
    SCOPED_TRACE(format);
    GWorldPtr made = nullptr;
    ASSERT_EQ(KMNewGWorld(&made, format, &place, nullptr, nullptr, 0), noErr);
    const OwnedWorld world(made);
    const PixMapHandle pixels = GetPortPixMap(made);
    CodecCopyBits(*original.pixels(), *pixels, &place, &place, copyMode, nullptr);
    OSErr error;
    const PixMapHandle matte = readMatte(movieWithMatte(pixels), &error);
    ASSERT_NE(matte, nullptr) << error;
    // Both worlds reach from the origin to the far corner of the place, and each image is drawn at
    // its own bounds, so a shifted matte gives wrong pixels. The reference is drawn from the
    // converted pixels and not from the painted original, so what the conversion to the format
    // lost is not counted.
    const PaintedWorld stored({0, 0, 34, 52}, 32, false), wanted({0, 0, 34, 52}, 32, false);
    CodecCopyBits(*matte, *stored.pixels(), &(*matte)->bounds, &(*matte)->bounds, copyMode, nullptr);
    CodecCopyBits(*pixels, *wanted.pixels(), &place, &place, copyMode, nullptr);
    int wrong = 0;
    for (int v = 0; v < 34; ++v) {
      for (int h = 0; h < 52; ++h) wrong += !(stored.at(h, v) == wanted.at(h, v));
    }
    EXPECT_EQ(wrong, 0);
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
  // The sizes go downwards because the same handle is cut each time: bytes that were cut off would
  // not come back if it grew again.
  for (const Size left : {size, size / 2, Size{0}}) {
    ASSERT_EQ(QRMemSetHandleSize(data, left), noErr);
    PixMapHandle matte = nullptr;
    EXPECT_EQ(DeCompressMatte_priv(&matte, description, data) == noErr, left == size) << left;
    EXPECT_EQ(matte != nullptr, left == size) << left;
    DisposeMatte(matte);
  }
}
