// A program that runs with its owner's rights does nothing else for whoever starts it.
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "tests/support/host_folder.h"
#include "tests/support/other_user.h"

namespace fs = std::filesystem;

// Runs a copy of the player twice as user 2001, first with mode 0755 and then with the set-user-ID
// bit, under variables that name a library, a sound file and a key log. An inotify watch on the
// library and the two output files show whether the variables had an effect. All three traces must
// appear in the plain run, which proves that the variables work at all, and none in the second.
TEST(SpecialRights, AreNotLentByTheEnvironment) {
  constexpr uid_t somebody = 2001;
  if (!ActingAs::isPossible()) GTEST_SKIP();
  const auto canRead = [](const char* file) {
    const ActingAs him(somebody, somebody);
    return eaccess(file, R_OK) == 0;
  };
  if (!canRead(TEST_PLAYER)) GTEST_SKIP() << "nobody else can read the tree in which this was built";
  const fs::path program = scratchFolder() / "player", code = scratchFolder() / "code.so",
                 keys = scratchFolder() / "tmp" / "keys", sound = scratchFolder() / "tmp" / "sound";
  fs::copy_file(TEST_PLAYER, program);
  std::ofstream(code) << "is only looked at";
  // The empty name is the scratch folder itself. Both must be open to user 2001, who creates the
  // sound and key files in tmp.
  for (const char* name : {"", "tmp"}) chmod((scratchFolder() / name).c_str(), 0777);
  // Without IN_NONBLOCK, the read below would wait forever in the run that opens nothing.
  const int watch = inotify_init1(IN_NONBLOCK);
  ASSERT_GE(inotify_add_watch(watch, code.c_str(), IN_OPEN), 0);

  for (const bool hasRights : {false, true}) {
    chmod(program.c_str(), hasRights ? 04755 : 0755);
    const pid_t child = fork();
    if (child == 0) {
      for (const char* name : {"HALDEN_DESK", "HALDEN_ROOT", "DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(name);
      setenv("SDL_DYNAMIC_API", code.c_str(), 1);
      setenv("SDL_AUDIODRIVER", "disk", 1);
      setenv("SDL_DISKAUDIOFILE", sound.c_str(), 1);
      setenv("SSLKEYLOGFILE", keys.c_str(), 1);
      // The group goes first, because a process that has given up its user may no longer change
      // it.
      if (setgid(somebody) == 0 && setuid(somebody) == 0) execl(program.c_str(), program.c_str(), nullptr);
      _exit(99);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    char event[200];
    EXPECT_EQ(read(watch, event, sizeof event) > 0, !hasRights) << "code of the user's is loaded";
    // Removing tells whether the file was there and clears it for the next run.
    EXPECT_EQ(fs::remove(sound), !hasRights);
    EXPECT_EQ(fs::remove(keys), !hasRights);
  }
  close(watch);
}
