#include "coding.h"

#include <algorithm>
#include <array>
#include <utility>

#include "bits.h"

namespace {

class Predictor {
 public:
  Predictor(std::uint16_t kind, const References& references, const Picture& result)
      : kind_(kind), references_(references), result_(result), rowBytes_(result.rowBytes()) {}

  // `column` counts the pixels of the row.
  int operator()(std::size_t at, std::size_t column) const {
    switch (kind_) {
      case 'P':
        return references_.newer.bytes[at];
      case 'B':
        return (references_.older.bytes[at] + references_.newer.bytes[at] + 1) / 2;
      default:
        if (column > 0) return result_.bytes[at - 4];
        return at >= rowBytes_ ? result_.bytes[at - rowBytes_] : 0;
    }
  }

 private:
  std::uint16_t kind_;
  const References& references_;
  const Picture& result_;
  const std::size_t rowBytes_;
};

// Calls `step` for each pixel, with the place of its first byte and its column.
template <typename Step>
void forPixels(const Picture& picture, Step step) {
  const auto width = static_cast<std::size_t>(picture.width);
  for (std::size_t at = 0; at < picture.bytes.size();) {
    for (std::size_t column = 0; column < width; ++column, at += 4) step(at, column);
  }
}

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

// The differences of one pixel after the other, as format.md says.
template <typename Coder>
class Pixels {
 public:
  Pixels(Coder& coder, int width) : coder_(coder), changes_(static_cast<std::size_t>(width) + 2) {
    isOther_.fill(evenChance);
    for (auto& tree : trees_) tree.fill(evenChance);
  }

  // A reader fills the differences in.
  void code(std::size_t column, std::array<std::int8_t, 4>* differences) {
    bool isOther = *differences != std::array<std::int8_t, 4>{};
    const std::size_t around = changes_[column] | changes_[column + 1] << 1 | changes_[column + 2] << 2;
    isOther = coder_.code(&isOther_[around], isOther);
    changes_[column + 1] = isOther;
    if (!isOther) {
      *differences = {};
      return;
    }
    for (std::size_t part = 0; part < 4; ++part) {
      std::size_t node = 1;
      for (int bit = 7; bit >= 0; --bit) {
        const bool isSet = static_cast<std::uint8_t>((*differences)[part]) >> bit & 1;
        node = node << 1 | coder_.code(&trees_[part][node], isSet);
      }
      (*differences)[part] = static_cast<std::int8_t>(node);
    }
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

bool decodeBytes(std::string_view code, const Predictor& predict, int shift, Picture* picture) {
  ByteReader reader(code);
  forPixels(*picture, [&](std::size_t at, std::size_t column) {
    for (const std::size_t end = at + 4; at < end; ++at) {
      picture->bytes[at] = apply(predict(at, column), reader.next(), shift);
    }
  });
  return reader.isAtEnd();
}

}  // namespace

void References::take(Picture picture, std::uint16_t kind) {
  if (kind == 'B') return;
  older = std::exchange(newer, std::move(picture));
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
  const Predictor predict(kind, references, result);
  code->clear();
  BitWriter writer(code);
  Pixels pixels(writer, source.width);
  forPixels(source, [&](std::size_t at, std::size_t column) {
    std::array<std::int8_t, 4> differences;
    for (std::size_t part = 0; part < 4; ++part) {
      const int prediction = predict(at + part, column);
      const int difference = differenceOf(source.bytes[at + part], prediction, shift);
      differences[part] = static_cast<std::int8_t>(difference);
      result.bytes[at + part] = apply(prediction, difference, shift);
    }
    pixels.code(column, &differences);
  });
  writer.end();
  return result;
}

bool decodePicture(std::string_view code, std::uint16_t version, std::uint16_t kind,
                   const References& references, int shift, Picture* picture) {
  const Predictor predict(kind, references, *picture);
  if (version == oldestVersion) return decodeBytes(code, predict, shift, picture);
  BitReader reader(code);
  Pixels pixels(reader, picture->width);
  forPixels(*picture, [&](std::size_t at, std::size_t column) {
    std::array<std::int8_t, 4> differences{};
    if (!code.empty()) pixels.code(column, &differences);
    for (std::size_t part = 0; part < 4; ++part) {
      picture->bytes[at + part] = apply(predict(at + part, column), differences[part], shift);
    }
  });
  return code.empty() || reader.isAtEnd();
}
