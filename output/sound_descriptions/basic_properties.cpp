// Reading what a sound description means.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "output/sound_descriptions.h"
#include "output/sound_descriptions/settings_atoms.h"

namespace {

// Brings the flags of plain samples to one form. Packed samples leave no spare bits to align, and
// floats are signed anyway, so packed, aligned high and signed becomes packed and signed. Flags of
// other formats pass unchanged.
std::uint32_t normalFlags(OSType format, std::uint32_t flags) {
  if (format != 'lpcm') return flags;
  if (flags & audioIsPacked) flags &= ~audioIsAlignedHigh;
  if (flags & audioIsFloat) flags &= ~audioIsSigned;
  return flags & ~audioIsNonMixable;
}

// The field is 16.16 fixed point: 524288000 / 65536 gives 8000. It has no room for a rate of 65536
// or more, which only version 2 can state.
double sampleRateOf(const SoundDescription& description) { return description.sampleRate / 65536.0; }

// The bytes of these formats are in order unless their settings say otherwise.
bool isLittleEndian(SoundDescriptionHandle description) {
  const OSType format = (*description)->format;
  // This name alone settles the order, so no settings are looked up.
  if (format == 'sowt') return true;
  OwnedHandle settings;
  // Only the four formats of hasOnlyByteOrder are asked for settings. The rest, and those without
  // a 'wave' extension, count as big-endian.
  if (!hasOnlyByteOrder(format) ||
      GetSoundDescriptionExtension_priv(description, settings.out(), 'wave') != noErr) {
    return false;
  }
  bool isLittle = false;
  forEachSetting(settings, [&](OSType type, std::span<const char> contents) {
    // Settings that name another format are not believed: the walk ends here with the answer still
    // big-endian, so an 'enda' behind them has no effect.
    if (type == 'frma' && settingValue<OSType>(contents) != format) return false;
    if (type != 'enda') return true;
    isLittle = settingValue<std::uint16_t>(contents) != 0;
    return false;
  });
  return isLittle;
}

// Turns the old format names into 'lpcm' with flags. For example, 'twos' with 16 bits and 2
// channels becomes packed, signed and big-endian, with 2 * (16 / 8) = 4 bytes per packet of one
// frame.
SoundBasicProperties readUncompressed(SoundDescriptionHandle description) {
  const SoundDescription& fixed = **description;
  const OSType format = fixed.format;
  const bool isFloat = format == 'fl32' || format == 'fl64';
  // Bytes are unsigned under these names only; 8 bits of 'twos' are signed, and so are 16 bits of
  // 'raw '.
  const bool isUnsigned = fixed.sampleSize == 8 && (format == 0 || format == 'NONE' || format == 'raw ');
  std::uint32_t flags = audioIsPacked;
  if (isFloat) flags |= audioIsFloat;
  if (!isFloat && !isUnsigned) flags |= audioIsSigned;
  // The cast keeps a count with the top bit set from being extended to a huge 32-bit number.
  std::uint32_t bits = static_cast<std::uint16_t>(fixed.sampleSize);
  // For these formats the name fixes the width, whatever sampleSize says; makeVersion1 writes 16
  // there for all of them.
  if (format == 'in24') bits = 24;
  if (format == 'in32' || format == 'fl32') bits = 32;
  if (format == 'fl64') bits = 64;
  const std::uint32_t channels = static_cast<std::uint16_t>(fixed.channelCount);
  const double rate = sampleRateOf(fixed);
  if (!isLittleEndian(description)) flags |= audioIsBigEndian;
  return {'lpcm', rate, channels, bits, flags, channels * (bits / 8), 1};
}

// The fields of version 1 come first; without usable ones, the codec's settings are asked.
// `fields` is NULL for version 0 and for a description too short to hold them.
SoundBasicProperties readCompressed(SoundDescriptionHandle description, const SoundDescriptionV1* fields) {
  const SoundDescription& fixed = **description;
  SoundBasicProperties properties{fixed.format, sampleRateOf(fixed),
                                  static_cast<std::uint16_t>(fixed.channelCount)};
  // Here the size of a packet counts even if samplesPerPacket is 0, and the frames per packet are
  // not filled in.
  if (fields && fixed.format == 'vdva') {
    properties.bytesPerPacket = fields->bytesPerFrame;
    return properties;
  }
  if (fields && fields->samplesPerPacket != 0) {
    constexpr std::int16_t sizesVary = -2;
    properties.framesPerPacket = fields->samplesPerPacket;
    // A size of 0 tells callers that packets differ in size. bytesPerFrame means nothing then;
    // makeVersion1 puts a 2 there as a filler.
    properties.bytesPerPacket = fixed.compressionID == sizesVary ? 0 : +fields->bytesPerFrame;
    return properties;
  }
  OwnedHandle settings;
  dropError("most have none", GetSoundDescriptionExtension_priv(description, settings.out(), 'wave'));
  // The rate and channel count from the description are already in place, so a failure here costs
  // only the details of the packets.
  dropError("what the description says itself stays then", KMGetAudioPacketInfo_priv(&properties, settings));
  return properties;
}

// The stream of MPEG-4 sound says better than the description what it is.
OSErr readMPEG4(SoundDescriptionHandle description, SoundBasicProperties* properties) {
  OwnedHandle cookie;
  OSErr error = GetSoundDescriptionMagicCookie(description, cookie.out());
  if (error != noErr) return error;
  const Size size = cookie ? QRMemGetHandleSize(cookie) : 0;
  // Without a stream descriptor, the rate and channel count read from the description remain, and
  // only the name changes from 'mp4a'.
  if (size == 0) {
    properties->format = 'aac ';
    return noErr;
  }
  // The parser gets a bare pointer into the block, which must not move meanwhile.
  const HandleLock lock(cookie);
  AudioStreamBasicDescription format{};
  error = GetMP4ASBDfromESDS_priv(static_cast<std::uint32_t>(size), *cookie.operator Handle(), &format);
  if (error != noErr) return error;
  // Some streams only say between their samples how many channels they have.
  if (format.channelsPerFrame == 0) format.channelsPerFrame = properties->channelCount;
  // This replaces all the properties, so the channel count had to be carried over before it.
  StreamBasicDescriptionToSoundBasicProperties(&format, properties);
  return noErr;
}

}  // namespace

// A format of 0 counts too; readUncompressed takes it for unsigned samples when they have 8 bits.
bool isUncompressedSound(OSType format) {
  static constexpr OSType formats[] = {0,      'lpcm', 'NONE', 'raw ', 'twos',
                                       'sowt', 'in24', 'in32', 'fl32', 'fl64'};
  return std::find(std::begin(formats), std::end(formats), format) != std::end(formats);
}

// Checks the handle against the common head only. Whoever reads fields of version 1 or 2 has to
// check the room for them as well. A stated size of 0 passes, and one above the real size does
// not.
OSErr checkSoundDescription(SoundDescriptionHandle description) {
  if (!description || !*description) return paramErr;
  const Size room = QRMemGetHandleSize(reinterpret_cast<Handle>(description));
  if (room < Size{sizeof(SoundDescription)} || (*description)->size > room) return noSoundDescription;
  const std::int16_t version = (*description)->version;
  return version < 0 || version > 2 ? noSoundDescription : OSErr{noErr};
}

void StreamBasicDescriptionToSoundBasicProperties(const AudioStreamBasicDescription* format,
                                                  SoundBasicProperties* properties) {
  *properties = {format->format,
                 format->sampleRate,
                 format->channelsPerFrame,
                 format->bitsPerChannel,
                 normalFlags(format->format, format->formatFlags),
                 format->bytesPerPacket,
                 format->framesPerPacket};
}

void SoundBasicPropertiesToStreamBasicDescription(const SoundBasicProperties* properties,
                                                  AudioStreamBasicDescription* format) {
  // A packet of plain samples is one frame, so its size serves as the frame size too. Other
  // formats get 0, as their frames have no size of their own.
  const bool isPlain = properties->format == 'lpcm';
  *format = {properties->sampleRate,
             properties->format,
             isPlain ? properties->formatFlags & ~audioIsNonMixable : properties->formatFlags,
             properties->bytesPerPacket,
             properties->framesPerPacket,
             isPlain ? properties->bytesPerPacket : 0,
             properties->channelCount,
             properties->bitsPerChannel,
             0};
}

OSErr getSoundDescriptionBasicProperties(SoundDescriptionHandle description,
                                         SoundBasicProperties* properties) {
  const OSErr error = properties ? checkSoundDescription(description) : OSErr{paramErr};
  if (error != noErr) return error;
  const auto handle = reinterpret_cast<Handle>(description);
  // The helpers below take references and pointers into the block, which would dangle if it moved.
  const HandleLock lock(handle);
  const Size room = QRMemGetHandleSize(handle);
  // This mends the caller's own description. The test for version 1 fields below compares the
  // stated size, and would fail with a 0.
  if ((*description)->size == 0) (*description)->size = static_cast<std::int32_t>(room);
  const std::int16_t version = (*description)->version;
  const OSType format = (*description)->format;
  if (version == 2) {
    if (room < Size{sizeof(SoundDescriptionV2)}) return noSoundDescription;
    const auto& fields = *static_cast<const SoundDescriptionV2*>(*description);
    // A rate that is no number is as good as none.
    const double rate = fields.exactSampleRate;
    *properties = {format,
                   std::isfinite(rate) ? std::max(rate, 0.0) : 0.0,
                   fields.exactChannelCount,
                   fields.bitsPerChannel,
                   normalFlags(format, fields.formatFlags),
                   fields.bytesPerPacket,
                   fields.framesPerPacket};
  } else if (isUncompressedSound(format)) {
    *properties = readUncompressed(description);
  } else {
    // One that is shorter than its version says lacks the fields, and is read as version 0.
    const bool hasFields = version == 1 && room >= Size{sizeof(SoundDescriptionV1)} &&
                           (*description)->size >= std::int32_t{sizeof(SoundDescriptionV1)};
    *properties = readCompressed(description,
                                 hasFields ? static_cast<const SoundDescriptionV1*>(*description) : nullptr);
  }
  // The properties are already filled by now, so a caller may find them written even when this
  // returns an error.
  return format == 'mp4a' ? readMPEG4(description, properties) : OSErr{noErr};
}
