#include "host/grevel/colors/dither.h"

#include <algorithm>

namespace {

struct Color {
  int red, green, blue;
};

// What one channel hands on along a row, in sixteenths of a level. Kept out of memory, which would cost most of
// the time.
class Channel {
 public:
  int corrected(int level, int error) const { return std::clamp(level + (error + next_ + 8) / 16, 0, 255); }
  // Gives the missing part of a pixel to its neighbours. `error` is the place of the pixel below.
  void spread(int missing, int* error) {
    next_ = 7 * missing;
    error[-3] = belowLeft_ + 3 * missing;
    belowLeft_ = below_ + 5 * missing;
    below_ = missing;
  }
  void finish(int* error) const { error[-3] = belowLeft_; }

 private:
  int next_ = 0, belowLeft_ = 0, below_ = 0;
};

// Each pixel reads its error before the next one writes there for the row below.
template <typename Look, typename Missing>
void spreadErrors(Pixel* row, std::vector<int>& errors, Look look, Missing missingOf) {
  Channel red, green, blue;
  int* error = errors.data() + 3;
  for (std::size_t i = 2; i < errors.size() / 3; ++i, ++row, error += 3) {
    const Pixel pixel = look(*row);
    const Color wanted{red.corrected(redOf(pixel), error[0]), green.corrected(greenOf(pixel), error[1]),
                       blue.corrected(blueOf(pixel), error[2])};
    const Color missing = missingOf(wanted);
    red.spread(missing.red, error);
    green.spread(missing.green, error + 1);
    blue.spread(missing.blue, error + 2);
    *row = pixelOf(wanted.red - missing.red, wanted.green - missing.green, wanted.blue - missing.blue);
  }
  red.finish(error);
  green.finish(error + 1);
  blue.finish(error + 2);
}

}  // namespace

Dither::Dither(const Surface& target, ColorMatcher* matcher, int count)
    : palette_(target), matcher_(matcher), errors_(3 * (static_cast<std::size_t>(count) + 2)) {}

void Dither::apply(Pixel* row) {
  if (!matcher_) {
    const auto unchanged = [](Pixel pixel) { return pixel; };
    // Five bits stay, and the upper three of them follow once more.
    const auto lost = [](int level) { return (level & 7) - (level >> 5); };
    return spreadErrors(row, errors_, unchanged, [&](const Color& color) -> Color {
      return {lost(color.red), lost(color.green), lost(color.blue)};
    });
  }
  const auto shown = [&](Pixel pixel) { return matcher_->shown(pixel); };
  spreadErrors(row, errors_, shown, [&](const Color& color) -> Color {
    const Pixel pixel = palette_.colors[matcher_->find(pixelOf(color.red, color.green, color.blue))];
    return {color.red - redOf(pixel), color.green - greenOf(pixel), color.blue - blueOf(pixel)};
  });
}
