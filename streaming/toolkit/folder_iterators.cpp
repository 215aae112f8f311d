/*
 * Walks a tree of folders in batches of entries, without recursion. The iterator holds the folder
 * being read and a stack of pending ones, which the caller fills with the subfolders it picks out
 * of a batch. Asking for the next batch reads on in the open folder or, without one, opens the
 * folder that was added last. Both structs must be initialised before use and disposed of
 * afterwards.
 */
#include <utility>

#include "host/errors.h"
#include "streaming/toolkit/files.h"

namespace {

constexpr std::uint32_t wantedInfo = 0x4102;

void close(KMSFolderIterator& iterator) {
  // The field is null afterwards, so a second close does nothing.
  if (iterator.current) FSCloseIterator(std::exchange(iterator.current, nullptr));
}

}  // namespace

OSErr KMSFolderIterItems_Init(KMSFolderIterItems* items, std::uint32_t capacity) {
  *items = {};
  return withoutExceptions([&]() -> OSErr {
    *items = {capacity, 0, std::vector<FSCatalogInfo>(capacity), std::vector<HFSUniStr255>(capacity),
              std::vector<KMSFileItem>(capacity)};
    return noErr;
  });
}

void KMSFolderIterItems_Dispose(KMSFolderIterItems* items) { *items = {}; }

bool KMSFolderIterItems_ItemIsDirectory(const KMSFolderIterItems* items, std::uint32_t index) {
  // Entries from count onwards may be left from an earlier batch, so the bound is count and not
  // capacity.
  return index < items->count && items->infos[index].nodeFlags & itemIsFolder;
}

OSErr KMSFolderIterItems_GetFileItem(const KMSFolderIterItems* items, std::uint32_t index,
                                     KMSFileItem* item) {
  if (index >= items->count) return fnfErr;
  *item = items->items[index];
  return noErr;
}

OSErr KMSFolderIterator_Init(KMSFolderIterator* iterator, const KMSFileItem* folder) {
  *iterator = {};
  return FSOpenIterator(folder, 2, &iterator->current);
}

void KMSFolderIterator_Dispose(KMSFolderIterator* iterator) {
  close(*iterator);
  *iterator = {};
}

// True with a count of zero is normal: a folder came to its end or could not be opened, and the
// caller goes on calling.
bool KMSFolderIterator_GetNext(KMSFolderIterator* iterator, KMSFolderIterItems* items) {
  items->count = 0;
  if (iterator->isDone) return false;
  if (!iterator->current) {
    if (iterator->pending.empty()) {
      iterator->isDone = true;
      return false;
    }
    // A copy, because pop_back destroys what back() refers to.
    const KMSFileItem folder = iterator->pending.back();
    iterator->pending.pop_back();
    if (FSOpenIterator(&folder, 0, &iterator->current) != noErr) return true;
  }
  const OSErr error = FSGetCatalogInfoBulk(iterator->current, items->capacity, &items->count, wantedInfo,
                                           items->infos.data(), items->items.data(), items->names.data());
  if (error == noErr) return true;
  close(*iterator);
  items->count = 0;
  return error == errNoMoreItems;
}

OSErr KMSFolderIterator_AddPending(KMSFolderIterator* iterator, const KMSFileItem* folder) {
  // push_back can throw when the vector has to grow.
  return withoutExceptions([&]() -> OSErr {
    iterator->pending.push_back(*folder);
    return noErr;
  });
}

OSErr KMSFolderIterator_AddPendingWithItemsIndex(KMSFolderIterator* iterator, const KMSFolderIterItems* items,
                                                 std::uint32_t index) {
  KMSFileItem folder;
  const OSErr error = KMSFolderIterItems_GetFileItem(items, index, &folder);
  return error ? error : KMSFolderIterator_AddPending(iterator, &folder);
}
