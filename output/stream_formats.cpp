#include "output/stream_formats.h"

#include <cstring>

#include "host/errors.h"
#include "kinemo/audio_formats.h"

namespace {

constexpr std::uint32_t movieSafeFlags =
    audioFlagsAreClear | audioIsFloat | audioIsBigEndian | audioIsSigned | audioIsPacked;
constexpr std::uint32_t canonicalFlags = audioIsFloat | audioIsPacked | audioIsNativeEndian;

bool isUncompressed(const AudioStreamBasicDescription* description) {
  return description && description->format == 'lpcm';
}

// The description as it lies in a file.
struct StoredDescription {
  Big<double> sampleRate;
  Big<OSType> format;
  Big<std::uint32_t> formatFlags, bytesPerPacket, framesPerPacket, bytesPerFrame, channelsPerFrame,
      bitsPerChannel, reserved;
};
static_assert(sizeof(StoredDescription) == sizeof(AudioStreamBasicDescription));

}  // namespace

bool StreamBasicDescriptionIsCanonical(const AudioStreamBasicDescription* description) {
  if (!isUncompressed(description)) return false;
  constexpr std::uint32_t counts = canonicalFlags | audioIsBigEndian;
  return (description->formatFlags & counts) == canonicalFlags && description->bitsPerChannel == 32 &&
         (description->formatFlags & audioIsNonInterleaved || description->channelsPerFrame <= 1);
}

OSErr StreamBasicDescriptionSetCanonical(AudioStreamBasicDescription* description, double sampleRate,
                                         std::uint32_t channels) {
  if (!description) return paramErr;
  *description = {sampleRate, 'lpcm', canonicalFlags | audioIsNonInterleaved, 4, 1, 4, channels, 32, 0};
  return noErr;
}

void FillOutBasicDescriptionFieldsCompletely(AudioStreamBasicDescription* description) {
  if (!description) return;
  AudioStreamBasicDescription& d = *description;
  if (!isUncompressed(description)) {
    d = {d.sampleRate, d.format, 0, 0, 0, 0, d.channelsPerFrame, 0, d.reserved};
    return;
  }
  d.framesPerPacket = 1;
  if (d.bitsPerChannel == 0) {
    d.bitsPerChannel = 16;
    d.formatFlags = audioIsSigned | audioIsPacked | audioIsNativeEndian;
  }
  if (d.channelsPerFrame == 0) d.channelsPerFrame = 2;
  const std::uint32_t channels = d.formatFlags & audioIsNonInterleaved ? 1 : d.channelsPerFrame;
  if (!(d.formatFlags & audioIsAlignedHigh) || d.formatFlags & audioIsPacked) {
    d.bytesPerFrame = d.bitsPerChannel * channels / 8;
  } else if (d.bitsPerChannel % 8 == 0) {
    d.bytesPerFrame = (d.bitsPerChannel + 8) * channels / 8;
  }
  d.bytesPerPacket = d.bytesPerFrame;
}

void StreamBasicDescriptionSetMovieSafe(AudioStreamBasicDescription* description) {
  if (!isUncompressed(description)) return;
  AudioStreamBasicDescription& d = *description;
  const auto packInto = [&](std::uint32_t bits) {
    d.formatFlags |= audioIsPacked;
    d.bitsPerChannel = bits;
    d.bytesPerFrame = d.bytesPerPacket = bits / 8 * d.channelsPerFrame;
  };
  d.framesPerPacket = 1;
  if (d.formatFlags & audioIsNonInterleaved) {
    d.bytesPerFrame = d.bytesPerPacket = d.bytesPerPacket * d.channelsPerFrame;
  }
  if (d.formatFlags & audioIsFloat) {
    if (d.bitsPerChannel != 32) packInto(d.bitsPerChannel < 32 ? 32 : 64);
    d.formatFlags &= ~audioIsSigned;
  } else if (d.bitsPerChannel != 8) {
    d.formatFlags |= audioIsSigned;
  }
  if (!(d.formatFlags & audioIsPacked)) packInto((d.bitsPerChannel + 7) / 8 * 8);
  d.formatFlags &= movieSafeFlags;
}

bool StreamBasicDescriptionIsMovieSafe(const AudioStreamBasicDescription* description) {
  if (!description) return false;
  if (!isUncompressed(description)) return true;
  const AudioStreamBasicDescription& d = *description;
  const std::uint32_t bits = d.bitsPerChannel;
  if (!(d.formatFlags & audioIsPacked) || d.formatFlags & ~movieSafeFlags ||
      d.bytesPerFrame != bits / 8 * d.channelsPerFrame || d.bytesPerPacket != d.bytesPerFrame) {
    return false;
  }
  if (d.formatFlags & audioIsFloat) return bits == 32 || bits == 64;
  return bits == 8 || ((bits == 16 || bits == 24 || bits == 32) && d.formatFlags & audioIsSigned);
}

AudioStreamBasicDescription* EndianAudioStreamBasicDescription_NtoB(
    AudioStreamBasicDescription* description) {
  if (!description) return nullptr;
  const AudioStreamBasicDescription& d = *description;
  const StoredDescription stored{d.sampleRate,       d.format,          d.formatFlags,
                                 d.bytesPerPacket,   d.framesPerPacket, d.bytesPerFrame,
                                 d.channelsPerFrame, d.bitsPerChannel,  d.reserved};
  std::memcpy(static_cast<void*>(description), &stored, sizeof stored);
  return description;
}

AudioStreamBasicDescription* EndianAudioStreamBasicDescription_BtoN(
    AudioStreamBasicDescription* description) {
  if (!description) return nullptr;
  StoredDescription stored;
  std::memcpy(&stored, static_cast<const void*>(description), sizeof stored);
  *description = {stored.sampleRate,       stored.format,          stored.formatFlags,
                  stored.bytesPerPacket,   stored.framesPerPacket, stored.bytesPerFrame,
                  stored.channelsPerFrame, stored.bitsPerChannel,  stored.reserved};
  return description;
}

std::int32_t SonivarErrToHaldenErr(std::int32_t code) {
  static constexpr struct {
    OSType code;
    std::int32_t error;
  } errors[] = {
      {'insz', -2206}, {'!siz', -2206}, {'otsz', -2206}, {'!osr', -225},  {'!isr', -225},  {'!str', -54},
      {'!hog', -54},   {'prm?', -54},   {'!spc', -9063}, {'!pkd', -50},   {'chk?', -2038}, {'!stt', -1278},
      {'dta?', -43},   {'fmt?', -206},  {'!fmt', -206},  {'!dat', -206},  {'!dev', -9083}, {'!buf', -210},
      {'typ?', -208},  {'pty?', -2195}, {'prop', -2195}, {'stop', -9408}, {'who?', -9408}, {'what', -9070},
      {'wht?', -9070}, {'unop', -9072}, {'op??', -9072}, {'nope', -909},  {'off?', -1310}, {'nme?', -9101},
      {'pck?', -1800}, {'optm', -18},
  };
  for (const auto& each : errors) {
    if (each.code == static_cast<OSType>(code)) return each.error;
  }
  return code;
}
