/*
 * Tests work contexts, which hold values under a pair of keys, let go of them through release
 * callbacks, and can be found by an identifier. A test creates its contexts, sets and reads
 * values, and gives back each reference it got, whether from creating or from a look-up. The later
 * tests are about the end of a context: what its callbacks may still do, and that no look-up finds
 * it afterwards.
 */
#include "kinemo/work_context.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "host/mirel/mirel.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"

TEST(WorkContext, KeepsSmallValues) {
  KMWorkContext context = nullptr;
  ASSERT_EQ(KMWorkContextCreate(nullptr, &context), 0);
  // The address of the loop variable is passed, so the second loop can read 0 to 10 only if the
  // bytes were copied when they were set.
  for (std::uint32_t i = 0; i < 11; ++i)
    EXPECT_EQ(KMWorkContextSetValue(context, 'moov', i, 4, &i, nullptr), 0);
  for (std::uint32_t i = 0, value = 99; i < 11; ++i) {
    EXPECT_EQ(KMWorkContextGetValue(context, 'moov', i, 4, &value, nullptr), 0);
    EXPECT_EQ(value, i);
  }
  char buffer[16] = {};
  std::uint32_t size = 0;
  EXPECT_EQ(KMWorkContextSetValue(context, 'moov', 'flag', 1, "\1", nullptr), 0);
  EXPECT_EQ(KMWorkContextGetValue(context, 'moov', 'flag', 1, buffer, &size), 0);
  EXPECT_EQ(size, 1u);
  // The value under 5 has 4 bytes. A buffer of 1 byte gets an error, not a part of the value.
  EXPECT_EQ(KMWorkContextGetValue(context, 'moov', 5, 1, buffer, nullptr), bufferTooSmall);
  EXPECT_EQ(KMWorkContextGetValue(context, 'moov', 99, 4, buffer, nullptr), noSuchProperty);
  // A size of 5 is refused, and the refused value must leave no entry behind.
  EXPECT_EQ(KMWorkContextSetValue(context, 'moov', 'big!', 5, buffer, nullptr), workContextMismatch);
  EXPECT_FALSE(KMWorkContextHasValue(context, 'moov', 'big!', nullptr));
  KMWorkContextRelease(context);
}

TEST(WorkContext, LetsGoOfReferencesOnce) {
  KMWorkContext context = nullptr;
  ASSERT_EQ(KMWorkContextCreate(nullptr, &context), 0);
  const Owned<MRStringRef> first(MRStringCreateWithCString(nullptr, "first", 0x600));
  const Owned<MRStringRef> second(MRStringCreateWithCString(nullptr, "second", 0x600));
  for (MRStringRef text : {first.get(), second.get()}) {
    // This retain is the reference that the context takes over, so each string stands at 2 when it
    // is set. Setting the second under the same keys brings the first back to 1, and the second
    // follows when the context goes.
    MRRetain(text);
    EXPECT_EQ(KMWorkContextSetValue(context, 'moov', 'prfl', sizeof text, &text,
                                    KMWorkContextGetReleaseInfoForMRType()),
              0);
  }
  EXPECT_EQ(MRGetRetainCount(first), 1);
  EXPECT_EQ(MRGetRetainCount(second), 2);
  KMWorkContextRelease(context);
  EXPECT_EQ(MRGetRetainCount(second), 1);
}

TEST(WorkContext, CanBeAskedWhileItsValuesGo) {
  // Static, because the callback has no captures and still must reach both.
  static KMWorkContext context;
  static int gone;
  ASSERT_EQ(KMWorkContextCreate(nullptr, &context), 0);
  const KMWorkContextReleaseInfo release{
      [](Word value, Word) {
        ++gone;
        std::uint32_t next = 0;
        // While value 1 goes, 2 must still be readable, and so on up to 20, where there is no 21
        // and next stays 0.
        KMWorkContextGetValue(context, 'test', value.to<std::uint32_t>() + 1, 4, &next, nullptr);
        EXPECT_EQ(next, value == Word(20) ? 0 : value.to<std::uint32_t>() + 1);
        // A context on its way out takes no new values, which would come too late for the release
        // that is under way.
        EXPECT_NE(KMWorkContextSetValue(context, 'more', next, 4, &next, nullptr), 0);
      },
      0};
  for (std::uint32_t i = 1; i <= 20; ++i)
    EXPECT_EQ(KMWorkContextSetValue(context, 'test', i, 4, &i, &release), 0);
  KMWorkContextRelease(context);
  // One call for each value: none is forgotten and none released twice.
  EXPECT_EQ(gone, 20);
}

TEST(WorkContext, IsFoundByItsIdentifier) {
  const KMUUID identifier{{1, 2, 3}};
  KMWorkContext older = nullptr, newer = nullptr, found = nullptr;
  // Both contexts get the same identifier, and the look-up below must prefer the one that got it
  // last.
  for (KMWorkContext* context : {&older, &newer}) {
    ASSERT_EQ(KMWorkContextCreate(nullptr, context), 0);
    EXPECT_EQ(KMWorkContextSetProperty(*context, 'kmim', 'uuid', 16, &identifier), 0);
  }
  EXPECT_EQ(KMWorkContextCopyForMediaContextID(&identifier, &found), 0);
  EXPECT_EQ(found, newer);
  KMUUID read;
  EXPECT_EQ(KMWorkContextGetProperty(found, 'kmim', 'uuid', 15, &read, nullptr), bufferTooSmall);
  EXPECT_EQ(KMWorkContextGetProperty(found, 'kmim', 'uuid', 16, &read, nullptr), 0);
  EXPECT_EQ(read, identifier);
  // The look-up gave a reference of its own, so newer is released twice, once under the name
  // found. After that nothing may keep either context findable.
  for (KMWorkContext context : {older, newer, found}) KMWorkContextRelease(context);
  EXPECT_EQ(KMWorkContextCopyForMediaContextID(&identifier, &found), workContextMismatch);
}

// A look-up must never bring back a context whose last release has begun.
TEST(WorkContextThreads, LookUpsRaceWithTheLastRelease) {
  const KMUUID identifier{{7}};
  std::atomic<bool> done{false};
  // The finder may get its reference just before the main thread gives up its own, and then the
  // finder's release is the last one. Both orders must work.
  std::thread finder([&] {
    while (!done) {
      KMWorkContext found = nullptr;
      if (KMWorkContextCopyForMediaContextID(&identifier, &found) == 0) KMWorkContextRelease(found);
    }
  });
  for (int i = 0; i < 2000; ++i) {
    KMWorkContext context = nullptr;
    KMWorkContextCreate(nullptr, &context);
    KMWorkContextSetProperty(context, 'kmim', 'uuid', 16, &identifier);
    KMWorkContextRelease(context);
  }
  // The finder uses done and identifier by reference, so it must be stopped and joined before they
  // go out of scope.
  done = true;
  finder.join();
}
