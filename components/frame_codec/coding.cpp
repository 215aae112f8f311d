#include "coding.h"

#include <algorithm>
#include <array>
#include <utility>

#include "bits.h"

namespace {

std::uint8_t apply(int prediction, int difference, int shift) {
  const int value = prediction + difference * (1 << shift);
  return static_cast<std::uint8_t>(shift == 0 ? value : std::clamp(value, 0, 255));
}

int differenceOf(int value, int prediction, int shift) {
  const int difference = value - prediction;
  if (shift == 0) return static_cast<std::int8_t>(difference);
  const int half = 1 << (shift - 1);
  const int rounded = difference >= 0 ? (difference + half) >> shift : -((-difference + half) >> shift);
  return std::clamp(rounded, -128, 127);
}

using Difference = std::int8_t;

// Fills a row, which begins at `at`, with what `value` answers for the number and the prediction of each byte.
template <typename Value>
void predictRow(std::uint16_t kind, const References& references, std::size_t at, Picture* picture,
                Value value) {
  const std::size_t size = picture->rowBytes();
  std::uint8_t* const row = picture->bytes.data() + at;
  if (kind == 'P') {
    const std::uint8_t* const newer = references.newer.bytes.data() + at;
    for (std::size_t i = 0; i < size; ++i) row[i] = value(i, newer[i]);
  } else if (kind == 'B') {
    const std::uint8_t* const newer = references.newer.bytes.data() + at;
    const std::uint8_t* const older = references.older.bytes.data() + at;
    for (std::size_t i = 0; i < size; ++i) row[i] = value(i, (older[i] + newer[i] + 1) / 2);
  } else {
    for (std::size_t i = 0; i < 4; ++i) row[i] = value(i, at > 0 ? row[i - size] : 0);
    for (std::size_t i = 4; i < size; ++i) row[i] = value(i, row[i - 4]);
  }
}

// The differences of one row after the other, as format.md says: four for each pixel.
template <typename Coder>
class Rows {
 public:
  Rows(Coder& coder, int width) : coder_(coder), changes_(static_cast<std::size_t>(width) + 2) {
    isOther_.fill(evenChance);
    for (auto& tree : trees_) tree.fill(evenChance);
  }

  // A reader fills the differences in.
  void code(Difference* differences) {
    Coder coder = coder_;  // one whose address nobody has stays in registers
    for (std::size_t column = 0; column < changes_.size() - 2; ++column, differences += 4) {
      bool isOther = std::any_of(differences, differences + 4, [](Difference each) { return each != 0; });
      const std::size_t around = changes_[column] | changes_[column + 1] << 1 | changes_[column + 2] << 2;
      isOther = coder.code(&isOther_[around], isOther);
      changes_[column + 1] = isOther;
      if (!isOther) continue;
      for (std::size_t part = 0; part < 4; ++part) {
        const auto given = static_cast<std::uint8_t>(differences[part]);
        std::size_t node = 1;
        for (int bit = 7; bit >= 0; --bit)
          node = node << 1 | coder.code(&trees_[part][node], given >> bit & 1);
        differences[part] = static_cast<Difference>(node);
      }
    }
    coder_ = coder;
  }

 private:
  Coder& coder_;
  std::vector<std::uint8_t> changes_;  // of the row above, and of this one as far as it has come
  std::array<Likelihood, 8> isOther_;
  std::array<std::array<Likelihood, 256>, 4> trees_;
};

// The differences of version 1: bytes, with a count behind each 0.
class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : bytes_(bytes) {}

  std::int8_t next() {
    if (zeroes_ > 0) {
      --zeroes_;
      return 0;
    }
    if (next_ == bytes_.size()) return 0;
    const auto difference = static_cast<std::int8_t>(bytes_[next_++]);
    if (difference != 0) return difference;
    isCutOff_ = next_ == bytes_.size();
    if (!isCutOff_) zeroes_ = static_cast<std::uint8_t>(bytes_[next_++]);
    return 0;
  }
  // Whether the bytes were those of just this picture.
  bool isAtEnd() const { return next_ == bytes_.size() && zeroes_ == 0 && !isCutOff_; }

 private:
  std::string_view bytes_;
  std::size_t next_ = 0;
  std::uint8_t zeroes_ = 0;
  bool isCutOff_ = false;
};

}  // namespace

Picture References::take(Picture picture, std::uint16_t kind) {
  if (kind == 'B') return picture;
  return std::exchange(older, std::exchange(newer, std::move(picture)));
}

bool References::serve(std::uint16_t kind, int width, int height) const {
  const auto has = [&](const Picture& one) {
    return !one.bytes.empty() && one.width == width && one.height == height;
  };
  return kind == 'I' || (kind == 'P' && has(newer)) || (kind == 'B' && has(newer) && has(older));
}

Picture encodePicture(const Picture& source, std::uint16_t kind, const References& references, int shift,
                      std::string* code) {
  Picture result{source.width, source.height, std::vector<std::uint8_t>(source.bytes.size())};
  code->clear();
  BitWriter writer(code);
  Rows rows(writer, source.width);
  const std::size_t size = source.rowBytes();
  std::vector<Difference> differences(size);
  for (std::size_t at = 0; at < source.bytes.size(); at += size) {
    predictRow(kind, references, at, &result, [&](std::size_t i, int prediction) {
      const int difference = differenceOf(source.bytes[at + i], prediction, shift);
      differences[i] = static_cast<Difference>(difference);
      return apply(prediction, difference, shift);
    });
    rows.code(differences.data());
  }
  writer.end();
  return result;
}

bool decodePicture(std::string_view code, std::uint16_t version, std::uint16_t kind,
                   const References& references, int shift, Picture* picture) {
  const std::size_t size = picture->rowBytes();
  std::vector<Difference> differences(size);
  const auto decode = [&](const auto& readRow) {
    for (std::size_t at = 0; at < picture->bytes.size(); at += size) {
      readRow();
      predictRow(kind, references, at, picture,
                 [&](std::size_t i, int prediction) { return apply(prediction, differences[i], shift); });
    }
  };
  if (version == oldestVersion) {
    ByteReader reader(code);
    decode([&] { std::generate(differences.begin(), differences.end(), [&] { return reader.next(); }); });
    return reader.isAtEnd();
  }
  BitReader reader(code);
  Rows rows(reader, picture->width);
  decode([&] {
    std::fill(differences.begin(), differences.end(), Difference{0});
    if (!code.empty()) rows.code(differences.data());
  });
  return code.empty() || reader.isAtEnd();
}
