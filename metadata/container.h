// The atom 'meta' of a movie, track or media (container_format.h), read and changed where it lies in its
// handle.
//
// Items are named by a number that lasts as long as the container and is not used again. badMetaDataItem for
// an item that is not there, and nothing has changed after an error. Texts and values are answered where they
// lie: they are good until the container changes.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kinemo/metadata.h"
#include "metadata/atom_lists.h"
#include "metadata/container_format.h"
#include "metadata/owner.h"
#include "metadata/pointer_array.h"

using ItemNumber = std::uint32_t;

// Which items are meant: those with an atom of these types, in ascending order, and those with this long key.
// An empty long key is any. All items when neither is set.
struct ItemChoice {
  std::optional<std::vector<OSType>> types;
  std::optional<std::string_view> longKey;
};

// What was found out for one call, and holds for the next ones until the atom changes.
struct ContainerMemory {
  std::unordered_map<std::uint32_t, ItemNumber> numbers;  // of the items, by their places
  bool knowsNumbers = false;
  struct {
    OSType format = 0;
    bool isGiven = false;
    std::string key;
    OSErr error = noErr;
    ItemChoice choice;
  } last;  // key that somebody looked for
  bool knowsLast = false;
  std::uint32_t listLength = 0;  // from the head of the items' list to the end of the last one; 0: not known
};

struct KMMDContainer {
  OwnedHandle atom;
  OwnedArray items;     // where the atoms of the items lie that somebody asked for; 0 for those that are gone
  MetaDataOwner owner;  // hears of changes
  bool lostItems = false;  // there may be keys that no item has any more
  ContainerMemory memory;

  AtomBuffer buffer() const { return {*atom, static_cast<std::uint32_t>(QRMemGetHandleSize(atom))}; }
  template <typename Record>
  Record* at(std::uint32_t offset) const {
    return reinterpret_cast<Record*>(*atom + offset);
  }
  // The first child of a type, in 'meta' or in another atom; 0 when there is none.
  std::uint32_t child(OSType type, std::uint32_t parent = 0) const {
    return KMAtomUtilFindChildAtomByIndex(buffer(), parent, 1, ofType(type));
  }
  std::uint32_t sizeAt(std::uint32_t offset) const { return at<AtomHead>(offset)->size; }
  // Where an item's atom lies; 0 when it is gone.
  std::uint32_t place(ItemNumber item) const;
};
using OwnedContainer = std::unique_ptr<KMMDContainer>;

// --- Containers

// An empty one for a handler type.
[[nodiscard]] OSErr KMMDContainerNew(OSType handlerType, OwnedContainer* container);
// Takes the handle, unless it answers an error. badMetaData when there is no whole atom in it. The word with
// version and flags that the atom has in MP4 files is taken out.
[[nodiscard]] OSErr KMMDContainerNewFromHandle(OwnedHandle& atom, OwnedContainer* container);
[[nodiscard]] OSErr KMMDContainerCopyHandle(const KMMDContainer& container, OwnedHandle* copy);

// Tells the owner that the movie, track or media has changed.
void KMMDBumpHappeningsDudeSeed(const KMMDContainer& container);

// The size of the atom 'free' with its head, 0 without one; and room for so many bytes besides the head.
std::uint32_t KMMDContainerGetFreeAtomSize(const KMMDContainer& container);
[[nodiscard]] OSErr KMMDContainerSetFreeAtomSize(KMMDContainer& container, std::uint32_t size);

// --- Items

std::uint32_t KMMDContainerGetCount(const KMMDContainer& container, const ItemChoice& choice = {});
// The first one behind `previous`, or of all when that is 0. 0 when there is none, which is no error.
[[nodiscard]] OSErr KMMDContainerGetNextItem(KMMDContainer& container, ItemNumber previous,
                                             const ItemChoice& choice, ItemNumber* item);
[[nodiscard]] OSErr KMMetaDataContainerGetItemWithPersistentID(KMMDContainer& container, std::uint32_t id,
                                                               ItemNumber* item);

// Adds an item without a value before the one at an index, from 1 on, or else at the end.
[[nodiscard]] OSErr KMMDAddItem(KMMDContainer& container, std::int32_t index, OSType type, ItemNumber* item);
[[nodiscard]] OSErr KMMDContainerRemoveItem(KMMDContainer& container, ItemNumber item);
void KMMDContainerRemoveItems(KMMDContainer& container, const ItemChoice& choice);

// The short key, 0 for none; the long key and the name, without data when the item has none.
[[nodiscard]] OSErr KMMDItemGetShortKey(const KMMDContainer& container, ItemNumber item, OSType* key);
[[nodiscard]] OSErr KMMDItemSetShortKey(KMMDContainer& container, ItemNumber item, OSType key);
[[nodiscard]] OSErr KMMDItemGetLongKey(const KMMDContainer& container, ItemNumber item,
                                       std::string_view* key);
[[nodiscard]] OSErr KMMDItemSetLongKey(KMMDContainer& container, ItemNumber item, std::string_view key);
[[nodiscard]] OSErr KMMDItemGetName(const KMMDContainer& container, ItemNumber item, std::string_view* name);
[[nodiscard]] OSErr KMMDItemSetName(KMMDContainer& container, ItemNumber item, std::string_view name);

// The number that stays with the item in the file; 0 when it has none. The second call gives it one.
[[nodiscard]] OSErr KMMetaDataGetItemPID(const KMMDContainer& container, ItemNumber item, std::uint32_t* id);
[[nodiscard]] OSErr makeItemPID(KMMDContainer& container, ItemNumber item);

// --- The table 'keys'. A key is bytes in a namespace. badMetaData for a table whose entries do not fit it.

// The items of a key: an empty one stands for all of its namespace, a namespace of 0 for any.
// noSuchMetaDataKey.
[[nodiscard]] OSErr chooseItemsWithKey(const KMMDContainer& container, OSType nameSpace, std::string_view key,
                                       ItemChoice* choice);
[[nodiscard]] OSErr chooseItemsWhoseKey(const KMMDContainer& container, OSType nameSpace,
                                        const std::function<bool(std::string_view key)>& isMeant,
                                        ItemChoice* choice);
[[nodiscard]] OSErr KMMetaDataItemGetKey(const KMMDContainer& container, ItemNumber item, OSType* nameSpace,
                                         std::string_view* key);
// These add the key when it is new. paramErr for an empty key, badKeyFormat for a namespace of 0.
[[nodiscard]] OSErr KMMetaDataItemSetKey(KMMDContainer& container, ItemNumber item, OSType nameSpace,
                                         std::string_view key);
[[nodiscard]] OSErr KMMetaDataContainerInsertItemAtIndex(KMMDContainer& container, std::int32_t index,
                                                         OSType nameSpace, std::string_view key,
                                                         ItemNumber* item);
// Takes out the keys that no item has, when items were removed. Comes before the atom is handed out.
[[nodiscard]] OSErr KMMetaDataKeyTableCleanup(KMMDContainer& container);
// Lets the keys of another container come first, in their order, and with them those that both have.
[[nodiscard]] OSErr beginWithKeysOf(KMMDContainer& container, const KMMDContainer& other);

// --- Values of an item, which count from 1. badMetaDataItem for one that is not there.

// badMetaData for a kind of value that cannot be read.
[[nodiscard]] OSErr KMMDValueGetValue(const KMMDContainer& container, ItemNumber item, std::int32_t index,
                                      std::string_view* value);
// badMetaDataValue for one that is not among the known types.
[[nodiscard]] OSErr KMMDValueGetKnownType(const KMMDContainer& container, ItemNumber item, std::int32_t index,
                                          std::uint32_t* dataType);
// Comes before the value at the index, or else at the end.
[[nodiscard]] OSErr KMMDItemAddInlineValueAtom(KMMDContainer& container, ItemNumber item, std::int32_t index,
                                               std::uint32_t dataType, const void* value, std::uint32_t size);
[[nodiscard]] OSErr KMMDItemRemoveValue(KMMDContainer& container, ItemNumber item, std::int32_t index);
// Without an address the value only takes the new size.
[[nodiscard]] OSErr KMMDValueSetData(KMMDContainer& container, ItemNumber item, std::int32_t index,
                                     const void* value, std::uint32_t size);
[[nodiscard]] OSErr KMMDValueSetKnownDataType(KMMDContainer& container, ItemNumber item, std::int32_t index,
                                              std::uint32_t dataType);

// The languages ('eng ') and countries ('US  ') that a value is for. One that names none has the code 0.
struct ValueLocale {
  std::vector<std::uint32_t> languages, countries;
};
[[nodiscard]] OSErr KMMDValueGetLocale(const KMMDContainer& container, ItemNumber item, std::int32_t index,
                                       ValueLocale* locale);
[[nodiscard]] OSErr KMMDValueSetLocale(KMMDContainer& container, ItemNumber item, std::int32_t index,
                                       const ValueLocale& locale);

// --- Shared by the files that read and change containers

// The item's atom behind the current one, or the first one for 0; 0 when there is none.
std::uint32_t nextItemAtom(const KMMDContainer& container, std::uint32_t current,
                           const ItemChoice& choice = {});

// A part of the atom, and the atoms besides 'meta' that are around it.
struct PartOfContainer {
  std::initializer_list<std::uint32_t> around;
  std::uint32_t place, size;
};
// Puts a head and data in place of a part. Without an address for the data what was there stays, and what is
// new is zeroes.
[[nodiscard]] OSErr replacePart(KMMDContainer& container, const PartOfContainer& part, std::string_view head,
                                const void* data = nullptr, std::uint32_t dataSize = 0);
// Adds a child to 'meta'.
[[nodiscard]] OSErr addChild(KMMDContainer& container, std::string_view atom);
// Where a new child comes: behind the last one that can be read.
std::uint32_t endOfChildren(const KMMDContainer& container, std::uint32_t parent);

template <typename Record>
std::string_view asBytes(const Record& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}
