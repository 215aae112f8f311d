// What programs get from the examples: films that keep their time, and files that stay when something is mistyped.
#include "examples/easy.h"

#include <gtest/gtest.h>

#include "tests/support/server.h"

int runCut(int count, char** arguments);

namespace {

int cut(std::vector<std::string> words) {
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  return runCut(static_cast<int>(arguments.size()), arguments.data());
}

double secondsIn(const std::string& path) {
  double seconds = 0;
  EXPECT_EQ(easy::run([&] { seconds = easy::secondsOf(easy::open(path)); }), 0);
  return seconds;
}

}  // namespace

TEST(Easy, PicturesOfAnyRateKeepTheirTime) {
  constexpr double perSecond = 30000 / 1001.0;
  constexpr int pictures = 300;
  EXPECT_EQ(easy::run([&] {
              easy::NewFilm film("film.mov", 1, 1);
              for (int i = 0; i < pictures; ++i) film.addFrame('raw ', 1, 1, "ARGB", 1 / perSecond);
              film.save();
            }),
            0);
  EXPECT_NEAR(secondsIn("film.mov"), pictures / perSecond, 0.002);
}

TEST(Easy, MistypedTimesLeaveAnOlderFilm) {
  EXPECT_EQ(easy::run([] {
              easy::NewFilm film("old.mov", 1, 1);
              film.addFrame('raw ', 1, 1, "ARGB", 2);
              film.save();
            }),
            0);
  for (const auto& [from, to] : {std::pair("1.5", "0.5"), {"1", "1"}, {"3", "4"}, {"nan", "1"}})
    EXPECT_EQ(cut({"cut", "old.mov", from, to, "old.mov"}), 1) << from;
  EXPECT_EQ(secondsIn("old.mov"), 2);
  EXPECT_EQ(cut({"cut", "old.mov", "0.5", "1.5", "part.mov"}), 0);
  EXPECT_EQ(secondsIn("part.mov"), 1);
}

TEST(Easy, AddressesMayHaveAnyLetters) {
  EnterMovies();
  {
    const easy::File file("http://host/Фильм.mov");
    EXPECT_STREQ(*Handle{file.dataRef}, "http://host/%D0%A4%D0%B8%D0%BB%D1%8C%D0%BC.mov");
  }
  ExitMovies();
}

// Each would be taken for a mistake of the program.
TEST(Easy, WhatIsNoFileIsNoMovie) {
  for (const std::string path : {"/dev/null", "/"}) {
    OSErr error = noErr;
    EXPECT_EQ(easy::run([&] {
                try {
                  easy::open(path);
                } catch (const easy::Error& thrown) {
                  error = thrown.number;
                }
              }),
              0);
    EXPECT_EQ(error, noMovieFound) << path;
  }
}

// The user would look for a fault of the disk.
TEST(Easy, ServersThatBreakOffAreNamed) {
  std::string sound("RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\2\0\x44\xAC\0\0\x10\xB1\2\0\4\0\x10\0data\0\0\1\0",
                    44);
  sound.resize(sound.size() + 0x10000);
  Server server;
  server.answer("/sound.wav", {sound, "audio/wav", 200, "", {sendBytes(1000), cutConnection()}});
  const std::string address = server.url("/sound.wav");
  std::string named;
  EXPECT_EQ(easy::run([&] {
              const easy::Film film = easy::open(address);
              try {
                easy::save(film, "copy.mov");
              } catch (const easy::Error& error) {
                named = error.file;
              }
            }),
            0);
  EXPECT_EQ(named, address);
  EXPECT_FALSE(std::filesystem::exists("copy.mov"));
}
