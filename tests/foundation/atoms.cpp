/*
 * Exercises atom containers: trees of typed, numbered atoms that lie in one handle as plain bytes.
 * An atom is named by its byte offset, with 0 for the root, so a change ahead of it makes the
 * number stale and the tests look atoms up again after such changes. The fixture gives each test
 * an empty container, and small helpers add, find and list atoms. Later tests compare the
 * container with a model, replace its bytes behind the library's back and feed it damaged bytes.
 */
#include "foundation/atoms.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>

#include "foundation/atom_view.h"
#include "foundation/atom_writer.h"
#include "host/drop_error.h"
#include "host/memory.h"

namespace {

class Atoms : public testing::Test {
 protected:
  Atoms() { EXPECT_EQ(KMNewAtomContainer_priv(container.out()), 0); }

  // Index 0 puts the atom behind the last of its type, and ID 0 asks for a free one. The error
  // goes to lastError, so that callers can use the atom directly and look at the error only where
  // it matters.
  KMAtom add(KMAtom parent, KMAtomType type, KMAtomID id, std::int16_t index = 0,
             const std::string& data = "") {
    KMAtom atom = 0;
    lastError = KMInsertChild_priv(container, parent, type, id, index, static_cast<std::int32_t>(data.size()),
                                   data.data(), &atom);
    return atom;
  }
  KMAtom find(KMAtom parent, KMAtomType type, KMAtomID id) {
    return KMFindChildByID_priv(container, parent, type, id, nullptr);
  }
  // Returns a copy of the whole handle, header included, so a snapshot stays as it is while the
  // container changes.
  std::string bytes() { return {*container, static_cast<std::size_t>(QRMemGetHandleSize(container))}; }

  // Types and IDs of all children, to compare orders: "A1 A2 B1".
  std::string children(KMAtom parent) {
    std::string text;
    const AtomView view(container);
    for (KMAtom child : AtomChildren(view, parent)) {
      // The cast keeps only the low byte of the type, so this tells types apart only when they are
      // single letters such as 'A'.
      text += static_cast<char>(view.at(child).type) + std::to_string(view.at(child).id) + " ";
    }
    return text;
  }

  OwnedContainer container;
  OSErr lastError = 0;
};

}  // namespace

TEST_F(Atoms, LieInTheHandleAsInAFile) {
  add(0, 'abcd', 7, 0, "xy");
  // 12 zero bytes come first, then the root with a 20-byte header of its own, then the child. The
  // child takes 20 + 2 = 22 bytes (0x16), the root 20 + 22 = 42 (0x2A), the handle 12 + 42 = 54.
  // The literal is split before abcd because those letters would be read as more hex digits of
  // \x16. The length is given since the text has zeros in it.
  const std::string expected(
      "\0\0\0\0\0\0\0\0\0\0\0\0"
      "\0\0\0\x2Asean\0\0\0\1\0\0\0\1\0\0\0\0"
      "\0\0\0\x16"
      "abcd\0\0\0\7\0\0\0\0\0\0\0\0xy",
      54);
  EXPECT_EQ(bytes(), expected);
  EXPECT_EQ(getAtomSize_priv(container, -1), 54u);
}

TEST_F(Atoms, InsertionKeepsTypesTogether) {
  add(0, 'A', 1);
  add(0, 'B', 5);
  add(0, 'A', 3);
  // IDs 1 and 3 are taken, so this one becomes 2, and it goes behind A3, not between the two.
  add(0, 'A', 0);     // the lowest free ID
  add(0, 'A', 9, 1);  // before the first
  add(0, 'B', 0, 2);  // behind the last
  add(0, 'C', 1, 1);
  EXPECT_EQ(children(0), "A9 A1 A3 A2 B5 B1 C1 ");
  const struct {
    KMAtomType type;
    KMAtomID id;
    std::int16_t index;
    std::int32_t size;
    const char* data;
    // There are four atoms of type A here, so index 5 would be the last possible place and 6 is
    // refused. A size without data, a negative size and one that cannot fit are refused too.
    OSErr error;
  } refused[] = {
      {'A', 3, 0, 0, "", -2105},       {'A', 0, 6, 0, "", -2104},    {0, 1, 0, 0, "", -2108},
      {'A', 0, -1, 0, "", -50},        {'A', 0, 0, 4, nullptr, -50}, {'A', 0, 0, -4, "", -50},
      {'A', 0, 0, INT32_MAX, "", -50},
  };
  const std::string before = bytes();
  for (const auto& c : refused) {
    EXPECT_EQ(KMInsertChild_priv(container, 0, c.type, c.id, c.index, c.size, c.data, nullptr), c.error);
  }
  // A refused insertion must not leave a single byte changed.
  EXPECT_EQ(bytes(), before);
  const KMAtom leaf = add(0, 'D', 1, 0, "data");
  // The comma makes the insertion run before lastError is read. An atom with data cannot become a
  // parent, but the empty one below can, as nothing would be lost.
  EXPECT_EQ((add(leaf, 'A', 1), lastError), atomHoldsData);
  const KMAtom empty = add(0, 'D', 2);
  EXPECT_EQ((add(empty, 'A', 1), lastError), 0);
}

TEST_F(Atoms, AreFoundByTypeIndexAndID) {
  for (KMAtomID id : {1, 2}) add(0, 'wxyz', id);
  for (KMAtomID id : {5, 6, 7}) add(0, 'abcd', id);
  std::int16_t index = 0;
  KMAtomID id = 0;
  const KMAtom third = KMFindChildByID_priv(container, 0, 'abcd', 7, &index);
  // Indexes start at 1 and count within the type: the atom is the fifth child but the third
  // 'abcd'.
  EXPECT_EQ(index, 3);
  EXPECT_EQ(KMFindChildByIndex_priv(container, 0, 'abcd', 3, &id), third);
  EXPECT_EQ(id, 7);
  EXPECT_EQ(KMFindChildByIndex_priv(container, 0, 'abcd', 0, nullptr), 0);
  EXPECT_EQ(KMCountChildrenOfType_priv(container, 0, 'abcd'), 3);
  EXPECT_EQ(KMCountChildrenOfType_priv(container, 0, 0), 5);
  // 0 asks for the first type and is also the answer after the last one. The loop below starts and
  // ends with child 0 in the same way.
  EXPECT_EQ(KMGetNextChildType_priv(container, 0, 0), 'wxyz');
  EXPECT_EQ(KMGetNextChildType_priv(container, 0, 'wxyz'), 'abcd');
  EXPECT_EQ(KMGetNextChildType_priv(container, 0, 'abcd'), 0u);
  int count = 0;
  for (KMAtom child = 0; KMNextChildAnyType_priv(container, 0, child, &child) == 0 && child;) ++count;
  EXPECT_EQ(count, 5);
  EXPECT_EQ(KMGetAtomParent_priv(container, third), 0);
  // One byte behind the start of an atom there is no atom, which must be told apart from 0, the
  // root as parent.
  EXPECT_EQ(KMGetAtomParent_priv(container, third + 1), -1);
}

TEST_F(Atoms, ReadingChecksSizes) {
  const KMAtom leaf = add(0, 'leaf', 1, 0, "12345");
  char buffer[8] = {};
  std::int32_t size = 9;
  // With false the size must match exactly, and 8 is not 5. With true it is only an upper limit,
  // so 8 is enough and 4 is not. A failed call sets the size to 0.
  EXPECT_EQ(KMCopyAtomDataToPtr_priv(container, leaf, false, 8, buffer, &size), paramErr);
  EXPECT_EQ(size, 0);
  EXPECT_EQ(KMCopyAtomDataToPtr_priv(container, leaf, true, 4, buffer, &size), paramErr);
  EXPECT_EQ(KMCopyAtomDataToPtr_priv(container, leaf, true, 8, buffer, &size), 0);
  EXPECT_EQ(std::string(buffer, static_cast<std::size_t>(size)), "12345");
  EXPECT_EQ(KMCopyAtomDataToPtr_priv(container, 0, true, 8, buffer, &size), atomHasChildren);
  EXPECT_EQ(KMGetAtomDataPtr_priv(container, 5000, &size, nullptr), atomNotFound);
}

TEST_F(Atoms, ALockedContainerKeepsItsSize) {
  const KMAtom leaf = add(0, 'leaf', 1, 0, "12345");
  ASSERT_EQ(KMLockContainer_priv(container), 0);
  const std::string before = bytes();
  EXPECT_EQ((add(0, 'leaf', 2), lastError), memLockedErr);
  // Even new data of the same length is refused while the container is locked.
  EXPECT_EQ(KMSetAtomData_priv(container, leaf, 5, "abcde"), memLockedErr);
  EXPECT_EQ(KMRemoveAtom_priv(container, leaf), memLockedErr);
  EXPECT_EQ(KMRemoveChildren_priv(container, 0), memLockedErr);
  EXPECT_EQ(bytes(), before);
  EXPECT_EQ(KMUnlockContainer_priv(container), 0);
  // Unlocking a container that is not locked is no error.
  EXPECT_EQ(KMUnlockContainer_priv(container), 0);
  EXPECT_EQ(KMSetAtomData_priv(container, leaf, 5, "abcde"), 0);
}

TEST_F(Atoms, SwapReplaceAndCopyKeepIDs) {
  const KMAtom a = add(0, 'A', 1, 0, "long contents");
  add(0, 'B', 1);
  const KMAtom b = add(0, 'A', 2);
  for (KMAtomID id : {1, 2}) add(b, 'X', id, 0, "x");
  EXPECT_EQ(KMSwapAtoms_priv(container, a, find(0, 'B', 1)), atomTypesDiffer);
  ASSERT_EQ(KMSwapAtoms_priv(container, a, find(0, 'A', 2)), 0);
  EXPECT_EQ(children(0), "A1 A2 B1 ");
  // The contents have changed places while the IDs stayed: atom 1 now has the children, and atom 2
  // has the 13 letters behind its 20-byte header, 33 bytes in all.
  EXPECT_EQ(children(find(0, 'A', 1)), "X1 X2 ");
  EXPECT_EQ(getAtomSize_priv(container, find(0, 'A', 2)), 33u);
  OwnedContainer copy;
  ASSERT_EQ(KMCopyAtom_priv(container, find(0, 'A', 1), copy.out()), 0);
  EXPECT_EQ(KMCountChildrenOfType_priv(copy, KMFindChildByIndex_priv(copy, 0, 'A', 1, nullptr), 'X'), 2);
  // The ID counts as taken even though it is the atom's own.
  EXPECT_EQ(KMSetAtomID_priv(container, find(0, 'A', 1), 1), atomIDTaken);
  EXPECT_EQ(KMSetAtomID_priv(container, 0, 5), atomNotFound);
  EXPECT_EQ(KMRemoveAtom_priv(container, 0), paramErr);
  // 12 is the offset of the root behind the header, so it means the same atom as 0. The root
  // cannot be removed, only emptied, which leaves 12 + 20 = 32 bytes.
  EXPECT_EQ(KMRemoveAtom_priv(container, 12), paramErr);
  EXPECT_EQ(KMRemoveChildren_priv(container, 12), 0);
  EXPECT_EQ(bytes().size(), 32u);
}

// Whoever copies from one atom to the other has its address, which does not hold when the container grows.
TEST_F(Atoms, GetDataThatLiesInTheirContainer) {
  for (const std::size_t size : {std::size_t{5}, std::size_t{300000}}) {
    // The lengths differ, so that the target grows, shrinks or keeps its size, and the last letter
    // shows whether the end of the text came along.
    const std::string texts[] = {std::string(size, 'a') + "A", std::string(size, 'b') + "B", "c"};
    for (int from = 0; from < 3; ++from) {
      for (int to = 0; to < 4; ++to) {
        ASSERT_EQ(KMNewAtomContainer_priv(container.out()), noErr);
        for (int i = 0; i < 3; ++i) add(0, 'data', i + 1, 0, texts[i]);
        void* data = nullptr;
        std::int32_t length = 0;
        // data points into the container itself. The call below has to move bytes to make room and
        // still copy what was there before.
        ASSERT_EQ(KMGetAtomDataPtr_priv(container, find(0, 'data', from + 1), &length, &data), noErr);
        const OSErr error = to < 3
                                ? KMSetAtomData_priv(container, find(0, 'data', to + 1), length, data)
                                : KMInsertChild_priv(container, 0, 'data', to + 1, 1, length, data, nullptr);
        EXPECT_EQ(error, noErr);
        for (int i = 0; i < 4; ++i) {
          void* found = nullptr;
          const KMAtom atom = find(0, 'data', i + 1);
          // Atom 4 is there only when it was inserted; otherwise it is skipped here.
          if (!atom || KMGetAtomDataPtr_priv(container, atom, &length, &found) != noErr) continue;
          const std::string& expected = texts[i == to ? from : i];
          EXPECT_TRUE(std::string(static_cast<char*>(found), static_cast<std::size_t>(length)) == expected)
              << size << " bytes from " << from << " to " << to << ": " << i;
        }
      }
    }
  }
}

TEST_F(Atoms, ChildrenOfAnotherContainerComeBehindThoseOfTheirType) {
  add(0, 'A', 1);
  add(0, 'B', 1);
  OwnedContainer source;
  ASSERT_EQ(KMCopyAtom_priv(container, 0, source.out()), 0);
  // Both containers have A1 and B1, so nothing can be inserted until those of the source get the
  // ID 2.
  EXPECT_EQ(KMInsertChildren_priv(container, 0, source), atomIDTaken);
  for (KMAtomType type : {U'A', U'B'}) {
    EXPECT_EQ(KMSetAtomID_priv(source, KMFindChildByIndex_priv(source, 0, type, 1, nullptr), 2), 0);
  }
  EXPECT_EQ(KMInsertChildren_priv(container, 0, source), 0);
  EXPECT_EQ(children(0), "A1 A2 B1 B2 ");
  const KMAtom empty = add(0, 'C', 1);
  EXPECT_EQ(KMInsertChildren_priv(container, empty, source), 0);
  EXPECT_EQ(children(find(0, 'C', 1)), "A2 B2 ");

  // One that was made elsewhere may have the children of a type in several places.
  AtomWriter mixed;
  for (KMAtomType type : {U'A', U'B', U'A'}) mixed.leaf(type, 0, "", 0);
  ASSERT_EQ(setAtomChildren(source, 0, mixed), 0);
  EXPECT_EQ(KMInsertChildren_priv(container, 0, source), 0);
  // The two A children end up together as A3 and A4, although a B lay between them in the source.
  EXPECT_EQ(children(0), "A1 A2 A3 A4 B1 B2 B3 C1 ");
}

// Random changes beside a plain model: a map from path to data. Also shows that the shortcuts for atoms that
// are added or looked for one after the other never go wrong.
TEST_F(Atoms, AgreeWithAModelUnderRandomChanges) {
  // The fixed seed makes each run take the same steps, so a failure can be repeated.
  std::mt19937 random(5);
  std::map<std::pair<KMAtomID, KMAtomID>, std::string> model;
  for (KMAtomID group = 1; group <= 3; ++group) {
    const KMAtom atom = add(0, 'grup', group);
    // ID 1000 is outside the random range of 1 to 40, so this item is never removed or changed,
    // and no group becomes empty.
    add(atom, 'item', 1000, 0, "first");
    model[{group, 1000}] = "first";
  }
  for (int step = 0; step < 3000; ++step) {
    const KMAtomID group = static_cast<KMAtomID>(random() % 3 + 1),
                   id = static_cast<KMAtomID>(random() % 40 + 1);
    // Looked up in each step, since a change in one group moves the groups behind it.
    const KMAtom parent = find(0, 'grup', group), item = find(parent, 'item', id);
    const std::string data(random() % 30, static_cast<char>('a' + step % 26));
    const bool isThere = model.count({group, id}) != 0;
    ASSERT_EQ(item != 0, isThere);
    if (!isThere) {
      add(parent, 'item', id, 0, data);
      ASSERT_EQ(lastError, 0);
      model[{group, id}] = data;
    } else if (random() % 2) {
      ASSERT_EQ(KMRemoveAtom_priv(container, item), 0);
      model.erase({group, id});
    } else {
      ASSERT_EQ(KMSetAtomData_priv(container, item, static_cast<std::int32_t>(data.size()), data.data()), 0);
      model[{group, id}] = data;
    }
    std::int16_t index = 0;
    const KMAtom changed = find(0, 'grup', group);
    // Walking from child to child and asking by index must lead to the same atoms after each
    // change.
    for (KMAtom child = 0; KMNextChildAnyType_priv(container, changed, child, &child) == 0 && child;) {
      ASSERT_EQ(KMFindChildByIndex_priv(container, changed, 'item', ++index, nullptr), child);
    }
  }
  for (const auto& [key, data] : model) {
    const KMAtom item = find(find(0, 'grup', key.first), 'item', key.second);
    std::int32_t size = 0;
    void* found = nullptr;
    ASSERT_EQ(KMGetAtomDataPtr_priv(container, item, &size, &found), 0);
    EXPECT_EQ(std::string(static_cast<char*>(found), static_cast<std::size_t>(size)), data);
  }
  EXPECT_EQ(getAtomSize_priv(container, -1), bytes().size());
}

// A program may read a container from a file into a handle that it has.
TEST_F(Atoms, OtherAtomsMayTakeTheirPlaceInTheHandle) {
  for (KMAtomType type : {U'A', U'B'}) add(0, type, 1, 0, "data");
  const std::string other = bytes();
  ASSERT_EQ(KMRemoveChildren_priv(container, 0), 0);
  // The same sizes in the other order: the atoms begin at the same offsets, but their types are
  // exchanged. Places remembered from here would put A2 behind the wrong atom once the old bytes
  // are back.
  for (KMAtomType type : {U'B', U'A'}) add(0, type, 1, 0, "data");
  ASSERT_EQ(QRMemPtrToXHand(other.data(), container, static_cast<Size>(other.size())), 0);
  for (KMAtomType type : {U'A', U'B'}) add(0, type, 2);
  EXPECT_EQ(children(0), "A1 A2 B1 B2 ");

  // As when one sample after the other is read into the same handle.
  EXPECT_EQ(KMRemoveChildren_priv(container, 0), noErr);
  add(0, 'B', 2);
  add(0, 'B', 1);
  const std::string next = bytes();
  EXPECT_EQ(KMRemoveChildren_priv(container, 0), noErr);
  add(0, 'A', 1);
  add(0, 'B', 1);
  KMAtomID id = 0;
  // This search gives the library something to remember: the first B is the second child.
  KMFindChildByIndex_priv(container, 0, 'B', 1, &id);
  // Written straight into the handle, so no call tells the library about it. It fits because both
  // containers hold two empty atoms.
  std::copy(next.begin(), next.end(), *container);
  KMFindChildByIndex_priv(container, 0, 'B', 1, &id);
  EXPECT_EQ(id, 2);

  // The second one is the first of its type now.
  EXPECT_EQ(KMRemoveChildren_priv(container, 0), noErr);
  for (const KMAtomType type : {U'B', U'A', U'A'}) add(0, type, type == 'A' ? 0 : 1);
  const std::string shifted = bytes();
  EXPECT_EQ(KMRemoveChildren_priv(container, 0), noErr);
  // The second child is A1 both here and in the copied bytes, so looking at that atom alone would
  // show no change. Its index still drops from 2 to 1, because a B takes the place of A3 ahead of
  // it, and index 2 now means A2.
  for (const KMAtomID each : {3, 1, 2}) add(0, 'A', each);
  KMFindChildByIndex_priv(container, 0, 'A', 2, nullptr);
  std::copy(shifted.begin(), shifted.end(), *container);
  KMFindChildByIndex_priv(container, 0, 'A', 2, &id);
  EXPECT_EQ(id, 2);

  // Only one in the middle differs.
  std::string before;
  for (const KMAtomID middle : {9, 2}) {
    // Holds what the round before left. After the loop it is A1 A9 A3, while the handle has A1 A2
    // A3, so the first and last atoms agree and ID 9 must still be noticed.
    before = bytes();
    EXPECT_EQ(KMRemoveChildren_priv(container, 0), noErr);
    for (const KMAtomID each : {1, middle, 3}) add(0, 'A', each);
  }
  std::copy(before.begin(), before.end(), *container);
  EXPECT_EQ(KMInsertChild_priv(container, 0, 'A', 9, 0, 0, nullptr, nullptr), atomIDTaken);
}

TEST_F(Atoms, DamagedContainersEndTheSearch) {
  for (KMAtomID id : {1, 2, 3}) add(0, 'item', id, 0, "data");
  const std::string sound = bytes();
  std::mt19937 random(6);
  for (int round = 0; round < 2000; ++round) {
    // Three times out of four the full length is kept; otherwise the bytes are cut at a random
    // place, perhaps to none. Up to three bytes are then overwritten.
    std::string damaged = sound.substr(0, random() % 4 ? sound.size() : random() % sound.size());
    for (int i = 0; i < 3 && !damaged.empty(); ++i)
      damaged[random() % damaged.size()] = static_cast<char>(random());
    ASSERT_EQ(QRMemPtrToXHand(damaged.data(), container, static_cast<Size>(damaged.size())), 0);
    QRMemHSetState(container, 0);
    find(0, 'item', 3);
    // 56 is where the second item begins in the sound container: 12 + 20 + 24. The first one is at
    // 32. No result is checked from here on, because damage may or may not hit what a call reads;
    // each call only has to come back.
    KMGetAtomParent_priv(container, 56);
    dropError("the container is damaged", KMRemoveAtom_priv(container, 56));
    add(0, 'item', 0, 0, "more");
    OwnedContainer copy;
    dropError("the container is damaged", KMCopyAtom_priv(container, 0, copy.out()));
    dropError("the container is damaged", KMInsertChildren_priv(container, 32, copy));
  }
}
