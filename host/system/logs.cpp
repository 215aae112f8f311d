/*
 * Brings log lines from several interfaces to syslog by way of writeLine, which makes each a
 * single line of limited length. While a LogRecorder is recording, the lines go to a list in
 * memory instead. That list and its flag belong to the whole process and are guarded by
 * recorderMutex. The filter applies to vsl_log alone.
 */
#include <syslog.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <fstream>
#include <map>
#include <new>

#include "host/errors.h"
#include "host/lasting.h"
#include "host/memory/block.h"
#include "host/mutex.h"
#include "host/pascal_text.h"
#include "host/plain_locale.h"
#include "host/system.h"

struct VslMessage {
  std::map<std::string, std::string> keys;
};

namespace {

// One bit for each level, 1 << level. 0x3F lets 0 to 5 through, so LOG_INFO (6) and LOG_DEBUG (7)
// are dropped until the mask is changed.
std::atomic<int> filter = 0x3F;

Mutex recorderMutex;
bool isRecording GUARDED_BY(recorderMutex) = false;
// Hold recorderMutex for as long as the reference is in use.
std::vector<LogRecorder::Line>& recorded() {
  static Lasting<std::vector<LogRecorder::Line>> lines;
  return *lines;
}

// Takes an unsigned char so that bytes from 0x80 up do not turn negative and count as less than a
// space, which would blank out UTF-8 text.
bool isControl(unsigned char c) { return c < ' ' || c == 0x7F; }

// Texts come from files and the network too: none of them may end the line and begin another.
void writeLine(int level, std::string_view text) {
  // Of a fixed size, because what is wrong may be that memory is short.
  char line[4096];
  // Of a text of 5000 bytes the first 4095 are copied; the last place is kept for the terminator.
  char* const end = std::replace_copy_if(
      text.begin(), text.begin() + static_cast<std::ptrdiff_t>(std::min(text.size(), sizeof line - 1)), line,
      isControl, ' ');
  *end = '\0';
  {
    const Lock lock(recorderMutex);
    if (isRecording) {
      const WithoutFailure undisturbed;  // a test's own
      recorded().push_back({level, line});
      return;
    }
  }
  // The text is an argument and not the format, so a percent sign in it is just a character. The
  // mask keeps the priority and drops any facility bits.
  syslog(level & LOG_PRIMASK, "%s", line);
}

std::string formatted(const char* format, std::va_list arguments) {
  const PlainLocale locale;
  std::va_list again;
  va_copy(again, arguments);
  // The first pass only measures, but it uses up the argument list, hence the copy for the second.
  // A failure gives a negative length, which is taken as 0.
  std::string text(std::max(0, std::vsnprintf(nullptr, 0, format, arguments)), '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, again);
  va_end(again);
  return text;
}

// The kernel names the process that traces this one; 0 is nobody.
bool isBeingDebugged() {
  std::ifstream status("/proc/self/status");
  for (std::string key; status >> key;) {
    if (int tracer = 0; key == "TracerPid:") return status >> tracer && tracer != 0;
  }
  return false;
}

}  // namespace

void SystemLog(int level, const char* text) {
  withoutExceptions([&] { writeLine(level, text); });
}

std::string WithoutControlCharacters(std::string text) {
  std::replace_if(text.begin(), text.end(), isControl, ' ');
  // UTF-8 writes the others, from 0x80 to 0x9F, with two bytes.
  for (std::size_t i = 0; (i = text.find('\xC2', i)) != text.npos; ++i) {
    // C2 85 becomes two spaces, so the length stays the same; C2 A9 stays, because A9 & E0 is A0.
    if (i + 1 < text.size() && (text[i + 1] & 0xE0) == 0x80) text.replace(i, 2, "  ");
  }
  return text;
}

void TracePoint(std::uint32_t code, Word a, Word b, Word c, Word d) {
  withoutExceptions([&] {
    char line[128];
    std::snprintf(line, sizeof line, "trace 0x%08X 0x%tX 0x%tX 0x%tX 0x%tX", static_cast<unsigned>(code),
                  a.to<std::ptrdiff_t>(), b.to<std::ptrdiff_t>(), c.to<std::ptrdiff_t>(),
                  d.to<std::ptrdiff_t>());
    writeLine(LOG_DEBUG, line);
  });
}

void DebugStr(ConstStr255Param message) {
  withoutExceptions([&] {
    writeLine(LOG_NOTICE, charactersOf(message));
    // Without a debugger to catch it, this signal would by default end the process.
    if (isBeingDebugged()) std::raise(SIGTRAP);
  });
}

VslMessage* vsl_new() { return new (std::nothrow) VslMessage; }

void vsl_free(VslMessage* message) { delete message; }

void vsl_set(VslMessage* message, const char* key, const char* text) {
  withoutExceptions([&] {
    if (message && key) message->keys[key] = text ? text : "";
  });
}

void vsl_log(VslMessage* message, int level, const char* format, ...) {
  // The level is checked before the shift, which is undefined for a negative or too large count.
  if (!message || level < 0 || level > LOG_DEBUG || !(filter & 1 << level)) return;
  std::va_list arguments;
  va_start(arguments, format);
  withoutExceptions([&] {
    std::string line = formatted(format, arguments);
    // The map is sorted, so the pairs follow in the order of their keys: "text [a 1] [b 2]".
    for (const auto& [key, value] : message->keys) line += " [" + key + " " + value + "]";
    writeLine(level, line);
  });
  va_end(arguments);
}

int vsl_set_filter(int mask) { return filter.exchange(mask); }

LogRecorder::LogRecorder() {
  const Lock lock(recorderMutex);
  recorded().clear();
  isRecording = true;
}

LogRecorder::~LogRecorder() {
  const Lock lock(recorderMutex);
  isRecording = false;
}

std::vector<LogRecorder::Line> LogRecorder::lines() const {
  const Lock lock(recorderMutex);
  return recorded();
}

bool LogRecorder::contains(const std::string& text) const {
  // A copy, so the search runs without the lock.
  const auto all = lines();
  return std::any_of(all.begin(), all.end(),
                     [&](const Line& line) { return line.text.find(text) != std::string::npos; });
}
