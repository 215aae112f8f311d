// TIFF files as most programs write them: compressed.
#include <gtest/gtest.h>

#include "kinemo/kinemo.h"
#include "tests/editing/files.h"
#include "tests/support/ffmpeg.h"

namespace {

// Opens TIFF files from ffmpeg as movies and compares the bytes of the picture at time 0, so files
// that differ only in compression must give equal strings. The bytes are copied before the picture
// is killed. An empty string means that no movie or no picture came, which is why the tests also
// check that a result is not empty: two failures would be equal too. Damaged files must not open
// as movies at all.
std::string pictureIn(const char* file) {
  const MovieIn film(file);
  if (!film.movie) return {};
  const PicHandle picture = GetMoviePict(film.movie, 0);
  if (!picture) return {};
  const auto bytes = reinterpret_cast<Handle>(picture);
  const std::string copy(*bytes, static_cast<std::size_t>(GetHandleSize(bytes)));
  KillPicture(picture);
  return copy;
}

struct TIFFFiles : testing::Test {
  TIFFFiles() { EnterMovies(); }
  ~TIFFFiles() override { ExitMovies(); }
};

}  // namespace

TEST_F(TIFFFiles, LookTheSameHoweverTheyAreCompressed) {
  if (!hasFFmpeg()) GTEST_SKIP();
  for (const std::string format : {"rgb24", "rgba", "gray", "monob", "ya8", "ya16le"}) {
    const auto make = [&](const std::string& compression, const char* file) {
      // With a width of 61, a row of one-bit pixels ends inside a byte: seven full bytes and five
      // bits of the eighth.
      return ffmpeg("-f lavfi -i testsrc=size=61x141 -frames:v 1 -pix_fmt " + format + " -compression_algo " +
                    compression + ' ' + file);
    };
    ASSERT_TRUE(make("raw", "plain.tiff"));
    const std::string plain = pictureIn("plain.tiff");
    EXPECT_FALSE(plain.empty()) << format;
    for (const char* compression : {"packbits", "lzw", "deflate"}) {
      ASSERT_TRUE(make(compression, "packed.tiff"));
      EXPECT_TRUE(pictureIn("packed.tiff") == plain) << format << ' ' << compression;
    }
  }
}

// Programs for photos save selections behind the colours, and say only that this is no transparency.
TEST_F(TIFFFiles, AreNotPaleWhereNothingWasSelected) {
  if (!hasFFmpeg()) GTEST_SKIP();
  std::string pictures[2];
  for (const std::string compression : {"raw", "lzw"}) {
    // The fourth channel is half everywhere, so taking it for transparency would change the
    // colours.
    ASSERT_TRUE(ffmpeg(
        "-f lavfi -i testsrc=size=61x41,format=rgba,colorchannelmixer=aa=0.5 -frames:v 1 -pix_fmt rgba "
        "-compression_algo " +
        compression + " selected.tiff"));
    std::string file = read("selected.tiff");
    // The length is given because the bytes contain zeros, at the first of which a plain C string
    // would end.
    const std::size_t field = file.find(std::string("\x52\1\3\0\1\0\0\0\2\0", 10));
    ASSERT_NE(field, file.npos);
    constexpr std::size_t kind = 8;
    // Offset 8 is the byte \2 at the end of the pattern. It becomes 0 in both files, and nothing
    // else changes.
    file[field + kind] = 0;
    write("selected.tiff", file);
    pictures[compression == "lzw"] = pictureIn("selected.tiff");
  }
  EXPECT_FALSE(pictures[0].empty());
  EXPECT_TRUE(pictures[0] == pictures[1]);
}

TEST_F(TIFFFiles, AreRefusedWhenTheyAreDamaged) {
  if (!hasFFmpeg()) GTEST_SKIP();
  ASSERT_TRUE(ffmpeg("-f lavfi -i testsrc=size=61x41 -frames:v 1 -compression_algo lzw packed.tiff"));
  const std::string whole = read("packed.tiff");
  const auto isRead = [](const std::string& bytes) {
    write("packed.tiff", bytes);
    return MovieIn("packed.tiff").movie != nullptr;
  };
  // The undamaged file must open, or the refusals below would prove nothing.
  EXPECT_TRUE(isRead(whole));
  // Cuts the file after each twentieth, beginning with an empty one.
  for (std::size_t size = 0; size < whole.size(); size += whole.size() / 20)
    EXPECT_FALSE(isRead(whole.substr(0, size)));
  // Its size claims to be 32,000 by 32,000.
  std::string claims = whole;
  const std::size_t fields = claims.find(std::string("\0\1\4\0\1\0\0\0\x3D\0", 10));
  ASSERT_NE(fields, claims.npos);
  // Offset 8 holds the 61 of the pattern, 0x3D. A directory entry has 12 bytes, so the height is
  // at 20. The new bytes are 0x7D00, 32,000, low byte first.
  constexpr std::size_t width = 8, height = 20;
  for (const std::size_t place : {width, height}) claims.replace(fields + place, 2, "\0\x7D", 2);
  EXPECT_FALSE(isRead(claims));
}
