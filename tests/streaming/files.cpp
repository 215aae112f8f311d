// What streaming components leave in files: logs and measured speeds.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <clocale>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <sstream>
#include <thread>
#include <vector>

#include "foundation/access_keys.h"
#include "host/files/side_files.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/library.h"
#include "kinemo/streaming_logs.h"
#include "kinemo/streaming_preferences.h"
#include "kinemo/streaming_threads.h"
#include "streaming/network/network_interfaces.h"
#include "tests/support/bytes.h"
#include "tests/support/host_folder.h"

namespace {

std::filesystem::path findFile(const std::string& name) {
  for (const auto& one : std::filesystem::recursive_directory_iterator(scratchFolder())) {
    const bool isBesideAnother = one.path().parent_path().filename() == sideFolderName;
    if (!isBesideAnother && one.path().filename().string().find(name) != std::string::npos) return one.path();
  }
  return {};
}

}  // namespace

TEST(StreamingLogs, KeepWhatIsWritten) {
  EnterMovies();
  KMSLogRef log = nullptr;
  ASSERT_EQ(KMSLogNewLog("test.log", kmsLogOverwrites, &log), noErr);
  EXPECT_EQ(KMSLogWriteString(log, "text", kmsLogLineEnd), noErr);
  EXPECT_EQ(KMSLogWriteNum(log, 255, 0), noErr);
  EXPECT_EQ(KMSLogWriteNum(log, 255, kmsLogHexadecimal | kmsLogLineEnd), noErr);
  std::setlocale(LC_ALL, "de_DE.UTF-8");  // where it is installed, a decimal comma
  EXPECT_EQ(KMSLogPrintf(log, 0, "%s %.1f\n", "number", 12.5), noErr);
  std::setlocale(LC_ALL, "C");
  const unsigned char bytes[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 'A'};
  EXPECT_EQ(KMSLogWriteHexData(log, bytes, sizeof bytes, 0), noErr);
  const std::filesystem::path file = findFile("test.log");
  EXPECT_EQ(contentsOf(file), "");
  EXPECT_EQ(KMSLogFlush(log), noErr);
  EXPECT_EQ(contentsOf(file), "text\n2550x000000FF\nnumber 12.5\n0001 0203 0405 0607  0841    *********A\n");

  // Whoever keeps logs small empties them while they are written.
  std::filesystem::resize_file(file, 0);
  KMSLogWriteString(log, "new", 0);
  EXPECT_EQ(KMSLogFlush(log), noErr);
  EXPECT_EQ(contentsOf(file), "new");
  KMSLogRelease(log);
  EXPECT_TRUE(std::filesystem::exists(file));

  ASSERT_EQ(KMSLogNewLog("empty", 0, &log), noErr);
  EXPECT_FALSE(findFile("empty").empty());
  KMSLogRelease(log);
  EXPECT_TRUE(findFile("empty").empty());
  EXPECT_EQ(KMSLogWriteEOL(nullptr, 0), paramErr);
  ExitMovies();
}

TEST(StreamingLogs, HaveNamesInAllLetters) {
  KMSLogRef log = nullptr;
  for (const char* name : {"Größe.log", "記録.log"}) {
    ASSERT_EQ(KMSLogNewLog(name, 0, &log), noErr);
    KMSLogWriteString(log, name, 0);
    KMSLogRelease(log);
    EXPECT_EQ(contentsOf(findFile(name)), name);
  }
}

TEST(StreamingLogs, MayHaveOneName) {
  KMSLogRef logs[2];
  for (KMSLogRef& log : logs) {
    ASSERT_EQ(KMSLogNewLog("same.log", kmsLogOverwrites, &log), noErr);
    KMSLogWriteString(log, "text", 0);
  }
  for (KMSLogRef log : logs) KMSLogRelease(log);
  for (int i = 0; i < 2; ++i) {
    const std::filesystem::path file = findFile("same");
    EXPECT_EQ(contentsOf(file), "text");
    std::filesystem::remove(file);
  }
}

TEST(StreamingLogs, KeepTheirNamesInSeparateFiles) {
  setenv("KinemoSafety", "KEY", 1);  // lets debug keys count
  EnterMovies();
  const auto* const key = reinterpret_cast<ConstStr255Param>("\21kms_log_sep_files");
  OwnedHandle kilobytes;
  QRMemPtrToHand("1", kilobytes.out(), 1);
  ASSERT_EQ(KMRegisterAccessKey_priv(key, accessKeyIsSystemWide, kilobytes), noErr);
  KMSLogRef logs[2];
  const char* const names[] = {"many", "mama"};
  for (int i : {0, 1}) {
    ASSERT_EQ(KMSLogNewLog(names[i], 0, &logs[i]), noErr);
    KMSLogWriteString(logs[i], names[i], 0);
  }
  for (int i : {0, 1}) {
    KMSLogRelease(logs[i]);
    EXPECT_EQ(contentsOf(findFile(names[i])), names[i]);
  }
  EXPECT_EQ(KMUnregisterAccessKey_priv(key, accessKeyIsSystemWide, kilobytes), noErr);
  ExitMovies();
}

// Its clients don't know of each other.
TEST(StreamingLogThreads, OneLogHasManyWriters) {
  constexpr int writers = 4, lines = 500;
  std::vector<std::thread> threads;
  for (int i = 0; i < writers; ++i) {
    threads.emplace_back([] {
      KMSLogRef log = nullptr;
      ASSERT_EQ(KMSLogCopyGlobalLog('many', true, &log), noErr);
      for (int line = 0; line < lines; ++line) KMSLogWriteString(log, "a line", 0);
      KMSLogRelease(log);
    });
  }
  for (std::thread& thread : threads) thread.join();
  KMSLogRef log = nullptr;
  ASSERT_EQ(KMSLogCopyGlobalLog('many', false, &log), noErr);
  EXPECT_EQ(KMSLogFlush(log), noErr);
  std::ifstream file(findFile("many"));
  const std::string text((std::istreambuf_iterator<char>(file)), {});
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), writers * lines);
  EXPECT_EQ(text.size(), writers * lines * sizeof "a line");
}

TEST(StreamingLogs, KeepTheLastLinesOfAProgramThatEnds) {
  const auto end = [] {
    EnterMovies();
    KMSLogRef log = nullptr, empty = nullptr;
    KMSLogNewLog("last.log", kmsLogOverwrites, &log);
    KMSLogNewLog("unused.log", 0, &empty);
    KMSLogWriteString(log, "last words", 0);
    std::exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
  EXPECT_EQ(contentsOf(findFile("last.log")), "last words");
  EXPECT_TRUE(findFile("unused.log").empty());
}

// Whatever cannot be had, the program goes on.
TEST(StreamingCalls, OutliveShortMemory) {
  EnterMovies();
  KMSNetworkThreadRef thread = nullptr;
  ASSERT_EQ(KMSNetworkThreadCreate(0, &thread), noErr);
  constexpr char name[] = "a name that is too long to lie within a string";
  // 127.0.0.1, so that no name server is asked.
  constexpr char url[] = "rtsp://0000000177.0000000.0000000.0000001/movie";
  const auto release = [](KMSLogRef log) {
    if (log) KMSLogRelease(log);
  };
  const std::function<void()> calls[] = {
      [&] {
        KMSLogRef log = nullptr;
        KMSLogNewLog(name, kmsLogIsDated, &log);
        release(log);
      },
      [&] {
        KMSLogRef log = nullptr;
        KMSLogNewLogForInstance(nullptr, name, 0, &log);
        release(log);
      },
      [&] {
        KMSNetworkThreadCallback callback{
            [](Word, Word, Word, Word) -> std::int32_t { return kmsRemoveCallback; }, {}, 0, 0};
        KMSNetworkThreadAddCallback(thread, &callback);
        KMSNetworkThreadCancelCallback(thread, &callback);
      },
      [&] {
        bool isModem = false;
        KMSIsModemConnectionWithURL(url, sizeof url - 1, &isModem);
      },
  };
  for (const auto& call : calls) {
    for (int n = 1;; ++n) {
      // Each log beside a new one costs it memory.
      std::filesystem::remove_all(scratchFolder() / "config" / "KMSLogs");
      const MemoryFailure failure(n);
      call();
      if (!failure.happened()) break;
    }
  }
  ExitMovies();
}

TEST(BandwidthCache, RemembersServersAndTheirDomains) {
  if (std::endian::native == std::endian::big) GTEST_SKIP() << "property lists cannot be read";
  const std::vector<NetworkInterface> interfaces = currentInterfaces();
  if (interfaces.empty()) GTEST_SKIP() << "there is no network";
  const std::string& own = interfaces.front().address;
  std::int32_t speed = -1;
  EXPECT_EQ(KMSBandwidthCacheUpdate("media.example.com", "1.2.3.4", 99), noErr);  // no address of ours
  EXPECT_EQ(KMSBandwidthCacheUpdate("media.example.com", own.c_str(), 40), noErr);
  EXPECT_EQ(KMSBandwidthCacheUpdate("10.0.1.5", own.c_str(), 7), noErr);
  KMSBandwidthCacheDispose();  // so that the file is read
  const struct {
    const char* server;
    std::int32_t speed;
  } cases[] = {{"media.example.com", 40},
               {"www.example.com", 40},
               {"example.org", 0},
               {"10.0.1.5", 7},
               {"10.0.1.6", 0}};
  for (const auto& one : cases) {
    EXPECT_EQ(KMSBandwidthCacheLookup(one.server, &speed), noErr);
    EXPECT_EQ(speed, one.speed) << one.server;
  }
  EXPECT_EQ(KMSBandwidthCacheReset(), noErr);
  EXPECT_EQ(KMSBandwidthCacheReset(), noErr) << "nothing is left to delete";
  EXPECT_NE(KMSBandwidthCacheLookup("media.example.com", &speed), noErr);
  EXPECT_EQ(speed, 0);
}

TEST(BandwidthCache, KeepsWhatTwoProgramsMeasure) {
  if (std::endian::native == std::endian::big) GTEST_SKIP() << "property lists cannot be read";
  const std::vector<NetworkInterface> interfaces = currentInterfaces();
  if (interfaces.empty()) GTEST_SKIP() << "there is no network";
  constexpr int servers = 40;
  const auto nameOf = [](int server) { return 's' + std::to_string(server) + ".example"; };
  const auto measure = [&](int first) {
    for (int i = first; i <= servers; i += 2)
      KMSBandwidthCacheUpdate(nameOf(i).c_str(), interfaces.front().address.c_str(), i);
  };
  const pid_t other = fork();
  if (other == 0) {
    measure(1);
    _exit(0);
  }
  measure(2);
  waitpid(other, nullptr, 0);
  KMSBandwidthCacheDispose();  // so that the file is read
  for (int i = 1; i <= servers; ++i) {
    std::int32_t speed = 0;
    EXPECT_EQ(KMSBandwidthCacheLookup(nameOf(i).c_str(), &speed), noErr);
    EXPECT_EQ(speed, i);
  }
}
