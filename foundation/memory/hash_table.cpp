#include "kinemo/hash_table.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

#include "host/errors.h"

namespace {

// A bucket is empty, removed, or occupied with bit 31 set and the hash in the other bits. Searches pass over
// removed ones, so that what was stored behind them stays findable.
constexpr std::uint32_t emptyBucket = 0, removedBucket = 1, occupiedBit = 0x80000000;

struct Bucket {
  std::uint32_t hash;
  std::uint32_t emptyings;  // that had begun when it was added
  Word key, value;
  bool isOccupied() const { return hash & occupiedBit; }
};

constexpr std::uint32_t lastRow = 27;

std::uint32_t bucketCountOf(std::uint32_t row) { return std::uint32_t{4} << row; }

// Two thirds of the buckets, to the nearest.
std::uint32_t capacityOf(std::uint32_t row) {
  return row == 1 ? 7 : static_cast<std::uint32_t>((std::uint64_t{bucketCountOf(row)} * 2 + 1) / 3);
}

std::uint32_t rowFor(std::uint32_t count) {
  std::uint32_t row = 0;
  while (row < lastRow && capacityOf(row) < count) ++row;
  return row;
}

std::uint32_t hashDefault(Word key, Word) { return key.to<std::uint32_t>(); }
bool equalDefault(Word key, Word stored, Word) { return key == stored; }
OSErr retainDefault(Word*, Word*, Word) { return noErr; }
void releaseDefault(Word, Word, Word) {}

constexpr std::uint32_t deadTable = 0xDEADC0DE;

}  // namespace

struct KMHashTableRecord {
  Word self = this;
  KMHashTableContext context{};
  Word creationValue;
  std::uint32_t retainCount = 1;
  std::uint32_t row = 0;
  std::uint32_t count = 0;
  std::uint32_t removedCount = 0;
  std::uint32_t emptyings = 0, rebuilds = 0;
  bool isGoing = false;
  Bucket* buckets = nullptr;

  std::uint32_t mask = 0;     // number of buckets - 1
  bool hasPlainKeys = false;  // keys are numbers or addresses, and the table asks nobody about them

  std::uint32_t hashOf(Word key) const {
    return (hasPlainKeys ? key.to<std::uint32_t>() : context.hash(key, context.refCon)) & ~occupiedBit;
  }

  // The buckets in which a hash may lie, one after the other. The upper bits count for the first one, because
  // addresses have the same lower ones; the step is always odd, so that it leads through all buckets.
  std::uint32_t firstIndex(std::uint32_t hash) const { return (hash + (hash >> (row + 2))) & mask; }
  std::uint32_t nextIndex(std::uint32_t index, std::uint32_t hash) const {
    const std::uint32_t step = ((hash >> 1) & mask) + ((hash >> 1) & 1) - 1;
    return (index + step) & mask;
  }

  // Where the key is, or else where it belongs.
  Bucket* find(Word key, std::uint32_t hash) const {
    const std::uint32_t first = firstIndex(hash);
    Bucket* free = nullptr;
    std::uint32_t index = first;
    do {
      Bucket& bucket = buckets[index];
      if (bucket.isOccupied()) {
        if (bucket.key == key) return &bucket;
        if (!hasPlainKeys && bucket.hash == (hash | occupiedBit) &&
            context.equal(key, bucket.key, context.refCon))
          return &bucket;
      } else {
        if (!free) free = &bucket;
        if (bucket.hash == emptyBucket) return free;
      }
      index = nextIndex(index, hash);
    } while (index != first);
    return free;
  }

  __attribute__((noinline)) Word valueOf(Word key) const {
    const Bucket* bucket = find(key, hashOf(key));
    return bucket->isOccupied() ? bucket->value : Word();
  }

  // Moves the entries into new buckets, which also clears out the removed ones.
  bool rebuild(std::uint32_t newRow) {
    auto* fresh = static_cast<Bucket*>(std::calloc(bucketCountOf(newRow), sizeof(Bucket)));
    if (!fresh) return false;
    Bucket* old = buckets;
    const std::uint32_t oldCount = old ? bucketCountOf(row) : 0;
    buckets = fresh;
    row = newRow;
    mask = bucketCountOf(row) - 1;
    removedCount = 0;
    ++rebuilds;
    for (std::uint32_t i = oldCount; i-- > 0;) {
      if (!old[i].isOccupied()) continue;
      const std::uint32_t hash = old[i].hash & ~occupiedBit;
      std::uint32_t index = firstIndex(hash);
      while (buckets[index].isOccupied()) index = nextIndex(index, hash);
      buckets[index] = old[i];
    }
    std::free(old);
    return true;
  }

  // For one more entry. There must always be an empty bucket, or a search would not end.
  bool makeRoom() {
    const std::uint32_t wanted = count + 1, capacity = capacityOf(row);
    if (wanted + removedCount <= capacity) return true;
    return rebuild(wanted > capacity ? rowFor(wanted) : row) || wanted + removedCount <= mask;
  }

  // The procedure may change the table: so the entry is out of it by then.
  void empty(Bucket* bucket) {
    const Bucket entry = std::exchange(*bucket, {removedBucket, 0, Word(), Word()});
    --count;
    ++removedCount;
    context.release(entry.key, entry.value, context.refCon);
  }

  // What procedures add meanwhile stays.
  void emptyAll() {
    const std::uint32_t number = ++emptyings;
    for (std::uint32_t i = 0; i <= mask;) {
      Bucket& bucket = buckets[i++];
      if (!bucket.isOccupied() || bucket.emptyings >= number) continue;
      const std::uint32_t before = rebuilds;
      empty(&bucket);
      if (rebuilds != before) i = 0;
    }
    if (count > 0) return;
    std::fill_n(buckets, mask + 1, Bucket{});
    removedCount = 0;
  }
};

struct KMHashTableIteratorRecord {
  KMHashTable table;
  std::uint32_t index;
};

namespace {
bool isValid(KMHashTable table) { return table && table->self == Word(table); }

// Keeps the table while its procedures are called: they may release it.
class Hold {
 public:
  explicit Hold(KMHashTable table) : table_(table) { ++table->retainCount; }
  ~Hold() {
    if (table_->retainCount > 1) {
      --table_->retainCount;
    } else {
      KMHashTableRelease(table_, nullptr);
    }
  }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;

 private:
  const KMHashTable table_;
};
}  // namespace

OSErr KMHashTableCreate(KMHashTable* out, std::uint32_t capacity, const KMHashTableContext* context,
                        Word value) {
  if (!out) return paramErr;
  *out = nullptr;
  if ((context && context->version == 0) || capacity > capacityOf(lastRow)) return paramErr;
  auto* table = new (std::nothrow) KMHashTableRecord;
  if (!table) return memFullErr;
  table->context = context ? *context : KMHashTableContext{.version = 1};
  KMHashTableContext& used = table->context;
  table->hasPlainKeys = !used.hash && !used.equal;
  if (!used.hash) used.hash = hashDefault;
  if (!used.equal) used.equal = equalDefault;
  if (!used.retain) used.retain = retainDefault;
  if (!used.release) used.release = releaseDefault;
  table->creationValue = value;
  if (!table->rebuild(rowFor(capacity))) {
    delete table;
    return memFullErr;
  }
  *out = table;
  return noErr;
}

OSErr KMHashTableRetain(KMHashTable table, std::uint32_t* count) {
  const bool valid = isValid(table);
  const std::uint32_t now = valid ? ++table->retainCount : 0;
  if (count) *count = now;
  return valid ? noErr : paramErr;
}

OSErr KMHashTableRelease(KMHashTable table, std::uint32_t* count) {
  if (count) *count = 0;
  if (!isValid(table)) return paramErr;
  if (table->retainCount > 0) --table->retainCount;
  if (count) *count = table->retainCount;
  if (table->retainCount > 0 || std::exchange(table->isGoing, true)) return noErr;
  table->emptyAll();
  std::free(table->buckets);
  table->self = deadTable;
  delete table;
  return noErr;
}

OSErr KMHashTableAddKeyAndValuePair(KMHashTable* variable, Word key, Word value) {
  if (!variable || !isValid(*variable) || (*variable)->isGoing) return paramErr;
  KMHashTable table = *variable;
  const Hold hold(table);
  const std::uint32_t hash = table->hashOf(key);
  if (table->find(key, hash)->isOccupied()) return hashKeyIsTaken;
  if (const OSErr error = table->context.retain(&key, &value, table->context.refCon); error != noErr)
    return error;
  if (!table->makeRoom()) {
    table->context.release(key, value, table->context.refCon);
    return memFullErr;
  }
  // Looked up again: the procedure may have changed the table.
  Bucket* bucket = table->find(key, hash);
  if (bucket->isOccupied()) {
    table->context.release(key, value, table->context.refCon);
    return hashKeyIsTaken;
  }
  if (bucket->hash == removedBucket) --table->removedCount;
  *bucket = {hash | occupiedBit, table->emptyings, key, value};
  ++table->count;
  return noErr;
}

Word KMHashTableGetValueForKey(KMHashTable table, Word key) {
  if (!isValid(table)) return 0;
  if (table->hasPlainKeys) {  // most of them lie in the first place
    const Bucket& bucket = table->buckets[table->firstIndex(table->hashOf(key))];
    if (bucket.key == key && bucket.isOccupied()) return bucket.value;
  }
  return table->valueOf(key);
}

OSErr KMHashTableRemoveKeyValuePair(KMHashTable table, Word key) {
  if (!isValid(table)) return paramErr;
  Bucket* bucket = table->find(key, table->hashOf(key));
  if (!bucket->isOccupied()) return hashKeyNotFound;
  const Hold hold(table);
  table->empty(bucket);
  return noErr;
}

void KMHashTableRemoveAllKeys(KMHashTable table) {
  if (!isValid(table)) return;
  const Hold hold(table);
  table->emptyAll();
}

std::uint32_t KMHashTableOccupiedCount(KMHashTable table) { return isValid(table) ? table->count : 0; }
std::uint32_t KMHashTableCapacity(KMHashTable table) { return isValid(table) ? capacityOf(table->row) : 0; }

OSErr KMHashTableIteratorCreate(KMHashTableIterator* iterator, KMHashTable table) {
  if (!iterator || !isValid(table)) return paramErr;
  *iterator = new (std::nothrow) KMHashTableIteratorRecord{table, 0};
  return *iterator ? KMHashTableRetain(table, nullptr) : memFullErr;
}

void KMHashTableIteratorDispose(KMHashTableIterator iterator) {
  if (!iterator) return;
  KMHashTableRelease(iterator->table, nullptr);
  delete iterator;
}

bool KMHashTableIteratorReset(KMHashTableIterator iterator) {
  if (iterator) iterator->index = 0;
  return iterator != nullptr;
}

Word KMHashTableIteratorFirst(KMHashTableIterator iterator) {
  KMHashTableIteratorReset(iterator);
  return KMHashTableIteratorCurrent(iterator);
}

Word KMHashTableIteratorCurrent(KMHashTableIterator iterator) {
  if (!iterator || iterator->table->count == 0) return 0;
  const KMHashTableRecord& table = *iterator->table;
  for (; iterator->index <= table.mask; ++iterator->index) {
    if (table.buckets[iterator->index].isOccupied()) return table.buckets[iterator->index].value;
  }
  return 0;
}

Word KMHashTableIteratorNext(KMHashTableIterator iterator) {
  if (!iterator || iterator->index >= iterator->table->mask) return 0;
  ++iterator->index;
  return KMHashTableIteratorCurrent(iterator);
}
