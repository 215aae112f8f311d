// Films in the formats of video, drawn into worlds of such formats.
#include "host/grevel.h"
#include "host/grevel/owned_world.h"
#include "kinemo/alpha_modes.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/offscreen_worlds.h"
#include "tests/movie/video.h"
#include "tests/support/described_image.h"

using namespace std::string_literals;

namespace {

// A world of one row, in which a movie is drawn over other pixels.
class Row {
 public:
  // Makes the world and turns the movie's drawing to it. The movie is kept by reference and must
  // outlive the row, while the world goes with the row.
  Row(const PictureMovie& movie, OSType format, std::int16_t width) : movie_(movie) {
    const Rect bounds{0, 0, 1, width};
    GWorldPtr made = nullptr;
    EXPECT_EQ(KMNewGWorld(&made, format, &bounds, nullptr, nullptr, 0), noErr);
    world_.reset(made);
    SetMovieGWorld(movie, made, nullptr);
  }

  // Puts raw bytes into the world's memory, has the whole movie drawn again and reads back as many
  // bytes. There is one row, so the bytes must not be more than it holds. Without the update the
  // movie would have no reason to draw over pixels that were changed behind its back.
  std::string drawnOver(const std::string& pixels) const {
    const PixMapHandle map = GetPortPixMap(world_.get());
    LockPixels(map);
    pixels.copy(GetPixBaseAddr(map), pixels.size());
    UpdateMovie(movie_);
    MoviesTask(movie_, 0);
    EXPECT_EQ(GetMoviesError(), noErr);
    return {GetPixBaseAddr(map), pixels.size()};
  }

 private:
  const PictureMovie& movie_;
  OwnedWorld world_;
};

// What lies behind a transparent film is the client's.
OSErr keepPixels(Movie, RgnHandle, Word) { return noErr; }

// Two pixels of strong colours, which have no place among red, green and blue of 8 bits.
const std::string strong("\xF0\x28\x10\xEB", 4);

}  // namespace

// Nor have the lower bits of 16 a place there.
TEST(VideoWorlds, ShowTheValuesOfTheFilm) {
  const struct {
    OSType format;
    std::string left, right;
  } films[] = {{'2vuy', strong, "\x10\x10\xF0\x10"},
               {'v216', "\x01\xF0\x02\x28\x03\x10\x04\xEB", "\x05\x10\x06\x10\x07\xF0\x08\x10"}};
  // Each of left and right holds two pixels, and the row has room for six, so a third pair stays
  // free to show where the film ends.
  for (const auto& [format, left, right] : films) {
    SCOPED_TRACE(testing::Message() << std::hex << format);
    const PictureMovie movie;
    const MemoryTrack track(movie, 'vide', {0, 0, 1, 4});
    track.add(DescribedImage(4, 1, format, 24), left + right, 100);
    // Without this procedure the movie would erase what the film does not cover, and the zeros
    // beside it could not be compared.
    SetMovieCoverProcs(movie, keepPixels, nullptr, nullptr);
    const Row row(movie, format, 6);
    const std::string nothing(left.size(), '\0');
    // Scales from the left edge and then shifts, both as 16.16 numbers: 0x10000 is one and 0x20000
    // as an offset is two pixels.
    const auto shownAt = [&](Fixed scale, Fixed offset) {
      MatrixRecord matrix = identityMatrix;
      matrix.a = scale;
      matrix.tx = offset;
      SetMovieMatrix(movie, &matrix);
      return row.drawnOver(nothing + nothing + nothing);
    };
    EXPECT_EQ(shownAt(0x10000, 0), left + right + nothing);
    // A scale of -1 and a shift of 4 turn columns 0 to 4 around within the same place. The exact
    // values are not asked for here, only that something is drawn.
    EXPECT_NE(shownAt(-0x10000, 0x40000), nothing + nothing + nothing) << "mirrored, by way of 32 bits";
    // Two pixels are one whole pair, so the shared colour bytes stay together and the values can
    // again be moved without change.
    EXPECT_EQ(shownAt(0x10000, 0x20000), nothing + left + right);
  }
}

TEST(VideoWorlds, KeepStrongColoursOfFilmsThatAreScaled) {
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 2});
  track.add(DescribedImage(2, 1, '2vuy', 24), strong, 100);
  MatrixRecord doubled = identityMatrix;
  doubled.a = 0x20000;
  SetMovieMatrix(movie, &doubled);
  // Only the brightness differs between the two pixels, 0x28 and 0xEB, or 40 and 235. The new ones
  // lie a quarter and three quarters of the way: 40 + 49 = 89, or 0x59, and 40 + 146 = 186, or
  // 0xBA. The colour bytes stay at 0xF0 and 0x10, which they would not if they went through 8 bits
  // of red, green and blue.
  EXPECT_EQ(Row(movie, '2vuy', 4).drawnOver("12345678"), "\xF0\x28\x10\x59\xF0\xBA\x10\xEB");
}

TEST(VideoWorlds, LoseWhatAFilmLeavesBehind) {
  const struct {
    OSType format;
    std::string white, red;
  } worlds[] = {{'2vuy', "\x80\xEB\x80\xEB", "\x5A\x51\xF0\x51"},
                {'BGRA', "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF", "\0\0\xFF\0\0\0\xFF\0"s}};
  for (const auto& [format, white, redPixels] : worlds) {
    SCOPED_TRACE(testing::Message() << std::hex << format);
    const PictureMovie movie;
    const MemoryTrack track(movie, 'vide', {0, 0, 1, 2});
    track.add({red, red}, 100);
    const Row row(movie, format, 4);
    // As long as two pixels of the format, which is four bytes in '2vuy' and eight in 'BGRA'.
    const std::string behind(white.size(), '\x30');
    // The first drawing touches only the film's own two pixels, though the rest is not white.
    EXPECT_EQ(row.drawnOver(behind + behind), redPixels + behind);
    MatrixRecord moved = identityMatrix;
    TranslateMatrix(&moved, 2 << 16, 0);
    SetTrackMatrix(track, &moved);
    // The row starts with what the last drawing left. The two pixels that the track has moved away
    // from turn white, and the film now covers the other two.
    EXPECT_EQ(row.drawnOver(redPixels + behind), white + redPixels);
  }
}

TEST(VideoWorlds, ReceiveWhatIsPutTogetherInTheClientsBuffer) {
  constexpr Rect bounds{0, 0, 1, 2};
  // The buffer has its bytes in the order of the row or in the opposite one, and the result must
  // be the same.
  for (const OSType format : {OSType{32}, OSType{'BGRA'}}) {
    GWorldPtr made = nullptr;
    ASSERT_EQ(KMNewGWorld(&made, format, &bounds, nullptr, nullptr, 0), noErr);
    const OwnedWorld buffer(made);
    const PictureMovie movie;
    // The lower layer is in front, so -1 puts this track before the other.
    const MemoryTrack back(movie, 'vide', bounds), front(movie, 'vide', bounds, -1);
    back.add({red, red}, 100);
    front.add({green, blue}, 100);
    // Green is the colour to leave out, so the left pixel lets the red of the back through and the
    // right one stays blue.
    MediaSetGraphicsMode(GetMediaHandler(front.media), transparentMode, &green);
    const Row row(movie, 'BGRA', 2);
    SetMovieBufferGWorld(movie, made, nullptr);
    // The suffix makes a string of all eight bytes, where a plain literal would end at its first
    // zero. Red comes first and then blue, each with blue as its lowest byte.
    EXPECT_EQ(row.drawnOver("12345678"), "\0\0\xFF\0\xFF\0\0\0"s) << std::hex << format;
  }
}

TEST(VideoWorlds, StayAsTheyAreWhereAFilmIsTransparent) {
  const struct {
    OSType format;
    std::string behind, red;
  } worlds[] = {{'2vuy', strong, "\x5A\x51\xF0\x51"}, {'BGRA', "\1\2\3\4\5\6\7\x8", "\0\0\xFF\0\0\0\xFF\0"s}};
  for (const auto& [format, behind, red] : worlds) {
    SCOPED_TRACE(testing::Message() << std::hex << format);
    const PictureMovie movie;
    const MemoryTrack track(movie, 'vide', {0, 0, 1, 4});
    // Alpha comes first. The clear pixels are red too, so if their alpha were ignored, the left
    // half would turn red and the test would notice.
    const std::string clear("\0\xFF\0\0", 4), opaque("\xFF\xFF\0\0", 4);
    track.add(DescribedImage(4, 1), clear + clear + opaque + opaque, 100);
    SetMovieCoverProcs(movie, keepPixels, nullptr, nullptr);
    MediaSetGraphicsMode(GetMediaHandler(track.media), straightAlphaMode, &black);
    EXPECT_EQ(Row(movie, format, 4).drawnOver(behind + behind), behind + red);
  }
}

// Between a pixel that is seen and one that is not lies no trace of the colour that the second one hides.
TEST(VideoWorlds, ShowNoHiddenColoursAtTheEdgesOfScaledFilms) {
  const std::string opaqueRed("\xFF\xFF\0\0", 4), hiddenGreen("\0\0\xFF\0", 4), white(16, '\xFF');
  const PictureMovie movie;
  const MemoryTrack track(movie, 'vide', {0, 0, 1, 2});
  track.add(DescribedImage(2, 1), opaqueRed + hiddenGreen, 100);
  SetMovieCoverProcs(movie, keepPixels, nullptr, nullptr);
  MediaSetGraphicsMode(GetMediaHandler(track.media), straightAlphaMode, &black);
  MatrixRecord doubled = identityMatrix;
  doubled.a = 0x20000;
  SetMovieMatrix(movie, &doubled);
  const std::string shown = Row(movie, 32, 4).drawnOver(white);
  // The doubled film covers 1, 3/4, 1/4 and 0 of the four pixels, and the white behind gives the
  // rest: 255 / 4 is about 64 and 255 * 3 / 4 about 191.
  const int levels[] = {0, 64, 191, 255};  // of green and of blue
  for (std::size_t i = 0; i < 4; ++i) {
    // Red is full in the film and in the white, so it must stay so. Were the colours mixed without
    // regard to alpha, the second pixel would have a red of only 191, and 3/4 of that with 64 from
    // the white makes about 207.
    EXPECT_EQ(static_cast<std::uint8_t>(shown[4 * i + 1]), 255) << i;
    for (const std::size_t part : {2, 3}) {
      EXPECT_NEAR(static_cast<std::uint8_t>(shown[4 * i + part]), levels[i], 2) << i;
    }
  }
}
