// Metadata: what is said about a movie, a track or a media, such as its name, its author or a picture.
//
// It is kept in up to three places, the storage formats, and a metadata object shows all of them as items
// with a key and a value:
//
//   'mdta'  a table of keys with items of their own, in the atom 'meta'; every object has it
//   'tnrs'  what the Tunara music program writes; only movies have it
//   'udta'  the user data (kinemo/user_data.h); movies, tracks and media have it
//
// A storage format of 0 stands for all of them, where a call allows that. What is changed is stored with the
// movie.
//
// Keys have a format too:
//
//   'comn'  a code that stands for the storage format's own key: 'name' (the title), 'auth'or, 'arts' artist,
//           'albm' album, 'cprt' copyright and 'cmmt' comment everywhere, 'artw'ork not in user data;
//           'desc'ription, 'info'rmation, 'keyw'ords, 'dtor' director, 'prod'ucer and 'soft'ware not in
//           'tnrs'; 'cdat' creation date and 'year' in 'mdta' only; 'chap'ter, 'comp'oser, 'genr'e,
//           'perf'ormers, 'wrtr' writer, 'orif' and 'oris' where it comes from in user data only
//   'mdta'  text such as "velmar.kinemo.author"
//   'udta'  a type of user data
//   'tnsk', 'tnlk'  the short keys (codes) and the long keys (text) of Tunara
//
// A key that is a code is given by the address of an OSType. In the storage format 'mdta' any other key
// format is allowed too.
//
// An object may be used on any thread, one call at a time, also while its movie is saved, changed or disposed
// of.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

// One item of an object: the number of its storage format and, in the low half, its own. 0 is none.
using KMMetaDataItem = std::uint64_t;

inline constexpr OSErr badMetaData = -2173;  // no such object, its owner is gone, or its bytes are damaged
inline constexpr OSErr badMetaDataItem = -2174;     // no such item, or not any more
inline constexpr OSErr badStorageFormat = -2175;    // not this one here
inline constexpr OSErr badKeyFormat = -2176;        // not in this storage format
inline constexpr OSErr noSuchMetaDataItem = -2177;  // no item, or no further one
inline constexpr OSErr badMetaDataValue = -2178;
inline constexpr OSErr noSuchMetaDataKey = -2179;  // no item ever had this key

// What the bytes of a value are. Numbers have the high byte first.
enum MetaDataType : std::uint32_t {
  metaDataBytes = 0,
  metaDataUTF8 = 1,
  metaDataUTF16 = 2,      // the high byte first
  metaDataText = 3,       // in the classic encoding of its language
  metaDataJPEG = 13,      // covers ('artw'), which other programs find in 'tnrs'
  metaDataPNG = 14,       // the same
  metaDataSigned = 21,    // 1, 2, 4 or 8 bytes
  metaDataUnsigned = 22,  // 1, 2, 4 or 8 bytes
  metaDataFloat32 = 23,
  metaDataFloat64 = 24,
};

// What the calls that tell about properties report.
enum : std::uint32_t { metaDataPropertyWritable = 2, metaDataPropertyReadable = 8 };

extern "C" {

// --- Objects. The caller releases what these calls answer.

// The object of a movie, track or media, always the same one. When its owner is gone it answers badMetaData.
OSErr KMCopyMovieMetaData(Movie movie, KMMetaDataContext* metaData);
OSErr KMCopyTrackMetaData(Track track, KMMetaDataContext* metaData);
OSErr KMCopyMediaMetaData(Media media, KMMetaDataContext* metaData);

// An object that belongs to nobody: empty, with a copy of the bytes of an atom 'meta', or with a copy of what
// another object has in the storage format 'mdta'.
OSErr KMMetaDataNew(KMMetaDataContext* metaData);
OSErr KMMetaDataCreateFromBuffer(const void* atom, std::uint32_t size, KMMetaDataContext* metaData);
OSErr KMMetaDataNewFromBuffer(const void* atom, std::uint32_t size, std::uint32_t flags,
                              KMMetaDataContext* metaData);
OSErr KMMetaDataNewFromKMMetaData(KMMetaDataContext from, KMMetaDataContext* metaData);
// The same for an owner: a movie ('moov'), track ('trak') or media ('mdia'). The owner does not take the
// object.
OSErr KMMetaDataNewFromBufferWithOwner(const void* atom, std::uint32_t size, Word owner, OSType ownerKind,
                                       std::uint32_t flags, KMMetaDataContext* metaData);

// NULL is ignored.
KMMetaDataContext KMMetaDataRetain(KMMetaDataContext metaData);
void KMMetaDataRelease(KMMetaDataContext metaData);

// The atom 'meta' of the storage format 'mdta'. It is copied when the buffer has room for all of it;
// `actualSize` tells its size in any case.
OSErr KMMetaDataGetBytes(KMMetaDataContext metaData, std::uint32_t size, void* buffer,
                         std::uint32_t* actualSize);

// --- Items

// The first item of a key behind the previous one; 0 begins at the front. A key of NULL with the key format 0
// stands for all keys.
// noSuchMetaDataItem when there is none, noSuchMetaDataKey for a key that no item of 'mdta' ever had.
OSErr KMMetaDataGetNextItem(KMMetaDataContext metaData, OSType storageFormat, KMMetaDataItem previous,
                            OSType keyFormat, const void* key, std::uint32_t keySize, KMMetaDataItem* item);
OSErr KMMetaDataGetItemCountWithKey(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                    const void* key, std::uint32_t keySize, std::uint32_t* count);
// An item by the number that stays with it in the file (property 'itid'), in the storage format 'mdta' only.
OSErr KMMetaDataGetItemWithPersistentID(KMMetaDataContext metaData, OSType storageFormat, std::uint32_t id,
                                        KMMetaDataItem* item);

// Copies a value, and tells its size. In 'mdta' and 'tnrs' a smaller buffer gets the beginning.
OSErr KMMetaDataGetItemValue(KMMetaDataContext metaData, KMMetaDataItem item, void* buffer,
                             std::uint32_t size, std::uint32_t* actualSize);
// The value as a string, a number or data, by its type; the caller releases it.
OSErr KMMetaDataCopyItemValueAsMRType(KMMetaDataContext metaData, const KMMetaDataItem* item,
                                      MRTypeRef* value);
// The same for bytes from elsewhere. The encoding is that of metaDataText. NULL for no bytes.
MRTypeRef KMMetaDataCreateDataAsMRType(const void* bytes, std::uint32_t size, std::uint32_t dataType,
                                       TextEncoding encoding);

// `item` may be NULL. Without an address for the value, one in 'mdta' and 'tnrs' takes the size: what is new
// is zeroes, and the rest stays.
OSErr KMMetaDataAddItem(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat, const void* key,
                        std::uint32_t keySize, const void* value, std::uint32_t size, std::uint32_t dataType,
                        KMMetaDataItem* item);
OSErr KMMetaDataSetItem(KMMetaDataContext metaData, KMMetaDataItem item, const void* value,
                        std::uint32_t size, std::uint32_t dataType);
// One that is gone from 'mdta' or 'tnrs' already is no error.
OSErr KMMetaDataRemoveItem(KMMetaDataContext metaData, KMMetaDataItem item);
// A key of NULL with the key format 0, or 'tnsk' in 'tnrs', removes all items of the storage format. Those of
// 'tnrs' lie in the movie's user data, and go with it.
OSErr KMMetaDataRemoveItemsWithKey(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                   const void* key, std::uint32_t keySize);

// --- Properties of an item, of class 'mdit'. Addresses of outputs may be NULL.
//
//   'valu'  the bytes of the value          'dtyp'  their type
//   'loc '  its language and country, as a C string such as "en_US"
//   'lang'  the language code, of user data only
//   'key ', 'keyf', 'ckey'  the key, its format, and the common key of the same meaning
//   'sfmt'  the storage format              'itid'  the persistent number; writing any value gives the item
//                                                   one, which reading tells
//   'allp'  a UserDataItemDescription, of user data only

OSErr KMMetaDataGetItemPropertyInfo(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                    OSType property, OSType* type, std::uint32_t* size, std::uint32_t* flags);
// bufferTooSmall when the value does not fit.
OSErr KMMetaDataGetItemProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                OSType property, std::uint32_t size, void* value, std::uint32_t* actualSize);
OSErr KMMetaDataSetItemProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                OSType property, std::uint32_t size, const void* value);

#pragma pack(push, 2)
struct UserDataItemDescription {
  OSType type;
  std::uint32_t dataType;  // metaDataText for texts, else 0
  std::int16_t language;
  std::uint32_t size;  // of the value
};
#pragma pack(pop)

// --- Properties of an object, of class 'meta', all for reading only:
//
//   'ownr'  the movie, track or media       'ownt'  its kind ('self' for none)
//   'fmts'  its storage formats, an OSType each

OSErr KMMetaDataGetPropertyInfo(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                                OSType* type, std::uint32_t* size, std::uint32_t* flags);
OSErr KMMetaDataGetProperty(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                            std::uint32_t size, void* value, std::uint32_t* actualSize);
OSErr KMMetaDataSetProperty(KMMetaDataContext metaData, OSType propertyClass, OSType property,
                            std::uint32_t size, const void* value);

// --- Properties of what a storage format keeps; the class does not count.
//
//   'free'  how many bytes are spare in the atom, with its head; of 'mdta' and 'tnrs'. Writing it makes room
//           for so many, without the head.
//   'hndl'  the atom as a handle that belongs to the object; of 'mdta'
//   'flus'  one byte: whether there are changes that the user data does not have yet; of 'tnrs'

OSErr KMMetaDataGetContainerPropertyInfo(KMMetaDataContext metaData, OSType storageFormat,
                                         OSType propertyClass, OSType property, OSType* type,
                                         std::uint32_t* size, std::uint32_t* flags);
OSErr KMMetaDataGetContainerProperty(KMMetaDataContext metaData, OSType storageFormat, OSType propertyClass,
                                     OSType property, std::uint32_t size, void* value,
                                     std::uint32_t* actualSize);
OSErr KMMetaDataSetContainerProperty(KMMetaDataContext metaData, OSType storageFormat, OSType propertyClass,
                                     OSType property, std::uint32_t size, const void* value);

}  // extern "C"
