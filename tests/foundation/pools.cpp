/*
 * Exercises chunk pools and the two kinds of linked list. The pool tests take blocks, walk over
 * them with a visitor and give them back, then judge by the number of blocks visited how many
 * chunks the pool still has. The list tests link nodes through the offsets of their own pointer
 * fields, so the nodes live on the stack and the lists allocate nothing for them here.
 */
#include "kinemo/pools.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

namespace {
std::set<void*> visited;
bool visit(void* block, Word goOn) {
  visited.insert(block);
  return goOn.to<bool>();
}
struct Node {
  Node* next = nullptr;
  Node* previous = nullptr;
};
}  // namespace

// As whoever clears up does it.
TEST(ChunkPool, BlocksAreReturnedWhileTheyAreVisited) {
  // The visitor below captures nothing, so the pool and the set must be static for it to reach
  // them.
  static KMChunkPool pool;
  static std::set<void*> inUse;
  ASSERT_EQ(KMChunkPoolCreate(&pool, 16, 5, nullptr), 0);
  for (int i = 0; i < 100; ++i) {
    void* block = nullptr;
    ASSERT_EQ(KMChunkPoolUseBlock(pool, &block), 0);
    inUse.insert(block);
  }
  const auto giveBack = [](void* block, Word) -> bool {
    // The walk also passes blocks that are not in use. Erasing from the set tells them apart, so
    // that each block is returned once.
    if (inUse.erase(block)) {
      EXPECT_EQ(KMChunkPoolReturnBlock(pool, &block), 0);
    }
    return true;
  };
  KMChunkPoolCallForEachPoolMember(pool, giveBack, 0);
  std::uint32_t count = 100;
  EXPECT_EQ(KMChunkPoolCountBlocksInUse(pool, &count), 0);
  EXPECT_EQ(count, 0u);
  visited.clear();
  KMChunkPoolCallForEachPoolMember(pool, visit, true);
  // 100 blocks at 5 a chunk fill 20 chunks, of which at most two may be left.
  EXPECT_LE(visited.size(), 10u) << "what is spare goes afterwards";
  KMChunkPoolRelease(pool, nullptr);
}

TEST(ChunkPool, HandsOutEveryBlockOnce) {
  KMChunkPool pool = nullptr;
  ASSERT_EQ(KMChunkPoolCreate(&pool, 70, 4, nullptr), 0);
  std::vector<void*> blocks(5);
  for (void*& block : blocks) ASSERT_EQ(KMChunkPoolUseBlock(pool, &block), 0);
  EXPECT_EQ(std::set<void*>(blocks.begin(), blocks.end()).size(), 5u);
  EXPECT_GT(blocks[0], blocks[1]);
  visited.clear();
  KMChunkPoolCallForEachPoolMember(pool, visit, true);
  // Five blocks at four a chunk need two chunks, so the walk meets 8 blocks, of which 3 are free.
  EXPECT_EQ(visited.size(), 8u);
  visited.clear();
  KMChunkPoolCallForEachFreePoolMember(pool, visit, true);
  EXPECT_EQ(visited.size(), 3u);

  // Only the exact start of a block is accepted: an address 8 bytes into one is refused, like one
  // from outside the pool, while null counts as nothing to do.
  void* inside = static_cast<char*>(blocks[0]) + 8;
  EXPECT_EQ(KMChunkPoolReturnBlock(pool, &inside), paramErr);
  void* stranger = &pool;
  EXPECT_EQ(KMChunkPoolReturnBlock(pool, &stranger), paramErr);
  void* none = nullptr;
  EXPECT_EQ(KMChunkPoolReturnBlock(pool, &none), 0);

  std::uint32_t count = 0;
  for (void*& block : blocks) {
    EXPECT_EQ(KMChunkPoolReturnBlock(pool, &block), 0);
    EXPECT_EQ(block, nullptr);
  }
  EXPECT_EQ(KMChunkPoolCountBlocksInUse(pool, &count), 0);
  EXPECT_EQ(count, 0u);
  visited.clear();
  KMChunkPoolCallForEachPoolMember(pool, visit, true);
  EXPECT_EQ(visited.size(), 4u) << "one empty chunk is enough";
  EXPECT_EQ(KMChunkPoolRelease(pool, &count), 0);
}

TEST(Lists, LinkAndUnlink) {
  Node a, b, c;
  void* head = nullptr;
  constexpr Size link = offsetof(Node, next);
  SimpleListAppendNode(&head, &b, link);
  SimpleListEnqueueNode(&head, &a, link);
  // A node that was not linked is reported as an error and leaves the list as it was.
  EXPECT_EQ(SimpleListDequeueNode(&head, &c, link), paramErr);
  EXPECT_EQ(SimpleListDequeueNode(&head, &b, link), 0);
  EXPECT_EQ(SimpleListDequeueListHead(&head, link), &a);
  EXPECT_EQ(SimpleListDequeueListHead(&head, link), nullptr);

  DblLinkedList list;
  DblLinkedListInit(&list, offsetof(Node, next), offsetof(Node, previous));
  DblLinkedListAppendNode(&list, &b);
  DblLinkedListAppendNode(&list, &c);
  DblLinkedListEnqueueNode(&list, &a);
  EXPECT_EQ(a.next, &b);
  EXPECT_EQ(c.previous, &b);
  DblLinkedListDequeueNode(&list, &b);
  EXPECT_EQ(a.next, &c);
  EXPECT_EQ(c.previous, &a);
  DblLinkedListDequeueNode(&list, &a);
  DblLinkedListDequeueNode(&list, &c);
  EXPECT_EQ(list.first, nullptr);
  EXPECT_EQ(list.last, nullptr);
}
