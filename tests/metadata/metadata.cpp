/*
 * Checks metadata items of movies, tracks and media in the storage formats 'mdta', 'tnrs' and
 * 'udta'. A fixture gives its tests a new movie with its metadata object, and its helpers turn
 * values and error numbers into one string, so that a single comparison covers what was found and
 * how the search ended. The formats 'tnrs' and 'udta' share the movie's user data, so several
 * tests change that list directly and then look through the metadata object, or the other way
 * round. Further tests cover failing memory, threads, damaged input and objects that outlive their
 * movie.
 */
#include "kinemo/metadata.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <utility>

#include "host/mirel/mirel.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"
#include "metadata/metadata.h"
#include "metadata/text_codes.h"
#include "tests/support/bytes.h"

namespace {

// A movie and its metadata.
class MetaData : public testing::Test {
 protected:
  MetaData() {
    EnterMovies();
    movie_ = NewMovie(0);
    EXPECT_EQ(KMCopyMovieMetaData(movie_, &metaData_), noErr);
  }
  // A test that disposes of the movie itself must leave null in movie_, or it would be disposed of
  // twice. The metadata may therefore be released before or after its movie goes.
  ~MetaData() override {
    KMMetaDataRelease(metaData_);
    if (movie_) DisposeMovie(movie_);
    ExitMovies();
  }

  // The key may be a string or a four-character code; bytesOfKey picks the bytes. A failure is
  // recorded but does not end the test, so the item returned is of use only if the call succeeded.
  template <typename Key>
  KMMetaDataItem add(OSType storageFormat, OSType keyFormat, Key key, const std::string& value,
                     std::uint32_t dataType = metaDataUTF8) {
    const std::string bytes = bytesOfKey(key);
    KMMetaDataItem item = 0;
    const OSErr error = KMMetaDataAddItem(metaData_, storageFormat, keyFormat, bytes.data(),
                                          static_cast<std::uint32_t>(bytes.size()), value.data(),
                                          static_cast<std::uint32_t>(value.size()), dataType, &item);
    EXPECT_EQ(error, noErr) << value;
    return item;
  }

  // An error comes back as its number in text, so "-2174" can be compared like a value. Keep
  // values to at most 100 bytes: a text cut to the buffer still reports its full size, and the
  // string is built from that size.
  std::string value(KMMetaDataItem item) const {
    char buffer[100] = {};
    std::uint32_t size = 0;
    const OSErr error = KMMetaDataGetItemValue(metaData_, item, buffer, sizeof buffer, &size);
    return error == noErr ? std::string(buffer, size) : std::to_string(error);
  }
  // The values of all items with a key, and what ends the search.
  template <typename Key>
  std::string all(OSType storageFormat, OSType keyFormat, Key key) const {
    const std::string bytes = bytesOfKey(key);
    const auto size = static_cast<std::uint32_t>(bytes.size());
    std::string text;
    KMMetaDataItem item = 0;
    OSErr error = noErr;
    // The search starts from item 0, and each item found is where the next step goes on. An empty
    // key is passed as null with size 0 and matches any key. Two items and the usual end read "one
    // two -2177".
    while ((error = KMMetaDataGetNextItem(metaData_, storageFormat, item, keyFormat,
                                          size ? bytes.data() : nullptr, size, &item)) == noErr) {
      text += value(item) + " ";
    }
    return text + std::to_string(error);
  }
  std::string all(OSType storageFormat = 0) const { return all(storageFormat, 0, ""); }
  template <typename Key>
  std::uint32_t count(OSType storageFormat, OSType keyFormat, Key key) const {
    const std::string bytes = bytesOfKey(key);
    // Starts at 99 so that a call that sets nothing is not taken for a count of 0.
    std::uint32_t count = 99;
    KMMetaDataGetItemCountWithKey(metaData_, storageFormat, keyFormat, bytes.data(),
                                  static_cast<std::uint32_t>(bytes.size()), &count);
    return count;
  }

  static std::string bytesOfKey(const char* key) { return key; }
  // Gives the code's bytes as they lie in memory, because the calls take a pointer to an OSType
  // and not its letters in reading order.
  static std::string bytesOfKey(OSType key) { return {reinterpret_cast<const char*>(&key), sizeof key}; }
  // A literal such as 'name' is an int in C++ and arrives here.
  static std::string bytesOfKey(int key) { return bytesOfKey(static_cast<OSType>(key)); }

  Movie movie_;
  // Some tests put another object here for a while so that the helpers work on it. Whatever is
  // here at the end is released by the destructor, so the test has to release the other one.
  KMMetaDataContext metaData_ = nullptr;
};

}  // namespace

TEST_F(MetaData, OneKeyFindsItemsInEveryStorageFormat) {
  ClearMovieChanged(movie_);
  EXPECT_EQ(all(), "-2177");
  // As long as there are no items, even an unknown key simply ends the search with -2177; further
  // down the same search gives -2179.
  EXPECT_EQ(all('mdta', 'mdta', "unknown"), "-2177");
  EXPECT_EQ(count('mdta', 'comn', 'name'), 0u);
  EXPECT_FALSE(HasMovieChanged(movie_)) << "looking changes nothing";
  add('udta', 'comn', 'name', "user");
  add('udta', 'udta', 'abcd', "data");
  add('tnrs', 'comn', 'name', "tunara");
  add('tnrs', 'tnlk', "com.example", "long");
  add('mdta', 'comn', 'name', "first");
  add('mdta', 'mdta', "velmar.kinemo.displayname", "second");
  add('mdta', 'udta', 'abcd', "code");

  // Storage format 0 searches 'mdta', then 'tnrs', then 'udta', whatever the order of adding:
  // "user" was added first and is found last. The common key 'name' also finds the item added
  // under the long display name.
  EXPECT_EQ(all(0, 'comn', 'name'), "first second tunara user -2177");
  EXPECT_EQ(all(), "first second code tunara long user data -2177");
  EXPECT_EQ(all('mdta', 'udta', 'abcd'), "code -2177");
  EXPECT_EQ(all('mdta', 'mdta', "unknown"), "-2179");
  EXPECT_EQ(all('tnrs', 'tnlk', "com.example"), "long -2177");
  EXPECT_EQ(all('tnrs', 'tnsk', "\251nam"_code), "tunara -2177");
  EXPECT_EQ(all('udta', 'udta', "\251nam"_code), "user -2177");
  EXPECT_EQ(all('udta', 'comn', 'year'), "-2177");
  // A key format that the storage format does not take gives -2176, while an unknown storage
  // format gives -2175.
  EXPECT_EQ(all('udta', 'tnsk', 'abcd'), "-2176");
  EXPECT_EQ(all('tnrs', 'mdta', 'abcd'), "-2176");
  EXPECT_EQ(all('xxxx'), "-2175");
  // A common key has four bytes; "abc" has three and is refused in every format.
  for (const OSType format : {'mdta', 'tnrs', 'udta'}) EXPECT_EQ(all(format, 'comn', "abc"), "-50") << format;

  EXPECT_EQ(count(0, 'comn', 'name'), 4u);
  EXPECT_EQ(count(0, 0, ""), 7u);
  EXPECT_EQ(count('udta', 'comn', 'year'), 0u);

  const OSType key = 'name';
  // Searching accepts storage format 0 for all formats, but removing does not, so each format is
  // named in turn.
  for (const OSType format : {'mdta', 'tnrs', 'udta'}) {
    EXPECT_EQ(KMMetaDataRemoveItemsWithKey(metaData_, format, 'comn', &key, sizeof key), noErr);
  }
  EXPECT_EQ(all(), "code long data -2177");
  EXPECT_EQ(KMMetaDataRemoveItemsWithKey(metaData_, 0, 'comn', &key, sizeof key), badStorageFormat);
  // A null key removes whatever has the given key format, and key format 0 below removes
  // everything in the storage format.
  EXPECT_EQ(KMMetaDataRemoveItemsWithKey(metaData_, 'tnrs', 'tnlk', nullptr, 0), noErr);
  EXPECT_EQ(KMMetaDataRemoveItemsWithKey(metaData_, 'udta', 0, nullptr, 0), noErr);
  EXPECT_EQ(KMMetaDataRemoveItemsWithKey(metaData_, 'mdta', 0, nullptr, 0), noErr);
  EXPECT_EQ(all(), "-2177");
}

TEST_F(MetaData, ItemsAreChangedAndRemoved) {
  for (const OSType format : {'mdta', 'tnrs', 'udta'}) {
    const KMMetaDataItem first = add(format, 'comn', 'name', "one");
    const KMMetaDataItem second = add(format, 'comn', 'cmmt', "two");
    ClearMovieChanged(movie_);
    EXPECT_EQ(KMMetaDataSetItem(metaData_, first, "three", 5, metaDataUTF8), noErr);
    EXPECT_TRUE(HasMovieChanged(movie_)) << format;
    EXPECT_EQ(value(first), "three");
    EXPECT_EQ(value(second), "two");
    EXPECT_EQ(KMMetaDataRemoveItem(metaData_, first), noErr);
    EXPECT_EQ(all(format), "two -2177");
    // The old reference must not slide on to the item that has moved up into the freed place.
    EXPECT_NE(value(first), "two");
  }
  EXPECT_EQ(value(0), "-2174");
  // The bits above the lower 32 select the storage format: a 4 there gives the same -2175 as the
  // unknown format 'xxxx'.
  EXPECT_EQ(value(KMMetaDataItem{4} << 32 | 1), "-2175");

  const KMMetaDataItem room = add('mdta', 'comn', 'name', "abc");
  // Null data with a size changes only the length: "abc" keeps its three bytes and gets two zeros
  // to make five.
  EXPECT_EQ(KMMetaDataSetItem(metaData_, room, nullptr, 5, metaDataBytes), noErr);
  EXPECT_EQ(value(room), std::string("abc\0\0", 5));

  char buffer[3] = "xx";
  std::uint32_t size = 0;
  const KMMetaDataItem named = add('mdta', 'comn', 'name', "long");
  // A text that does not fit is cut without an error, and size gives the full length: two bytes of
  // "long" arrive, but size is 4. The buffer's third byte stays zero and ends the string for the
  // comparison.
  EXPECT_EQ(KMMetaDataGetItemValue(metaData_, named, buffer, 2, &size), noErr);
  EXPECT_STREQ(buffer, "lo");
  EXPECT_EQ(size, 4u);
  // This value is not cut to fit: a buffer that is too small is an error here.
  const KMMetaDataItem bytes = add('udta', 'udta', 'abcd', "long");
  EXPECT_EQ(KMMetaDataGetItemValue(metaData_, bytes, buffer, 2, &size), bufferTooSmall);
}

TEST_F(MetaData, TextsOfUserDataSayWhatTheyAre) {
  const KMMetaDataItem item = add('udta', 'comn', 'name', "plain", metaDataText);
  const auto dataType = [&] {
    std::uint32_t type = 0;
    KMMetaDataGetItemProperty(metaData_, item, 'mdit', 'dtyp', sizeof type, &type, nullptr);
    return type;
  };
  const std::string wide("\0a\0b", 4), wider("\0a\x4\x11", 4);  // the second has a letter that Roman lacks
  // The bytes are big-endian UTF-16 for "ab". Roman has both letters, so the item is kept as plain
  // text and reads back as two bytes.
  EXPECT_EQ(KMMetaDataSetItem(metaData_, item, wide.data(), 4, metaDataUTF16), noErr);
  EXPECT_EQ(dataType(), metaDataText);
  EXPECT_EQ(value(item), "ab");
  EXPECT_EQ(KMMetaDataSetItem(metaData_, item, wider.data(), 4, metaDataUTF16), noErr);
  EXPECT_EQ(dataType(), metaDataUTF8) << "other programs read no other Unicode here";
  EXPECT_EQ(all('udta'), "aБ -2177") << "in place of the other";
}

TEST_F(MetaData, ChangingATextLeavesTheOthersAlone) {
  constexpr OSType name = "\251nam"_code;
  constexpr std::int16_t german = 13 + (5 << 5) + (4 << 10);
  // The language decides how stored bytes are read: under 0 the byte A9 is ©, under 32767 the byte
  // E9 is é, and the packed language keeps Unicode, so both columns are equal there.
  const struct {
    std::int16_t language;
    const char *stored, *text;
  } texts[] = {{0, "\xA9 1999", "© 1999"}, {german, "Käse", "Käse"}, {32767, "caf\xE9", "café"}};
  // One byte and 35000 letters of two bytes make 70001 bytes of UTF-8, more than a 16 bit length
  // can count.
  const std::string tooLong = [] {
    std::string text = "a";
    while (text.size() < 70000) text += "é";
    return text;
  }();

  const UserData list = GetMovieUserData(movie_);
  // The loop runs place + 1 times, because the step from item 0 leads to the first item.
  const auto itemAt = [&](int place) {
    KMMetaDataItem item = 0;
    for (int i = 0; i <= place; ++i) KMMetaDataGetNextItem(metaData_, 'udta', item, 0, nullptr, 0, &item);
    return item;
  };
  // Goes through a string object and asks for UTF-8, so texts compare equal however they are
  // stored, whereas value() gives the bytes as the call returns them. The copied object has to be
  // released here.
  const auto textOf = [&](KMMetaDataItem item) -> std::string {
    MRTypeRef text = nullptr;
    const OSErr error = KMMetaDataCopyItemValueAsMRType(metaData_, &item, &text);
    if (error != noErr) return std::to_string(error);
    char buffer[100] = "";
    MRStringGetCString(static_cast<MRStringRef>(text), buffer, sizeof buffer, encodingUTF8);
    MRRelease(text);
    return buffer;
  };
  const auto localeOf = [&](KMMetaDataItem item) {
    char locale[16] = "";
    KMMetaDataGetItemProperty(metaData_, item, 'mdit', 'loc ', sizeof locale, locale, nullptr);
    return std::string(locale);
  };
  const auto change = [&](KMMetaDataItem item, const std::string& text) {
    return KMMetaDataSetItem(metaData_, item, text.data(), static_cast<std::uint32_t>(text.size()),
                             metaDataUTF8);
  };

  for (std::size_t subject = 0; subject < std::size(texts); ++subject) {
    RemoveUserData(list, name, 1);
    KMMetaDataItem items[3]{};
    // AddUserDataText at index 1 puts each text in front of the earlier ones. Adding from last to
    // first therefore makes items[i] belong to texts[i].
    for (auto text = std::rbegin(texts); text != std::rend(texts); ++text)
      AddUserDataText(list, handleOf(text->stored), name, 1, text->language);
    for (int i = 0; i < 3; ++i) items[i] = itemAt(i);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(textOf(items[i]), texts[i].text);
    // This reference is taken once and must lead to the same text through all the changes below,
    // even when its encoding or language changes.
    const KMMetaDataItem item = items[subject];
    const std::string locale = localeOf(item);

    EXPECT_EQ(change(item, "Fuß"), noErr);
    EXPECT_EQ(textOf(item), "Fuß");
    EXPECT_EQ(localeOf(item), locale);
    EXPECT_EQ(change(item, "ąß"), noErr) << "Roman lacks the first letter";
    EXPECT_EQ(textOf(item), "ąß");
    // A refused change must leave the previous text in place, not an empty or shortened one.
    EXPECT_EQ(change(item, tooLong), badMetaDataValue);
    EXPECT_EQ(textOf(item), "ąß");
    for (const char* other : {"bs", "fr"}) {
      // The size 3 counts two letters and the ending zero.
      EXPECT_EQ(KMMetaDataSetItemProperty(metaData_, item, 'mdit', 'loc ', 3, other), noErr);
      EXPECT_EQ(textOf(item), "ąß");
      EXPECT_EQ(localeOf(item), other);
    }
    // Takes the language of the next text, which is in use already: subject 2 asks for language 0,
    // that of the first text. Even where this is accepted, it must not replace the other text, as
    // the loop below checks.
    const std::int16_t taken = texts[(subject + 1) % 3].language;
    EXPECT_EQ(KMMetaDataSetItemProperty(metaData_, item, 'mdit', 'lang', 2, &taken),
              isClassicCode(taken) ? noErr : badMetaDataValue);
    for (std::size_t i = 0; i < 3; ++i) {
      if (i == subject) continue;
      EXPECT_EQ(textOf(items[i]), texts[i].text) << i << " after changes to " << subject;
    }
  }
}

TEST_F(MetaData, EachTextIsMetOnceByWhoChangesThemAll) {
  const UserData list = GetMovieUserData(movie_);
  // The letters follow the languages, 0 being a. Adding 2, 1, 0, each in front, leaves a, b, c
  // under each type.
  for (const OSType type : {"\251nam"_code, "\251cpy"_code}) {
    for (const std::int16_t language : {2, 1, 0})
      AddUserDataText(list, handleOf(std::string(1, static_cast<char>('a' + language))), type, 1, language);
  }
  const auto goThrough = [&](auto change) {
    std::string met;
    KMMetaDataItem item = 0;
    // Six letters are expected; the limit of 20 ends the walk if changed items keep coming up
    // again.
    while (met.size() < 20 && KMMetaDataGetNextItem(metaData_, 'udta', item, 0, nullptr, 0, &item) == noErr) {
      met += value(item);
      change(item);
    }
    return met;
  };
  // Even setting a text to its own value moves it to the front of its type: a b c becomes b a c
  // after the second change and c b a after the third. A walk by position would meet some texts
  // twice and miss others.
  EXPECT_EQ(goThrough([&](KMMetaDataItem item) {
              EXPECT_EQ(KMMetaDataSetItem(metaData_, item, value(item).data(), 1, metaDataText), noErr);
            }),
            "abcabc");
  EXPECT_EQ(all('udta'), "c b a c b a -2177") << "what was changed last comes first";
  std::int16_t language = 100;
  // The six texts get 101 to 106, so no new language equals another. The walk turns the order
  // round once more, from c b a back to a b c.
  EXPECT_EQ(goThrough([&](KMMetaDataItem item) {
              ++language;
              EXPECT_EQ(KMMetaDataSetItemProperty(metaData_, item, 'mdit', 'lang', 2, &language), noErr);
            }),
            "cbacba");
  EXPECT_EQ(all('udta'), "a b c a b c -2177");
}

TEST_F(MetaData, ShortMemoryLeavesNoHalfItems) {
  const OSType key = 'name';
  const std::string text(5000, 'x');
  for (const OSType format : {'mdta', 'tnrs', 'udta'}) {
    // Each round moves the failure further into the call, until the call gets through without one.
    // Every failed round must leave a count of 0, or the next round would start with a leftover
    // item.
    for (int n = 1;; ++n) {
      OSErr error = noErr;
      bool isShort = false;
      {
        // The failure object lives only in this block, so it is gone before the checks; happened()
        // has to be asked before that.
        const MemoryFailure failure(n);
        error = KMMetaDataAddItem(metaData_, format, 'comn', &key, sizeof key, text.data(), 5000, 1, nullptr);
        isShort = failure.happened();
      }
      EXPECT_EQ(error, isShort ? memFullErr : noErr) << format << " " << n;
      EXPECT_EQ(count(format, 'comn', 'name'), isShort ? 0u : 1u) << format << " " << n;
      if (!isShort) break;
    }
  }
}

TEST_F(MetaData, TextsInUserDataAreItemsByThemselves) {
  const UserData list = GetMovieUserData(movie_);
  constexpr OSType name = "\251nam"_code;
  // All three go to index 1, so they are texts with different languages inside one user data item.
  // Each goes in front of the last, hence "c b a" below.
  for (const auto& [text, index, language] : {std::tuple{"a", 1, 32767}, {"b", 1, 0}, {"c", 1, 5}}) {
    EXPECT_EQ(AddUserDataText(list, handleOf(text), name, index, static_cast<std::int16_t>(language)), noErr);
  }
  const OwnedHandle none = handleOf("");
  // An item without bytes holds no text, so it does not show up in the list or the count below.
  // The one after it is written by hand: length 1, language 2, then the letter.
  EXPECT_EQ(AddUserData(list, none, name), noErr);
  EXPECT_EQ(
      AddUserData(list, handleOf(bigEndian<std::uint16_t>(1) + bigEndian<std::uint16_t>(2) + "d"), name),
      noErr);
  EXPECT_EQ(all('udta'), "c b a d -2177");
  EXPECT_EQ(all('udta', 'comn', 'name'), "c b a d -2177");
  EXPECT_EQ(count('udta', 'comn', 'name'), 4u);

  // The one without a language is not just any.
  KMMetaDataItem item = 0;
  KMMetaDataGetNextItem(metaData_, 'udta', 0, 0, nullptr, 0, &item);
  KMMetaDataGetNextItem(metaData_, 'udta', item, 0, nullptr, 0, &item);
  KMMetaDataGetNextItem(metaData_, 'udta', item, 0, nullptr, 0, &item);
  // The walk has reached "a", the text with language 32767. Removing it must not hit "c", which is
  // merely the first text there.
  EXPECT_EQ(KMMetaDataRemoveItem(metaData_, item), noErr);
  EXPECT_EQ(all('udta'), "c b d -2177");

  const OSType key = name;
  EXPECT_EQ(KMMetaDataAddItem(metaData_, 'udta', 'udta', &key, 4, "x", 1, 4, nullptr), paramErr);
  EXPECT_EQ(KMMetaDataAddItem(metaData_, 'udta', 'udta', nullptr, 0, "x", 1, 1, nullptr), paramErr);
  const OSType other = 'abcd';
  // 255 items of one type are the limit; the next one is refused.
  for (int i = 0; i < 255; ++i) add('udta', 'udta', 'abcd', "x");
  EXPECT_EQ(KMMetaDataAddItem(metaData_, 'udta', 'udta', &other, 4, "x", 1, 1, nullptr), badMetaData);
}

// Whoever holds one item does not change another when one before it goes.
TEST_F(MetaData, ReferencesToUserDataStayWithTheirItems) {
  const KMMetaDataItem first = add('udta', 'udta', 'abcd', "one"),
                       second = add('udta', 'udta', 'abcd', "two"),
                       third = add('udta', 'udta', 'abcd', "three"),
                       other = add('udta', 'udta', 'efgh', "four");
  // This moves "two" and "three" up by one in the user data. A reference made only of type and
  // index would now lead to the neighbour.
  EXPECT_EQ(KMMetaDataRemoveItem(metaData_, first), noErr);
  EXPECT_EQ(value(second) + value(third) + value(other), "twothreefour");
  EXPECT_EQ(KMMetaDataSetItem(metaData_, second, "2", 1, metaDataUTF8), noErr);
  EXPECT_EQ(all('udta'), "2 three four -2177");
  // The reference to a removed item stays invalid, although there is an item of that type in first
  // place again.
  EXPECT_EQ(KMMetaDataRemoveItem(metaData_, first), badMetaDataItem);
  const OSType key = 'abcd';
  EXPECT_EQ(KMMetaDataRemoveItemsWithKey(metaData_, 'udta', 'udta', &key, sizeof key), noErr);
  EXPECT_EQ(value(second) + value(other), "-2174four");
}

// Some files have one key again and again: reading takes time in proportion to their size.
TEST_F(MetaData, OfManyEqualKeysIsReadAtOnce) {
  constexpr std::uint32_t count = 100'000;
  const auto zeros = [](std::size_t size) { return std::string(size, '\0'); };
  // Builds the whole structure by hand. Each key entry is its own size, 9, made of four bytes for
  // the size, four for "mdta" and one for "k". Each item's atom type is the number of its key,
  // counted from 1.
  std::string keys = zeros(4) + bigEndian(count), items;
  for (std::uint32_t i = 1; i <= count; ++i) {
    keys += bigEndian(9u) + "mdtak";
    items += atom(i, atom('data', bigEndian(1u) + zeros(4) + "x"));
  }
  const std::string bytes =
      atom('meta', atom('hdlr', zeros(8) + "mdta" + zeros(12)) + atom('keys', keys) + atom('ilst', items));
  KMMetaDataContext many = nullptr;
  ASSERT_EQ(KMMetaDataCreateFromBuffer(bytes.data(), static_cast<std::uint32_t>(bytes.size()), &many), noErr);
  // No time is measured, so a slow search shows only in how long the test runs. Starting from the
  // front for each step would take about 100,000 × 100,000 / 2, or five billion, steps.
  KMMetaDataItem item = 0;
  std::uint32_t found = 0;
  while (KMMetaDataGetNextItem(many, 'mdta', item, 'mdta', "k", 1, &item) == noErr) ++found;
  EXPECT_EQ(found, count);
  KMMetaDataRelease(many);
}

TEST_F(MetaData, TunaraItemsAreAnItemOfTheUserData) {
  const UserData list = GetMovieUserData(movie_);
  EXPECT_EQ(CountUserDataType(list, 'meta'), 0);
  add('tnrs', 'comn', 'name', "one");
  EXPECT_EQ(CountUserDataType(list, 'meta'), 1);
  const std::string zero(4, '\0');
  // The expected bytes of the 'meta' item: four zeros, a handler atom and the list. For "one" the
  // data atom has 8 + 8 + 3 = 19 bytes, the name around it 27 and the list 35; with 4 zeros and 32
  // for the handler that makes 71.
  const auto stored = [&](const std::string& text) {
    return zero + atom('hdlr', zero + zero + bigEndian(OSType{'mdir'}) + zero + zero + zero) +
           atom('ilst', atom("\251nam"_code, atom('data', bigEndian(1u) + zero + text)));
  };
  const OwnedHandle data = handleOf("");
  EXPECT_EQ(GetUserData(list, data, 'meta', 1), noErr);
  EXPECT_EQ(contentsOf(data), stored("one"));

  Movie copy = NewMovie(0);
  EXPECT_EQ(RemoveUserData(list, 'meta', 1), noErr);
  // Nothing reads 'meta' between this and the copy, so the copy itself has to see to it that the
  // new item is in the user data.
  add('tnrs', 'comn', 'name', "one");
  EXPECT_EQ(CopyMovieUserData(movie_, copy, 'merg'), noErr);
  EXPECT_EQ(CountUserDataType(GetMovieUserData(copy), 'meta'), 1) << "also when nobody asked for it yet";
  DisposeMovie(copy);

  // What is changed in the user data wins.
  add('tnrs', 'comn', 'cmmt', "lost");
  const std::string other = stored("two");
  EXPECT_EQ(RemoveUserData(list, 'meta', 1), noErr);
  EXPECT_EQ(AddUserData(list, handleOf(other), 'meta'), noErr);
  EXPECT_EQ(all('tnrs'), "two -2177");
  // Syncing must not write the older items, "lost" among them, over the 'meta' that was put in
  // directly. The bytes have to stay exactly as given.
  EXPECT_EQ(KMMetaDataPrivTunaraSyncToUserData(metaData_), noErr);
  EXPECT_EQ(GetUserData(list, data, 'meta', 1), noErr);
  EXPECT_EQ(contentsOf(data), other);

  // Three bytes cannot hold the structure. The search reports -2173 and not -2177, which would
  // look like an empty list.
  EXPECT_EQ(SetUserDataItem(list, "abc", 3, 'meta', 1), noErr);
  EXPECT_EQ(all('tnrs'), "-2173");
}

TEST_F(MetaData, IsStoredAndCopiedWithItsMovie) {
  Track track = NewMovieTrack(movie_, 0, 0, 0);
  Media media = NewTrackMedia(track, 'vide', 600, nullptr, 0);
  add('mdta', 'comn', 'name', "movie");
  add('tnrs', 'comn', 'cmmt', "tunara");
  KMMetaDataContext others[2] = {};
  EXPECT_EQ(KMCopyTrackMetaData(track, &others[0]), noErr);
  EXPECT_EQ(KMCopyMediaMetaData(media, &others[1]), noErr);
  // The objects are released right after the items are added. The items stay with the track and
  // the media, as the copies further down show.
  for (KMMetaDataContext other : others) {
    EXPECT_EQ(KMMetaDataAddItem(other, 'mdta', 'mdta', "key", 3, "part", 4, 1, nullptr), noErr);
    KMMetaDataRelease(other);
  }
  const OwnedHandle stored = handleOf("");
  ASSERT_EQ(PutMovieIntoHandle(movie_, stored), noErr);
  // The first copy is stored and read back, the second gets its settings straight from the movie;
  // both must carry the same items.
  Movie copies[2] = {nullptr, NewMovie(0)};
  ASSERT_EQ(NewMovieFromHandle(&copies[0], stored, newMovieDontResolveDataRefs, nullptr), noErr);
  ASSERT_EQ(CopyMovieSettings(movie_, copies[1]), noErr);

  // The helpers work on metaData_, so the copies' objects take its place for a while. The
  // fixture's own object is put back at the end for the destructor to release.
  KMMetaDataContext own = metaData_;
  for (Movie copy : copies) {
    EXPECT_EQ(KMCopyMovieMetaData(copy, &metaData_), noErr);
    EXPECT_EQ(all('mdta'), "movie -2177");
    EXPECT_EQ(all('tnrs'), "tunara -2177");
    KMMetaDataRelease(metaData_);
  }
  Track read = GetMovieIndTrack(copies[0], 1);
  // This movie was not read from the stored one, so its track and media are made by hand and given
  // their metadata one by one.
  Track copied = NewMovieTrack(copies[1], 0, 0, 0);
  NewTrackMedia(copied, 'vide', 600, nullptr, 0);
  EXPECT_EQ(copyMetaDataTo(copied, track), noErr);
  EXPECT_EQ(copyMetaDataTo(GetTrackMedia(copied), media), noErr);
  for (Track each : {read, copied}) {
    KMCopyTrackMetaData(each, &others[0]);
    KMCopyMediaMetaData(GetTrackMedia(each), &others[1]);
    for (KMMetaDataContext other : others) {
      metaData_ = other;
      EXPECT_EQ(all(), "part -2177");
      KMMetaDataRelease(other);
    }
  }
  metaData_ = own;
  for (Movie copy : copies) DisposeMovie(copy);
}

TEST_F(MetaData, OfADamagedFilmIsSavedToo) {
  add('mdta', 'comn', 'name', "first");
  add('mdta', 'comn', 'name', "second");
  const OwnedHandle stored = handleOf("");
  ASSERT_EQ(PutMovieIntoHandle(movie_, stored), noErr);
  // The search finds the atom's type. After its four letters come four bytes of version and flags,
  // then a big-endian count in bytes 8 to 11. Writing 9 to byte 11, the lowest, claims nine keys.
  const std::size_t keys = contentsOf(stored).find("keys");
  ASSERT_NE(keys, std::string::npos);
  (*Handle{stored})[keys + 11] = 9;  // how many keys there are
  Movie damaged = nullptr;
  ASSERT_EQ(NewMovieFromHandle(&damaged, stored, 0, nullptr), noErr);
  KMMetaDataContext own = metaData_;
  EXPECT_EQ(KMCopyMovieMetaData(damaged, &metaData_), noErr);
  KMMetaDataItem first = 0;
  EXPECT_EQ(KMMetaDataGetNextItem(metaData_, 'mdta', 0, 0, nullptr, 0, &first), noErr);
  // A change to the damaged metadata comes before saving, and the item that was not removed must
  // still be in the saved bytes.
  EXPECT_EQ(KMMetaDataRemoveItem(metaData_, first), noErr);
  EXPECT_EQ(PutMovieIntoHandle(damaged, stored), noErr);
  EXPECT_NE(contentsOf(stored).find("second"), std::string::npos);
  // Puts the fixture's object back and releases the damaged movie's in one step.
  KMMetaDataRelease(std::exchange(metaData_, own));
  DisposeMovie(damaged);
}

TEST_F(MetaData, AreSavedWholeWhileAnotherThreadChangesThem) {
  const KMMetaDataItem comment = add('mdta', 'comn', 'cmmt', "stays"),
                       title = add('mdta', 'comn', 'name', "x");
  const KMMetaDataItem shown = add('udta', 'comn', 'name', "x");
  std::atomic<bool> isOver = false;
  std::thread other([&] {
    for (std::uint32_t i = 0; !isOver; ++i) {
      // The lengths jump about, 0, 1919, 838 and so on, so the stored data keeps growing and
      // shrinking while the movie is saved. Results are not checked, because the calls go on after
      // the movie has gone.
      const std::string text(i * 7919 % 3000, 'x');
      for (const KMMetaDataItem item : {title, shown})
        KMMetaDataSetItem(metaData_, item, text.data(), static_cast<std::uint32_t>(text.size()),
                          metaDataUTF8);
    }
  });
  const UserData list = GetMovieUserData(movie_);
  for (int i = 0; i < 200; ++i) {
    // The lengths run from 0 to 199 × 13 = 2587. In round 0 the item is empty, and reading it back
    // gives paramErr.
    const std::string own(static_cast<std::size_t>(i * 13), 'y');
    EXPECT_EQ(SetUserDataItem(list, own.data(), static_cast<std::int32_t>(own.size()), 'mine', 1), noErr);
    const OwnedHandle stored = handleOf("");
    ASSERT_EQ(PutMovieIntoHandle(movie_, stored), noErr);
    Movie saved = nullptr;
    ASSERT_EQ(NewMovieFromHandle(&saved, stored, newMovieDontResolveDataRefs, nullptr), noErr) << i;
    KMMetaDataContext read = nullptr;
    KMCopyMovieMetaData(saved, &read);
    const OSType key = 'cmmt';
    KMMetaDataItem item = 0;
    char value[8] = "";
    // The comment stands beside the title that the other thread is changing. It must be found in
    // every saved movie, or the save caught the data half changed.
    EXPECT_EQ(KMMetaDataGetNextItem(read, 'mdta', 0, 'comn', &key, sizeof key, &item), noErr) << i;
    KMMetaDataGetItemValue(read, item, value, sizeof value, nullptr);
    EXPECT_STREQ(value, "stays");
    std::string found(own.size(), '\0');
    EXPECT_EQ(GetUserDataItem(GetMovieUserData(saved), found.data(), static_cast<std::int32_t>(found.size()),
                              'mine', 1),
              i ? noErr : paramErr);
    EXPECT_EQ(found, own);
    KMMetaDataRelease(read);
    DisposeMovie(saved);
  }
  // The other thread goes on when the movie has gone.
  DisposeMovie(std::exchange(movie_, nullptr));
  EXPECT_EQ(value(comment), "-2173");
  // The thread uses locals of this test by reference, so it has to be stopped and joined before
  // they go.
  isOver = true;
  other.join();
}

TEST_F(MetaData, OfATrackIsCopiedWholeWhileAnotherThreadRemovesItems) {
  const Movie other = NewMovie(0);
  const Track track = NewMovieTrack(movie_, 0, 0, 0), copy = NewMovieTrack(other, 0, 0, 0);
  const UserData list = GetTrackUserData(track);
  KMMetaDataContext ofTrack = nullptr;
  EXPECT_EQ(KMCopyTrackMetaData(track, &ofTrack), noErr);
  for (int round = 0; round < 30; ++round) {
    for (OSType type = 'aa00'; type < 'aa00' + 50; ++type) AddUserData(list, handleOf("goes"), type);
    // This item is added after the fifty that go. A copy that walked by index while they vanish
    // could step past it.
    AddUserData(list, handleOf("stays"), 'stay');
    std::atomic<bool> isOver = false;
    std::thread remover([&] {
      for (OSType type = 'aa00'; type < 'aa00' + 50; ++type)
        KMMetaDataRemoveItemsWithKey(ofTrack, 'udta', 'udta', &type, sizeof type);
      isOver = true;
    });
    while (!isOver) {
      // 'rplc' replaces what the copy had, so the count of 'stay' remains 1 however often the loop
      // runs.
      EXPECT_EQ(CopyTrackUserData(track, copy, 'rplc'), noErr);
      EXPECT_EQ(CountUserDataType(GetTrackUserData(copy), 'stay'), 1);
    }
    remover.join();
    // Otherwise the next round would add a second 'stay' and the count would be 2.
    RemoveUserData(list, 'stay', 1);
  }
  KMMetaDataRelease(ofTrack);
  DisposeMovie(other);
}

TEST_F(MetaData, OfTwoTracksIsCopiedInBothDirectionsAtOnce) {
  Track tracks[2];
  KMMetaDataContext objects[2];
  for (int i = 0; i < 2; ++i) {
    tracks[i] = NewMovieTrack(movie_, 0, 0, 0);
    AddUserData(GetTrackUserData(tracks[i]), handleOf("text"), 'test');
    EXPECT_EQ(KMCopyTrackMetaData(tracks[i], &objects[i]), noErr);
  }
  // The two threads copy in opposite directions. If each locked its source and then waited for its
  // target, both could wait for ever. That would show as a test that does not end.
  const auto copy = [](Track from, Track to) {
    for (int round = 0; round < 1000; ++round) EXPECT_EQ(CopyTrackUserData(from, to, 'rplc'), noErr);
  };
  std::thread other(copy, tracks[1], tracks[0]);
  copy(tracks[0], tracks[1]);
  other.join();
  for (KMMetaDataContext each : objects) KMMetaDataRelease(each);
}

TEST_F(MetaData, ObjectsOutliveTheirOwners) {
  KMMetaDataContext again = nullptr;
  EXPECT_EQ(KMCopyMovieMetaData(movie_, &again), noErr);
  // Asking again gives the same object with one more reference, so it needs a release of its own.
  EXPECT_EQ(again, metaData_);
  KMMetaDataRelease(again);
  const KMMetaDataItem item = add('mdta', 'comn', 'name', "x");

  // A copy belongs to nobody.
  KMMetaDataContext copy = nullptr;
  EXPECT_EQ(KMMetaDataNewFromKMMetaData(metaData_, &copy), noErr);
  // Keeps the movie's address as a plain handle to compare with later; movie_ becomes null for the
  // destructor.
  const auto place = reinterpret_cast<Handle>(std::exchange(movie_, nullptr));
  DisposeMovie(reinterpret_cast<Movie>(place));
  EXPECT_EQ(value(item), "-2173");
  EXPECT_EQ(all(), "-2173");
  // Later something else may lie where the movie was.
  OwnedHandle later;
  constexpr Size size = 5000;
  // Makes handles until one lies at the old movie's address. Each is made before the one held so
  // far is let go.
  for (int i = 0; i < 20000 && later != place; ++i) later.reset(NewHandleClear(size));
  ASSERT_EQ(Handle{later}, place);
  EXPECT_EQ(KMMetaDataSetItem(metaData_, item, "new", 3, metaDataUTF8), badMetaData);
  // The handle was cleared, so any byte written through the old object would show here.
  EXPECT_EQ(contentsOf(later), std::string(size, '\0'));
  // From here the helpers read the copy, which still has its item although the movie has gone. The
  // old object is then the one to release.
  std::swap(metaData_, copy);
  EXPECT_EQ(all(), "x -2177");
  KMMetaDataRelease(copy);

  EXPECT_EQ(KMCopyMovieMetaData(nullptr, &copy), invalidMovie);
  // A failed call also clears the result, which still held the old pointer.
  EXPECT_EQ(copy, nullptr);
  EXPECT_EQ(KMMetaDataNewFromBufferWithOwner(nullptr, 0, nullptr, 'moov', 0, &copy), badMetaData);
  EXPECT_EQ(KMMetaDataCreateFromBuffer("short", 5, &copy), badMetaData);
  std::uint32_t count = 0;
  EXPECT_EQ(KMMetaDataGetItemCountWithKey(nullptr, 0, 0, nullptr, 0, &count), badMetaData);
}

TEST_F(MetaData, GivesItsBytes) {
  add('mdta', 'mdta', "key", "value");
  std::uint32_t size = 0;
  // A null buffer asks only for the size.
  EXPECT_EQ(KMMetaDataGetBytes(metaData_, 0, nullptr, &size), noErr);
  std::string bytes(size, 'x');
  // With one byte too few the call still returns noErr but writes nothing, so callers have to
  // compare sizes themselves.
  EXPECT_EQ(KMMetaDataGetBytes(metaData_, size - 1, bytes.data(), nullptr), noErr);
  EXPECT_EQ(bytes, std::string(size, 'x'));
  EXPECT_EQ(KMMetaDataGetBytes(metaData_, size, bytes.data(), nullptr), noErr);
  KMMetaDataContext copy = nullptr;
  EXPECT_EQ(KMMetaDataNewFromBuffer(bytes.data(), size, 0, &copy), noErr);
  std::swap(copy, metaData_);
  EXPECT_EQ(all(), "value -2177");
  KMMetaDataRelease(copy);
}

TEST_F(MetaData, ObjectsHaveProperties) {
  OSType formats[3] = {}, type = 0;
  std::uint32_t size = 0, flags = 0;
  EXPECT_EQ(KMMetaDataGetPropertyInfo(metaData_, 'meta', 'fmts', &type, &size, &flags), noErr);
  EXPECT_EQ(size, 12u);
  EXPECT_EQ(KMMetaDataGetProperty(metaData_, 'meta', 'fmts', 12, formats, nullptr), noErr);
  EXPECT_EQ(formats[1], OSType{'tnrs'});
  EXPECT_EQ(KMMetaDataGetProperty(metaData_, 'meta', 'fmts', 11, formats, nullptr), bufferTooSmall);
  Movie owner = nullptr;
  EXPECT_EQ(KMMetaDataGetProperty(metaData_, 'meta', 'ownr', sizeof owner, &owner, nullptr), noErr);
  EXPECT_EQ(owner, movie_);
  EXPECT_EQ(KMMetaDataSetProperty(metaData_, 'meta', 'ownr', sizeof owner, &owner), propertyIsReadOnly);
  EXPECT_EQ(KMMetaDataSetProperty(metaData_, 'meta', 'xxxx', 0, nullptr), noSuchProperty);

  std::uint32_t room = 20;
  const auto set = [&](OSType format, OSType property, std::uint32_t valueSize) {
    return KMMetaDataSetContainerProperty(metaData_, format, 0, property, valueSize, &room);
  };
  // The value must have exactly the property's size: two bytes for a number of four are refused
  // with 1.
  EXPECT_EQ(set('mdta', 'free', 2), 1);
  EXPECT_EQ(set('mdta', 'free', 4), noErr);
  EXPECT_EQ(set('mdta', 'hndl', 4), propertyIsReadOnly);
  EXPECT_EQ(set('udta', 'free', 4), noSuchProperty);
  EXPECT_EQ(set('xxxx', 'free', 4), badStorageFormat);
  EXPECT_EQ(KMMetaDataGetContainerProperty(metaData_, 'mdta', 0, 'free', 4, &room, nullptr), noErr);
  // The size read back includes the atom's header of 8 bytes: 20 + 8 = 28.
  EXPECT_EQ(room, 28u);
  Handle atom = nullptr;
  EXPECT_EQ(KMMetaDataGetContainerProperty(metaData_, 'mdta', 0, 'hndl', sizeof atom, &atom, nullptr), noErr);
  // The whole atom is its own header of 8, the handler atom of 32 and the free space of 28, so 68
  // bytes.
  EXPECT_EQ(GetHandleSize(atom), 8 + 32 + 28);

  // Starts as true, so that a false afterwards really comes from the call.
  bool hasChanged = true;
  EXPECT_EQ(KMMetaDataGetContainerProperty(metaData_, 'tnrs', 0, 'flus', 1, &hasChanged, nullptr), noErr);
  EXPECT_FALSE(hasChanged);
  add('tnrs', 'comn', 'name', "x");
  EXPECT_EQ(KMMetaDataGetContainerProperty(metaData_, 'tnrs', 0, 'flus', 1, &hasChanged, nullptr), noErr);
  EXPECT_TRUE(hasChanged);
}

TEST(MetaDataThreads, ShareAnObject) {
  KMMetaDataContext metaData = nullptr;
  ASSERT_EQ(KMMetaDataNew(&metaData), noErr);
  // Both threads add 50 items under the same key. If two additions got in each other's way, the
  // count would fall short of 100.
  const auto addItems = [&] {
    for (int i = 0; i < 50; ++i) {
      EXPECT_EQ(KMMetaDataAddItem(metaData, 'mdta', 'mdta', "key", 3, "value", 5, 1, nullptr), noErr);
    }
  };
  std::thread other(addItems);
  addItems();
  other.join();
  std::uint32_t count = 0;
  EXPECT_EQ(KMMetaDataGetItemCountWithKey(metaData, 'mdta', 'mdta', "key", 3, &count), noErr);
  EXPECT_EQ(count, 100u);
  KMMetaDataRelease(metaData);
}
