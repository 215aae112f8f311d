#pragma once

#include <cstdint>

struct FSRef;

// What a file keeps when it is moved within its disk or renamed, and no other file has.
struct FileIdentity {
  std::uint64_t number = 0;  // 0: there is no such file
  std::int64_t seconds = 0;
  std::uint32_t nanoseconds = 0;

  bool operator==(const FileIdentity&) const = default;
};

// Stays the same when the file is written, also on disks that do not know when files were made: there the number
// alone counts.
FileIdentity identityOf(const FSRef& file);

// The file that lies at a place now, to be compared with many that are open: the disk is asked only once.
class FileThere {
 public:
  explicit FileThere(const FSRef& item);
  std::uint64_t number() const { return number_; }
  // Whether the open fork or resource file is of this file.
  bool isOpenAs(std::int16_t reference) const;

 private:
  std::uint64_t disk_ = 0, number_ = 0;  // 0: there is none
};
