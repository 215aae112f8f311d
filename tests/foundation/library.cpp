#include "kinemo/library.h"

#include <gtest/gtest.h>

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
  EXPECT_EQ(EnterMovies(), 0);
  ExitMovies();
}

TEST(Library, RegistersItsVersion) {
  EnterMovies();
  std::uint32_t value = 0;
  EXPECT_EQ(Gestalt('kmim', &value), 0);
  EXPECT_EQ(value, 0x01008000u);
  EXPECT_EQ(GetDorvikVersion(), value);
  EXPECT_EQ(Gestalt('kmrs', &value), 0);
  EXPECT_EQ(value, 1u);
  __KMInitializeGestaltValues();
  EXPECT_EQ(Gestalt('kmth', &value), 0);
  EXPECT_EQ(value, 63u);
  ExitMovies();
}

TEST(Library, ANewerOneLendsItsVersion) {
  SetGestaltValue('kmim', 0x06008000);
  EnterMovies();
  EXPECT_EQ(GetDorvikVersion(), 0x06008000u);
}

TEST(Library, WorksWithoutItsResourceFile) {
  std::filesystem::remove_all(bundle());
  LogRecorder log;
  EXPECT_EQ(INIT_KinemoLib(), -193);
  EXPECT_TRUE(log.contains("Kinemo was unable to locate the velmar.Kinemo bundle."));
  EXPECT_EQ(EnterMovies(), 0);
  OSErr error = 0;
  EXPECT_EQ(KMGetDorvikResource_priv('vers', 1, 0, &error), nullptr);
  EXPECT_EQ(error, -192);
  ExitMovies();
}

TEST(Library, RemovesLegacyCodecs) {
  const ComponentRegistration legacy{{'imdc', 'IV41', 'intl', 0, 0}, 1, "old", {}, {}};
  RegisterComponent(legacy);
  const ComponentDescription any{'imdc', 0, 'intl', 0, 0};
  EXPECT_EQ(CountComponents(&any), 1);
  EnterMovies();
  EXPECT_EQ(CountComponents(&any), 0);
}

TEST(LibraryThreads, OneEntersWhileAnotherLeaves) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 2; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 1000; ++round) {
        EXPECT_EQ(EnterMovies(), 0);
        // Nobody's last exit takes them away from one that has entered.
        for (int look = 0; look < 20; ++look) {
          ASSERT_NE(GetAppGlobals_priv(), nullptr);
          std::this_thread::yield();
        }
        ExitMovies();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(GetAppGlobals_priv(), nullptr);
}
