/*
 * Does the work on items that does not depend on how they are named in ContainerItems, and leaves
 * the keys to two kinds: KeyTableItems goes by the table 'keys', TunaraItems by the codes and long
 * keys in the items themselves. A lookup turns a key into an ItemChoice through choose, and the
 * functions of the container walk the items with it. Reading goes through chooseToRead, which
 * remembers the last choice in the container until its atom changes. Values, types and locales are
 * those of the first value of an item.
 */
#include "metadata/container_items.h"

#include "host/drop_error.h"
#include "metadata/common_keys.h"
#include "metadata/language_codes.h"

namespace {

constexpr std::uint32_t writable = metaDataPropertyReadable | metaDataPropertyWritable;

// A key of the namespaces whose keys are codes; 0 for any other.
OSType codeIn(OSType nameSpace, std::string_view key) {
  // Only keys of exactly four bytes in these two namespaces are codes; the others are handled as
  // text.
  if ((nameSpace != 'udta' && nameSpace != 'tnsk') || key.size() != sizeof(OSType)) return 0;
  return *reinterpret_cast<const Big<OSType>*>(key.data());
}

OSErr readLocale(std::string_view name, ValueLocale* locale) {
  std::uint32_t language = 0, country = 0;
  const OSErr error = KMMetaDataPrivGetLanguageCodeInfo(name.data(), static_cast<std::int32_t>(name.size()),
                                                        &language, &country, nullptr, nullptr);
  *locale = {{language}, {country}};
  return error;
}

}  // namespace

// --- What both have in common

// Who goes through all items of a key asks for it again with each.
OSErr ContainerItems::chooseToRead(const MetaDataKey& key, const ItemChoice** choice) {
  ContainerMemory& memory = container_.memory;
  auto& last = memory.last;
  *choice = &last.choice;
  const std::string_view text = key.isGiven() ? key.text() : std::string_view();
  // A key that is not given differs from an empty one, so both the flag and the text are compared.
  // The error is remembered as well, and a missing key is not searched for twice.
  if (memory.knowsLast && last.format == key.format && last.isGiven == key.isGiven() && last.key == text)
    return last.error;
  memory.knowsLast = false;
  last = {key.format, key.isGiven(), std::string(text), noErr, {}};
  last.error = choose(key, &last.choice);
  // The choice has a view of the caller's text, which may be gone by the next call. It is turned
  // to the copy in `last`, which lives as long as the choice.
  if (last.choice.longKey) last.choice.longKey = last.key;
  // Where there are no items at all, no key is missing.
  if (last.error == noSuchMetaDataKey && !container_.child('ilst')) last.error = noSuchMetaDataItem;
  memory.knowsLast = true;
  return last.error;
}

OSErr ContainerItems::next(ItemNumber previous, const MetaDataKey& key, ItemNumber* item) {
  const ItemChoice* choice = nullptr;
  OSErr error = chooseToRead(key, &choice);
  if (error == noErr) error = KMMDContainerGetNextItem(container_, previous, *choice, item);
  // The container answers 0 without an error at the end of the items; here that end becomes an
  // error of its own.
  return error == noErr && *item == 0 ? noSuchMetaDataItem : error;
}

OSErr ContainerItems::count(const MetaDataKey& key, std::uint32_t* count) {
  const ItemChoice* choice = nullptr;
  const OSErr error = chooseToRead(key, &choice);
  if (error == noErr) *count = KMMDContainerGetCount(container_, *choice);
  // No items is a count and not an error, but *count is not written then, so the caller has to set
  // it beforehand. A missing key is still answered as an error.
  return error == noSuchMetaDataItem ? OSErr{noErr} : error;
}

OSErr ContainerItems::add(const MetaDataKey& key, const MetaDataItemValue& value, ItemNumber* item) {
  if (!key.isGiven()) return paramErr;
  ValueLocale locale;
  // The locale is read before anything is inserted, so a name that cannot be read leaves the
  // container as it was.
  OSErr error = readLocale(value.locale, &locale);
  if (error == noErr) error = insert(key, item);
  if (error != noErr) return error;
  error = KMMDItemAddInlineValueAtom(container_, *item, 1, value.dataType, value.bytes, value.size);
  if (error == noErr && !value.locale.empty()) error = KMMDValueSetLocale(container_, *item, 1, locale);
  // An item whose value or locale could not be written is taken out again, so no half-made one
  // stays.
  if (error != noErr) dropError("it was just added", KMMDContainerRemoveItem(container_, *item));
  return error;
}

OSErr ContainerItems::set(ItemNumber item, const MetaDataItemValue& value) {
  ValueLocale locale;
  OSErr error = readLocale(value.locale, &locale);
  if (error == noErr) error = KMMDValueSetData(container_, item, 1, value.bytes, value.size);
  if (error == noErr) error = KMMDValueSetKnownDataType(container_, item, 1, value.dataType);
  return error == noErr && !value.locale.empty() ? KMMDValueSetLocale(container_, item, 1, locale) : error;
}

OSErr ContainerItems::remove(ItemNumber item) {
  // A number above the count of the array is an error, while one whose item was removed earlier is
  // answered with noErr.
  if (item > KMArrayGetCount(container_.items.get())) return badMetaDataItem;
  dropError("it may be gone already", KMMDContainerRemoveItem(container_, item));
  return noErr;
}

OSErr ContainerItems::removeAll(const MetaDataKey& key) {
  ItemChoice choice;
  // The choice is a local one, because the first removal voids what the container remembers. It
  // holds for the whole run: removing items does not renumber the keys.
  const OSErr error = choose(key, &choice);
  if (error == noErr) KMMDContainerRemoveItems(container_, choice);
  return error == noSuchMetaDataItem ? OSErr{noErr} : error;
}

OSErr ContainerItems::copyValue(ItemNumber item, void* buffer, std::uint32_t size,
                                std::uint32_t* actualSize) {
  std::string_view value;
  const OSErr error = KMMDValueGetValue(container_, item, 1, &value);
  if (error != noErr) return error;
  // At most `size` bytes are copied, but the full size is answered: 10 bytes into a buffer of 4
  // copy 4 and answer 10. Without a buffer only the size is found out.
  if (buffer) value.copy(static_cast<char*>(buffer), size);
  *actualSize = static_cast<std::uint32_t>(value.size());
  return noErr;
}

OSErr ContainerItems::readProperty(ItemNumber item, OSType property, ItemProperty* value) {
  // This comes first because 'sfmt' does not look at the item and would otherwise be answered for
  // one that is gone.
  if (!container_.place(item)) return badMetaDataItem;
  OSErr error = noErr;
  if (property == 'valu') {
    value->type = 'bbuf';
    value->flags = writable;
    // The bytes are a view into the handle and end with the next change to the container.
    return KMMDValueGetValue(container_, item, 1, &value->bytes);
  }
  if (property == 'dtyp') {
    std::uint32_t dataType = 0;
    // An error in the value goes into value->error while the call itself succeeds, so the type and
    // the flags of the property are still answered.
    value->error = KMMDValueGetKnownType(container_, item, 1, &dataType);
    value->flags = writable;
    value->set('ui32', dataType);
  } else if (property == 'loc ') {
    ValueLocale locale;
    std::string name;
    error = KMMDValueGetLocale(container_, item, 1, &locale);
    const auto first = [](const std::vector<std::uint32_t>& codes) { return codes.empty() ? 0 : codes[0]; };
    // A value in an unknown language can still be given another one.
    if (error == noErr) {
      // Of several languages or countries the first one is named, and 0 stands for an empty list.
      value->error = KMMetaDataPrivGetLocaleCString(first(locale.languages), first(locale.countries), &name);
    }
    value->flags = writable;
    value->setLocale(name);
  } else if (property == 'itid') {
    std::uint32_t id = 0;
    error = KMMetaDataGetItemPID(container_, item, &id);
    value->flags = writable;
    value->set('ui32', id);
  } else if (property == 'sfmt') {
    value->set('code', storageFormat_);
  } else {
    return readKeyProperty(item, property, value);
  }
  return error;
}

OSErr ContainerItems::writeProperty(ItemNumber item, OSType property, const void* value, std::uint32_t size) {
  if (property == 'valu') return KMMDValueSetData(container_, item, 1, value, size);
  // The value that was passed is not used: the container picks the number itself, and an item that
  // has one keeps it.
  if (property == 'itid') return makeItemPID(container_, item);
  if (property == 'dtyp') {
    std::uint32_t dataType = 0;
    const OSErr error = readValue(value, size, &dataType);
    return error == noErr ? KMMDValueSetKnownDataType(container_, item, 1, dataType) : error;
  }
  ValueLocale locale;
  // Whatever property gets this far is taken as a locale, so callers must have turned away those
  // that cannot be written. Without an address the name is empty.
  const OSErr error = readLocale({static_cast<const char*>(value), value ? size : 0}, &locale);
  return error == noErr ? KMMDValueSetLocale(container_, item, 1, locale) : error;
}

// --- 'mdta'. Any key format but the common one is a namespace.

OSErr KeyTableItems::choose(const MetaDataKey& key, ItemChoice* choice) {
  if (key.format != 'comn' || !key.isGiven()) {
    return chooseItemsWithKey(container_, key.format, key.text(), choice);
  }
  OSType common = 0;
  if (const OSErr error = key.readCode(&common)) return error;
  // The common code 0 stands for all keys in 'mdta'.
  if (!common) return chooseItemsWithKey(container_, 'mdta', {}, choice);
  // Several keys can mean the same: "title" and "velmar.kinemo.displayname" are both 'name', and
  // items of either are chosen.
  const OSErr error = chooseItemsWhoseKey(
      container_, 'mdta', [&](std::string_view name) { return commonKeyNamed(name) == common; }, choice);
  // A common key without a full name, such as 'chap', or an unknown code cannot be missing from
  // the table as a key, so the answer is that there is no item.
  const bool hasName = !findCommonKey(&CommonKey::code, common).metaData.empty();
  return error == noSuchMetaDataKey && !hasName ? noSuchMetaDataItem : error;
}

OSErr KeyTableItems::insert(const MetaDataKey& key, ItemNumber* item) {
  if (key.format != 'comn') {
    return KMMetaDataContainerInsertItemAtIndex(container_, 0, key.format, key.text(), item);
  }
  OSType common = 0;
  if (const OSErr error = key.readCode(&common)) return error;
  // An unknown code gives an empty row and so an empty key, which the container refuses with
  // paramErr. 'genr' has only a plain word, so it can be added under 'tnrs' but not otherwise.
  const CommonKey known = findCommonKey(&CommonKey::code, common);
  // The table in the user data is that of another program.
  return KMMetaDataContainerInsertItemAtIndex(
      container_, 0, 'mdta', storageFormat_ == 'tnrs' ? plainWordOf(known) : known.metaData, item);
}

OSErr KeyTableItems::readKeyProperty(ItemNumber item, OSType property, ItemProperty* value) {
  if (property != 'key ' && property != 'keyf' && property != 'ckey') return noSuchProperty;
  OSType nameSpace = 0;
  std::string_view key;
  if (const OSErr error = KMMetaDataItemGetKey(container_, item, &nameSpace, &key)) return error;
  const OSType code = codeIn(nameSpace, key);
  if (property == 'keyf') {
    value->set('code', nameSpace);
  } else if (property == 'ckey') {
    // In 'mdta' the name decides, in 'udta' the code in the user data column. Any other namespace
    // has no common key and gives 0 without an error.
    const OSType common = nameSpace == 'mdta'   ? commonKeyNamed(key)
                          : nameSpace == 'udta' ? findCommonKey(&CommonKey::userData, code).code
                                                : 0;
    value->set('code', common);
    if (!common && nameSpace == 'mdta') value->error = paramErr;
    if (!common && code && nameSpace == 'udta') value->error = noSuchProperty;
  } else if (code) {
    // A key of four bytes in 'udta' or 'tnsk' is answered as a code, any other as its bytes, which
    // lie in the container.
    value->set('code', code);
  } else {
    value->type = 'cbuf';
    value->bytes = key;
  }
  return noErr;
}

// --- 'tnrs'

OSErr TunaraItems::choose(const MetaDataKey& key, ItemChoice* choice) {
  OSType code = 0;
  switch (key.format) {
    // A choice left as it is means all items. That also holds for 'tnlk' and 'tnsk' without a key
    // and for the code 0.
    case 0:
      return noErr;
    case 'tnlk':
      if (key.isGiven()) choice->longKey = key.text();
      return noErr;
    case 'tnsk':
      if (!key.isGiven()) return noErr;
      if (const OSErr error = key.readCode(&code)) return error;
      break;
    case 'comn':
      if (!key.isGiven()) return noSuchMetaDataItem;
      if (const OSErr error = key.readCode(&code)) return error;
      if (!code) return noErr;
      // The code is translated to the one that the items carry: 'name' becomes "\251nam". Keys
      // without one in this column, such as 'dtor', cannot have an item here.
      code = findCommonKey(&CommonKey::code, code).tunara;
      if (!code) return noSuchMetaDataItem;
      break;
    default:
      return badKeyFormat;
  }
  if (code) choice->types = {code};
  return noErr;
}

OSErr TunaraItems::removeAll(const MetaDataKey& key) {
  // choose would take the format 0 as all items, so it is refused before anything can be removed.
  if (key.format == 0) return badKeyFormat;
  // 'tnlk' does not go through choose, which without a key would also take the items that have a
  // short one.
  if (key.format != 'tnlk') return ContainerItems::removeAll(key);
  // Without a key it is all that have a long one.
  KMMDContainerRemoveItems(container_, {{}, key.text()});
  return noErr;
}

OSErr TunaraItems::insert(const MetaDataKey& key, ItemNumber* item) {
  if (key.format == 'tnlk') {
    OSErr error = KMMDAddItem(container_, 0, '----', item);
    if (error != noErr) return error;
    error = KMMDItemSetLongKey(container_, *item, key.text());
    // Without its long key the new item could not be found by it, so it is removed again.
    if (error != noErr) dropError("it was just added", KMMDContainerRemoveItem(container_, *item));
    return error;
  }
  if (key.format != 'tnsk' && key.format != 'comn') return badKeyFormat;
  OSType code = 0;
  const OSErr error = key.readCode(&code);
  if (error != noErr) return key.format == 'comn' ? error : badMetaDataItem;
  // The code 0 makes an item with neither a short nor a long key.
  if (!code) return KMMDAddItem(container_, 0, '----', item);
  if (key.format == 'comn') code = findCommonKey(&CommonKey::code, code).tunara;
  // A common key that has no code in this format, such as 'prod', ends as 0 and is refused before
  // an item is made.
  return code ? KMMDAddItem(container_, 0, code, item) : badMetaDataItem;
}

OSErr TunaraItems::readKeyProperty(ItemNumber item, OSType property, ItemProperty* value) {
  OSType shortKey = 0;
  std::string_view longKey;
  OSErr error = KMMDItemGetShortKey(container_, item, &shortKey);
  if (error == noErr) error = KMMDItemGetLongKey(container_, item, &longKey);
  if (error != noErr) return error;
  if (property == 'keyf') {
    // The short key decides the format, so an item that has both kinds counts as 'tnsk', and its
    // long key is not answered under 'key '.
    value->set('code', shortKey ? OSType{'tnsk'} : OSType{'tnlk'});
  } else if (property == 'key ' && shortKey) {
    value->set('code', shortKey);
  } else if (property == 'key ') {
    value->type = 'cbuf';
    value->bytes = longKey;
  } else if (property == 'ckey' && shortKey) {
    // The search goes over the tunara column, so "\251wrt" gives 'auth'. An unknown code gives 0
    // and puts paramErr into the value, while an item without a short key has no such property.
    const OSType common = findCommonKey(&CommonKey::tunara, shortKey).code;
    value->set('code', common);
    if (!common) value->error = paramErr;
  } else {
    return noSuchProperty;
  }
  return noErr;
}
