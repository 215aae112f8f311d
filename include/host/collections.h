// Collections: bags of items, each bytes under a tag and a number.
#pragma once

#include "host/types.h"

using Collection = struct OpaqueCollection*;

Collection NewCollection();  // NULL when memory is short
void DisposeCollection(Collection collection);

// Replaces an item of the same tag and number.
OSErr AddCollectionItem(Collection collection, OSType tag, std::int32_t id, Size size, const void* bytes);
// Copies at most `*size` bytes, and puts there how many the item has. Both addresses may be NULL.
// collectionItemNotFoundErr: no such item.
OSErr GetCollectionItem(Collection collection, OSType tag, std::int32_t id, Size* size, void* bytes);
inline constexpr OSErr collectionItemNotFoundErr = -5752;
