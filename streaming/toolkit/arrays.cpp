#include "streaming/toolkit/arrays.h"

#include <cstring>

#include "host/errors.h"
#include "kinemo/streaming_memory.h"

namespace {

char* placeOf(const KMSArray& array, std::uint32_t index) {  // from 1
  return *array.storage + std::size_t{index - 1} * array.itemSize;
}

OSErr reserve(KMSArray& array, std::uint64_t count) {
  const std::uint64_t items = (count + array.granule - 1) / array.granule * array.granule;
  if (items == array.capacity) return noErr;
  const std::uint64_t bytes = items * array.itemSize;
  if (items >= lastItem || bytes > 0x7FFFFFFF) return memFullErr;
  if (!array.storage) {
    array.storage = KMSNewHandle(static_cast<Size>(bytes), 0, nullptr);
    if (!array.storage) return memFullErr;
    if (array.lockCount > 0) HLock(array.storage);
  } else if (bytes != array.allocated) {
    SetHandleSize(array.storage, static_cast<Size>(bytes));
    if (const OSErr error = MemError()) return error;
  }
  array.allocated = static_cast<std::uint32_t>(bytes);
  array.capacity = static_cast<std::uint32_t>(items);
  return noErr;
}

}  // namespace

OSErr KMSArrayInitializeData(KMSArray* array, std::uint32_t itemSize, std::uint32_t flags) {
  const std::uint32_t granule = itemSize <= 256 ? 4 : itemSize <= 1024 ? (1024 + itemSize - 1) / itemSize : 1;
  *array = {nullptr, 0, 0, granule, itemSize, 0, 0, flags};
  return flags & arrayReservesNow ? reserve(*array, 1) : noErr;
}

OSErr KMSArrayInitializeDataWithParams(KMSArray* array, std::uint32_t itemSize, std::uint32_t flags,
                                       std::uint32_t initialCount, std::uint32_t growCount) {
  const std::uint64_t granule = std::uint64_t{growCount} * itemSize;
  if (granule >= lastItem) return paramErr;
  *array = {nullptr, 0, 0, granule ? static_cast<std::uint32_t>(granule) : 1, itemSize, 0, 0, flags};
  return flags & arrayReservesNow ? reserve(*array, initialCount) : noErr;
}

void KMSArrayDisposeData(KMSArray* array) {
  if (array->storage) DisposeHandle(array->storage);
  array->storage = nullptr;
  array->allocated = array->capacity = array->count = 0;
}

OSErr KMSArrayAddItem(KMSArray* array, const void* item) {
  return KMSArrayInsertItemAt(array, lastItem, item);
}

OSErr KMSArrayInsertItemAt(KMSArray* array, std::uint32_t index, const void* item) {
  if (index == 0) return paramErr;
  if (const OSErr error = reserve(*array, std::uint64_t{array->count} + 1)) return error;
  if (index > array->count) index = array->count + 1;
  char* const place = placeOf(*array, index);
  std::memmove(place + array->itemSize, place, std::size_t{array->count + 1 - index} * array->itemSize);
  std::memcpy(place, item, array->itemSize);
  ++array->count;
  return noErr;
}

OSErr KMSArrayRemoveItemAt(KMSArray* array, std::uint32_t index) {
  if (index == 0 || index > array->count) return paramErr;
  char* const place = placeOf(*array, index);
  std::memmove(place, place + array->itemSize, std::size_t{array->count - index} * array->itemSize);
  return reserve(*array, --array->count);
}

OSErr KMSArrayRemoveAllItems(KMSArray* array) {
  array->count = 0;
  return array->storage ? reserve(*array, 1) : noErr;
}

bool KMSArrayValidIndex(const KMSArray* array, std::uint32_t* index) {
  if (*index == lastItem) *index = array->count;
  return *index >= 1 && *index <= array->count;
}

bool KMSArrayFetchItemAt(const KMSArray* array, std::uint32_t index, void* item) {
  if (!KMSArrayValidIndex(array, &index)) return false;
  std::memcpy(item, placeOf(*array, index), array->itemSize);
  return true;
}

void* KMSArrayGetItemPtr(const KMSArray* array, std::uint32_t index) {
  return index >= 1 && index <= array->count ? placeOf(*array, index) : nullptr;
}

void KMSArrayLock(KMSArray* array) {
  if (array->lockCount++ == 0 && array->storage) HLock(array->storage);
}

void KMSArrayUnlock(KMSArray* array) {
  if (array->lockCount > 0 && --array->lockCount == 0 && array->storage) HUnlock(array->storage);
}

void KMSArrayIterInitializeData(KMSArrayIter* iterator, KMSArray* array, bool lock) {
  *iterator = {array, 0, 0, lock};
  KMSArrayIterReset(iterator);
  if (lock) KMSArrayLock(array);
}

void KMSArrayIterDisposeData(KMSArrayIter* iterator) {
  if (iterator->hasLocked) KMSArrayUnlock(iterator->array);
  iterator->hasLocked = false;
}

void KMSArrayIterReset(KMSArrayIter* iterator) {
  iterator->current = 0;
  iterator->next = iterator->array->count > 0 ? 1 : -2;
}

void* KMSArrayIterPtrToNext(KMSArrayIter* iterator) {
  iterator->current = iterator->next;
  if (iterator->next > 0 && static_cast<std::uint32_t>(++iterator->next) > iterator->array->count) {
    iterator->next = -2;
  }
  return KMSArrayIterPtrToCurrent(iterator);
}

void* KMSArrayIterPtrToCurrent(const KMSArrayIter* iterator) {
  return iterator->current > 0
             ? KMSArrayGetItemPtr(iterator->array, static_cast<std::uint32_t>(iterator->current))
             : nullptr;
}

bool KMSArrayIterNext(KMSArrayIter* iterator, void* item) {
  KMSArrayIterPtrToNext(iterator);
  return KMSArrayIterCurrent(iterator, item);
}

bool KMSArrayIterCurrent(const KMSArrayIter* iterator, void* item) {
  const void* const place = KMSArrayIterPtrToCurrent(iterator);
  if (place) std::memcpy(item, place, iterator->array->itemSize);
  return place;
}

std::int32_t KMSArrayIterGetCurrentIndex(const KMSArrayIter* iterator) { return iterator->current; }
