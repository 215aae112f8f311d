/*
 * Turns an array of plain records into a single allocation and reads any range of them back.
 * `make` keeps the first record as the common one, and for the fields that vary it lets `fieldOf`
 * choose a straight line of foreseen values and a width for what departs from it. The rows with
 * these differences follow the head directly. `copy` starts from the common record and lays the
 * varying fields over it. Both ways have to compute the foreseen values alike, in unsigned
 * arithmetic that may wrap, or the values don't come back.
 */
#include "movie/sample_table/packed_entries.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>
#include <new>

namespace {

// Where the fields lie in a plain record.
struct Place {
  std::size_t offset, size;
};
#define PLACE(field) \
  Place { offsetof(KMSampleTableEntry, field), sizeof(KMSampleTableEntry::field) }
// The derived two have to stay in front: firstSampleNum() and firstDecodeTime() read `fields_[0]`
// and `fields_[1]`.
constexpr Place places[] = {PLACE(firstSampleNum), PLACE(firstDecodeTime), PLACE(dataOffset),
                            PLACE(descriptionID),  PLACE(dataSize),        PLACE(decodeDuration),
                            PLACE(displayOffset),  PLACE(numberOfSamples), PLACE(sampleFlags)};
#undef PLACE

// Four bytes are widened with zeros, so a -1 becomes 4294967295; copyField cuts it back to four
// bytes, which restores the sign.
template <typename Value>
std::uint64_t valueAt(const KMSampleTableEntry& entry, std::size_t offset) {
  Value value;
  std::memcpy(&value, reinterpret_cast<const char*>(&entry) + offset, sizeof value);
  return value;
}

// The bits in which the entries differ from the first one, each where it lies in the record.
KMSampleTableEntry differencesOf(const KMSampleTableEntry* entries, std::uint32_t count) {
  using Words = std::array<std::uint64_t, sizeof(KMSampleTableEntry) / sizeof(std::uint64_t)>;
  const auto first = std::bit_cast<Words>(entries[0]);
  Words all{};
  for (std::uint32_t i = 1; i < count; ++i) {
    const auto words = std::bit_cast<Words>(entries[i]);
    // A bit once set stays set: 5, 5, 7 leave 2, whatever follows.
    for (std::size_t j = 0; j < all.size(); ++j) all[j] |= words[j] ^ first[j];
  }
  return std::bit_cast<KMSampleTableEntry>(all);
}

}  // namespace

// For 1000, 1100, 1190, 1300 the step is 100 and the differences are 0, 0, -10, 0. The line is
// lowered to begin at 990, so that what is stored is 10, 10, 0, 10 and never negative.
template <typename Value>
PackedEntries::Field PackedEntries::fieldOf(const KMSampleTableEntry* entries, std::uint32_t count,
                                            std::size_t offset) {
  const std::uint64_t first = valueAt<Value>(entries[0], offset);
  const auto rise = static_cast<std::int64_t>(valueAt<Value>(entries[count - 1], offset) - first);
  // A single entry has no rise, and would divide by zero below.
  const bool rises = offset <= offsetof(KMSampleTableEntry, dataOffset) && count > 1;
  const auto step = static_cast<std::uint64_t>(rises ? rise / (std::int64_t{count} - 1) : 0);
  std::int64_t least = 0, most = 0;
  std::uint64_t foreseen = first;
  for (std::uint32_t i = 0; i < count; ++i, foreseen += step) {
    const auto difference = static_cast<std::int64_t>(valueAt<Value>(entries[i], offset) - foreseen);
    least = std::min(least, difference);
    most = std::max(most, difference);
  }
  // Unsigned, because the distance between the two may exceed what a signed number holds.
  const auto range = static_cast<std::uint64_t>(most) - static_cast<std::uint64_t>(least);
  // Rounded down to whole bytes: a range of 10 has 60 leading zeros, thus 56 unused bits and one
  // byte. A range of 0 gives 64 and no byte.
  const auto unusedBits = static_cast<std::uint8_t>(std::countl_zero(range) / 8 * 8);
  return {first + static_cast<std::uint64_t>(least), step,         0, unusedBits,
          static_cast<std::uint8_t>(offset),         sizeof(Value)};
}

// Needs at least one entry, since the first and the last are read unasked.
PackedEntries* PackedEntries::make(MRAllocatorRef allocator, const KMSampleTableEntry* entries,
                                   std::uint32_t count) {
  PackedEntries head;
  head.common_ = entries[0];
  head.rowSize_ = head.fieldCount_ = 0;
  const KMSampleTableEntry differences = differencesOf(entries, count);
  for (const auto [offset, size] : places) {
    const bool isDerived = offset <= offsetof(KMSampleTableEntry, firstDecodeTime);
    const bool differs = size == 4 ? valueAt<std::uint32_t>(differences, offset) != 0
                                   : valueAt<std::uint64_t>(differences, offset) != 0;
    // Derived fields are described even if all are equal, to keep their two slots; they take no
    // bytes then.
    if (!differs && !isDerived) continue;
    Field field = size == 4 ? fieldOf<std::uint32_t>(entries, count, offset)
                            : fieldOf<std::uint64_t>(entries, count, offset);
    field.place = static_cast<std::uint8_t>(head.rowSize_);
    head.rowSize_ += (64u - field.unusedBits) / 8;
    head.fields_[head.fieldCount_++] = field;
  }
  // The extra Wide at the end gives the last row room for its eight-byte accesses.
  const std::size_t size = sizeof head + std::size_t{count} * head.rowSize_ + sizeof(Wide);
  void* const block = MRAllocatorAllocate(allocator, static_cast<Size>(size), 0);
  if (!block) return nullptr;
  auto* const packed = new (block) PackedEntries(head);
  auto* row = reinterpret_cast<std::uint8_t*>(packed + 1);
  for (std::uint32_t i = 0; i < count; ++i, row += head.rowSize_) {
    for (std::uint32_t j = 0; j < head.fieldCount_; ++j) {
      const Field& field = head.fields_[j];
      // Such a field owns no byte in the row, and a shift by 64 would be undefined.
      if (field.unusedBits == 64) continue;
      // Each store covers eight bytes and so spills over the fields and rows behind. These have to
      // be written later, which the ascending order of both loops ensures.
      const std::uint64_t value = field.sizeThere == 4
                                      ? valueAt<std::uint32_t>(entries[i], field.offsetInEntry)
                                      : valueAt<std::uint64_t>(entries[i], field.offsetInEntry);
      *reinterpret_cast<Wide*>(row + field.place) = (value - field.least - i * field.step)
                                                    << field.unusedBits;
    }
  }
  return packed;
}

void PackedEntries::copy(std::uint32_t first, std::uint32_t count, KMSampleTableEntry* to) const {
  std::fill_n(to, count, common_);
  for (std::uint32_t i = 0; i < fieldCount_; ++i) {
    if (fields_[i].sizeThere == 4) {
      copyField<std::uint32_t>(fields_[i], first, count, to);
    } else {
      copyField<std::uint64_t>(fields_[i], first, count, to);
    }
  }
}

template <typename Value>
void PackedEntries::copyField(const Field& field, std::uint32_t first, std::uint32_t count,
                              KMSampleTableEntry* to) const {
  const std::uint8_t* place = row(first) + field.place;
  // Begins directly at `first`, without going through the rows before it.
  std::uint64_t foreseen = field.least + first * field.step;
  for (std::uint32_t i = 0; i < count; ++i, place += rowSize_, foreseen += field.step) {
    const auto value = static_cast<Value>(foreseen + differenceAt(field, place));
    std::memcpy(reinterpret_cast<char*>(to + i) + field.offsetInEntry, &value, sizeof value);
  }
}
