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

FileIdentity identityOf(const FSRef& file);
