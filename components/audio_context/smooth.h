// Sound changes at once when somebody moves a slider or jumps in a film, and an ear takes that for a click.
// So what changes here does so within some milliseconds. All of it runs on the device's thread.
#pragma once

#include <algorithm>
#include <span>

#include "insert.h"

// Adds a sound to others, as addSound does; when it gets louder or softer, step by step.
class Fader {
 public:
  explicit Fader(const std::vector<float>& gains) : heard_(gains) {}
  bool isFor(const std::vector<float>& gains) const { return heard_.size() == gains.size(); }
  // A sound that begins is as loud as it should be.
  void begin(const std::vector<float>& gains) { std::ranges::copy(gains, heard_.begin()); }
  void add(const ChannelBuffers& sound, const std::vector<float>& gains, std::uint32_t frames,
           float* const* to, std::uint32_t toChannels, std::uint32_t offset = 0);

 private:
  std::vector<float> heard_;
};

// Joins what is heard now with something else: that begins where the old sound was left, and comes to its own
// level from there.
class Joint {
 public:
  explicit Joint(std::uint32_t channels) : channels_(channels) {}
  // There was silence before.
  void begin() { std::ranges::fill(channels_, Channel{}); }
  // `isOther`: from the first of these frames on. What that has of an onset of its own stays.
  void process(float* const* samples, std::uint32_t first, std::uint32_t end, bool isOther,
               std::span<const float> onset = {});

 private:
  struct Channel {
    float last = 0, step = 0;
  };
  std::vector<Channel> channels_;
};
