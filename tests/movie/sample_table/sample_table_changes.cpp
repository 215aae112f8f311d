// Whatever is changed, a table answers like a new one with the same entries.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "tests/movie/sample_tables.h"

namespace {

std::mt19937 generator{1};  // NOLINT: the same steps each time
// Both ends are included: random(-2, 1) takes the remainder by 4 and gives -2 to 1. With most =
// least - 1 the division would be by 0.
std::int64_t random(std::int64_t least, std::int64_t most) {
  return least + static_cast<std::int64_t>(generator() % static_cast<std::uint64_t>(most - least + 1));
}

// Hands over only what each entry states itself. The new table has to work out sample numbers and
// decode times, so nothing that the changed table may have kept gets into it. Description IDs are
// left out too.
Owned<KMSampleTable> sameEntries(KMSampleTable table) {
  Owned<KMSampleTable> same;
  KMSampleTableCreateMutable(nullptr, KMSampleTableGetTimeScale(table), nullptr, same.out());
  for (std::uint32_t i = 1; i <= KMSampleTableGetNumberOfEntries(table); ++i) {
    std::int64_t dataOffset = 0, duration = 0, displayOffset = 0;
    std::uint32_t size = 0, count = 0, flags = 0;
    KMSampleTableGetEntryInfo(table, i, &dataOffset, &size, &duration, &displayOffset, &count, &flags);
    KMSampleTableAddEntry(same, dataOffset, size, duration, displayOffset, count, flags, nullptr);
  }
  return same;
}

std::string answersOf(KMSampleTable table) {
  std::string all = entriesOf(table) + "samples " + std::to_string(KMSampleTableGetNumberOfSamples(table));
  bool hasOffsets = false;
  KMSampleTableGetAnyNonZeroDisplayOffsetsExist(table, 1, KMSampleTableGetNumberOfEntries(table),
                                                &hasOffsets);
  all += hasOffsets ? " offsets" : "";
  STSampleInfo info{};
  // Runs from 0 to one past the last sample, so two numbers without a sample are asked as well.
  // Their error codes go into the text in place of a time.
  for (std::int64_t sample = 0; sample <= KMSampleTableGetNumberOfSamples(table) + 1; ++sample) {
    const OSErr error = KMSampleTableSampleNumToDecodeTime(table, sample, &info);
    all += " " + std::to_string(error ? error : info.decodeTime);
  }
  for (std::int64_t time = -1; time < 200; time += 7) {
    const OSErr error = KMSampleTableDecodeTimeToSampleNum(table, time, &info);
    all += " " + std::to_string(error ? error : info.sampleNum);
  }
  return all;
}

void changeSomething(KMSampleTable table, KMSampleTable other) {
  const auto count = static_cast<std::int64_t>(KMSampleTableGetNumberOfEntries(table));
  // For an empty table this is 1, an entry that does not exist; the max also keeps the range of
  // random valid. Errors of the changes are not looked at, as the answers must agree after a
  // refused change too.
  const auto entry = static_cast<std::uint32_t>(random(1, std::max<std::int64_t>(count, 1)));
  switch (random(0, 8)) {
    case 0:
      KMSampleTableSetTimeScale(table, static_cast<TimeScale>(random(1, 4) * 300));
      break;
    case 1:
      KMSampleTableSetEntryNumberOfSamples(table, entry, static_cast<std::uint32_t>(random(0, 4)));
      break;
    case 2:
      KMSampleTableSetEntryDecodeDuration(table, entry, random(1, 20));
      break;
    case 3:
      KMSampleTableSetEntryDisplayOffset(table, entry, random(0, 1));
      break;
    case 4:
      // With one entry and -2 the sum is -1, which would become a huge unsigned number; the lower
      // limit makes it 0. The upper one keeps the tables short.
      KMSampleTableSetNumberOfEntries(
          table, static_cast<std::uint32_t>(std::clamp<std::int64_t>(count + random(-2, 1), 0, 12)));
      break;
    case 5:
      KMSampleTableReplaceEntries(table, entry, other, 1, 2, true);
      break;
    case 6:
      KMSampleTableReplaceRange(table, random(1, 9), random(0, 3), other, random(1, 4), random(0, 3));
      break;
    case 7:
      KMSampleTableSetEntryInfo(table, entry, 0, 100, random(1, 9), 0,
                                static_cast<std::uint32_t>(random(0, 3)), 0);
      break;
    default:
      addRuns(table, {{static_cast<std::uint32_t>(random(1, 3)), random(1, 9), random(0, 1)}});
  }
}

}  // namespace

TEST(SampleTableChanges, AreInAllAnswersAtOnce) {
  const Owned<KMSampleTable> table = tableOf({{2}, {3}});
  Owned<KMSampleTable> other;  // with the numbers of the table that it comes from
  const Owned<KMSampleTable> source = tableOf({{5}, {3, 7}, {2, 3, 4}});
  KMSampleTableCreateMutableCopyFromRange(nullptr, source, nullptr, 2, 2, other.out());
  for (int step = 0; step < 3000; ++step) {
    changeSomething(table, other);
    if (step % 2) continue;  // some changes come one after the other
    // Asking the table also gives it the chance to keep what it has worked out. The next two
    // changes then have to bring all of that up to date.
    ASSERT_EQ(answersOf(table), answersOf(sameEntries(table))) << "step " << step;
  }
}
