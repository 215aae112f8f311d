// The entries of a sample table: a list that stays small however long it gets.
//
// They lie in blocks. The last one, and the one that was changed last, have plain records; all others are packed.
// In a block the derived numbers of its entries count from its own beginning, so that what changes in one block
// leaves all others as they are.
#pragma once

#include "host/limited.h"
#include "kinemo/sample_table.h"
#include "movie/sample_table/packed_entries.h"

inline std::int64_t durationOf(const KMSampleTableEntry& entry) {
  return limitedProduct(entry.numberOfSamples, entry.decodeDuration);
}

// An entry and its number, from 1; 0 for none.
struct FoundEntry {
  std::uint32_t index;
  KMSampleTableEntry entry;
};

class SampleTableEntries {
 public:
  static constexpr std::uint32_t blockSize = 1024;

  explicit SampleTableEntries(MRAllocatorRef allocator) : allocator_(allocator) {}
  ~SampleTableEntries();
  SampleTableEntries(const SampleTableEntries&) = delete;
  SampleTableEntries& operator=(const SampleTableEntries&) = delete;

  std::uint32_t count() const { return count_; }
  std::int64_t sampleCount() { return upToDate().sampleCount_; }
  std::int64_t decodeDuration() { return upToDate().decodeDuration_; }

  // From 0, here and below.
  KMSampleTableEntry operator[](std::uint32_t index) {
    return entryIn(upToDate().blocks_[index / blockSize], index % blockSize);
  }
  void copy(std::uint32_t first, std::uint32_t count, KMSampleTableEntry* to);
  // Its derived numbers may be old ones.
  KMSampleTableEntry unnumbered(std::uint32_t index) const {
    return entryIn(blocks_[index / blockSize], index % blockSize);
  }
  // The entry that holds a sample, or a decode time; until the next search.
  const FoundEntry& findSample(std::int64_t sampleNum);
  const FoundEntry& findDecodeTime(std::int64_t time);

  // All of them side by side, until something changes. NULL for none, and without memory.
  const KMSampleTableEntry* inARow();

  // What can fail answers memFullErr, or NULL, and leaves everything as it was.
  [[nodiscard]] OSErr add(const KMSampleTableEntry* entries, std::uint32_t count);
  [[nodiscard]] OSErr add(const KMSampleTableEntry& entry) { return add(&entry, 1); }
  [[nodiscard]] OSErr addFrom(SampleTableEntries& source, std::uint32_t first, std::uint32_t count);
  [[nodiscard]] OSErr addEmpty(std::uint32_t count);
  // An entry that can be written to until the next call. What is derived from it has to be marked as stale.
  KMSampleTableEntry* change(std::uint32_t index);
  void markAsStale() { isStale_ = true; }
  // Puts others in the place of those from `first` on, where a block has to begin: in the place of all, or of as
  // many, which are whole blocks or reach to the end. The others are gone then.
  [[nodiscard]] OSErr replace(std::uint32_t first, bool all, SampleTableEntries& others);
  void cut(std::uint32_t count);

  // Where a list has to begin that takes the place of this entry.
  static std::uint32_t blockStart(std::uint32_t index) { return index / blockSize * blockSize; }

  // How many entries there is room for, and where the first ones lie; for developers.
  std::uint32_t room() const;
  const void* place() const;

 private:
  struct Block {
    std::int64_t samplesBefore, timeBefore;
    PackedEntries* packed;     // either this
    KMSampleTableEntry* open;  // or this
    std::uint32_t room;        // for open ones
    bool timesFall;
  };

  std::uint32_t countIn(std::uint32_t block) const { return std::min(blockSize, count_ - block * blockSize); }
  static void copyFrom(const Block& block, std::uint32_t first, std::uint32_t count, KMSampleTableEntry* to);
  static KMSampleTableEntry entryIn(const Block& block, std::uint32_t index) {
    KMSampleTableEntry entry;
    copyFrom(block, index, 1, &entry);
    return entry;
  }
  template <typename FromHere, typename IsBlockBehind, typename IsBehind>
  const FoundEntry& find(FromHere fromHere, IsBlockBehind isBlockBehind, IsBehind isBehind);

  bool reserveBlocks(std::uint32_t count);
  bool open(Block& block, std::uint32_t count, std::uint32_t room);
  void pack(Block& block);
  void close(std::uint32_t block);
  void free(Block& block);
  void forget();

  SampleTableEntries& upToDate() {
    if (isStale_) numberAll();
    return *this;
  }
  void numberAll();
  void number(Block& block, std::uint32_t first, std::uint32_t end);
  void takeTotals(const Block& block, std::uint32_t count);

  MRAllocatorRef allocator_;
  Block* blocks_ = nullptr;
  std::uint32_t blockCount_ = 0, blockRoom_ = 0;
  std::uint32_t count_ = 0;
  std::uint32_t changed_ = 0;  // the block that was changed last

  // For readers, until something changes.
  KMSampleTableEntry* row_ = nullptr;
  FoundEntry found_{};  // by the last search

  // Derived from the entries.
  bool isStale_ = false;
  bool timesEverFall_ = false;  // from one entry to the next
  std::int64_t sampleCount_ = 0, decodeDuration_ = 0;
};
