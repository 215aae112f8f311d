#include "sound_cache.h"

#include <algorithm>
#include <thread>

SoundCache::SoundCache(std::uint32_t channels) : channels_(channels), chunks_(chunkCount) {}

// Nobody copies from it any more when this returns.
void SoundCache::empty(Chunk& chunk) {
  chunk.number = none;
  while (copied_ == &chunk) std::this_thread::yield();
}

void SoundCache::forget() {
  for (Chunk& each : chunks_) empty(each);
}

void SoundCache::fill(std::int64_t number, const Read& read) {
  Chunk& chunk = place(number);
  if (chunk.number == number) return;
  empty(chunk);
  chunk.samples.resize(std::size_t{channels_} * chunkSize);
  std::vector<float*> channels;
  for (std::uint32_t i = 0; i < channels_; ++i)
    channels.push_back(chunk.samples.data() + std::size_t{i} * chunkSize);
  chunk.isSilent = !read(number * chunkSize, chunkSize, channels.data());
  chunk.number = number;
}

// What was heard last stays a little: sound at another rate needs what lies before.
void SoundCache::fillFrom(std::int64_t frame, const Read& read) {
  const std::int64_t first = chunkOf(frame) - 1;
  for (std::int64_t i = 0; i < chunkCount - 1; ++i) fill(first + i, read);
}

SoundCache::Found SoundCache::copy(std::int64_t first, std::uint32_t frames, float* const* channels) {
  Found found = Found::silence;
  for (std::uint32_t done = 0; done < frames;) {
    const std::int64_t number = chunkOf(first + done);
    const auto offset = static_cast<std::uint32_t>(first + done - number * chunkSize);
    const std::uint32_t count = std::min(frames - done, chunkSize - offset);
    Chunk& chunk = place(number);
    copied_ = &chunk;
    const bool isThere = chunk.number == number;
    if (isThere) {
      for (std::uint32_t i = 0; i < channels_; ++i)
        std::copy_n(chunk.samples.data() + std::size_t{i} * chunkSize + offset, count, channels[i] + done);
      if (!chunk.isSilent) found = Found::sound;
    }
    copied_ = nullptr;
    if (!isThere) return Found::nothing;
    done += count;
  }
  return found;
}
