#include "kinemo/handles.h"

#include <gtest/gtest.h>

#include <string_view>

#include "host/memory.h"
#include "host/testing/memory.h"
#include "tests/support/bytes.h"

using namespace std::string_view_literals;

TEST(Handles, AreCompared) {
  struct {
    std::string_view a, b;
    bool equal, equalAsFarAsSized;
  } const cases[] = {
      {"\0\0\0\6ab"sv, "\0\0\0\6ab"sv, true, true},
      {"\0\0\0\6ab"sv, "\0\0\0\6ac"sv, false, false},
      {"\0\0\0\6abc"sv, "\0\0\0\6abd"sv, false, true},
      {"\0\0\0\6abc"sv, "\0\0\0\7abc"sv, false, false},
      {"\0\0\0\20ab"sv, "\0\0\0\20ab"sv, true, false},  // shorter than they say
      {"\377\0\0\0a"sv, "\377\0\0\0b"sv, false, true},
      {"ab"sv, "ab"sv, true, false},
      {""sv, ""sv, true, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(EqualHandles(handleOf(c.a), handleOf(c.b)), c.equal) << c.a << ' ' << c.b;
    EXPECT_EQ(SizedDataHEqual(handleOf(c.a), handleOf(c.b)), c.equalAsFarAsSized) << c.a << ' ' << c.b;
  }
}

TEST(Handles, CopyTheirBytes) {
  const OwnedHandle from = handleOf("more"), to = handleOf("x");
  EXPECT_EQ(CopyHandleData(from, to), noErr);
  EXPECT_TRUE(EqualHandles(from, to));
  EXPECT_EQ(CopyHandleData(nullptr, to), nilHandleErr);
  EXPECT_TRUE(EqualHandles(from, to));
}

TEST(Handles, CanBeginWithAType) {
  const OwnedHandle handle(NewTypedHandleClear(8, 'test'));
  const auto* words = reinterpret_cast<OSType*>(*handle);
  EXPECT_EQ(words[0], 'test');
  EXPECT_EQ(words[1], 0u);
  OSErr error = noErr;
  EXPECT_EQ(KMNewTypedHandle(3, 'test', &error), nullptr) << "there is no room for the type";
  EXPECT_EQ(error, paramErr);
  MemoryFailure failure(1);
  EXPECT_EQ(KMNewTypedHandleClear(8, 'test', &error), nullptr);
  EXPECT_EQ(error, memFullErr);
}

TEST(Handles, StoreRegions) {
  RgnHandle region = NewRgn(), other = NewRgn();
  SetRectRgn(region, 0, 0, 10, 10);
  SetRectRgn(other, 2, 2, 4, 4);
  DiffRgn(region, other, region);
  const OwnedHandle storage(KMNewRegionForStorage(region));
  RgnHandle copy = KMNewRegionFromStorage(storage);
  ASSERT_NE(copy, nullptr);
  EXPECT_TRUE(EqualRgn(copy, region));
  for (RgnHandle one : {region, other, copy}) DisposeRgn(one);
  EXPECT_EQ(KMNewRegionFromStorage(handleOf("no region")), nullptr);
  EXPECT_EQ(KMNewRegionForStorage(nullptr), nullptr);
}
