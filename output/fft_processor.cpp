#include "output/fft_processor.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <utility>

namespace {

using Spectrum = std::vector<std::complex<float>>;

// As many points, evenly around the unit circle, from 1 on clockwise. The count is a power of 2.
std::vector<std::complex<double>> makeCircle(std::size_t count) {
  double cosine = -1, sine = 0;  // of half a turn, which is halved until it is one step
  for (std::size_t steps = 2; steps < count; steps *= 2) {
    sine = std::sqrt((1 - cosine) / 2);
    cosine = std::sqrt((1 + cosine) / 2);
  }
  std::vector<std::complex<double>> points{1};
  while (points.size() < count) points.push_back(points.back() * std::complex(cosine, -sine));
  return points;
}

// In place; the circle has as many points as there are values.
void transform(Spectrum& values, const std::vector<std::complex<double>>& circle) {
  const std::size_t size = values.size();
  for (std::size_t i = 1, reversed = 0; i < size; ++i) {
    std::size_t bit = size >> 1;
    for (; reversed & bit; bit >>= 1) reversed ^= bit;
    reversed |= bit;
    if (i < reversed) std::swap(values[i], values[reversed]);
  }
  for (std::size_t length = 2; length <= size; length *= 2) {
    for (std::size_t k = 0; k < length / 2; ++k) {
      const std::complex<float> turn(circle[k * (size / length)]);
      for (std::size_t start = k; start < size; start += length) {
        const std::complex<float> odd = turn * values[start + length / 2];
        values[start + length / 2] = values[start] - odd;
        values[start] += odd;
      }
    }
  }
}

}  // namespace

FFTProcessor::FFTProcessor(int log2Size, std::vector<float> bandEdges, double sampleRate)
    : samples_(std::size_t{1} << log2Size),
      sampleRate_(static_cast<float>(sampleRate)),
      bandEdges_(std::move(bandEdges)) {}

void FFTProcessor::append(std::span<const float> samples) {
  const auto size = static_cast<std::uint32_t>(samples_.size());
  std::uint32_t next = next_.load(std::memory_order_relaxed);
  for (float sample : samples.last(std::min<std::size_t>(samples.size(), size))) {
    samples_[next].store(sample, std::memory_order_relaxed);
    next = (next + 1) % size;
  }
  next_.store(next, std::memory_order_release);
}

void FFTProcessor::restart(double sampleRate) {
  for (auto& sample : samples_) sample.store(0, std::memory_order_relaxed);
  sampleRate_ = static_cast<float>(sampleRate);
}

std::vector<float> FFTProcessor::readBandLevels() const {
  const std::size_t size = samples_.size();
  const std::uint32_t oldest = next_.load(std::memory_order_acquire);
  const std::vector<std::complex<double>> circle = makeCircle(size);
  Spectrum values(size);
  for (std::size_t i = 0; i < size; ++i) {
    // Fades in and out, so that where the samples are cut makes no sound of its own.
    const double window = (1 - circle[i].real()) / 2;
    values[i] = samples_[(oldest + i) % size].load(std::memory_order_relaxed) * static_cast<float>(window);
  }
  transform(values, circle);

  std::vector<float> levels(bandEdges_.size());
  const double step = static_cast<double>(sampleRate_) / static_cast<double>(size);
  std::size_t bin = 0;
  for (std::size_t band = 0; band < levels.size(); ++band) {
    const bool isLast = band + 1 == levels.size();
    float sum = 0;
    int count = 0;
    for (; bin < size / 2 && (isLast || static_cast<double>(bin) * step <= bandEdges_[band]);
         ++bin, ++count) {
      sum += std::abs(values[bin]);
    }
    if (count > 0) levels[band] = sum / static_cast<float>(count);
  }
  return levels;
}
