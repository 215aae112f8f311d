// Films from servers, in programs that are made with kinemo/easy.h.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "kinemo/easy.h"
#include "tests/support/server.h"

// The user would look for a fault of the disk.
TEST(Easy, ServersThatBreakOffAreNamed) {
  // The length 44 is given because the header has null bytes, at which the string would end
  // otherwise. Its last four bytes announce 0x10000 bytes of sound, which resize then adds.
  std::string sound("RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\2\0\x44\xAC\0\0\x10\xB1\2\0\4\0\x10\0data\0\0\1\0",
                    44);
  sound.resize(sound.size() + 0x10000);
  Server server;
  // The first 1000 bytes hold the whole header, so the film can be opened, but a request for a
  // later part gets status 500.
  server.answer("/sound.wav", [&](const std::string& request) {
    if (startOf(request) > 0) return Page{"Sorry", "text/plain", 500};
    return Page{sound, "audio/wav", 200, "", {sendBytes(1000), cutConnection()}};
  });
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

// What comes late is waited for, and not left out.
TEST(Easy, FilmsOnTheirWayArePlayedToTheirEnd) {
  std::string sound(
      "RIFF\0\0\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x40\x1F\0\0\x80\x3E\0\0\2\0\x10\0data\x40\x1F\0\0", 44);
  sound.resize(sound.size() + 8000);  // half a second
  Server server;
  server.answer("/sound.wav", {sound, "audio/wav", 200, "", {sendBytes(4000), standStill()}});
  std::atomic<bool> isThere = false;
  std::thread later([&] {
    server.hasPaused();
    std::this_thread::sleep_for(std::chrono::seconds(1));
    // Set before goOn, so that a film which has waited for its second half finds it true, and one
    // that ended early finds it false.
    isThere = true;
    server.goOn();
  });
  EXPECT_EQ(easy::run([&] {
              const easy::Film film = easy::open(server.url("/sound.wav"));
              easy::play(film);
              EXPECT_TRUE(isThere);
              EXPECT_EQ(GetMovieTime(film, nullptr), GetMovieDuration(film));
            }),
            0);
  // The thread uses locals by reference, so it has to end before they do.
  later.join();
}

TEST(Easy, PasswordsInAddressesAreNotShown) {
  ASSERT_EQ(EnterMovies(), noErr);
  const struct {
    const char *file, *shown;
  } cases[] = {{"http://ann:wo@rd@films.example/a.mov", "http://films.example/a.mov"},
               {"http://films.example/a@b.mov?c=@", "http://films.example/a@b.mov?c=@"},
               {"/home/ann@home/a.mov", "/home/ann@home/a.mov"}};
  for (const auto& each : cases) {
    const std::string text = easy::textOf({permErr, each.file});
    EXPECT_NE(text.find(std::string("\u201c") + each.shown + "\u201d"), text.npos) << text;
  }
  ExitMovies();
}
