/*
 * Spreads sudden changes over many frames: gains ramp within one block, and a jump is hidden by an
 * offset that shrinks, with the state of both kept between calls.
 */
#include "smooth.h"

#include <cmath>

void Fader::add(const ChannelBuffers& sound, const std::vector<float>& gains, std::uint32_t frames,
                float* const* to, std::uint32_t toChannels, std::uint32_t offset) {
  if (heard_ == gains) return addSound(sound, gains, frames, to, toChannels, offset);
  const std::uint32_t channels = sound.channels();
  for (std::uint32_t i = 0; i < toChannels; ++i) {
    for (std::uint32_t from = 0; from < channels; ++from) {
      float& gain = heard_[std::size_t{i} * channels + from];
      const float wanted = gains[std::size_t{i} * channels + from];
      const float step = (wanted - gain) / static_cast<float>(frames);
      for (std::uint32_t frame = 0; frame < frames; ++frame)
        to[i][offset + frame] += (gain += step) * sound.samples()[from][frame];
      // The added steps may miss the wanted gain by rounding, and the exact comparison above would
      // then go on failing.
      gain = wanted;
    }
  }
}

void Joint::process(float* const* samples, std::uint32_t first, std::uint32_t end, bool isOther,
                    std::span<const float> onset) {
  constexpr float shrinking = 0.97f, nothing = 1e-5f;
  if (first == end) return;
  for (std::size_t i = 0; i < channels_.size(); ++i) {
    auto& [last, step] = channels_[i];
    if (isOther) {
      step = last - samples[i][first];
      // A film that follows another one without a gap goes on where that has ended.
      const float withOnset = i < onset.size() ? step + onset[i] : step;
      // Last heard 0.2, new sound rising from 0.2 to 0.9: the step is -0.7, the onset 0.7, their
      // sum 0, so the hit stays whole.
      if (std::abs(withOnset) < std::abs(step)) step = withOnset;
    }
    if (!std::isfinite(step)) step = 0;  // broken sound would never end
    for (std::uint32_t frame = first; frame < end && step != 0; ++frame) {
      samples[i][frame] += step;
      step = std::abs(step) > nothing ? step * shrinking : 0;
    }
    // Includes the offset, so a jump while it still fades starts from what was heard.
    last = samples[i][end - 1];
  }
}
