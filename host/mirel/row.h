// Row<T>: plain values side by side, in the object's own block or in one that grows. Strings, data and arrays
// keep theirs in one.
#pragma once

#include <algorithm>
#include <cstring>

#include "host/mirel/instance.h"

template <typename T>
struct Row {
  T* items;
  MRIndex count;
  MRIndex capacity;  // 0: the items, if there are any, lie in the object itself and never change

  // The part of a range that lies within the row.
  MRRange cut(MRRange range) const {
    const std::int64_t first = std::clamp<std::int64_t>(range.location, 0, count);
    const std::int64_t last =
        std::clamp<std::int64_t>(std::int64_t{range.location} + range.length, first, count);
    return {static_cast<MRIndex>(first), static_cast<MRIndex>(last - first)};
  }

  // Makes room for that many items in all. False without memory.
  bool reserve(MRAllocatorRef allocator, std::int64_t wanted) {
    if (wanted <= capacity) return true;
    constexpr std::int64_t most = std::min<std::int64_t>(INT32_MAX, PTRDIFF_MAX / sizeof(T));
    if (wanted > most) return false;
    const std::int64_t room = std::min(std::max<std::int64_t>(wanted, capacity + capacity / 2), most);
    const Size size = preferredSize(allocator, static_cast<Size>(room * Size{sizeof(T)}));
    void* block = resizeBlock(allocator, items, count * Size{sizeof(T)}, size);
    if (!block) return false;
    items = static_cast<T*>(block);
    capacity = static_cast<MRIndex>(std::min<std::int64_t>(size / Size{sizeof(T)}, most));
    return true;
  }

  // Puts `added` items in the place of a range that lies within the row. Without `source` their contents are
  // not defined. The source may be a part of the row. False without memory; then nothing has changed.
  bool replace(MRAllocatorRef allocator, MRRange range, const T* source, MRIndex added) {
    const std::int64_t newCount = std::int64_t{count} - range.length + added;
    if (source && added > 0 && source >= items && source < items + count) {
      T* copy = static_cast<T*>(MRAllocatorAllocate(allocator, added * Size{sizeof(T)}, 0));
      if (!copy) return false;
      std::memcpy(copy, source, added * sizeof(T));
      const bool done = replace(allocator, range, copy, added);
      MRAllocatorDeallocate(allocator, copy);
      return done;
    }
    if (!reserve(allocator, newCount)) return false;
    T* place = items + range.location;
    const std::size_t behind = static_cast<std::size_t>(count - range.location - range.length);
    if (behind > 0) std::memmove(place + added, place + range.length, behind * sizeof(T));
    if (source && added > 0) std::memcpy(place, source, added * sizeof(T));
    count = static_cast<MRIndex>(newCount);
    return true;
  }

  void free(MRAllocatorRef allocator) {
    if (capacity > 0) MRAllocatorDeallocate(allocator, items);
  }
};
