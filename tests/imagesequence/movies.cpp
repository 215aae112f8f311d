// Movies whose frames need several codecs.
#include "converter.h"
#include "host/grevel/simulatedscreen.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "tests/movie/video.h"

namespace {

std::uint32_t pixelOf(const RGBColor& color) {
  return 0xFF000000 | std::uint32_t{color.red} >> 8 << 16 | std::uint32_t{color.green} >> 8 << 8 |
         color.blue >> 8;
}

std::string frame(const RGBColor& left, const RGBColor& right) {
  const Halves halves{pixelOf(left), pixelOf(right)};
  return {reinterpret_cast<const char*>(&halves), sizeof halves};
}

// Setting the time only moves the movie; MoviesTask draws, so it must run before the screen is
// read.
std::string shownAt(const PictureMovie& movie, TimeValue time, int width) {
  SetMovieTimeValue(movie, time);
  MoviesTask(movie, 0);
  return screen(movie.port, width, 1);
}

}  // namespace

TEST(MoviesOfOddFormats, PlayOnScreensOfEveryDepth) {
  HalvesCodec& codec = addHalvesCodec();
  // The codec offers nothing but 'invt', so no screen depth can be reached without the converter.
  codec.writesInverted = true;
  addConverter();
  for (const std::int16_t depth : {32, 16, 8}) {
    SCOPED_TRACE(depth);
    const ScreenSetup setup{{0, 0, 100, 100}, depth};
    ConfigureScreens(&setup, 1);
    const PictureMovie movie;
    const MemoryTrack track(movie, 'vide', {0, 0, 2, 4});
    const HalvesDescription description(4, 2);
    const auto image = reinterpret_cast<Handle>(description.get());
    // Each frame lasts 30, so the times 10, 40 and 70 fall into blue, green and red.
    for (const RGBColor& right : {blue, green, red}) track.add(image, frame(red, right), 30);
    EXPECT_EQ(shownAt(movie, 10, 5), "rrbb.\n");
    // The frame at 40 fails once. That must neither stop the next frame nor keep this one from
    // showing when the movie returns to it.
    codec.answer = damagedFrame;
    shownAt(movie, 40, 5);
    codec.answer = noErr;
    EXPECT_EQ(shownAt(movie, 70, 5), "rrrr.\n");
    EXPECT_EQ(shownAt(movie, 40, 5), "rrgg.\n");
  }
}

TEST(MoviesOfOddFormats, ComeOutOfTheCompositeBufferThroughCodecs) {
  Converter& raw = addConverter(Describes::itself, 'raw ');
  const PictureMovie movie;
  // The front track covers columns 1 and 2. Its white is transparent, so the red behind shows in
  // column 1, while green covers column 2: rrgb.
  const MemoryTrack back(movie, 'vide', {0, 0, 1, 4}), front(movie, 'vide', {0, 1, 1, 3}, -1);
  back.add(std::vector<RGBColor>{red, red, blue, blue}, 100);
  front.add(std::vector<RGBColor>{white, green}, 100);
  MediaSetGraphicsMode(GetMediaHandler(front.media), transparentMode, &white);
  // Forgets earlier draws, so that the count at the end comes from showing the movie.
  raw.drawn = 0;
  EXPECT_EQ(shownAt(movie, 10, 5), "rrgb.\n");
  EXPECT_NE((*movie.movie)->coverage.compositeSequence, nullptr);
  EXPECT_GT(raw.drawn, 0);
}
