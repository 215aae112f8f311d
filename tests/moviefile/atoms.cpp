/*
 * Builds small atoms as strings and lets the library's readers go through them, good ones as well
 * as ones with wrong sizes. Each case wraps its bytes in a Stored, whose state holds the place of
 * reading, and checks the result, what was read and often where the state stands afterwards. An
 * atom named 'next' put behind the others shows whether a reader stopped at the right place. Names
 * of handlers are also written out again and compared with the bytes they came from.
 */
#include "tests/moviefile/stored_movie.h"

namespace {

// Collects one character for each entry called, in the order of the calls. It is global because
// note is passed as a plain function, so each case has to clear it.
std::string seen;

OSErr note(PublicMovieReadState* state, Word name) {
  seen += name.to<char>();
  return SkipAtom(state);
}

}  // namespace

TEST(Atoms, AreReadByTheFirstEntryOfTheirType) {
  const std::string one = atom('one ', "1"), two = atom('two ', "22"), other = atom('else');
  // A second 'two ' breaks atomIsSingle only after the first was read, so "2" is seen before the
  // error. A missing required atom is an error too, but not in an empty list. Two bytes left over
  // are ignored, while a size of 4, less than an atom's own header of eight bytes, is an error.
  struct {
    std::string container;
    std::uint16_t flags;  // of 'two '
    const char* seen;
    OSErr result;
  } const cases[] = {
      {atom('list', one + other + two + one), atomIsSingle, "121", noErr},
      {atom('list', one + two + two), 0, "122", noErr},
      {atom('list', two + two), atomIsSingle, "2", -2002},
      {atom('list', one), atomIsRequired, "1", -2002},
      {atom('list'), atomIsRequired, "", noErr},
      {atom('list', one + std::string(2, '\0')), 0, "1", noErr},
      {atom('list', one + number(4) + "two "), 0, "1", -2002},
      // A child that goes past its container belongs to nobody, and what follows the container is found.
      {atom('list', one + number(100) + "two "), 0, "1", noErr},
  };
  for (const auto& c : cases) {
    Stored stored(c.container + atom('next'));
    // 'one ' is listed twice with different marks: a 3 in seen would mean that a later entry was
    // used.
    AtomListEntry entries[] = {{'one ', 0, note, '1'}, {'two ', c.flags, note, '2'}, {'one ', 0, note, '3'}};
    seen.clear();
    EXPECT_EQ(GetAtomList(&stored.state, 3, entries), c.result) << c.seen;
    EXPECT_EQ(seen, c.seen);
    if (c.result != noErr) continue;
    EXPECT_EQ(GetAtomID(&stored.state), OSType{'next'}) << c.seen;
  }
}

TEST(Atoms, GiveNoMoreThanTheyHave) {
  Stored stored(atom('data', "12345678") + atom('next'));
  char bytes[9] = {};
  const PublicMovieReadState start = stored.state;
  EXPECT_EQ(GetLockedFixedSizeAtom(&stored.state, bytes, 9), badMovieAtom);
  // The failed read may have moved the state, so the next one begins again from the copy.
  stored.state = start;
  EXPECT_EQ(GetLockedFixedSizeAtom(&stored.state, bytes, 3), noErr);
  EXPECT_STREQ(bytes, "123");
  EXPECT_EQ(GetAtomID(&stored.state), OSType{'next'});
  Handle none = nullptr;
  EXPECT_EQ(GetHandleAtom(&stored.state, &none), noErr);
  EXPECT_EQ(none, nullptr);

  stored.state = start;
  // Skips the header of eight bytes, so that reading starts at the "1".
  stored.state.offset = 8;
  OwnedHandle large(QRMemNewHandle(10));
  std::memcpy(*Handle{large}, "0123456789", 10);
  Handle handle = large;
  // A handle that exists is filled from its start and keeps its size: two bytes replace "01", and
  // the other eight remain.
  EXPECT_EQ(GetPublicOfSize(&stored.state, &handle, 2), noErr);
  EXPECT_EQ(contentsOf(large), "1223456789");
  EXPECT_EQ(GetPublicOfSize(&stored.state, &handle, -1), badMovieAtom);
}

TEST(Atoms, NamesOfHandlers) {
  const std::string record = number(0) + "mhlrvidetest" + number(1) + number(0);
  // The name may be a Pascal or a C string. "\6Video" promises more than there is and leaves the
  // old name alone. The C string gets its length in front and keeps its zero at the end, and the
  // writer below turns it back into the form it had.
  struct {
    std::string name, found;
  } const cases[] = {{"\5Video", "\5Video"},
                     {"", "old"},
                     {"\6Video", "old"},
                     {std::string("Video\0", 6), std::string("\5Video\0", 7)},
                     {std::string(1, '\0'), std::string(1, '\0')}};
  for (const auto& c : cases) {
    Stored stored(atom('hdlr', record + c.name));
    OwnedHandle name;
    QRMemPtrToHand("old", name.out(), 3);
    Handle handle = name;
    HandlerDescription description;
    EXPECT_EQ(GetHandlerAtom(&stored.state, &description, &handle), noErr);
    EXPECT_EQ(description.subType, OSType{'vide'});
    EXPECT_EQ(contentsOf(name), c.found);
    // Reading the handler leaves the state at the start of the atom.
    EXPECT_EQ(stored.state.offset, 0u);
    if (c.found == "old") continue;
    PublicMovieWriteState target{};
    EXPECT_EQ(SetUpPutPartials_priv(&target, false, 0), noErr);
    const OwnedHandle buffer(target.buffer);
    EXPECT_EQ(PutHandlerAtom(&target, &description, name), noErr);
    EXPECT_EQ(CleanupPutPartials_priv(&target), noErr);
    // Only the beginning is compared, as the buffer may be larger than what was written.
    EXPECT_TRUE(contentsOf(buffer).starts_with(atom('hdlr', record + c.name)))
        << "as it was read: " << c.name;
  }
}

// Items of user data from outside, as they are counted afterwards.
TEST(Atoms, UserDataEndsWithItsLastItem) {
  const std::string one = atom('one ', "123");
  // A size of 0 or 5 ends the list without an error, while 0x80000000, negative as a signed
  // number, is one, though the item before it still counts. An item that claims 200 bytes but has
  // fewer is kept. In the older form each item has one more byte beside it.
  struct {
    std::string items;
    bool isOlder;
    OSErr result;
    int count;
  } const cases[] = {
      {"", false, noErr, 0},
      {one + one, false, noErr, 2},
      {one + one + number(0), false, noErr, 2},
      {one + number(5) + "one ", false, noErr, 1},
      {one + number(0x80000000) + "one ", false, paramErr, 1},
      {one + number(200) + "one 12", false, noErr, 2},
      {one + "p" + one + "p" + number(0), true, noErr, 2},
  };
  for (const auto& c : cases) {
    Stored stored(atom('udta', c.items));
    stored.state.headerVersion = c.isOlder ? -1 : 0;
    Handle handle = nullptr;
    EXPECT_EQ(GetUserDataAtom(&stored.state, &handle), c.result) << c.items;
    const auto list = reinterpret_cast<UserData>(handle);
    EXPECT_EQ(CountUserDataType(list, 'one '), c.count) << c.items;
    // What is added later is found.
    const OwnedHandle data(QRMemNewHandle(0));
    // An end mark kept among the items would hide what is added behind it.
    if (c.result == noErr) {
      EXPECT_EQ(AddUserData(list, data, 'new '), noErr);
      EXPECT_EQ(CountUserDataType(list, 'new '), 1) << c.items;
    }
    DisposeUserData(list);
  }
}
