// A map from words to words. A table belongs to one thread at a time.
#pragma once

#include "kinemo/callbacks.h"

struct KMHashTableRecord;
using KMHashTable = KMHashTableRecord*;
struct KMHashTableIteratorRecord;
using KMHashTableIterator = KMHashTableIteratorRecord*;

// How a table treats its keys and values. NULL procedures: the key is its own hash, identical keys are equal,
// and nothing is retained or released.
struct KMHashTableContext {
  std::uint32_t version;  // 1
  KMGenerateHashValueUPP hash;
  KMHashKeysAreEqualUPP equal;
  KMRetainKeyAndValueUPP retain;    // may replace the key and value that are stored; an error refuses them
  KMReleaseKeyAndValueUPP release;  // called for every entry that leaves the table
  Word refCon;                      // for all four
};

inline constexpr OSErr hashKeyIsTaken = -31111;
inline constexpr OSErr hashKeyNotFound = -31112;

// A Word passes through C linkage well enough.
#ifdef __clang__
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wreturn-type-c-linkage"
#endif
extern "C" {

// A table with room for `capacity` entries; it grows when it must and never shrinks. `value` is the creator's
// own.
OSErr KMHashTableCreate(KMHashTable* table, std::uint32_t capacity, const KMHashTableContext* context,
                        Word value);

// `count`, when given, receives how many holds there are. The last release lets go of all entries.
OSErr KMHashTableRetain(KMHashTable table, std::uint32_t* count);
OSErr KMHashTableRelease(KMHashTable table, std::uint32_t* count);

OSErr KMHashTableAddKeyAndValuePair(KMHashTable* table, Word key, Word value);
Word KMHashTableGetValueForKey(KMHashTable table, Word key);  // 0 when there is none
OSErr KMHashTableRemoveKeyValuePair(KMHashTable table, Word key);
void KMHashTableRemoveAllKeys(KMHashTable table);

std::uint32_t KMHashTableOccupiedCount(KMHashTable table);
std::uint32_t KMHashTableCapacity(KMHashTable table);

// Iterators answer the values in no particular order, and 0 at the end. Each holds its table.
OSErr KMHashTableIteratorCreate(KMHashTableIterator* iterator, KMHashTable table);
void KMHashTableIteratorDispose(KMHashTableIterator iterator);
bool KMHashTableIteratorReset(KMHashTableIterator iterator);
Word KMHashTableIteratorFirst(KMHashTableIterator iterator);
Word KMHashTableIteratorCurrent(KMHashTableIterator iterator);
Word KMHashTableIteratorNext(KMHashTableIterator iterator);

}  // extern "C"
#ifdef __clang__
#pragma clang diagnostic pop
#endif
