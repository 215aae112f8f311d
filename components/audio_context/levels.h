// How loud channels are: the average, and the highest of late. Written by the device's thread.
#pragma once

#include <atomic>
#include <memory>

#include "host/types.h"

class Levels {
 public:
  explicit Levels(std::uint32_t channels) : count_(channels), channels_(new Channel[channels]) {}
  std::uint32_t channels() const { return count_; }
  void add(const float* const* samples, std::uint32_t frames, double sampleRate, float gain);

  // Writes decibels behind the count that leads the record, as many as it says.
  void writeAverages(void* record) const { write(record, &Channel::square, 10); }
  void writePeaks(void* record) const { write(record, &Channel::peak, 20); }

 private:
  struct Channel {
    std::atomic<float> square = 0, peak = 0;
  };
  void write(void* record, std::atomic<float> Channel::*value, float factor) const;

  std::uint32_t count_;
  std::unique_ptr<Channel[]> channels_;
};

// The same for channels that nobody watches.
void writeSilentLevels(void* record);
