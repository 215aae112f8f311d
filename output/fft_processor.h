// The spectrum of one channel: keeps its latest samples, and works out its bands when somebody asks.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

// One thread may append samples while another one reads the levels.
class FFTProcessor {
 public:
  // The spectrum of 2^log2Size samples. Each band ends at its edge, in hertz, and the last one takes all
  // above.
  FFTProcessor(int log2Size, std::vector<float> bandEdges, double sampleRate);

  void append(std::span<const float> samples);
  void restart(double sampleRate);
  // The average magnitude in each band.
  std::vector<float> readBandLevels() const;

 private:
  std::vector<std::atomic<float>> samples_;  // in a circle
  std::atomic<std::uint32_t> next_{0};       // where the next sample goes, which is where the oldest one is
  std::atomic<float> sampleRate_;
  std::vector<float> bandEdges_;
};
