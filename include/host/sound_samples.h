// Uncompressed samples as numbers: reading and writing every form of 'lpcm', other rates, other channels.
#pragma once

#include <memory>
#include <vector>

#include "host/audio_formats.h"

// Whether this is 'lpcm' in a form that can be read and written: whole numbers up to 32 bits, signed or not,
// and floats of 32 or 64, in either byte order, interleaved or not, also in more bytes than they need.
bool AudioSamplesAreWritable(const AudioStreamBasicDescription& format);
// The same, or 'ulaw' or 'alaw', where each sample is a byte.
bool AudioSamplesAreReadable(const AudioStreamBasicDescription& format);

// Reads samples into floats from -1 to 1, a run for each channel; writes them back, rounded and limited.
// `data` has one address for interleaved samples, and one for each channel otherwise.
void AudioReadSamples(const AudioStreamBasicDescription& format, const void* const* data,
                      std::uint32_t frames, float* const* channels);
void AudioWriteSamples(const AudioStreamBasicDescription& format, const float* const* channels,
                       std::uint32_t frames, void* const* data);

// Adds samples, times a gain, to others.
void AudioAddSamples(float* to, const float* from, std::uint32_t count, float gain);

// How loud each channel of one layout is heard in each of another: first all gains of the first channel
// there. A channel goes to its own loudspeaker, or else to those around it. Layouts that are not known, or
// NULL, are matched in order.
std::vector<float> AudioMixingGains(const AudioChannelLayout* from, std::uint32_t fromChannels,
                                    const AudioChannelLayout* to, std::uint32_t toChannels);

// Where the samples of one rate lie among those of another. It is exact, however far, so that the same sample
// is the same wherever one begins.
class AudioRateRatio {
 public:
  AudioRateRatio(double fromRate, double toRate);
  bool isOne() const { return from_ == to_; }
  // Samples of the first rate that go by in one of the second.
  double value() const { return static_cast<double>(from_) / static_cast<double>(to_); }
  struct Place {
    std::int64_t sample;
    double fraction;  // of the way to the next one
  };
  Place place(std::int64_t sample) const;

 private:
  std::int64_t from_, to_;
};

// What a sound is between its samples, without what a lower rate cannot hold.
class AudioInterpolator {
 public:
  // `ratio` samples go by in one that is asked for.
  explicit AudioInterpolator(double ratio);
  // It looks at so many samples up to the place, and at as many behind it.
  std::uint32_t reach() const { return reach_; }
  // The sound a fraction behind this sample.
  float at(const float* sample, double fraction) const;

 private:
  std::uint32_t reach_;
  // 2 * reach_ for each of the fractions that are kept. Sounds that need the same ones share them.
  std::shared_ptr<const std::vector<float>> weights_;
};
