// Sample descriptions, data references and metadata: what entries refer to.
#include <algorithm>
#include <cstddef>
#include <cstring>
#include <functional>
#include <string_view>

#include "host/memory.h"
#include "host/mirel/allocator.h"
#include "metadata/metadata.h"
#include "movie/sample_table/table.h"

namespace {

// The copying call replaces the handle in the variable by a new one, hence the assignment before
// it. A null handle gives a null copy without an error, and after a failure the caller never sees
// the original in place of a copy.
OSErr copyHandle(Handle handle, Handle* copy) {
  *copy = handle;
  const OSErr error = handle ? QRMemHandToHand(copy) : noErr;
  if (error) *copy = nullptr;
  return error;
}

// Adds a copy of the handle; its index is the new count.
OSErr add(OpaqueKMSampleTable& table, NumberedHandles& handles, const NumberedHandle& item) {
  if (handles.count == handles.capacity) {
    // Starting from 0 the room grows to 4, 10, 19 and so on; the constant gets an empty list
    // going. The items move with their handles, so only the old array is given back, not the
    // handles in it.
    const std::uint32_t capacity = handles.capacity + handles.capacity / 2 + 4;
    auto* items = static_cast<NumberedHandle*>(
        MRAllocatorAllocate(table.allocator, static_cast<Size>(capacity * sizeof(NumberedHandle)), 0));
    if (!items) return memFullErr;
    std::copy_n(handles.items, handles.count, items);
    MRAllocatorDeallocate(table.allocator, handles.items);
    handles.items = items;
    handles.capacity = capacity;
  }
  NumberedHandle added = item;
  // The count rises only after the copy succeeded. A failure here may leave a larger array, but no
  // half-made item.
  if (const OSErr error = copyHandle(item.handle, &added.handle)) return error;
  handles.items[handles.count++] = added;
  return noErr;
}

// Replaces an item in place, so its index stays good for entries that refer to it. The index
// counts from 1, and one outside the list gives the error passed as missing. Equal items are not
// looked for, so two indexes may end up with the same content.
OSErr set(NumberedHandles& handles, std::int32_t index, const NumberedHandle& changed, OSErr missing) {
  if (index < 1 || static_cast<std::uint32_t>(index) > handles.count) return missing;
  Handle copy;
  // Copying comes before disposing: if memory runs out the old item stays whole, and the new
  // handle may even be the one stored here.
  if (const OSErr error = copyHandle(changed.handle, &copy)) return error;
  NumberedHandle& item = handles.items[index - 1];
  if (item.handle) QRMemDisposeHandle(item.handle);
  item = {changed.number, copy, changed.hash};
  return noErr;
}

// Either output may be null and is then skipped. The handle comes back as a copy that belongs to
// the caller; if copying fails, the number is not written.
template <typename Number>
OSErr copy(const NumberedHandles& handles, std::int32_t index, Handle* handle, Number* number,
           OSErr missing) {
  if (index < 1 || static_cast<std::uint32_t>(index) > handles.count) return missing;
  const NumberedHandle& item = handles.items[index - 1];
  if (handle) {
    if (const OSErr error = copyHandle(item.handle, handle)) return error;
  }
  if (number) *number = static_cast<Number>(item.number);
  return noErr;
}

// The index of the first item that fits, or 0.
template <typename Condition>
std::int32_t find(const NumberedHandles& handles, Condition fits) {
  const NumberedHandle* end = handles.items + handles.count;
  const NumberedHandle* found = std::find_if<const NumberedHandle*>(handles.items, end, fits);
  return found == end ? 0 : static_cast<std::int32_t>(found - handles.items) + 1;
}

// The size that a description says it has, or 0 when its handle is shorter.
Size describedSize(Handle description) {
  const Size available = QRMemGetHandleSize(description);
  if (available < Size{sizeof(SampleDescription)}) return 0;
  const Size size = reinterpret_cast<const SampleDescription*>(*description)->size;
  // A handle of 100 bytes whose description claims 120 gives 0, while a claim of 86 gives 86. A
  // claim below zero passes through, so callers must test for more than 0.
  return size <= available ? size : 0;
}

// An empty or reversed range hashes to 0, without touching the handle. That covers null handles
// and descriptions whose size is not usable.
std::size_t hashOf(Handle handle, Size begin, Size end) {
  return begin < end ? std::hash<std::string_view>{}({*handle + begin, static_cast<std::size_t>(end - begin)})
                     : 0;
}
// The hash starts at the data reference index and so leaves out the reserved bytes before it. It
// may cover only what sameDescription compares, or equal descriptions would get different hashes
// and be stored twice. The format is not in it, so the full comparison must follow.
NumberedHandle asItem(SampleDescriptionHandle description, std::int32_t mediaID) {
  const auto handle = reinterpret_cast<Handle>(description);
  const Size end = handle ? describedSize(handle) : 0;
  return {static_cast<std::uint32_t>(mediaID), handle,
          hashOf(handle, offsetof(SampleDescription, dataRefIndex), end)};
}
// The type is kept as the number and is not part of the hash, so a search has to compare it
// separately.
NumberedHandle asItem(Handle dataRef, OSType type) {
  return {type, dataRef, hashOf(dataRef, 0, dataRef ? QRMemGetHandleSize(dataRef) : 0)};
}

// The reserved bytes do not count.
bool sameDescription(Handle a, Handle b) {
  const Size size = describedSize(a);
  // A description without a usable size equals nothing, not even itself, so adding it twice makes
  // two items.
  if (size <= 0 || describedSize(b) != size) return false;
  const auto& first = *reinterpret_cast<const SampleDescription*>(*a);
  const auto& second = *reinterpret_cast<const SampleDescription*>(*b);
  constexpr Size header = sizeof(SampleDescription);
  return first.format == second.format && first.dataRefIndex == second.dataRefIndex &&
         (size <= header ||
          std::memcmp(*a + header, *b + header, static_cast<std::size_t>(size - header)) == 0);
}

bool sameBytes(Handle a, Handle b) {
  const Size size = QRMemGetHandleSize(a);
  return a == b ||
         (QRMemGetHandleSize(b) == size && std::memcmp(*a, *b, static_cast<std::size_t>(size)) == 0);
}

}  // namespace

// Frees the handles and then the array, but leaves the count and the pointer as they were: the
// list must not be used afterwards.
void disposeHandles(OpaqueKMSampleTable& table, NumberedHandles& handles) {
  for (std::uint32_t i = 0; i < handles.count; ++i) {
    if (handles.items[i].handle) QRMemDisposeHandle(handles.items[i].handle);
  }
  MRAllocatorDeallocate(table.allocator, handles.items);
}

// Stores a copy unless an equal description is there already, and hands back its index, counted
// from 1. With three stored, a match with the second gives 2, and no match gives 4. A match keeps
// the media's ID that it was stored with. On failure the ID handed back is 0.
OSErr KMSampleTableAddSampleDescription(KMSampleTable table, SampleDescriptionHandle description,
                                        std::int32_t mediaDescriptionID, std::int32_t* descriptionID) {
  if (descriptionID) *descriptionID = 0;
  if (!table || !description) return paramErr;
  const NumberedHandle wanted = asItem(description, mediaDescriptionID);
  std::int32_t index = find(table->descriptions, [&](const auto& item) {
    // The hash spares most full comparisons. The test for a handle is needed because the setter
    // can store an item without one.
    return item.hash == wanted.hash && item.handle && sameDescription(item.handle, wanted.handle);
  });
  if (!index) {
    if (const OSErr error = add(*table, table->descriptions, wanted)) return error;
    index = static_cast<std::int32_t>(table->descriptions.count);
  }
  if (descriptionID) *descriptionID = index;
  return noErr;
}

// A null description is accepted and empties the item's handle, while the index stays in use.
OSErr KMSampleTableSetSampleDescription(KMSampleTable table, std::int32_t descriptionID,
                                        SampleDescriptionHandle description,
                                        std::int32_t mediaDescriptionID) {
  if (!table) return paramErr;
  return set(table->descriptions, descriptionID, asItem(description, mediaDescriptionID),
             noSuchSampleDescription);
}

OSErr KMSampleTableCopySampleDescription(KMSampleTable table, std::int32_t descriptionID,
                                         std::int32_t* mediaDescriptionID,
                                         SampleDescriptionHandle* description) {
  if (!table) return paramErr;
  return copy(table->descriptions, descriptionID, reinterpret_cast<Handle*>(description), mediaDescriptionID,
              noSuchSampleDescription);
}

OSErr KMSampleTableAddDataRef(KMSampleTable table, Handle dataRef, OSType type, std::int16_t* index) {
  if (index) *index = 0;
  if (!table || !dataRef) return paramErr;
  const NumberedHandle wanted = asItem(dataRef, type);
  std::int32_t place = find(table->dataRefs, [&](const auto& item) {
    // The same bytes under another type are another data reference and get an index of their own.
    return item.hash == wanted.hash && item.number == type && item.handle && sameBytes(item.handle, dataRef);
  });
  if (!place) {
    if (const OSErr error = add(*table, table->dataRefs, wanted)) return error;
    place = static_cast<std::int32_t>(table->dataRefs.count);
  }
  if (index) *index = static_cast<std::int16_t>(place);
  return noErr;
}

OSErr KMSampleTableSetDataRef(KMSampleTable table, std::int16_t index, Handle dataRef, OSType type) {
  return table ? set(table->dataRefs, index, asItem(dataRef, type), noSuchDataRef) : paramErr;
}

OSErr KMSampleTableCopyDataRef(KMSampleTable table, std::int16_t index, Handle* dataRef, OSType* type) {
  return table ? copy(table->dataRefs, index, dataRef, type, noSuchDataRef) : paramErr;
}

void KMSampleTableSetMetaData(KMSampleTable table, KMMetaDataContext metaData) {
  if (!table) return;
  // Retaining comes before releasing: if the table is given the context it already holds,
  // releasing first could destroy it.
  KMMetaDataRetain_priv(metaData);
  KMMetaDataRelease_priv(table->metaData);
  table->metaData = metaData;
}

OSErr KMSampleTableCopyMetaData(KMSampleTable table, KMMetaDataContext* metaData) {
  if (!table) return paramErr;
  // The caller gets a reference of its own and has to release it.
  if (metaData) *metaData = KMMetaDataRetain_priv(table->metaData);
  return noErr;
}
