// The sound of a track, as its edits put it together: reads any stretch of it from the media's data.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "host/sound_samples.h"
#include "kinemo/sample_table.h"
#include "kinemo/types.h"
#include "sound_cache.h"
#include "sound_packets.h"

struct MediaHandler;

// As many as large recorders and sound from all around have. Damaged films claim more, which would fill the memory.
inline constexpr std::uint32_t mostSoundChannels = 128;

class SoundSource {
 public:
  explicit SoundSource(MediaHandler& handler) : handler_(handler) {}

  // The media's samples or descriptions are other ones.
  void changed() { isKnown_ = false; }
  // Whether a decoder that was missing may have been installed.
  bool mayHaveDecoderNow() const;

  // What the media holds: the format with the most channels, whatever that is.
  AudioStreamBasicDescription format();
  // The layout of its channels, until the next call; empty for mono and stereo that does not say it.
  const std::vector<std::uint8_t>& layout();
  // Of the samples that are read; 0 when nobody decodes them.
  double sampleRate() { return isReadable() ? descriptions_[widest_].samples.sampleRate : 0; }
  std::uint32_t channels() { return isReadable() ? descriptions_[widest_].samples.channelsPerFrame : 0; }
  // In which frames of this media are counted, also of those that nobody decodes.
  double frameRate() { return isReadable() ? sampleRate() : format().sampleRate; }

  // Reads floats from this frame on, counted from the beginning of the movie. Where the track plays nothing
  // there is silence. Without waiting there is nothing where the data is on its way, nor for who asks while it is
  // read: a data handler that waits may let the movie's callbacks run.
  FoundSound read(std::int64_t first, std::uint32_t frames, bool waits, float* const* channels);

 private:
  struct Description {
    AudioStreamBasicDescription format{}, samples{};  // as stored, and as read
    std::vector<std::uint8_t> layout;
    std::int16_t dataRef = 0;
    bool isReadable = false;
    double stretch = 1;  // how much longer the samples last in the media's scale than their sound does
    std::unique_ptr<SoundPackets> packets;
    std::vector<float> gains;  // to the channels of the widest one; none when they are the same
  };
  // What one edit plays: frames of the media and of the track lie side by side, at some speed.
  struct Stretch {
    std::int64_t first, end;  // in the track
    bool isRounded;           // cuts can lie between two frames, of which a clip has only one
    double mediaStart;        // in seconds; below 0: nothing plays
    double start, speed;      // when it begins in the track, in seconds
  };

  FoundSound readEdits(std::int64_t first, std::uint32_t frames, float* const* channels);
  void learn();
  // Takes long, so whoever only adds samples does without.
  void openDecoders();
  // A media that got another scale keeps the numbers in its sample table.
  double stretchOf(std::int32_t number, const Description& description) const;
  double speedOfEdits() const;
  void findWidest();
  static const AudioChannelLayout* layoutOf(const Description& description, const AudioChannelLayout& usual);
  bool isReadable();
  bool find(std::int64_t frame, Stretch* stretch);
  bool hasLastFrame(const Stretch& stretch);
  std::optional<KMSampleTableEntry> entryAt(std::int64_t mediaTime, std::int64_t wanted,
                                            std::int64_t* end) const;
  FoundSound readStretch(const Stretch& stretch, std::int64_t first, std::uint32_t frames,
                         std::uint32_t offset, float* const* channels, std::uint32_t* done);
  FoundSound interpolate(const Description& description, const Stretch& stretch, double rate,
                         std::int64_t first, std::uint32_t frames);
  void continueClip(const Description& description, std::int64_t inside, std::int64_t from,
                    std::vector<std::vector<float>>* samples) const;
  void mix(const Description& description, std::uint32_t frames, std::uint32_t offset,
           float* const* to) const;
  FoundSound readMedia(const Description& description, std::int64_t first, std::uint32_t frames,
                       std::vector<std::vector<float>>* samples);
  FoundSound readSamples(const Description& description, std::int64_t offset, std::uint32_t frames,
                         const std::vector<float*>& to);
  std::uint32_t missingAtEnd(const Description& description, std::int64_t offset);

  MediaHandler& handler_;
  bool isKnown_ = false, hasDecoders_ = false, waits_ = true, isReading_ = false;
  std::uint32_t decoderSeed_ = 0;          // of the registry, when they were looked for
  std::vector<Description> descriptions_;  // by their numbers, from 1
  std::size_t widest_ = 0;                 // the one that the others are mixed to
  std::vector<std::uint8_t> bytes_;
  std::vector<std::vector<float>> samples_;  // of each channel, as they were read last
  std::unique_ptr<AudioInterpolator> interpolator_;
  double interpolated_ = 0;  // the ratio that it is for
};
