// What file filters get to see of an item.
#pragma once

#include <string>

#include "host/files.h"
#include "host/files/file_identity.h"

// Fills a record, which then refers to `spec`, for the item at a canonical path.
[[nodiscard]] OSErr describeItem(const std::string& path, FSSpec* spec, CatalogRecord* record);

// What an alias knows its target by. The identity has no number when there is no such item.
struct ItemTraits {
  FileIdentity identity;
  std::uint32_t creationDate = 0;
  bool isFolder = false;
};
ItemTraits traitsOf(const std::string& path);
