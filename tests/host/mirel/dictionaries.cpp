/*
 * Exercises dictionaries with plain integers as keys and with string objects. The integer tests
 * pass no element procedures, so keys and values are bare pointer values, while the string test
 * has them compared as objects. Together they fix the order of entries, the differences between
 * adding, setting and replacing, and what a visitor may change under way.
 */
#include "host/mirel/dictionary.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/host/mirel/support.h"

namespace {

// The number is the pointer itself and is not to be followed. Zero gives a null pointer, which the
// tests use as an ordinary key and value.
const void* word(std::intptr_t value) { return reinterpret_cast<const void*>(value); }

std::string listed(MRDictionaryRef dictionary) {
  std::string list;
  MRDictionaryApply(
      dictionary,
      [](const void* key, const void* value, void* list) {
        *static_cast<std::string*>(list) += std::to_string(reinterpret_cast<std::intptr_t>(key)) + "=" +
                                            std::to_string(reinterpret_cast<std::intptr_t>(value)) + " ";
      },
      &list);
  return list;
}

TEST(Dictionaries, EntriesStayInTheOrderInWhichTheyWereAdded) {
  const Owned<MRMutableDictionaryRef> dictionary(MRDictionaryCreateMutable(nullptr, 2, nullptr, nullptr));
  for (int i : {30, 10, 20, 0}) MRDictionaryAddValue(dictionary, word(i), word(i + 1));
  MRDictionaryAddValue(dictionary, word(10), word(99));      // keeps the old one
  MRDictionarySetValue(dictionary, word(20), word(22));      // replaces it in its place
  MRDictionaryReplaceValue(dictionary, word(30), word(33));  // likewise
  MRDictionaryReplaceValue(dictionary, word(40), word(44));  // there is none
  EXPECT_EQ(listed(dictionary), "30=33 10=11 20=22 0=1 ");
  MRDictionaryRemoveValue(dictionary, word(30));
  MRDictionaryRemoveValue(dictionary, word(31));
  // The key was removed above, so this adds it anew at the end instead of in its old first place.
  // Its null value is listed as 30=0.
  MRDictionarySetValue(dictionary, word(30), nullptr);
  EXPECT_EQ(listed(dictionary), "10=11 20=22 0=1 30=0 ");
  EXPECT_EQ(MRDictionaryGetCount(dictionary), 4);

  // Starts as something other than null, so the null found below must have been written by the
  // lookup.
  const void* value = word(5);
  EXPECT_EQ(MRDictionaryGetValue(dictionary, word(0)), word(1));
  EXPECT_TRUE(MRDictionaryGetValueIfPresent(dictionary, word(30), &value));
  EXPECT_EQ(value, nullptr);
  EXPECT_FALSE(MRDictionaryGetValueIfPresent(dictionary, word(40), &value));

  const void *keys[4], *values[4];
  MRDictionaryGetKeysAndValues(dictionary, keys, values);
  const Owned<MRDictionaryRef> same(MRDictionaryCreate(nullptr, keys, values, 4, nullptr, nullptr));
  const Owned<MRMutableDictionaryRef> copy(MRDictionaryCreateMutableCopy(nullptr, same));
  EXPECT_TRUE(MREqual(same, dictionary) && MREqual(copy, same));
  MRDictionarySetValue(copy, word(0), word(2));
  EXPECT_FALSE(MREqual(copy, same));
}

TEST(Dictionaries, ManyKeysComeAndGo) {
  const Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  const auto key = [](int i) {
    return Owned<MRStringRef>(MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("key %d"), i));
  };
  // Keeps a sliding window of 100 entries: at i = 100 key 0 goes, at i = 2999 key 2899 goes, and
  // 2900 to 2999 remain. Each call of key() makes a new string, so an entry is found by its text
  // and not by its address.
  for (int i = 0; i < 3000; ++i) {
    MRDictionarySetValue(dictionary, key(i), key(-i));
    if (i >= 100) MRDictionaryRemoveValue(dictionary, key(i - 100));
  }
  EXPECT_EQ(MRDictionaryGetCount(dictionary), 100);
  EXPECT_EQ(MRDictionaryGetValue(dictionary, key(2899)), nullptr);
  for (int i = 2900; i < 3000; ++i) {
    EXPECT_EQ(text(static_cast<MRStringRef>(MRDictionaryGetValue(dictionary, key(i)))), text(key(-i)));
  }
  const Owned<MRDictionaryRef> copy(MRDictionaryCreateCopy(nullptr, dictionary));
  EXPECT_TRUE(MREqual(copy, dictionary));
  // The 39 characters hold the first entry and part of the second, enough to show that the order
  // survived all the removals and the copying.
  EXPECT_EQ(textOf(MRCopyDescription(copy)).substr(0, 39), "{key 2900 = key -2900; key 2901 = key -");
}

TEST(Dictionaries, AVisitorMayChangeTheDictionary) {
  const Owned<MRMutableDictionaryRef> dictionary(MRDictionaryCreateMutable(nullptr, 0, nullptr, nullptr));
  for (int i = 0; i < 10; ++i) MRDictionarySetValue(dictionary, word(i), word(i));
  struct Context {
    MRMutableDictionaryRef dictionary;
    std::string visited;
  } context{dictionary, ""};
  MRDictionaryApply(
      dictionary,
      [](const void* key, const void*, void* context) {
        auto& [dictionary, visited] = *static_cast<Context*>(context);
        const auto number = reinterpret_cast<std::intptr_t>(key);
        visited += std::to_string(number);
        MRDictionaryRemoveValue(dictionary, word(number + 1));
        for (int i = 0; i < 20; ++i) MRDictionarySetValue(dictionary, word(100 * (number + 1) + i), nullptr);
      },
      &context);
  // Visiting 0 removes 1, visiting 2 removes 3, and so on, so removed entries are skipped. The
  // added keys, 100 to 119 for the first visit, are not visited. Five old entries and 5 * 20 new
  // ones make 105.
  EXPECT_EQ(context.visited, "02468");
  EXPECT_EQ(MRDictionaryGetCount(dictionary), 105);
}

}  // namespace
