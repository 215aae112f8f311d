/*
 * Checks how samples or whole entries of one table take the place of some in another.
 * KMSampleTableReplaceRange works by sample numbers and cuts entries where a range begins or ends
 * inside them; KMSampleTableReplaceEntries works by entry numbers. Ranges of samples bring their
 * descriptions along and have their times turned into the scale of the table they go to. Layouts
 * are compared as text from entriesOf.
 */
#include <gtest/gtest.h>

#include "host/memory.h"
#include "tests/movie/sample_tables.h"

namespace {

std::int32_t addDescription(KMSampleTable table, OSType format, std::int32_t mediaID) {
  const OwnedHandle handle(QRMemNewHandleClear(sizeof(SampleDescription)));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(static_cast<Handle>(handle));
  (*description)->size = sizeof(SampleDescription);
  (*description)->format = format;
  std::int32_t id = 0;
  EXPECT_EQ(KMSampleTableAddSampleDescription(table, description, mediaID, &id), 0);
  return id;
}

}  // namespace

TEST(SampleTableReplace, EntriesAreSplitAndTrimmed) {
  const struct {
    std::vector<SampleRun> runs;
    // A first of -1 appends, and a count of -1 reaches to the end. A count of 0 inserts without
    // removing or, on the source's side, removes without inserting. A first just past the last
    // sample is still a place to write to.
    std::int64_t first, count, sourceFirst, sourceCount;
    const char* result;
  } cases[] = {
      // The source has the samples 1 to 5 at 9000 and the samples 6 and 7 at 7000.
      {{}, -1, 0, 2, 3, "1x3@9100+300 "},
      {{}, 1, -1, 1, 2, "1x2@9000+200 "},
      {{{10}}, 3, 3, 6, 1, "1x2@0+200 3x1@7000+100 4x5@500+500 "},
      {{{10}}, 6, 5, 1, 0, "1x5@0+500 "},
      {{{10}}, 4, 0, 5, 2, "1x3@0+300 4x1@9400+100 5x1@7000+100 6x7@300+700 "},
      {{{5}, {5, 10, 0, 1000}, {5, 10, 0, 2000}}, 1, 7, 1, 3, "1x3@9000+300 4x3@1200+300 7x5@2000+500 "},
      {{{5}, {5, 10, 0, 1000}}, 6, 0, 7, -1, "1x5@0+500 6x1@7100+100 7x5@1000+500 "},
      {{{5}, {5, 10, 0, 1000}}, 4, -1, 6, -1, "1x3@0+300 4x2@7000+200 "},
      {{{5}}, 6, 3, 1, -1, "1x5@0+500 6x5@9000+500 11x2@7000+200 "},
      {{{5}}, 1, -1, 8, -1, ""},
  };
  const Owned<KMSampleTable> source = tableOf({{5, 10, 0, 9000}, {2, 10, 0, 7000}});
  for (const auto& c : cases) {
    const Owned<KMSampleTable> table = tableOf(c.runs);
    // The fifth case, for example, puts source samples 5 and 6 before sample 4 of ten and cuts
    // both tables: 1 to 3 stay at 0, source sample 5 lies at 9000 + 4 * 100, sample 6 at 7000, and
    // the old 4 to 10 go on from 300 as 6 to 12.
    EXPECT_EQ(KMSampleTableReplaceRange(table, c.first, c.count, source, c.sourceFirst, c.sourceCount), 0);
    EXPECT_EQ(entriesOf(table), c.result);
  }
}

TEST(SampleTableReplace, DescriptionsComeAlong) {
  const Owned<KMSampleTable> table = tableOf({}), source = tableOf({});
  addDescription(table, 'same', 1);
  const std::int32_t unused = addDescription(source, 'none', 2), added = addDescription(source, 'more', 3),
                     same = addDescription(source, 'same', 4);
  addRuns(source, {{1, 1, 0, 0, 1, unused}, {1, 1, 0, 0, 1, added}, {1, 1, 0, 0, 1, same}, {1}});
  ASSERT_EQ(KMSampleTableReplaceRange(table, -1, 0, source, 2, -1), 0);
  // 'more' is new and becomes 2, 'same' meets its like although the media IDs 4 and 1 differ, and
  // 0 stays 0. 'none' belongs to no copied sample, so no description 3 comes of it.
  EXPECT_EQ(KMSampleTableGetSampleDescriptionID(table, 1), 2);
  EXPECT_EQ(KMSampleTableGetSampleDescriptionID(table, 2), 1);
  EXPECT_EQ(KMSampleTableGetSampleDescriptionID(table, 3), 0);
  std::int32_t mediaID = 0;
  EXPECT_EQ(KMSampleTableCopySampleDescription(table, 2, &mediaID, nullptr), 0);
  EXPECT_EQ(mediaID, 3);
  EXPECT_EQ(KMSampleTableCopySampleDescription(table, 3, nullptr, nullptr), noSuchSampleDescription);

  // A number that belongs to no description, however large, changes nothing.
  for (const std::int32_t wrong : {4, -1, INT32_MAX}) {
    KMSampleTableSetEntryDescriptionID(source, 1, wrong);
    EXPECT_EQ(KMSampleTableReplaceRange(table, -1, 0, source, 1, -1), noSuchSampleDescription);
  }
  EXPECT_EQ(KMSampleTableGetNumberOfSamples(table), 3);
}

TEST(SampleTableReplace, TimesAreConverted) {
  // One unit of the table is 600 of the source's. 1500 becomes 2, while 1 and -1, which are less
  // than a unit, become 1 and -1 rather than 0; a true 0 stays.
  const Owned<KMSampleTable> table = tableOf({}, 1),
                             source = tableOf({{1, 1, 1}, {1, 1500, -1}, {1, 0, 0}}, 600);
  ASSERT_EQ(KMSampleTableReplaceRange(table, -1, 0, source, 1, -1), 0);
  std::int64_t durations[3], offsets[3];
  KMSampleTableGetEntriesDecodeDurations(table, 1, 3, durations);
  KMSampleTableGetEntriesDisplayOffsets(table, 1, 3, offsets);
  EXPECT_EQ(std::vector(durations, durations + 3), (std::vector<std::int64_t>{1, 2, 0}));
  EXPECT_EQ(std::vector(offsets, offsets + 3), (std::vector<std::int64_t>{1, -1, 0}));
}

TEST(SampleTableReplace, RangesOutsideTheTables) {
  const Owned<KMSampleTable> table = tableOf({{5}}), source = tableOf({{2}});
  const auto replace = [&](std::int64_t first, std::int64_t count, std::int64_t sourceFirst,
                           std::int64_t sourceCount) {
    return KMSampleTableReplaceRange(table, first, count, source, sourceFirst, sourceCount);
  };
  EXPECT_EQ(replace(0, 1, 1, 1), noSuchSample);
  EXPECT_EQ(replace(5, 2, 1, 1), noSuchSample);
  EXPECT_EQ(replace(7, -1, 1, 1), noSuchSample);
  // 2 + INT64_MAX overflows, so the end of the range cannot be found by a plain sum.
  EXPECT_EQ(replace(2, INT64_MAX, 1, 1), noSuchSample);
  EXPECT_EQ(replace(1, 1, 2, 2), noSuchSample);
  EXPECT_EQ(replace(1, 1, INT64_MIN, -1), noSuchSample);
  EXPECT_EQ(replace(1, 1, 1, -5), noSuchSample);
  EXPECT_EQ(KMSampleTableReplaceRange(table, 1, 1, table, 1, 1), paramErr);
  EXPECT_EQ(entriesOf(table), "1x5@0+500 ");
}

TEST(SampleTableReplace, WholeEntriesAreCopiedAndNumberedAnew) {
  const Owned<KMSampleTable> table = tableOf({}), source = tableOf({{2}, {3}, {4}, {1}});
  // With false as the last argument the empty table refuses the three entries; with true it grows
  // by them.
  EXPECT_EQ(KMSampleTableReplaceEntries(table, 1, source, 2, 3, false), paramErr);
  EXPECT_EQ(KMSampleTableReplaceEntries(table, 1, source, 3, 3, true), paramErr);
  EXPECT_EQ(KMSampleTableReplaceEntries(table, 1, source, 2, 3, true), 0);
  EXPECT_EQ(entriesOf(table), "1x3@0+300 4x4@0+400 8x1@0+100 ");
  // Here a table may be its own source: copies of entries 1 and 2 replace the third and add a
  // fourth, and their samples are numbered on from 8.
  EXPECT_EQ(KMSampleTableReplaceEntries(table, 3, table, 1, 2, true), 0);
  EXPECT_EQ(entriesOf(table), "1x3@0+300 4x4@0+400 8x3@0+300 11x4@0+400 ");
}
