// What a metadata object holds.
#pragma once

#include <vector>

#include "foundation/mutexes.h"
#include "metadata/container.h"
#include "metadata/metadata.h"
#include "metadata/user_data.h"
#include "metadata/user_data_names.h"

struct MetaDataRecord {
  MetaDataOwner owner;
  OwnedContainer metaData;        // the storage format 'mdta'
  OwnedContainer tunara;          // the storage format 'tnrs', as it was read from the user data
  bool tunaraHasChanged = false;  // and the user data does not know
  bool isStoringTunara = false;
  UserDataItemNames userDataItems;
  KMMLMutex* mutex = KMMLCreateMutex();

  ~MetaDataRecord() { KMMLDestroyMutex(mutex); }
};

// The storage formats that the owner can have, in the order in which they are searched. The place, from 1 on,
// is the number of the format in a KMMetaDataItem.
std::span<const OSType> storageFormatsOf(const MetaDataRecord& record);

// What every call begins with: the object's lock, which is held until the end of the scope, and whether the
// owner is still there. Nothing may be asked of it after an error.
struct MetaDataHold {
  MetaDataRecord* record;
  MutexHold lock;
  OSErr error;

  explicit MetaDataHold(KMMetaDataContext metaData);
  MetaDataRecord& operator*() const { return *record; }
  MetaDataRecord* operator->() const { return record; }
};

// The containers of the storage formats, made or read on first use. badMetaData for 'tnrs' of what is no
// movie.
[[nodiscard]] OSErr KMMetaDataPrivKMMDGetContainer(MetaDataRecord& record, KMMDContainer** container);
[[nodiscard]] OSErr KMMetaDataPrivTunaraGetContainer(MetaDataRecord& record, KMMDContainer** container);
[[nodiscard]] OSErr KMMetaDataPrivUserDataGetContainer(const MetaDataRecord& record, UserData* userData);
