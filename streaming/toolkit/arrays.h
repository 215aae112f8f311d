// A growable array of items of one size, which lie side by side in a handle. Items are counted from 1.
//
// Nothing here locks against other threads: the owner of an array does.
#pragma once

#include "host/memory.h"

inline constexpr std::uint32_t lastItem = 0x7FFFFFFF;

struct KMSArray {
  Handle storage;  // NULL until there is an item
  std::uint32_t allocated;
  std::uint32_t capacity;  // in items, always a multiple of the granule
  std::uint32_t granule;
  std::uint32_t itemSize;
  std::uint32_t count;
  std::uint32_t lockCount;
  std::uint32_t flags;
};
inline constexpr std::uint32_t arrayReservesNow = 1;

[[nodiscard]] OSErr KMSArrayInitializeData(KMSArray* array, std::uint32_t itemSize, std::uint32_t flags);
// The capacity grows by growCount * itemSize items.
[[nodiscard]] OSErr KMSArrayInitializeDataWithParams(KMSArray* array, std::uint32_t itemSize,
                                                     std::uint32_t flags, std::uint32_t initialCount,
                                                     std::uint32_t growCount);
void KMSArrayDisposeData(KMSArray* array);

// The item is copied. An array that cannot grow stays as it was.
[[nodiscard]] OSErr KMSArrayAddItem(KMSArray* array, const void* item);
// Before the item at the index; behind the last one when there is none.
[[nodiscard]] OSErr KMSArrayInsertItemAt(KMSArray* array, std::uint32_t index, const void* item);
[[nodiscard]] OSErr KMSArrayRemoveItemAt(KMSArray* array, std::uint32_t index);
[[nodiscard]] OSErr KMSArrayRemoveAllItems(KMSArray* array);

// `lastItem` stands for the last one.
bool KMSArrayFetchItemAt(const KMSArray* array, std::uint32_t index, void* item);
bool KMSArrayValidIndex(const KMSArray* array, std::uint32_t* index);
// Good until the array changes its size, or as long as it is locked. NULL when there is no such item.
void* KMSArrayGetItemPtr(const KMSArray* array, std::uint32_t index);
void KMSArrayLock(KMSArray* array);
void KMSArrayUnlock(KMSArray* array);

struct KMSArrayIter {
  KMSArray* array;
  std::int32_t current;  // 0 before the first step
  std::int32_t next;     // -2 behind the end
  bool hasLocked;
};

void KMSArrayIterInitializeData(KMSArrayIter* iterator, KMSArray* array, bool lock);
void KMSArrayIterDisposeData(KMSArrayIter* iterator);
void KMSArrayIterReset(KMSArrayIter* iterator);
bool KMSArrayIterNext(KMSArrayIter* iterator, void* item);
void* KMSArrayIterPtrToNext(KMSArrayIter* iterator);
bool KMSArrayIterCurrent(const KMSArrayIter* iterator, void* item);
void* KMSArrayIterPtrToCurrent(const KMSArrayIter* iterator);
std::int32_t KMSArrayIterGetCurrentIndex(const KMSArrayIter* iterator);
