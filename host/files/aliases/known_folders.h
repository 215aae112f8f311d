// What lies in folders, as an earlier search has seen it. The clips of a project are mostly lost together, and
// each is looked for by itself: only the first search reads the disk.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct KnownFolder {
  struct Item {
    std::uint64_t number;  // as an identity has it; 0: the file system does not tell
    std::uint32_t name;    // where it begins
    bool isFolder;
  };
  std::vector<Item> items;
  std::string names;  // each ends with a zero
  std::uint64_t device = 0, number = 0;
  std::int64_t change = 0;  // of the folder itself; 0: something may have come since that does not show

  const char* nameOf(const Item& item) const { return names.c_str() + item.name; }
};

// Reads the folder when it has changed since. NULL: there is none. Without `mayRead` only what is known counts,
// however old it is.
std::shared_ptr<const KnownFolder> lookIntoFolder(const std::string& path, bool mayRead);
