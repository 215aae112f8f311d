/*
 * Puts lists of typed items through adding, replacing, removing, copying, storing and reading
 * back. A small wrapper owns each free list and turns items, or the error number of a failed read,
 * into text, so that a whole list is compared as one string grouped by type. The random test keeps
 * a plain vector beside each list as the model to compare with. Lists of a movie or track come
 * from their owner, and the test that uses them enters the library first.
 */
#include "kinemo/user_data.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "host/memory.h"
#include "host/testing/memory.h"
#include "kinemo/kinemo.h"
#include "metadata/user_data.h"
#include "metadata/user_data_text.h"
#include "tests/support/bytes.h"

namespace {

// A list that belongs to nobody.
class List {
 public:
  explicit List(Handle items = nullptr) { EXPECT_EQ(NewUserDataFromHandle(items, &list_), noErr); }
  ~List() { DisposeUserData(list_); }
  operator UserData() const { return list_; }

  void add(OSType type, const std::string& bytes) {
    const OwnedHandle data = handleOf(bytes);
    EXPECT_EQ(AddUserData(list_, data, type), noErr);
  }
  std::string item(OSType type, std::int32_t index) const {
    const OwnedHandle data(NewHandle(0));
    if (const OSErr error = GetUserData(list_, data, type, index)) return std::to_string(error);
    return contentsOf(data);
  }
  // All types with their items, in the order of the list.
  std::string all() const {
    std::string text;
    // Zero both starts the walk and ends it. A type comes once, at the place of its first item, so
    // abcd, efgh, abcd reads as both abcd items and then efgh.
    for (OSType type = GetNextUserDataType(list_, 0); type; type = GetNextUserDataType(list_, type)) {
      for (std::int32_t i = 1; i <= CountUserDataType(list_, type); ++i) text += item(type, i) + " ";
    }
    return text;
  }

 private:
  UserData list_ = nullptr;
};

struct Library {
  Library() { EnterMovies(); }
  ~Library() { ExitMovies(); }
};

}  // namespace

TEST(UserData, KeepsItemsInOrder) {
  List list;
  EXPECT_EQ(list.all(), "");
  list.add('abcd', "one");
  list.add('efgh', "two");
  list.add('abcd', "three");
  EXPECT_EQ(list.all(), "one three two ");
  EXPECT_EQ(list.item('abcd', 0), "-2026");
  EXPECT_EQ(list.item('abcd', 3), "-2026");

  List copy;
  copy.add('old ', "old");
  bool happened = true;
  // Lets the first memory request fail, then the second, and so on, until a copy gets through
  // without reaching the failing one. The check at the top of each round proves that the failed
  // copy before it left the old contents whole.
  for (int n = 1; happened; ++n) {
    EXPECT_EQ(copy.all(), "old ");
    const MemoryFailure failure(n);
    const OSErr error = CopyUserData(list, copy, 'rplc');
    happened = failure.happened();
    EXPECT_EQ(error, happened ? memFullErr : noErr) << "request " << n;
  }
  EXPECT_EQ(copy.all(), "one three two ");
  EXPECT_EQ(CopyUserData(list, copy, 'merg'), noErr);
  EXPECT_EQ(copy.all(), "one three one three two two ");

  // An item that takes another size leaves the ones behind it as they are.
  EXPECT_EQ(SetUserDataItem(list, "1", 1, 'abcd', 0), noErr);
  EXPECT_EQ(SetUserDataItem(list, "a longer text", 13, 'efgh', 1), noErr);
  // Index 1 of an absent type adds the item; index 2 is refused even though one item is there by
  // then.
  EXPECT_EQ(SetUserDataItem(list, "new", 3, 'new ', 1), noErr);
  EXPECT_EQ(SetUserDataItem(list, "new", 3, 'new ', 2), userDataNotFound);
  EXPECT_EQ(list.all(), "1 three a longer text new ");
  char bytes[4] = {};
  // The size has to match the item: 4 bytes of room for a 3-byte item is an error. The fourth byte
  // stays zero and ends the string.
  EXPECT_EQ(GetUserDataItem(list, bytes, 4, 'new ', 0), paramErr);
  EXPECT_EQ(GetUserDataItem(list, bytes, 3, 'new ', 0), noErr);
  EXPECT_STREQ(bytes, "new");
  EXPECT_EQ(RemoveUserData(list, 'abcd', 1), noErr);
  EXPECT_EQ(list.all(), "a longer text three new ");

  const OwnedHandle stored(NewHandle(0));
  EXPECT_EQ(PutUserDataIntoHandle(list, stored), noErr);
  EXPECT_EQ(List(stored).all(), list.all());
}

// Where their items lie is remembered from one question to the next, for two lists at a time.
TEST(UserData, LongListsKeepItemsInOrder) {
  using Items = std::vector<std::pair<OSType, std::string>>;
  constexpr int typeCount = 40;
  std::mt19937 random(1);
  const auto below = [&](std::size_t end) { return random() % end; };
  // One list more than is remembered, so switching between them makes remembered places give way.
  List lists[3];
  Items expected[3];
  const auto ofType = [](const Items& items, OSType type) {
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < items.size(); ++i) {
      if (items[i].first == type) places.push_back(i);
    }
    return places;
  };
  for (int step = 0; step < 6000; ++step) {
    const std::size_t which = below(3);
    List& list = lists[which];
    Items& items = expected[which];
    const OSType type = 'a000' + static_cast<OSType>(below(typeCount));
    const std::vector<std::size_t> places = ofType(items, type);
    const std::size_t index = places.empty() ? 0 : below(places.size());
    const std::string bytes(below(20) + 1, static_cast<char>('a' + step % 26));
    // 0 to 2 add, 3 replaces, 4 to 6 look up and 7 to 9 remove. Removal is drawn only above 400
    // items, so a list first grows long and then stays near that length.
    const std::size_t what = below(items.size() > 400 ? 10 : 7);
    if (what < 3) {
      list.add(type, bytes);
      items.emplace_back(type, bytes);
    } else if (places.empty()) {
      ASSERT_EQ(list.item(type, 1), "-2026");
    } else if (what == 3) {
      ASSERT_EQ(SetUserDataItem(list, bytes.data(), static_cast<std::int32_t>(bytes.size()), type,
                                static_cast<std::int32_t>(index) + 1),
                noErr);
      items[places[index]].second = bytes;
    } else if (what < 7) {
      ASSERT_EQ(CountUserDataType(list, type), static_cast<std::int16_t>(places.size())) << step;
      ASSERT_EQ(list.item(type, static_cast<std::int32_t>(index) + 1), items[places[index]].second) << step;
    } else {
      ASSERT_EQ(RemoveUserData(list, type, static_cast<std::int32_t>(index) + 1), noErr);
      items.erase(items.begin() + static_cast<std::ptrdiff_t>(places[index]));
    }
  }
  for (int i = 0; i < 3; ++i) {
    std::string all;
    std::vector<OSType> types;
    for (const auto& [type, bytes] : expected[i]) {
      // Rebuilds the grouping of List::all: a type is written out whole at its first item and
      // passed over afterwards.
      if (std::ranges::count(types, type) > 0) continue;
      types.push_back(type);
      for (const std::size_t place : ofType(expected[i], type)) all += expected[i][place].second + " ";
    }
    EXPECT_EQ(lists[i].all(), all);
    const List copy;
    EXPECT_EQ(CopyUserData(lists[i], copy, 'rplc'), noErr);
    EXPECT_EQ(copy.all(), all);
  }
}

TEST(UserData, EndsAtAnItemThatDoesNotFit) {
  // An item is four bytes of size, four of type and then its data, the size counting all of them:
  // 9 for one byte of data. Byte 12 is the low byte of the second size. From the start of that
  // item 18 bytes remain, so 255 and 20 reach past the end, while 7 is less than the 8 of size and
  // type.
  const char items[] = "\0\0\0\x09good1\0\0\0\xFFlong2\0\0\0\x09hidd3";
  for (const char size : {'\xFF', '\x14', '\x07', '\0'}) {
    std::string bytes(items, sizeof items - 1);
    bytes[12] = size;
    List list(handleOf(bytes));
    EXPECT_EQ(list.all(), "1 ") << int{size};
    list.add('new ', "4");
    EXPECT_EQ(list.all(), "1 4 ") << int{size};
  }
}

TEST(UserData, TellsItsOwnerOfChanges) {
  const Library library;
  Movie movie = NewMovie(0);
  Track track = NewMovieTrack(movie, 0, 0, 0);
  EXPECT_EQ(GetMovieUserData(nullptr), nullptr);
  EXPECT_EQ(GetMoviesError(), invalidMovie);
  for (const UserData list : {GetMovieUserData(movie), GetTrackUserData(track)}) {
    // Cleared in each round, or the movie's own list would already have marked the change that the
    // track's list has to show.
    ClearMovieChanged(movie);
    const std::uint32_t seed = GetMovieSeed(movie);
    EXPECT_EQ(AddUserData(list, handleOf("text"), 'abcd'), noErr);
    EXPECT_TRUE(HasMovieChanged(movie));
    EXPECT_NE(GetMovieSeed(movie), seed);
    EXPECT_EQ(DisposeUserData(list), paramErr);  // only the owner does that
  }
  Movie copy = NewMovie(0);
  EXPECT_EQ(CopyMovieUserData(movie, copy, 'merg'), noErr);
  // One and not two: the track's list stays behind.
  EXPECT_EQ(CountUserDataType(GetMovieUserData(copy), 'abcd'), 1);
  DisposeMovie(copy);
  DisposeMovie(movie);
}

TEST(UserData, HoldsTextsInSeveralLanguages) {
  List list;
  constexpr OSType name = "\251nam"_code;
  const auto add = [&](const std::string& text, std::int16_t language) {
    EXPECT_EQ(AddUserDataText(list, handleOf(text), name, 1, language), noErr);
  };
  const auto text = [&](std::int16_t language) {
    const OwnedHandle handle(NewHandle(0));
    const OSErr error = GetUserDataText(list, handle, name, 1, language);
    return error ? std::to_string(error) : contentsOf(handle);
  };
  list.add('last', "last");
  add("A", 0);
  add("B", 1);
  // anyLanguage yields the text written last: B at first, then Charlie, which takes the place of
  // A.
  EXPECT_EQ(text(anyLanguage) + text(0) + text(1), "BAB");
  add("Charlie", 0);
  EXPECT_EQ(text(anyLanguage) + text(1), "CharlieB");
  EXPECT_EQ(text(5), "-2026");
  EXPECT_EQ(CountUserDataStringPriv(list, name, 1), 2);
  EXPECT_EQ(CountUserDataTypePriv(list, 0), 3);
  EXPECT_EQ(RemoveUserDataTextPriv(list, name, 1, anyLanguage, true), userDataNotFound);

  std::uint16_t language = 9;
  EXPECT_EQ(getNextUserDataScriptTag(list, name, 1, true, 0, &language), noErr);
  EXPECT_EQ(language, 0);
  EXPECT_EQ(getNextUserDataScriptTag(list, name, 1, false, 0, &language), noErr);
  EXPECT_EQ(language, 1);
  EXPECT_EQ(getNextUserDataScriptTag(list, name, 1, false, 1, &language), userDataNotFound);

  // Each language comes once, whatever a file says.
  const auto textIn = [](std::uint8_t code) { return std::string("\0\0\0", 3) + static_cast<char>(code); };
  // 0 comes again in third place. Asking for what follows 0 would go round 0, 1, 0, 1 if the
  // repeat counted; the limit of 9 ends the loop in that case.
  list.add('text', textIn(0) + textIn(1) + textIn(0) + textIn(2));
  std::string languages;
  for (OSErr error = getNextUserDataScriptTag(list, 'text', 1, true, 0, &language);
       error == noErr && languages.size() < 9;
       error = getNextUserDataScriptTag(list, 'text', 1, false, language, &language)) {
    languages += std::to_string(language);
  }
  EXPECT_EQ(languages, "012");
  EXPECT_EQ(RemoveUserData(list, 'text', 1), noErr);

  add(std::string(70000, 'x'), 2);
  std::uint32_t size = 0;
  EXPECT_EQ(PrivateGetUserDataTextSize(list, name, 1, 2, &size), noErr);
  // The length of a text is a 16-bit number, so 70000 bytes are cut to 65535.
  EXPECT_EQ(size, 65535u);
  // Each call takes away one text, until those of languages 0, 1 and 2 are gone. The item outlives
  // its last text.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(RemoveUserDataText(list, name, 1, anyLanguage), noErr);
  EXPECT_EQ(text(anyLanguage), "-2026");
  EXPECT_EQ(CountUserDataType(list, name), 1);
  EXPECT_EQ(list.item('last', 1), "last");

  // A text that is longer than its item is none.
  list.add('text', std::string("\0\x09\0\0abc", 7));
  EXPECT_EQ(CountUserDataStringPriv(list, 'text', 1), 0);

  // All texts of an item may be replaced at once while somebody goes through them.
  List replaced;
  replaced.add(name, std::string("\0\5\0\1first\0\1\0\2B", 14));
  EXPECT_EQ(getNextUserDataScriptTag(replaced, name, 1, true, 0, &language), noErr);
  // Both versions have 14 bytes, so the size gives no hint. The second text began at byte 9, where
  // now language 4 stands; going on from that offset would skip the empty text of language 3.
  EXPECT_EQ(SetUserDataItem(replaced, "\0\1\0\1A\0\0\0\3\0\1\0\4C", 14, name, 1), noErr);
  EXPECT_EQ(getNextUserDataScriptTag(replaced, name, 1, false, language, &language), noErr);
  EXPECT_EQ(language, 3);
}

TEST(UserData, PairsOfCodesAreNumbers) {
  const MRNumberRef key = KMCreateNumericKeyForOSTypePair('abcd', "\251chp"_code);
  OSType first = 0, second = 0;
  EXPECT_TRUE(KMGetOSTypePairFromNumericKey(key, &first, &second));
  EXPECT_EQ(first, OSType{'abcd'});
  EXPECT_EQ(second, "\251chp"_code);
  MRRelease(key);
  EXPECT_FALSE(KMGetOSTypePairFromNumericKey(nullptr, &first, &second));
}
