/*
 * Checks ordered arrays of pointer-sized values, whose treatment is set by a table of element
 * procedures. Without a table the values are plain words, which lets the first tests store
 * integers and check order, ranges, sorting and searching. The later tests supply procedures that
 * copy elements, change the array while it is calling them, or count references to objects. Values
 * pass through retain on the way in and release on the way out, and equal decides what a search
 * finds.
 */
#include "host/mirel/array.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "host/mirel/allocator.h"
#include "tests/host/mirel/support.h"

namespace {

// The integer travels as a pointer that is never followed, which works only where the element
// procedures do not read through it.
const void* word(std::intptr_t value) { return reinterpret_cast<const void*>(value); }

std::vector<std::intptr_t> words(MRArrayRef array) {
  std::vector<std::intptr_t> values;
  for (MRIndex i = 0; i < MRArrayGetCount(array); ++i) {
    values.push_back(reinterpret_cast<std::intptr_t>(MRArrayGetValueAtIndex(array, i)));
  }
  return values;
}
using Words = std::vector<std::intptr_t>;

// Values with the same tens count as equal, so 31, 35 and 30 can show whether sorting keeps their
// order.
std::int32_t byTens(const void* a, const void* b, void*) {
  const auto left = reinterpret_cast<std::intptr_t>(a) / 10, right = reinterpret_cast<std::intptr_t>(b) / 10;
  return left < right ? -1 : left > right;
}

TEST(Arrays, PlainWordsInOrder) {
  const Owned<MRMutableArrayRef> array(MRArrayCreateMutable(nullptr, 0, nullptr));
  for (int i = 0; i < 5; ++i) MRArrayAppendValue(array, word(i));
  MRArrayInsertValueAtIndex(array, 0, word(-1));
  // Index 6 equals the count here, so the insertion appends. After the later steps the array holds
  // seven values.
  MRArrayInsertValueAtIndex(array, 6, word(INTPTR_MIN));
  MRArraySetValueAtIndex(array, 7, word(7));  // appends
  MRArraySetValueAtIndex(array, 1, word(9));
  MRArrayRemoveValueAtIndex(array, 2);
  MRArrayExchangeValues(array, 0, 1);
  const Words expected{9, -1, 2, 3, 4, INTPTR_MIN, 7};
  EXPECT_EQ(words(array), expected);

  // What lies outside changes nothing.
  MRArrayInsertValueAtIndex(array, 9, word(1));
  MRArraySetValueAtIndex(array, -1, word(1));
  MRArrayRemoveValueAtIndex(array, 7);
  MRArrayExchangeValues(array, 0, 7);
  EXPECT_EQ(words(array), expected);
  EXPECT_EQ(MRArrayGetValueAtIndex(array, 7), nullptr);
  EXPECT_EQ(MRArrayGetFirstIndexOfValue(array, word(3)), 3);
  EXPECT_EQ(MRArrayGetFirstIndexOfValue(array, word(5)), -1);
  const void* two[2];
  // The range asks for 9 values from index 5, but only two remain. It must be cut there, or the
  // buffer of two would overflow.
  MRArrayGetValues(array, {5, 9}, two);
  EXPECT_EQ(two[1], word(7));

  const Owned<MRArrayRef> copy(MRArrayCreateCopy(nullptr, array));
  EXPECT_TRUE(MREqual(copy, array));
  MRArrayRemoveAllValues(array);
  EXPECT_EQ(MRArrayGetCount(array), 0);
  EXPECT_EQ(words(copy), expected);
}

TEST(Arrays, SortingKeepsEqualValuesInOrderAndSearchingFindsBothEnds) {
  const void* values[] = {word(99), word(31), word(12), word(35), word(11), word(30), word(1)};
  const Owned<MRArrayRef> fixed(MRArrayCreate(nullptr, values, 7, nullptr));
  const Owned<MRMutableArrayRef> array(MRArrayCreateMutableCopy(nullptr, fixed));
  // The range is cut to the six values after the first, so 99 stays in front although it is the
  // largest.
  MRArraySortValues(array, {1, 99}, byTens, nullptr);
  EXPECT_EQ(words(array), (Words{99, 1, 12, 11, 31, 35, 30}));

  // The place counts from the start of the array, not of the range. Among equal values it is the
  // first: 39 matches 31, 35 and 30 and gives 4. Without a match it is where the value would go:
  // 20 gives 4, and 40 gives 7, the end of the range.
  const struct {
    std::intptr_t value;
    MRIndex place;
  } cases[] = {{-50, 1}, {5, 1}, {10, 2}, {20, 4}, {39, 4}, {40, 7}};
  for (const auto& c : cases) {
    EXPECT_EQ(MRArrayBinarySearch(array, {1, 6}, word(c.value), byTens, nullptr), c.place) << c.value;
  }
  EXPECT_EQ(MRArrayBinarySearch(array, {3, 0}, word(5), byTens, nullptr), 3);
  // A comparison that contradicts itself does no harm.
  MRArraySortValues(
      array, {0, 7}, [](const void*, const void*, void*) -> std::int32_t { return 1; }, nullptr);
  EXPECT_EQ(MRArrayGetCount(array), 7);
}

// Elements that the array copies into blocks of its own.
struct Listener {
  int property;
  int calls;
};

// The array stores what retain returns, here a new block, and release frees that block with the
// same allocator. A caller's element may therefore change or vanish after it is added.
const MRElementProcedures copied{
    .retain = [](MRAllocatorRef allocator, const void* element) -> const void* {
      void* block = MRAllocatorAllocate(allocator, sizeof(Listener), 0);
      std::memcpy(block, element, sizeof(Listener));
      return block;
    },
    .release = [](MRAllocatorRef allocator,
                  const void* element) { MRAllocatorDeallocate(allocator, const_cast<void*>(element)); },
    .copyDescription =
        [](MRAllocatorRef allocator, const void* element) {
          return MRStringCreateWithFormat(allocator, nullptr, MRLiteral("property %d"),
                                          static_cast<const Listener*>(element)->property);
        },
    .equal = [](MRAllocatorRef, const void* a,
                const void* b) { return std::memcmp(a, b, sizeof(Listener)) == 0; },
};

TEST(Arrays, ElementProceduresMayCopy) {
  const Owned<MRMutableArrayRef> array(MRArrayCreateMutable(nullptr, 0, &copied));
  Listener listener{1, 0};
  MRArrayAppendValue(array, &listener);
  listener.property = 2;
  MRArrayAppendValue(array, &listener);
  EXPECT_NE(MRArrayGetValueAtIndex(array, 1), &listener);
  // The search succeeds by comparing bytes, since the stored address differs from the listener's.
  EXPECT_EQ(MRArrayGetFirstIndexOfValue(array, &listener), 1);
  EXPECT_EQ(textOf(MRCopyDescription(array)), "(property 1, property 2)");
  const Owned<MRArrayRef> copy(MRArrayCreateCopy(nullptr, array));
  // Removal frees the array's own block; the copy must have retained its elements separately for
  // the next check to read one.
  MRArrayRemoveValueAtIndex(array, 0);
  EXPECT_EQ(static_cast<const Listener*>(MRArrayGetValueAtIndex(copy, 0))->property, 1);
}

TEST(Arrays, AProcedureMayChangeTheArrayThatCallsIt) {
  // The procedures are plain function pointers, so their lambdas cannot capture a local array and
  // need a static one.
  static MRMutableArrayRef array;
  MRElementProcedures clearing{};
  clearing.equal = [](MRAllocatorRef, const void*, const void*) {
    return MRArrayRemoveAllValues(array), false;
  };
  clearing.release = [](MRAllocatorRef, const void* element) { MRArrayAppendValue(array, element); };
  array = MRArrayCreateMutable(nullptr, 0, &clearing);
  for (int i = 0; i < 4; ++i) MRArrayAppendValue(array, word(i));
  // The first comparison empties the array under the search, which must then stop without reading
  // values that have moved.
  EXPECT_EQ(MRArrayGetFirstIndexOfValue(array, word(3)), -1);
  MRArrayRemoveAllValues(array);  // each value that goes comes back
  EXPECT_EQ(words(array), (Words{0, 1, 2, 3}));
  MRArraySortValues(
      array, {0, 4},
      [](const void*, const void*, void*) -> std::int32_t {
        // Setting index 3 releases the old value, and release appends it, so the count goes from 4
        // to 5. The test of the count keeps this from happening again.
        if (MRArrayGetCount(array) == 4) MRArraySetValueAtIndex(array, 3, word(9));
        return 1;
      },
      nullptr);
  EXPECT_EQ(MRArrayGetCount(array), 5);
}

TEST(Arrays, HoldObjects) {
  const auto string = str("value");
  const MRStringRef twice[] = {string, string};
  {
    const Owned<MRArrayRef> array(
        MRArrayCreate(nullptr, reinterpret_cast<const void* const*>(twice), 2, &kMRObjectElements));
    // One reference belongs to the test and one to each of the two entries, even though both hold
    // the same string.
    EXPECT_EQ(MRGetRetainCount(string), 3);
    EXPECT_EQ(MRArrayGetFirstIndexOfValue(array, str("value")), 0);
    EXPECT_EQ(textOf(MRCopyDescription(array)), "(value, value)");
  }
  EXPECT_EQ(MRGetRetainCount(string), 1);
}

}  // namespace
