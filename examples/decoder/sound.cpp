// Decodes packets of sound, one at a time, into interleaved floats.
#include <host/big.h>
#include <host/sound_codecs.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>
#include <vector>

#include "decoder.h"

namespace {

constexpr std::int32_t unknownFormat = 'fmt?', unknownProperty = 'prop', damagedPacket = 'bada';

using Bytes = std::vector<std::uint8_t>;

// The AAC types share one decoder and differ only in type and name. Where no atom is named,
// Decoder gets the settings whole and looks for an MPEG-4 descriptor in them.
constexpr SoundFormat formats[] = {
    {'aac ', "AAC", AV_CODEC_ID_AAC, 0},        {'aach', "AAC Richer", AV_CODEC_ID_AAC, 0},
    {'aacp', "AAC Stereo", AV_CODEC_ID_AAC, 0}, {'.mp3', "MP3", AV_CODEC_ID_MP3, 0},
    {'ac-3', "AC-3", AV_CODEC_ID_AC3, 0},       {'ec-3', "E-AC-3", AV_CODEC_ID_EAC3, 0},
    {'Opus', "Opus", AV_CODEC_ID_OPUS, 'dOps'}, {'fLaC', "FLAC", AV_CODEC_ID_FLAC, 'dfLa'},
    {'alac', "ALAC", AV_CODEC_ID_ALAC, 'alac'},
};

// The atom of this type, among those of a film's settings; empty when there is none.
Bytes findAtom(std::span<const std::uint8_t> atoms, OSType type) {
  struct {
    Big<std::uint32_t> size, type;
  } head;
  while (atoms.size() >= sizeof head) {
    std::memcpy(static_cast<void*>(&head), atoms.data(), sizeof head);
    // The size counts the head too. With a size of 0 the loop would never move on, and one beyond
    // the end would read outside the bytes.
    if (head.size < sizeof head || head.size > atoms.size()) break;
    if (head.type == type) return {atoms.begin(), atoms.begin() + head.size};
    atoms = atoms.subspan(head.size);
  }
  return {};
}

// As files of these formats begin, which is what their decoders expect.
Bytes beginningOfFile(OSType type, Bytes atom) {
  constexpr std::size_t head = 8, withVersion = 12, opusSize = head + 11;
  const auto put = [&](std::size_t place, std::string_view text) {
    std::copy(text.begin(), text.end(), atom.begin() + static_cast<std::ptrdiff_t>(place));
  };
  // The mark overwrites the four bytes after size and type, which then go, so the rest of the atom
  // follows the mark directly.
  if (type == 'dfLa' && atom.size() > withVersion) {
    put(head, "fLaC");
    atom.erase(atom.begin(), atom.begin() + head);
  } else if (type == 'dOps' && atom.size() >= opusSize) {
    // The mark replaces size and type, and its final 1 the version after them. Below, a rate of
    // 48000 turns from 00 00 BB 80 into 80 BB 00 00.
    put(0, "OpusHead\1");
    // Numbers that begin with their last byte. What is to be left out at the beginning the film's edits say.
    atom[10] = atom[11] = 0;
    std::reverse(atom.begin() + 12, atom.begin() + 16);
    std::reverse(atom.begin() + 16, atom.begin() + 18);
  }
  return atom;
}

// What the decoder made, in as many channels as the format has.
template <typename Sample>
void interleave(const AVFrame& from, std::uint32_t channels, float loudest, float* to) {
  const int made = from.ch_layout.nb_channels;
  const bool isPlanar = av_sample_fmt_is_planar(static_cast<AVSampleFormat>(from.format));
  for (int channel = 0; channel < static_cast<int>(channels); ++channel) {
    // When the decoder makes fewer channels, its last one is repeated, so mono fills both sides of
    // stereo. Surplus channels are left out.
    const int source = std::min(channel, made - 1);
    // Planar frames have a pointer for each channel, others a single one to samples that take
    // turns.
    const auto* sample = reinterpret_cast<const Sample*>(from.extended_data[isPlanar ? source : 0]);
    if (!isPlanar) sample += source;
    float* place = to + channel;
    for (int i = 0; i < from.nb_samples; ++i, place += channels, sample += isPlanar ? 1 : made)
      *place = static_cast<float>(*sample) / loudest;
  }
}
// False for a kind of samples that none of these decoders makes.
bool interleave(const AVFrame& from, std::uint32_t channels, float* to) {
  // Planar kinds are mapped to packed ones first, so each case serves both. Whole numbers are
  // divided by their greatest magnitude: 16384 in 16 bits becomes 0.5.
  switch (av_get_packed_sample_fmt(static_cast<AVSampleFormat>(from.format))) {
    case AV_SAMPLE_FMT_FLT:
      return interleave<float>(from, channels, 1, to), true;
    case AV_SAMPLE_FMT_S16:
      return interleave<std::int16_t>(from, channels, 0x1p15f, to), true;
    case AV_SAMPLE_FMT_S32:
      return interleave<std::int32_t>(from, channels, 0x1p31f, to), true;
    default:
      return false;
  }
}

// A successful initialize must come first, since takeSettings and decode look into format_.
// Settings must come before the first packet, which opens the decoder with them; while it is open,
// new ones have no effect.
class Sound {
 public:
  std::int32_t initialize(const AudioStreamBasicDescription& from) {
    channels_ = from.channelsPerFrame;
    format_ = std::ranges::find(formats, from.format, &SoundFormat::type);
    return format_ == std::end(formats) ? unknownFormat : 0;
  }
  void takeSettings(const void* bytes, std::uint32_t size) {
    const std::span all(static_cast<const std::uint8_t*>(bytes), size);
    const OSType atom = format_->settings;
    settings_ = atom ? beginningOfFile(atom, findAtom(all, atom)) : Bytes(all.begin(), all.end());
  }

  // `size` counts bytes: the room on entry, what was written on return. A packet can give several
  // frames, which are put one after another, or none, which is no error.
  std::int32_t decode(const void* packet, std::uint32_t packetSize, float* samples, std::uint32_t* size) {
    const std::uint32_t room = *size;
    *size = 0;
    if (!decoder_.isOpen() && decoder_.open(format_->codec, settings_, nullptr, nullptr) != noErr)
      return unknownFormat;
    const auto take = [&](const AVFrame& frame) {
      const auto bytes = static_cast<std::uint32_t>(frame.nb_samples) * channels_ * sizeof(float);
      // 1024 samples in two channels need 8192 bytes. A frame that does not fit is left out whole,
      // so *size never exceeds room and the subtraction cannot wrap.
      if (bytes <= room - *size && interleave(frame, channels_, samples + *size / sizeof(float)))
        *size += static_cast<std::uint32_t>(bytes);
    };
    return decoder_.decode(packet, static_cast<int>(packetSize), take) == noErr ? 0 : damagedPacket;
  }
  // Drops what the decoder holds of earlier packets, but keeps it open with its settings. Before
  // the first packet there is nothing to drop.
  void reset() {
    if (decoder_.isOpen()) avcodec_flush_buffers(decoder_.context());
  }

 private:
  const SoundFormat* format_ = nullptr;
  std::uint32_t channels_ = 0;
  Bytes settings_;
  Decoder decoder_;
};

// Succeeds even when memory is short: the storage is set to NULL then, and initialize reports
// memFullErr.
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
  // Copies the bytes, so the caller need not keep them until the decoder opens.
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

// Spans own nothing. These tables are constants with static storage, so what haldenComponents
// takes from them stays valid after the call.
std::span<const SoundFormat> soundFormats() { return formats; }
std::span<const ComponentOperation> soundOperations() { return operations; }
