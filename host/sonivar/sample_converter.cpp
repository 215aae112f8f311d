/*
 * Pulls sound from a callback and hands out as many frames as were asked for in another format. In
 * a loop, `fill` asks `framesReady` how many frames the stored samples allow; if there are none,
 * `read` appends more input as floats, otherwise `convert` resamples and mixes them into `mixed_`,
 * and they are written behind the earlier ones. Places in the stream are counted from its
 * beginning: `first_` and `end_` in samples that come in, `next_` in frames that go out. After
 * `layouts` is changed, `layoutsChanged` has to be called for the gains to follow, and `reset`
 * starts a new stream.
 */
#include "host/sonivar/sample_converter.h"

#include <algorithm>
#include <new>

namespace {

// The greatest number of frames converted in one round, which bounds the arrays for `converted_`
// and `mixed_`.
constexpr std::uint32_t largestPiece = 4096;

std::vector<float*> addressesOf(std::vector<std::vector<float>>& channels, std::size_t offset = 0) {
  std::vector<float*> addresses;
  for (auto& each : channels) addresses.push_back(each.data() + offset);
  return addresses;
}

std::uint32_t bufferCount(const AudioStreamBasicDescription& format) {
  return format.formatFlags & audioIsNonInterleaved ? format.channelsPerFrame : 1;
}

}  // namespace

SampleConverter::SampleConverter(const AudioStreamBasicDescription& from,
                                 const AudioStreamBasicDescription& to)
    : from_(from),
      to_(to),
      ratio_(from.sampleRate, to.sampleRate),
      samples_(from.channelsPerFrame),
      converted_(from.channelsPerFrame),
      mixed_(to.channelsPerFrame) {
  if (!ratio_.isOne()) interpolator_.emplace(ratio_.value());
  // `AudioBufferList` already contains one buffer, so room is added for the others.
  list_.resize(sizeof(AudioBufferList) + (bufferCount(from) - 1) * sizeof(AudioBuffer));
  layoutsChanged();
  reset();
}

void SampleConverter::layoutsChanged() {
  const auto layout = [&](int which) {
    // An empty layout is passed on as null, and the gains then go by the numbers of the channels.
    return layouts[which].empty() ? nullptr
                                  : reinterpret_cast<const AudioChannelLayout*>(layouts[which].data());
  };
  const std::uint32_t in = from_.channelsPerFrame, out = to_.channelsPerFrame;
  gains_ = AudioMixingGains(layout(0), in, layout(1), out);
  // True when the table has ones where row and column are equal and zeroes elsewhere, such as {1,
  // 0, 0, 1} for stereo. `convert` can then skip the mixing.
  keepsChannels_ = in == out;
  for (std::size_t i = 0; i < gains_.size(); ++i)
    keepsChannels_ = keepsChannels_ && gains_[i] == (i / in == i % in ? 1.0f : 0.0f);
}

// Before the stream there is silence.
void SampleConverter::reset() {
  const std::int64_t before = interpolator_ ? interpolator_->reach() : 0;
  for (auto& each : samples_) each.assign(static_cast<std::size_t>(before), 0);
  // The silence has numbers below zero, so the first sample that comes in is number 0 and the
  // interpolator can look back from it.
  first_ = -before;
  next_ = 0;
  end_ = -1;
}

// Appends input to all channels. An input without frames is taken for the end of the stream, and
// `fill` then asks for no more until `reset`.
std::int32_t SampleConverter::read(const Input& input, std::uint32_t wanted) {
  auto* const list = new (list_.data()) AudioBufferList;
  list->count = bufferCount(from_);
  for (std::uint32_t i = 0; i < list->count; ++i)
    list->buffers[i] = {from_.channelsPerFrame / list->count, 0, nullptr};
  std::uint32_t frames = wanted;
  const std::int32_t error = input(&frames, list);
  if (error != 0) return error;
  std::vector<const void*> data;
  for (std::uint32_t i = 0; i < list->count; ++i) {
    data.push_back(list->buffers[i].data);
    // The callback's number is not taken at its word: 512 frames in a buffer of 1024 bytes, at 4
    // bytes for a frame, count as 256. A buffer without data means no frames. The divisor is at
    // least 1 since a description may leave the size at zero.
    frames = list->buffers[i].data
                 ? std::min(frames, list->buffers[i].size / std::max(from_.bytesPerFrame, 1u))
                 : 0;
  }
  const std::size_t old = samples_[0].size();
  // Behind the stream there is silence too.
  const std::size_t more = frames > 0 ? frames : interpolator_ ? 2 * interpolator_->reach() : 0;
  // All channels grow, or none when memory is short.
  for (auto& each : samples_) each.reserve(old + more);
  // The addresses are taken after `reserve`, so that `resize` does not move the arrays away from
  // them.
  const std::vector<float*> places = addressesOf(samples_, old);
  for (auto& each : samples_) each.resize(old + more);
  if (frames > 0) {
    AudioReadSamples(from_, data.data(), frames, places.data());
  } else {
    // The silence just appended lies behind the end. It lets the interpolator reach the last
    // samples, but no frame is made that begins in it.
    end_ = first_ + static_cast<std::int64_t>(old);
  }
  return 0;
}

// How many can be made of what is there.
std::uint32_t SampleConverter::framesReady(std::uint32_t most) const {
  // A frame needs `reach` samples on both sides of its place, so the last few that are stored
  // cannot carry one yet.
  const std::int64_t reach = interpolator_ ? interpolator_->reach() : 0;
  const std::int64_t last = first_ + static_cast<std::int64_t>(samples_[0].size()) - 1 - reach;
  const auto isReady = [&](std::uint32_t count) {
    const std::int64_t sample = ratio_.place(next_ + count - 1).sample;
    return sample <= last && (end_ < 0 || sample < end_);
  };
  std::uint32_t ready = 0, tooMany = most + 1;
  // Halves the range between a count that works and one that does not. This relies on places that
  // grow with the number of the frame; `most + 1` itself is not tested.
  while (tooMany - ready > 1) {
    const std::uint32_t middle = ready + (tooMany - ready) / 2;
    (isReady(middle) ? ready : tooMany) = middle;
  }
  return ready;
}

// Leaves the next frames in `mixed_`.
void SampleConverter::convert(std::uint32_t frames) {
  for (std::size_t channel = 0; channel < samples_.size(); ++channel) {
    std::vector<float>& converted = converted_[channel];
    converted.resize(frames);
    const float* const from = samples_[channel].data();
    if (!interpolator_) {
      std::copy_n(from + (next_ - first_), frames, converted.data());
      continue;
    }
    for (std::uint32_t i = 0; i < frames; ++i) {
      const AudioRateRatio::Place place = ratio_.place(next_ + i);
      converted[i] = interpolator_->at(from + (place.sample - first_), place.fraction);
    }
  }
  next_ += frames;
  // What the next frame no longer needs is dropped. At a lower rate its place may lie beyond
  // everything stored, so the number is limited to what is there, and `fill` counts the gap into
  // the next request.
  const std::int64_t needed = ratio_.place(next_).sample - (interpolator_ ? interpolator_->reach() : 0);
  const auto done = static_cast<std::ptrdiff_t>(
      std::clamp<std::int64_t>(needed - first_, 0, static_cast<std::int64_t>(samples_[0].size())));
  for (auto& each : samples_) each.erase(each.begin(), each.begin() + done);
  first_ += done;
  if (keepsChannels_) {
    // Both have the same number of channels here. The old arrays of `mixed_` are used again in the
    // next round.
    mixed_.swap(converted_);
    return;
  }
  for (std::size_t to = 0; to < mixed_.size(); ++to) {
    mixed_[to].assign(frames, 0);
    for (std::size_t from = 0; from < converted_.size(); ++from) {
      const float gain = gains_[to * converted_.size() + from];
      if (gain != 0) AudioAddSamples(mixed_[to].data(), converted_[from].data(), frames, gain);
    }
  }
}

// Each output buffer needs room for the wanted frames. Fewer come out at the end of the stream or
// after an error, and in both cases `frames` and the buffer sizes tell what was really written.
std::int32_t SampleConverter::fill(const Input& input, std::uint32_t* frames, AudioBufferList* output) {
  const std::uint32_t wanted = *frames;
  *frames = 0;
  std::int32_t error = 0;
  while (*frames < wanted && error == 0) {
    const std::uint32_t left = std::min(wanted - *frames, largestPiece);
    const std::uint32_t ready = framesReady(left);
    if (ready == 0 && end_ >= 0) break;
    if (ready == 0) {
      const std::int64_t reach = interpolator_ ? interpolator_->reach() : 0;
      // Counts the samples from the end of the store to the last one needed. With nothing stored,
      // no interpolator and 1024 frames left at the beginning, that is 1023 + 0 + 1 - 0 - 0 =
      // 1024. If the input brings fewer, the loop uses those and asks again.
      const std::int64_t missing = ratio_.place(next_ + left - 1).sample + reach + 1 - first_ -
                                   static_cast<std::int64_t>(samples_[0].size());
      error = read(input, static_cast<std::uint32_t>(std::max<std::int64_t>(missing, 1)));
      continue;
    }
    convert(ready);
    std::vector<void*> to;
    for (std::uint32_t i = 0; i < output->count; ++i)
      to.push_back(static_cast<char*>(output->buffers[i].data) + std::size_t{*frames} * to_.bytesPerFrame);
    AudioWriteSamples(to_, addressesOf(mixed_).data(), ready, to.data());
    *frames += ready;
  }
  for (std::uint32_t i = 0; i < output->count; ++i) output->buffers[i].size = *frames * to_.bytesPerFrame;
  return error;
}
