// The video handler knows which part of its pictures is meant to be seen, and how large.
#include "kinemo/apertures.h"
#include "kinemo/image_properties.h"
#include "kinemo/movie_properties.h"
#include "kinemo/track_properties.h"
#include "tests/movie/video.h"

// Six pixels, twice as wide as they are high, of which the middle four are clean.
TEST(VideoApertures, ComeFromTheDescription) {
  const PictureMovie movie;
  // The track is one row high and twelve columns wide, so each of the six pixels gets two columns,
  // as the ratio of 2 to 1 demands.
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 12});
  OwnedHandle description(QRMemNewHandleClear(sizeof(ImageDescription)));
  const auto image = reinterpret_cast<ImageDescriptionHandle>(Handle{description});
  (*image)->size = sizeof(ImageDescription);
  (*image)->codec = 'raw ';
  (*image)->width = 6;
  (*image)->height = 1;
  (*image)->depth = 32;
  (*image)->colorTableID = -1;
  // Four pairs of numerator and denominator: a width of 4/1, a height of 1/1 and no shift from the
  // middle, so one pixel falls away at each side.
  const CleanAperture clean{4u, 1u, 1u, 1u, 0, 1u, 0, 1u};
  const PixelAspectRatio ratio{2u, 1u};
  EXPECT_EQ(ICMImageDescriptionSetProperty(image, 'idsc', 'clap', sizeof clean, &clean), noErr);
  EXPECT_EQ(ICMImageDescriptionSetProperty(image, 'idsc', 'pasp', sizeof ratio, &ratio), noErr);
  const std::string redPixel("\0\xFF\0\0", 4), greenPixel("\0\0\xFF\0", 4), bluePixel("\0\0\0\xFF", 4);
  track.add(description, redPixel + greenPixel + greenPixel + bluePixel + bluePixel + redPixel, 100);

  // Reads 13 columns, one more than the widest picture, so that a film drawn too wide would show,
  // and cuts off the line end.
  const auto shownIn = [&](OSType mode) {
    EXPECT_EQ(KMSetMovieProperty(movie, 'visu', 'apmd', sizeof mode, &mode), noErr);
    MoviesTask(movie, 0);
    return screen(movie.port, 13, 1).substr(0, 13);
  };
  EXPECT_EQ(shownIn(cleanAperture), "r??gg??bb??r.") << "nobody has asked for the dimensions yet";
  EXPECT_EQ(GenerateMovieApertureModeDimensions(movie), noErr);
  EXPECT_EQ(shownIn(classicAperture), "r??gg??bb??r.");
  // The red pixels at both ends are gone, and the four others fill eight columns, mixed only where
  // green meets blue.
  EXPECT_EQ(shownIn(cleanAperture), "ggg??bbb.....");
  EXPECT_EQ(shownIn(productionAperture), "r??gg??bb??r.");
  EXPECT_EQ(shownIn(encodedPixels), "rggbbr.......");

  SetMovieSelection(movie, 0, GetMovieDuration(movie));
  const Movie copy = CopyMovieSelection(movie);
  Fixed width = 0;
  GetTrackDimensions(GetMovieIndTrack(copy, 1), &width, nullptr);
  // The last mode set was that of the encoded pixels, so the copy must keep it to be 6 wide and
  // not 12.
  EXPECT_EQ(width, 6 << 16) << "a copy looks as its source does";
  DisposeMovie(copy);
}
