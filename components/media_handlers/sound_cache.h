// Sound that was read ahead on the movie's thread, for the thread that plays it, which never waits: samples,
// or bytes of which each chunk is a compressed frame.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <vector>

// What there is in a stretch of sound. Nothing: its data is still on its way, or will never come to somebody
// who waits for it.
enum class FoundSound { nothing, silence, sound };

template <typename Sample>
class SoundCache {
 public:
  static constexpr std::uint32_t chunkSize = 4096;

  explicit SoundCache(std::uint32_t channels);
  std::uint32_t channels() const { return channels_; }

  using Read = std::function<FoundSound(std::int64_t first, std::uint32_t frames, Sample* const* channels)>;
  // --- On the movie's thread. All that is there from this frame on, as far as there is room. Answers how many
  // frames those are.
  std::int64_t fillFrom(std::int64_t frame, const Read& read);
  // One chunk, for a client that does not play but asks.
  void fillAt(std::int64_t frame, const Read& read) { fill(chunkOf(frame), read); }
  void forget();
  void forgetFrom(std::int64_t frame);

  // --- On the device's thread
  // Copies the frames. Where they are not there yet the buffers stay as they are.
  FoundSound copy(std::int64_t first, std::uint32_t frames, Sample* const* channels);

 private:
  static constexpr std::int64_t chunkCount = 32, none = INT64_MIN;
  struct Chunk {
    std::atomic<std::int64_t> number = none;  // which part of the sound it holds
    bool isSilent = false;
    std::vector<Sample> samples;  // of no meaning when it is silent
  };
  static std::int64_t chunkOf(std::int64_t frame) {
    return frame >= 0 ? frame / chunkSize : -((-frame - 1) / chunkSize) - 1;
  }
  Chunk& place(std::int64_t number) {
    return chunks_[static_cast<std::size_t>((number % chunkCount + chunkCount) % chunkCount)];
  }
  bool fill(std::int64_t number, const Read& read);
  void empty(Chunk& chunk);

  const std::uint32_t channels_;
  std::vector<Chunk> chunks_;
  std::vector<Sample> spare_;  // into which the next chunk is read
  int timesForgotten_ = 0;     // also while a chunk is being filled, by callbacks of the movie
  std::atomic<const Chunk*> copied_ = nullptr;  // from which the device's thread copies just now
};
