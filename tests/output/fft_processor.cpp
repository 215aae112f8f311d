#include "output/fft_processor.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

namespace {

std::vector<float> tone(double frequency, double sampleRate, std::size_t count) {
  std::vector<float> samples(count);
  for (std::size_t i = 0; i < count; ++i) {
    samples[i] =
        static_cast<float>(std::sin(2 * std::numbers::pi * frequency * static_cast<double>(i) / sampleRate));
  }
  return samples;
}

}  // namespace

TEST(FFTProcessor, FindsATone) {
  FFTProcessor processor(9, {1000, 4000, 8000}, 51200);  // a bin is 100 Hz wide
  EXPECT_EQ(processor.readBandLevels(), (std::vector<float>{0, 0, 0}));
  // In small pieces, and more than are kept.
  const std::vector<float> samples = tone(2000, 51200, 1300);
  for (std::size_t at = 0; at < samples.size(); at += 100) processor.append({samples.data() + at, 100});
  const std::vector<float> levels = processor.readBandLevels();
  // A full tone has the magnitude 512 / 4 in its bin, and half of it in each neighbour; 30 bins share it.
  EXPECT_NEAR(levels[1], 128.0 * 2 / 30, 0.01);
  EXPECT_NEAR(levels[0], 0, 0.01);
  EXPECT_NEAR(levels[2], 0, 0.01);
  processor.restart(51200);
  EXPECT_EQ(processor.readBandLevels(), (std::vector<float>{0, 0, 0}));
}
