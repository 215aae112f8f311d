/*
 * Collects the metadata of a container into one dictionary and leaves it in the message as the
 * result. The request gives the storage format, the locale and the flags, and from these and the
 * property comes the kind of listing. A single walk over the items then fills the dictionary. In
 * the plain listings a key has one value, chosen by GetMetaDataItemForKey; in the extended one it
 * has an array with a description of each item.
 */
#include "objectmodel/metadata/dictionaries.h"

#include "dataobjects/parameters.h"
#include "dataobjects/text_output.h"
#include "host/drop_error.h"
#include "objectmodel/core_values.h"
#include "objectmodel/metadata/items.h"

namespace {

Owned<MRStringRef> stringOf(const std::string& text) { return coreString(text, encodingUTF8); }
Owned<MRStringRef> stringOf(OSType code) { return coreString(fourCharacters(code)); }

// A key made of a code becomes its four characters. Another key is taken as text up to its first
// zero byte, and c_str sees to that cut.
Owned<MRStringRef> keyOf(KMMetaDataContext metaData, KMMetaDataItem item) {
  if (hasCodes(readItemCode(metaData, item, 'keyf'))) return stringOf(readItemCode(metaData, item, 'key '));
  return stringOf(readItemProperty(metaData, item, 'key ').c_str());
}

// A null value leaves the key out, so callers can pass on what they failed to get.
void put(MRMutableDictionaryRef dictionary, MRStringRef key, MRTypeRef value) {
  if (value) MRDictionarySetValue(dictionary, key, value);
}

Owned<MRMutableDictionaryRef> describeItem(KMMetaDataContext metaData, KMMetaDataItem item) {
  auto one = newDictionary();
  if (!one) return one;
  put(one, MRLiteral("StorageFormat"), stringOf(readItemCode(metaData, item, 'sfmt')));
  put(one, MRLiteral("KeyFormat"), stringOf(readItemCode(metaData, item, 'keyf')));
  if (const OSType common = readItemCode(metaData, item, 'ckey'))
    put(one, MRLiteral("CommonKey"), stringOf(common));
  put(one, MRLiteral("Key"), keyOf(metaData, item));
  // The data type is read like a code, as 32 bits, and stored as a signed number.
  const auto type = static_cast<std::int32_t>(readItemCode(metaData, item, 'dtyp'));
  put(one, MRLiteral("DataType"), Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt32, &type)));
  Owned<MRTypeRef> value;
  dropError("it has no value then", KMMetaDataCopyItemValueAsMRType_priv(metaData, &item, value.out()));
  put(one, MRLiteral("Value"), value);
  const std::string locale = readItemLocale(metaData, item);
  if (!locale.empty()) put(one, MRLiteral("Locale"), stringOf(locale));
  return one;
}

// The common key is used where an item has one, except in byOwnKey. The extended listing groups
// items by it too.
enum class Listing { byCommonKey, byOwnKey, extended };

OSErr dictionaryOf(KMMetaDataContext metaData, OSType storageFormat, const std::optional<std::string>& locale,
                   Listing listing, Owned<MRMutableDictionaryRef>* result) {
  *result = newDictionary();
  if (!*result) return memFullErr;
  KMMetaDataItem item = 0;
  OSErr error = noErr;
  // The walk starts from item 0, and each call replaces `item` with the one after it.
  while ((error = KMMetaDataGetNextItem_priv(metaData, storageFormat, item, 0, nullptr, 0, &item)) == noErr) {
    const OSType common = listing == Listing::byOwnKey ? 0 : readItemCode(metaData, item, 'ckey');
    const Owned<MRStringRef> key = common ? stringOf(common) : keyOf(metaData, item);
    // An item whose key cannot be made into a string is passed over and does not end the walk.
    if (!key) continue;
    const void* there = MRDictionaryGetValue(*result, key);
    if (listing == Listing::extended) {
      // The dictionary owns the array and only lends it, so a reference of our own is taken while
      // it grows. The first item under a key finds none and starts a new one; three items with one
      // key end as one array of three.
      auto items =
          Owned<MRMutableArrayRef>::retained(static_cast<MRMutableArrayRef>(const_cast<void*>(there)));
      if (!items) items.reset(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
      const auto one = describeItem(metaData, item);
      if (!items || !one) return memFullErr;
      MRArrayAppendValue(items, one);
      put(*result, key, items);
      continue;
    }
    // The first item met under a key has settled its value, so later ones are skipped.
    if (there) continue;
    // Of several items with this key the one that suits the user.
    MetaDataRequest same{storageFormat, common ? OSType{'comn'} : readItemCode(metaData, item, 'keyf'),
                         common ? bytesOf(common) : readItemProperty(metaData, item, 'key '), 1, locale};
    KMMetaDataItem chosen = 0;
    Owned<MRTypeRef> value;
    // The item chosen may be another than the one the walk stands on. If it cannot be read the key
    // stays out, and the next item with that key tries again.
    if (GetMetaDataItemForKey(metaData, same, &chosen) == noErr &&
        KMMetaDataCopyItemValueAsMRType_priv(metaData, &chosen, value.out()) == noErr) {
      put(*result, key, value);
    }
  }
  // Running out of items is the normal end, also when there were none: the dictionary is then
  // empty.
  return error == noSuchMetaDataItem ? noErr : error;
}

}  // namespace

OSErr answerWithMetaDataDictionary(OSType property, ComponentMessage message, KMMetaDataContext metaData) {
  constexpr std::uint32_t byOwnKeys = 0x1;
  OSType storageFormat = 0;
  std::uint32_t flags = 0;
  std::optional<std::string> locale;
  OSErr error = readStorageFormat(message, &storageFormat);
  if (error == noErr) error = readMetaDataLocale(message, &locale);
  if (error == noErr) error = getOptionalParameter(message, 'flag', 'ui32', &flags);
  if (error != noErr) return error;
  // 'metx' comes before the flag, so a flag of 1 has no effect with it. Otherwise 1 lists by own
  // keys and 0 by common ones.
  const Listing listing = property == 'metx'  ? Listing::extended
                          : flags & byOwnKeys ? Listing::byOwnKey
                                              : Listing::byCommonKey;
  Owned<MRMutableDictionaryRef> dictionary;
  error = dictionaryOf(metaData, storageFormat, locale, listing, &dictionary);
  return error != noErr ? error : setResult(message, 'mrdr', dictionary);
}
