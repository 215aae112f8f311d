// The storage format 'tnrs'. Its atom 'meta' is an item of the movie's user data, where a word with version
// and flags stands between the head of the atom and its children; the container does without.
#include <cstring>

#include "metadata/metadata_object.h"

namespace {

constexpr std::int32_t versionSize = 4;

OSErr readItem(UserDataItem& item, OwnedContainer* container) {
  if (item.dataSize() < versionSize) return badMetaData;
  const AtomHead head{static_cast<std::uint32_t>(sizeof head) + static_cast<std::uint32_t>(item.dataSize()),
                      'meta'};
  OwnedHandle atom;
  OSErr error = QRMemPtrToHand(&head, atom.out(), sizeof head);
  if (error == noErr) error = QRMemPtrAndHand(item.data(), atom, item.dataSize());
  return error == noErr ? KMMDContainerNewFromHandle(atom, container) : error;
}

OSErr writeItem(const KMMDContainer& container, UserData userData) {
  OwnedHandle copy;
  const OSErr error = KMMDContainerCopyHandle(container, &copy);
  if (error != noErr) return error;
  // The version takes the place of the atom's type.
  constexpr std::int32_t start = sizeof(AtomHead) - versionSize;
  const HandleLock lock(copy);
  std::memset(*Handle{copy} + start, 0, versionSize);
  return SetUserDataItem_priv(userData, *Handle{copy} + start,
                              static_cast<std::int32_t>(QRMemGetHandleSize(copy)) - start, 'meta', 1);
}

}  // namespace

OSErr KMMetaDataPrivTunaraGetContainer(MetaDataRecord& record, KMMDContainer** container) {
  if (record.owner.kind != 'moov') return badMetaData;
  if (!record.tunara) {
    UserData userData = nullptr;
    OSErr error = KMMetaDataPrivUserDataGetContainer(record, &userData);
    if (error != noErr) return error;
    const UserDataLock lock(userData);
    UserDataItem* item = findUserData_priv(lock, 'meta', 1);
    error = item ? readItem(*item, &record.tunara) : KMMDContainerNew('mdir', &record.tunara);
    if (error != noErr) return error;
    record.tunara->owner = record.owner;
  }
  *container = record.tunara.get();
  return noErr;
}

OSErr KMMetaDataPrivTunaraSyncToUserData(KMMetaDataContext metaData) {
  if (!metaData) return noErr;
  const MetaDataHold object(metaData);
  if (object.error != noErr) return object.error;
  if (!object->tunara || !object->tunaraHasChanged || object->isStoringTunara) return noErr;
  UserData userData = nullptr;
  OSErr error = KMMetaDataPrivUserDataGetContainer(*object, &userData);
  if (error != noErr) return error;
  // Storing the item calls back here, and wants the container to be read anew.
  object->isStoringTunara = true;
  error = writeItem(*object->tunara, userData);
  object->isStoringTunara = false;
  object->tunaraHasChanged = error != noErr;
  return error;
}

OSErr KMMetaDataPrivTunaraSyncFromUserData(KMMetaDataContext metaData) {
  if (!metaData) return noErr;
  const MetaDataHold object(metaData);
  if (object.error != noErr || object->isStoringTunara) return object.error;
  object->tunara.reset();
  object->tunaraHasChanged = false;
  return noErr;
}
