#include "kinemo/streaming_memory.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "host/testing/clock.h"
#include "streaming/memory.h"

namespace {

KMSStreamBuffer* bufferWith(const std::string& text) {
  KMSStreamBuffer* const buffer = KMSAllocBuffer(64);
  std::memcpy(buffer->write, text.data(), text.size());
  buffer->write += text.size();
  buffer->furtherDescription = 7;
  return buffer;
}
std::string textOf(const KMSStreamBuffer* message) {
  std::string text;
  for (; message; message = message->continuation) text += std::string(message->read, message->write) + '|';
  return text;
}

}  // namespace

TEST(StreamingMemory, IsUsedAgain) {
  void* const first = KMSAllocMemPtr(100, 0);
  std::memset(first, 1, 100);
  KMSReleaseMemPtr(first);
  KMSReleaseMemPtr(first);  // once too often
  char* const again = static_cast<char*>(KMSAllocMemPtr(200, kmsAllocCleared));
  EXPECT_EQ(again, first);  // of the same class
  EXPECT_EQ(again[0], 0);
  void* const other = KMSAllocMemPtr(200, 0);
  EXPECT_NE(other, first);
  KMSReleaseMemPtr(again);
  KMSReleaseMemPtr(other);
  EXPECT_EQ(KMSAllocMemPtr(0xFFFFFFF0, 0), nullptr);
}

TEST(StreamingMemory, GoesBackWhenItIsNotNeeded) {
  StoppedClock clock;
  void* blocks[100];
  for (void*& block : blocks) block = KMSAllocMemPtr(5000, 0);
  const std::uint64_t before = streamingMemoryUse().allocated;
  for (int i = 10; i < 100; ++i) KMSReleaseMemPtr(blocks[i]);
  clock.advance(1);
  KMSMemAllocIdle();
  EXPECT_EQ(streamingMemoryUse().allocated, before);  // half as much again may stay
  clock.advance(1);
  KMSMemAllocIdle();
  EXPECT_LT(streamingMemoryUse().allocated, before / 5);
  for (int i = 0; i < 10; ++i) KMSReleaseMemPtr(blocks[i]);
  KMSMemAllocDisposeFreePtrs();
  KMSMemAllocDisposeFreePtrs();
  EXPECT_EQ(streamingMemoryUse().allocated, 0u);
}

TEST(StreamingMessages, ShareTheirDataOrHaveTheirOwn) {
  KMSStreamBuffer* const message = bufferWith("0123456789");
  KMSCatMessage(message, bufferWith(""));
  KMSStreamBuffer* const last = bufferWith("abcde");
  EXPECT_EQ(KMSCatMessage(message, last), message->continuation);
  EXPECT_EQ(KMSMessageLength(message), 15u);

  KMSStreamBuffer* const shared = KMSDupMessage(message);
  KMSStreamBuffer* const copied = KMSCopyMessage(message);
  KMSStreamBuffer* const flat = KMSFlattenMessage(message);
  message->read[0] = 'x';
  KMSFreeMessage(message);
  EXPECT_EQ(textOf(shared), "x123456789||abcde|");
  EXPECT_EQ(textOf(copied), "0123456789||abcde|");
  EXPECT_EQ(copied->furtherDescription, 7u);
  EXPECT_EQ(textOf(flat), "0123456789abcde|");
  for (KMSStreamBuffer* one : {shared, copied, flat}) KMSFreeMessage(one);
  EXPECT_EQ(streamingMemoryUse().allocated, streamingMemoryUse().unused);
  EXPECT_EQ(KMSMessageLength(nullptr), 0u);
}
