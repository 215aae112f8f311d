// Metadata objects inside the library. The calls that clients have too are described in kinemo/metadata.h.
#pragma once

#include <string>

#include "foundation/mutexes.h"
#include "kinemo/metadata.h"

// Of the data objects that metadata are. It comes before any class of a client's.
OSErr registerMetaDataClass();

KMMetaDataContext KMMetaDataRetain_priv(KMMetaDataContext metaData);
void KMMetaDataRelease_priv(KMMetaDataContext metaData);
OSErr KMCopyMovieMetaData_priv(Movie movie, KMMetaDataContext* metaData);
OSErr KMCopyTrackMetaData_priv(Track track, KMMetaDataContext* metaData);
OSErr KMCopyMediaMetaData_priv(Media media, KMMetaDataContext* metaData);
OSErr KMMetaDataNew_priv(KMMetaDataContext* metaData);
OSErr KMMetaDataNewFromBufferWithOwner_priv(const void* atom, std::uint32_t size, Word owner,
                                            OSType ownerKind, std::uint32_t flags,
                                            KMMetaDataContext* metaData);
OSErr KMMetaDataNewFromBuffer_priv(const void* atom, std::uint32_t size, std::uint32_t flags,
                                   KMMetaDataContext* metaData);
OSErr KMMetaDataCreateFromBuffer_priv(const void* atom, std::uint32_t size, KMMetaDataContext* metaData);
OSErr KMMetaDataNewFromKMMetaData_priv(KMMetaDataContext from, KMMetaDataContext* metaData);
OSErr KMMetaDataGetBytes_priv(KMMetaDataContext metaData, std::uint32_t size, void* buffer,
                              std::uint32_t* actualSize);

OSErr KMMetaDataGetNextItem_priv(KMMetaDataContext metaData, OSType storageFormat, KMMetaDataItem previous,
                                 OSType keyFormat, const void* key, std::uint32_t keySize,
                                 KMMetaDataItem* item);
OSErr KMMetaDataGetItemCountWithKey_priv(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                         const void* key, std::uint32_t keySize, std::uint32_t* count);
OSErr KMMetaDataGetItemWithPersistentID_priv(KMMetaDataContext metaData, OSType storageFormat,
                                             std::uint32_t id, KMMetaDataItem* item);
OSErr KMMetaDataGetItemValue_priv(KMMetaDataContext metaData, KMMetaDataItem item, void* buffer,
                                  std::uint32_t size, std::uint32_t* actualSize);
OSErr KMMetaDataCopyItemValueAsMRType_priv(KMMetaDataContext metaData, const KMMetaDataItem* item,
                                           MRTypeRef* value);
MRTypeRef KMMetaDataCreateDataAsMRType_priv(const void* bytes, std::uint32_t size, std::uint32_t dataType,
                                            TextEncoding encoding);
OSErr KMMetaDataAddItem_priv(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                             const void* key, std::uint32_t keySize, const void* value, std::uint32_t size,
                             std::uint32_t dataType, KMMetaDataItem* item);
OSErr KMMetaDataSetItem_priv(KMMetaDataContext metaData, KMMetaDataItem item, const void* value,
                             std::uint32_t size, std::uint32_t dataType);
OSErr KMMetaDataRemoveItem_priv(KMMetaDataContext metaData, KMMetaDataItem item);
OSErr KMMetaDataRemoveItemsWithKey_priv(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                        const void* key, std::uint32_t keySize);

// The same two with a value that has a language. In user data it takes the place of the text in this
// language.
struct MetaDataItemValue {
  const void* bytes;
  std::uint32_t size, dataType;
  std::string locale = {};  // an empty one says nothing
};
OSErr addMetaDataItem(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat, const void* key,
                      std::uint32_t keySize, const MetaDataItemValue& value, KMMetaDataItem* item);
OSErr setMetaDataItem(KMMetaDataContext metaData, KMMetaDataItem item, const MetaDataItemValue& value);

OSErr KMMetaDataGetItemPropertyInfo_priv(KMMetaDataContext metaData, KMMetaDataItem item,
                                         OSType propertyClass, OSType property, OSType* type,
                                         std::uint32_t* size, std::uint32_t* flags);
OSErr KMMetaDataGetItemProperty_priv(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                     OSType property, std::uint32_t size, void* value,
                                     std::uint32_t* actualSize);
OSErr KMMetaDataSetItemProperty_priv(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                     OSType property, std::uint32_t size, const void* value);
OSErr KMMetaDataGetPropertyInfo_priv(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                                     OSType* type, std::uint32_t* size, std::uint32_t* flags);
OSErr KMMetaDataGetProperty_priv(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                                 std::uint32_t size, void* value, std::uint32_t* actualSize);
OSErr KMMetaDataSetProperty_priv(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                                 std::uint32_t size, const void* value);
OSErr KMMetaDataGetContainerPropertyInfo_priv(KMMetaDataContext metaData, OSType storageFormat,
                                              OSType propertyClass, OSType property, OSType* type,
                                              std::uint32_t* size, std::uint32_t* flags);
OSErr KMMetaDataGetContainerProperty_priv(KMMetaDataContext metaData, OSType storageFormat,
                                          OSType propertyClass, OSType property, std::uint32_t size,
                                          void* value, std::uint32_t* actualSize);
OSErr KMMetaDataSetContainerProperty_priv(KMMetaDataContext metaData, OSType storageFormat,
                                          OSType propertyClass, OSType property, std::uint32_t size,
                                          const void* value);

// A metadata object may be in use on another thread. Whoever reads or changes what it shows in any other way,
// on the movie's own thread, holds its lock meanwhile. NULL has none.
class MetaDataLock {
 public:
  explicit MetaDataLock(KMMetaDataContext metaData);

 private:
  MutexHold hold_;
};
// The owner ends: when this returns nobody reaches it through the object any more.
void leaveMetaData(KMMetaDataContext metaData);

// The atom 'meta' to be stored, which belongs to the object and is good as long as its lock is held; NULL
// when there is nothing to say.
OSErr metaDataAtom(KMMetaDataContext metaData, Handle* atom);

// Gives a movie, track or media a copy of what another one's object has in the storage format 'mdta'. Nothing
// changes after an error.
OSErr copyMetaDataTo(Movie owner, Movie from);
OSErr copyMetaDataTo(Track owner, Track from);
OSErr copyMetaDataTo(Media owner, Media from);

// What a movie's object has in the storage format 'tnrs' is the item 'meta' of its user data: these store
// what has changed in the object, and let it read the item anew. NULL does nothing.
OSErr KMMetaDataPrivTunaraSyncToUserData(KMMetaDataContext metaData);
OSErr KMMetaDataPrivTunaraSyncFromUserData(KMMetaDataContext metaData);
