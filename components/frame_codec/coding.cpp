#include "coding.h"

#include <algorithm>
#include <utility>

namespace {

class Predictor {
 public:
  Predictor(std::uint16_t kind, const References& references, const Picture& result)
      : kind_(kind), references_(references), result_(result) {}

  int operator()(std::size_t at) const {
    const std::size_t rowBytes = result_.rowBytes();
    switch (kind_) {
      case 'P':
        return references_.newer.bytes[at];
      case 'B':
        return (references_.older.bytes[at] + references_.newer.bytes[at] + 1) / 2;
      default:
        if (at % rowBytes >= 4) return result_.bytes[at - 4];
        return at >= rowBytes ? result_.bytes[at - rowBytes] : 0;
    }
  }

 private:
  std::uint16_t kind_;
  const References& references_;
  const Picture& result_;
};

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
  std::size_t zeroes = 0;
  const auto flush = [&] {
    for (; zeroes > 0; zeroes -= std::min<std::size_t>(zeroes, 256)) {
      code->push_back(0);
      code->push_back(static_cast<char>(std::min<std::size_t>(zeroes, 256) - 1));
    }
  };
  for (std::size_t at = 0; at < source.bytes.size(); ++at) {
    const int prediction = predict(at), difference = differenceOf(source.bytes[at], prediction, shift);
    result.bytes[at] = apply(prediction, difference, shift);
    if (difference == 0) {
      ++zeroes;
    } else {
      flush();
      code->push_back(static_cast<char>(difference));
    }
  }
  return result;
}

bool decodePicture(std::string_view code, std::uint16_t kind, const References& references, int shift,
                   Picture* picture) {
  const Predictor predict(kind, references, *picture);
  std::size_t next = 0, zeroes = 0;
  for (std::size_t at = 0; at < picture->bytes.size(); ++at) {
    int difference = 0;
    if (zeroes > 0) {
      --zeroes;
    } else if (next < code.size()) {
      difference = static_cast<std::int8_t>(code[next++]);
      if (difference == 0) {
        if (next == code.size()) return false;
        zeroes = static_cast<std::uint8_t>(code[next++]);
      }
    }
    picture->bytes[at] = apply(predict(at), difference, shift);
  }
  return next == code.size() && zeroes == 0;
}
