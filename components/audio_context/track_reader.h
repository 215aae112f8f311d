// Fetches the sound of a track at the rate and speed at which it is heard.
#pragma once

#include <limits>
#include <optional>
#include <vector>

#include "host/sound_samples.h"
#include "kinemo/audio_engine.h"

constexpr std::uint32_t largestBlock = 512;
constexpr AudioPlayedPart wholeMovie{0, std::numeric_limits<double>::infinity(), false};

// Buffers for each channel, and a list of them for whoever fills or reads them.
class ChannelBuffers {
 public:
  ChannelBuffers(std::uint32_t channels, std::uint32_t frames);
  std::uint32_t channels() const { return static_cast<std::uint32_t>(addresses_.size()); }
  float* const* samples() const { return addresses_.data(); }
  AudioBufferList* list(std::uint32_t frames, std::uint32_t offset = 0);
  void clear(std::uint32_t frames, std::uint32_t offset = 0);

 private:
  std::vector<float> memory_;
  std::vector<float*> addresses_;
  std::vector<std::uint8_t> list_;
};

class TrackReader {
 public:
  TrackReader(double trackRate, double rate, double speed, std::uint32_t channels);
  bool isFor(double trackRate, double rate, double speed, std::uint32_t channels) const;

  // `position` is that of the first frame, in frames of what is heard; it goes on growing while a loop is
  // played. Answers the supplier's flags.
  std::uint32_t read(const AudioSupplier& supplier, const AudioPlayedPart& part, double position,
                     std::uint32_t frames);
  ChannelBuffers& output() { return output_; }
  // The same for one frame, of which only the samples are wanted. False when it is not at hand.
  bool readOne(const AudioSupplier& supplier, const AudioPlayedPart& part, double position);
  const std::vector<float>& one() const { return one_; }

 private:
  std::uint32_t fetch(const AudioSupplier& supplier, const AudioPlayedPart& part, std::int64_t first,
                      std::uint32_t count, ChannelBuffers& buffers) const;
  AudioRateRatio::Place place(double position) const;

  const double trackRate_, rate_, speed_;
  const AudioRateRatio ratio_;
  std::optional<AudioInterpolator> interpolator_;  // none when the samples are heard as they are
  ChannelBuffers output_;
  std::vector<float> one_;
  std::optional<ChannelBuffers> input_;
};
