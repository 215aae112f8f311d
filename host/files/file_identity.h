// What a file keeps when it is moved within its disk or renamed, and no other file has.
#pragma once

#include <cstdint>
#include <string>

struct FileIdentity {
  std::uint64_t number = 0;  // 0: not known
  std::int64_t seconds = 0;
  std::uint32_t nanoseconds = 0;

  bool operator==(const FileIdentity&) const = default;
};

// Of the item itself when it is a link. A number of 0 when there is none.
FileIdentity identityOf(const std::string& path);
