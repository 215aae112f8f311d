// Making a sound description of what it is to mean.
#include <algorithm>
#include <cstring>
#include <iterator>

#include "host/errors.h"
#include "host/memory.h"
#include "kinemo/error_numbers.h"
#include "output/sound_descriptions.h"

namespace {

// The answer to names such as 'twos' or 'in24': the caller has to pass 'lpcm' with flags, and the
// stored name is chosen here.
constexpr OSErr mustBeGivenAsPlain = -2171;

// Values of compressionID; readCompressed takes the second as a packet size of 0.
constexpr std::int16_t sizesAreFixed = -1, sizesVary = -2;

// All kinds of MPEG-4 sound have one name in files; their settings tell them apart.
OSType storedFormat(OSType format) {
  // For example, 'aach' is stored as 'mp4a', and readMPEG4 finds the kind again from the stream
  // descriptor.
  static constexpr OSType kinds[] = {'aac ', 'aach', 'aacl', 'aacp', 'aacs', 'celp', 'hvxc', 'twvq'};
  return std::find(std::begin(kinds), std::end(kinds), format) == std::end(kinds) ? format : 'mp4a';
}

// Says whether version 1 can hold the format without loss. makeVersion1 and plainFormat rely on
// these limits and don't test them again.
bool fitsVersion1(const SoundBasicProperties& p) {
  // Written as a negation so that a rate that is no number fails too. From 65536 on, a rate
  // overflows the 16.16 field.
  if (!(p.sampleRate >= 0 && p.sampleRate < 65536) || p.channelCount > 2) return false;
  if (p.format == 'vlac' || p.format == 'flac') return (p.formatFlags & 7) <= 1;
  if (p.format != 'lpcm') return true;
  const std::uint32_t bits = p.bitsPerChannel;
  constexpr std::uint32_t known = audioIsFloat | audioIsBigEndian | audioIsSigned | audioIsPacked;
  // The old format names can't express any other flag, nor samples with gaps.
  if (!(p.formatFlags & audioIsPacked) || p.formatFlags & ~known) return false;
  if (p.formatFlags & audioIsFloat) return bits == 32 || bits == 64;
  if (p.formatFlags & audioIsSigned) return bits == 8 || bits == 16 || bits == 24 || bits == 32;
  return bits == 8;
}

// Expects what fitsVersion1 lets through. Signed 16-bit samples become 'twos' when big-endian,
// else 'sowt'; for the wider formats the name leaves the order open, and makeVersion1 adds it as a
// setting.
OSType plainFormat(const SoundBasicProperties& p) {
  if (p.formatFlags & audioIsFloat) return p.bitsPerChannel == 32 ? 'fl32' : 'fl64';
  if (p.bitsPerChannel == 24) return 'in24';
  if (p.bitsPerChannel == 32) return 'in32';
  if (!(p.formatFlags & audioIsSigned)) return 'raw ';
  return p.formatFlags & audioIsBigEndian ? 'twos' : 'sowt';
}

template <typename Description>
OSErr makeHandle(const Description& description, SoundDescriptionHandle* handle) {
  Handle made = nullptr;
  const OSErr error = QRMemPtrToHand(&description, &made, sizeof description);
  *handle = reinterpret_cast<SoundDescriptionHandle>(made);
  return error;
}

OSErr makeVersion1(const SoundBasicProperties& p, SoundDescriptionHandle* description) {
  SoundDescriptionV1 fields{};
  const bool isPlain = p.format == 'lpcm';
  fields.size = sizeof fields;
  fields.version = 1;
  fields.format = isPlain ? plainFormat(p) : storedFormat(p.format);
  fields.channelCount = static_cast<std::int16_t>(p.channelCount);
  // Only 8 or 16 is written here; readUncompressed gets widths of 24, 32 and 64 from the format's
  // name.
  fields.sampleSize = p.bitsPerChannel == 8 ? 8 : 16;
  // The half rounds to the nearest step. Just below 65536 it could push the product past 32 bits,
  // where the conversion is undefined, hence the limit.
  fields.sampleRate = static_cast<std::uint32_t>(std::min(p.sampleRate * 65536 + 0.5, 4294967295.0));
  fields.bytesPerSample = static_cast<std::uint32_t>(fields.sampleSize / 8);
  fields.samplesPerPacket = p.framesPerPacket;
  fields.compressionID = p.bytesPerPacket ? sizesAreFixed : sizesVary;
  fields.bytesPerFrame = p.bytesPerPacket ? p.bytesPerPacket : 2;
  // bytesPerFrame covers all channels and this field one: 24-bit stereo has 6 / 2 = 3. The channel
  // count can't be 0, since the caller refuses that.
  fields.bytesPerPacket = fields.bytesPerFrame / p.channelCount;
  OSErr error = makeHandle(fields, description);
  // Without settings these formats are read as big-endian, so only little-endian samples need the
  // extension.
  if (error != noErr || !hasOnlyByteOrder(fields.format) || p.formatFlags & audioIsBigEndian) return error;

  const struct {
    SoundAtomOf<OSType> format;
    SoundAtomOf<std::uint16_t> isLittleEndian;
    SoundAtom end;
  } settings{SoundAtomOf<OSType>('frma', fields.format),
             SoundAtomOf<std::uint16_t>('enda', 1),
             {sizeof(SoundAtom), 0}};
  // The atoms must lie without padding, as they are copied out byte for byte: 12 + 10 + 8.
  static_assert(sizeof settings == 30);
  return AddSoundDescriptionExtensionFromBuffer(*description, &settings, sizeof settings, 'wave');
}

OSErr makeVersion2(const SoundBasicProperties& p, SoundDescriptionHandle* description) {
  SoundDescriptionV2 fields{};
  fields.size = sizeof fields;
  fields.version = 2;
  fields.format = storedFormat(p.format);
  // From here to sampleRate the old fields get constants, whatever the sound is; a stereo sound
  // has 3 here too. The true values go into the exact fields, which are what gets read back for
  // version 2.
  fields.channelCount = 3;
  fields.sampleSize = 16;
  fields.compressionID = sizesVary;
  fields.sampleRate = 0x10000;
  fields.sizeOfFixedPart = sizeof fields;
  fields.exactSampleRate = p.sampleRate;
  fields.exactChannelCount = p.channelCount;
  fields.always7F000000 = 0x7F000000;
  fields.bitsPerChannel = p.bitsPerChannel;
  // The flags carry the byte order themselves, so no 'wave' extension is added for plain samples.
  fields.formatFlags = p.formatFlags;
  fields.bytesPerPacket = p.bytesPerPacket;
  fields.framesPerPacket = p.framesPerPacket;
  return makeHandle(fields, description);
}

}  // namespace

OSErr createSoundDescriptionFromBasicProperties(const SoundBasicProperties* properties,
                                                SoundDescriptionHandle* description,
                                                std::int32_t highestVersion, bool isExact) {
  if (!description) return paramErr;
  *description = nullptr;
  if (!properties) return paramErr;
  SoundBasicProperties p = *properties;
  if (isUncompressedSound(p.format) && p.format != 'lpcm') return mustBeGivenAsPlain;
  p.formatFlags &= ~audioIsNonMixable;
  // makeVersion1 divides by the channel count.
  if (p.channelCount == 0) return noSoundDescription;
  if (p.format == 'lpcm') {
    if (p.bytesPerPacket == 0 || p.bitsPerChannel == 0 || p.framesPerPacket != 1) return noSoundDescription;
    // The product is taken in 64 bits so that large counts can't wrap. Two channels of 24 bits
    // give 6: packets of 6 bytes are marked as packed even if the caller didn't say so, while
    // packets of 8 are left as they are.
    const std::uint64_t packedSize = std::uint64_t{p.channelCount} * p.bitsPerChannel / 8;
    if (p.bitsPerChannel % 8 == 0 && p.bytesPerPacket == packedSize) p.formatFlags |= audioIsPacked;
  }
  const bool isVersion1 = highestVersion == 1 && fitsVersion1(p);
  // `isExact` only matters together with a highest version of 1; otherwise version 2 steps in.
  if (highestVersion == 1 && isExact && !isVersion1) return noSoundDescription;
  const OSErr error = isVersion1 ? makeVersion1(p, description) : makeVersion2(p, description);
  if (error != noErr) {
    // makeVersion1 may have made the handle before its extension failed, so it is disposed of
    // here.
    if (*description) QRMemDisposeHandle(reinterpret_cast<Handle>(*description));
    *description = nullptr;
  }
  return error;
}
