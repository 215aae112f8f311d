/*
 * Reads the user's preference for stream logs and, when it asks for one, creates the log, writes
 * its head and gives the record to the conductor. The log belongs to the presentation's logging
 * record, and a bit in that record's flags tells whether logging is on. The presentation needs its
 * conductor before startLogging is called.
 */
#include <string>

#include "foundation/preferences.h"
#include "host/clock.h"
#include "host/system.h"
#include "kinemo/calls/stream_conductor.h"
#include "streaming/identity.h"
#include "streaming/presentations/presentation.h"

namespace {

constexpr std::uint32_t isOn = 0x80000000;

// The data of a preference; it lies in the container.
std::string_view findPreference(OSType type, OwnedContainer* preference) {
  // A missing preference, a missing atom and an error all give an empty view, so callers test only
  // its size.
  if (GetKinemoPreference_priv(type, preference->out()) != noErr) return {};
  const KMAtom atom = KMFindChildByID_priv(*preference, rootAtom, type, 1, nullptr);
  std::int32_t size = 0;
  void* data = nullptr;
  if (!atom || KMGetAtomDataPtr_priv(*preference, atom, &size, &data) != noErr) return {};
  return {static_cast<const char*>(data), static_cast<std::size_t>(size)};
}

void writeHead(KMSLogRef log, OSType type) {
  static constexpr char columns[] =
      "Text\tID\tMicroSecs\tTimeBaseTime\tSeqNum\tRTPTimeStamp\tRTPPktSize\t\t\t\t\t\t\t\t\t"
      "AvgFrameRt\tExpectedFrameRt\tVideoQueuePkts\t\t\tSilenceDur\tStopped";
  constexpr int fieldCount = 36;
  std::string zeroes, name;
  // Each field brings its own tab, so the line begins with an empty Text column and 36 zeroes
  // follow.
  for (int i = 0; i < fieldCount; ++i) zeroes += "\t0";
  // The line goes in as an argument, not as the format, so a percent sign in a program's name does
  // no harm.
  const auto write = [&](const std::string& line) { KMSLogPrintf(log, 0, "%s", line.c_str()); };
  write(columns);
  write(zeroes);
  write("version=1");
  write(type == 'stfl' ? "logtype=full" : "logtype=abbrev");
  // A value that cannot be found leaves out its line; the head goes on without it.
  if (networkAppName(&name) == noErr) write("appname=" + name);
  const std::string freeMemory = std::to_string(FreeMem());
  write("freemem=" + freeMemory);
  write("tempfreemem=" + freeMemory);
  std::uint32_t value = 0;
  if (Gestalt('pclk', &value) == noErr) write("clock=" + std::to_string(value));
  if (Gestalt('ram ', &value) == noErr) write("ram=" + std::to_string(value));
}

OSErr checkPreferences(KMSLoggingRecord* logging) {
  constexpr std::uint8_t logs = 1, logsAll = 2;
  // The views from findPreference point into these containers, so they have to outlive every use
  // of the text.
  OwnedContainer choice, information;
  const std::string_view preference = findPreference('pklg', &choice);
  // Only a preference of exactly 4 bytes counts, and its flags are in the last byte. A value of 1
  // gives the short log, 3 the full one, and 2 alone none.
  const int flags = preference.size() == 4 ? preference[3] : 0;
  // Cleared first, so each early return leaves logging off.
  logging->flags &= ~isOn;
  if (!(flags & logs)) return noErr;
  // A log from an earlier start is kept and gets a new head.
  if (!logging->log) {
    if (const OSErr error = KMSLogNewLog("KMS", kmsLogIsDated | kmsLogLineEnd, &logging->log)) return error;
  }
  logging->type = 'strt';
  logging->logType = flags & logsAll ? 'stfl' : 'stab';
  logging->flags |= isOn;
  Microseconds(&logging->start);
  writeHead(logging->log, logging->logType);
  const std::string_view text = findPreference('lnfo', &information);
  if (!text.empty()) {
    // Written by its length, as the data need not end with a zero.
    KMSLogWriteChars(logging->log, text.data(), static_cast<std::uint32_t>(text.size()), 0);
  }
  return noErr;
}

}  // namespace

void startLogging(Presentation& presentation) {
  const OSErr error = checkPreferences(&presentation.logging);
  if (error != noErr || !(presentation.logging.flags & isOn)) return;
  KMSCondSetInfo(presentation.conductor, 0, 'logi', &presentation.logging);
}
