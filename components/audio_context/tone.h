// Bass and treble: a plain shelf for each. All of it runs on the device's thread.
#pragma once

#include <algorithm>

#include "track_reader.h"

// How much louder low and high sounds are, as factors.
struct Tone {
  float bass = 1, treble = 1;
  bool operator==(const Tone&) const = default;
};
// From decibels.
Tone toneOf(float bass, float treble);

class ToneFilter {
 public:
  explicit ToneFilter(std::uint32_t channels) : channels_(channels) {}
  std::uint32_t channels() const { return static_cast<std::uint32_t>(channels_.size()); }
  // A sound that begins has its tone at once, and nothing of what was heard before; later it changes step by
  // step.
  void begin(const Tone& tone) {
    heard_ = tone;
    std::fill(channels_.begin(), channels_.end(), Channel{});
  }
  void process(const ChannelBuffers& sound, const Tone& tone, double sampleRate, std::uint32_t frames);

 private:
  // Lets through what is lower than a frequency, which makes the weight.
  struct LowSound {
    float state = 0;
    float below(float sample, float weight) {
      const float step = (sample - state) * weight, low = state + step;
      state = low + step;
      return low;
    }
  };
  struct Channel {
    LowSound bass, treble;
  };
  std::vector<Channel> channels_;
  Tone heard_;
};
