/*
 * Writes trace lines, filtered by level and group, to the console, the system log or a file.
 * DbgSetTraceUsingMediaKeys reads the debug keys into atomic levels and picks the destination;
 * until then the levels are 0 and the console is used. Trace calls compare their level without a
 * lock, and the text then goes through write(), which shares a mutex with the change of
 * destination. Asserts and direct prints skip the filter.
 */
#include "kinemo/audio_trace.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <iterator>

#include "foundation/debug_keys.h"
#include "host/mutex.h"
#include "host/plain_locale.h"
#include "host/system.h"

namespace {

// Each level can be given by name or by digit. The null name ends the table.
constexpr DebugKeyLookup levelNames[] = {
    {"none", 0},  {"error", 1},   {"terse", 2}, {"bail", 3}, {"warning", 4}, {"info", 5},
    {"alloc", 6}, {"verbose", 7}, {"0", 0},     {"1", 1},    {"2", 2},       {"3", 3},
    {"4", 4},     {"5", 5},       {"6", 6},     {"7", 7},    {nullptr, 0}};
constexpr std::uint32_t highestLevel = 7;

// In the order of AudioTraceGroup.
constexpr const char* groupKeys[] = {
    "AudioEngineTraceInterrupt", "AudioEngineTraceMessaging",   "AudioEngineTracePerformance",
    "AudioEngineTraceEngine",    "AudioEngineTraceAPI",         "AudioEngineTraceDispatch",
    "AudioEngineTraceContext",   "AudioEngineTraceTestHarness", "AudioEngineTraceProcessor",
    "AudioEngineTraceMixer",     "AudioEngineTraceUtility",     "AudioEngineTraceTransport",
    "AudioEngineTraceTasking",   "AudioEngineTracePrivate"};

// Atomic, so that isTraced() can read the levels on any thread while the keys are being read
// again.
std::atomic<std::uint32_t> globalLevel{0};
// There are more slots than group keys: 16 against 14. The last two follow the general level
// alone.
std::array<std::atomic<std::uint32_t>, 16> groupLevels{};

enum class Destination { console, systemLog, file, none };

// The lines may come from any thread while the keys are read anew.
Mutex outputMutex;
Destination destination GUARDED_BY(outputMutex) = Destination::console;
// Not null exactly while the destination is the file; both change together under the lock.
std::FILE* logFile GUARDED_BY(outputMutex) = nullptr;

void write(const char* text) {
  const Lock lock(outputMutex);
  if (destination == Destination::systemLog) SystemLog(6, text);
  std::FILE* const stream = destination == Destination::console ? stdout
                            : destination == Destination::file  ? logFile
                                                                : nullptr;
  // The system log has had its text by now, and "none" wants nothing.
  if (!stream) return;
  std::fputs(text, stream);
  // DbgAssert raises a signal right after its line. Text still in the buffer would be lost if that
  // ends the process.
  std::fflush(stream);
}

std::FILE* openLog(const char* path) {
  // Mode "a" would create the file, so opening it for reading first makes sure that only a file
  // somebody has put there is logged to.
  std::FILE* const existing = std::fopen(path, "r");
  if (!existing) {
    std::printf("AudioEngineDebug: Log file %s does not exist. Logging disabled\n", path);
    return nullptr;
  }
  std::fclose(existing);
  std::FILE* const log = std::fopen(path, "a");
  if (!log) {
    std::printf("AudioEngineDebug: Error opening log file. Logging disabled\t");
    return nullptr;
  }
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  // tm_year counts from 1900 and tm_mon from 0: 100 and 0 are printed as 2000-01.
  std::fprintf(log, "\n**** LOG START TIME: %4d-%02d-%02d %02d:%02d:%02d ****\n", local.tm_year + 1900,
               local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
  std::fflush(log);
  return log;
}

void chooseDestination(const char* word) {
  constexpr struct {
    const char* word;
    Destination destination;
  } words[] = {{"", Destination::console},
               {"console", Destination::console},
               {"syslog", Destination::systemLog},
               {"none", Destination::none}};
  const Lock lock(outputMutex);
  // The old file is closed even if the same one is chosen again. The lock keeps write() from using
  // it meanwhile.
  if (logFile) std::fclose(logFile);
  logFile = nullptr;
  for (const auto& each : words) {
    if (!isSameWithoutCase(word, each.word)) continue;
    destination = each.destination;
    return;
  }
  // A word that is not in the table is a path, except "file", which stands for the fixed one. If
  // the log can't be opened, tracing goes nowhere instead of back to the console.
  logFile = openLog(isSameWithoutCase(word, "file") ? "/tmp/kmaudio.log" : word);
  destination = logFile ? Destination::file : Destination::none;
}

// The higher of the two levels decides: with 2 in general and 5 for the group, level 4 is traced
// in that group alone. A group key below the general level therefore silences nothing. The group
// is checked against the array before it is used as an index.
bool isTraced(std::uint32_t level, std::uint32_t group) {
  return level <= highestLevel && group < groupLevels.size() &&
         (level <= globalLevel || level <= groupLevels[group]);
}

// The part of a path after its last slash or backslash, cut to 63 characters. A null path gives an
// empty name. The text lives in the object, so it is good only until the end of the full
// expression that makes a temporary one.
struct FileName {
  char text[64] = "";
  explicit FileName(const char* path) {
    if (!path) return;
    const char* name = path;
    for (const char* at = path; *at; ++at) {
      if (*at == '/' || *at == '\\') name = at + 1;
    }
    std::snprintf(text, sizeof text, "%s", name);
  }
};

int threadNumber() { return static_cast<int>(syscall(SYS_gettid)); }

}  // namespace

void DbgSetTraceUsingMediaKeys() {
  std::int32_t all = 0;
  KMDebugKeysGetInteger_priv("AudioEngineTraceAll", &all, 0, levelNames, usualDebugKeyMode);
  const auto level = static_cast<std::uint32_t>(all);
  if (level != globalLevel) {
    globalLevel = level;
    // Reaches the slots without a key too, which the loop below does not touch.
    for (auto& group : groupLevels) group = level;
  }
  for (std::size_t i = 0; i < std::size(groupKeys); ++i) {
    std::int32_t own = 0;
    // The general level is the default, so a group without a key of its own follows it.
    KMDebugKeysGetInteger_priv(groupKeys[i], &own, all, levelNames, usualDebugKeyMode);
    groupLevels[i] = static_cast<std::uint32_t>(own);
  }
  char word[1024] = "";
  KMDebugKeysGetString_priv("AudioEngineDebugOutput", sizeof word, word, "", nullptr, usualDebugKeyMode);
  chooseDestination(word);
}

void DbgPrint(const char* prefix, const char* file, const char* function, int line, std::uint32_t objectID,
              const char* text) {
  // Room for 512 characters and the final null; snprintf cuts what is longer.
  char whole[513];
  std::snprintf(whole, sizeof whole, "%s: %s::%s( oid=%x, tid=%x, line=%d ):  %s\n", prefix,
                FileName(file).text, function, objectID, threadNumber(), line, text);
  write(whole);
}

void DbgTrace(std::uint32_t level, std::uint32_t group, const char* prefix, const char* file,
              const char* function, int line, std::uint32_t objectID, const char* text) {
  if (isTraced(level, group)) DbgPrint(prefix, file, function, line, objectID, text);
}

// The text goes out as it is, without the heading and the newline that DbgPrint adds.
void DbgPrintMessage(std::uint32_t level, std::uint32_t group, const char* text) {
  if (text && isTraced(level, group)) write(text);
}

void DbgAssert(const char* file, const char* function, int line, std::uint32_t objectID,
               const char* expression) {
  char whole[513];
  std::snprintf(whole, sizeof whole, "KM: %s::%s( oid=%x, tid=%x, line=%d ):  ASSERT(%s) failed\n",
                FileName(file).text, function, objectID, threadNumber(), line, expression);
  write(whole);
  DbgBreakPoint();
}

// A debugger stops here. Without one, and without a handler, SIGINT ends the process.
void DbgBreakPoint() { std::raise(SIGINT); }
