/*
 * Keeps the entries of a sample table in blocks of blockSize, each either open, as plain records,
 * or packed. Records count samples from 1 and time from 0 within their block, and the block knows
 * what comes before it, so a change in one block leaves the records of others alone. Searches pick
 * the block first, then the entry in it. Changes drop the remembered search result and the
 * contiguous copy through forget(), and cut() and replace() mark the numbers stale, for
 * numberAll() to renew. A full block is packed once another follows it, if memory allows.
 */
#include "movie/sample_table/entries.h"

#include <algorithm>
#include <utility>

#include "host/mirel/instance.h"

namespace {

// Refuses a count whose size in bytes would exceed PTRDIFF_MAX, so the multiplication cannot
// overflow. Callers treat that like a lack of memory.
KMSampleTableEntry* allocateEntries(MRAllocatorRef allocator, std::uint64_t count) {
  if (count > PTRDIFF_MAX / sizeof(KMSampleTableEntry)) return nullptr;
  return static_cast<KMSampleTableEntry*>(
      MRAllocatorAllocate(allocator, static_cast<Size>(count * sizeof(KMSampleTableEntry)), 0));
}

std::int64_t endOf(const KMSampleTableEntry& entry) {
  return limitedSum(entry.firstDecodeTime, durationOf(entry));
}

}  // namespace

// cut(0) releases the blocks and the contiguous copy; the array that held the blocks goes last, as
// cut() still reads it.
SampleTableEntries::~SampleTableEntries() {
  cut(0);
  MRAllocatorDeallocate(allocator_, blocks_);
}

// --- Reading

void SampleTableEntries::copyFrom(const Block& block, std::uint32_t first, std::uint32_t count,
                                  KMSampleTableEntry* to) {
  if (block.open) {
    std::copy_n(block.open + first, count, to);
  } else {
    block.packed->copy(first, count, to);
  }
  // Turns numbers within the block into numbers within the table: with 500 samples before the
  // block, its first entry goes from sample 1 to 501.
  for (std::uint32_t i = 0; i < count; ++i) {
    to[i].firstSampleNum += block.samplesBefore;
    to[i].firstDecodeTime = limitedSum(block.timeBefore, to[i].firstDecodeTime);
  }
}

void SampleTableEntries::copy(std::uint32_t first, std::uint32_t count, KMSampleTableEntry* to) {
  upToDate();
  while (count > 0) {
    // Takes no more than the rest of the current block, since the next block may be stored
    // differently and has its own offsets.
    const std::uint32_t inBlock = first % blockSize, taken = std::min(count, blockSize - inBlock);
    copyFrom(blocks_[first / blockSize], inBlock, taken, to);
    first += taken;
    count -= taken;
    to += taken;
  }
}

// The entry that holds something, which is the last one that is not behind it.
// `fromHere` says how far it is from an entry's beginning, and how long the entry is.
template <typename FromHere, typename IsBlockBehind, typename IsBehind>
const FoundEntry& SampleTableEntries::find(FromHere fromHere, IsBlockBehind isBlockBehind,
                                           IsBehind isBehind) {
  // Most searches are for the same entry as before, or for one near it; and near it they are mostly as long.
  if (found_.index > 0) {
    const auto [distance, length] = fromHere(found_.entry);
    if (distance >= 0 && distance < length) return found_;
    // Guesses how many entries away the target is, rounding down also for negative distances: with
    // length 10, a distance of 25 gives 2 and one of -1 gives -1. The guess is checked below
    // before it is believed. An entry without length gives 0 steps and leads to the full search.
    const std::int64_t steps = length > 0 ? distance / length - (distance < 0 && distance % length != 0) : 0;
    const std::int64_t index =
        found_.index - std::int64_t{1} + std::clamp(steps, -std::int64_t{count_}, std::int64_t{count_});
    if (index >= 0 && index < count_) {
      const KMSampleTableEntry near = unnumbered(static_cast<std::uint32_t>(index));
      const auto [left, all] = fromHere(near);
      if (left >= 0 && left < all) return found_ = {static_cast<std::uint32_t>(index) + 1, near};
    }
  }
  // Begins at the second block, so that the first one is the answer when every later one is
  // behind, and blockBehind[-1] exists. This needs a table with at least one block, which callers
  // ensure by refusing targets outside its totals.
  const Block* const blockBehind = std::partition_point(
      blocks_ + 1, blocks_ + blockCount_, [=](const Block& block) { return !isBlockBehind(block); });
  const Block& block = blockBehind[-1];
  const auto number = static_cast<std::uint32_t>(&block - blocks_);
  std::uint32_t first = 0, end = countIn(number);
  // Entry `first` is not behind the target, and `end` is behind it or past the block. Taking the
  // last candidate skips entries without samples, which begin at the same number as the entry
  // after them.
  while (end - first > 1) {
    const std::uint32_t middle = first + (end - first) / 2;
    (isBehind(block, middle) ? end : first) = middle;
  }
  return found_ = {number * blockSize + first + 1, entryIn(block, first)};
}

const FoundEntry& SampleTableEntries::findSample(std::int64_t sampleNum) {
  if (sampleNum < 1 || sampleNum > sampleCount()) return found_ = {};
  return find(
      [=](const KMSampleTableEntry& entry) {
        return std::pair(sampleNum - entry.firstSampleNum, std::int64_t{entry.numberOfSamples});
      },
      [=](const Block& block) { return block.samplesBefore >= sampleNum; },
      [=](const Block& block, std::uint32_t i) {
        const std::int64_t first =
            block.open ? block.open[i].firstSampleNum : block.packed->firstSampleNum(i);
        return block.samplesBefore + first > sampleNum;
      });
}

const FoundEntry& SampleTableEntries::findDecodeTime(std::int64_t time) {
  if (time < 0 || time >= decodeDuration()) return found_ = {};
  // Halving needs beginnings that never decrease. With a negative duration among the entries they
  // are walked in order, up to the first that begins after `time`: for beginnings 0, 100 and 60,
  // time 70 finds the first entry, not the third.
  if (timesEverFall_) {
    found_ = {};
    for (std::uint32_t i = 0; i < count_; ++i) {
      const KMSampleTableEntry entry = unnumbered(i);
      if (entry.numberOfSamples == 0) continue;  // has no time
      if (entry.firstDecodeTime > time) break;
      found_ = {i + 1, entry};
    }
    return found_;
  }
  return find(
      [=](const KMSampleTableEntry& entry) {
        return std::pair(time - entry.firstDecodeTime, durationOf(entry));
      },
      [=](const Block& block) { return block.timeBefore > time; },
      [=](const Block& block, std::uint32_t i) {
        const std::int64_t first =
            block.open ? block.open[i].firstDecodeTime : block.packed->firstDecodeTime(i);
        return limitedSum(block.timeBefore, first) > time;
      });
}

// The result belongs to this object and lasts only until the entries change. Null means an empty
// table or too little memory. A single open block serves as it is, because nothing comes before it
// and its numbers are those of the table.
const KMSampleTableEntry* SampleTableEntries::inARow() {
  if (count_ == 0) return nullptr;
  upToDate();
  if (blockCount_ == 1 && blocks_[0].open) return blocks_[0].open;
  if (!row_) {
    row_ = allocateEntries(allocator_, count_);
    if (row_) copy(0, count_, row_);
  }
  return row_;
}

// --- Changing

bool SampleTableEntries::reserveBlocks(std::uint32_t count) {
  if (count <= blockRoom_) return true;
  // Grows by half, so that adding block after block seldom moves the array: room for 8 becomes 12
  // when a ninth is needed. The array may move, so references to a Block must be taken afterwards.
  const std::uint64_t room = std::max<std::uint64_t>(count, std::uint64_t{blockRoom_} * 3 / 2);
  if (room > PTRDIFF_MAX / sizeof(Block)) return false;
  constexpr Size blockBytes = sizeof(Block);
  void* const blocks = resizeBlock(allocator_, blocks_, static_cast<Size>(blockCount_) * blockBytes,
                                   static_cast<Size>(room) * blockBytes);
  if (!blocks) return false;
  blocks_ = static_cast<Block*>(blocks);
  blockRoom_ = static_cast<std::uint32_t>(room);
  return true;
}

// Lets a block with that many entries have plain records, and room for more.
bool SampleTableEntries::open(Block& block, std::uint32_t count, std::uint32_t room) {
  if (block.open && room <= block.room) return true;
  constexpr std::uint32_t step = 100;  // most tables have few entries
  // Rounds up to whole steps within the block size: room for 130 entries becomes 200, if a block
  // holds that many.
  room = std::min((room + step - 1) / step * step, blockSize);
  KMSampleTableEntry* const opened = allocateEntries(allocator_, room);
  if (!opened) return false;
  if (block.open) std::copy_n(block.open, count, opened);
  if (block.packed) block.packed->copy(0, count, opened);
  // Comes after the copying, as it releases the records just read. Until then a failed allocation
  // has left the block as it was.
  free(block);
  block.open = opened;
  block.room = room;
  return true;
}

// A full block, which stays open for want of memory.
void SampleTableEntries::pack(Block& block) {
  if (!block.open) return;
  if (PackedEntries* const packed = PackedEntries::make(allocator_, block.open, blockSize)) {
    free(block);
    block.packed = packed;
  }
}

// Packs a block that may have been changed, unless it is the last one.
void SampleTableEntries::close(std::uint32_t changed) {
  if (changed + 1 >= blockCount_ || !blocks_[changed].open) return;
  // Numbers have to be right before packing, because numberAll() renumbers open blocks only.
  number(blocks_[changed], 0, blockSize);
  pack(blocks_[changed]);
}

// Clears both pointers as it releases them, so that the block can be filled again and nothing is
// released twice.
void SampleTableEntries::free(Block& block) {
  MRAllocatorDeallocate(allocator_, std::exchange(block.open, nullptr));
  MRAllocatorDeallocate(allocator_, std::exchange(block.packed, nullptr));
}

void SampleTableEntries::forget() {
  MRAllocatorDeallocate(allocator_, std::exchange(row_, nullptr));
  found_ = {};
}

// The entries must not come from this table's own storage: forget() and pack() may release it
// before they are read. Numbers are brought up to date first, since a new block begins at the
// current totals and new entries continue from the one before. On failure the table is cut back to
// its former length.
OSErr SampleTableEntries::add(const KMSampleTableEntry* entries, std::uint32_t count) {
  if (count > UINT32_MAX - count_) return memFullErr;
  upToDate();
  forget();
  const std::uint32_t before = count_;
  while (count > 0) {
    const std::uint32_t number = count_ / blockSize, there = count_ % blockSize;
    const std::uint32_t taken = std::min(count, blockSize - there);
    // If no room can be had, `number` still equals blockCount_, and the test below turns that into
    // memFullErr.
    if (number == blockCount_ && reserveBlocks(number + 1)) {
      blocks_[blockCount_++] = {sampleCount_, decodeDuration_};
      if (number > 0) pack(blocks_[number - 1]);
    }
    if (number == blockCount_ || !open(blocks_[number], there, number > 0 ? blockSize : there + taken)) {
      cut(before);
      return memFullErr;
    }
    Block& block = blocks_[number];
    std::copy_n(entries, taken, block.open + there);
    this->number(block, there, there + taken);
    takeTotals(block, there + taken);
    count_ += taken;
    entries += taken;
    count -= taken;
  }
  return noErr;
}

OSErr SampleTableEntries::addFrom(SampleTableEntries& source, std::uint32_t first, std::uint32_t count) {
  const std::uint32_t before = count_;
  KMSampleTableEntry some[64];
  while (count > 0) {
    const std::uint32_t taken = std::min<std::uint32_t>(count, std::size(some));
    source.copy(first, taken, some);
    // add() takes back only the portion it was given, so earlier portions are cut off here.
    if (const OSErr error = add(some, taken)) {
      cut(before);
      return error;
    }
    first += taken;
    count -= taken;
  }
  return noErr;
}

OSErr SampleTableEntries::addEmpty(std::uint32_t count) {
  // Packed they take next to nothing, but whoever asks for more than the memory holds has miscounted.
  KMSampleTableEntry* const all = count > blockSize ? allocateEntries(allocator_, count) : nullptr;
  if (count > blockSize && !all) return memFullErr;
  MRAllocatorDeallocate(allocator_, all);
  const std::uint32_t before = count_;
  constexpr KMSampleTableEntry none[64]{};
  while (count > 0) {
    const std::uint32_t taken = std::min<std::uint32_t>(count, std::size(none));
    if (const OSErr error = add(none, taken)) {
      cut(before);
      return error;
    }
    count -= taken;
  }
  return noErr;
}

// Gives a record to write to, or null without memory; `index` must lie within the table. The block
// stays open for further changes, and is renumbered and packed by close() when a change goes to
// another block.
KMSampleTableEntry* SampleTableEntries::change(std::uint32_t index) {
  const std::uint32_t changed = index / blockSize;
  if (!open(blocks_[changed], countIn(changed), countIn(changed))) return nullptr;
  forget();
  if (changed_ != changed) close(std::exchange(changed_, changed));
  return blocks_[changed].open + index % blockSize;
}

// Moves whole blocks out of `others`, so `first` must be a multiple of blockSize and both tables
// must share an allocator. Unless `all` is set, `others` should end with a full block or reach the
// end of this table. Both checks that can fail come before any change.
OSErr SampleTableEntries::replace(std::uint32_t first, bool all, SampleTableEntries& others) {
  const std::uint32_t number = first / blockSize;
  if (others.count_ > UINT32_MAX - first || !reserveBlocks(number + others.blockCount_)) return memFullErr;
  forget();
  if (all) cut(first);
  for (std::uint32_t i = 0; i < others.blockCount_; ++i) {
    if (number + i == blockCount_) blocks_[blockCount_++] = {};
    free(blocks_[number + i]);
    // Leaves an empty block behind, so that cutting `others` below does not release what now
    // belongs here.
    blocks_[number + i] = std::exchange(others.blocks_[i], {});
  }
  count_ = std::max(count_, first + others.count_);
  // What was the last block may not be the last one any longer.
  for (const std::uint32_t end : {number, number + others.blockCount_}) {
    if (end > 0) close(end - 1);
  }
  others.cut(0);
  isStale_ = true;
  return noErr;
}

// `count` must not exceed the present one. Entries beyond it in the last remaining block stay
// stored, but no longer count.
void SampleTableEntries::cut(std::uint32_t count) {
  forget();
  const std::uint32_t needed = count / blockSize + (count % blockSize != 0);
  while (blockCount_ > needed) free(blocks_[--blockCount_]);
  count_ = count;
  isStale_ = true;
}

// --- Numbers

void SampleTableEntries::number(Block& block, std::uint32_t first, std::uint32_t end) {
  std::int64_t sampleNum = 1, time = 0;
  if (first == 0) {
    block.timesFall = false;
  } else {
    // Continues from the entry before, which must be numbered already. After an entry that begins
    // at sample 4 and has 2 samples, the next begins at 6.
    const KMSampleTableEntry& last = block.open[first - 1];
    sampleNum = last.firstSampleNum + last.numberOfSamples;
    time = endOf(last);
  }
  for (std::uint32_t i = first; i < end; ++i) {
    KMSampleTableEntry& entry = block.open[i];
    entry.firstSampleNum = sampleNum;
    entry.firstDecodeTime = time;
    sampleNum += entry.numberOfSamples;
    time = endOf(entry);
    block.timesFall |= entry.decodeDuration < 0;
  }
}

// Works from the last entry alone: one that begins at sample 4 with 2 samples makes a total of 5.
// The block needs its offsets and its entries their numbers first, and `count` must be at least 1.
void SampleTableEntries::takeTotals(const Block& block, std::uint32_t count) {
  const KMSampleTableEntry last = entryIn(block, count - 1);
  sampleCount_ = last.firstSampleNum + last.numberOfSamples - 1;
  decodeDuration_ = endOf(last);
  timesEverFall_ |= block.timesFall;
}

void SampleTableEntries::numberAll() {
  isStale_ = false;
  timesEverFall_ = false;
  sampleCount_ = decodeDuration_ = 0;
  for (std::uint32_t i = 0; i < blockCount_; ++i) {
    Block& block = blocks_[i];
    // Each block begins where the totals of those before it end, so the order matters. Packed
    // blocks get new offsets only.
    block.samplesBefore = sampleCount_;
    block.timeBefore = decodeDuration_;
    if (block.open) number(block, 0, countIn(i));
    takeTotals(block, countIn(i));
  }
}

// --- For developers

std::uint32_t SampleTableEntries::room() const {
  return blockCount_ == 0 || blocks_[0].packed ? blockCount_ * blockSize
                                               : (blockCount_ - 1) * blockSize + blocks_[0].room;
}

const void* SampleTableEntries::place() const {
  return blockCount_ == 0  ? nullptr
         : blocks_[0].open ? blocks_[0].open
                           : static_cast<const void*>(blocks_[0].packed);
}
