#include "host/grevel/colors/dither.h"

#include <algorithm>

Dither::Dither(const Surface& target, ColorMatcher* matcher, int count)
    : palette_(target), matcher_(matcher), here_(static_cast<std::size_t>(count) + 2), below_(here_.size()) {}

Pixel Dither::nearest(Pixel pixel) const {
  return matcher_ ? palette_.colors[matcher_->find(pixel)] : from15Bits(to15Bits(pixel));
}

void Dither::apply(Pixel* row) {
  std::swap(here_, below_);
  std::fill(below_.begin(), below_.end(), Error{});
  const auto corrected = [](int component, int error) {
    return std::clamp(component + (error + 8) / 16, 0, 255);
  };
  for (std::size_t i = 1; i + 1 < here_.size(); ++i, ++row) {
    if (matcher_) *row = matcher_->shown(*row);
    const Error& error = here_[i];
    const int red = corrected(redOf(*row), error.red), green = corrected(greenOf(*row), error.green);
    const int blue = corrected(blueOf(*row), error.blue);
    *row = nearest(pixelOf(red, green, blue));
    const Error left{red - redOf(*row), green - greenOf(*row), blue - blueOf(*row)};
    here_[i + 1].add(left, 7);
    below_[i - 1].add(left, 3);
    below_[i].add(left, 5);
    below_[i + 1].add(left, 1);
  }
}
