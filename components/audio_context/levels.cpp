/*
 * Measures blocks of sound and reports the result in decibels. Each block moves a channel's mean
 * square towards its own and lets the peak fade; a report takes the values through atomics,
 * without a lock.
 */
#include "levels.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr float silence = -200;  // decibels

template <typename Level>
void writeLevels(void* record, Level level) {
  std::uint32_t count = 0;
  // The caller sets the count and leaves room for that many floats behind it. memcpy asks for no
  // alignment.
  std::memcpy(&count, record, sizeof count);
  auto* const to = static_cast<char*>(record) + sizeof count;
  for (std::uint32_t i = 0; i < count; ++i) {
    const float value = level(i);
    std::memcpy(to + i * sizeof value, &value, sizeof value);
  }
}

}  // namespace

void Levels::add(const float* const* samples, std::uint32_t frames, double sampleRate, float gain) {
  constexpr double averageOver = 0.3, halfOfPeakIn = 0.5;  // seconds
  const double time = frames / sampleRate;
  // A block of 0.3 seconds moves the average 63 % of the way to its own; the peak halves every 0.5
  // seconds. So the size of the blocks hardly matters.
  const auto fresh = static_cast<float>(1 - std::exp(-time / averageOver));
  const auto left = static_cast<float>(std::exp2(-time / halfOfPeakIn));
  for (std::uint32_t i = 0; i < count_; ++i) {
    float sum = 0, highest = 0;
    for (std::uint32_t frame = 0; frame < frames; ++frame) {
      const float sample = samples[i][frame];
      sum += sample * sample;
      highest = std::max(highest, std::abs(sample));
    }
    Channel& channel = channels_[i];
    const float square = sum * gain * gain / static_cast<float>(frames);
    channel.square = channel.square + (square - channel.square) * fresh;
    channel.peak = std::max(highest * gain, channel.peak * left);
  }
}

void Levels::write(void* record, std::atomic<float> Channel::*value, float factor) const {
  writeLevels(record, [&](std::uint32_t channel) {
    const float level = channel < count_ ? (channels_[channel].*value).load() : 0;
    // A tone at a tenth has the square 0.01 and the peak 0.1: 10 * -2 and 20 * -1 both make -20.
    // The threshold keeps 0 from the logarithm.
    return level > 1e-20f ? std::max(factor * std::log10(level), silence) : silence;
  });
}

void writeSilentLevels(void* record) {
  writeLevels(record, [](std::uint32_t) { return silence; });
}
