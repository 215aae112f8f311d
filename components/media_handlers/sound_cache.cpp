#include "sound_cache.h"

#include <algorithm>
#include <thread>
#include <utility>

template <typename Sample>
SoundCache<Sample>::SoundCache(std::uint32_t channels) : channels_(channels), chunks_(chunkCount) {}

// Nobody copies from it any more when this returns.
template <typename Sample>
void SoundCache<Sample>::empty(Chunk& chunk) {
  chunk.number = none;
  while (copied_ == &chunk) std::this_thread::yield();
}

template <typename Sample>
void SoundCache<Sample>::forget() {
  ++timesForgotten_;
  for (Chunk& each : chunks_) empty(each);
}
template <typename Sample>
void SoundCache<Sample>::forgetFrom(std::int64_t frame) {
  ++timesForgotten_;
  for (Chunk& each : chunks_) {
    if (each.number >= chunkOf(frame)) empty(each);
  }
}

// False when there is nothing yet: the chunk stays as it is, and is filled later.
template <typename Sample>
bool SoundCache<Sample>::fill(std::int64_t number, const Read& read) {
  Chunk& chunk = place(number);
  if (chunk.number == number) return true;
  // In memory of its own, so that silence needs none that stays. Callbacks may fill other chunks meanwhile.
  std::vector<Sample> samples = std::exchange(spare_, {});
  samples.resize(std::size_t{channels_} * chunkSize);
  std::vector<Sample*> channels;
  for (std::uint32_t i = 0; i < channels_; ++i)
    channels.push_back(samples.data() + std::size_t{i} * chunkSize);
  const int before = timesForgotten_;
  const FoundSound found = read(number * chunkSize, chunkSize, channels.data());
  const bool isFilled = found != FoundSound::nothing && timesForgotten_ == before;
  if (isFilled) {
    empty(chunk);
    chunk.isSilent = found == FoundSound::silence;
    if (!chunk.isSilent) chunk.samples.swap(samples);
    chunk.number = number;
  }
  spare_ = std::move(samples);
  return isFilled;
}

// What was heard last stays a little: sound at another rate needs what lies before.
template <typename Sample>
std::int64_t SoundCache<Sample>::fillFrom(std::int64_t frame, const Read& read) {
  const std::int64_t first = chunkOf(frame) - 1;
  std::int64_t end = first;
  while (end < first + chunkCount - 1 && fill(end, read)) ++end;
  return std::max<std::int64_t>(end * chunkSize - frame, 0);
}

template <typename Sample>
FoundSound SoundCache<Sample>::copy(std::int64_t first, std::uint32_t frames, Sample* const* channels) {
  FoundSound found = FoundSound::silence;
  for (std::uint32_t done = 0; done < frames;) {
    const std::int64_t number = chunkOf(first + done);
    const auto offset = static_cast<std::uint32_t>(first + done - number * chunkSize);
    const std::uint32_t count = std::min(frames - done, chunkSize - offset);
    Chunk& chunk = place(number);
    copied_ = &chunk;
    const bool isThere = chunk.number == number;
    if (isThere) {
      for (std::uint32_t i = 0; i < channels_; ++i) {
        if (chunk.isSilent)
          std::fill_n(channels[i] + done, count, Sample{});
        else
          std::copy_n(chunk.samples.data() + std::size_t{i} * chunkSize + offset, count, channels[i] + done);
      }
      if (!chunk.isSilent) found = FoundSound::sound;
    }
    copied_ = nullptr;
    if (!isThere) return FoundSound::nothing;
    done += count;
  }
  return found;
}

template class SoundCache<float>;
template class SoundCache<std::uint8_t>;
