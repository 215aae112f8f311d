/*
 * Compares scaled, turned and distorted images with what can be worked out without the library:
 * constant colours, ramps, or a slow weighted mean. Image owns the samples, and its buffer() lends
 * them to the library, so an image has to outlive the buffers taken from it. scaled() makes whole
 * results, against which the tests for parts and quarter turns are measured. The sizes shared by
 * several tests mix enlarging and reducing, also with a different direction on each axis.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <random>
#include <vector>

#include "host/rastra.h"

namespace {

class Image {
 public:
  Image(std::uint32_t width, std::uint32_t height)
      : width_(width), samples_(std::size_t{4} * width * height) {}
  // The generator keeps its default seed, so the image is the same in each run and a failure can
  // be repeated.
  static Image random(std::uint32_t width, std::uint32_t height) {
    Image image(width, height);
    std::minstd_rand numbers;
    for (std::uint8_t& sample : image.samples_) sample = static_cast<std::uint8_t>(numbers() >> 8);
    return image;
  }
  // The height is not stored but follows from the number of samples: 9600 samples in rows of 240
  // bytes make 40 rows. The width must not be 0.
  RastraBuffer buffer() {
    const std::size_t rowBytes = std::size_t{4} * width_;
    return {samples_.data(), static_cast<std::uint32_t>(samples_.size() / rowBytes), width_, rowBytes};
  }
  // Four channels lie side by side and rows follow without gaps: in an image 60 wide, channel 2 at
  // (31, 1) is sample 4 * (60 + 31) + 2 = 366. Nothing checks the bounds.
  std::uint8_t& at(std::uint32_t x, std::uint32_t y, int channel = 0) {
    return samples_[4 * (std::size_t{y} * width_ + x) + static_cast<std::size_t>(channel)];
  }
  const std::vector<std::uint8_t>& samples() const { return samples_; }
  double mean() const {
    double sum = 0;
    for (const std::uint8_t sample : samples_) sum += sample;
    return sum / static_cast<double>(samples_.size());
  }

 private:
  std::uint32_t width_;
  std::vector<std::uint8_t> samples_;
};

// The source is not const because buffer() gives out a pointer that can be written through.
Image scaled(Image& from, std::uint32_t width, std::uint32_t height) {
  Image to(width, height);
  const RastraBuffer source = from.buffer(), result = to.buffer();
  EXPECT_EQ(RastraScale_ARGB8888(&source, &result, nullptr, 0), noErr);
  return to;
}

// 60 x 41 and 59 x 40 change one axis by a single sample, and 1 x 1 draws the whole image
// together.
constexpr struct {
  std::uint32_t width, height;
} sizes[] = {{60, 40},   {37, 23}, {7, 3},   {1, 1},   {90, 61},
             {250, 160}, {90, 20}, {30, 99}, {60, 41}, {59, 40}};

}  // namespace

TEST(Rastra, ScalesWithoutChangingColours) {
  Image from = Image::random(60, 40), plain(60, 40);
  for (std::uint32_t y = 0; y < 40; ++y) {
    for (std::uint32_t x = 0; x < 60; ++x) {
      // The channels hold 0, 85, 170 and 255. Weights that do not add up to one, or a result that
      // runs over at either end, would change one of them.
      for (int c = 0; c < 4; ++c) plain.at(x, y, c) = static_cast<std::uint8_t>(85 * c);
    }
  }
  // At the same size the result has to be an exact copy, without any smoothing.
  EXPECT_EQ(scaled(from, 60, 40).samples(), from.samples());
  for (const auto& [width, height] : sizes) {
    SCOPED_TRACE(testing::Message() << width << " x " << height);
    Image one = scaled(plain, width, height);
    for (std::uint32_t y = 0; y < height; ++y) {
      for (std::uint32_t x = 0; x < width; ++x) {
        for (int c = 0; c < 4; ++c) ASSERT_EQ(one.at(x, y, c), 85 * c);
      }
    }
    EXPECT_NEAR(scaled(from, width, height).mean(), from.mean(), 4);
  }
}

// The nearer a sample lies to the middle of the new one, the more it counts.
TEST(Rastra, TakesTheMeanOfWhatIsAround) {
  // Gives each source sample's share in one new sample, as a triangle around its middle. From 60
  // to 30 samples, reach is 2 and the middle of the first is 0.5: samples -1 to 2 weigh 0.25,
  // 0.75, 0.75 and 0.25. What belongs to -1 goes to sample 0, and after division by the sum of 2
  // the shares are 0.5, 0.375 and 0.125.
  const auto weightsOf = [](std::uint32_t place, std::uint32_t size, std::uint32_t newSize) {
    const double reach = double(size) / newSize, middle = (place + 0.5) * reach - 0.5;
    std::vector<double> weights(size);
    double sum = 0;
    // The range is one wider than needed at both ends, since the conversion to int cuts towards
    // zero. Samples out of reach get the weight 0.
    for (int i = static_cast<int>(middle - reach) - 1; i <= middle + reach + 1; ++i) {
      const double weight = std::max(0.0, 1 - std::abs(i - middle) / reach);
      // What lies outside the image counts for the sample at its edge, so edges do not grow
      // darker.
      weights[static_cast<std::size_t>(std::clamp<int>(i, 0, static_cast<int>(size) - 1))] += weight;
      sum += weight;
    }
    for (double& weight : weights) weight /= sum;
    return weights;
  };
  Image from = Image::random(60, 40);
  for (const auto& [width, height] : sizes) {
    // Only sizes that are smaller on both axes are left. When an axis is enlarged, reach falls
    // below 1 and the triangle no longer describes the result.
    if (width >= 60 || height >= 40) continue;
    Image result = scaled(from, width, height);
    for (std::uint32_t y = 0; y < height; ++y) {
      const std::vector<double> rows = weightsOf(y, 40, height);
      for (std::uint32_t x = 0; x < width; ++x) {
        const std::vector<double> columns = weightsOf(x, 60, width);
        for (int c = 0; c < 4; ++c) {
          double mean = 0;
          for (std::uint32_t v = 0; v < 40; ++v) {
            // Rows and columns are weighted independently, so a sample's share is the product of
            // the two.
            for (std::uint32_t h = 0; h < 60; ++h) mean += rows[v] * columns[h] * from.at(h, v, c);
          }
          // The expected mean is a fraction and the result a whole number, so a little over one
          // step is allowed.
          ASSERT_NEAR(result.at(x, y, c), mean, 1.1) << width << ": " << x << ' ' << y << ' ' << c;
        }
      }
    }
  }
}

// A line that is one sample wide is still there, and a ramp has no stairs.
TEST(Rastra, LosesNothingBetweenTheSamples) {
  Image line(60, 40), ramp(60, 40);
  for (std::uint32_t y = 0; y < 40; ++y) {
    line.at(31, y) = 240;
    for (std::uint32_t x = 0; x < 60; ++x) ramp.at(x, y) = static_cast<std::uint8_t>(4 * x);
  }
  for (const std::uint32_t width : {15u, 20u, 40u, 59u, 61u, 100u, 240u}) {
    Image thin = scaled(line, width, 40), even = scaled(ramp, width, 40);
    int sum = 0;
    for (std::uint32_t x = 0; x < width; ++x) sum += thin.at(x, 20);
    // The line's brightness spreads over the new width: at 15 samples the row should add up to 60,
    // at 240 to 960, each within 35 percent.
    EXPECT_NEAR(sum, 240.0 * width / 60, 0.35 * 240 * width / 60) << width;
    // A step may lie between -1 and twice the mean step plus 1. At a width of 240 the mean step is
    // 1, so anything from -1 to 3 passes, but not a jump of 4 as between two source samples.
    for (std::uint32_t x = 1; x < width; ++x)
      EXPECT_NEAR(even.at(x, 20) - even.at(x - 1, 20), 240.0 / width, 240.0 / width + 1) << width << ' ' << x;
  }
}

TEST(Rastra, MakesTheSameInParts) {
  Image from = Image::random(60, 40);
  const RastraBuffer source = from.buffer();
  for (const auto& [width, height] : sizes) {
    SCOPED_TRACE(testing::Message() << width << " x " << height);
    Image whole = scaled(from, width, height);
    // The part begins off the corner and still fits: for 60 x 40 it covers columns 20 to 49 and
    // rows 10 to 29. Its samples have to be exactly those of the whole, or images put together
    // from parts would show seams.
    const std::uint32_t left = width / 3, top = height / 4;
    Image part((width + 1) / 2, (height + 1) / 2);
    const RastraBuffer result = part.buffer();
    ASSERT_EQ(RastraScalePart_ARGB8888(&source, width, height, left, top, &result), noErr);
    for (std::uint32_t y = 0; y < result.height; ++y) {
      for (std::uint32_t x = 0; x < result.width; ++x) {
        for (int c = 0; c < 4; ++c)
          ASSERT_EQ(part.at(x, y, c), whole.at(left + x, top + y, c)) << x << ' ' << y;
      }
    }
  }
  Image part(10, 10);
  const RastraBuffer result = part.buffer();
  // 11 + 10 is more than 20: a part that sticks out of the scaled image is refused, on either
  // axis.
  EXPECT_EQ(RastraScalePart_ARGB8888(&source, 20, 20, 11, 0, &result), paramErr);
  EXPECT_EQ(RastraScalePart_ARGB8888(&source, 20, 20, 0, 11, &result), paramErr);
}

// A quarter turn moves samples, and whatever becomes smaller on the way looks as if that had come first.
TEST(Rastra, TurnsImages) {
  Image from = Image::random(60, 40);
  const RastraBuffer source = from.buffer();
  for (const int size : {1, 2, 4}) {
    // The result's x is the source's y, from below.
    const auto width = static_cast<std::uint32_t>(40 / size), height = static_cast<std::uint32_t>(60 / size);
    // The matrix leads from the result back to the source: the source's x is size * y, and its y
    // is 40 - size * x. For size 2 the middle of the first sample, (0.5, 0.5), comes from (1, 39),
    // near the lower left corner.
    const MatrixRecord back{0, -0x10000 * size, 0, 0x10000 * size, 0, 0, 0, 40 * 0x10000, 0x40000000};
    // Width and height are exchanged here, since the image is made smaller before it is turned.
    Image turned(width, height), upright = scaled(from, height, width);
    const RastraBuffer result = turned.buffer();
    ASSERT_EQ(RastraTransform_ARGB8888(&source, &back, 0, 0, &result), noErr);
    for (std::uint32_t y = 0; y < height; ++y) {
      for (std::uint32_t x = 0; x < width; ++x)
        ASSERT_EQ(turned.at(x, y, 1), upright.at(y, width - 1 - x, 1)) << size << ": " << x << ' ' << y;
    }
  }
}

TEST(Rastra, ShowsImagesInPerspective) {
  Image ramp(60, 40);
  for (std::uint32_t y = 0; y < 40; ++y) {
    for (std::uint32_t x = 0; x < 60; ++x) ramp.at(x, y) = static_cast<std::uint8_t>(4 * x);
  }
  const RastraBuffer source = ramp.buffer();
  // The whole line at 30 lies infinitely far away, and what is behind it on the other side.
  const MatrixRecord back{0x10000, 0, -0x40000000 / 30, 0, 0x10000, 0, 0, 0, 0x40000000};
  Image result(60, 40);
  const RastraBuffer part = result.buffer();
  ASSERT_EQ(RastraTransform_ARGB8888(&source, &back, 0, 0, &part), noErr);
  // At 20 the place in the source would already be 60, its right edge, so the samples compared
  // stay well before that.
  for (const std::uint32_t x : {0u, 5u, 10u, 15u}) {
    // The divisor is the perspective: for x = 15 the place is 15.5 / (1 - 15.5 / 30), about 32.1,
    // where the ramp has a value of about 126. The half is taken off again because the ramp's
    // values belong to the middles of samples.
    const double place = (x + 0.5) / (1 - (x + 0.5) / 30);
    EXPECT_NEAR(result.at(x, 0), 4 * (place - 0.5), 2) << x;
  }
}
