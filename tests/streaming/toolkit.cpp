#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "host/errors.h"
#include "streaming/toolkit/arithmetic.h"
#include "streaming/toolkit/arrays.h"
#include "streaming/toolkit/atoms.h"
#include "streaming/toolkit/buffers.h"
#include "streaming/toolkit/files.h"
#include "streaming/toolkit/queues.h"
#include "streaming/toolkit/texts.h"
#include "tests/support/host_folder.h"

namespace {

TEST(StreamingArrays, DoWhatAVectorDoes) {
  std::mt19937 random(1);
  for (const std::uint32_t growCount : {0u, 1u, 100u}) {
    KMSArray array;
    std::vector<std::uint32_t> model;
    EXPECT_EQ(KMSArrayInitializeDataWithParams(&array, 4, 0, 0, growCount), noErr);
    for (std::uint32_t step = 0; step < 2000; ++step) {
      const std::uint32_t place = random() % (model.size() + 3);
      if (random() % 5 < 3) {
        EXPECT_EQ(KMSArrayInsertItemAt(&array, place, &step), place ? noErr : paramErr);
        if (place) model.insert(model.begin() + std::min<std::ptrdiff_t>(place - 1, std::ssize(model)), step);
      } else {
        const bool isThere = place >= 1 && place <= model.size();
        EXPECT_EQ(KMSArrayRemoveItemAt(&array, place), isThere ? noErr : paramErr);
        if (isThere) model.erase(model.begin() + (place - 1));
      }
      ASSERT_EQ(array.count, model.size());
      ASSERT_EQ(array.capacity % array.granule, 0u);
    }
    KMSArrayIter iterator;
    KMSArrayIterInitializeData(&iterator, &array, true);
    std::vector<std::uint32_t> read;
    for (std::uint32_t item = 0; KMSArrayIterNext(&iterator, &item);) read.push_back(item);
    EXPECT_EQ(read, model);
    std::uint32_t last = 0;
    EXPECT_FALSE(KMSArrayIterNext(&iterator, &last));
    KMSArrayIterDisposeData(&iterator);
    EXPECT_TRUE(KMSArrayFetchItemAt(&array, lastItem, &last));
    EXPECT_EQ(last, model.back());
    EXPECT_EQ(KMSArrayRemoveAllItems(&array), noErr);
    EXPECT_FALSE(KMSArrayFetchItemAt(&array, lastItem, &last));
    KMSArrayDisposeData(&array);
  }
}

TEST(StreamingArrays, GrowByGranules) {
  const std::pair<std::uint32_t, std::uint32_t> granules[] = {
      {4, 4}, {300, 4}, {512, 2}, {1000, 2}, {2000, 1}};
  for (const auto& [itemSize, granule] : granules) {
    KMSArray array;
    EXPECT_EQ(KMSArrayInitializeData(&array, itemSize, arrayReservesNow), noErr);
    EXPECT_EQ(array.capacity, granule) << itemSize;
    KMSArrayDisposeData(&array);
  }
}

TEST(StreamingBuffers, HoldText) {
  KMSStringBuffer text, section;
  EXPECT_EQ(KMSStringBufferInitialize(bufferShrinks, &text), noErr);
  EXPECT_EQ(KMSStringBufferInitialize(0, &section), noErr);
  EXPECT_EQ(KMSStringBufferConcatenateString(&text, "abc", 3), noErr);
  EXPECT_EQ(KMSStringBufferConcatenateString(&text, "def", 3), noErr);
  EXPECT_EQ(text.length, 7u);
  EXPECT_EQ(KMSStringBufferCopySection(&text, 4, 10, &section), noErr);
  EXPECT_STREQ(KMSStringBufferGetString(&section), "ef");
  EXPECT_EQ(KMSStringBufferRemoveChars(&text, 4, 10), noErr);
  EXPECT_STREQ(KMSStringBufferGetString(&text), "abcd");
  EXPECT_EQ(text.length, 5u);

  const OwnedHandle given(KMSSimpleBufferDetachBufferHandle(&text));
  EXPECT_EQ(KMSStringBufferConcatenateString(&text, "new", 3), noErr);
  EXPECT_STREQ(KMSStringBufferGetString(&text), "new");
  KMSStringBufferDispose(&text);
  EXPECT_EQ(KMSStringBufferConcatenateString(&text, "again", 5), noErr);
  EXPECT_STREQ(KMSStringBufferGetString(&text), "again");
  KMSStringBufferDispose(&text);
  EXPECT_EQ(KMSStringBufferLock(&text), noErr);
  EXPECT_STREQ(KMSStringBufferGetString(&text), "");
  KMSStringBufferDispose(&text);
  KMSStringBufferDispose(&section);
}

struct Node : KMSQueueNode {
  int value = 0;
};

TEST(StreamingQueues, KeepTheirOrder) {
  Node nodes[3];
  for (int i = 0; i < 3; ++i) nodes[i].value = i;
  KMSThreadSafeQueue queue{};
  EXPECT_EQ(KMSThreadSafeQueue_Init(&queue), noErr);
  for (Node& node : nodes) KMSThreadSafeQueue_Push(&queue, &node);
  for (int i = 2; i >= 0; --i) EXPECT_EQ(KMSThreadSafeQueue_Pop(&queue), &nodes[i]);
  for (Node& node : nodes) KMSThreadSafeQueue_Add(&queue, &node);
  for (Node& node : nodes) EXPECT_EQ(KMSThreadSafeQueue_Remove(&queue), &node);
  EXPECT_EQ(KMSThreadSafeQueue_Remove(&queue), nullptr);
  KMSThreadSafeQueue_Dispose(&queue);
}

TEST(StreamingQueuesThreads, LoseNothing) {
  constexpr int perThread = 500;
  KMSThreadSafeQueue safe{};
  KMSThreadSafeBufferQueue messages{};
  KMSQueue simple{};
  EXPECT_EQ(KMSThreadSafeQueue_Init(&safe), noErr);
  EXPECT_EQ(KMSThreadSafeBufferQueue_Init(&messages), noErr);
  std::atomic<int> taken[3] = {};
  std::vector<Node> nodes(4 * perThread);
  std::vector<QueueElement> elements(4 * perThread);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&, thread] {
      for (int i = thread * perThread; i < (thread + 1) * perThread; ++i) {
        KMSThreadSafeQueue_Add(&safe, &nodes[static_cast<std::size_t>(i)]);
        KMSThreadSafeBufferQueue_Add(&messages, KMSAllocBuffer(4));
        KMSEnqueue(&simple, &elements[static_cast<std::size_t>(i)]);
        if (i % 3 == 0) {
          taken[0] += KMSThreadSafeQueue_Remove(&safe) != nullptr;
          if (KMSStreamBuffer* const message = KMSThreadSafeBufferQueue_Remove(&messages)) {
            KMSFreeMessage(message);
            ++taken[1];
          }
          taken[2] += KMSDequeue(&simple) != nullptr;
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(KMSThreadSafeQueue_GetNumItems(&safe) + static_cast<std::uint32_t>(taken[0]), nodes.size());
  EXPECT_EQ(messages.count + static_cast<std::uint32_t>(taken[1]), nodes.size());
  EXPECT_EQ(KMSQueueLength(&simple) + taken[2], std::ssize(nodes));
  KMSThreadSafeQueue_Dispose(&safe);
  KMSThreadSafeBufferQueue_Dispose(&messages, true);
}

TEST(StreamingArithmetic, FollowsCountersThatWrap) {
  EXPECT_EQ(KMSCompareUInt16(1, 65535), 1);
  EXPECT_EQ(KMSCompareUInt16(65535, 1), -1);
  EXPECT_EQ(KMSCompareUInt32(5, 5), 0);
  EXPECT_EQ(KMSSubtractUInt16(2, 65535), 2);
  EXPECT_EQ(KMSSubtractUInt16(5, 3), 2);

  KMSWrapHandler handler;
  KMSWHInitialize(&handler, 90000);
  EXPECT_EQ(KMSWHNextTime(&handler, 0xFFFFFF00), 0xFFFFFFFFu);  // from before the beginning
  EXPECT_EQ(KMSWHNextTime(&handler, 10000000), 0u);
  const std::pair<std::uint32_t, std::uint32_t> times[] = {
      {0xFFFFFF00, 0}, {256, 1}, {0xFFFFFFF0, 0}, {10000000, 1}, {20000000, 1}};
  for (const auto& [value, wraps] : times) EXPECT_EQ(KMSWHNextTime(&handler, value), wraps) << value;
}

TEST(StreamingArithmetic, ConvertsAndDivides) {
  EXPECT_EQ(FixRatioUInt32WrapAround(100000, 1), 1696 << 16);
  EXPECT_EQ(FixRatioUInt32(1, 0), 0);
  EXPECT_EQ(KMSConvertDuration(90000, 90000, 600), 600u);
  EXPECT_EQ(KMSConvertSignedDuration(-90000, 90000, 600), -600);
  EXPECT_EQ(KMSConvertDuration(1, 0, 600), 0u);

  const std::uint8_t bytes[] = {0xAB, 0xCD, 0xEF, 0x01};
  const std::uint8_t* place = bytes;
  std::uint32_t offset = 4;
  EXPECT_EQ(ReadNBits(&place, &offset, 12), 0xBCDu);
  EXPECT_EQ(place, bytes + 2);
  EXPECT_EQ(offset, 0u);
  EXPECT_EQ(PeekNBits(bytes, 0, 32), 0xABCDEF01u);
}

TEST(StreamingAtoms, AreGoneThroughAndRemoved) {
  KMAtomContainer container = nullptr;
  EXPECT_EQ(KMNewAtomContainer(&container), noErr);
  for (const char letter : {'a', 'b', 'c'}) {
    EXPECT_EQ(KMInsertChild(container, rootAtom, 'char', 0, 0, 1, &letter, nullptr), noErr);
  }
  KMAtomIterator* const iterator = NewKMAtomIterator(container, rootAtom, 'char');
  std::string letters;
  void* data = nullptr;
  for (std::int32_t size = 0; KMAtomIteratorNext(iterator, &data, &size);) {
    letters.append(static_cast<const char*>(data), static_cast<std::size_t>(size));
  }
  EXPECT_EQ(letters, "abc");
  EXPECT_EQ(data, nullptr);
  EXPECT_TRUE(KMAtomUtil_IsContainerLocked(container));
  DisposeKMAtomIterator(iterator);

  KMLockContainer(container);
  KMLockContainer(container);
  KMAtomUtil_SetContainerToUnlocked(container);
  KMAtom atom = 0;
  std::uint8_t created = 0;
  EXPECT_EQ(KMAtomUtil_GetOrCreateAtom(container, rootAtom, 'new ', &atom, &created), noErr);
  EXPECT_EQ(created, 1);
  EXPECT_EQ(KMAtomUtil_GetOrCreateAtom(container, rootAtom, 'new ', &atom, &created), noErr);
  EXPECT_EQ(created, 0);
  EXPECT_EQ(KMAtomUtil_RemoveAtoms(container, rootAtom, 'char'), noErr);
  EXPECT_EQ(KMCountChildrenOfType(container, rootAtom, 'char'), 0);
  KMDisposeAtomContainer(container);
}

class StreamingFiles : public testing::Test {
 protected:
  std::string folder = scratchFolder().string();
  FSRef make(const std::string& path, std::uint32_t flags) {
    FSRef item{};
    EXPECT_EQ(KMSFileItem_InitWithPath((folder + path).c_str(), flags, &item), noErr) << path;
    return item;
  }
};

TEST_F(StreamingFiles, AreMadeReplacedAndDeletedWithTheirFolders) {
  const FSRef top = make("/top", fileItemIsMade | fileItemIsFolder);
  make("/top/a", fileItemIsMade | fileItemIsFolder);
  make("/top/a/file", fileItemIsMade);
  make("/top/b", fileItemIsMade);
  EXPECT_FALSE(KMSFileUtil_IsFolder(&top) == false);
  make("/top/b", fileItemIsMade | fileItemIsReplaced | fileItemIsFolder);  // a folder now
  FSRef b{};
  EXPECT_EQ(KMSFileItem_InitWithPath((folder + "/top/b").c_str(), fileItemIsReplaced, &b), fnfErr);

  KMSFolderIterItems items{};
  KMSFolderIterator iterator{};
  EXPECT_EQ(KMSFolderIterItems_Init(&items, 2), noErr);
  EXPECT_EQ(KMSFolderIterator_Init(&iterator, &top), noErr);
  std::set<std::string> names;
  while (KMSFolderIterator_GetNext(&iterator, &items)) {
    for (std::uint32_t i = 0; i < items.count; ++i) {
      char* path = nullptr;
      EXPECT_EQ(KMSFileItem_CopyPath(&items.items[i], &path), noErr);
      names.insert(std::string(path).substr(std::string(path).find("/top") + 4));
      KMSCString_Dispose(path);
      if (KMSFolderIterItems_ItemIsDirectory(&items, i)) {
        EXPECT_EQ(KMSFolderIterator_AddPendingWithItemsIndex(&iterator, &items, i), noErr);
      }
    }
  }
  KMSFolderIterator_Dispose(&iterator);
  EXPECT_EQ(names, (std::set<std::string>{"/a", "/a/file"}));

  EXPECT_EQ(KMSFileUtil_DeleteFolder(&top, true), noErr);
  FSRef gone{};
  EXPECT_EQ(FSPathMakeRef((folder + "/top").c_str(), &gone, nullptr), fnfErr);
}

TEST_F(StreamingFiles, AreReadWhole) {
  const FSRef item = make("/clip.text", fileItemIsMade);
  KMSFileHandler handler;
  KMSFileHandler_Init(&handler);
  EXPECT_EQ(KMSFileHandler_OpenFile(&handler, &item, openForReadingAndWriting), noErr);
  Size count = 0;
  EXPECT_EQ(KMSFileHandler_Write(&handler, fromStart, 0, 5, "hello", &count), noErr);
  KMSFileHandler_Dispose(&handler);
  FSSpec file;
  EXPECT_EQ(NativePathNameToFSSpec((folder + "/clip.text").c_str(), &file), noErr);
  Handle bytes = nullptr;
  EXPECT_EQ(GetFileContentsInHandle(&file, &bytes, &count), noErr);
  EXPECT_EQ(std::string(*bytes, static_cast<std::size_t>(count)), "hello");
  DisposeHandle(bytes);
  OSType extension = 0;
  EXPECT_EQ(GetFileExtension(&file, &extension), noErr);
  EXPECT_EQ(extension, OSType{'text'});
  FSDeleteObject(&item);
  Ptr block = nullptr;
  EXPECT_EQ(GetFileContents(&file, &block, &count), fnfErr);
  EXPECT_EQ(block, nullptr);
}

TEST_F(StreamingFiles, AreNoFolders) {
  make("/name", fileItemIsMade);
  FSSpec spec;
  std::int32_t folder = 0, again = 0;
  EXPECT_EQ(NativePathNameToFSSpec((scratchFolder() / "name").c_str(), &spec), noErr);
  EXPECT_EQ(MakeFolderIfNecessarySpec(&spec, &folder), dupFNErr);
  FSpDelete(&spec);
  EXPECT_EQ(MakeFolderIfNecessarySpec(&spec, &folder), noErr);
  EXPECT_EQ(MakeFolderIfNecessarySpec(&spec, &again), noErr);
  EXPECT_EQ(folder, again);
}

TEST_F(StreamingFiles, GetFreeNamesForAWhile) {
  Str255 base;
  CopyCToPStr(std::string(40, 'a').c_str(), base);
  FSSpec first, second;
  EXPECT_EQ(MakeTempFSSpec(base, 'mov ', &first), noErr);
  EXPECT_EQ(first.name[0], 35);
  EXPECT_EQ(FSpCreate(&first, 0, 0, 0), noErr);
  EXPECT_EQ(MakeTempFSSpec(base, 'mov ', &second), noErr);
  EXPECT_FALSE(FileExists(&second));
  FSpDelete(&first);
}

}  // namespace
