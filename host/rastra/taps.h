// Which samples make up each sample of a result, and with which weights.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <vector>

inline constexpr int weightBits = 14;

class Taps {
 public:
  // Result i lies around (i + 0.5) / scale + shift of the source.
  Taps(std::size_t count, double scale, double shift) : starts_(count) {
    const double reach = std::max(1.0, 1 / scale);
    width_ = static_cast<int>(std::ceil(2 * reach));
    storedWidth_ = (width_ + 3) / 4 * 4;
    weights_.resize(count * static_cast<std::size_t>(storedWidth_));
    std::vector<double> exact(static_cast<std::size_t>(width_));
    for (std::size_t i = 0; i < count; ++i) {
      const double center = (static_cast<double>(i) + 0.5) / scale + shift - 0.5;
      const double first = std::floor(center - reach) + 1;
      starts_[i] = static_cast<std::ptrdiff_t>(std::clamp(first, -1e9, 1e9));
      double sum = 0;
      for (int k = 0; k < width_; ++k) {
        exact[k] = std::max(0.0, 1 - std::abs(first + k - center) / reach);
        sum += exact[k];
      }
      int left = 1 << weightBits, largest = 0;
      std::int16_t* const weights = &weights_[i * static_cast<std::size_t>(storedWidth_)];
      for (int k = 0; k < width_; ++k) {
        weights[k] = static_cast<std::int16_t>(std::lround(exact[k] / sum * (1 << weightBits)));
        left -= weights[k];
        if (weights[k] > weights[largest]) largest = k;
      }
      weights[largest] = static_cast<std::int16_t>(weights[largest] + left);  // one colour stays as it is
    }
  }

  int width() const { return width_; }
  int storedWidth() const { return storedWidth_; }  // the same in whole fours, where 0 follows
  std::ptrdiff_t start(std::size_t i) const { return starts_[i]; }
  const std::int16_t* weights(std::size_t i) const {
    return &weights_[i * static_cast<std::size_t>(storedWidth_)];
  }

 private:
  int width_, storedWidth_;
  std::vector<std::ptrdiff_t> starts_;
  std::vector<std::int16_t> weights_;
};
