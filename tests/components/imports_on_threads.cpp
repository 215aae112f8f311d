// Four threads import and export at once.
#include <atomic>
#include <thread>

#include "tests/editing/files.h"
#include "tests/support/sound_movie.h"

namespace {

// Opens what others wrote and writes it again, as README advises for threads.
bool convertOften(const std::string& name) {
  // A thread that could not enter leaves here, so the exit below is matched with an entry that
  // worked.
  if (EnterMoviesOnThread(0) != noErr) return false;
  bool isFine = true;
  for (const char* source : {"tone.wav", "notes.txt", "slide.tiff", "film.mov"}) {
    for (const OSType type : {'MooV', 'WAVE'}) {
      const MovieIn film(source);
      isFine = isFine && film.movie;
      // The tone is the one source that also goes out as 'WAVE', which makes four exports as
      // 'MooV' and one as 'WAVE'.
      if (!film.movie || (type == 'WAVE' && std::string_view(source) != "tone.wav")) continue;
      // The sources are shared, but the output carries the thread's name, such as "thread0.out",
      // so no thread writes over another's file.
      const OSErr error = ConvertMovieToDataRef(film.movie, nullptr, refOf((name + ".out").c_str()), 'alis',
                                                type, 0, conversionReplacesFile, nullptr);
      EXPECT_EQ(error, noErr) << source;
      isFine = isFine && error == noErr;
    }
  }
  ExitMoviesOnThread();
  return isFine;
}

}  // namespace

TEST(ImportsOnThreads, GoOnAtOnce) {
  EnterMovies();
  const Movie movie = NewMovie(0);
  addSoundTrack(movie, 8000, 1, 8000, tone(441, 8000));
  for (const auto& [name, type] : {std::pair{"tone.wav", OSType{'WAVE'}}, {"film.mov", 'MooV'}}) {
    EXPECT_EQ(
        ConvertMovieToDataRef(movie, nullptr, refOf(name), 'alis', type, 0, conversionReplacesFile, nullptr),
        noErr);
  }
  DisposeMovie(movie);
  write("notes.txt", "One\nTwo");
  // The length is given because the bytes contain zeros. Octal 10 is 8, where the list of fields
  // begins, and 5 counts its entries.
  std::string image("MM\0*\0\0\0\10\0\5", 10);  // one black pixel
  const std::uint16_t fields[][2] = {{256, 1}, {257, 1}, {258, 8}, {262, 1}, {273, 74}};
  for (const auto& [field, value] : fields) {
    const Big<std::uint16_t> entry[] = {field, 3, 0, 1, value, 0};
    image.append(reinterpret_cast<const char*>(entry), sizeof entry);
  }
  // Four zeros end the list and the fifth is the pixel. It lies at 10 + 5 * 12 + 4 = 74, as field
  // 273 says.
  write("slide.tiff", image + std::string(5, '\0'));

  std::atomic<int> succeeded = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([&, i] { succeeded += convertOften("thread" + std::to_string(i)); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(succeeded, 4);
  ExitMovies();
}
