/*
 * Hash maps that keep their entries in the order in which the keys came. A key's hash leads to a
 * slot, the slot to an entry's number, and the entry holds key, value and hash; adding and
 * replacing go through put. Immutable dictionaries carry the table inside their own block, sized
 * once, while mutable ones allocate it and rebuild it when it is full. Element procedures may call
 * back into the dictionary, so changes shows whether a number found earlier still holds, and walks
 * keeps removed entries in place while somebody goes along them.
 */
#include "host/mirel/dictionary.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "host/mirel/collection.h"

namespace {

struct Entry {
  const void* key;
  const void* value;
  std::uint32_t hash;
  bool live;  // false: removed
};

// The entries in order, and behind them, in the same block, the slots where they are found by hash: a slot
// holds an entry's number plus 1, or 0. At most half of the slots are taken. A removed entry stays in its
// place until the table is built anew, so that numbers stay good while the dictionary is walked.
struct Table {
  Entry* entries;
  MRIndex capacity;
  MRIndex used;  // with the removed ones
  MRIndex count;

  static std::uint64_t slotCount(MRIndex capacity) {
    // A power of two, so that slot can wrap with a mask, and more than twice the capacity, so that
    // a search ends at an empty slot: capacity 4 gives 9, rounded up to 16.
    return std::bit_ceil(static_cast<std::uint64_t>(capacity) * 2 + 1);
  }
  // -1 when no block can be that large.
  static Size bytes(MRIndex capacity) {
    const std::uint64_t size =
        static_cast<std::uint64_t>(capacity) * sizeof(Entry) + slotCount(capacity) * sizeof(MRIndex);
    // Half the range leaves room for the object that makeImmutable puts in front of the table.
    return size <= PTRDIFF_MAX / 2 ? static_cast<Size>(size) : -1;
  }

  MRIndex& slot(std::uint64_t number) const {
    return reinterpret_cast<MRIndex*>(entries + capacity)[number & (slotCount(capacity) - 1)];
  }

  // There must be room.
  void add(const Entry& entry) {
    // With 16 slots, hash 18 starts at slot 2 and goes on to 3, 4 and so on while they are taken.
    // used goes up before it is stored, so the first entry is noted as 1.
    std::uint64_t place = entry.hash;
    while (slot(place) != 0) ++place;
    entries[used++] = entry;
    slot(place) = used;
    count += entry.live;
  }
};

// Whether a value is wanted for a key that has none yet, or one already.
enum class When { always, isMissing, isThere };

}  // namespace

struct MRDictionary : MRObject {
  Table table;
  Elements keys, values;
  bool immutable;         // the table lies in the object's own block
  MRIndex walks;          // how many walks are under way
  std::uint32_t changes;  // goes up whenever an entry comes, goes or moves

  // slot looks at the low bits alone: without mixing, hash codes that are multiples of 16, as
  // addresses often are, would all start at slot 0 of 16.
  std::uint32_t hash(const void* key) const {
    // The upper half of the product depends on every bit of the hash.
    return static_cast<std::uint32_t>(keys.hash(key) * std::uint64_t{0x9E3779B97F4A7C15} >> 32);
  }

  // The number of the key's entry, or -1.
  MRIndex find(const void* key, std::uint32_t hash) const {
    if (table.capacity == 0) return -1;
    for (std::uint64_t place = hash;; ++place) {
      const MRIndex number = table.slot(place) - 1;
      if (number < 0) return -1;
      const Entry entry = table.entries[number];
      // A removed entry is passed over and does not end the search, since keys placed behind it
      // must still be found.
      if (!entry.live || entry.hash != hash) continue;
      // equal may run code that changes the dictionary. The number may then belong to another
      // entry, so the key counts as not found; entry is a copy for the same reason.
      const std::uint32_t before = changes;
      if (keys.equal(entry.key, key)) return changes == before ? number : -1;
    }
  }

  // Room for one more entry. Entries that were removed fall away unless somebody walks along them.
  bool makeRoom() {
    if (table.used < table.capacity) return true;
    // Full at capacity 8 with 3 live entries, a table of 8 is built again and has 5 free places;
    // with 4 live ones it doubles to 16. During a walk removed entries are kept, so it has to
    // grow.
    const bool enoughRemoved = walks == 0 && table.count < table.capacity / 2;
    const std::int64_t wanted =
        enoughRemoved ? table.capacity : std::max<std::int64_t>(table.capacity * std::int64_t{2}, 4);
    return wanted <= INT32_MAX && rebuild(static_cast<MRIndex>(wanted));
  }

  bool rebuild(MRIndex capacity) {
    const Size size = Table::bytes(capacity);
    // The old table stays untouched until the new block is there, so a failure loses nothing. The
    // capacity must be enough for the entries kept below.
    void* block = size < 0 ? nullptr : MRAllocatorAllocate(allocator, size, 0);
    if (!block) return false;
    std::memset(block, 0, static_cast<std::size_t>(size));
    Table larger{static_cast<Entry*>(block), capacity, 0, 0};
    for (MRIndex i = 0; i < table.used; ++i) {
      // With A, a removed B and C, a walk about to read number 2 would miss C if B were dropped
      // and C moved to 1.
      if (table.entries[i].live || walks > 0) larger.add(table.entries[i]);
    }
    MRAllocatorDeallocate(allocator, table.entries);
    table = larger;
    ++changes;
    return true;
  }

  // Adds the entry, or replaces the value of the one that is there.
  void put(const void* key, const void* value, When when) {
    const std::uint32_t keyHash = hash(key);
    MRIndex number = find(key, keyHash);
    // isThere gives up on a missing key, isMissing on a present one; always matches neither.
    if (when == (number < 0 ? When::isThere : When::isMissing)) return;
    const std::uint32_t before = changes;
    const void* newValue = values.retain(value);
    const void* newKey = number < 0 ? keys.retain(key) : nullptr;
    const bool hasKey = number < 0;
    // Retaining may have changed the dictionary, so look again. If a key that was there is gone by
    // now, no key was retained and nothing is added.
    if (changes != before) number = find(key, keyHash);

    if (number >= 0) {
      std::swap(newValue, table.entries[number].value);
    } else if (hasKey && makeRoom()) {
      table.add({newKey, newValue, keyHash, true});
      ++changes;
      return;
    }
    // After a swap this is the old value, otherwise the new one that found no place. It is let go
    // last, when the table is in order, since release may call back.
    values.release(newValue);
    if (hasKey) keys.release(newKey);
  }
};

namespace {

void finalizeDictionary(void* object) {
  MRDictionary& dictionary = *static_cast<MRDictionary*>(object);
  // The table is emptied first, so that a release that reaches this dictionary again finds nothing
  // rather than entries half released.
  const Table old = std::exchange(dictionary.table, {});
  for (MRIndex i = 0; i < old.used; ++i) {
    if (!old.entries[i].live) continue;
    dictionary.values.release(old.entries[i].value);
    dictionary.keys.release(old.entries[i].key);
  }
  if (!dictionary.immutable) MRAllocatorDeallocate(dictionary.allocator, old.entries);
}

// Calls the visitor for every entry until it answers false.
template <typename Visitor>
void walk(MRDictionaryRef dictionary, Visitor visit) {
  // Immutable ones are read by many threads at once, so nothing is noted in them.
  MRIndex ignored = 0;
  MRIndex& walks = dictionary->immutable ? ignored : const_cast<MRDictionary*>(dictionary)->walks;
  ++walks;
  // used is read once, so entries added during the walk are not visited. The table is read anew in
  // each round, because the visitor may cause a rebuild.
  const MRIndex used = dictionary->table.used;
  for (MRIndex i = 0; i < used; ++i) {
    const Entry entry = dictionary->table.entries[i];
    if (entry.live && !visit(entry)) break;
  }
  --walks;
}

bool equalDictionaries(MRTypeRef a, MRTypeRef b) {
  const MRDictionaryRef left = static_cast<MRDictionaryRef>(a), right = static_cast<MRDictionaryRef>(b);
  bool same = left->table.count == right->table.count;
  if (!same) return false;
  // Keys are distinct within a dictionary, so with equal counts it is enough that each left entry
  // has its match on the right. same also ends the walk at the first mismatch.
  walk(left, [&](const Entry& entry) {
    const void* other;
    return same = MRDictionaryGetValueIfPresent(right, entry.key, &other) &&
                  left->values.equal(entry.value, other);
  });
  return same;
}

MRHashCode hashDictionary(MRTypeRef object) {
  // Equal dictionaries have equal counts whatever their order, so this agrees with
  // equalDictionaries.
  return static_cast<MRHashCode>(static_cast<MRDictionaryRef>(object)->table.count);
}

// "{key = value; key = value}"
MRStringRef describeDictionary(MRTypeRef object) {
  const MRDictionaryRef dictionary = static_cast<MRDictionaryRef>(object);
  TextBuilder text;
  text.add(u"{");
  bool first = true;
  walk(dictionary, [&](const Entry& entry) {
    if (!std::exchange(first, false)) text.add(u"; ");
    dictionary->keys.describe(entry.key, text);
    text.add(u" = ");
    dictionary->values.describe(entry.value, text);
    return true;
  });
  text.add(u"}");
  return text.string(nullptr);
}

MRDictionary* makeImmutable(MRAllocatorRef allocator, MRIndex capacity, const MRElementProcedures* keys,
                            const MRElementProcedures* values) {
  const Size size = Table::bytes(capacity);
  if (size < 0) return nullptr;
  auto* dictionary = static_cast<MRDictionary*>(MRRuntimeCreateInstance(
      allocator, dictionaryType, Size{sizeof(MRDictionary) - sizeof(MRObject)} + size));
  if (!dictionary) return nullptr;
  dictionary->immutable = true;
  // The slots are not cleared here and count on the new instance being zeroed. The capacity must
  // cover all later puts, as a rebuild would free a table that is no block of its own.
  dictionary->table = {reinterpret_cast<Entry*>(dictionary + 1), capacity, 0, 0};
  dictionary->keys = Elements::of(dictionary->allocator, keys);
  dictionary->values = Elements::of(dictionary->allocator, values);
  return dictionary;
}

}  // namespace

constinit const MRRuntimeClass dictionaryClass{.name = "MRDictionary",
                                               .finalize = finalizeDictionary,
                                               .equal = equalDictionaries,
                                               .hash = hashDictionary,
                                               .copyDebugDescription = describeDictionary};

MRTypeID MRDictionaryGetTypeID() { return dictionaryType; }

MRDictionaryRef MRDictionaryCreate(MRAllocatorRef allocator, const void* const* keys,
                                   const void* const* values, MRIndex count,
                                   const MRElementProcedures* keyProcedures,
                                   const MRElementProcedures* valueProcedures) {
  if (count < 0 || (count > 0 && (!keys || !values))) return nullptr;
  MRDictionary* dictionary = makeImmutable(allocator, count, keyProcedures, valueProcedures);
  // The first of two equal keys wins: a, b, a takes 2 of the 3 places.
  for (MRIndex i = 0; dictionary && i < count; ++i) dictionary->put(keys[i], values[i], When::isMissing);
  return dictionary;
}

MRDictionaryRef MRDictionaryCreateCopy(MRAllocatorRef allocator, MRDictionaryRef dictionary) {
  if (!dictionary) return nullptr;
  // An immutable dictionary can stand for its own copy if the allocator is the same; null means
  // the default one.
  if (dictionary->immutable && dictionary->allocator == (allocator ? allocator : &defaultAllocator)) {
    return MRRetain(dictionary);
  }
  MRDictionary* copy = makeImmutable(allocator, dictionary->table.count, &dictionary->keys.procedures,
                                     &dictionary->values.procedures);
  if (copy)
    walk(dictionary,
         [&](const Entry& entry) { return copy->put(entry.key, entry.value, When::isMissing), true; });
  return copy;
}

MRMutableDictionaryRef MRDictionaryCreateMutable(MRAllocatorRef allocator, MRIndex capacity,
                                                 const MRElementProcedures* keyProcedures,
                                                 const MRElementProcedures* valueProcedures) {
  auto* dictionary = createInstance<MRDictionary>(allocator, dictionaryType);
  if (!dictionary) return nullptr;
  dictionary->keys = Elements::of(dictionary->allocator, keyProcedures);
  dictionary->values = Elements::of(dictionary->allocator, valueProcedures);
  // Without a capacity there is no table yet; find allows for that, and the first put makes one
  // for 4 entries.
  if (capacity <= 0 || dictionary->rebuild(capacity)) return dictionary;
  MRRelease(dictionary);
  return nullptr;
}

MRMutableDictionaryRef MRDictionaryCreateMutableCopy(MRAllocatorRef allocator, MRDictionaryRef dictionary) {
  if (!dictionary) return nullptr;
  const MRMutableDictionaryRef copy = MRDictionaryCreateMutable(
      allocator, dictionary->table.count, &dictionary->keys.procedures, &dictionary->values.procedures);
  if (copy)
    walk(dictionary,
         [&](const Entry& entry) { return MRDictionaryAddValue(copy, entry.key, entry.value), true; });
  return copy;
}

MRIndex MRDictionaryGetCount(MRDictionaryRef dictionary) { return dictionary ? dictionary->table.count : 0; }

const void* MRDictionaryGetValue(MRDictionaryRef dictionary, const void* key) {
  const void* value;
  return MRDictionaryGetValueIfPresent(dictionary, key, &value) ? value : nullptr;
}

bool MRDictionaryGetValueIfPresent(MRDictionaryRef dictionary, const void* key, const void** value) {
  if (!dictionary) return false;
  const MRIndex number = dictionary->find(key, dictionary->hash(key));
  if (number < 0) return false;
  if (value) *value = dictionary->table.entries[number].value;
  return true;
}

void MRDictionaryGetKeysAndValues(MRDictionaryRef dictionary, const void** keys, const void** values) {
  walk(dictionary, [&](const Entry& entry) {
    if (keys) *keys++ = entry.key;
    if (values) *values++ = entry.value;
    return true;
  });
}

void MRDictionaryApply(MRDictionaryRef dictionary, MRDictionaryVisitor visitor, void* context) {
  walk(dictionary, [&](const Entry& entry) { return visitor(entry.key, entry.value, context), true; });
}

void MRDictionaryAddValue(MRMutableDictionaryRef dictionary, const void* key, const void* value) {
  dictionary->put(key, value, When::isMissing);
}

void MRDictionarySetValue(MRMutableDictionaryRef dictionary, const void* key, const void* value) {
  dictionary->put(key, value, When::always);
}

void MRDictionaryReplaceValue(MRMutableDictionaryRef dictionary, const void* key, const void* value) {
  dictionary->put(key, value, When::isThere);
}

void MRDictionaryRemoveValue(MRMutableDictionaryRef dictionary, const void* key) {
  const MRIndex number = dictionary->find(key, dictionary->hash(key));
  if (number < 0) return;
  Entry& entry = dictionary->table.entries[number];
  // A copy, since the releases below may lead to a rebuild that frees the table. The entry is
  // marked and counted out before them, so that a call back sees it gone. Its slot stays taken, as
  // an empty one would cut off keys placed behind it.
  const Entry old = entry;
  entry.live = false;
  --dictionary->table.count;
  ++dictionary->changes;
  dictionary->values.release(old.value);
  dictionary->keys.release(old.key);
}
