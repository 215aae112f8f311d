/*
 * Tests the blocks that threads keep for themselves, and the calls by which a thread enters and
 * leaves the library. Where disposal at the end of a thread matters, the work runs in a new thread
 * that is joined before the results are read, because the disposers run while that thread ends.
 * Disposers are plain functions without captures, so what they count or change is static or
 * global.
 */
#include "foundation/thread_storage.h"

#include <gtest/gtest.h>

#include <thread>

#include "foundation/atoms.h"
#include "host/components.h"
#include "kinemo/library.h"

namespace {

struct Block {
  int number;
};
int disposed = 0;
void* seenByDisposer = nullptr;

// Looks its own block up, as the library's disposers do.
void dispose(void* block, bool atThreadExit) {
  ++disposed;
  // No disposer is passed here, and getting the same block back shows that the look-up made no
  // second one while the thread ends.
  seenByDisposer = KMGetPerThreadStorage(0, sizeof(Block), nullptr, nullptr, 1, nullptr);
  EXPECT_EQ(seenByDisposer, block);
  EXPECT_TRUE(atThreadExit);
}

Block* ownBlock(std::uint32_t flags, std::uint32_t* shared = nullptr) {
  return static_cast<Block*>(KMGetPerThreadStorage(0, sizeof(Block), nullptr, dispose, flags, shared));
}

}  // namespace

TEST(ThreadStorage, BelongsToOneThreadOrToAll) {
  std::thread([] {
    EXPECT_EQ(ownBlock(kmStorageKnownThreadsOnly | kmStorageOwnOnly), nullptr);
    // 5 is neither answer, so the 0 below must have been written by the call.
    std::uint32_t shared = 5;
    Block* own = ownBlock(kmStoragePrivateAtFirst, &shared);
    EXPECT_EQ(shared, 0u);
    own->number = 3;
    EXPECT_EQ(ownBlock(0), own);
    // Going over to the shared block does not dispose of the private one: it is found again below,
    // and still holds 3 after the switch back.
    Block* common = ownBlock(kmStorageMakeShared, &shared);
    EXPECT_EQ(shared, 1u);
    EXPECT_NE(common, own);
    EXPECT_EQ(ownBlock(kmStorageOwnOnly), own);
    EXPECT_EQ(ownBlock(kmStorageMakePrivate)->number, 3);
    EXPECT_EQ(KMGetPerThreadStorage(2, 4, nullptr, nullptr, 0, nullptr), nullptr);
  }).join();
  // Two blocks were made but one disposed of: the common one does not go with the thread.
  EXPECT_EQ(disposed, 1);
}

TEST(ThreadStorage, AHostingRuntimeKnowsItsThreads) {
  constexpr std::uint32_t both = kmThreadHookIsInstalled | kmThreadHookAnswersYes;
  std::uint32_t info = 0;
  _KMSetJavaThreadHook(nullptr);
  KMGetCurrentThreadInfo(both, &info);
  EXPECT_EQ(info, 0u);
  _KMSetJavaThreadHook([]() -> std::uint32_t { return 1; });
  _KMSetJavaThreadHook([]() -> std::uint32_t { return 0; });  // the first one stays
  // If the second hook had replaced the first, its answer 0 would leave one of the two bits unset.
  KMGetCurrentThreadInfo(both, &info);
  EXPECT_EQ(info, both);
}

TEST(ThreadStorage, ToolboxBlockEndsWithItsThread) {
  static int ended = 0;
  const auto end = [](void*, bool) { ++ended; };
  std::thread([end] {
    EXPECT_EQ(EnterMoviesOnThread_priv(0), noErr);
    EXPECT_EQ(KMGetToolboxPerThreadStorage(1, 8, nullptr, end), nullptr);
    void* block = KMGetToolboxPerThreadStorage(0, 8, nullptr, end);
    EXPECT_EQ(KMGetToolboxPerThreadStorage(0, 8, nullptr, end), block);
    // Releasing disposes at once, so the count is 1 while the thread still runs. The next call
    // makes a new block, whose disposal at the thread's end brings it to 2.
    KMReleaseToolboxPerThreadStorage(0);
    EXPECT_EQ(ended, 1);
    KMGetToolboxPerThreadStorage(0, 8, nullptr, end);
  }).join();
  EXPECT_EQ(ended, 2);
}

// Clients save what they have when their thread ends.
TEST(ThreadStorage, EverythingWorksWhileAThreadEnds) {
  static OwnedContainer container;
  ASSERT_EQ(KMNewAtomContainer_priv(container.out()), 0);
  const auto add = [](void*, bool) {
    EXPECT_EQ(KMInsertChild_priv(container, 0, 'item', 0, 0, 0, nullptr, nullptr), 0);
  };
  std::thread([add] {
    KMGetToolboxPerThreadStorage(0, 8, nullptr, nullptr);
    EXPECT_EQ(EnterMoviesOnThread_priv(0), noErr);
    // The block was first asked for without a disposer. The count of 2 below needs the one given
    // here to run: one item comes from it, the other from the direct call.
    KMGetToolboxPerThreadStorage(0, 8, nullptr, add);
    add(nullptr, false);
  }).join();
  EXPECT_EQ(KMCountChildrenOfType_priv(container, 0, 'item'), 2);
}

TEST(ThreadStorage, ThreadsOpenWhatTheyCouldOpenBefore) {
  EnterMovies();
  const std::int32_t before = QRGetComponentsThreadMode();
  // Entries nest: after two of them the first exit leaves the thread's mode changed, and only the
  // second brings back the old one.
  ASSERT_EQ(EnterMoviesOnThread(0), noErr);
  ASSERT_EQ(EnterMoviesOnThread(0), noErr);
  EXPECT_EQ(ExitMoviesOnThread(), noErr);
  EXPECT_NE(QRGetComponentsThreadMode(), before);
  EXPECT_EQ(ExitMoviesOnThread(), noErr);
  EXPECT_EQ(QRGetComponentsThreadMode(), before);
  ExitMovies();
}
