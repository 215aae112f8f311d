/*
 * Runs a client's callback over sound, in channel layouts that the client chose. gainsFrom works
 * out how loud each channel of a sound goes into the input layout; process mixes by those gains
 * into one buffer, calls the client and hands back the other buffer, which has no channels when
 * the client only listens. The record's layouts are copied on construction, and the client is
 * reset then and finalized at destruction.
 */
#include "insert.h"

#include <bit>
#include <cstring>

std::uint32_t countChannels(const AudioChannelLayout* layout) {
  if (!layout) return 0;
  if (layout->tag == audioLayoutByDescriptions) return layout->count;
  if (layout->tag == audioLayoutByBitmap) return static_cast<std::uint32_t>(std::popcount(layout->bitmap));
  // Any other tag carries its number of channels in the lower 16 bits: 0x650002 has 2.
  return layout->tag & 0xFFFF;
}

std::vector<std::uint8_t> copyOfLayout(const AudioChannelLayout& layout) {
  // The count decides how many bytes are read. A stereo tag with a count of 7 is copied without
  // descriptions, and its count becomes 0.
  const std::uint32_t count = layout.count == countChannels(&layout) ? layout.count : 0;
  const AudioChannelLayout head{layout.tag, layout.bitmap, count};
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&layout);
  std::vector<std::uint8_t> copy(bytes, bytes + audioChannelLayoutSize(count));
  // Puts the corrected count over the one that came along with the bytes.
  std::memcpy(copy.data(), &head, sizeof head);
  return copy;
}

void addSound(const ChannelBuffers& sound, const std::vector<float>& gains, std::uint32_t frames,
              float* const* to, std::uint32_t toChannels, std::uint32_t offset) {
  // With 6 channels going into 2, the gain from channel 3 to channel 1 is at 1 * 6 + 3 = 9. The
  // samples are added to what is there, so the target has to be cleared or filled before.
  const std::uint32_t channels = sound.channels();
  for (std::uint32_t i = 0; i < toChannels; ++i) {
    for (std::uint32_t from = 0; from < channels; ++from) {
      const float gain = gains[std::size_t{i} * channels + from];
      if (gain != 0) AudioAddSamples(to[i] + offset, sound.samples()[from], frames, gain);
    }
  }
}

Insert::Insert(const AudioInsert& record, double sampleRate)
    : record_(record),
      input_(countChannels(record.inputLayout), largestBlock),
      output_(record.outputLayout ? countChannels(record.outputLayout) : 0, largestBlock) {
  // Turns the record's pointers from the client's layouts to the copies in `layouts_`, which
  // therefore must not change as long as the insert lives.
  const auto keep = [](std::vector<std::uint8_t>* own, const AudioChannelLayout** layout,
                       std::uint32_t* size) {
    if (!*layout) return;
    *own = copyOfLayout(**layout);
    *layout = reinterpret_cast<const AudioChannelLayout*>(own->data());
    *size = static_cast<std::uint32_t>(own->size());
  };
  keep(&layouts_[0], &record_.inputLayout, &record_.inputLayoutSize);
  keep(&layouts_[1], &record_.outputLayout, &record_.outputLayoutSize);
  reset(sampleRate);
}

void Insert::reset(double sampleRate) {
  // The callback wants places for both values; they are not used further.
  double reserved = 0, latency = 0;
  if (record_.reset) record_.reset(record_.refCon, sampleRate, largestBlock, &reserved, &latency);
}

Insert::~Insert() {
  if (record_.finalize) record_.finalize(record_.refCon);
}

std::vector<float> Insert::gainsFrom(const AudioChannelLayout* layout, std::uint32_t channels) const {
  return AudioMixingGains(layout, channels, record_.inputLayout, input_.channels());
}

const AudioChannelLayout* Insert::outputLayout() const { return record_.outputLayout; }

ChannelBuffers& Insert::process(const ChannelBuffers& sound, const std::vector<float>& gains,
                                double sampleTime, std::uint32_t frames) {
  input_.clear(frames);
  addSound(sound, gains, frames, input_.samples(), input_.channels());
  output_.clear(frames);
  AudioTimeStamp time{};
  time.sampleTime = sampleTime;
  // Tells the client that of the whole time stamp only the sample time counts.
  time.flags = sampleTimeIsValid;
  std::uint32_t flags = 0;
  const std::int32_t error = record_.process(record_.refCon, &flags, &time, frames, input_.list(frames),
                                             output_.channels() > 0 ? output_.list(frames) : nullptr);
  // What a failed call has left in the buffer is not passed on; silence takes its place.
  if (error != 0) output_.clear(frames);
  return output_;
}
