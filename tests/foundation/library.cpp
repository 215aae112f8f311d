/*
 * Enters and leaves the library and checks what this does to its globals, the registered versions,
 * the resource file, the numbers of standard files and the list of components. Entries are
 * counted: the globals appear with the first and go with the exit that matches the last. Several
 * tests therefore prepare the host first, because entering reads or rearranges what it finds
 * there.
 */
#include "kinemo/library.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <thread>
#include <vector>

#include "foundation/app_globals.h"
#include "foundation/resource_file.h"
#include "host/components.h"
#include "host/memory.h"
#include "host/system.h"
#include "tests/support/host_folder.h"

namespace {
const std::filesystem::path bundle() {
  return scratchFolder() / "halden/System/Library/Frameworks/Kinemo.framework";
}
}  // namespace

TEST(Library, TheLastExitEndsIt) {
  // An exit without an entry must not count, or the two entries below would not give 2.
  ExitMovies();
  ASSERT_EQ(EnterMovies(), 0);
  ASSERT_EQ(EnterMovies(), 0);
  AppGlobals* globals = GetAppGlobals_priv();
  ASSERT_NE(globals, nullptr);
  EXPECT_EQ(globals->enterCount, 2);
  ExitMovies();
  EXPECT_EQ(GetAppGlobals_priv(), globals);
  ExitMovies();
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);
  // The library can be entered again after it has ended.
  EXPECT_EQ(EnterMovies(), 0);
  ExitMovies();
}

TEST(Library, RegistersItsVersion) {
  EnterMovies();
  std::uint32_t value = 0;
  EXPECT_EQ(Gestalt('kmim', &value), 0);
  EXPECT_EQ(value, 0x05008000u);
  EXPECT_EQ(GetDorvikVersion(), value);
  EXPECT_EQ(Gestalt('kmrs', &value), 0);
  EXPECT_EQ(value, 1u);
  // The values that are asked for next are looked up only after this call.
  __KMInitializeGestaltValues();
  EXPECT_EQ(Gestalt('kmth', &value), 0);
  EXPECT_EQ(value, 63u);
  ExitMovies();
}

TEST(Library, ANewerOneLendsItsVersion) {
  // Set before the entry and higher than the library's own 0x05008000, so it has to survive the
  // entry.
  SetGestaltValue('kmim', 0x06008000);
  EnterMovies();
  EXPECT_EQ(GetDorvikVersion(), 0x06008000u);
}

TEST(Library, WorksWithoutItsResourceFile) {
  std::filesystem::remove_all(bundle());
  LogRecorder log;
  EXPECT_EQ(INIT_KinemoLib(), resFNotFound);
  EXPECT_TRUE(log.contains("Kinemo was unable to locate the velmar.Kinemo bundle."));
  // Entering succeeds without the file; only the resources are missing.
  EXPECT_EQ(EnterMovies(), 0);
  OSErr error = 0;
  EXPECT_EQ(KMGetDorvikResource_priv('vers', 1, 0, &error), nullptr);
  EXPECT_EQ(error, resNotFound);
  ExitMovies();
}

TEST(Library, KeepsFilmsFromTheNumbersOfStandardFiles) {
  // Kept to restore the output for errors, which is closed below.
  const int standardError = dup(STDERR_FILENO);
  for (const int closed : {STDIN_FILENO, STDERR_FILENO}) close(closed);
  const OSErr error = EnterMovies();
  // The system gives out the lowest free number. Had the entry left 0 and 2 free, the film would
  // get 0, and reading or writing a standard file would reach it.
  const int film = open("/dev/null", O_RDONLY);
  // Comes before the checks, so that their messages can be seen.
  dup2(standardError, STDERR_FILENO);
  EXPECT_EQ(error, noErr);
  EXPECT_GT(film, STDERR_FILENO);
  close(film);
  ExitMovies();
}

TEST(Library, PutsPlugInsInOrder) {
  const auto add = [](const ComponentDescription& description) {
    return RegisterComponent({description, 1, "plug-in", {}, {}});
  };
  const auto count = [](const ComponentDescription& description) { return CountComponents(&description); };
  // Codecs that are no longer supported, and a data handler with its successor.
  const ComponentDescription legacyCodec{'imdc', 'IV41', 'intl', 0, 0};
  const ComponentDescription oldHandler{'dhlr', 'alis', 'vlmr', 1, 0xFFFFFFFF};
  const ComponentDescription newHandler{'dhlr', 'alis', 'vlmr', 1 | componentIsThreadSafe, 0xFFFFFFFF};
  // All must be registered before the entry, which does the sorting. The two handlers differ only
  // in the flag for thread safety.
  for (const ComponentDescription& description : {legacyCodec, oldHandler, newHandler}) add(description);
  // The library's own exporter comes before others for its file type.
  add({'spit', 'MooV', 'othr', 0, 0});
  const Component exporter = add({'spit', 'MooV', 'vlmr', 0, 0});
  EnterMovies();
  EXPECT_EQ(count(legacyCodec), 0);
  EXPECT_EQ(count(oldHandler), 0);
  EXPECT_GT(count(newHandler), 0);
  // The other maker's exporter was registered first and would win if the order had stayed.
  const ComponentInstance instance = OpenDefaultComponent('spit', 'MooV');
  ComponentDescription opened{};
  GetComponentInfo(instance, &opened, nullptr);
  EXPECT_EQ(opened.manufacturer, 'vlmr');
  CloseComponent(instance);
  UnregisterComponent(exporter);
  ExitMovies();
}

TEST(LibraryThreads, OneEntersWhileAnotherLeaves) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 1000; ++round) {
        EXPECT_EQ(EnterMovies(), 0);
        // Nobody's last exit takes them away from one that has entered. A busy machine comes back late each time.
        for (int look = 0; look < 200; ++look) ASSERT_NE(GetAppGlobals_priv(), nullptr);
        // Now and then the other thread gets its turn between entry and exit, where a wrong last
        // exit would show.
        if (round % 10 == 0) std::this_thread::yield();
        ASSERT_NE(GetAppGlobals_priv(), nullptr);
        ExitMovies();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Both threads have left as often as they entered, so nothing remains.
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);
}
