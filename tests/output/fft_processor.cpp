#include "output/fft_processor.h"

#include <gtest/gtest.h>

#include <complex>

namespace {

// 2,000 Hz at 51,200 samples a second.
std::vector<float> makeTone(std::size_t count) {
  constexpr std::complex<double> step(0.970031253194544, 0.242980179903264);
  std::complex<double> now = 1;
  std::vector<float> samples;
  for (; samples.size() < count; now *= step) samples.push_back(static_cast<float>(now.imag()));
  return samples;
}

}  // namespace

TEST(FFTProcessor, FindsATone) {
  FFTProcessor processor(9, {1000, 4000, 8000}, 51200);  // a bin is 100 Hz wide
  EXPECT_EQ(processor.readBandLevels(), (std::vector<float>{0, 0, 0}));
  // In small pieces, and more than are kept.
  const std::vector<float> samples = makeTone(1300);
  for (std::size_t at = 0; at < samples.size(); at += 100) processor.append({samples.data() + at, 100});
  const std::vector<float> levels = processor.readBandLevels();
  // A full tone has the magnitude 512 / 4 in its bin, and half of it in each neighbour; 30 bins share it.
  EXPECT_NEAR(levels[1], 128.0 * 2 / 30, 0.01);
  EXPECT_NEAR(levels[0], 0, 0.01);
  EXPECT_NEAR(levels[2], 0, 0.01);
  processor.restart(51200);
  EXPECT_EQ(processor.readBandLevels(), (std::vector<float>{0, 0, 0}));
}
