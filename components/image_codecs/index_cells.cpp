// 'smc ' in formats.md: cells of indices.
#include "cells.h"
#include "kinds.h"

namespace {

// The first byte of a code: 0 to 127 keep 1 to 128 cells of the frame before, and 128 to 191 fill
// 1 to 64 cells with one index. 194, 196 and 200 are few plus the size of a cell's table, and 208
// has all 16 indices.
enum : std::uint8_t { oneIndex = 128, few = 192, allIndices = few + cellPixels };
constexpr int mostKeptCells = 128, mostOfOneIndex = 64;

using Indices = Cell<std::uint8_t>;

// Pixels of a byte or less.
auto reader(int depth) {
  // The leftmost pixel is in a byte's top bits. At two bits, pixel 5 begins at bit 10: byte 1,
  // shifted right by 8 - 2 - 2 = 4.
  return [depth](const std::uint8_t* row, int h) {
    const int bit = h * depth;
    return static_cast<std::uint8_t>(row[bit / 8] >> (8 - depth - bit % 8) & ((1 << depth) - 1));
  };
}
auto writer(int depth) {
  return [depth](std::uint8_t* row, int h, std::uint8_t index) {
    // The mask leaves the other pixels of the byte as they are.
    const int bit = h * depth, shift = 8 - depth - bit % 8, mask = ((1 << depth) - 1) << shift;
    row[bit / 8] = static_cast<std::uint8_t>((row[bit / 8] & ~mask) | (index << shift & mask));
  };
}

class IndexCellCoder : public StripCoder {
 public:
  int height() const override { return cellSide; }
  // The worst case is one byte and 16 indices. A table of eight takes only 1 + 8 + 6 = 15.
  std::size_t longest(int width, int) const override { return static_cast<std::size_t>(cellsIn(width)) * 17; }

  void encode(const Strip& strip, const Strip& before, std::string* code) override {
    const int cells = cellsIn(strip.width);
    const auto read = [&](const Strip& from, int cell) {
      return readCell<std::uint8_t>(from, cell, reader(strip.depth));
    };
    // Counts the cells from start on that pass goesOn, up to most or the end of the strip. It
    // gives 0 when the first one fails.
    const auto runFrom = [&](int start, int most, auto goesOn) {
      int end = start;
      while (end < cells && end - start < most && goesOn(read(strip, end), end)) ++end;
      return end - start;
    };
    for (int cell = 0; cell < cells;) {
      // Kept cells are tried first, as one byte can cover up to 128 of them. Without a frame
      // before, most is 0 and nothing is compared.
      const int kept = runFrom(cell, before.pixels ? mostKeptCells : 0,
                               [&](const Indices& now, int i) { return now == read(before, i); });
      if (kept > 0) {
        *code += static_cast<char>(kept - 1);
        cell += kept;
        continue;
      }
      const Indices first = read(strip, cell);
      const int same = runFrom(cell, mostOfOneIndex, [&](const Indices& now, int) {
        return std::all_of(now.begin(), now.end(), [&](std::uint8_t index) { return index == first[0]; });
      });
      if (same > 0) {
        *code += static_cast<char>(oneIndex + same - 1);
        *code += static_cast<char>(first[0]);
        cell += same;
      } else {
        encodeCell(first, code);
        ++cell;
      }
    }
  }

  bool decode(std::string_view code, const Strip& strip) override {
    CodeReader bytes(code);
    const int cells = cellsIn(strip.width);
    for (int cell = 0; cell < cells;) {
      const std::uint8_t* const first = bytes.take(1);
      if (!first) return false;
      // Kept cells are stepped over without writing, so the strip must still hold the pixels of
      // the frame before.
      if (*first < oneIndex) {
        cell += *first + 1;
        if (cell > cells) return false;
        continue;
      }
      Indices indices;
      int count = 1;
      if (*first < few) {
        const std::uint8_t* const index = bytes.take(1);
        count = *first - oneIndex + 1;
        // The run must end within the strip. A cell with a table or all its indices leaves count
        // at 1.
        if (!index || count > cells - cell) return false;
        indices.fill(*index);
      } else if (!decodeCell(*first, bytes, &indices)) {
        return false;
      }
      for (; count > 0; --count) writeCell(strip, cell++, indices, writer(strip.depth));
    }
    return bytes.isAtEnd();
  }

 private:
  static void encodeCell(const Indices& indices, std::string* code) {
    Indices sorted = indices;
    std::sort(sorted.begin(), sorted.end());
    const auto last = std::unique(sorted.begin(), sorted.end());
    const auto different = last - sorted.begin();
    // The table's size is rounded up to 2, 4 or 8. Five different indices take three bits and a
    // table of eight, whose last three entries are whatever lies behind last in sorted; no choice
    // points at them.
    const int bits = different <= 2 ? 1 : different <= 4 ? 2 : different <= 8 ? 3 : 0;
    if (bits == 0) {
      *code += static_cast<char>(allIndices);
      code->append(indices.begin(), indices.end());
      return;
    }
    *code += static_cast<char>(few + (1 << bits));
    code->append(sorted.begin(), sorted.begin() + (1 << bits));
    std::uint64_t choices = 0;
    for (const std::uint8_t index : indices) {
      // The choice is the index's place in the sorted table. At most 16 * 3 = 48 bits gather,
      // which fit in the 64.
      choices = choices << bits |
                static_cast<std::uint64_t>(std::lower_bound(sorted.begin(), last, index) - sorted.begin());
    }
    // Highest byte first: three bits a pixel start at a shift of 40 and give six bytes.
    for (int shift = bits * cellPixels - 8; shift >= 0; shift -= 8)
      *code += static_cast<char>(choices >> shift);
  }

  static bool decodeCell(std::uint8_t kind, CodeReader& bytes, Indices* indices) {
    if (kind == allIndices) {
      const std::uint8_t* const all = bytes.take(cellPixels);
      if (all) std::copy_n(all, cellPixels, indices->begin());
      return all;
    }
    // Any other kind, such as 195, leaves bits at 0, and then nothing is taken and the cell fails.
    const int count = kind - few, bits = count == 2 ? 1 : count == 4 ? 2 : count == 8 ? 3 : 0;
    const std::uint8_t* const table = bits ? bytes.take(static_cast<std::size_t>(count)) : nullptr;
    const std::uint8_t* const packed = table ? bytes.take(static_cast<std::size_t>(bits) * 2) : nullptr;
    if (!packed) return false;
    std::uint64_t choices = 0;
    for (int i = 0; i < bits * 2; ++i) choices = choices << 8 | packed[i];
    // Runs backwards, because the last pixel's choice is in the lowest bits.
    for (int i = cellPixels - 1; i >= 0; --i, choices >>= bits) {
      (*indices)[static_cast<std::size_t>(i)] = table[choices & ((1u << bits) - 1)];
    }
    return true;
  }
};

}  // namespace

// Needs neither argument: the depth comes with each strip, and the indices are kept exactly at
// every quality.
std::unique_ptr<StripCoder> makeIndexCellCoder(int, std::uint32_t) {
  return std::make_unique<IndexCellCoder>();
}
