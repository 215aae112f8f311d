// Decodes packets of sound, one at a time, into interleaved floats.
#include <host/sound_codecs.h>

#include <algorithm>
#include <vector>

#include "decoder.h"

namespace {

constexpr std::int32_t unknownFormat = 'fmt?', unknownProperty = 'prop', damagedPacket = 'bada';

AVCodecID codecOf(OSType format) { return format == '.mp3' ? AV_CODEC_ID_MP3 : AV_CODEC_ID_AAC; }

// What the decoder made, in as many channels as the format has.
void interleave(const AVFrame& from, std::uint32_t channels, float* to) {
  const auto made = static_cast<std::uint32_t>(from.ch_layout.nb_channels);
  for (std::uint32_t channel = 0; channel < channels; ++channel) {
    const auto* const samples =
        reinterpret_cast<const float*>(from.extended_data[std::min(channel, made - 1)]);
    for (int i = 0; i < from.nb_samples; ++i)
      to[static_cast<std::uint32_t>(i) * channels + channel] = samples[i];
  }
}

class Sound {
 public:
  std::int32_t initialize(const AudioStreamBasicDescription& from) {
    format_ = from;
    return 0;
  }
  void takeSettings(const void* bytes, std::uint32_t size) {
    const auto* const first = static_cast<const std::uint8_t*>(bytes);
    settings_.assign(first, first + size);
  }

  std::int32_t decode(const void* packet, std::uint32_t packetSize, float* samples, std::uint32_t* size) {
    const std::uint32_t room = *size;
    *size = 0;
    if (!decoder_.isOpen() && decoder_.open(codecOf(format_.format), settings_, nullptr, nullptr) != noErr)
      return unknownFormat;
    const auto take = [&](const AVFrame& frame) {
      const auto bytes =
          static_cast<std::uint32_t>(frame.nb_samples) * format_.channelsPerFrame * sizeof(float);
      if (frame.format != AV_SAMPLE_FMT_FLTP || bytes > room - *size) return;
      interleave(frame, format_.channelsPerFrame, samples + *size / sizeof(float));
      *size += static_cast<std::uint32_t>(bytes);
    };
    return decoder_.decode(packet, static_cast<int>(packetSize), take) == noErr ? 0 : damagedPacket;
  }
  void reset() {
    if (decoder_.isOpen()) avcodec_flush_buffers(decoder_.context());
  }

 private:
  AudioStreamBasicDescription format_{};
  std::vector<std::uint8_t> settings_;
  Decoder decoder_;
};

OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, new (std::nothrow) Sound);
  return noErr;
}
OSErr close(Sound* sound, ComponentInstance) {
  delete sound;
  return noErr;
}
std::int32_t initialize(Sound* sound, const AudioStreamBasicDescription* from, const void*) {
  return sound ? sound->initialize(*from) : std::int32_t{memFullErr};
}
std::int32_t setProperty(Sound* sound, OSType property, std::uint32_t size, const void* value) {
  if (property != 'dmgc') return unknownProperty;
  sound->takeSettings(value, size);
  return 0;
}
std::int32_t decode(Sound* sound, const void* packet, std::uint32_t packetSize, float* samples,
                    std::uint32_t* size) {
  return sound->decode(packet, packetSize, samples, size);
}
std::int32_t reset(Sound* sound) {
  sound->reset();
  return 0;
}

constexpr ComponentOperation operations[] = {{openComponentSelector, receiveCall<open>},
                                             {closeComponentSelector, receiveCall<close>},
                                             {audioCodecInitializeSelector, receiveCall<initialize>},
                                             {audioCodecSetPropertySelector, receiveCall<setProperty>},
                                             {audioCodecDecodeSelector, receiveCall<decode>},
                                             {audioCodecResetSelector, receiveCall<reset>}};

}  // namespace

std::span<const ComponentOperation> soundOperations() { return operations; }
