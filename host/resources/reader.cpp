/*
 * Reads the resources of a file without opening it in the resource manager. open loads everything
 * into file_, and the other methods only search there, so the views they return point into file_
 * and do not outlast it.
 */
#include <unistd.h>

#include <algorithm>

#include "host/files.h"
#include "host/files/items.h"
#include "host/files/side_files.h"
#include "host/resources.h"
#include "host/resources/format.h"

OSErr ResourceReader::open(const FSRef& file) {
  return withoutExceptions([&]() -> OSErr {
    // Dropped first, so that after a failed open the reader is empty and not still on the file
    // before.
    file_ = nullptr;
    const std::string path = itemPath(file);
    auto contents = std::make_shared<ResourceFile>();
    const OSErr error = readResourceFile(resourceFilePath(path), contents.get());
    // No resources were found, so the file itself decides: eofErr when it exists, fnfErr when not.
    if (error == fnfErr) return access(path.c_str(), F_OK) == 0 ? eofErr : fnfErr;
    if (error != noErr) return error;
    if (!contents->hasFork) return eofErr;
    file_ = std::move(contents);
    return noErr;
  });
}

std::optional<std::string_view> ResourceReader::get(OSType type, std::int16_t id) const {
  const Resource* found = file_ ? file_->find(type, id) : nullptr;
  return found ? std::optional<std::string_view>(found->bytes) : std::nullopt;
}

std::optional<std::string_view> ResourceReader::getIndexed(OSType type, std::int32_t index) const {
  if (!file_) return std::nullopt;
  for (const Resource& each : file_->resources) {
    // Counts from 1, so index 1 is the first resource of the type.
    if (each.type == type && --index == 0) return each.bytes;
  }
  return std::nullopt;
}

std::int32_t ResourceReader::count(OSType type) const {
  if (!file_) return 0;
  return static_cast<std::int32_t>(std::count_if(file_->resources.begin(), file_->resources.end(),
                                                 [&](const Resource& each) { return each.type == type; }));
}
