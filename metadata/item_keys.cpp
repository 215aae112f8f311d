// The table 'keys' of a container.
#include "metadata/container.h"

#include <map>

namespace {

// Where the entries lie. A container without a table has none.
OSErr readKeys(const KMMDContainer& container, std::vector<std::uint32_t>* entries) {
  const std::uint32_t table = container.child('keys');
  if (!table) return noErr;
  // The entries are handed out as offsets, which hold until the table changes. They stand in table
  // order, so the entry at index i has the key number i + 1.
  const std::uint32_t end = table + container.sizeAt(table);
  if (container.sizeAt(table) < sizeof(NumberAtom)) return badMetaData;
  std::uint32_t place = table + std::uint32_t{sizeof(NumberAtom)};
  for (std::uint32_t left = container.at<NumberAtom>(table)->number; left; --left) {
    // Compares with the room that is left instead of adding to place, so a huge size cannot
    // overflow the sum. Since place never passes end, the subtraction cannot wrap either.
    if (end - place < sizeof(KeyEntry)) return badMetaData;
    const std::uint32_t size = container.at<KeyEntry>(place)->size;
    // An entry smaller than its own head would make the key length in keyAt wrap around, and a
    // size of 0 would keep place standing still.
    if (size < sizeof(KeyEntry) || size > end - place) return badMetaData;
    entries->push_back(place);
    place += size;
  }
  return noErr;
}

// The view points into the container's own bytes, so it is void once these move or change.
std::string_view keyAt(const KMMDContainer& container, std::uint32_t entry) {
  return {container.at<char>(entry) + sizeof(KeyEntry),
          container.at<KeyEntry>(entry)->size - sizeof(KeyEntry)};
}

// With the head included, so that a comparison covers the name space too and the bytes can be
// copied to another table unchanged.
std::string_view entryAt(const KMMDContainer& container, std::uint32_t entry) {
  return {container.at<char>(entry), container.at<KeyEntry>(entry)->size};
}

// Visits the items whose type is a key number from 1 to keyCount and passes over the others. The
// visitor gets the head in place and may overwrite the type.
template <typename Visit>
void forEachItemWithKey(const KMMDContainer& container, std::size_t keyCount, Visit visit) {
  for (std::uint32_t atom = 0; (atom = nextItemAtom(container, atom));) {
    AtomHead* const head = container.at<AtomHead>(atom);
    if (head->type != 0 && head->type <= keyCount) visit(head);
  }
}

// The new number of each key stands at its old one.
OSErr replaceKeys(KMMDContainer& container, std::string_view entries, std::uint32_t count,
                  const std::vector<std::uint32_t>& numbers) {
  // An offset, not a pointer: it can still be used after replacePart has resized what follows the
  // head of the table.
  const std::uint32_t table = container.child('keys');
  const std::uint32_t first = table + std::uint32_t{sizeof(NumberAtom)};
  const OSErr error =
      replacePart(container, {{table}, first, table + container.sizeAt(table) - first}, entries);
  if (error != noErr) return error;
  container.at<NumberAtom>(table)->number = count;
  // Slot 0 of numbers belongs to no key, hence the size less one. The old number is read and the
  // new one written in a single step, so 1 and 2 can trade places without a clash.
  forEachItemWithKey(container, numbers.size() - 1,
                     [&](AtomHead* item) { item->type = numbers[item->type]; });
  return noErr;
}

OSErr addKey(KMMDContainer& container, OSType nameSpace, std::string_view key, std::uint32_t* number) {
  if (!container.child('keys')) {
    const OSErr error = addChild(container, asBytes(NumberAtom{{sizeof(NumberAtom), 'keys'}, 0, 0}));
    if (error != noErr) return error;
  }
  std::vector<std::uint32_t> entries;
  OSErr error = readKeys(container, &entries);
  if (error != noErr) return error;
  const std::uint32_t table = container.child('keys');
  // The new entry goes right behind the last one that was read, or behind the head of a table that
  // has none.
  const std::uint32_t end = entries.empty() ? table + std::uint32_t{sizeof(NumberAtom)}
                                            : entries.back() + container.at<KeyEntry>(entries.back())->size;
  const auto size = static_cast<std::uint32_t>(key.size());
  const KeyEntry entry{std::uint32_t{sizeof(KeyEntry)} + size, nameSpace};
  error = replacePart(container, {{table}, end, 0}, asBytes(entry), key.data(), size);
  if (error != noErr) return error;
  *number = static_cast<std::uint32_t>(entries.size()) + 1;
  // Written after the entry is in, so that a failed insertion does not leave a count without its
  // entry. With three entries the new key gets number 4.
  container.at<NumberAtom>(table)->number = *number;
  return noErr;
}

OSErr findOrAddKey(KMMDContainer& container, OSType nameSpace, std::string_view key, std::uint32_t* number) {
  // An empty key or a zero name space would act as a wildcard in the search below and could yield
  // the number of some other key.
  if (key.empty()) return paramErr;
  if (!nameSpace) return badKeyFormat;
  ItemChoice items;
  const OSErr error = chooseItemsWithKey(container, nameSpace, key, &items);
  if (error == noSuchMetaDataKey) return addKey(container, nameSpace, key, number);
  // Success means at least one match, so front() exists. If the table holds the key twice, the
  // lower number is taken.
  if (error == noErr) *number = items.types->front();
  return error;
}

}  // namespace

OSErr chooseItemsWithKey(const KMMDContainer& container, OSType nameSpace, std::string_view key,
                         ItemChoice* choice) {
  *choice = {};
  // With neither given, types stays unset, which differs from an empty list, and the table is not
  // read at all.
  if (!nameSpace && key.empty()) return noErr;
  return chooseItemsWhoseKey(
      container, nameSpace, [&](std::string_view found) { return key.empty() || found == key; }, choice);
}

OSErr chooseItemsWhoseKey(const KMMDContainer& container, OSType nameSpace,
                          const std::function<bool(std::string_view key)>& isMeant, ItemChoice* choice) {
  *choice = {};
  std::vector<std::uint32_t> entries;
  if (const OSErr error = readKeys(container, &entries)) return error;
  choice->types.emplace();
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const OSType found = container.at<KeyEntry>(entries[i])->nameSpace;
    // An entry without a name space matches nothing but still uses up its number: if the second of
    // three entries has none and the others match, types becomes 1 and 3.
    if (!found || (nameSpace && found != nameSpace)) continue;
    if (isMeant(keyAt(container, entries[i]))) choice->types->push_back(static_cast<OSType>(i + 1));
  }
  return choice->types->empty() ? noSuchMetaDataKey : OSErr{noErr};
}

OSErr KMMetaDataItemGetKey(const KMMDContainer& container, ItemNumber item, OSType* nameSpace,
                           std::string_view* key) {
  const std::uint32_t atom = container.place(item);
  if (!atom) return badMetaDataItem;
  std::vector<std::uint32_t> entries;
  if (const OSErr error = readKeys(container, &entries)) return error;
  const std::uint32_t number = container.at<AtomHead>(atom)->type;
  // The type of an item is a key number counted from 1, so 0 and numbers past the table name no
  // key.
  if (number == 0 || number > entries.size()) return noSuchMetaDataKey;
  const std::uint32_t entry = entries[number - 1];
  *nameSpace = container.at<KeyEntry>(entry)->nameSpace;
  *key = keyAt(container, entry);
  // Both outputs are already filled when a zero name space leads to the error.
  return *nameSpace ? OSErr{noErr} : noSuchMetaDataKey;
}

OSErr KMMetaDataItemSetKey(KMMDContainer& container, ItemNumber item, OSType nameSpace,
                           std::string_view key) {
  // Checked first, so that a wrong item number does not add a key to the table.
  if (!container.place(item)) return badMetaDataItem;
  std::uint32_t number = 0;
  const OSErr error = findOrAddKey(container, nameSpace, key, &number);
  if (error != noErr) return error;
  // The place is looked up again, because a key added to the table may have moved the item.
  container.at<AtomHead>(container.place(item))->type = number;
  KMMDBumpHappeningsDudeSeed(container);
  return noErr;
}

OSErr KMMetaDataContainerInsertItemAtIndex(KMMDContainer& container, std::int32_t index, OSType nameSpace,
                                           std::string_view key, ItemNumber* item) {
  std::uint32_t number = 0;
  const OSErr error = findOrAddKey(container, nameSpace, key, &number);
  return error == noErr ? KMMDAddItem(container, index, number, item) : error;
}

OSErr KMMetaDataKeyTableCleanup(KMMDContainer& container) {
  std::vector<std::uint32_t> entries;
  // A damaged table stays as it is: it must keep nobody from saving a film.
  if (!container.lostItems || readKeys(container, &entries) != noErr) return noErr;

  // The new number of each key, after those before it that go; 0 for a key that goes itself.
  std::vector<std::uint32_t> numbers(entries.size() + 1);
  // At first numbers holds mere marks: 1 for a key that some item uses, 0 for the rest.
  forEachItemWithKey(container, entries.size(), [&](AtomHead* item) { numbers[item->type] = 1; });
  std::string kept;
  std::uint32_t count = 0;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (!numbers[i + 1]) continue;
    // The mark gives way to the new number. If of three keys the second is unused, the marks 1, 0,
    // 1 become 1, 0, 2, and items of type 3 later get type 2. A key in use never gets 0.
    numbers[i + 1] = ++count;
    kept += entryAt(container, entries[i]);
  }
  return count == entries.size() ? OSErr{noErr} : replaceKeys(container, kept, count, numbers);
}

// Rebuilds the table so that the keys of other come first, under the same numbers as there,
// followed by the container's own additional keys. If either table is damaged, missing or empty,
// nothing changes and this still succeeds.
OSErr beginWithKeysOf(KMMDContainer& container, const KMMDContainer& other) {
  std::vector<std::uint32_t> entries, first;
  if (readKeys(container, &entries) != noErr || readKeys(other, &first) != noErr || entries.empty() ||
      first.empty())
    return noErr;

  std::string keys;
  // The views point into both containers, so neither may change before the loops are done;
  // replaceKeys therefore comes last and gets the separate copy in keys.
  std::map<std::string_view, std::uint32_t> places;
  std::uint32_t count = 0;
  for (const std::uint32_t entry : first) {
    keys += entryAt(other, entry);
    // The count goes up even for a repeated entry, because it must match the position in the
    // table; the map keeps the first number.
    places.emplace(entryAt(other, entry), ++count);
  }
  std::vector<std::uint32_t> numbers(entries.size() + 1);
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const std::string_view entry = entryAt(container, entries[i]);
    // An entry already known keeps its number, as emplace does not overwrite. With A, B in other
    // and B, C here, the table becomes A, B, C, and the numbers 1 and 2 turn into 2 and 3.
    const auto [place, isNew] = places.emplace(entry, count + 1);
    numbers[i + 1] = place->second;
    if (isNew) keys += entry;
    if (isNew) ++count;
  }
  return replaceKeys(container, keys, count, numbers);
}
