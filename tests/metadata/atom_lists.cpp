/*
 * Builds small trees of atoms as strings and checks how they are counted, found and walked. Atoms
 * are named by their offset in the buffer, with 0 for the parent, so that 0 as a result can mean
 * that there is none. Damaged sizes have to end a walk early. The last test moves bytes within a
 * handle.
 */
#include "metadata/atom_lists.h"
#include "tests/support/bytes.h"

#include <gtest/gtest.h>

TEST(AtomLists, ChildrenAreFoundByTypeAndIndex) {
  // The children begin at 8, 17 and 25, after a header of 8 bytes and children of 9 and 8.
  const std::string bytes = atom('top ', atom('aaaa', "1") + atom('bbbb') + atom('aaaa', "22"));
  const AtomBuffer buffer(bytes.data());
  constexpr OSType wanted = 'aaaa';
  // No choice takes all three, 'remv' all but the listed type. An empty 'add ' and an unknown kind
  // take none.
  struct {
    AtomChoice choice;
    std::uint32_t count, first, second;
  } const cases[] = {
      {{}, 3, 8, 17},          {ofType(wanted), 2, 8, 25}, {{'remv', {&wanted, 1}}, 1, 17, 0},
      {{'add ', {}}, 0, 0, 0}, {{'xxxx', {}}, 0, 0, 0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(KMAtomUtilCountChildren(buffer, 0, c.choice), c.count);
    EXPECT_EQ(KMAtomUtilFindChildAtomByIndex(buffer, 0, 0, c.choice), c.first);
    // Index 2 is the second match, while 0 above gives the first.
    EXPECT_EQ(KMAtomUtilFindChildAtomByIndex(buffer, 0, 2, c.choice), c.second);
    const std::uint32_t next = c.first ? KMAtomUtilGetNextChild(buffer, 0, c.first, c.choice) : 0;
    EXPECT_EQ(next, c.second);
  }
}

TEST(AtomLists, WalksEndAtWhatDoesNotFit) {
  const auto count = [](std::string bytes, std::uint32_t limit, std::uint32_t parentSize) {
    bytes.replace(0, 4, bigEndian(parentSize));
    return KMAtomUtilCountChildren({bytes.data(), limit}, 0);
  };
  // 8 bytes of header and two children of 16 make 40. With 39 the second child no longer fits, and
  // with 15 not even a header does.
  const std::string good = atom('top ', atom('aaaa', "12345678") + atom('bbbb', "12345678"));
  EXPECT_EQ(count(good, 40, 40), 2u);
  EXPECT_EQ(count(good, 40, 39), 1u);
  EXPECT_EQ(count(good, 40, 41), 0u) << "longer than the buffer";
  EXPECT_EQ(count(good, 40, 15), 0u);
  EXPECT_EQ(count(good, 7, 40), 0u);
  for (const std::uint32_t size : {0u, 7u, 0xFFFFFFFFu}) {
    // The walk stops at the bad size and does not reach 'cccc'. The largest one would wrap around
    // if it were simply added to the offset.
    const std::string bad = atom('top ', atom('aaaa') + bigEndian(size) + "bbbb" + atom('cccc'));
    EXPECT_EQ(count(bad, 32, 32), 1u) << size;
    // A limit of 0 sets none, so the parent's size alone has to end the walk.
    EXPECT_EQ(count(bad, 0, 32), 1u) << size;
  }
}

TEST(AtomLists, MakesAndTakesRoomInAHandle) {
  const OwnedHandle handle = handleOf("abcdef");
  EXPECT_EQ(HandleUtilMakeRoomInHandle(handle, 2, 3), noErr);
  EXPECT_EQ(contentsOf(handle), std::string("ab\0\0\0cdef", 9));
  // Takes out the five bytes from offset 1 on, which are b, the three zeros and c.
  EXPECT_EQ(HandleUtilMakeRoomInHandle(handle, 1, -5), noErr);
  EXPECT_EQ(contentsOf(handle), "adef");
  EXPECT_EQ(HandleUtilMakeRoomInHandle(handle, 5, 1), paramErr);
  // Four bytes are left, so three cannot be taken from offset 2.
  EXPECT_EQ(HandleUtilMakeRoomInHandle(handle, 2, -3), paramErr);
  EXPECT_EQ(HandleUtilMakeRoomInHandle(nullptr, 0, 1), paramErr);
}
