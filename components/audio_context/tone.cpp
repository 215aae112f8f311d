/*
 * Turns decibels into factors and raises or lowers the bass and treble of a block in place. Each
 * channel keeps two low-pass states between blocks, and heard_ keeps the tone the last block ended
 * with, from which the next one glides to its own.
 */
#include "tone.h"

#include <algorithm>
#include <cmath>

Tone toneOf(float bass, float treble) {
  const auto factor = [](float decibels) {
    constexpr float most = 24;
    return std::pow(10.0f, std::clamp(decibels, -most, most) / 20);
  };
  return {factor(bass), factor(treble)};
}

void ToneFilter::process(const ChannelBuffers& sound, const Tone& tone, double sampleRate,
                         std::uint32_t frames) {
  if (heard_ == tone && tone == Tone{}) return;
  constexpr double bassBelow = 250, trebleAbove = 4000, pi = 3.14159265358979;
  const auto weight = [&](double frequency) {
    const double half = pi * frequency / sampleRate;
    return static_cast<float>(half / (1 + half));
  };
  // What takes away undoes what adds as much.
  const float ofBass = weight(bassBelow / std::min(tone.bass, 1.0f)),
              ofTreble = weight(trebleAbove * std::min(tone.treble, 1.0f));
  // Equal steps reach the new tone at the last frame: from 1 to 2 in 512 frames, each adds 1/512.
  const float bassStep = (tone.bass - heard_.bass) / static_cast<float>(frames),
              trebleStep = (tone.treble - heard_.treble) / static_cast<float>(frames);
  for (std::size_t i = 0; i < channels_.size(); ++i) {
    auto [bass, treble] = channels_[i];
    Tone now = heard_;
    for (std::uint32_t frame = 0; frame < frames; ++frame) {
      float& sample = sound.samples()[i][frame];
      now.bass += bassStep;
      now.treble += trebleStep;
      constexpr float loudest = 16;  // what is louder is broken, and would be heard long after
      // The negated test also catches NaN, which would otherwise stay in the states for good.
      if (!(std::abs(sample) <= loudest)) continue;
      sample += (now.bass - 1) * bass.below(sample, ofBass);
      sample += (now.treble - 1) * (sample - treble.below(sample, ofTreble));
    }
    channels_[i] = {bass, treble};
  }
  heard_ = tone;
}
