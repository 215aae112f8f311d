/*
 * Checks which trace messages get through and where they go: standard output, a file or the system
 * log. The levels and the destination come from media keys, so the tests first call readKeys and
 * then trace. What was read stays in the library until the keys are read again.
 */
#include "kinemo/audio_trace.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "host/system.h"
#include "kinemo/library.h"
#include "tests/output/keys.h"

namespace {

// Holds the other arguments fixed, so that the expected text is known: the folder is dropped from
// the path, and 0xAB appears as oid=ab.
void trace(std::uint32_t level, std::uint32_t group, const char* text) {
  DbgTrace(level, group, "KM", "folder/file.cpp", "mix", 12, 0xAB, text);
}

// The library reads its debug keys once after it was entered, and only when they are unlocked.
void readKeys(std::initializer_list<std::pair<const char*, const char*>> keys) {
  setenv("KinemoSafety", "KEY", 1);
  EnterMovies();
  for (const auto& [key, value] : keys) registerKey(key, value);
  // Keys are registered within one entry. Leaving and entering again lets the library read them
  // anew.
  ExitMovies();
  EnterMovies();
  DbgSetTraceUsingMediaKeys();
}

}  // namespace

TEST(AudioTrace, ShowsWhatTheLevelsLetThrough) {
  trace(1, traceMixer, "too early");
  // The calls below show the limits: "warning" lets level 4 through but not 5, and "verbose" lets
  // 7 through but not 8. The mixer's own key wins over the one for all groups.
  readKeys({{"AudioEngineTraceAll", "warning"}, {"AudioEngineTraceMixer", "verbose"}});
  testing::internal::CaptureStdout();
  // The %s has to come out unchanged, which shows that the text is not taken as a format.
  trace(5, traceMixer, "mixer %s");
  trace(5, traceMessaging, "hidden");
  trace(4, traceMessaging, "messages");
  trace(4, 16, "no such group");
  DbgPrintMessage(7, traceMixer, "bare\n");
  DbgPrintMessage(8, traceMixer, "hidden");
  std::string text = testing::internal::GetCapturedStdout();
  EXPECT_EQ(text.find("KM: file.cpp::mix( oid=ab, tid="), 0u);
  EXPECT_NE(text.find(", line=12 ):  mixer %s\nKM: "), std::string::npos);
  EXPECT_NE(text.find("messages\nbare\n"), std::string::npos);
  EXPECT_EQ(text.find("hidden"), std::string::npos);
  EXPECT_EQ(text.find("no such"), std::string::npos);
}

TEST(AudioTrace, NeverMakesALogFile) {
  // The process id keeps test runs at the same time from sharing a file.
  const std::string path = testing::TempDir() + "kinemo-trace-" + std::to_string(getpid());
  testing::internal::CaptureStdout();
  readKeys({{"AudioEngineTraceAll", "7"}, {"AudioEngineDebugOutput", path.c_str()}});
  trace(1, 0, "nowhere");
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "AudioEngineDebug: Log file " + path + " does not exist. Logging disabled\n");
  EXPECT_FALSE(std::filesystem::exists(path));

  // The temporary stream is closed at the end of this statement, so "old" is on disk before the
  // keys are read again. The log must be appended to it.
  std::ofstream(path) << "old";
  DbgSetTraceUsingMediaKeys();
  trace(1, 0, "line");
  std::stringstream log;
  log << std::ifstream(path).rdbuf();
  EXPECT_EQ(log.str().find("old\n**** LOG START TIME: "), 0u);
  EXPECT_NE(log.str().find("):  line\n"), std::string::npos);
  std::filesystem::remove(path);
}

TEST(AudioTrace, AFailedAssertionInterrupts) {
  std::signal(SIGINT, SIG_DFL);  // shells ignore it in what they start in the background
  testing::internal::CaptureStdout();
  // The statement runs in a child process, whose output still lands in the capture set up before.
  EXPECT_EXIT(DbgAssert("a/file.cpp", "mix", 3, 1, "x > 0"), testing::KilledBySignal(SIGINT), "");
  EXPECT_NE(testing::internal::GetCapturedStdout().find("line=3 ):  ASSERT(x > 0) failed\n"),
            std::string::npos);
}

TEST(AudioTrace, GoesToTheSystemLog) {
  readKeys({{"AudioEngineTraceAll", "info"}, {"AudioEngineDebugOutput", "SysLog"}});
  LogRecorder log;
  DbgPrintMessage(5, 0, "text");
  ASSERT_EQ(log.lines().size(), 1u);
  EXPECT_EQ(log.lines()[0].text, "text");
  // Level 5 of the trace becomes 6 in the system log, which is LOG_INFO.
  EXPECT_EQ(log.lines()[0].level, 6);
}
