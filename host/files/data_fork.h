// An open data fork, which waits for its disk and finds its file again when that was pulled and put back.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <cstdint>
#include <string>

#include "host/files/descriptor.h"
#include "host/files/open_references.h"
#include "host/files/written_ranges.h"
#include "host/mutex.h"

class DataFork : public OpenFile {
 public:
  DataFork(const std::string& path, Descriptor file, const struct stat& status, bool writable,
           WritingRight right);
  ~DataFork() override;
  DataFork(const DataFork&) = delete;
  DataFork& operator=(const DataFork&) = delete;

  OSErr flush() override;
  void noteChange(off_t start, off_t end) REQUIRES(mutex);
  // A disk that is pulled and put back, as a card with a loose plug, has its files again, but not for who had them open.
  // Whoever uses the fork has the file there from now on. Not where the disk lacks what was written: the writer goes by
  // that.
  bool takeFromDiskAgain() REQUIRES(mutex);

  std::string path() override;
  bool wasDeleted();
  bool is(dev_t disk, ino_t number) override;
  // Another number whenever the file was written since it was opened.
  std::uint64_t change() const;

  const Descriptor file;
  // One reader or writer at a time, so that the mark is where the last one left it.
  Mutex mutex;
  std::int64_t mark GUARDED_BY(mutex) = 0;
  // What the disk keeps for the fork.
  std::int64_t roomStart GUARDED_BY(mutex) = 0;
  std::int64_t roomEnd GUARDED_BY(mutex) = 0;

 private:
  OSErr flushForReader();
  OSErr flushForWriter();
  bool findAgain();
  // Whether the disk may lack what was written here.
  bool hasOwnChanges() const REQUIRES(mutex) { return ownChanges_ != flushedChanges_; }
  bool willChangesShow() const;
  OSErr writeAgain(const WrittenRanges& ranges);

  std::atomic<dev_t> device_;
  std::atomic<ino_t> number_;
  std::atomic<std::uint64_t> opened_;
  // The change that the disk had when a reader last waited for it.
  std::atomic<std::uint64_t> readersFlush_ = UINT64_MAX;

  WritingRight right_ GUARDED_BY(mutex);
  // Since the last flush; at first all, which others may have written.
  WrittenRanges written_ GUARDED_BY(mutex);
  bool isChanged_ GUARDED_BY(mutex) = true;
  bool wasAway_ GUARDED_BY(mutex) = false;
  std::uint64_t ownChanges_ GUARDED_BY(mutex) = 0;
  std::uint64_t flushedChanges_ GUARDED_BY(mutex) = 0;

  Mutex flushing_;
  // Since the disk refused to flush.
  WrittenRanges lost_ GUARDED_BY(flushing_);
};
