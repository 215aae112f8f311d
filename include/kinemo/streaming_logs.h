// Logs of streaming components: text that is kept in memory and written to a file now and then.
//
// Debug keys change all new logs: "kms_log_toconsole", "kms_log_onlyconsole", "kms_log_sep_files" (a new file
// after each so many kilobytes) and "kms_log_path", the folder for "KMSLogs".
#pragma once

#include "host/components.h"
#include "host/files.h"

using KMSLogRef = struct KMSLog*;

// For a log, and with most calls for one text of it.
enum KMSLogFlags : std::uint32_t {
  kmsLogOverwrites = 0x1,
  kmsLogIsDated = 0x2,  // the file has date and time in its name
  kmsLogFlushes = 0x10,
  kmsLogTime = 0x20,
  kmsLogLineEnd = 0x40,
  kmsLogHexadecimal = 0x80,
  kmsLogSeparateFiles = 0x100,
  kmsLogWaitsForFlush = 0x200,  // writes nothing on its own
  kmsLogToConsole = 0x400,
  kmsLogOnlyToConsole = 0x800,
  kmsLogNoLineEnd = 0x1000,  // this time
};

extern "C" {

// The caller has one reference. The file lies in the folder for logs, or where the caller says.
OSErr KMSLogNewLog(const char* name, std::uint32_t flags, KMSLogRef* log);
OSErr KMSLogNewLogFromSpec(const FSSpec* file, std::uint32_t flags, KMSLogRef* log);
// Named after the prefix and how many instances of the component there are.
OSErr KMSLogNewLogForInstance(Component component, const char* prefix, std::uint32_t flags, KMSLogRef* log);
// The log that everybody finds by this code; it lasts as long as the process. Without one, and without
// `create`, the variable stays as it was.
OSErr KMSLogCopyGlobalLog(OSType identifier, bool create, KMSLogRef* log);
void KMSLogRetain(KMSLogRef log);
OSErr KMSLogRelease(KMSLogRef log);
OSErr KMSLogDisposeLog(KMSLogRef log);  // the same
std::int32_t KMSLogGetRefCount(KMSLogRef log);

// All answer paramErr for NULL.
OSErr KMSLogWriteChars(KMSLogRef log, const void* text, std::uint32_t length, std::uint32_t flags);
OSErr KMSLogWriteString(KMSLogRef log, const char* text, std::uint32_t flags);
OSErr KMSLogWritePString(KMSLogRef log, ConstStr255Param text, std::uint32_t flags);
OSErr KMSLogWriteEOL(KMSLogRef log, std::uint32_t flags);
OSErr KMSLogWriteTime(KMSLogRef log, std::uint32_t flags);
OSErr KMSLogWriteNum(KMSLogRef log, std::int32_t number, std::uint32_t flags);
OSErr KMSLogWriteHexData(KMSLogRef log, const void* bytes, std::uint32_t length, std::uint32_t flags);
// At most 2047 characters.
OSErr KMSLogPrintf(KMSLogRef log, std::uint32_t flags, const char* format, ...)
    __attribute__((format(printf, 3, 4)));
OSErr KMSLogFlush(KMSLogRef log);
OSErr KMSLogWriteToDiskIfBufferFull(KMSLogRef log);
OSErr KMSLogSetMaxBufferSize(KMSLogRef log, std::uint32_t size);  // 0: the usual 4096

// Two numbers for whoever reads the log.
std::uint32_t KMSLogGetContentFlags(KMSLogRef log);
void KMSLogSetContentFlags(KMSLogRef log, std::uint32_t flags);
std::uint32_t KMSLogGetContentType(KMSLogRef log);
void KMSLogSetContentType(KMSLogRef log, std::uint32_t type);

}  // extern "C"
