// Sound in packets, as a plug-in decodes it. Packets build on those before them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "host/sound_codecs.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/sound_descriptions.h"
#include "samples.h"

struct MediaHandler;

// Whether there is no sound after this error in reading. Whoever plays goes on where data will never come,
// and where a whole track was not found its status says so.
inline bool lacksSound(OSErr error, bool waits) {
  return error == dataStillArriving || (waits && error != noErr && error != unresolvedDataRef);
}

// The tag of the layout that the settings of the decoder name; 0 when they do not say it.
std::uint32_t layoutOfPackets(SoundDescriptionHandle sound, const AudioStreamBasicDescription& format);

class SoundPackets {
 public:
  // The packets of one description of the media; NULL where nobody decodes them.
  static std::unique_ptr<SoundPackets> open(MediaHandler& handler, std::int32_t description,
                                            SoundDescriptionHandle sound);
  ~SoundPackets() { AudioConverterDispose(converter_); }
  SoundPackets(const SoundPackets&) = delete;
  SoundPackets& operator=(const SoundPackets&) = delete;

  // How much longer the samples last in the media's scale than their sound does.
  double stretch = 1;

  // What they become: interleaved floats.
  const AudioStreamBasicDescription& format() const { return format_; }

  // Puts frames of the media, which count in this format's rate, into the channels. Those that are not in
  // packets of this description stay as they are. Without waiting, data on its way is dataStillArriving.
  [[nodiscard]] OSErr read(std::int64_t first, std::uint32_t frames, bool waits,
                           std::vector<std::vector<float>>* channels);

 private:
  // Samples that are stored together, and can only be decoded so.
  struct Packet {
    std::int64_t firstSample = 0, samples = 0;
    std::int64_t start = 0, end = 0;  // in the media's time
    std::int64_t offset = 0, size = 0;
  };
  SoundPackets(MediaHandler& handler, std::int32_t description, std::int16_t dataRef)
      : handler_(handler), description_(description), dataRef_(dataRef) {}

  // False when the sample is not one of this description.
  bool findPacket(std::int64_t sample, Packet* packet) const;
  std::int64_t sampleAt(std::int64_t mediaTime) const;
  std::int64_t frameAt(std::int64_t mediaTime) const;
  // How many frames there are for a unit of the media's time.
  double framesInUnit() const;
  void goTo(std::int64_t frame);
  std::int64_t stretchFrom(const Packet& packet) const;
  [[nodiscard]] OSErr readPacket(const Packet& packet, bool waits);
  void addMissing(Packet* packet) const;
  [[nodiscard]] OSErr decodeNext(bool waits);
  bool decode(const Packet& packet);
  void fitInto(const Packet& packet, std::int64_t made);
  void beSilentUntil(std::int64_t frame);
  void dropBefore(std::int64_t frame);
  std::int64_t end() const {
    return start_ + static_cast<std::int64_t>(decoded_.size() / format_.channelsPerFrame);
  }

  static std::int32_t feed(AudioConverter* converter, std::uint32_t* packets, AudioBufferList* data,
                           AudioStreamPacketDescription** descriptions, Word self);

  MediaHandler& handler_;
  const std::int32_t description_;
  const std::int16_t dataRef_;
  AudioConverter* converter_ = nullptr;
  AudioStreamBasicDescription format_{};
  std::optional<::Packet> form_;    // what the description says of them
  std::vector<std::uint8_t> read_;  // packets and what lies between them, from this offset on
  std::int64_t readFrom_ = 0;
  std::span<std::uint8_t> packet_;
  bool isFed_ = false;           // the decoder has it
  std::int64_t nextSample_ = 0;  // 0: nothing was decoded yet
  std::int64_t start_ = 0;       // the first frame that is kept
  std::vector<float> decoded_;
  std::vector<float> piece_;  // what comes of one packet, on its way there
};
