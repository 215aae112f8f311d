// What decrypts a sample lies beside the tables or in the fragments, and the film is lost without it.
#include "tests/editing/files.h"
#include "tests/support/bytes.h"
#include "tests/support/ffmpeg.h"

namespace {

struct EncryptedFilms : testing::Test {
  EncryptedFilms() { EnterMovies(); }
  ~EncryptedFilms() override { ExitMovies(); }
};

// Makes two seconds of ten pictures each, with a key frame at every fifth. The options stand
// before the name of the file, since they apply to the output.
std::string makeFilm(const std::string& options) {
  EXPECT_TRUE(ffmpeg(
      "-f lavfi -i testsrc=size=16x16:rate=10 -t 2 -c:v libx264 -g 5 -encryption_scheme cenc-aes-ctr "
      "-encryption_key 000102030405060708090a0b0c0d0e0f -encryption_kid 00000000000000000000000000000001 " +
      options + " film.mov"));
  return read("film.mov");
}

TEST_F(EncryptedFilms, KeepWhatDecryptsThem) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = makeFilm("");
  // The type of an atom follows its size of four bytes, so the atom begins four bytes before its
  // name.
  const std::size_t at = film.find("senc") - 4;
  // Sizes are big-endian, and the last two bytes are enough for twenty pictures.
  const std::string keys = film.substr(at, static_cast<std::uint8_t>(film[at + 3]) + film[at + 2] * 256u);
  const MovieIn opened("film.mov"), clip("film.mov");
  EXPECT_EQ(InsertMovieSegment(clip.movie, opened.movie, 0, 500, 0), noErr);
  const OwnedHandle stored(NewHandle(0));
  EXPECT_EQ(PutMovieIntoHandle(opened.movie, stored), noErr);
  EXPECT_NE(contentsOf(stored).find(keys), std::string::npos);

  // No copy would have it.
  for (const char* name : {"film.mov", "new.mov"}) {
    const FSSpec file = specOf(name);
    EXPECT_EQ(FlattenMovieData(opened.movie, flattenAddMovieToDataFork, &file, 'TEST', 0,
                               createMovieFileDeleteCurFile | createMovieFileDontCreateResFile),
              nullptr);
    // It makes no difference whether the film would replace itself or go into a new file.
    EXPECT_EQ(GetMoviesError(), noCodec);
  }
  // Although the flags ask for the old file to be deleted, the refusal comes before anything is
  // lost.
  EXPECT_EQ(read("film.mov"), film);
}

TEST_F(EncryptedFilms, StayInTheirFragments) {
  if (!hasFFmpeg()) GTEST_SKIP();
  const std::string film = makeFilm("-movflags frag_keyframe+empty_moov");
  const MovieIn opened("film.mov");
  // Saving is refused as a whole, and the file keeps each of its bytes.
  EXPECT_EQ(saveAgain(opened.movie), permErr);
  EXPECT_EQ(read("film.mov"), film);
}

}  // namespace
