// 'rle ' in formats.md: each row as runs.
#include <algorithm>
#include <cstring>
#include <vector>

#include "kinds.h"

namespace {

enum : int { mostLiterals = 128, mostRepeated = 65, mostKept = 64 };
enum : std::uint8_t { repeats = 128, keeps = 192 };

class RunCoder : public StripCoder {
 public:
  explicit RunCoder(int depth)
      : stored_(depth <= 8 ? 1 : static_cast<std::size_t>(depth) / 8),
        inMemory_(depth == 24 ? 4 : stored_),
        skipped_(inMemory_ - stored_) {}

  int height() const override { return 1; }
  std::size_t longest(int width, int depth) const override {
    const std::size_t units = unitsIn(width, depth);
    return units * stored_ + units / 2 + 2;
  }

  void encode(const Strip& strip, const Strip& before, std::string* code) override {
    const std::size_t count = unitsIn(strip.width, strip.depth);
    const std::uint8_t* row = strip.pixels;
    // Behind the last pixel there may be anything, which stays out of the film.
    std::vector<std::uint8_t> cleaned;
    if (const int used = strip.depth <= 8 ? strip.width * strip.depth % 8 : 0) {
      cleaned.assign(row, row + count);
      const int mask = 0xFF00 >> used & 0xFF;
      const bool isAsBefore = before.pixels && ((row[count - 1] ^ before.pixels[count - 1]) & mask) == 0;
      cleaned.back() =
          isAsBefore ? before.pixels[count - 1] : static_cast<std::uint8_t>(row[count - 1] & mask);
      row = cleaned.data();
    }
    const auto isSame = [&](std::size_t a, std::size_t b) {
      return std::memcmp(row + a * inMemory_ + skipped_, row + b * inMemory_ + skipped_, stored_) == 0;
    };
    const auto isKept = [&](std::size_t i) {
      return before.pixels && std::memcmp(row + i * inMemory_ + skipped_,
                                          before.pixels + i * inMemory_ + skipped_, stored_) == 0;
    };
    const auto runFrom = [&](std::size_t start, std::size_t most, auto goesOn) {
      std::size_t end = start;
      while (end < count && end - start < most && goesOn(end)) ++end;
      return end - start;
    };
    std::size_t literals = 0;  // that wait, in front of `at`
    std::size_t at = 0;
    const auto writeLiterals = [&] {
      if (literals == 0) return;
      *code += static_cast<char>(literals - 1);
      for (std::size_t i = at - literals; i < at; ++i) append(row, i, code);
      literals = 0;
    };
    while (at < count) {
      const std::size_t kept = runFrom(at, mostKept, isKept);
      const std::size_t same = runFrom(at, mostRepeated, [&](std::size_t i) { return isSame(at, i); });
      if (kept > 0 && kept >= same) {
        writeLiterals();
        *code += static_cast<char>(keeps + kept - 1);
        at += kept;
      } else if (same >= 3 || (same == 2 && literals == 0)) {
        writeLiterals();
        *code += static_cast<char>(repeats + same - 2);
        append(row, at, code);
        at += same;
      } else {
        ++at;
        if (++literals == mostLiterals) writeLiterals();
      }
    }
    writeLiterals();
  }

  bool decode(std::string_view code, const Strip& strip) override {
    CodeReader reader(code);
    std::size_t left = unitsIn(strip.width, strip.depth);
    std::uint8_t* out = strip.pixels;
    while (left > 0) {
      const std::uint8_t* const first = reader.take(1);
      if (!first) return false;
      const bool isKept = *first >= keeps, isRepeated = !isKept && *first >= repeats;
      const std::size_t count = isKept ? *first - keeps + 1 : isRepeated ? *first - repeats + 2 : *first + 1;
      if (count > left) return false;
      left -= count;
      if (isKept) {
        out += count * inMemory_;
        continue;
      }
      const std::uint8_t* units = reader.take((isRepeated ? 1 : count) * stored_);
      if (!units) return false;
      if (!isRepeated && skipped_ == 0) {
        std::memcpy(out, units, count * stored_);
        out += count * stored_;
        continue;
      }
      for (std::size_t i = 0; i < count; ++i) {
        if (skipped_ > 0) *out = 0xFF;
        std::memcpy(out + skipped_, units, stored_);
        out += inMemory_;
        if (!isRepeated) units += stored_;
      }
    }
    return reader.isAtEnd();
  }

 private:
  std::size_t unitsIn(int width, int depth) const {
    return depth <= 8 ? (static_cast<std::size_t>(width) * static_cast<std::size_t>(depth) + 7) / 8
                      : static_cast<std::size_t>(width);
  }
  void append(const std::uint8_t* row, std::size_t unit, std::string* code) const {
    code->append(reinterpret_cast<const char*>(row) + unit * inMemory_ + skipped_, stored_);
  }

  const std::size_t stored_, inMemory_, skipped_;  // bytes of a unit
};

}  // namespace

std::unique_ptr<StripCoder> makeRunCoder(int depth, std::uint32_t) {
  return std::make_unique<RunCoder>(bitsOf(depth));
}
