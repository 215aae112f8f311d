/*
 * Stores copies of byte strings in a map, each under its pair of tag and id, and copies them out
 * again on request.
 */
#include "host/collections.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <new>
#include <string>
#include <utility>

#include "host/errors.h"

struct OpaqueCollection {
  std::map<std::pair<OSType, std::int32_t>, std::string> items;
};

Collection NewCollection() { return new (std::nothrow) OpaqueCollection; }
void DisposeCollection(Collection collection) { delete collection; }

OSErr AddCollectionItem(Collection collection, OSType tag, std::int32_t id, Size size, const void* bytes) {
  return withoutExceptions([&]() -> OSErr {
    if (!collection || size < 0) return paramErr;
    // A pair that is there already gets the new bytes in place of the old.
    collection->items[{tag, id}].assign(static_cast<const char*>(bytes), static_cast<std::size_t>(size));
    return noErr;
  });
}

OSErr GetCollectionItem(Collection collection, OSType tag, std::int32_t id, Size* size, void* bytes) {
  if (!collection) return paramErr;
  const auto found = collection->items.find({tag, id});
  if (found == collection->items.end()) return collectionItemNotFoundErr;
  const auto itsSize = static_cast<Size>(found->second.size());
  if (bytes) {
    // With 10 bytes stored and *size 4, four are copied and *size comes back as 10. Passing null
    // for the bytes just asks for the size.
    const Size count = size ? std::clamp<Size>(*size, 0, itsSize) : itsSize;
    std::memcpy(bytes, found->second.data(), static_cast<std::size_t>(count));
  }
  if (size) *size = itsSize;
  return noErr;
}
