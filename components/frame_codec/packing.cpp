/*
 * Codes rows of differences with a range variant of asymmetric numeral systems (rANS), and decodes
 * them. pack counts the values over all strips, turns the counts into shares of 4096, writes
 * these, and then codes each strip by itself. Tables::take reads the shares back, and an Unpacker
 * yields the rows of one strip from the top down. The coder runs from the last value to the first
 * so that the decoder can run forwards, and both must choose the same table from the same
 * neighbours. Five states, for a pixel's flag and its four differences, share one sequence of
 * 16-bit words.
 */
#include "packing.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>

#include "host/big.h"
#include "side_by_side.h"

namespace {

constexpr int shareBits = 12;
constexpr std::uint32_t allShares = 1 << shareBits;
// Between two values a state lies from here up to the end of 32 bits. Coder and decoder move 16
// bits at a time to keep it there.
constexpr std::uint32_t leastState = 1 << 16;

bool isOther(const Difference* pixel) {
  std::uint32_t all;
  std::memcpy(&all, pixel, sizeof all);
  return all != 0;
}

// The first 8 tables are for whether a pixel has differences, by its neighbours; then come 4 for each colour, by
// how large the differences of its neighbours are.
std::size_t tableOfPixel(bool leftIsOther, const Difference* above) {
  // The third neighbour is the pixel above and to the right; for the last pixel of a row it is the
  // empty one behind the row. With differences at the left and above right only, the table is 1 +
  // 4 = 5.
  return std::size_t{leftIsOther} | std::size_t{isOther(above)} << 1 | std::size_t{isOther(above + 4)} << 2;
}
std::size_t tableOfDifference(int left, int above, std::size_t color) {
  // Sizes up to 2, 7 and 20, and those beyond, have a table each. For colour 2 with -5 at the left
  // and 4 above, the size is 9 and the table 8 + 8 + 2 = 18. The highest is 8 + 12 + 3 = 23, the
  // last of shareTables.
  const int size = std::abs(left) + std::abs(above);
  return 8 + 4 * color + std::size_t{size > 2} + std::size_t{size > 7} + std::size_t{size > 20};
}

using Counts = std::array<std::uint32_t, 256>;

// Whatever comes at all has a share.
Shares sharesOf(const Counts& counts) {
  Shares shares;
  std::uint64_t total = 0;
  for (const std::uint32_t count : counts) total += count;
  if (total == 0) return shares;
  std::uint32_t sum = 0;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    if (counts[i] == 0) continue;
    // The product needs 64 bits once a count reaches 2^20. A rare value is raised to 1, because a
    // share of 0 could not be coded.
    const auto size =
        static_cast<std::uint16_t>(std::max<std::uint64_t>(std::uint64_t{counts[i]} * allShares / total, 1));
    shares.parts[i].size = size;
    sum += size;
  }
  // Rounding leaves the sum beside 4096, and the largest share makes up for it. Three values of
  // equal count get 1365 each, 4095 together, so one becomes 1366. When too much was given out,
  // the largest loses at most half in each turn, so it never falls to 0.
  while (sum != allShares) {
    const auto largest = std::max_element(shares.parts.begin(), shares.parts.end(),
                                          [](const auto& a, const auto& b) { return a.size < b.size; });
    const int change = std::max(static_cast<int>(allShares - sum), -largest->size / 2);
    largest->size = static_cast<std::uint16_t>(largest->size + change);
    sum += static_cast<std::uint32_t>(change);
  }
  std::uint16_t start = 0;
  for (Shares::Part& part : shares.parts) {
    part.start = start;
    start = static_cast<std::uint16_t>(start + part.size);
  }
  return shares;
}

template <typename Number>
void append(Number number, std::string* code) {
  const Big<Number> bytes = number;
  code->append(reinterpret_cast<const char*>(&bytes), sizeof bytes);
}

template <typename Number>
bool read(std::string_view* code, Number* number) {
  Big<Number> bytes;
  if (code->size() < sizeof bytes) return false;
  std::memcpy(&bytes, code->data(), sizeof bytes);
  *number = bytes;
  code->remove_prefix(sizeof bytes);
  return true;
}

// Some rows of the picture. Above the first one there is none.
struct Strip {
  std::size_t first, end;
};

// Calls `step` with the place of each value among those of its pixel, its table, and itself; from the last one to
// the first.
template <typename Step>
void forValues(const std::vector<DifferenceRow>& rows, const Strip& strip, Step step) {
  for (std::size_t y = strip.end; y-- > strip.first;) {
    // The first row of a strip takes the empty row 0 as the one above, which keeps strips
    // independent of each other.
    const Difference *const row = rows[y].data(), *const above = rows[y == strip.first ? 0 : y - 1].data();
    // Each row has an empty pixel of 4 entries at both ends: size - 8 is the last real pixel, and
    // the loop stops before the empty one at 0.
    for (std::size_t at = rows[y].size() - 8; at > 0; at -= 4) {
      const bool hasDifferences = isOther(row + at);
      // The flag goes last here because the decoder, running the other way, must know it before it
      // reads any differences. A pixel without differences costs its flag alone.
      for (std::size_t i = hasDifferences ? 4 : 0; i > 0; --i) {
        const std::size_t color = i - 1, place = at + color;
        step(i, tableOfDifference(row[place - 4], above[place], color),
             static_cast<std::uint8_t>(row[place]));
      }
      step(0, tableOfPixel(isOther(row + at - 4), above + at), std::uint8_t{hasDifferences});
    }
  }
}

std::string packStrip(const std::vector<DifferenceRow>& rows, const Strip& strip,
                      const std::vector<Shares>& tables) {
  std::array<std::uint32_t, valuesOfAPixel> states;
  states.fill(leastState);
  std::vector<std::uint16_t> words;
  forValues(rows, strip, [&](std::size_t place, std::size_t table, std::uint8_t value) {
    const Shares::Part part = tables[table].parts[value];
    std::uint32_t& state = states[place];
    // Makes room first, so that the next step stays within 32 bits. One word is always enough, and
    // the state after that step is again at least leastState. The limit for a share of 4096 is
    // 2^32, hence the 64 bits.
    if (state >= std::uint64_t{part.size} << (32 - shareBits)) {
      words.push_back(static_cast<std::uint16_t>(state));
      state >>= 16;
    }
    // The low 12 bits of the new state fall into the part of the value, by which the decoder finds
    // it. State 65536 with size 1024 and start 512 becomes (64 << 12) + 0 + 512 = 262656; the
    // decoder finds share 512 and gets back 1024 * 64 + 512 - 512 = 65536.
    state = (state / part.size << shareBits) + state % part.size + part.start;
  });
  std::string code;
  for (const std::uint32_t state : states) append(state, &code);
  // The decoder needs the word written last first.
  const std::vector<Big<std::uint16_t>> inOrder(words.rbegin(), words.rend());
  return code.append(reinterpret_cast<const char*>(inOrder.data()), 2 * inOrder.size());
}

bool readTable(std::string_view* code, Tables::Table* table) {
  // No number of entries is stored: the table ends when its parts fill all 4096. An empty part,
  // one that reaches beyond the end, or a value that comes twice means damage.
  for (std::uint32_t start = 0; start < allShares;) {
    std::uint8_t value = 0;
    std::uint16_t size = 0;
    if (!read(code, &value) || !read(code, &size)) return false;
    Shares::Part& part = table->parts[value];
    if (size == 0 || size > allShares - start || part.size != 0) return false;
    part = {static_cast<std::uint16_t>(start), size};
    std::fill_n(table->values.begin() + start, size, value);
    start += size;
  }
  return true;
}

}  // namespace

std::string pack(const std::vector<DifferenceRow>& rows, std::size_t stripRows) {
  std::vector<Strip> strips;
  // Row 0 is not coded. 101 rows in strips of 40 give 1 to 40, 41 to 80 and 81 to 100. stripRows
  // must be at least 1, or the loop would not end.
  for (std::size_t first = 1; first < rows.size(); first += stripRows)
    strips.push_back({first, std::min(first + stripRows, rows.size())});
  // Each strip counts into tables of its own, so the threads need no lock; the sums are made
  // afterwards.
  std::vector<std::vector<Counts>> ownCounts(strips.size(), std::vector<Counts>(shareTables));
  sideBySide(strips.size(), [&](std::size_t i) {
    std::vector<Counts>& counts = ownCounts[i];
    forValues(rows, strips[i],
              [&](std::size_t, std::size_t table, std::uint8_t value) { ++counts[table][value]; });
  });
  std::string code;
  std::vector<Shares> tables;
  std::uint32_t used = 0;
  for (std::size_t i = 0; i < shareTables; ++i) {
    Counts counts{};
    for (const std::vector<Counts>& own : ownCounts)
      std::transform(counts.begin(), counts.end(), own[i].begin(), counts.begin(), std::plus<>());
    const Shares& shares = tables.emplace_back(sharesOf(counts));
    for (std::size_t value = 0; value < shares.parts.size(); ++value) {
      if (shares.parts[value].size == 0) continue;
      used |= 1u << i;
      append(static_cast<std::uint8_t>(value), &code);
      append(shares.parts[value].size, &code);
    }
  }
  std::string head;
  append(used, &head);
  code.insert(0, head);

  std::vector<std::string> packed(strips.size());
  sideBySide(strips.size(), [&](std::size_t i) { packed[i] = packStrip(rows, strips[i], tables); });
  for (const std::string& strip : packed) {
    // A single strip has no length before it and reaches to the end of the code, so the reader
    // must know whether there are several.
    if (strips.size() > 1) append(static_cast<std::uint32_t>(strip.size()), &code);
    code += strip;
  }
  return code;
}

bool Tables::take(std::string_view* code) {
  tables_.resize(shareTables);
  std::uint32_t used = 0;
  if (!read(code, &used)) return false;
  for (std::size_t i = 0; i < shareTables; ++i) {
    if ((used >> i & 1) && !readTable(code, &tables_[i])) return false;
  }
  // Tables 8 to 11 belong to colour 0. If 0 has the whole share in each one used, coding it
  // changes no state and writes no word, so the decoder may skip that colour altogether.
  for (std::size_t i = 8; i < 12; ++i) hasAlpha_ |= tables_[i].parts[0].size != allShares && (used >> i & 1);
  return true;
}

bool takeStrip(std::string_view* code, std::string_view* strip) {
  std::uint32_t length = 0;
  if (!read(code, &length) || length > code->size()) return false;
  *strip = code->substr(0, length);
  code->remove_prefix(length);
  return true;
}

Unpacker::Unpacker(const Tables& tables, std::string_view strip, int width) : tables_(tables) {
  bool isWhole = true;
  for (std::uint32_t& state : states_) isWhole = isWhole && read(&strip, &state);
  count_ = isWhole ? strip.size() / 2 : 0;
  // A row takes at most one word for each value, so with these zeroes behind the code unpack needs
  // to check the end only once a row.
  words_.resize(count_ + valuesOfAPixel * static_cast<std::size_t>(width) + 1);
  for (std::size_t i = 0; i < count_; ++i) read(&strip, &words_[i]);
  // Missing states or an odd byte at the end put next_ beyond the end, and the first unpack fails.
  if (!isWhole || !strip.empty()) next_ = count_ + 1;
}

// Rows must be asked for in order, the first with a row without differences as aboveRow. A row
// that runs into the zeroes still gives true; the next call, or isAtEnd, tells of it.
bool Unpacker::unpack(const DifferenceRow& aboveRow, DifferenceRow* toRow) {
  if (next_ > count_) return false;
  // What nobody else can change stays in registers.
  auto states = states_;
  const std::uint16_t* word = words_.data() + next_;
  const Tables::Table* const tables = tables_.data();
  const bool hasAlpha = tables_.hasAlpha();
  const auto take = [&](std::size_t place, std::size_t number) {
    const Tables::Table& table = tables[number];
    const std::uint32_t state = states[place], share = state % allShares;
    const std::uint8_t value = table.values[share];
    const Shares::Part part = table.parts[value];
    const std::uint32_t rest = part.size * (state >> shareBits) + share - part.start;
    // Nobody can foresee which: a branch would take longer than to compute both.
    const bool isShort = rest < leastState;
    states[place] = isShort ? rest << 16 | *word : rest;
    word += isShort;
    return value;
  };
  Difference* const row = toRow->data();
  const Difference* const above = aboveRow.data();
  bool leftIsOther = false;
  std::array<Difference, 4> left{};
  for (std::size_t at = 4; at < toRow->size() - 4; at += 4) {
    leftIsOther = take(0, tableOfPixel(leftIsOther, above + at)) != 0;
    if (leftIsOther) {
#pragma GCC unroll 4
      for (std::size_t color = 0; color < 4; ++color) {
        // The entry in the row stays as it was, so the row must come in with 0 there: the row
        // below looks at it for its tables.
        if (color == 0 && !hasAlpha) continue;
        const std::size_t table = tableOfDifference(left[color], above[at + color], color);
        left[color] = static_cast<Difference>(take(color + 1, table));
        row[at + color] = left[color];
      }
    } else {
      left = {};
      std::memset(row + at, 0, 4);
    }
  }
  states_ = states;
  next_ = static_cast<std::size_t>(word - words_.data());
  return true;
}

bool Unpacker::isAtEnd() const {
  // The coder began each state with leastState, so decoding everything must lead back to it.
  return next_ == count_ &&
         std::all_of(states_.begin(), states_.end(), [](std::uint32_t state) { return state == leastState; });
}
