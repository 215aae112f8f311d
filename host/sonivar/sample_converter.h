// Converts a stream of uncompressed samples to another form, rate and number of channels.
#pragma once

#include <functional>
#include <optional>

#include "host/audio_buffers.h"
#include "host/sound_samples.h"

class SampleConverter {
 public:
  // Both formats can be read.
  SampleConverter(const AudioStreamBasicDescription& from, const AudioStreamBasicDescription& to);

  void reset();
  // Asks for more input: sets the number of frames and the buffers, which have room for all of its channels.
  using Input = std::function<std::int32_t(std::uint32_t* frames, AudioBufferList* data)>;
  std::int32_t fill(const Input& input, std::uint32_t* frames, AudioBufferList* output);

  // Of what goes in, and comes out.
  std::vector<std::uint8_t> layouts[2];
  void layoutsChanged();

 private:
  std::int32_t read(const Input& input, std::uint32_t wanted);
  std::uint32_t framesReady(std::uint32_t most) const;
  void convert(std::uint32_t frames);

  AudioStreamBasicDescription from_, to_;
  AudioRateRatio ratio_;
  std::optional<AudioInterpolator> interpolator_;
  std::vector<float> gains_;
  bool keepsChannels_ = true;

  // What came in and is still needed; its first sample has this number in the stream.
  std::vector<std::vector<float>> samples_;
  std::int64_t first_ = 0, next_ = 0;  // ..., and that of the next one that goes out
  std::int64_t end_ = -1;              // how long the stream is, when that is known
  std::vector<std::vector<float>> converted_, mixed_;
  std::vector<std::uint8_t> list_;
};
