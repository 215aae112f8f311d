/*
 * Lists a folder through an iterator that the caller opens, asks for items in batches and closes.
 * Opening turns the names, except that of the side folder, into FSRefs; each batch then looks up
 * what those items are like at that moment. The iterator belongs to the caller until
 * FSCloseIterator deletes it.
 */
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "host/files.h"
#include "host/files/folder_names.h"
#include "host/files/items.h"
#include "host/files/side_files.h"

// The names as they were when the iterator was made: callers delete and add items on the way.
struct OpaqueFSIterator {
  std::vector<FSRef> items;
  std::size_t next = 0;
};

OSErr FSOpenIterator(const FSRef* folder, std::uint32_t, FSIterator* iterator) {
  if (!folder || !iterator) return paramErr;
  *iterator = nullptr;
  return withoutExceptions([&]() -> OSErr {
    const std::string path = itemPath(*folder);
    if (path.empty()) return paramErr;
    FolderNames names(path);
    if (!names.isOpen()) return errorFromErrno(errno);
    auto made = std::make_unique<OpaqueFSIterator>();
    while (const char* const name = names.next()) {
      if (std::strcmp(name, sideFolderName) != 0) made->items.push_back(itemAt(joinPath(path, name)));
    }
    *iterator = made.release();
    return noErr;
  });
}

OSErr FSGetCatalogInfoBulk(FSIterator iterator, std::uint32_t most, std::uint32_t* actual,
                           std::uint32_t which, FSCatalogInfo* infos, FSRef* items, HFSUniStr255* names) {
  if (!iterator || !actual) return paramErr;
  std::uint32_t& count = *actual = 0;
  while (count < most && iterator->next < iterator->items.size()) {
    const FSRef& item = iterator->items[iterator->next];
    const OSErr error = FSGetCatalogInfo(&item, which, infos ? infos + count : nullptr,
                                         names ? names + count : nullptr, nullptr, nullptr);
    // Returned before `next` moves on, so a later call begins with this item again.
    if (error == memFullErr) return error;
    ++iterator->next;
    // `count` stays as it is, so the next item takes the same place in the arrays.
    if (error != noErr) continue;  // it was deleted meanwhile
    if (items) items[count] = item;
    ++count;
  }
  // A last batch that is only partly full still gives noErr; the call after it gives
  // errNoMoreItems.
  return count == 0 && most > 0 ? errNoMoreItems : noErr;
}

OSErr FSCloseIterator(FSIterator iterator) {
  delete iterator;
  return noErr;
}
