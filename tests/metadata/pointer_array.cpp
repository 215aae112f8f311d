/*
 * Checks the growable pointer array through its C calls, once with indexes from zero and once from
 * one. Each test makes an empty array, changes it and reads it back as text through an apply
 * callback, so a single string shows values, order and range.
 */
#include "metadata/pointer_array.h"

#include <gtest/gtest.h>

#include <string>

namespace {

std::string valuesOf(const KMArray* array, std::uint32_t first = 0, std::uint32_t count = UINT32_MAX) {
  std::string text;
  const auto add = [](Word value, Word refCon) {
    *refCon.to<std::string*>() += std::to_string(value.to<int>()) + " ";
  };
  EXPECT_EQ(KMArrayApplyFunction(array, first, count, add, &text), noErr);
  return text;
}

OwnedArray newArray(OSErr (*make)(std::uint32_t, KMArray**)) {
  KMArray* array = nullptr;
  EXPECT_EQ(make(0, &array), noErr);
  return OwnedArray(array);
}

}  // namespace

TEST(PointerArray, GrowsAndKeepsItsValues) {
  const OwnedArray array = newArray(KMArrayNew);
  for (int i = 0; i < 11; ++i) EXPECT_EQ(KMArraySetValueAtIndex(array.get(), i, i), noErr);
  // With 11 values, index 11 would append; 12 would leave a gap and is refused.
  EXPECT_EQ(KMArraySetValueAtIndex(array.get(), 12, 1), paramErr);
  EXPECT_EQ(KMArrayMakeEmptyAtIndex(array.get(), 2), noErr);
  EXPECT_EQ(valuesOf(array.get()), "0 1 0 3 4 5 6 7 8 9 10 ");
  EXPECT_EQ(valuesOf(array.get(), 8, 2), "8 9 ");
  EXPECT_EQ(valuesOf(array.get(), 12), "");

  std::uint32_t index = 99;
  // Seven places from 0 end at index 6, so the 7 at index 7 is not found: still noErr, and index
  // stays untouched.
  EXPECT_EQ(KMArrayGetFirstIndexOfValue(array.get(), 0, 7, 7, &index), noErr);
  EXPECT_EQ(index, 99u);
  // Starting at 1 skips the 0 in front and finds the emptied place 2.
  EXPECT_EQ(KMArrayGetFirstIndexOfValue(array.get(), 1, 11, 0, &index), noErr);
  EXPECT_EQ(index, 2u);
}

TEST(PointerArray, CanBeginAtOne) {
  const OwnedArray array = newArray(KMArrayNewOneBased);
  EXPECT_EQ(KMArrayGetCount(array.get()), 0u);
  std::uint32_t index = 0;
  EXPECT_EQ(KMArrayAppendValue(array.get(), 7, &index), noErr);
  EXPECT_EQ(index, 1u);
  EXPECT_EQ(KMArrayGetCount(array.get()), 1u);
  Word value;
  EXPECT_EQ(KMArrayGetValueAtIndex(array.get(), 0, &value), paramErr);
  EXPECT_EQ(KMArraySetValueAtIndex(array.get(), 0, 1), paramErr);
  EXPECT_EQ(valuesOf(array.get()), "7 ");
  EXPECT_EQ(KMArrayRemoveAllValues(array.get()), noErr);
  EXPECT_EQ(KMArrayGetCount(array.get()), 0u);
}
