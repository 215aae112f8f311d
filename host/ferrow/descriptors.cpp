/*
 * Keeps a typed piece of data as a type and a handle, and packs many of them into one handle as a
 * list. A list is one run of bytes, each item a head followed by its data without padding, so
 * findItem walks the heads from the start; counting, inserting and fetching rest on it. VEPutDesc
 * copies an item in and VEGetNthDesc copies one out, where convert then turns the copy into the
 * type asked for.
 */
#include "host/descriptors.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/files.h"

// The data of a list: for each item its type, the size of its data, and these.
namespace {

struct ItemHead {
  Big<OSType> type;
  Big<std::uint32_t> size;
};

Size sizeOf(const VEDesc* descriptor) {
  return descriptor && descriptor->data && *descriptor->data ? QRMemGetHandleSize(descriptor->data) : 0;
}

// Where an item, counted from 1, begins; the end of the list for the one behind the last. -1: no such item.
Size findItem(const VEDesc& list, std::int32_t index) {
  // With heads of 8 bytes and items of 4 and 10 bytes of data, item 1 begins at 0, item 2 at 12,
  // index 3 gives 30, the end, and index 4 gives -1. An index below 1 skips the loop and gives 0,
  // so VEGetNthDesc checks for that itself.
  const Size size = sizeOf(&list);
  Size place = 0;
  for (std::int32_t i = 1; i < index; ++i) {
    if (place >= size) return -1;
    ItemHead head;
    std::memcpy(&head, *list.data + place, sizeof head);
    place += Size{sizeof head} + static_cast<Size>(std::uint32_t{head.size});
  }
  return place <= size ? place : -1;
}

OSErr convert(VEDesc* item, OSType type) {
  if (type == item->type || type == '****') return noErr;
  FSRef reference{};
  FSSpec spec{};
  // Stays for any pair of types but the two below. The item's type changes only once its new data
  // is in the handle.
  OSErr error = descriptorTypeErr;
  if (item->type == 'fss ' && type == 'fsrf') {
    VEGetDescData(item, &spec, sizeof spec);
    error = FSpMakeFSRef(&spec, &reference);
    if (error == noErr) error = QRMemPtrToXHand(&reference, item->data, sizeof reference);
  } else if (item->type == 'fsrf' && type == 'fss ') {
    VEGetDescData(item, &reference, sizeof reference);
    error = FSGetCatalogInfo(&reference, 0, nullptr, nullptr, &spec, nullptr);
    if (error == noErr) error = QRMemPtrToXHand(&spec, item->data, sizeof spec);
  }
  if (error == noErr) item->type = type;
  return error;
}

}  // namespace

OSErr VECreateDesc(OSType type, const void* data, Size size, VEDesc* out) {
  if (!out || size < 0) return paramErr;
  *out = {type, nullptr};
  return QRMemPtrToHand(data, &out->data, size);
}
void VEDisposeDesc(VEDesc* descriptor) {
  if (!descriptor) return;
  if (descriptor->data) QRMemDisposeHandle(descriptor->data);
  *descriptor = {'null', nullptr};
}
Size VEGetDescDataSize(const VEDesc* descriptor) { return sizeOf(descriptor); }
OSErr VEGetDescData(const VEDesc* descriptor, void* data, Size size) {
  if (!descriptor || !data || size < 0) return paramErr;
  // Short data fills only the front of the buffer and still gives noErr; convert clears its
  // records first, so there the rest is zero.
  const Size count = std::min(size, sizeOf(descriptor));
  if (count > 0) std::memcpy(data, *descriptor->data, static_cast<std::size_t>(count));
  return noErr;
}

OSErr VECreateList(VEDesc* list) { return VECreateDesc('list', nullptr, 0, list); }

OSErr VECountItems(const VEDesc* list, std::int32_t* count) {
  if (!list || !count || list->type != 'list') return descriptorTypeErr;
  const Size size = sizeOf(list);
  // The place behind the last item equals the size, which ends the count; an empty list stops at
  // once with 0.
  for (*count = 0; findItem(*list, *count + 1) < size; ++*count) {
  }
  return noErr;
}

OSErr VEPutDesc(VEDesc* list, std::int32_t index, const VEDesc* item) {
  if (!list || !item || list->type != 'list') return descriptorTypeErr;
  const Size size = sizeOf(list), place = index == 0 ? size : findItem(*list, index);
  if (place < 0) return descriptorNotFoundErr;
  const Size itemSize = sizeOf(item);
  const ItemHead head{item->type, static_cast<std::uint32_t>(itemSize)};
  const Size added = Size{sizeof head} + itemSize;
  if (const OSErr error = QRMemSetHandleSize(list->data, size + added); error != noErr) return error;
  // Taken only now, because resizing may move the block that the handle points to.
  char* const at = *list->data + place;
  std::memmove(at + added, at, static_cast<std::size_t>(size - place));
  std::memcpy(at, &head, sizeof head);
  if (itemSize > 0) std::memcpy(at + sizeof head, *item->data, static_cast<std::size_t>(itemSize));
  return noErr;
}

OSErr VEGetNthDesc(const VEDesc* list, std::int32_t index, OSType type, OSType* keyword, VEDesc* out) {
  return withoutExceptions([&]() -> OSErr {
    if (!list || !out || list->type != 'list') return descriptorTypeErr;
    *out = {'null', nullptr};
    const Size place = index >= 1 ? findItem(*list, index) : -1;
    // findItem also accepts the place behind the last item, where VEPutDesc may insert but nothing
    // can be read.
    if (place < 0 || place >= sizeOf(list)) return descriptorNotFoundErr;
    ItemHead head;
    std::memcpy(&head, *list->data + place, sizeof head);
    const std::string data(*list->data + place + sizeof head, std::uint32_t{head.size});
    OSErr error = VECreateDesc(head.type, data.data(), static_cast<Size>(data.size()), out);
    if (error == noErr) error = convert(out, type);
    // After an error the caller has an empty descriptor and nothing to dispose of.
    if (error != noErr) VEDisposeDesc(out);
    if (keyword) *keyword = '****';
    return error;
  });
}
