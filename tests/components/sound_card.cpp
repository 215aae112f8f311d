// Sound where the machine has a device of its own: here one that SDL makes up.
#include <gtest/gtest.h>

#include <cstdlib>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/sound_devices.h"
#include "tests/support/host_folder.h"
#include "tests/support/sound_movie.h"

namespace fs = std::filesystem;

// The device is found while the movie asks for the first one that there is.
TEST(SoundCard, PlaysTheFirstMovie) {
  const fs::path host = scratchFolder() / "halden";
  const fs::path plugin = fs::read_symlink(fs::directory_iterator(host / "Components")->path());
  const fs::path desk = plugin.parent_path().parent_path() / "desk.so";
  if (!fs::exists(desk)) GTEST_SKIP() << "built without SDL";
  fs::create_symlink(desk, host / "desk.so");
  setenv("HALDEN_DESK", "on", 1);
  setenv("SDL_AUDIODRIVER", "dummy", 1);
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(name);

  EnterMovies();
  const Movie movie = NewMovie(newMovieActive);
  addSoundTrack(movie, 48000, 2, 48000, tone(440, 48000));
  StartMovie(movie);
  EXPECT_EQ(GetMoviesError(), noErr);
  AudioDeviceID device = 0;
  std::uint32_t size = sizeof device;
  EXPECT_EQ(AudioHardwareGetProperty('dOut', &size, &device), 0);
  Owned<MRStringRef> name;
  size = sizeof(MRStringRef);
  EXPECT_EQ(AudioDeviceGetProperty(device, 0, false, 'uid ', &size, name.out()), 0);
  EXPECT_EQ(MRStringCompare(name, MRLiteral("desk"), 0), 0);
  std::uint32_t isRunning = 0;
  size = sizeof isRunning;
  EXPECT_EQ(AudioDeviceGetProperty(device, 0, false, 'goin', &size, &isRunning), 0);
  EXPECT_EQ(isRunning, 1u);
  DisposeMovie(movie);
  ExitMovies();
}
