// A block of a sample table's entries as it is kept: in about a fifth of the memory that the plain records take.
//
// Each field has a value that the block foresees for an entry: the same for all, or rising from one to the next
// as the offsets of data do that lie side by side. An entry is a row with only what its fields differ in from
// that, in as many bytes as the block needs for the field; mostly that is none.
#pragma once

#include <array>
#include <cstdint>

#include "host/big.h"
#include "host/mirel/allocator.h"
#include "kinemo/sample_table.h"

class PackedEntries {
 public:
  // NULL without memory. The allocator's block is the caller's.
  static PackedEntries* make(MRAllocatorRef allocator, const KMSampleTableEntry* entries,
                             std::uint32_t count);

  void copy(std::uint32_t first, std::uint32_t count, KMSampleTableEntry* to) const;
  KMSampleTableEntry entry(std::uint32_t index) const {
    KMSampleTableEntry entry;
    copy(index, 1, &entry);
    return entry;
  }
  std::int64_t firstSampleNum(std::uint32_t index) const {
    return static_cast<std::int64_t>(value(fields_[0], index));
  }
  std::int64_t firstDecodeTime(std::uint32_t index) const {
    return static_cast<std::int64_t>(value(fields_[1], index));
  }

 private:
  struct Field {
    std::uint64_t least, step;              // foreseen is `least`, and a step more with each entry
    std::uint8_t place;                     // in the row
    std::uint8_t unusedBits;                // of the 64 that lie there; 64 for a field that needs none
    std::uint8_t offsetInEntry, sizeThere;  // 4 or 8
  };
  // Values are read and written with the seven bytes behind them, whatever these are.
  using Wide = Big<std::uint64_t>;

  template <typename Value>
  static Field fieldOf(const KMSampleTableEntry* entries, std::uint32_t count, std::size_t offset);
  template <typename Value>
  void copyField(const Field& field, std::uint32_t first, std::uint32_t count, KMSampleTableEntry* to) const;

  const std::uint8_t* row(std::uint32_t index) const {
    return reinterpret_cast<const std::uint8_t*>(this + 1) + std::size_t{index} * rowSize_;
  }
  static std::uint64_t differenceAt(const Field& field, const std::uint8_t* place) {
    return field.unusedBits == 64 ? 0 : *reinterpret_cast<const Wide*>(place) >> field.unusedBits;
  }
  // All arithmetic is that of unsigned numbers: what is foreseen may be anything, as long as adding the
  // difference leads back to the value.
  std::uint64_t value(const Field& field, std::uint32_t index) const {
    return field.least + index * field.step + differenceAt(field, row(index) + field.place);
  }

  KMSampleTableEntry common_;  // what all entries have
  std::uint32_t rowSize_;
  std::uint32_t fieldCount_;  // of those that differ, and the two derived ones, which come first
  std::array<Field, 9> fields_;
};
