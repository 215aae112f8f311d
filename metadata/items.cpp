// The calls for items: each finds the store that an item is in, or goes through several of them.
#include <algorithm>

#include "host/drop_error.h"
#include "host/mirel/data.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"
#include "host/text.h"
#include "kinemo/text_encodings.h"
#include "metadata/container_items.h"
#include "metadata/user_data_items.h"

namespace {

constexpr OSType allFormats[] = {'mdta', 'tnrs', 'udta'};  // in the order of their numbers

// The number of the format stands above the lower 32 bits and the store's own number in them: item
// 5 of 'tnrs' is 2 << 32 | 5 = 0x200000005. Formats count from 1, which keeps item 0 free for
// "none". The format must be in the table; callers pass one that useItems has accepted, or 'mdta'
// itself.
KMMetaDataItem itemOf(OSType storageFormat, ItemNumber number) {
  const auto format = std::ranges::find(allFormats, storageFormat) - allFormats + 1;
  return static_cast<KMMetaDataItem>(format) << 32 | number;
}
// 0 for a number that no storage format has.
OSType storageFormatOf(KMMetaDataItem item) {
  // The cast keeps bits 32 to 39. Item 0 gives the number 0 and 0x400000001 gives 4; both lie
  // outside the table and yield 0.
  const auto number = static_cast<std::uint8_t>(item >> 32);
  return number >= 1 && number <= std::size(allFormats) ? allFormats[number - 1] : 0;
}
ItemNumber numberOf(KMMetaDataItem item) { return static_cast<ItemNumber>(item); }

// Tells a 'tnrs' container with a table of keys from one with short keys. The size is tested
// before the handler atom is read, so an atom that is absent or cut short counts as no table.
bool namesItemsByTable(const KMMDContainer& container) {
  const std::uint32_t handler = container.child('hdlr');
  return handler && container.sizeAt(handler) >= sizeof(HandlerAtom) &&
         container.at<HandlerAtom>(handler)->type == 'mdta';
}

// Calls `use` with the items of a storage format.
template <typename Use>
OSErr useItems(MetaDataRecord& record, OSType storageFormat, Use use) {
  // User data goes first because it has no KMMDContainer. The store objects here and below are
  // locals that end with this call, so `use` must not keep a reference to them.
  if (storageFormat == 'udta') {
    UserData userData = nullptr;
    const OSErr error = KMMetaDataPrivUserDataGetContainer(record, &userData);
    if (error != noErr) return error;
    UserDataItems items(userData, record.userDataItems);
    return use(items);
  }
  // Without this test the lines below would open the 'mdta' container for an unknown format. The
  // format 0, with which some calls go through several stores, is refused here too.
  if (storageFormat != 'mdta' && storageFormat != 'tnrs') return badStorageFormat;
  KMMDContainer* container = nullptr;
  const bool isTunara = storageFormat == 'tnrs';
  const OSErr error = isTunara ? KMMetaDataPrivTunaraGetContainer(record, &container)
                               : KMMetaDataPrivKMMDGetContainer(record, &container);
  if (error != noErr) return error;
  // Other programs keep a table of keys where the short ones are expected.
  if (isTunara && !namesItemsByTable(*container)) {
    TunaraItems items(*container);
    return use(items);
  }
  // One class serves both formats from here on, so it has to be told which of them it works for.
  KeyTableItems items(*container, storageFormat);
  return use(items);
}

// The same for calls that change something, which the user data of a movie must hear of.
template <typename Use>
OSErr changeItems(MetaDataRecord& record, OSType storageFormat, Use use) {
  const OSErr error = useItems(record, storageFormat, use);
  // A call that fails leaves the flag as it was, so a change made earlier is still remembered.
  if (error == noErr && storageFormat == 'tnrs') record.tunaraHasChanged = true;
  return error;
}

// The object of an item, and whether there can be such an item.
struct ItemHold : MetaDataHold {
  // Set from the item even where the hold has failed, so `error` must be looked at before the
  // object or the format is used.
  OSType storageFormat;

  ItemHold(KMMetaDataContext metaData, KMMetaDataItem item)
      : MetaDataHold(metaData), storageFormat(storageFormatOf(item)) {
    if (error != noErr) return;
    // The number is tested before the format: item 0 has neither and is badMetaDataItem, while
    // 0x400000001 has a number but no known format and is badStorageFormat.
    error = numberOf(item) == 0 ? badMetaDataItem : storageFormat == 0 ? badStorageFormat : OSErr{noErr};
  }
};

// Reads a property of an item and calls `use` with it.
template <typename Use>
OSErr useProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass, OSType property,
                  Use use) {
  // The object stays held until `use` has returned, and the result of `use` is that of the call.
  // `use` does not run if the property can't be read.
  const ItemHold object(metaData, item);
  if (object.error != noErr) return object.error;
  if (propertyClass != 'mdit') return noSuchProperty;
  return useItems(*object, object.storageFormat, [&](ItemStore& items) {
    ItemProperty value;
    const OSErr error = items.readProperty(numberOf(item), property, &value);
    return error == noErr ? use(value) : error;
  });
}

// The encoding of an item's text in a classic encoding, from its language.
TextEncoding encodingOf(ItemStore& items, ItemNumber item) {
  ItemProperty value;
  TextEncoding encoding = encodingRoman;
  std::uint16_t language = 32767;
  // A language code goes before a locale: once 'lang' can be read, 'loc ' is not asked, even if
  // its bytes give no number. With neither of them the language remains 32767, which stands for
  // none.
  if (items.readProperty(item, 'lang', &value) == noErr) {
    dropError("the usual language stays", readValue(value.bytes.data(), sizeof language, &language));
  } else if (items.readProperty(item, 'loc ', &value) == noErr && !value.bytes.empty()) {
    KMGetLanguageCodeInfoFromLocale(value.bytes.data(), static_cast<std::int32_t>(value.bytes.size()),
                                    nullptr, nullptr, nullptr, &language);
  }
  KMGetTextEncodingFromLangCode(language, &encoding, nullptr, nullptr);
  return encoding;
}

}  // namespace

// Walks through the items that match a key, in one store or, with storageFormat 0, in the object's
// stores one after another. The caller begins with 0 as `previous` and then hands in the item it
// got last, whose upper part tells in which store to go on. No position is kept between calls.
OSErr KMMetaDataGetNextItem_priv(KMMetaDataContext metaData, OSType storageFormat, KMMetaDataItem previous,
                                 OSType keyFormat, const void* key, std::uint32_t keySize,
                                 KMMetaDataItem* item) {
  if (!item) return noErr;
  *item = 0;
  const MetaDataHold object(metaData);
  if (object.error != noErr) return object.error;
  OSType currentFormat = storageFormatOf(previous);
  ItemNumber current = numberOf(previous);
  // A previous item must have a known format, and the same one as storageFormat if that is given.
  // Item 0 passes both tests and means a start from the beginning.
  if (previous && !currentFormat) return badStorageFormat;
  if (previous && storageFormat && storageFormat != currentFormat) return badMetaDataItem;
  const MetaDataKey wanted(keyFormat, key, keySize);
  const auto formats = storageFormat ? std::span<const OSType>(&storageFormat, 1) : storageFormatsOf(*object);
  // This stays the result when no store is searched, as when the object doesn't list the format of
  // the previous item.
  OSErr error = noSuchMetaDataItem;
  for (const OSType format : formats) {
    // With the formats A, B, C and a previous item in B, A is skipped and B is searched from
    // `current`. If B has no further match, both variables are cleared below, and C is searched
    // from its start.
    if (currentFormat && format != currentFormat) continue;
    ItemNumber number = 0;
    error = useItems(*object, format, [&](ItemStore& items) { return items.next(current, wanted, &number); });
    if (error == noErr) *item = itemOf(format, number);
    // A previous item that its own store refuses ends the walk. Otherwise the next store would be
    // searched as if that item had been the last of its store. Other errors lead on to the next
    // store, and the last one met is returned.
    if (error == noErr || (current && error == badMetaDataItem)) break;
    currentFormat = 0;
    current = 0;
  }
  return error;
}

OSErr KMMetaDataGetItemCountWithKey_priv(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                         const void* key, std::uint32_t keySize, std::uint32_t* count) {
  if (!count) return noErr;
  *count = 0;
  const MetaDataHold object(metaData);
  if (object.error != noErr) return object.error;
  const MetaDataKey wanted(keyFormat, key, keySize);
  const auto formats = storageFormat ? std::span<const OSType>(&storageFormat, 1) : storageFormatsOf(*object);
  // A key that means nothing to one storage format may still be one of another.
  OSErr error = noErr;
  // One store that can count is enough for success: if the first finds 2 items and the second
  // refuses the key, the result is 2 and noErr. Only when none could count does the last error
  // come back.
  bool isCounted = false;
  for (const OSType format : formats) {
    std::uint32_t found = 0;
    error = useItems(*object, format, [&](ItemStore& items) { return items.count(wanted, &found); });
    isCounted |= error == noErr;
    *count += found;
  }
  return isCounted ? OSErr{noErr} : error;
}

OSErr KMMetaDataGetItemWithPersistentID_priv(KMMetaDataContext metaData, OSType storageFormat,
                                             std::uint32_t id, KMMetaDataItem* item) {
  if (!item) return noErr;
  *item = 0;
  const MetaDataHold object(metaData);
  if (object.error != noErr) return object.error;
  // No other storage format is looked up by persistent ID, and 0 does not stand for 'mdta' here.
  if (storageFormat != 'mdta') return badStorageFormat;
  KMMDContainer* container = nullptr;
  ItemNumber number = 0;
  OSErr error = KMMetaDataPrivKMMDGetContainer(*object, &container);
  if (error == noErr) error = KMMetaDataContainerGetItemWithPersistentID(*container, id, &number);
  if (error != noErr) return error;
  // The container reports an ID that it doesn't have by leaving the number 0 without an error, so
  // that case is turned into one here.
  if (number) *item = itemOf('mdta', number);
  return number ? OSErr{noErr} : noSuchMetaDataItem;
}

OSErr KMMetaDataGetItemValue_priv(KMMetaDataContext metaData, KMMetaDataItem item, void* buffer,
                                  std::uint32_t size, std::uint32_t* actualSize) {
  // The outputs are cleared before anything can fail. A zero in the first byte makes the buffer an
  // empty C string for callers who read it as text after an error.
  std::uint32_t found = 0;
  if (actualSize) *actualSize = 0;
  if (buffer && size) *static_cast<char*>(buffer) = 0;
  const ItemHold object(metaData, item);
  if (object.error != noErr) return object.error;
  const OSErr error = useItems(*object, object.storageFormat, [&](ItemStore& items) {
    return items.copyValue(numberOf(item), buffer, size, &found);
  });
  // Stored after an error as well, so that a size found before the failure still reaches the
  // caller.
  if (actualSize) *actualSize = found;
  return error;
}

OSErr addMetaDataItem(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat, const void* key,
                      std::uint32_t keySize, const MetaDataItemValue& value, KMMetaDataItem* item) {
  if (item) *item = 0;
  const MetaDataHold object(metaData);
  if (object.error != noErr) return object.error;
  ItemNumber number = 0;
  // A new item needs one definite store, so the format 0 ends in badStorageFormat instead of
  // meaning any of them.
  const OSErr error = changeItems(*object, storageFormat, [&](ItemStore& items) {
    return items.add({keyFormat, key, keySize}, value, &number);
  });
  if (error == noErr && item) *item = itemOf(storageFormat, number);
  return error;
}

OSErr KMMetaDataAddItem_priv(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                             const void* key, std::uint32_t keySize, const void* value, std::uint32_t size,
                             std::uint32_t dataType, KMMetaDataItem* item) {
  // The locale is left out and so stays empty: an item added this way says nothing about its
  // language.
  return addMetaDataItem(metaData, storageFormat, keyFormat, key, keySize, {value, size, dataType}, item);
}

OSErr setMetaDataItem(KMMetaDataContext metaData, KMMetaDataItem item, const MetaDataItemValue& value) {
  const ItemHold object(metaData, item);
  if (object.error != noErr) return object.error;
  // Goes through changeItems, not useItems, or a change in 'tnrs' would not be marked for the user
  // data.
  return changeItems(*object, object.storageFormat,
                     [&](ItemStore& items) { return items.set(numberOf(item), value); });
}
OSErr KMMetaDataSetItem_priv(KMMetaDataContext metaData, KMMetaDataItem item, const void* value,
                             std::uint32_t size, std::uint32_t dataType) {
  return setMetaDataItem(metaData, item, {value, size, dataType});
}

OSErr KMMetaDataRemoveItem_priv(KMMetaDataContext metaData, KMMetaDataItem item) {
  const ItemHold object(metaData, item);
  if (object.error != noErr) return object.error;
  return changeItems(*object, object.storageFormat,
                     [&](ItemStore& items) { return items.remove(numberOf(item)); });
}

OSErr KMMetaDataRemoveItemsWithKey_priv(KMMetaDataContext metaData, OSType storageFormat, OSType keyFormat,
                                        const void* key, std::uint32_t keySize) {
  const MetaDataHold object(metaData);
  if (object.error != noErr) return object.error;
  // Works on a single store, unlike the count with the same key: the format 0 is refused here.
  return changeItems(*object, storageFormat, [&](ItemStore& items) {
    return items.removeAll({keyFormat, key, keySize});
  });
}

// --- Properties

OSErr KMMetaDataGetItemPropertyInfo_priv(KMMetaDataContext metaData, KMMetaDataItem item,
                                         OSType propertyClass, OSType property, OSType* type,
                                         std::uint32_t* size, std::uint32_t* flags) {
  // Used twice: first with an empty property to clear the outputs, then with the one that was
  // found. After an error the caller therefore sees the size 0 and no flags.
  const auto report = [&](const ItemProperty& value) {
    if (type) *type = value.type;
    if (size) *size = static_cast<std::uint32_t>(value.bytes.size());
    if (flags) *flags = value.flags;
    return OSErr{noErr};
  };
  ItemProperty none;
  none.flags = 0;
  report(none);
  return useProperty(metaData, item, propertyClass, property, report);
}

OSErr KMMetaDataGetItemProperty_priv(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                     OSType property, std::uint32_t size, void* value,
                                     std::uint32_t* actualSize) {
  if (actualSize) *actualSize = 0;
  return useProperty(metaData, item, propertyClass, property, [&](const ItemProperty& found) {
    // The size is reported before the buffer is looked at. A caller may pass NULL to learn it and
    // call again, and one whose 8 bytes are too few for 12 gets bufferTooSmall together with the
    // 12.
    if (actualSize) *actualSize = static_cast<std::uint32_t>(found.bytes.size());
    if (!value) return OSErr{noErr};
    if (found.bytes.size() > size) return bufferTooSmall;
    // A property can be found and still carry an error of its own. Its size is known then, but
    // nothing is copied.
    if (found.error == noErr) found.bytes.copy(static_cast<char*>(value), size);
    return found.error;
  });
}

OSErr KMMetaDataSetItemProperty_priv(KMMetaDataContext metaData, KMMetaDataItem item, OSType propertyClass,
                                     OSType property, std::uint32_t size, const void* value) {
  // Held over both the test and the change, so that they concern the same state. useProperty holds
  // the object a second time meanwhile, so holds must be able to nest.
  const ItemHold object(metaData, item);
  const OSErr error = useProperty(metaData, item, propertyClass, property, [](const ItemProperty& found) {
    // The flags come from reading the property, so one that can't be read can't be written either.
    // This step also checks the property class, which the change below doesn't repeat.
    return found.flags & metaDataPropertyWritable ? OSErr{noErr} : propertyIsReadOnly;
  });
  if (error != noErr) return error;
  return changeItems(*object, object.storageFormat, [&](ItemStore& items) {
    return items.writeProperty(numberOf(item), property, value, size);
  });
}

// --- Values as objects

MRTypeRef KMMetaDataCreateDataAsMRType_priv(const void* bytes, std::uint32_t size, std::uint32_t dataType,
                                            TextEncoding encoding) {
  constexpr TextEncoding unknownEncoding = 0xFFFF;
  // NULL for an empty value too; KMMetaDataCopyItemValueAsMRType_priv turns it into
  // badMetaDataValue.
  if (!bytes || size == 0) return nullptr;
  const auto length = static_cast<MRIndex>(size);
  const auto string = [&](TextEncoding stringEncoding) {
    return MRStringCreateWithBytes(nullptr, bytes, length, stringEncoding, true);
  };
  // The bytes of a number, whose high byte comes first.
  const auto wider = [&](MRNumberKind kind, auto stored, auto value) {
    // `stored` and `value` come in just for their types; what they hold is overwritten. The bytes
    // are copied because they need not be aligned for a number.
    std::memcpy(&stored, bytes, sizeof stored);
    value = static_cast<decltype(value)>(stored.value());
    return MRNumberCreate(nullptr, kind, &value);
  };
  // Keeps the kind that is stored. `kind` must fit the type of `stored`, as MRNumberCreate reads
  // the value through a plain pointer.
  const auto number = [&](MRNumberKind kind, auto stored) { return wider(kind, stored, stored.value()); };
  switch (dataType) {
    case metaDataUTF8:
      return string(encodingUTF8);
    case metaDataUTF16:
      return string(encodingUTF16);
    case metaDataText: {
      // ASCII is the same in each of them, also in one that this machine does not know.
      const MRStringRef text = string(encoding == unknownEncoding ? TextEncoding{encodingRoman} : encoding);
      return text ? text : string(encodingASCII);
    }
    case metaDataUnsigned:
      // Mirel has no unsigned numbers: the next wider kind has room for all of them.
      if (size == 1) return wider(kMRNumberSInt16, Big<std::uint8_t>(), std::int16_t{});
      if (size == 2) return wider(kMRNumberSInt32, Big<std::uint16_t>(), std::int32_t{});
      if (size == 4) return wider(kMRNumberSInt64, Big<std::uint32_t>(), std::int64_t{});
      // The high byte comes first, so its sign is the top bit of the whole number. From 2^63 on no
      // signed kind has room, and a double takes the number, rounded if it has more than 53
      // significant bits.
      if (size == 8 && *static_cast<const std::int8_t*>(bytes) < 0)
        return wider(kMRNumberFloat64, Big<std::uint64_t>(), double{});
      // Eight bytes with a clear top bit mean the same signed or unsigned. A size such as 3 fits
      // no case below either and ends as data.
      [[fallthrough]];
    case metaDataSigned:
      if (size == 1) return number(kMRNumberSInt8, Big<std::int8_t>());
      if (size == 2) return number(kMRNumberSInt16, Big<std::int16_t>());
      if (size == 4) return number(kMRNumberSInt32, Big<std::int32_t>());
      if (size == 8) return number(kMRNumberSInt64, Big<std::int64_t>());
      break;
    case metaDataFloat32:
      if (size == 4) return number(kMRNumberFloat32, Big<float>());
      break;
    case metaDataFloat64:
      if (size == 8) return number(kMRNumberFloat64, Big<double>());
      break;
  }
  // Values of other types, and numbers of an unusual size such as a metaDataFloat32 of 8 bytes,
  // are handed out as plain bytes rather than refused.
  return MRDataCreate(nullptr, bytes, length);
}

OSErr KMMetaDataCopyItemValueAsMRType_priv(KMMetaDataContext metaData, const KMMetaDataItem* item,
                                           MRTypeRef* value) {
  if (!value) return noErr;
  *value = nullptr;
  if (!item) return paramErr;
  const ItemHold object(metaData, *item);
  if (object.error != noErr) return object.error;
  return useItems(*object, object.storageFormat, [&](ItemStore& items) {
    ItemProperty bytes, type;
    // Each step runs only if those before it went well. The type's own error counts too, since
    // without a type the bytes can't be interpreted.
    OSErr error = items.readProperty(numberOf(*item), 'valu', &bytes);
    if (error == noErr) error = items.readProperty(numberOf(*item), 'dtyp', &type);
    if (error == noErr) error = type.error;
    if (error != noErr) return error;
    std::uint32_t dataType = 0;
    dropError("0 stands for bytes", readValue(type.bytes.data(), sizeof dataType, &dataType));
    // Only the case metaDataText looks at the encoding, so the item's language is read for that
    // type alone.
    const TextEncoding encoding =
        dataType == metaDataText ? encodingOf(items, numberOf(*item)) : TextEncoding{encodingRoman};
    *value = KMMetaDataCreateDataAsMRType_priv(
        bytes.bytes.data(), static_cast<std::uint32_t>(bytes.bytes.size()), dataType, encoding);
    return *value ? OSErr{noErr} : badMetaDataValue;
  });
}
