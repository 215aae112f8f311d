#include "metadata/metadata.h"

#include "entry/enter.h"

KMMetaDataContext KMMetaDataRetain(KMMetaDataContext metaData) {
  return enter(KMMetaDataRetain_priv, metaData);
}
void KMMetaDataRelease(KMMetaDataContext metaData) { enter(KMMetaDataRelease_priv, metaData); }
OSErr KMCopyMovieMetaData(Movie movie, KMMetaDataContext* metaData) {
  return enter(KMCopyMovieMetaData_priv, movie, metaData);
}
OSErr KMCopyTrackMetaData(Track track, KMMetaDataContext* metaData) {
  return enter(KMCopyTrackMetaData_priv, track, metaData);
}
OSErr KMCopyMediaMetaData(Media media, KMMetaDataContext* metaData) {
  return enter(KMCopyMediaMetaData_priv, media, metaData);
}
OSErr KMMetaDataNew(KMMetaDataContext* metaData) { return enter(KMMetaDataNew_priv, metaData); }
OSErr KMMetaDataNewFromBufferWithOwner(const void* atom, std::uint32_t size, Word owner, OSType ownerKind,
                                       std::uint32_t flags, KMMetaDataContext* metaData) {
  return enter(KMMetaDataNewFromBufferWithOwner_priv, atom, size, owner, ownerKind, flags, metaData);
}
OSErr KMMetaDataNewFromBuffer(const void* atom, std::uint32_t size, std::uint32_t flags,
                              KMMetaDataContext* metaData) {
  return enter(KMMetaDataNewFromBuffer_priv, atom, size, flags, metaData);
}
OSErr KMMetaDataCreateFromBuffer(const void* atom, std::uint32_t size, KMMetaDataContext* metaData) {
  return enter(KMMetaDataCreateFromBuffer_priv, atom, size, metaData);
}
OSErr KMMetaDataNewFromKMMetaData(KMMetaDataContext from, KMMetaDataContext* metaData) {
  return enter(KMMetaDataNewFromKMMetaData_priv, from, metaData);
}
OSErr KMMetaDataGetBytes(KMMetaDataContext metaData, std::uint32_t size, void* buffer,
                         std::uint32_t* actualSize) {
  return enter(KMMetaDataGetBytes_priv, metaData, size, buffer, actualSize);
}
OSErr KMMetaDataGetNextItem(KMMetaDataContext metaData, OSType storageFormat, KMMetaDataItem previous,
                            OSType keyFormat, const void* key, std::uint32_t keySize, KMMetaDataItem* item) {
  return enter(KMMetaDataGetNextItem_priv, metaData, storageFormat, previous, keyFormat, key, keySize, item);
}
OSErr KMMetaDataGetItemCountWithKey(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                    const void* key, std::uint32_t keySize, std::uint32_t* count) {
  return enter(KMMetaDataGetItemCountWithKey_priv, metaData, storageFormat, keyFormat, key, keySize, count);
}
OSErr KMMetaDataGetItemWithPersistentID(KMMetaDataContext metaData, OSType storageFormat, std::uint32_t id,
                                        KMMetaDataItem* item) {
  return enter(KMMetaDataGetItemWithPersistentID_priv, metaData, storageFormat, id, item);
}
OSErr KMMetaDataGetItemValue(KMMetaDataContext metaData, KMMetaDataItem item, void* buffer,
                             std::uint32_t size, std::uint32_t* actualSize) {
  return enter(KMMetaDataGetItemValue_priv, metaData, item, buffer, size, actualSize);
}
OSErr KMMetaDataCopyItemValueAsMRType(KMMetaDataContext metaData, const KMMetaDataItem* item,
                                      MRTypeRef* value) {
  return enter(KMMetaDataCopyItemValueAsMRType_priv, metaData, item, value);
}
MRTypeRef KMMetaDataCreateDataAsMRType(const void* bytes, std::uint32_t size, std::uint32_t dataType,
                                       TextEncoding encoding) {
  return enter(KMMetaDataCreateDataAsMRType_priv, bytes, size, dataType, encoding);
}
OSErr KMMetaDataAddItem(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat, const void* key,
                        std::uint32_t keySize, const void* value, std::uint32_t size, std::uint32_t dataType,
                        KMMetaDataItem* item) {
  return enter(KMMetaDataAddItem_priv, metaData, storageFormat, keyFormat, key, keySize, value, size,
               dataType, item);
}
OSErr KMMetaDataSetItem(KMMetaDataContext metaData, KMMetaDataItem item, const void* value,
                        std::uint32_t size, std::uint32_t dataType) {
  return enter(KMMetaDataSetItem_priv, metaData, item, value, size, dataType);
}
OSErr KMMetaDataRemoveItem(KMMetaDataContext metaData, KMMetaDataItem item) {
  return enter(KMMetaDataRemoveItem_priv, metaData, item);
}
OSErr KMMetaDataRemoveItemsWithKey(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                   const void* key, std::uint32_t keySize) {
  return enter(KMMetaDataRemoveItemsWithKey_priv, metaData, storageFormat, keyFormat, key, keySize);
}
OSErr KMMetaDataGetItemPropertyInfo(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                    OSType property, OSType* type, std::uint32_t* size,
                                    std::uint32_t* flags) {
  return enter(KMMetaDataGetItemPropertyInfo_priv, metaData, item, propertyClass, property, type, size,
               flags);
}
OSErr KMMetaDataGetItemProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                OSType property, std::uint32_t size, void* value, std::uint32_t* actualSize) {
  return enter(KMMetaDataGetItemProperty_priv, metaData, item, propertyClass, property, size, value,
               actualSize);
}
OSErr KMMetaDataSetItemProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                OSType property, std::uint32_t size, const void* value) {
  return enter(KMMetaDataSetItemProperty_priv, metaData, item, propertyClass, property, size, value);
}
OSErr KMMetaDataGetPropertyInfo(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                                OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMMetaDataGetPropertyInfo_priv, metaData, propertyClass, property, type, size, flags);
}
OSErr KMMetaDataGetProperty(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                            std::uint32_t size, void* value, std::uint32_t* actualSize) {
  return enter(KMMetaDataGetProperty_priv, metaData, propertyClass, property, size, value, actualSize);
}
OSErr KMMetaDataSetProperty(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                            std::uint32_t size, const void* value) {
  return enter(KMMetaDataSetProperty_priv, metaData, propertyClass, property, size, value);
}
OSErr KMMetaDataGetContainerPropertyInfo(KMMetaDataContext metaData, OSType storageFormat,
                                         OSType propertyClass, OSType property, OSType* type,
                                         std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMMetaDataGetContainerPropertyInfo_priv, metaData, storageFormat, propertyClass, property,
               type, size, flags);
}
OSErr KMMetaDataGetContainerProperty(KMMetaDataContext metaData, OSType storageFormat, OSType propertyClass,
                                     OSType property, std::uint32_t size, void* value,
                                     std::uint32_t* actualSize) {
  return enter(KMMetaDataGetContainerProperty_priv, metaData, storageFormat, propertyClass, property, size,
               value, actualSize);
}
OSErr KMMetaDataSetContainerProperty(KMMetaDataContext metaData, OSType storageFormat, OSType propertyClass,
                                     OSType property, std::uint32_t size, const void* value) {
  return enter(KMMetaDataSetContainerProperty_priv, metaData, storageFormat, propertyClass, property, size,
               value);
}
