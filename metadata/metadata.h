// Metadata objects inside the library. The calls that clients have too are described in kinemo/metadata.h.
#pragma once

#include <string>

#include "foundation/mutexes.h"
#include "kinemo/metadata.h"

// Of the data objects that metadata are. It comes before any class of a client's.
[[nodiscard]] OSErr registerMetaDataClass();

KMMetaDataContext KMMetaDataRetain_priv(KMMetaDataContext metaData);
void KMMetaDataRelease_priv(KMMetaDataContext metaData);
[[nodiscard]] OSErr KMCopyMovieMetaData_priv(Movie movie, KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMCopyTrackMetaData_priv(Track track, KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMCopyMediaMetaData_priv(Media media, KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMMetaDataNew_priv(KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMMetaDataNewFromBufferWithOwner_priv(const void* atom, std::uint32_t size, Word owner,
                                                          OSType ownerKind, std::uint32_t flags,
                                                          KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMMetaDataNewFromBuffer_priv(const void* atom, std::uint32_t size, std::uint32_t flags,
                                                 KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMMetaDataCreateFromBuffer_priv(const void* atom, std::uint32_t size,
                                                    KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMMetaDataNewFromKMMetaData_priv(KMMetaDataContext from, KMMetaDataContext* metaData);
[[nodiscard]] OSErr KMMetaDataGetBytes_priv(KMMetaDataContext metaData, std::uint32_t size, void* buffer,
                                            std::uint32_t* actualSize);

[[nodiscard]] OSErr KMMetaDataGetNextItem_priv(KMMetaDataContext metaData, OSType storageFormat,
                                               KMMetaDataItem previous, OSType keyFormat, const void* key,
                                               std::uint32_t keySize, KMMetaDataItem* item);
[[nodiscard]] OSErr KMMetaDataGetItemCountWithKey_priv(KMMetaDataContext metaData, OSType storageFormat,
                                                       OSType keyFormat, const void* key,
                                                       std::uint32_t keySize, std::uint32_t* count);
[[nodiscard]] OSErr KMMetaDataGetItemWithPersistentID_priv(KMMetaDataContext metaData, OSType storageFormat,
                                                           std::uint32_t id, KMMetaDataItem* item);
[[nodiscard]] OSErr KMMetaDataGetItemValue_priv(KMMetaDataContext metaData, KMMetaDataItem item, void* buffer,
                                                std::uint32_t size, std::uint32_t* actualSize);
[[nodiscard]] OSErr KMMetaDataCopyItemValueAsMRType_priv(KMMetaDataContext metaData,
                                                         const KMMetaDataItem* item, MRTypeRef* value);
MRTypeRef KMMetaDataCreateDataAsMRType_priv(const void* bytes, std::uint32_t size, std::uint32_t dataType,
                                            TextEncoding encoding);
[[nodiscard]] OSErr KMMetaDataAddItem_priv(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                           const void* key, std::uint32_t keySize, const void* value,
                                           std::uint32_t size, std::uint32_t dataType, KMMetaDataItem* item);
[[nodiscard]] OSErr KMMetaDataSetItem_priv(KMMetaDataContext metaData, KMMetaDataItem item, const void* value,
                                           std::uint32_t size, std::uint32_t dataType);
[[nodiscard]] OSErr KMMetaDataRemoveItem_priv(KMMetaDataContext metaData, KMMetaDataItem item);
[[nodiscard]] OSErr KMMetaDataRemoveItemsWithKey_priv(KMMetaDataContext metaData, OSType storageFormat,
                                                      OSType keyFormat, const void* key,
                                                      std::uint32_t keySize);

// The same two with a value that has a language. In user data it takes the place of the text in this
// language.
struct MetaDataItemValue {
  const void* bytes;
  std::uint32_t size, dataType;
  std::string locale = {};  // an empty one says nothing
};
[[nodiscard]] OSErr addMetaDataItem(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                    const void* key, std::uint32_t keySize, const MetaDataItemValue& value,
                                    KMMetaDataItem* item);
[[nodiscard]] OSErr setMetaDataItem(KMMetaDataContext metaData, KMMetaDataItem item,
                                    const MetaDataItemValue& value);

[[nodiscard]] OSErr KMMetaDataGetItemPropertyInfo_priv(KMMetaDataContext metaData, KMMetaDataItem item,
                                                       OSType propertyClass, OSType property, OSType* type,
                                                       std::uint32_t* size, std::uint32_t* flags);
[[nodiscard]] OSErr KMMetaDataGetItemProperty_priv(KMMetaDataContext metaData, KMMetaDataItem item,
                                                   OSType propertyClass, OSType property, std::uint32_t size,
                                                   void* value, std::uint32_t* actualSize);
[[nodiscard]] OSErr KMMetaDataSetItemProperty_priv(KMMetaDataContext metaData, KMMetaDataItem item,
                                                   OSType propertyClass, OSType property, std::uint32_t size,
                                                   const void* value);
[[nodiscard]] OSErr KMMetaDataGetPropertyInfo_priv(KMMetaDataContext metaData, OSType propertyClass,
                                                   OSType property, OSType* type, std::uint32_t* size,
                                                   std::uint32_t* flags);
[[nodiscard]] OSErr KMMetaDataGetProperty_priv(KMMetaDataContext metaData, OSType propertyClass,
                                               OSType property, std::uint32_t size, void* value,
                                               std::uint32_t* actualSize);
[[nodiscard]] OSErr KMMetaDataSetProperty_priv(KMMetaDataContext metaData, OSType propertyClass,
                                               OSType property, std::uint32_t size, const void* value);
[[nodiscard]] OSErr KMMetaDataGetContainerPropertyInfo_priv(KMMetaDataContext metaData, OSType storageFormat,
                                                            OSType propertyClass, OSType property,
                                                            OSType* type, std::uint32_t* size,
                                                            std::uint32_t* flags);
[[nodiscard]] OSErr KMMetaDataGetContainerProperty_priv(KMMetaDataContext metaData, OSType storageFormat,
                                                        OSType propertyClass, OSType property,
                                                        std::uint32_t size, void* value,
                                                        std::uint32_t* actualSize);
[[nodiscard]] OSErr KMMetaDataSetContainerProperty_priv(KMMetaDataContext metaData, OSType storageFormat,
                                                        OSType propertyClass, OSType property,
                                                        std::uint32_t size, const void* value);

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
[[nodiscard]] OSErr metaDataAtom(KMMetaDataContext metaData, Handle* atom);

// Gives a movie, track or media a copy of what another one's object has in the storage format 'mdta'. Nothing
// changes after an error.
[[nodiscard]] OSErr copyMetaDataTo(Movie owner, Movie from);
[[nodiscard]] OSErr copyMetaDataTo(Track owner, Track from);
[[nodiscard]] OSErr copyMetaDataTo(Media owner, Media from);

// What a movie's object has in the storage format 'tnrs' is the item 'meta' of its user data: these store
// what has changed in the object, and let it read the item anew. NULL does nothing.
[[nodiscard]] OSErr KMMetaDataPrivTunaraSyncToUserData(KMMetaDataContext metaData);
[[nodiscard]] OSErr KMMetaDataPrivTunaraSyncFromUserData(KMMetaDataContext metaData);
