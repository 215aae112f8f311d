/*
 * Exercises the hash table through its C calls: growth, agreement with a std::map, keys that the
 * caller hashes and compares, iterators, and release procedures that change the table while it is
 * calling them. Adding takes the address of the caller's table pointer, the other changes take the
 * table itself. A value of 0 stands for "nothing there" in lookups and at the end of an iteration,
 * so the tests store other values. A table lives until its last reference is released, which also
 * releases the entries still in it.
 */
#include "kinemo/hash_table.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>
#include <set>
#include <utility>

namespace {

struct OwnedTable {
  explicit OwnedTable(std::uint32_t capacity, const KMHashTableContext* context = nullptr) {
    // Not an ASSERT, because those return from the function and cannot be used in a constructor.
    EXPECT_EQ(KMHashTableCreate(&table, capacity, context, 0), 0);
  }
  ~OwnedTable() { KMHashTableRelease(table, nullptr); }
  OSErr add(Word key, Word value) { return KMHashTableAddKeyAndValuePair(&table, key, value); }
  KMHashTable table = nullptr;
};

// Lies outside the test because the release procedure is a plain function pointer and cannot
// capture a local counter.
int released = 0;

}  // namespace

TEST(HashTable, GrowsAtItsCapacity) {
  OwnedTable owned(0);
  // Maps the number of entries to the capacity expected then. A table fills up completely before
  // it grows: 3 entries fit into 3 places, and the fourth raises them to 7.
  const std::map<int, std::uint32_t> capacities = {{1, 3}, {3, 3}, {4, 7}, {7, 7}, {8, 11}, {12, 21}};
  for (int i = 1; i <= 12; ++i) {
    ASSERT_EQ(owned.add(i, i * 10), 0);
    if (auto expected = capacities.find(i); expected != capacities.end()) {
      EXPECT_EQ(KMHashTableCapacity(owned.table), expected->second) << i;
    }
  }
  // A key that is taken is refused, and the lookup below still finds its first value, 50.
  EXPECT_EQ(owned.add(5, 0), hashKeyIsTaken);
  EXPECT_EQ(KMHashTableGetValueForKey(owned.table, 5), Word(50));
  EXPECT_EQ(KMHashTableRemoveKeyValuePair(owned.table, 99), hashKeyNotFound);
  KMHashTable refused = nullptr;
  EXPECT_EQ(KMHashTableCreate(&refused, 357913942, nullptr, 0), paramErr);
}

// Keys whose search paths cross: what lies behind a removed entry must stay findable.
TEST(HashTable, AgreesWithAMapUnderRandomChanges) {
  OwnedTable owned(3);
  std::map<int, int> model;
  // The fixed seed makes each run take the same steps, so a failure can be repeated.
  std::mt19937 random(3);
  for (int step = 0; step < 20000; ++step) {
    // There are only 64 keys, from 0 to 1008 in steps of 16, so that adding often meets a key that
    // is there and removing often one that is not.
    const int key = static_cast<int>(random() % 64) * 16;
    if (random() % 2) {
      // The values begin at 1, since 0 could not be told from a missing key. Both sides keep the
      // old value when the key is taken.
      EXPECT_EQ(owned.add(key, step + 1), model.emplace(key, step + 1).second ? 0 : -31111);
    } else {
      EXPECT_EQ(KMHashTableRemoveKeyValuePair(owned.table, key), model.erase(key) ? 0 : -31112);
    }
    ASSERT_EQ(KMHashTableOccupiedCount(owned.table), model.size());
  }
  for (const auto& [key, value] : model) EXPECT_EQ(KMHashTableGetValueForKey(owned.table, key), Word(value));
}

TEST(HashTable, CallersDecideAboutKeys) {
  released = 0;
  // The hash is the length of the text, so "same" and "four" collide at 4 and only the comparison
  // separates them. The add procedure changes the value by the refCon: 1 is stored as 101.
  const KMHashTableContext context{
      1,
      [](Word key, Word) { return static_cast<std::uint32_t>(std::strlen(key.to<const char*>())); },
      [](Word key, Word stored, Word) {
        return std::strcmp(key.to<const char*>(), stored.to<const char*>()) == 0;
      },
      [](Word*, Word* value, Word refCon) -> OSErr {
        *value = value->to<int>() + refCon.to<int>();
        // With -100 the sum is 0, and the -1 from here becomes the result of the add call.
        return *value == Word(0) ? -1 : 0;
      },
      [](Word, Word, Word) { ++released; },
      100};
  KMHashTable table = nullptr;
  ASSERT_EQ(KMHashTableCreate(&table, 3, &context, 0), 0);
  // Two arrays with equal text have different addresses, so finding one by the other proves that
  // the comparison was asked.
  char first[] = "same", second[] = "same", other[] = "four";
  EXPECT_EQ(KMHashTableAddKeyAndValuePair(&table, first, 1), 0);
  EXPECT_EQ(KMHashTableAddKeyAndValuePair(&table, second, 2), hashKeyIsTaken);
  EXPECT_EQ(KMHashTableAddKeyAndValuePair(&table, other, -100), -1);
  EXPECT_EQ(KMHashTableGetValueForKey(table, second), Word(101));
  std::uint32_t count = 0;
  KMHashTableRetain(table, &count);
  EXPECT_EQ(count, 2u);
  KMHashTableRelease(table, &count);
  EXPECT_EQ(released, 0);
  KMHashTableRelease(table, &count);
  // One call for the one stored entry; the refused one is not released.
  EXPECT_EQ(released, 1);
}

TEST(HashTable, IteratorsOutliveGrowth) {
  OwnedTable owned(3);
  KMHashTableIterator iterator = nullptr;
  ASSERT_EQ(KMHashTableIteratorCreate(&iterator, owned.table), 0);
  EXPECT_EQ(KMHashTableIteratorFirst(iterator), Word(0));
  for (int i = 1; i <= 50; ++i) owned.add(i, i);
  std::set<int> seen;
  for (Word value = KMHashTableIteratorFirst(iterator); value != Word(0);
       value = KMHashTableIteratorNext(iterator)) {
    seen.insert(value.to<int>());
  }
  EXPECT_EQ(seen.size(), 50u);
  // Goes before the table, which its owner releases at the end of the scope.
  KMHashTableIteratorDispose(iterator);
}

// A cache whose entries put others in their place, or end it.
TEST(HashTable, ReleaseProceduresChangeTheTable) {
  struct Case {
    const char* name;
    // Gets the address of the table pointer, so that a procedure can add to the table or set the
    // pointer to null.
    void (*onRelease)(KMHashTable* table, Word key);
    std::uint32_t left = 0;  // when all keys were removed
  };
  constexpr Case cases[] = {
      {"removes itself", [](KMHashTable* table, Word key) { KMHashTableRemoveKeyValuePair(*table, key); }},
      {"removes the others", [](KMHashTable* table, Word) { KMHashTableRemoveAllKeys(*table); }},
      {"adds more than there is room for",
       [](KMHashTable* table, Word key) {
         // Each of the 10 keys adds 10 new ones, key 3 for example 301 to 310. They are all
         // different and above 10, which makes the 100 entries left.
         for (int i = 1; i <= 10; ++i) KMHashTableAddKeyAndValuePair(table, key.to<int>() * 100 + i, 1);
       },
       100},
      {"ends the table",
       [](KMHashTable* table, Word) {
         // The pointer is emptied before the release, so that the calls which this release causes
         // for other entries find null and do not release again.
         if (*table) KMHashTableRelease(std::exchange(*table, nullptr), nullptr);
       }},
  };
  struct State {
    KMHashTable table = nullptr;
    const Case* now = nullptr;
    int calls = 0;
  };
  for (const Case& each : cases) {
    for (const bool removesAll : {false, true}) {
      State state{nullptr, &each};
      const KMHashTableContext context{1,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       [](Word key, Word, Word refCon) {
                                         auto& own = *refCon.to<State*>();
                                         // Keys above 10 were added by a procedure. Without this
                                         // return they would add further ones in their turn.
                                         if (key.to<int>() > 10) return;
                                         ++own.calls;
                                         own.now->onRelease(&own.table, key);
                                       },
                                       &state};
      ASSERT_EQ(KMHashTableCreate(&state.table, 3, &context, 0), noErr);
      for (int i = 1; i <= 10; ++i) KMHashTableAddKeyAndValuePair(&state.table, i, i);
      if (removesAll) {
        KMHashTableRemoveAllKeys(state.table);
        // In the last case the table is gone and the pointer null, for which a count of 0 is
        // expected.
        EXPECT_EQ(KMHashTableOccupiedCount(state.table), each.left) << each.name;
      } else {
        EXPECT_EQ(KMHashTableRemoveKeyValuePair(state.table, 5), noErr) << each.name;
        EXPECT_EQ(KMHashTableGetValueForKey(state.table, 5), Word(0)) << each.name;
      }
      if (state.table) KMHashTableRelease(state.table, nullptr);
      // Entries that were not removed one by one are released with the table, so the sum is the
      // same on both ways.
      EXPECT_EQ(state.calls, 10) << each.name << ": once for each entry";
    }
  }
}
