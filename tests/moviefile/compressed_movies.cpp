/*
 * Movies are packed with zlib inside their own atom and read again, to show that nothing gets lost
 * and that damage is noticed. The tests take the bytes of a movie, pack them with compressed() and
 * then check the layout, open the result, or build a damaged atom from its data. The compressed
 * data starts at byte 40, behind the headers and the size that the movie had before; the first
 * test checks this layout and the last one relies on it.
 */
#include "moviefile/atoms/compressed_movie.h"

#include "tests/moviefile/stored_movie.h"
#include "tests/support/described_image.h"

namespace {

// The handle is packed in place. Success does not mean that it became smaller, since a movie can
// also be left as it was.
OwnedHandle compressed(const std::string& movie) {
  OwnedHandle handle;
  QRMemPtrToHand(movie.data(), handle.out(), static_cast<Size>(movie.size()));
  EXPECT_EQ(compressMovieResource(handle), noErr);
  return handle;
}

}  // namespace

TEST(CompressedMovies, HoldTheWholeMovie) {
  const Library library;
  Movie movie = NewMovie(0);
  SetMoviePosterTime(movie, 7);
  for (int i = 0; i < 20; ++i) NewTrackMedia(NewMovieTrack(movie, 320 << 16, 0, 0), 'vide', 600, nullptr, 0);
  ClearMovieChanged(movie);
  const std::string bytes = written(movie);
  DisposeMovie(movie);

  const std::string small = contentsOf(compressed(bytes));
  EXPECT_LT(small.size(), bytes.size() / 4);
  // The atom with the data starts at byte 28, behind two headers of 8 bytes and the 12 bytes that
  // name the method, and reaches to the end.
  const std::string size = number(static_cast<std::uint32_t>(small.size() - 28));
  EXPECT_EQ(small.substr(0, 40), number(static_cast<std::uint32_t>(small.size())) + "moov" +
                                     number(static_cast<std::uint32_t>(small.size() - 8)) + "cmov" +
                                     atom('dcom', "zlib") + size + "cmvd" +
                                     number(static_cast<std::uint32_t>(bytes.size())));
  OSErr error = noErr;
  // What follows the compressed atom belongs to the movie as well.
  movie = read(atom('moov', small.substr(8) + atom('udta', atom('test'))), &error);
  EXPECT_EQ(error, noErr);
  EXPECT_EQ(GetMovieTrackCount(movie), 20);
  EXPECT_EQ(CountUserDataType(GetMovieUserData(movie), 'test'), 1);
  DisposeMovie(movie);
  movie = read(small, &error);
  ClearMovieChanged(movie);
  EXPECT_EQ(written(movie), bytes);
  DisposeMovie(movie);
}

// A few bytes can stand for millions, which nobody would take for a film.
TEST(CompressedMovies, AreNotMadeOfOneThingAgainAndAgain) {
  const Library library;
  const auto movie = [](std::size_t zeros) { return atom('moov', atom('free', std::string(zeros, '\0'))); };
  // 262,144 zeros are still packed, but the 4,194,304 below come back unchanged.
  EXPECT_LT(contentsOf(compressed(movie(1 << 18))).size(), 1000U);
  const std::string large = movie(1 << 22);
  EXPECT_TRUE(contentsOf(compressed(large)) == large);
}

// The packets of plain sound can have two sizes in turn. Nobody knows how large the film is that lies in memory, or whose
// server does not say.
TEST(CompressedMovies, MayHaveLongTablesOfEqualNumbers) {
  const Library library;
  constexpr int count = 1 << 18;
  const Movie sound = NewMovie(0);
  const Media media = NewTrackMedia(NewMovieTrack(sound, 0, 0, 0), 'vide', 600, nullptr, 0);
  std::vector<SampleRefRecord> packets(count, SampleRefRecord{0, 100, 1, 1, 0});
  // Sizes of 101 and 100 in turn keep neighbours from being joined as equal. At four bytes each,
  // 262,144 sizes are 1 MB.
  for (std::size_t i = 0; i < packets.size(); i += 2) packets[i].dataSize = 101;
  EXPECT_EQ(AddMediaSampleReferences64(media, DescribedImage(), count, packets.data(), nullptr), noErr);
  const std::string bytes = written(sound), small = contentsOf(compressed(bytes));
  DisposeMovie(sound);
  EXPECT_LT(small.size(), bytes.size() / 100);
  OSErr error = noErr;
  const Movie movie = read(small, &error);
  EXPECT_EQ(error, noErr);
  EXPECT_EQ(GetMediaSampleCount(GetTrackMedia(GetMovieIndTrack(movie, 1))), count);
  DisposeMovie(movie);
}

TEST(CompressedMovies, MayBeDamaged) {
  const Library library;
  const std::string movie = atom('moov', atom('mvhd', std::string(100, '\0')));
  const std::string small = contentsOf(compressed(movie)), data = small.substr(40);
  // The size is what the atom claims, whatever the data unpacks to. The movie here has 116 bytes:
  // two headers of 8 and 100 of contents. Claiming 1000 is forgiven, but neither 4 MB nor 100.
  const auto stored = [](std::uint32_t size, const std::string& bytes) {
    return atom('moov', atom('cmov', atom('dcom', "zlib") + atom('cmvd', number(size) + bytes)));
  };
  const std::string twice = contentsOf(compressed(small));
  struct {
    const char* what;
    std::string bytes;
    OSErr result;
  } const cases[] = {
      {"whole", stored(108 + 8, data), noErr},
      {"less than was said", stored(1000, data), noErr},
      {"far less than was said", stored(1 << 22, data), -2002},
      {"more than was said", stored(100, data), -2002},
      {"cut", stored(116, data.substr(0, data.size() - 6)), -2002},
      {"no compressed data", stored(116, std::string(20, 'x')), -2002},
      {"no movie", stored(4, contentsOf(compressed("text")).substr(40)), -2002},
      {"a compressed movie", twice, -2002},
  };
  for (const auto& c : cases) {
    OSErr error = noErr;
    DisposeMovie(read(c.bytes, &error));
    EXPECT_EQ(error, c.result) << c.what;
  }
}
