// Shares the forks of movie files, and appends without a buffer.
#include <mutex>
#include <vector>

#include "host/aliases.h"
#include "kinemo/files.h"

namespace {
// An entry exists only while its fork is open; uses counts the DKOpen calls that DKClose has not
// yet matched.
struct SharedFork {
  FSRef file;
  std::int16_t reference;
  bool isWritable;
  int uses;
};
std::mutex mutex;
std::vector<SharedFork> forks;
}  // namespace

OSErr DKOpen(Handle alias, std::uint32_t permission, std::int16_t* reference, bool* changed) {
  const std::lock_guard lock(mutex);
  *reference = 0;
  FSRef file;
  OSErr error = FSResolveAlias(nullptr, alias, &file, changed);
  // Every permission except openForReading counts as writing. Readers and writers of one file get
  // separate forks.
  const bool writes = permission != openForReading;
  for (SharedFork& fork : forks) {
    // The error is tested first because file holds nothing to compare when the alias was not
    // resolved.
    if (error != noErr || fork.isWritable != writes || FSCompareFSRefs(&fork.file, &file) != noErr) continue;
    ++fork.uses;
    *reference = fork.reference;
    return noErr;
  }
  if (error == noErr) error = FSOpenFork(&file, static_cast<std::int8_t>(permission), reference);
  if (error == noErr) forks.push_back({file, *reference, writes, 1});
  return error;
}
OSErr DKClose(std::int16_t reference) {
  const std::lock_guard lock(mutex);
  for (auto fork = forks.begin(); fork != forks.end(); ++fork) {
    // The reference is compared first so that only the matching count goes down. With two uses,
    // the first close leaves 1 and keeps the fork open; the second reaches 0 and closes it.
    if (fork->reference != reference || --fork->uses > 0) continue;
    forks.erase(fork);
    return FSCloseFork(reference);
  }
  // Also the answer for a reference that is not in the list.
  return noErr;
}
OSErr DKRead64(std::int16_t reference, Size* count, void* buffer, std::int64_t offset, ForkRequest*) {
  return FSReadFork(reference, fromStart, offset, *count, buffer, count);
}
OSErr DKWrite64(std::int16_t reference, Size count, const void* buffer, std::int64_t offset, ForkRequest*) {
  return FSWriteFork(reference, fromStart, offset, count, buffer, nullptr);
}
OSErr DKAppend64(std::int16_t reference, Size* count, const void* buffer, std::int64_t* offset) {
  // The size is read before the write moves the end: in a fork of 100 bytes the new data starts at
  // offset 100.
  FSGetForkSize(reference, offset);
  return FSWriteFork(reference, fromEnd, 0, *count, buffer, count);
}
OSErr DKGetEOF64(std::int16_t reference, std::int64_t* size) { return FSGetForkSize(reference, size); }
OSErr DKFlush(std::int16_t reference) { return FSFlushFork(reference); }
