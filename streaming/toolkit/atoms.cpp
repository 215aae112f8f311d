#include "streaming/toolkit/atoms.h"

#include <algorithm>
#include <cstring>

#include "foundation/atom_view.h"
#include "host/errors.h"
#include "host/events.h"
#include "host/memory.h"
#include "kinemo/streaming_memory.h"
#include "kinemo/user_data.h"

namespace {

void* dataOf(KMAtomContainer container, KMAtom atom, std::int32_t* size) {
  void* data = nullptr;
  *size = 0;
  if (!atom || KMGetAtomDataPtr(container, atom, size, &data) != noErr) *size = 0;
  return data;
}

}  // namespace

KMAtomIterator* NewKMAtomIterator(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  auto* const iterator = reinterpret_cast<KMAtomIterator*>(KMSNewPtr(sizeof(KMAtomIterator), 0, nullptr));
  if (!iterator) return nullptr;
  *iterator = {container, parent, type, 0, 0};
  KMLockContainer(container);
  return iterator;
}

void DisposeKMAtomIterator(KMAtomIterator* iterator) {
  if (!iterator) return;
  if (iterator->container) KMUnlockContainer(iterator->container);
  DisposePtr(reinterpret_cast<Ptr>(iterator));
}

void KMAtomIteratorReset(KMAtomIterator* iterator) { iterator->index = 0; }

bool KMAtomIteratorNext(KMAtomIterator* iterator, void** data, std::int32_t* size) {
  KMAtom atom = 0;
  std::int32_t there = 0;
  KMAtomIteratorNextAtom(iterator, &atom);
  void* const bytes = dataOf(iterator->container, atom, &there);
  if (data) *data = bytes;
  if (size) *size = there;
  return atom;
}

bool KMAtomIteratorNextAtom(KMAtomIterator* iterator, KMAtom* atom) {
  if (iterator->index < 0x7FFF) ++iterator->index;
  const KMAtom found = KMAtomIteratorGetCurrentAtom(iterator);
  if (atom) *atom = found;
  return found;
}

KMAtom KMAtomIteratorGetCurrentAtom(const KMAtomIterator* iterator) {
  return iterator->index > 0 ? KMFindChildByIndex(iterator->container, iterator->parent, iterator->type,
                                                  iterator->index, nullptr)
                             : 0;
}

std::int16_t KMAtomIteratorGetCurrentIndex(const KMAtomIterator* iterator) {
  return iterator ? iterator->index : std::int16_t{0};
}

void* KMAtomUtil_GetAtomData(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int16_t index,
                             std::int32_t* size) {
  return dataOf(container, KMFindChildByIndex(container, parent, type, index, nullptr), size);
}

void* KMAtomUtil_GetAtomDataWithID(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                   std::int32_t* size) {
  return dataOf(container, KMFindChildByID(container, parent, type, id, nullptr), size);
}

OSErr KMAtomUtil_GetOrCreateAtom(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtom* atom,
                                 std::uint8_t* created) {
  *atom = KMFindChildByIndex(container, parent, type, 1, nullptr);
  if (created) *created = *atom == 0;
  return *atom ? noErr : KMInsertChild(container, parent, type, 0, 0, 0, nullptr, atom);
}

OSErr KMAtomUtil_RemoveAtoms(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  OSErr error = noErr;
  while (error == noErr) {
    const KMAtom atom = KMFindChildByIndex(container, parent, type, 1, nullptr);
    if (!atom) break;
    error = KMRemoveAtom(container, atom);
  }
  return error;
}

bool KMAtomUtil_IsContainerLocked(KMAtomContainer container) {
  return reinterpret_cast<const ContainerHeader*>(*container)->lockCount > 0;
}

void KMAtomUtil_SetContainerToUnlocked(KMAtomContainer container) {
  while (KMAtomUtil_IsContainerLocked(container) && KMUnlockContainer(container) == noErr) {
  }
}

OSErr GetTrackName(Track track, char* name, std::int32_t most) {
  *name = 0;
  const UserData list = GetTrackUserData(track);
  if (!list) return noErr;
  const Handle text = NewHandle(0);
  if (!text) return memFullErr;
  const OSErr error = GetUserData(list, text, 'name', 1);
  if (error == noErr) {
    const auto length = static_cast<std::size_t>(std::clamp<Size>(most, 0, GetHandleSize(text)));
    std::memcpy(name, *text, length);
    name[length] = 0;
  }
  DisposeHandle(text);
  return error;
}

OSErr SetTrackName(Track track, ConstStr255Param name) {
  const UserData list = GetTrackUserData(track);
  const Handle text = list ? NewHandle(name[0]) : nullptr;
  if (!text) return noErr;
  std::memcpy(*text, name + 1, name[0]);
  const OSErr error = AddUserData(list, text, 'name');
  DisposeHandle(text);
  return error;
}

bool IsPressed(std::int16_t keyCode) {
  std::uint8_t keys[16];
  GetKeys(keys);
  return keyCode >= 0 && keyCode < 128 && keys[keyCode / 8] >> keyCode % 8 & 1;
}

OSErr RgnToRgn(RgnHandle* region) {
  const RgnHandle copy = NewRgn();
  if (!copy) return memFullErr;
  CopyRgn(*region, copy);
  const OSErr error = GVError();
  if (error == noErr) {
    *region = copy;
  } else {
    DisposeRgn(copy);
  }
  return error;
}
