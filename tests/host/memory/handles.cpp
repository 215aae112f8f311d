/*
 * Checks relocatable handles, the blocks they point to, and fixed blocks. The QRMem calls mostly
 * return their error or store it through a pointer, while the classic calls leave it for MemError.
 * Much of this concerns lifetime: a handle is the address of a master pointer, which is nulled on
 * disposal and later used again, so tests look both at stale handles and at new ones in the same
 * place. Others make a call read from the very block that it resizes.
 */
#include <gtest/gtest.h>
#include <algorithm>

#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "host/memory.h"
#include "host/testing/memory.h"
#include "tests/support/bytes.h"

namespace {

OwnedHandle handleWith(std::string_view text) {
  OwnedHandle handle;
  EXPECT_EQ(QRMemPtrToHand(text.data(), handle.out(), static_cast<Size>(text.size())), noErr);
  return handle;
}

}  // namespace

// The master pointer of a disposed handle must rest for at least 4000 further allocations, so that
// a stale handle reads null and calls given it answer nilHandleErr instead of touching another's
// block.
TEST(Handles, ADisposedHandleReadsNullThroughThousandsOfNewOnes) {
  Handle gone = QRMemNewHandle(8);
  ASSERT_EQ(QRMemDisposeHandle(gone), noErr);
  for (int i = 0; i < 4000; ++i) {
    Handle other = QRMemNewHandle(8);
    ASSERT_NE(other, gone);
    QRMemDisposeHandle(other);
    ASSERT_EQ(*gone, nullptr);
  }
  OSErr error = noErr;
  EXPECT_EQ(QRMemGetHandleSize(gone, &error), 0);
  EXPECT_EQ(error, nilHandleErr);
  EXPECT_EQ(QRMemDisposeHandle(gone), nilHandleErr);
  EXPECT_EQ(QRMemSetHandleSize(gone, 4), nilHandleErr);
  EXPECT_EQ(QRMemHandToHand(&gone), nilHandleErr);
  EXPECT_EQ(QRMemPtrAndHand("a", nullptr, 1), nilHandleErr);
}

// The loop makes and drops handles until one gets the old address again. The lent handle must
// still answer null then, so comparing addresses is not enough for it.
TEST(Handles, ALentHandleIsNotTakenForALaterOneInItsPlace) {
  Handle handle = QRMemNewHandle(4);
  const LentHandle lent(handle);
  EXPECT_EQ(lent.get(), handle);
  QRMemDisposeHandle(handle);
  EXPECT_EQ(lent.get(), nullptr);
  Handle later = nullptr;
  for (int i = 0; i < 20000 && later != handle; ++i) {
    if (later) QRMemDisposeHandle(later);
    later = QRMemNewHandle(4);
  }
  ASSERT_EQ(later, handle);
  EXPECT_EQ(lent.get(), nullptr);
  QRMemDisposeHandle(later);
  EXPECT_EQ(LentHandle(later).get(), nullptr);
  EXPECT_EQ(LentHandle(nullptr).get(), nullptr);
}

TEST(Handles, MasterPointersAreUsedAgain) {
  std::vector<Handle> seen;
  for (int i = 0; i < 10000; ++i) {
    seen.push_back(QRMemNewHandle(0));
    QRMemDisposeHandle(seen.back());
  }
  // Sorting and removing duplicates counts the distinct addresses: fewer than 6000 among 10000
  // handles means that master pointers do come back, though not at once.
  std::sort(seen.begin(), seen.end());
  EXPECT_LT(std::unique(seen.begin(), seen.end()) - seen.begin(), 6000);
}

TEST(Handles, GrowingKeepsTheContentsAndALockedBlockItsPlace) {
  OwnedHandle handle = handleWith("abc");
  ASSERT_EQ(QRMemSetHandleSize(handle, 1 << 20), noErr);
  EXPECT_EQ(std::string(*handle, 3), "abc");
  // Growing from 3 bytes to a megabyte may move the block, and the new address must lead back to
  // the same handle.
  EXPECT_EQ(QRMemRecoverHandle(*handle), handle);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(*handle) % alignof(std::max_align_t), 0u);
  QRMemHSetState(handle, 0x21);
  {
    const HandleLock lock(handle);
    // The lock adds 0x80 to the state, 0x21 | 0x80 = 0xA1, and its end restores the earlier state
    // instead of merely unlocking.
    EXPECT_EQ(QRMemHGetState(handle), 0xA1);
    const char* place = *handle;
    // A locked block may not move, so this growth is refused, while shrinking to 2 bytes works in
    // place.
    EXPECT_EQ(QRMemSetHandleSize(handle, 8 << 20), memLockedErr);
    EXPECT_EQ(QRMemEmptyHandle(handle), memLockedErr);
    EXPECT_EQ(QRMemSetHandleSize(handle, 2), noErr);
    EXPECT_EQ(*handle, place);
  }
  EXPECT_EQ(QRMemHGetState(handle), 0x21);
  EXPECT_EQ(contentsOf(handle), "ab");
}

TEST(Handles, WhatDoesNotFitAnswersNoMemoryAndChangesNothing) {
  constexpr Size huge = PTRDIFF_MAX;
  OSErr error = noErr;
  EXPECT_EQ(QRMemNewHandle(-1, &error), nullptr);
  EXPECT_EQ(error, memFullErr);
  EXPECT_EQ(QRMemNewHandleClear(huge), nullptr);
  EXPECT_EQ(QRMemNewPtr(huge, &error), nullptr);
  EXPECT_EQ(error, memFullErr);
  OwnedHandle handle = handleWith("abc");
  EXPECT_EQ(QRMemSetHandleSize(handle, -1), memFullErr);
  EXPECT_EQ(QRMemSetHandleSize(handle, huge), memFullErr);
  // Adding this size to the 3 bytes already there would overflow, so it must be refused before the
  // source is read.
  EXPECT_EQ(QRMemPtrAndHand("x", handle, huge), memFullErr);
  {
    // The second request is the one that fails: the small handle succeeds, the first resizing
    // fails, and the same resizing then works.
    const MemoryFailure failure(2);
    EXPECT_NE(OwnedHandle(NewHandle(1)), nullptr);
    EXPECT_FALSE(failure.happened());
    EXPECT_EQ(QRMemSetHandleSize(handle, 4000), memFullErr);
    EXPECT_TRUE(failure.happened());
    EXPECT_EQ(QRMemSetHandleSize(handle, 4000), noErr);
  }
  EXPECT_EQ(std::string(*handle, 3), "abc");
}

TEST(Handles, AnEmptiedHandleCanBeFilledAgain) {
  OwnedHandle handle = handleWith("abc");
  ASSERT_EQ(QRMemEmptyHandle(handle), noErr);
  EXPECT_EQ(*handle, nullptr);
  EXPECT_EQ(QRMemGetHandleSize(handle), 0);
  EXPECT_EQ(QRMemPtrAndHand("de", handle, 2), noErr);
  EXPECT_EQ(contentsOf(handle), "de");
  QRMemEmptyHandle(handle);
  // A block of size zero is still a block, unlike the null master pointer of an emptied handle.
  EXPECT_EQ(QRMemReallocateHandle(handle, 0), noErr);
  EXPECT_NE(*handle, nullptr);
  Handle copy = QRMemNewEmptyHandle();
  // The original takes ownership before the call, because QRMemHandToHand replaces the variable
  // with the new handle.
  const OwnedHandle original(copy);
  EXPECT_EQ(QRMemHandToHand(&copy), noErr);
  EXPECT_NE(OwnedHandle(copy), original);
}

TEST(Handles, AppendingWorksWithAHandlesOwnBytes) {
  OwnedHandle handle = handleWith(std::string(100, 'a') + "b");
  EXPECT_EQ(QRMemHandAndHand(handle, handle), noErr);
  // The source lies in the block being grown and would dangle if the block moved. Byte 100 is the
  // b, so the 202 bytes end in a second b.
  EXPECT_EQ(QRMemPtrAndHand(*handle + 100, handle, 1), noErr);
  EXPECT_EQ(contentsOf(handle), std::string(100, 'a') + "b" + std::string(100, 'a') + "bb");
  // Bytes 99 to 101 are a, b, a. They lie beyond the new size of 3, so they must be copied before
  // the block shrinks.
  EXPECT_EQ(QRMemPtrToXHand(*handle + 99, handle, 3), noErr);
  EXPECT_EQ(contentsOf(handle), "aba");
}

TEST(Handles, MungerFindsAndReplaces) {
  // The answer is the offset just after the replacement: a match at 4 replaced by one byte gives
  // 5. With no replacement it is the offset of the match, and -1 means not found or an offset
  // beyond the end. A null find replaces findSize bytes at the offset, where -1 or too large a
  // size reaches to the end and 0 inserts.
  struct Case {
    const char *text, *find;
    Size findSize;
    const char *with, *result;
    Size offset, answer;
  };
  const Case cases[] = {
      {"one two two", "two", 3, "2", "one 2 two", 0, 5},
      {"one two two", "two", 3, "three", "one two three", 5, 13},
      {"one two", "two", 3, "", "one ", 0, 4},
      {"one two", "two", 3, nullptr, "one two", 0, 4},
      {"one two", "ten", 3, "x", "one two", 0, -1},
      {"one two", nullptr, 3, "1", "1 two", 0, 1},
      {"one two", nullptr, -1, "x", "one x", 4, 5},
      {"one two", nullptr, 99, "x", "one x", 4, 5},
      {"one two", nullptr, 0, "and ", "one and two", 4, 8},
      {"one", nullptr, 0, "!", "one!", 3, 4},
      {"one", nullptr, 0, "!", "one", 4, -1},
  };
  for (const Case& c : cases) {
    OwnedHandle handle = handleWith(c.text);
    // Null and an empty string both have size 0; the pointer alone tells finding from deleting.
    const Size withSize = c.with ? static_cast<Size>(std::strlen(c.with)) : 0;
    EXPECT_EQ(QRMemMunger(handle, c.offset, c.find, c.findSize, c.with, withSize), c.answer) << c.result;
    EXPECT_EQ(contentsOf(handle), c.result);
  }
  const std::string text(100000, 'x');
  const OwnedHandle handle = handleWith(text + "end");
  EXPECT_EQ(QRMemMunger(handle, 0, nullptr, 0, *Handle{handle} + text.size(), 3), 3);
  // Comparing inside EXPECT_TRUE keeps a failure from printing both long strings.
  EXPECT_TRUE(contentsOf(handle) == "end" + text + "end");
}

TEST(Blocks, FixedBlocksKnowTheirSizeAndClassicCallsLeaveTheirError) {
  char* block = NewPtrClear(100);
  ASSERT_EQ(MemError(), noErr);
  EXPECT_EQ(std::string(block, 100), std::string(100, '\0'));
  SetPtrSize(block, 50);
  EXPECT_EQ(GetPtrSize(block), 50);
  SetPtrSize(block, 1000);
  EXPECT_EQ(MemError(), memFullErr);
  EXPECT_EQ(QRMemRecoverHandle(block), nullptr);
  // This thread has just seen memFullErr, yet a new one starts with noErr, so the error is kept
  // per thread.
  std::thread([] { EXPECT_EQ(MemError(), noErr); }).join();
  DisposePtr(block);
  EXPECT_EQ(MemError(), noErr);
  DisposePtr(nullptr);
  EXPECT_EQ(MemError(), nilHandleErr);
}

// Handles that one thread makes and another disposes of, more than one thread keeps for itself.
TEST(HandlesThreads, HandlesTravelBetweenThreads) {
  for (int round = 0; round < 3; ++round) {
    std::vector<Handle> handles(20000);
    std::thread([&] {
      for (Handle& handle : handles) handle = QRMemNewHandleClear(1);
    }).join();
    std::thread other([&] {
      // The two threads dispose of even and odd entries at the same time, so no handle is disposed
      // of twice. Joining comes before the master pointers are read.
      for (std::size_t i = 0; i < handles.size(); i += 2) QRMemDisposeHandle(handles[i]);
    });
    for (std::size_t i = 1; i < handles.size(); i += 2) QRMemDisposeHandle(handles[i]);
    other.join();
    for (Handle handle : handles) ASSERT_EQ(*handle, nullptr);
  }
}
