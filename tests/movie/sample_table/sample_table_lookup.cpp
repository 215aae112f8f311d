/*
 * Checks how a sample table is searched: from a sample to its entry, its data and the next sample
 * that differs in a chosen way, and from entries back to samples. Samples and entries count from
 * 1, and 0 stands for none. The expected numbers can be worked out from the runs each table is
 * built of.
 */
#include <gtest/gtest.h>

#include "tests/movie/sample_tables.h"

TEST(SampleTableLookup, EntriesWithoutSamplesAreNeverFound) {
  const Owned<KMSampleTable> table = tableOf({{3}, {0}, {2}});
  const auto entryOf = [&](std::int64_t sample) {
    // 99 is no right answer below, so an output left unwritten fails even where 0 is expected.
    std::uint32_t entry = 99;
    std::int64_t first = 99;
    EXPECT_EQ(KMSampleTableSampleNumToEntryIndex(table, sample, &entry, &first), 0);
    return std::pair(entry, first);
  };
  for (int round = 0; round < 2; ++round) {  // as numbered one by one, and all at once
    EXPECT_EQ(entryOf(5), std::pair(3u, std::int64_t{4}));
    EXPECT_EQ(entryOf(2), std::pair(1u, std::int64_t{1}));
    EXPECT_EQ(entryOf(4), std::pair(3u, std::int64_t{4}));
    EXPECT_EQ(entryOf(6), std::pair(0u, std::int64_t{0}));
    EXPECT_EQ(entryOf(0), std::pair(0u, std::int64_t{0}));
    KMSampleTableSetEntryInfo(table, 3, 0, 200, 10, 0, 2, 0);
  }
}

TEST(SampleTableLookup, SizesAreCutToWholeBytes) {
  const Owned<KMSampleTable> table = tableOf({});
  KMSampleTableAddEntry(table, 1000, 10, 1, 0, 3, 0, nullptr);
  // 10 bytes over 3 samples give 3 bytes each, so sample 3 starts at 1000 + 2 * 3 = 1006.
  EXPECT_EQ(KMSampleTableGetDataSizePerSample(table, 2), 3u);
  EXPECT_EQ(KMSampleTableGetDataOffset(table, 3), 1006);
  EXPECT_EQ(KMSampleTableGetDataOffset(table, 4), 0);
}

TEST(SampleTableLookup, NextAttributeChange) {
  // The runs hold samples 1-2, 3-5 and 6-9, then one each for 10 to 13. The data is contiguous up
  // to 1000 and again from 5000, so contiguity is broken at sample 11.
  const Owned<KMSampleTable> table = tableOf({
      {2, 10, 0, 0, 100, 1, 0},
      {3, 10, 0, 200, 100, 1, 0},
      {4, 10, 5, 500, 100, 1, 0},
      {1, 10, 5, 900, 100, 2, 0},
      {1, 10, 5, 5000, 50, 2, 0},
      {1, 10, 5, 5050, 50, 2, 8},
      {1, 11, 5, 5100, 50, 2, 8},
  });
  const struct {
    std::int64_t from;
    std::uint32_t attributes;
    std::int64_t next;
  } cases[] = {
      {1, 0, 3},
      {1, kmSampleTableDisplayOffset, 6},
      {1, kmSampleTableDescriptionID, 10},
      {4, kmSampleTableContiguity, 11},
      {1, kmSampleTableSizePerSample, 11},
      {1, kmSampleTableSampleFlags, 12},
      {1, kmSampleTableDecodeDuration, 13},
      {11, kmSampleTableContiguity | kmSampleTableSizePerSample, 14},
      {1, kmSampleTableContiguity | kmSampleTableDescriptionID, 10},
      {10, kmSampleTableContiguity | kmSampleTableSampleFlags, 11},
  };
  for (const auto& c : cases) {
    std::int64_t next = 0;
    EXPECT_EQ(KMSampleTableGetNextAttributeChange(table, c.from, c.attributes, &next), 0);
    EXPECT_EQ(next, c.next) << c.from << " " << c.attributes;
  }
  std::int64_t next = 1;
  // 13 is the last sample, so 14 can be the answer for no further change but not a sample to start
  // from.
  EXPECT_EQ(KMSampleTableGetNextAttributeChange(table, 14, 0, &next), noSuchSample);
  EXPECT_EQ(next, 0);
}

TEST(SampleTableLookup, SamplesOfARangeOfEntries) {
  const Owned<KMSampleTable> table = tableOf({{2}, {3}, {4}});
  std::int64_t first = 0, last = 0;
  EXPECT_EQ(KMSampleTableEntryRangeToSampleNumRange(table, 2, 2, &first, &last), 0);
  EXPECT_EQ(first, 3);
  EXPECT_EQ(last, 9);
  // 2 + UINT32_MAX wraps to 1 in 32 bits, so the range must be refused rather than added up.
  EXPECT_EQ(KMSampleTableEntryRangeToSampleNumRange(table, 2, UINT32_MAX, &first, &last), paramErr);
  EXPECT_EQ(first, 3);
  EXPECT_EQ(last, 0);
}
