// Films in the formats of video, drawn into worlds of such formats.
#include "host/grevel.h"
#include "host/grevel/owned_world.h"
#include "kinemo/offscreen_worlds.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

namespace {

std::string shown(const PictureMovie& movie, const OwnedWorld& world, std::size_t size) {
  const PixMapHandle map = GetPortPixMap(world.get());
  LockPixels(map);
  std::fill_n(GetPixBaseAddr(map), size, '\0');
  UpdateMovie(movie);
  MoviesTask(movie, 0);
  EXPECT_EQ(GetMoviesError(), noErr);
  return {GetPixBaseAddr(map), size};
}

}  // namespace

// Strong colours have no place among red, green and blue of 8 bits, and neither have the lower bits of 16.
TEST(VideoWorlds, ShowTheValuesOfTheFilm) {
  const std::string pair("\xF0\x28\x10\xEB", 4), other("\x10\x10\xF0\x10", 4);
  const std::string deepPair("\x01\xF0\x02\x28\x03\x10\x04\xEB", 8),
      deepOther("\x05\x10\x06\x10\x07\xF0\x08\x10", 8);
  const struct {
    OSType format;
    std::string left, right;
  } films[] = {{'2vuy', pair, other}, {'v216', deepPair, deepOther}};
  for (const auto& [format, left, right] : films) {
    SCOPED_TRACE(testing::Message() << std::hex << format);
    const PictureMovie movie;
    const MemoryTrack track(movie, 'vide', {0, 0, 1, 4});
    track.add(DescribedImage(4, 1, format, 24), left + right, 100);
    constexpr Rect bounds{0, 0, 1, 6};
    GWorldPtr made = nullptr;
    ASSERT_EQ(KMNewGWorld(&made, format, &bounds, nullptr, nullptr, 0), noErr);
    const OwnedWorld world(made);
    SetMovieGWorld(movie, made, nullptr);
    const std::string nothing(left.size(), '\0');
    EXPECT_EQ(shown(movie, world, 3 * left.size()), left + right + nothing);

    const auto shownBehind = [&](Fixed scale, Fixed offset) {
      MatrixRecord matrix = identityMatrix;
      matrix.a = scale;
      matrix.tx = offset;
      SetMovieMatrix(movie, &matrix);
      return shown(movie, world, 3 * left.size()).substr(left.size());
    };
    EXPECT_EQ(shownBehind(0x10000, 0x20000), left + right);
    EXPECT_NE(shownBehind(-0x10000, 0x60000), nothing + nothing) << "mirrored, by way of 32 bits";
    EXPECT_EQ(shownBehind(0x10000, 0x20000), left + right);
  }
}
