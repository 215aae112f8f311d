/*
 * Keeps buffered text logs that callers share through counted references. A writing call looks its
 * log up in liveLogs, locks it through LogInUse and goes on to KMSLog::write, which puts time,
 * text and line end into the buffer; writeBuffer moves that to the file. makeLog fills and opens a
 * record before it enters it in liveLogs and then in OpenLogs, which finds logs by identifier and
 * empties them when the process ends. Debug keys can add flags and change the limit while a log is
 * made.
 */
#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/debug_keys.h"
#include "foundation/live_set.h"
#include "host/clock.h"
#include "host/mutex.h"
#include "host/pascal_text.h"
#include "host/plain_locale.h"
#include "kinemo/streaming.h"
#include "kinemo/streaming_logs.h"
#include "streaming/logs/log_files.h"

namespace {

constexpr std::uint32_t usualLimit = 4096;

Mutex listMutex;  // of the logs that are found by an identifier

bool hasKey(const char* name) {
  bool value = false;
  return KMDebugKeysGetBoolean_priv(name, &value, false, nullptr, logKeyMode);
}

template <typename... Arguments>
std::string format(const char* text, Arguments... arguments) {
  // Longer results are cut to 127 characters, so this is for short pieces only.
  char buffer[128];
  std::snprintf(buffer, sizeof buffer, text, arguments...);
  return buffer;
}

std::tm localTime() {
  const std::time_t now = static_cast<std::time_t>(WallClock());
  std::tm local{};
  // The caller's own structure is filled, so threads don't share the static one of localtime.
  localtime_r(&now, &local);
  return local;
}

// Puts a stamp in front of the extension.
std::string dated(std::string name) {
  const std::tm now = localTime();
  // The low byte of the unique ID tells logs of the same second apart. On 5 March 2024 at 14:07:09
  // with a low byte of 7 the stamp is "240305 14070907".
  const std::string stamp =
      format("%02d%02d%02d %02d%02d%02d%02u", now.tm_year % 100, now.tm_mon + 1, now.tm_mday, now.tm_hour,
             now.tm_min, now.tm_sec, KMSGetLocalUniqueID() & 0xFF);
  // Without a dot rfind gives npos, which min turns into the size, so the stamp goes to the end.
  return name.insert(std::min(name.rfind('.'), name.size()), stamp);
}

// Gives lines of up to 16 bytes: pairs with a space between them, two spaces in the middle, then
// the characters, with '*' for what is not printable ASCII. The bytes 41 42 0A become "4142 0A
// AB*". A short last line is not padded, so its characters stand further left.
std::string hexDump(const unsigned char* bytes, std::size_t length) {
  constexpr std::size_t lineLength = 16;
  std::string text;
  for (std::size_t start = 0; start < length; start += lineLength) {
    const std::size_t count = std::min(lineLength, length - start);
    std::string letters;
    for (std::size_t i = 0; i < count; ++i) {
      const unsigned char byte = bytes[start + i];
      if (i > 0 && i % 2 == 0) text += i == 8 ? "  " : " ";
      text += format("%02X", byte);
      letters += byte >= 32 && byte < 127 ? static_cast<char>(byte) : '*';
    }
    text += "    " + letters + '\n';
  }
  return text;
}

}  // namespace

struct KMSLog : KeptRecord {
  Mutex mutex;  // of all below but the references: those who find a log by its code don't know of each other
  std::uint32_t flags = 0;
  // Atomic, because KMSLogRetain and KMSLogRelease change it without taking the mutex.
  std::atomic<std::int32_t> references{1};
  std::string buffer;
  // In bytes. The buffer is written when it has grown beyond this, not when it reaches it.
  std::uint32_t limit = usualLimit;
  std::uint32_t fileNumber = 0;
  OSType identifier = 0;
  // Kept for callers only; nothing in the writing of a log reads them.
  std::uint32_t contentFlags = 0, contentType = 0;
  FSSpec file{};
  // Zero while no file is open, as in a log that goes only to the console or after close.
  std::int16_t fork = 0;

  // Debug keys only add to the wanted flags. This must come before open, which looks at the
  // result.
  void setFlags(std::uint32_t wanted) {
    flags = wanted;
    if (hasKey("kms_log_toconsole")) flags |= kmsLogToConsole;
    if (hasKey("kms_log_onlyconsole")) flags |= kmsLogOnlyToConsole;
    const char* const wantsFiles = "kms_log_sep_files";  // with any value
    if (!KMDebugKeysGetString_priv(wantsFiles, 0, nullptr, nullptr, nullptr, logKeyMode)) return;
    constexpr std::int32_t usualKilobytes = 200;
    std::int32_t kilobytes = usualKilobytes;
    KMDebugKeysGetInteger_priv(wantsFiles, &kilobytes, usualKilobytes, nullptr, logKeyMode);
    flags |= kmsLogSeparateFiles;
    // At least one kilobyte: a value of 0 or below gives 1024 bytes instead of a limit of zero or
    // a huge unsigned one. The usual 200 give 204800.
    limit = static_cast<std::uint32_t>(std::max(kilobytes, 1)) * 1024;
  }
  ~KMSLog() {
    // Flushed first, since writing needs the open fork and close deletes a file that is still
    // empty. With separate files the flush opens the next one, which close then removes again.
    flush();
    close();
  }

  OSErr open() {
    if (flags & kmsLogOnlyToConsole) return noErr;
    OSErr error = FSpCreate(&file, 'CWIE', 'TEXT', 0);
    // A file that exists already is opened as it is, so its text stays and new text goes behind it
    // unless the flags below empty it.
    if (error == noErr || error == dupFNErr) error = FSpOpenDF(&file, openForReadingAndWriting, &fork);
    if (error != noErr) return error;
    const bool atStart = flags & (kmsLogOverwrites | kmsLogIsDated);
    if (atStart) FSSetForkSize(fork, fromStart, 0);
    return noErr;
  }
  // A file in which nothing was written is not kept.
  void close() {
    // Makes a second call do nothing, for instance the destructor's after closeAll.
    if (!fork) return;
    // Not zero, so that a file whose size can't be read is not taken for an empty one and deleted.
    std::int64_t size = 1;
    FSGetForkSize(fork, &size);
    FSCloseFork(fork);
    fork = 0;
    if (size == 0) FSpDelete(&file);
  }

  OSErr writeBuffer() {
    Size written = 0;
    OSErr error = noErr;
    if (fork && !buffer.empty()) {
      // Others may have emptied it meanwhile, as those do that keep logs small.
      error = FSWriteFork(fork, fromEnd, 0, static_cast<Size>(buffer.size()), buffer.data(), &written);
    }
    // Cleared after a failure too, and when no file is open, so the buffer can't grow without end.
    // Text that could not be written is lost.
    buffer.clear();
    if (error != noErr || !(flags & kmsLogSeparateFiles)) return error;
    // With separate files each successful write completes one file. close comes before the new
    // number, because it may delete the file under its present name.
    close();
    setFileNumber(++fileNumber);
    return open();
  }
  void setFileNumber(std::uint32_t number) {
    // The last three characters of the Pascal string are replaced and its length stays. In
    // "trace000" with length 8 they start at index 1 + 8 - 3 = 6. After 999 the numbers begin
    // again at 000.
    const std::string digits = format("%03u", number % 1000);
    // A name shorter than the digits is left alone, as the copy would start before its first
    // character.
    if (file.name[0] >= digits.size()) {
      std::memcpy(file.name + 1 + file.name[0] - digits.size(), digits.data(), digits.size());
    }
  }
  OSErr flush() {
    const OSErr error = buffer.empty() ? OSErr{noErr} : writeBuffer();
    // Without an open file there is nothing to flush, which is no error. After writeBuffer the
    // fork may already be that of the next file.
    return error == noErr && fork ? FSFlushFork(fork) : error;
  }

  OSErr put(std::string_view text, std::uint32_t how) {
    if (how & (kmsLogToConsole | kmsLogOnlyToConsole)) {
      std::fwrite(text.data(), 1, text.size(), stdout);
      // Returns before the buffer is touched, so this text never gets into the file, even if only
      // the single call asked for it.
      if (how & kmsLogOnlyToConsole) return noErr;
    }
    buffer += text;
    // A log that waits for a flush may grow past its limit, until KMSLogFlush or
    // KMSLogWriteToDiskIfBufferFull is called.
    const bool isFull = buffer.size() > limit && !(flags & kmsLogWaitsForFlush);
    return isFull || flags & kmsLogFlushes ? writeBuffer() : OSErr{noErr};
  }

  // What every call does: time, text and line end, as far as they are wanted.
  OSErr write(std::string_view text, std::uint32_t wanted) {
    // Flags of the call and of the log add up, so a call can ask for more than the log does.
    const std::uint32_t how = wanted | flags;
    OSErr error = how & kmsLogTime ? put(timeStamp(), how) : OSErr{noErr};
    if (error == noErr) error = put(text, how);
    // kmsLogNoLineEnd is looked for in the call's flags only. With it one call can leave out the
    // line end that the log adds otherwise, to build a line from several pieces.
    if (error == noErr && how & kmsLogLineEnd && !(wanted & kmsLogNoLineEnd)) error = put("\n", how);
    return error == noErr && how & kmsLogFlushes ? flush() : error;
  }
  static std::string timeStamp() {
    const std::tm now = localTime();
    char text[64];
    // Gives for instance "03/05/24 14:07:09: ". strftime returns the length, which becomes that of
    // the string.
    return {text, std::strftime(text, sizeof text, "%m/%d/%y %H:%M:%S: ", &now)};
  }
};

namespace {

// Every handle is looked up here before it is used. One whose log is gone gives null, which the
// calls answer with paramErr, zero or nothing at all.
constinit LiveSet<KMSLog> liveLogs;

// A log that is there, for one thread at a time.
class LogInUse {
 public:
  explicit LogInUse(KMSLogRef log) WITHOUT_THREAD_RULES : log_(liveLogs.find(log)) {
    if (log_) log_->mutex.lock();
  }
  ~LogInUse() WITHOUT_THREAD_RULES {
    // Runs before the member log_ is destroyed, so the record and its mutex still exist here.
    if (log_) log_->mutex.unlock();
  }
  LogInUse(const LogInUse&) = delete;
  LogInUse& operator=(const LogInUse&) = delete;

  // Null when the log is gone: test the object before using this.
  KMSLog* operator->() const { return log_.get(); }
  explicit operator bool() const { return static_cast<bool>(log_); }

 private:
  const Kept<KMSLog> log_;
};

// Those that somebody has opened. Logs that are gone leave when another one is made.
class OpenLogs {
 public:
  static void add(KMSLogRef log) {
    const Lock hold(mutex_);
    // Handles are compared but not followed here, as their logs may be gone.
    std::erase_if(all(), [](KMSLogRef one) { return !liveLogs.has(one); });
    all().push_back(log);
    // A static local is set once, so closeAll is registered with the first log and not again.
    static const bool isAtEnd = std::atexit(closeAll) == 0;
    // Nothing would empty the buffers at the end then, so this log writes at once.
    if (!isAtEnd) log->flags |= kmsLogFlushes;
  }
  // Held; nothing when none has the identifier.
  static Kept<KMSLog> find(OSType identifier) {
    const Lock hold(mutex_);
    for (KMSLogRef each : all()) {
      // What find gives keeps the log there after the list is unlocked, so the caller can go on
      // using it.
      Kept<KMSLog> log = liveLogs.find(each);
      if (log && log->identifier == identifier) return log;
    }
    return Kept<KMSLog>(nullptr);
  }

 private:
  // What was written shortly before the process ends is wanted most.
  static void closeAll() {
    const Lock hold(mutex_);
    for (KMSLogRef each : all()) {
      if (const LogInUse log(each); log) {
        // Flushed before closing, as the buffer needs the fork. Text written to the log afterwards
        // finds no fork and is dropped.
        log->flush();
        log->close();
      }
    }
  }
  static std::vector<KMSLogRef>& all() {
    // Never deleted, so the list is still there when closeAll runs at the end of the process.
    static auto* const logs = new std::vector<KMSLogRef>;
    return *logs;
  }
  static inline constinit Mutex mutex_;
};

OSErr makeLog(const FSSpec* file, std::string name, std::uint32_t flags, KMSLogRef* log) {
  *log = nullptr;
  auto* const made = makeRecord<KMSLog>();
  if (!made) return memFullErr;
  OSErr error = withoutExceptions([&]() -> OSErr {
    // First, since debug keys may add the flags that decide below about name and file.
    made->setFlags(flags);
    if (file) made->file = *file;
    // A given file needs no name, and a log for the console only needs no file.
    if (file || made->flags & kmsLogOnlyToConsole) return made->open();
    const auto openAs = [&](const std::string& fileName) {
      const OSErr found = findLogFile(fileName, &made->file);
      return found == noErr ? made->open() : found;
    };
    if (flags & kmsLogIsDated) name = dated(name);
    // Room for the number: setFileNumber overwrites the last three characters of the file's name,
    // so "trace.log000" is followed by "trace.log001".
    if (made->flags & kmsLogSeparateFiles) name += "000";
    const OSErr opened = openAs(name);
    // Another log has that name, perhaps one of another program.
    return opened == permErr ? openAs(dated(name)) : opened;
  });
  // Comes before OpenLogs, which throws out each handle that liveLogs doesn't have.
  if (error == noErr && !liveLogs.add(made)) error = memFullErr;
  if (error == noErr) {
    error = withoutExceptions([&] {
      OpenLogs::add(made);
      return OSErr{noErr};
    });
    // The list could not take the log. It must leave liveLogs too, or a handle to a record that is
    // let go below could still be found.
    if (error != noErr) liveLogs.remove(made);
  }
  if (error == noErr) {
    *log = made;
  } else {
    letGo(made);
  }
  return error;
}

OSErr write(KMSLogRef log, std::string_view text, std::uint32_t flags) {
  const LogInUse held(log);
  return held ? held->write(text, flags) : OSErr{paramErr};
}

}  // namespace

OSErr KMSLogNewLog(const char* name, std::uint32_t flags, KMSLogRef* log) {
  if (!name || !log) return paramErr;
  // Making the string from the name may already throw, so that happens inside as well.
  return withoutExceptions([&] { return makeLog(nullptr, name, flags, log); });
}
OSErr KMSLogNewLogFromSpec(const FSSpec* file, std::uint32_t flags, KMSLogRef* log) {
  if (!log) return paramErr;
  return makeLog(file, "", flags, log);
}
OSErr KMSLogNewLogForInstance(Component component, const char* prefix, std::uint32_t flags, KMSLogRef* log) {
  return withoutExceptions([&]() -> OSErr {
    if (!prefix || !log) return paramErr;
    // With the prefix "net", two instances and tick 123456 the name is "net002-00123456".
    const std::string name =
        prefix + format("%03d-%08u", static_cast<int>(CountComponentInstances(component)), TickCount());
    const OSErr error = makeLog(nullptr, name, flags, log);
    if (error == noErr) {
      // The first line tells which component the log belongs to, by the low 32 bits of its
      // reference. A failure to write it doesn't matter: the log has been made.
      KMSLogWriteNum(*log, static_cast<std::int32_t>(reinterpret_cast<std::intptr_t>(component)),
                     kmsLogTime | kmsLogLineEnd);
    }
    return error;
  });
}

OSErr KMSLogCopyGlobalLog(OSType identifier, bool create, KMSLogRef* log) {
  return withoutExceptions([&]() -> OSErr {
    // Held from the search until the identifier is set. Otherwise two threads that ask for the
    // same identifier could each make a log.
    const Lock hold(listMutex);
    // Keeps the log there until KMSLogRetain has counted the caller's reference.
    const Kept<KMSLog> known = OpenLogs::find(identifier);
    KMSLogRef found = known.get();
    if (!found) {
      if (!create) return noErr;
      std::string name;
      // The four bytes from the highest to the lowest: 'abcd' becomes the name "abcd".
      for (int shift = 24; shift >= 0; shift -= 8) name += static_cast<char>(identifier >> shift);
      if (const OSErr error = makeLog(nullptr, name, kmsLogLineEnd, &found)) return error;
      found->identifier = identifier;
    }
    // A new log then has two references, the caller's and the one from makeLog. The latter keeps
    // it findable after the callers have released theirs.
    KMSLogRetain(found);
    *log = found;
    return noErr;
  });
}

void KMSLogRetain(KMSLogRef log) {
  if (const Kept<KMSLog> held = liveLogs.find(log)) ++held->references;
}
OSErr KMSLogRelease(KMSLogRef log) {
  const Kept<KMSLog> held = liveLogs.find(log);
  // Only the thread that succeeds in removing the log lets it go, so that happens once. held keeps
  // the record there until this function returns.
  if (held && --held->references <= 0 && liveLogs.remove(log)) letGo(log);
  // Releasing null is fine; a handle that is no longer known is an error.
  return log && !held ? paramErr : noErr;
}
OSErr KMSLogDisposeLog(KMSLogRef log) { return KMSLogRelease(log); }
std::int32_t KMSLogGetRefCount(KMSLogRef log) {
  const Kept<KMSLog> held = liveLogs.find(log);
  return held ? held->references.load() : 0;
}

OSErr KMSLogWriteChars(KMSLogRef log, const void* text, std::uint32_t length, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    // Null is allowed when the length is zero. Time and line end are still written then, if they
    // are wanted.
    if (!text && length > 0) return paramErr;
    return write(log, {static_cast<const char*>(text), length}, flags);
  });
}
OSErr KMSLogWriteString(KMSLogRef log, const char* text, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    if (!text) return paramErr;
    return write(log, text, flags);
  });
}
OSErr KMSLogWritePString(KMSLogRef log, ConstStr255Param text, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    if (!text) return paramErr;
    return write(log, charactersOf(text), flags);
  });
}
OSErr KMSLogWriteEOL(KMSLogRef log, std::uint32_t flags) {
  // In a log that adds line ends itself this gives two, unless the call passes kmsLogNoLineEnd.
  return withoutExceptions([&]() -> OSErr { return write(log, "\n", flags); });
}
OSErr KMSLogWriteTime(KMSLogRef log, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr { return write(log, KMSLog::timeStamp(), flags); });
}
OSErr KMSLogWriteNum(KMSLogRef log, std::int32_t number, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    // Locked before the number is formatted, because the log's own flags may ask for hexadecimal.
    // -1 then becomes "0xFFFFFFFF".
    const LogInUse held(log);
    if (!held) return paramErr;
    const bool isHexadecimal = (flags | held->flags) & kmsLogHexadecimal;
    return held->write(
        isHexadecimal ? format("0x%08X", static_cast<unsigned>(number)) : std::to_string(number), flags);
  });
}
OSErr KMSLogWriteHexData(KMSLogRef log, const void* bytes, std::uint32_t length, std::uint32_t flags) {
  if (!bytes && length > 0) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    return write(log, hexDump(static_cast<const unsigned char*>(bytes), length), flags);
  });
}
OSErr KMSLogPrintf(KMSLogRef log, std::uint32_t flags, const char* text, ...) {
  if (!text) return paramErr;
  const PlainLocale plain;
  char buffer[2048];
  std::va_list arguments;
  va_start(arguments, text);
  // Longer messages are cut to 2047 characters and still end with a zero.
  std::vsnprintf(buffer, sizeof buffer, text, arguments);
  va_end(arguments);
  return withoutExceptions([&] { return write(log, buffer, flags); });
}

OSErr KMSLogFlush(KMSLogRef log) {
  const LogInUse held(log);
  return held ? held->flush() : OSErr{paramErr};
}
OSErr KMSLogWriteToDiskIfBufferFull(KMSLogRef log) {
  const LogInUse held(log);
  if (!held) return paramErr;
  // The limit counts here even for a log that waits for a flush, so its owner can choose the
  // moment of writing.
  return held->buffer.size() > held->limit ? held->writeBuffer() : OSErr{noErr};
}
OSErr KMSLogSetMaxBufferSize(KMSLogRef log, std::uint32_t size) {
  // Zero brings back 4096. A lower limit takes effect with the next text, not at once.
  if (const LogInUse held(log); held) held->limit = size ? size : usualLimit;
  return noErr;
}

std::uint32_t KMSLogGetContentFlags(KMSLogRef log) {
  const LogInUse held(log);
  return held ? held->contentFlags : 0;
}
void KMSLogSetContentFlags(KMSLogRef log, std::uint32_t flags) {
  if (const LogInUse held(log); held) held->contentFlags = flags;
}
std::uint32_t KMSLogGetContentType(KMSLogRef log) {
  const LogInUse held(log);
  return held ? held->contentType : 0;
}
void KMSLogSetContentType(KMSLogRef log, std::uint32_t type) {
  if (const LogInUse held(log); held) held->contentType = type;
}
