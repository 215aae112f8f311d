// Long tables are packed in blocks. Nobody sees that, except by how little memory they take.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <random>
#include <utility>
#include <vector>

#include "host/mirel/allocator.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "movie/sample_table/entries.h"
#include "tests/movie/sample_tables.h"

namespace {

using Entries = std::vector<KMSampleTableEntry>;
// anyEntry, part and change rely on this: the data size of an entry is its number of samples times
// 100, and a part that begins n samples later begins n * 100 bytes later.
constexpr std::uint32_t sampleSize = 100;

// A plain list beside a table. Samples all have the same size, so that a run can be cut anywhere.
class LongTable : public testing::Test {
 protected:
  std::uint64_t random() { return generator_(); }
  // Includes most, so upTo(9) == 0 holds about one time in ten.
  std::uint32_t upTo(std::size_t most) { return static_cast<std::uint32_t>(random() % (most + 1)); }
  // As files have them, or of any size.
  std::int64_t anyNumber() { return static_cast<std::int64_t>(random() >> (upTo(7) * 8)); }

  // Leaves first sample number and decode time at 0. number() fills them in for the list, while
  // the table derives its own.
  KMSampleTableEntry anyEntry() {
    const std::uint32_t count = 1 + upTo(2);
    KMSampleTableEntry entry{.dataOffset = anyNumber(),
                             .dataSize = count * sampleSize,
                             .decodeDuration = 1 + upTo(3),
                             .numberOfSamples = count};
    if (upTo(3) == 0) entry.displayOffset = anyNumber();
    if (upTo(9) == 0) entry.sampleFlags = static_cast<std::uint32_t>(random());
    // The mask clears the sign bit, so the duration is 0 or more. The very long ones drive decode
    // times to the 64-bit limit.
    if (upTo(99) == 0) entry.decodeDuration = anyNumber() & INT64_MAX;
    return entry;
  }

  Entries anyEntries(std::size_t count) {
    Entries entries;
    while (entries.size() < count) entries.push_back(anyEntry());
    return entries;
  }

  static Owned<KMSampleTable> tableOf(const Entries& entries) {
    Owned<KMSampleTable> table;
    KMSampleTableCreateMutable(nullptr, 600, nullptr, table.out());
    KMSampleTableAddEntries(table, static_cast<std::uint32_t>(entries.size()), entries.data(), nullptr);
    return table;
  }

  void change() {
    const auto count = static_cast<std::uint32_t>(plain_.size());
    // Needs a list that is not empty. No change empties it: replaceSamples puts in at least one
    // entry, and the last case keeps about a block or more. One range in ten may have up to 700
    // entries, the others at most 5.
    const std::uint32_t first = upTo(count - 1), length = upTo(std::min(count - first, upTo(9) ? 5u : 700u));
    const auto at = plain_.begin() + first;
    switch (upTo(5)) {
      case 0: {
        const Entries added = anyEntries(upTo(upTo(4) ? 3 : 600));
        KMSampleTableAddEntries(table_, static_cast<std::uint32_t>(added.size()), added.data(), nullptr);
        plain_.insert(plain_.end(), added.begin(), added.end());
        break;
      }
      case 1: {
        const std::int64_t offset = anyNumber();
        // The one value goes to all entries of the range. length may be 0, which has to succeed
        // too.
        ASSERT_EQ(KMSampleTableSetEntriesDataOffsets(table_, first + 1, length, 1, &offset), noErr);
        std::for_each(at, at + length, [=](KMSampleTableEntry& entry) { entry.dataOffset = offset; });
        break;
      }
      case 2: {
        const std::int64_t duration = 1 + upTo(9);
        ASSERT_EQ(KMSampleTableSetEntryDecodeDuration(table_, first + 1, duration), noErr);
        at->decodeDuration = duration;
        break;
      }
      case 3: {
        const Entries others = anyEntries(std::max(length, 1u));
        const auto replaced = static_cast<std::uint32_t>(others.size());
        ASSERT_EQ(KMSampleTableReplaceEntries(table_, first + 1, tableOf(others), 1, replaced, true), noErr);
        // The replacement may run past the end: 5 entries put at place 1998 of 2000 make 2003. The
        // place is looked up again below, because resize can move the elements and leave the
        // iterator at useless.
        plain_.resize(std::max<std::size_t>(plain_.size(), first + replaced));
        std::copy(others.begin(), others.end(), plain_.begin() + first);
        break;
      }
      case 4:
        replaceSamples();
        break;
      default:
        if (count > 2000 || upTo(9) == 0) {  // to near the end of a block
          // Two below to two above one or two blocks.
          const std::uint32_t kept = SampleTableEntries::blockSize * (1 + upTo(1)) + upTo(4) - 2;
          ASSERT_EQ(KMSampleTableSetNumberOfEntries(table_, kept), noErr);
          plain_.resize(kept);
          // This is 0 if the table became shorter. Otherwise the new entries have no samples yet
          // and get one of 100 bytes each; their duration stays 0.
          const std::uint32_t added = kept - std::min(kept, count), samples = 1;
          KMSampleTableSetEntriesNumbersOfSamples(table_, count + 1, added, 1, &samples);
          KMSampleTableSetEntriesDataSizes(table_, count + 1, added, 1, &sampleSize);
          for (std::uint32_t i = count; i < kept; ++i)
            plain_[i] = {.dataSize = sampleSize, .numberOfSamples = 1};
        }
    }
    number();
  }

  // Builds the expected list entry by entry, using the numbers from the last number(). For samples
  // 10 to 12, first = 11 and removed = 1, before and behind are both 1: the entry becomes its
  // first sample, then the new entries, then its third sample. An entry that lies wholly outside
  // the removed samples is kept in one piece.
  void replaceSamples() {
    const std::int64_t all = KMSampleTableGetNumberOfSamples(table_);
    if (all < 1) return;
    const std::int64_t first = 1 + static_cast<std::int64_t>(random() % static_cast<std::uint64_t>(all));
    const std::int64_t removed = std::min<std::int64_t>(all - first + 1, upTo(upTo(9) ? 6 : 1500));
    const Entries others = anyEntries(1 + upTo(4));
    // With -1 as the count, the samples of the source are taken to its end.
    ASSERT_EQ(KMSampleTableReplaceRange(table_, first, removed, tableOf(others), 1, -1), noErr);
    Entries made;
    bool isInserted = false;
    for (const KMSampleTableEntry& entry : plain_) {
      const std::int64_t before =
          std::clamp<std::int64_t>(first - entry.firstSampleNum, 0, entry.numberOfSamples);
      const std::int64_t behind =
          std::clamp<std::int64_t>(entry.firstSampleNum + entry.numberOfSamples - (first + removed), 0,
                                   entry.numberOfSamples - before);
      const bool isOutside = before == entry.numberOfSamples || behind == entry.numberOfSamples;
      if (before == entry.numberOfSamples) made.push_back(entry);
      if (before > 0 && !isOutside) made.push_back(part(entry, 0, before));
      // Holds for one entry only, the first with a sample at first or later. There is such an
      // entry, as first is at most all.
      if (before < entry.numberOfSamples && !std::exchange(isInserted, true)) {
        made.insert(made.end(), others.begin(), others.end());
      }
      if (behind == entry.numberOfSamples && before < entry.numberOfSamples) made.push_back(entry);
      if (behind > 0 && !isOutside) made.push_back(part(entry, entry.numberOfSamples - behind, behind));
    }
    plain_ = made;
  }

  static KMSampleTableEntry part(KMSampleTableEntry entry, std::int64_t first, std::int64_t count) {
    // Random offsets can be close to INT64_MAX, where a plain sum would overflow; limitedSum stops
    // at the limit.
    entry.dataOffset = limitedSum(entry.dataOffset, first * sampleSize);
    entry.numberOfSamples = static_cast<std::uint32_t>(count);
    entry.dataSize = entry.numberOfSamples * sampleSize;
    return entry;
  }

  // exchange gives this entry its value and stores that of the next: after 2 samples of duration 3
  // the next entry starts at sample 3 and time 6. Has to follow each change, since replaceSamples
  // and expectTheSame read these fields.
  void number() {
    std::int64_t sample = 1, time = 0;
    for (KMSampleTableEntry& entry : plain_) {
      entry.firstSampleNum = std::exchange(sample, sample + entry.numberOfSamples);
      entry.firstDecodeTime = std::exchange(time, limitedSum(time, durationOf(entry)));
    }
  }

  void expectTheSame() {
    const auto count = static_cast<std::uint32_t>(plain_.size());
    ASSERT_EQ(KMSampleTableGetNumberOfEntries(table_), count);
    Entries copy(count);
    ASSERT_EQ(KMSampleTableCopyEntries(table_, 1, count, copy.data()), noErr);
    // The table hands out its entries in two ways, as a copy and by pointer. Both must agree with
    // the list in each byte.
    for (const KMSampleTableEntry* entries :
         {std::as_const(copy).data(), KMSampleTableGetEntriesPtr(table_, nullptr)}) {
      for (std::uint32_t i = 0; i < count; ++i) {
        ASSERT_EQ(std::memcmp(entries + i, &plain_[i], sizeof plain_[i]), 0)
            << "entry " << i + 1 << " of " << count;
      }
    }
    for (int i = 0; i < 5; ++i) {
      const std::uint32_t index = upTo(count - 1);
      const KMSampleTableEntry& entry = plain_[index];
      std::uint32_t found = 0;
      std::int64_t first = 0;
      // Asks for the last sample of the entry, right before the next one begins. The answer is the
      // entry's place counted from 1 and its first sample.
      KMSampleTableSampleNumToEntryIndex(table_, entry.firstSampleNum + entry.numberOfSamples - 1, &found,
                                         &first);
      ASSERT_EQ(std::pair(found, first), std::pair(index + 1, +entry.firstSampleNum));
      const std::int64_t end = limitedSum(entry.firstDecodeTime, durationOf(entry));
      STSampleInfo info{};
      // An entry of duration 0 covers no moment, and at the limit end no longer tells where the
      // last sample stops.
      if (end == entry.firstDecodeTime || end == INT64_MAX) continue;
      ASSERT_EQ(KMSampleTableDecodeTimeToSampleNum(table_, end - 1, &info), noErr);
      ASSERT_EQ(info.sampleNum, entry.firstSampleNum + entry.numberOfSamples - 1);
    }
  }

  std::mt19937_64 generator_{1};  // NOLINT: the same steps each time
  Owned<KMSampleTable> table_;
  Entries plain_;
};

}  // namespace

TEST_F(LongTable, RandomChangesAgreeWithAPlainList) {
  // Two entries short of a block, so that early additions go over its end.
  plain_ = anyEntries(SampleTableEntries::blockSize - 2);
  table_ = tableOf(plain_);
  number();
  for (int step = 0; step < 4000; ++step) {
    SCOPED_TRACE(step);
    ASSERT_NO_FATAL_FAILURE(change());
    if (step % 4 != 0) continue;  // some changes come one after the other
    ASSERT_NO_FATAL_FAILURE(expectTheSame());
  }
}

namespace {

// An allocator that knows how much of it is in use, and may have nothing left.
struct Purse {
  Size used = 0;
  int left = INT32_MAX;
  MRAllocatorContext context{.info = this,
                             .allocate = [](Size size, std::uint32_t, void* info) -> void* {
                               auto& purse = *static_cast<Purse*>(info);
                               if (purse.left == 0) return nullptr;
                               --purse.left;
                               // One max_align_t in front of each block holds its size, as
                               // deallocate gets only the address. The memory behind it stays
                               // aligned, and used counts the size asked for without this front
                               // part.
                               auto* const block = static_cast<std::max_align_t*>(
                                   std::malloc(static_cast<std::size_t>(size) + sizeof(std::max_align_t)));
                               std::memcpy(block, &size, sizeof size);
                               purse.used += size;
                               return block + 1;
                             },
                             .deallocate =
                                 [](void* memory, void* info) {
                                   auto* const block = static_cast<std::max_align_t*>(memory) - 1;
                                   Size size = 0;
                                   std::memcpy(&size, block, sizeof size);
                                   static_cast<Purse*>(info)->used -= size;
                                   std::free(block);
                                 }};
};

}  // namespace

// Frames of all sizes that are shown in another order than they are decoded in, between the packets of sound.
TEST_F(LongTable, SamplesOfAFilmTakeAFewBytesEach) {
  Purse purse;
  const Owned<MRAllocatorRef> allocator(MRAllocatorCreate(nullptr, &purse.context));
  Owned<KMSampleTable> table;
  ASSERT_EQ(KMSampleTableCreateMutable(allocator, 30000, nullptr, table.out()), noErr);
  constexpr std::uint32_t count = 100000;
  std::int64_t offset = std::int64_t{1} << 33;
  for (std::uint32_t i = 0; i < count; ++i) {
    // Each 250th frame is large and has no flag. The 700 bytes between frames keep an offset from
    // being just the sum of the sizes before it, and the start at 2^33 puts it beyond 32 bits.
    const std::uint32_t size = i % 250 ? 2000 + upTo(30000) : 200000;
    ASSERT_EQ(KMSampleTableAddEntry(table, offset, size, 1001, i % 3 * 1001, 1, i % 250 ? 1 : 0, nullptr),
              noErr);
    offset += size + 700;
  }
  // Less than two 64-bit numbers for each sample, though offset, size and display offset keep
  // changing.
  EXPECT_LT(purse.used / double{count}, 15);
  const Size before = purse.used;
  KMSampleTableSetEntryDataOffset(table, 5, 1);
  // 1000 sizes spread over the whole table, and one offset far from its neighbours, must add less
  // than a tenth to the memory.
  for (std::uint32_t i = 0; i < count; i += 100) KMSampleTableSetEntryDataSize(table, i + 1, 7);
  EXPECT_LT(purse.used - before, before / 10);
}

TEST_F(LongTable, ShortMemoryChangesNothing) {
  Purse purse;
  const Owned<MRAllocatorRef> allocator(MRAllocatorCreate(nullptr, &purse.context));
  ASSERT_EQ(KMSampleTableCreateMutable(allocator, 600, nullptr, table_.out()), noErr);
  plain_ = anyEntries(1500);
  ASSERT_EQ(KMSampleTableAddEntries(table_, 1500, plain_.data(), nullptr), noErr);
  number();
  const Entries added = anyEntries(1500);
  // Does not draw on the purse, so reading it uses up none of the counted blocks.
  const Owned<KMSampleTable> others = tableOf(added);
  for (const auto& change : std::initializer_list<OSErr (*)(KMSampleTable, KMSampleTable)>{
           [](KMSampleTable table, KMSampleTable others) {
             return KMSampleTableAddEntries(table, 1500, KMSampleTableGetEntriesPtr(others, nullptr),
                                            nullptr);
           },
           [](KMSampleTable table, KMSampleTable others) {
             // Reaches to entry 1000 + 1500 - 1 = 2499, so a table of 1500 has to grow as well.
             return KMSampleTableReplaceEntries(table, 1000, others, 1, 1500, true);
           },
           [](KMSampleTable table, KMSampleTable others) {
             return KMSampleTableReplaceRange(table, 700, 900, others, 1, -1);
           },
           [](KMSampleTable table, KMSampleTable) { return KMSampleTableSetEntryDataSize(table, 3, 1); },
           [](KMSampleTable table, KMSampleTable) { return KMSampleTableSetTimeScale(table, 300); },
           [](KMSampleTable table, KMSampleTable) { return KMSampleTableSetNumberOfEntries(table, 9000); }}) {
    // Tries the change with 0 blocks, then 1, then 2, each time on a new copy, until it succeeds.
    // It thus runs out of memory at one request after the other.
    for (int blocks = 0; blocks < 100; ++blocks) {
      Owned<KMSampleTable> copy;
      ASSERT_EQ(KMSampleTableCreateMutableCopy(allocator, table_, nullptr, copy.out()), noErr);
      purse.left = blocks;
      const OSErr error = change(copy, others);
      // Comes before the comparison, which may need memory itself.
      purse.left = INT32_MAX;
      if (error == noErr) break;
      ASSERT_EQ(error, memFullErr);
      // expectTheSame looks at table_, so the copy takes its place for the check.
      std::swap(copy, table_);
      ASSERT_NO_FATAL_FAILURE(expectTheSame()) << blocks;
      std::swap(copy, table_);
    }
  }
  // The copies are gone by now. Once the table is released too, a block lost in a failed change
  // would leave used above 0.
  table_.reset();
  EXPECT_EQ(purse.used, 0);
}
