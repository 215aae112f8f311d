// A client's own processing of the sound, between layouts of its choice.
#pragma once

#include "track_reader.h"

class Insert {
 public:
  // `record` is copied with its layouts. What it changes comes out in its output layout; without one it only
  // listens.
  Insert(const AudioInsert& record, double sampleRate);
  ~Insert();  // tells the client, unless it is still used
  Insert(const Insert&) = delete;
  Insert& operator=(const Insert&) = delete;

  // Lets the client begin anew. It must not run.
  void reset(double sampleRate);

  // How loud each channel of a sound goes in.
  std::vector<float> gainsFrom(const AudioChannelLayout* layout, std::uint32_t channels) const;
  // What comes out, or NULL.
  const AudioChannelLayout* outputLayout() const;
  std::uint32_t outputChannels() const { return output_.channels(); }
  const AudioInsert& record() const { return record_; }

  ChannelBuffers& process(const ChannelBuffers& sound, const std::vector<float>& gains, double sampleTime,
                          std::uint32_t frames);

 private:
  AudioInsert record_;
  std::vector<std::uint8_t> layouts_[2];
  ChannelBuffers input_, output_;
};

// How many channels a layout has; and a copy of it. Beside a tag or a bitmap anything can stand for the
// number of descriptions: they are there when it is that of the channels.
std::uint32_t countChannels(const AudioChannelLayout* layout);
std::vector<std::uint8_t> copyOfLayout(const AudioChannelLayout& layout);

// Adds the channels of one sound to those of another: gains[to * channels + from].
void addSound(const ChannelBuffers& sound, const std::vector<float>& gains, std::uint32_t frames,
              float* const* to, std::uint32_t toChannels, std::uint32_t offset = 0);
