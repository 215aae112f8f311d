/*
 * Checks a sample table against a plain list of samples that gets the same changes. Writer puts a
 * random run into both, and expectSamples then asks the table for each sample by number and by
 * time and compares the answers with the list. The other tests build small tables with tableOf and
 * addRuns and compare fixed results: derived numbers and times, copies, rounding, limits and
 * refused arguments. The last one uses an allocator that runs out of blocks. The table counts
 * entries and samples from 1, the list from 0.
 */
#include "kinemo/sample_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "host/memory.h"
#include "host/mirel/allocator.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "movie/sample_table/table.h"
#include "tests/movie/sample_tables.h"

namespace {

// The model keeps no number and no decode time, as both follow from the place in the list and the
// durations before it. An insertion or removal thus needs no renumbering.
struct Sample {
  std::int64_t dataOffset;
  std::uint32_t size;
  std::int64_t duration, displayOffset;
  // Compared in place of the description ID, because IDs go by the order of addition: 'c' may have
  // ID 1 in a source and 3 in the table that takes its samples.
  OSType format;  // of its description
  std::uint32_t flags;
};

// Gives 0 for an ID that the table refuses. Writer uses no such format, so a wrong ID shows up as
// a difference in expectSamples.
OSType formatOf(KMSampleTable table, std::int32_t descriptionID) {
  SampleDescriptionHandle description = nullptr;
  if (KMSampleTableCopySampleDescription(table, descriptionID, nullptr, &description)) return 0;
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  return (*description)->format;
}

// Every sample by its number, and by the first and the last moment of its decode span.
void expectSamples(KMSampleTable table, const std::vector<Sample>& samples) {
  ASSERT_EQ(KMSampleTableGetNumberOfSamples(table), static_cast<std::int64_t>(samples.size()));
  std::int64_t number = 0, time = 0;
  for (const Sample& sample : samples) {
    ++number;
    ASSERT_EQ(KMSampleTableGetDataOffset(table, number), sample.dataOffset) << number;
    ASSERT_EQ(KMSampleTableGetDataSizePerSample(table, number), sample.size) << number;
    ASSERT_EQ(KMSampleTableGetDecodeDuration(table, number), sample.duration) << number;
    ASSERT_EQ(KMSampleTableGetDisplayOffset(table, number), sample.displayOffset) << number;
    ASSERT_EQ(KMSampleTableGetSampleFlags(table, number), sample.flags) << number;
    ASSERT_EQ(formatOf(table, KMSampleTableGetSampleDescriptionID(table, number)), sample.format) << number;
    // A sample of duration 10 at time 30 is asked for at 30 and at 39, and both must give 30 as
    // its decode time. A duration of 0 would ask for a moment before the span, so the samples need
    // at least 1.
    for (const std::int64_t moment : {time, time + sample.duration - 1}) {
      STSampleInfo info{};
      ASSERT_EQ(KMSampleTableDecodeTimeToSampleNum(table, moment, &info), 0) << moment;
      ASSERT_EQ(info.sampleNum, number);
      ASSERT_EQ(info.decodeTime, time);
      ASSERT_EQ(info.decodeDuration, sample.duration);
      ASSERT_EQ(info.displayOffset, sample.displayOffset);
    }
    STSampleInfo info{};
    ASSERT_EQ(KMSampleTableSampleNumToDecodeTime(table, number, &info), 0);
    ASSERT_EQ(info.decodeTime, time);
    time += sample.duration;
  }
  OSErr error = -1;
  EXPECT_EQ(KMSampleTableGetTotalDecodeDuration(table, &error), time);
  EXPECT_EQ(error, 0);
  STSampleInfo info;
  // time is now the sum of all durations, the first moment behind the last sample. For an empty
  // list it is 0, where there is no sample either.
  EXPECT_EQ(KMSampleTableDecodeTimeToSampleNum(table, time, &info), noSampleAtTime);
  EXPECT_EQ(KMSampleTableDecodeTimeToSampleNum(table, -1, &info), noSampleAtTime);
  EXPECT_EQ(KMSampleTableSampleNumToDecodeTime(table, number + 1, &info), noSuchSample);
}

// Runs of random samples, added to a table and to its model. The descriptions have the formats 'a', 'b' and
// 'c'.
class Writer {
 public:
  explicit Writer(unsigned seed) : random(seed) {}
  // Both ends are included: upTo(2) gives 0, 1 or 2. The limit must not be negative, so callers
  // subtract 1 only from what is at least 1.
  int upTo(int limit) { return std::uniform_int_distribution<int>(0, limit)(random); }

  void add(KMSampleTable table, std::vector<Sample>& model, int longestRun) {
    const OSType format = 'a' + static_cast<OSType>(upTo(2));
    const OwnedHandle description(QRMemNewHandleClear(sizeof(SampleDescription)));
    const auto typed = reinterpret_cast<SampleDescriptionHandle>(static_cast<Handle>(description));
    (*typed)->size = sizeof(SampleDescription);
    (*typed)->format = format;
    std::int32_t id = 0;
    // Done for each run, though there are just three formats: the table answers the ID that an
    // equal description already has.
    ASSERT_EQ(KMSampleTableAddSampleDescription(table, typed, 0, &id), 0);

    const std::uint32_t count = static_cast<std::uint32_t>(1 + upTo(longestRun - 1));
    // Offsets are multiples of 16 up to 2^34, so many need more than 32 bits. Durations go from 1
    // to 41 and display offsets from -20 to 40. The braces evaluate the calls from left to right,
    // which keeps the random sequence fixed.
    Sample sample{upTo(1 << 30) * 16ll,
                  static_cast<std::uint32_t>(upTo(5000)),
                  1 + upTo(40),
                  upTo(60) - 20,
                  format,
                  static_cast<std::uint32_t>(upTo(3))};
    std::int64_t first = 0;
    ASSERT_EQ(KMSampleTableAddSampleReferences(table, sample.dataOffset, sample.size, sample.duration,
                                               sample.displayOffset, count, sample.flags, id, &first),
              0);
    ASSERT_EQ(first, static_cast<std::int64_t>(model.size()) + 1);
    // The samples of a run lie one behind the other: with offset 1600 and size 50 they are at
    // 1600, 1650 and 1700.
    for (std::uint32_t i = 0; i < count; ++i, sample.dataOffset += sample.size) model.push_back(sample);
  }

 private:
  std::mt19937 random;
};

}  // namespace

TEST(SampleTable, TenThousandSamplesAreReadBackByNumberAndTime) {
  const Owned<KMSampleTable> table = tableOf({});
  std::vector<Sample> model;
  Writer writer(1);
  for (int i = 0; i < 10000; ++i) writer.add(table, model, 1);
  expectSamples(table, model);
}

TEST(SampleTable, RandomEditsAgreeWithAPlainList) {
  Writer writer(2);
  const Owned<KMSampleTable> table = tableOf({});
  std::vector<Sample> model;
  // A failed ASSERT in add or expectSamples leaves only that function. Without HasFatalFailure the
  // loop would go on with a table and a list that no longer agree.
  for (int step = 0; step < 600 && !HasFatalFailure(); ++step) {
    SCOPED_TRACE(step);
    const int size = static_cast<int>(model.size());
    // first counts from 0 and may equal size, the place behind the last sample; removed is then 0.
    // With 7 samples, a first of 7 makes the table change at sample 8.
    const int first = writer.upTo(size), removed = writer.upTo(std::min(size - first, 30));
    const auto at = model.begin() + first;
    switch (writer.upTo(4)) {
      case 0:
        writer.add(table, model, 12);
        break;
      case 1:  // an entry is changed; what is derived from it follows with the next addition
        if (size) {
          const std::uint32_t index = static_cast<std::uint32_t>(
              1 + writer.upTo(static_cast<int>(KMSampleTableGetNumberOfEntries(table)) - 1));
          // A copy taken before the change, to tell which samples of the list belong to the entry.
          // With first sample 5 and 3 samples these are the places 4 to 6.
          const KMSampleTableEntry entry = KMSampleTableGetEntriesPtr(table, nullptr)[index - 1];
          KMSampleTableSetEntryDecodeDuration(table, index, 7);
          for (std::uint32_t i = 0; i < entry.numberOfSamples; ++i) {
            model[static_cast<std::size_t>(entry.firstSampleNum) - 1 + i].duration = 7;
          }
          writer.add(table, model, 12);
        }
        break;
      case 2:
        ASSERT_EQ(KMSampleTableReplaceRange(table, first + 1, removed, nullptr, 0, 0), 0);
        model.erase(at, at + removed);
        break;
      // Takes two of the five numbers, so replacing is the likeliest edit. The source has its own
      // descriptions, whose IDs need not agree with those of the table.
      default: {
        const Owned<KMSampleTable> source = tableOf({});
        std::vector<Sample> more;
        for (int i = 0; i < 4; ++i) writer.add(source, more, 12);
        const int from = writer.upTo(static_cast<int>(more.size()) - 1);
        const int count = 1 + writer.upTo(static_cast<int>(more.size()) - from - 1);
        ASSERT_EQ(KMSampleTableReplaceRange(table, first + 1, removed, source, from + 1, count), 0);
        // erase answers the place behind the removed samples, and the new ones go right there.
        model.insert(model.erase(at, at + removed), more.begin() + from, more.begin() + from + count);
      }
    }
    if (step % 20 == 0) expectSamples(table, model);
  }
  expectSamples(table, model);
}

TEST(SampleTable, DerivedValuesFollowTheEntries) {
  const Owned<KMSampleTable> table = tableOf({{3, 10}, {2, 20}});
  KMSampleTableSetEntryNumberOfSamples(table, 1, 5);
  KMSampleTableSetEntryDisplayOffset(table, 1, 4);
  KMSampleTableSetEntryDescriptionID(table, 1, 3);
  bool any = false;
  EXPECT_EQ(KMSampleTableGetAnyNonZeroDisplayOffsetsExist(table, 1, 2, &any), 0);
  EXPECT_TRUE(any);
  // 5 + 2 samples, and below 5 * 10 + 2 * 20 = 90: both sums follow the new count of the first
  // entry.
  EXPECT_EQ(KMSampleTableGetNumberOfSamples(table), 7);
  EXPECT_EQ(KMSampleTableGetTotalDecodeDuration(table, nullptr), 90);

  // Sets the other fields together but takes no description ID, and the 3 set above goes back to
  // 0.
  EXPECT_EQ(KMSampleTableSetEntryInfo(table, 1, 0, 500, 10, 4, 5, 0), 0);
  EXPECT_EQ(KMSampleTableGetEntryDescriptionID(table, 1, nullptr), 0);
  EXPECT_EQ(KMSampleTableGetNumberOfSamples(table), 7);

  // New entries are passed over until they are filled in.
  EXPECT_EQ(KMSampleTableSetNumberOfEntries(table, 4), 0);
  addRuns(table, {{1}});
  // The two empty entries and the added run all start at number 8. Sample 8 must lead to the run,
  // and so must time 95, as the first two entries end at 90.
  EXPECT_EQ(entriesOf(table), "1x5@0+500 6x2@0+200 8x0@0+0 8x0@0+0 8x1@0+100 ");
  EXPECT_EQ(KMSampleTableGetDataSizePerSample(table, 8), 100u);
  STSampleInfo info{};
  EXPECT_EQ(KMSampleTableDecodeTimeToSampleNum(table, 95, &info), 0);
  EXPECT_EQ(info.sampleNum, 8u);

  // A table that is emptied and filled again counts anew.
  EXPECT_EQ(KMSampleTableSetNumberOfEntries(table, 0), 0);
  EXPECT_EQ(KMSampleTableGetEntriesPtr(table, nullptr), nullptr);
  addRuns(table, {{2}});
  EXPECT_EQ(KMSampleTableGetNumberOfSamples(table), 2);
}

TEST(SampleTable, CopiesHaveTheEntriesWithNumbersOfTheirOwn) {
  const Owned<KMSampleTable> source = tableOf({{3}, {2}, {4}}, 90);
  Owned<KMSampleTable> copy;
  ASSERT_EQ(KMSampleTableCreateMutableCopyFromRange(nullptr, source, nullptr, 2, 2, copy.out()), 0);
  // Entries 2 and 3 begin at samples 4 and 6 in the source, but at 1 and 3 in the copy.
  EXPECT_EQ(entriesOf(copy), "1x2@0+200 3x4@0+400 ");
  EXPECT_EQ(KMSampleTableGetTimeScale(copy), 90);
  EXPECT_EQ(KMSampleTableGetNumberOfSamples(copy), 6);
  addRuns(copy, {{1}});
  EXPECT_EQ(entriesOf(copy), "1x2@0+200 3x4@0+400 7x1@0+100 ");

  ASSERT_EQ(KMSampleTableCreateMutableCopy(nullptr, source, nullptr, copy.out()), 0);
  EXPECT_EQ(entriesOf(copy), entriesOf(source));
  KMSampleTable none = nullptr;
  EXPECT_EQ(KMSampleTableCreateMutableCopyFromRange(nullptr, source, nullptr, 3, 2, &none), paramErr);
  // In 32 bits 2 + 4294967295 gives 1, so a range check by such a sum would let this pass.
  EXPECT_EQ(KMSampleTableCreateMutableCopyFromRange(nullptr, source, nullptr, 2, UINT32_MAX, &none),
            paramErr);
  EXPECT_EQ(KMSampleTableCreateMutable(nullptr, 0, nullptr, &none), paramErr);
}

TEST(SampleTable, SampleReferencesBecomeEntries) {
  // The size in a record is that of all its samples together: 300 bytes for the three of the
  // first.
  const SampleRefRecord references[] = {{1000, 300, 10, 3, 0x4001}, {1300, 50, 20, 1, 2}};
  Owned<KMSampleTable> table = tableOf({{2, 5}});
  std::uint32_t first = 0;
  ASSERT_EQ(KMSampleTableAddEntriesFromSampleRefs(table, 2, references, &first), 0);
  EXPECT_EQ(first, 2u);
  EXPECT_EQ(entriesOf(table), "1x2@0+200 3x3@1000+300 6x1@1300+50 ");
  // 0x4001 comes back as 1, so the entry does not take over the upper bit.
  EXPECT_EQ(KMSampleTableGetSampleFlags(table, 3), 1u);
  STSampleInfo info{};
  // 2 * 5 + 3 * 10 = 40 is the first moment of the second record, whose sample has number 6.
  EXPECT_EQ(KMSampleTableDecodeTimeToSampleNum(table, 40, &info), 0);
  EXPECT_EQ(info.sampleNum, 6u);

  ASSERT_EQ(KMSampleTableCreateMutableFromSampleRefs(nullptr, 600, 2, references, table.out()), 0);
  EXPECT_EQ(entriesOf(table), "1x3@1000+300 4x1@1300+50 ");

  // What does not fit into one entry is refused: 5 GB, and 2^32 samples.
  EXPECT_EQ(KMSampleTableAddSampleReferences(table, 0, 1000000, 1, 0, 5000, 0, 0, nullptr), paramErr);
  EXPECT_EQ(KMSampleTableAddSampleReferences(table, 0, 0, 1, 0, std::int64_t{1} << 32, 0, 0, nullptr),
            paramErr);
}

TEST(SampleTable, FieldsOfSeveralEntries) {
  const Owned<KMSampleTable> table = tableOf({{1}, {1}, {1}, {1}, {1}, {1}});
  const std::int64_t values[] = {10, 20};
  std::int64_t read[5];
  // Two values for five entries: the last one serves for the rest. With no value there is nothing
  // to repeat, and the call is refused.
  ASSERT_EQ(KMSampleTableSetEntriesDecodeDurations(table, 2, 5, 2, values), 0);
  ASSERT_EQ(KMSampleTableGetEntriesDecodeDurations(table, 2, 5, read), 0);
  EXPECT_EQ(std::vector(read, read + 5), (std::vector<std::int64_t>{10, 20, 20, 20, 20}));
  EXPECT_EQ(KMSampleTableSetEntriesDecodeDurations(table, 2, 5, 0, values), paramErr);
  EXPECT_EQ(KMSampleTableSetEntriesDecodeDurations(table, 2, 6, 2, values), paramErr);
  EXPECT_EQ(KMSampleTableGetEntriesDecodeDurations(table, 0, 1, read), paramErr);
  OSErr error = 0;
  EXPECT_EQ(KMSampleTableGetEntryDataSize(table, 7, &error), 0u);
  EXPECT_EQ(error, paramErr);

  KMSampleTableSetEntryDataOffset(table, 3, std::int64_t{1} << 32);
  KMSampleTableSetEntrySampleFlags(table, 4, 6);
  bool far = false, flagged = true;
  // Entries 3 to 6, of which the first has an offset beyond 32 bits. From entry 4 the same count
  // would reach to 7 of six; that error also sets far back to false.
  EXPECT_EQ(KMSampleTableGetAny64BitDataOffsetsExist(table, 3, 4, &far), 0);
  EXPECT_EQ(KMSampleTableGetAnyMatchingSampleFlagsExist(table, 1, 6, 1, &flagged), 0);
  EXPECT_TRUE(far);
  EXPECT_FALSE(flagged);
  EXPECT_EQ(KMSampleTableGetAny64BitDataOffsetsExist(table, 4, 4, &far), paramErr);
  EXPECT_FALSE(far);
}

TEST(SampleTable, AnotherTimeScaleRoundsButKeepsDurations) {
  // From time scale 600 to 1, a duration of 1 / 600 would round to 0 and is kept at 1; 1.5 goes to
  // 2 and 2.498 to 2. Display offsets may become 0, and halves go away from 0: -1.5 to -2, 0.5 to
  // 1.
  const Owned<KMSampleTable> table = tableOf({{1, 1, 1}, {1, 900, -900}, {1, 1499, 300}});
  ASSERT_EQ(KMSampleTableSetTimeScale(table, 1), 0);
  std::int64_t durations[3], offsets[3];
  KMSampleTableGetEntriesDecodeDurations(table, 1, 3, durations);
  KMSampleTableGetEntriesDisplayOffsets(table, 1, 3, offsets);
  EXPECT_EQ(std::vector(durations, durations + 3), (std::vector<std::int64_t>{1, 2, 2}));
  EXPECT_EQ(std::vector(offsets, offsets + 3), (std::vector<std::int64_t>{0, -2, 1}));
  EXPECT_EQ(KMSampleTableSetTimeScale(table, 0), paramErr);
}

TEST(SampleTable, TimesBeyond64BitsAreLimited) {
  const Owned<KMSampleTable> table =
      tableOf({{1000, INT64_MAX / 2, INT64_MAX}, {1000, INT64_MAX / 2, INT64_MIN}});
  EXPECT_EQ(KMSampleTableGetTotalDecodeDuration(table, nullptr), INT64_MAX);
  STSampleInfo info{};
  EXPECT_EQ(KMSampleTableSampleNumToDecodeTime(table, 2000, &info), 0);
  EXPECT_EQ(info.decodeTime, INT64_MAX);
  std::int64_t least = 0, most = 0;
  EXPECT_EQ(KMSampleTableGetMinAndMaxRelativeDisplayTimes(table, &least, &most), 0);
  // The second entry starts at the limit INT64_MAX, and its offset INT64_MIN added to that gives
  // -1.
  EXPECT_EQ(least, -1);
  EXPECT_EQ(most, INT64_MAX);
}

TEST(SampleTable, TakesManyEntriesAtOnce) {
  const Owned<KMSampleTable> all = tableOf({{3, 10}, {2, 20, 5}, {4, 30}}), table = tableOf({});
  std::vector<KMSampleTableEntry> entries(3);
  ASSERT_EQ(KMSampleTableCopyEntries(all, 1, 3, entries.data()), 0);
  EXPECT_EQ(KMSampleTableCopyEntries(all, 2, 3, entries.data()), paramErr);
  // The 77s must have no effect: the table that takes an entry derives its number and time from
  // the entries before it, as the memcmp shows.
  for (KMSampleTableEntry& entry : entries) entry.firstSampleNum = entry.firstDecodeTime = 77;
  std::uint32_t first = 0;
  EXPECT_EQ(KMSampleTableAddEntries(table, 1, entries.data(), &first), 0);
  EXPECT_EQ(KMSampleTableAddEntries(table, 2, entries.data() + 1, &first), 0);
  EXPECT_EQ(first, 2u);
  EXPECT_EQ(std::memcmp(KMSampleTableGetEntriesPtr(table, nullptr), KMSampleTableGetEntriesPtr(all, nullptr),
                        3 * sizeof(KMSampleTableEntry)),
            0);
  EXPECT_EQ(KMSampleTableGetNumberOfSamples(table), 9);
  EXPECT_EQ(KMSampleTableAddEntries(table, 1, nullptr, nullptr), paramErr);
}

// An allocator that gives out a number of blocks and then none, and knows how many are still out.
struct Supply {
  // out goes up with each block and down with each one given back, so 0 means that everything has
  // returned.
  int left, out = 0;
  // Holds the address of this very Supply, so the object must not be moved or copied, and has to
  // outlive the allocator's use.
  MRAllocatorContext context{.info = this,
                             .allocate = [](Size size, std::uint32_t, void* info) -> void* {
                               auto& supply = *static_cast<Supply*>(info);
                               if (supply.left == 0) return nullptr;
                               --supply.left;
                               ++supply.out;
                               return std::malloc(static_cast<std::size_t>(size));
                             },
                             .deallocate =
                                 [](void* block, void* info) {
                                   --static_cast<Supply*>(info)->out;
                                   std::free(block);
                                 }};
};

TEST(SampleTable, ShortMemoryLeavesTheTableAsItWas) {
  // Three blocks are enough for the table with 100 entries. The changes after that need more and
  // must fail without touching the counts.
  Supply supply{3};
  Owned<MRAllocatorRef> allocator(MRAllocatorCreate(nullptr, &supply.context));
  Owned<KMSampleTable> table;
  ASSERT_EQ(KMSampleTableCreateMutable(allocator, 600, nullptr, table.out()), 0);
  for (int i = 0; i < 100; ++i) addRuns(table, {{1}});
  EXPECT_EQ(KMSampleTableAddEntry(table, 0, 0, 1, 0, 1, 0, nullptr), memFullErr);
  EXPECT_EQ(KMSampleTableSetNumberOfEntries(table, UINT32_MAX), memFullErr);
  EXPECT_EQ(KMSampleTableReplaceRange(table, 50, 0, tableOf({{1}}), 1, 1), memFullErr);
  EXPECT_EQ(KMSampleTableGetNumberOfEntries(table), 100u);
  EXPECT_EQ(KMSampleTableGetNumberOfSamples(table), 100);

  KMSampleTable copy = nullptr;
  // One block does not suffice for a copy. copy must stay null, and a block already handed out has
  // to come back, or out would not be 0 at the end.
  supply.left = 1;
  EXPECT_EQ(KMSampleTableCreateMutableCopy(allocator, table, nullptr, &copy), memFullErr);
  EXPECT_EQ(copy, nullptr);
  table.reset();
  EXPECT_EQ(supply.out, 0);
}
