// What a run of sound samples is: how it is compressed, how fast it runs, and how many channels it has.
// Plug-ins decode it: host/sound_codecs.h.
#pragma once

#include "host/audio_formats.h"
#include "kinemo/types.h"

// As it lies in a movie file: a fixed part that depends on the version, then extensions, which are atoms.
// This much is common to all versions, and is all of version 0.
struct SoundDescription {
  Big<std::int32_t> size;  // of all, in bytes
  Big<OSType> format;
  std::uint8_t reserved[6];
  Big<std::int16_t> dataRefIndex;
  Big<std::int16_t> version, revision;
  Big<OSType> vendor;
  Big<std::int16_t> channelCount, sampleSize;  // in bits
  Big<std::int16_t> compressionID;             // -2: the sizes of packets vary
  Big<std::int16_t> packetSize;
  Big<std::uint32_t> sampleRate;  // 16.16, without a sign
};
static_assert(sizeof(SoundDescription) == 36 && alignof(SoundDescription) == 1);
using SoundDescriptionHandle = SoundDescription**;

struct SoundDescriptionV1 : SoundDescription {
  Big<std::uint32_t> samplesPerPacket;
  Big<std::uint32_t> bytesPerPacket;  // of one channel
  Big<std::uint32_t> bytesPerFrame, bytesPerSample;
};
static_assert(sizeof(SoundDescriptionV1) == 52);

// Holds any format; the fields of version 0 have fixed values.
struct SoundDescriptionV2 : SoundDescription {
  Big<std::uint32_t> sizeOfFixedPart;
  Big<double> exactSampleRate;
  Big<std::uint32_t> exactChannelCount;
  Big<std::uint32_t> always7F000000;
  Big<std::uint32_t> bitsPerChannel, formatFlags, bytesPerPacket, framesPerPacket;
};
static_assert(sizeof(SoundDescriptionV2) == 72);

// --- Extensions. noSoundDescription is answered for a description that is none, damagedFrame when its
// extensions are damaged, and noSuchExtension when there is none of the type.

extern "C" {

// The extension's contents as a new handle.
OSErr GetSoundDescriptionExtension(SoundDescriptionHandle description, Handle* extension, OSType type);
// Takes the place of an extension of the same type. A description of version 0 becomes one of version 1.
OSErr AddSoundDescriptionExtension(SoundDescriptionHandle description, Handle extension, OSType type);
// No error when there is none.
OSErr RemoveSoundDescriptionExtension(SoundDescriptionHandle description, OSType type);

// An extension that a UUID names. The contents begin with the UUID's 16 bytes.
OSErr GetUUIDSoundDescriptionExtension(SoundDescriptionHandle description, Handle* extension, MRUUIDRef uuid);

// What the elementary stream descriptor of MPEG-4 sound says about the stream.
OSErr GetMP4ASBDfromESDS(std::uint32_t size, const void* descriptor, AudioStreamBasicDescription* format);

}  // extern "C"

// --- What a description means, whatever its version. Uncompressed sound is always 'lpcm' here; for its flags
// see AudioFormatFlags.

struct __attribute__((packed, aligned(4))) SoundBasicProperties {
  OSType format;
  double sampleRate;
  std::uint32_t channelCount, bitsPerChannel, formatFlags;
  std::uint32_t bytesPerPacket, framesPerPacket;  // 0 when they vary or nobody knows
};
static_assert(sizeof(SoundBasicProperties) == 32);

extern "C" {

// Makes a description. `version` is 'mvlo' for the lowest one that can hold the format, 'mvny' for any,
// 'mvv1' or 'mvv2'. Layout and cookie may be NULL.
OSErr KMSoundDescriptionCreate(const AudioStreamBasicDescription* format, const AudioChannelLayout* layout,
                               std::uint32_t layoutSize, const void* magicCookie,
                               std::uint32_t magicCookieSize, OSType version,
                               SoundDescriptionHandle* description);
// A new description of another version, with the same extensions. Both versions are as above.
OSErr KMSoundDescriptionConvert(OSType fromVersion, SoundDescriptionHandle from, OSType toVersion,
                                SoundDescriptionHandle* to);

// Converts between all forms that tell about a sound format. Input and output are the addresses of values of
// these kinds:
//   'asbd'                           an AudioStreamBasicDescription
//   'qsbp'                           SoundBasicProperties
//   'sdny' 'sdlo' 'sdv1' 'sdv2'      a SoundDescriptionHandle: any version, the lowest possible, 1 or 2
//   and for the output alone
//   'mgck'                           a Handle, the codec's settings
//   'chan'                           an existing Handle that receives the channel layout
//   'sdtx' 'smtx' 'sgti' 'sgto'      an MRStringRef, a text for users
// `outputSize` is the room for the output and receives the size that was written or, with paramErr, is
// needed.
OSErr KMConvertSoundDescription(const void* input, void* output, OSType inputKind, OSType outputKind,
                                std::uint32_t inputSize, std::uint32_t* outputSize);

// Fills in the sizes of packets, and asks the decompressor when they do not follow from the rest. `settings`
// are the contents of the extension 'wave', or NULL.
OSErr KMGetAudioPacketInfo(SoundBasicProperties* properties, Handle settings);

// Properties of class 'sdes':
//   'asbd'                   the format, an AudioStreamBasicDescription
//   'bsd ' 'pbsd' 'prsd'     what decoders make of it: the best, the best that is installed, and the best one
//                            with the rate and channel count that the buffer asks for (0: any)
//   'brat'                   bits a second, a std::uint32_t
//   'clay' 'kuki'            the AudioChannelLayout and the codec's settings; these two can be set
// and texts for users, each a new MRStringRef: of class 'sdes' 'sdtx' 'smtx' 'text' 'sgti' 'sgto', and of
// class 'audi' 'fstr' (format), 'lstr' (channels), 'sstr' (sample size), 'rstr' (rate), 'bstr' (bit rate) and
// 'asum' (all in one line).
OSErr KMSoundDescriptionGetPropertyInfo(SoundDescriptionHandle description, OSType propertyClass,
                                        OSType property, OSType* type, std::uint32_t* size,
                                        std::uint32_t* flags);
OSErr KMSoundDescriptionGetProperty(SoundDescriptionHandle description, OSType propertyClass, OSType property,
                                    std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr KMSoundDescriptionSetProperty(SoundDescriptionHandle description, OSType propertyClass, OSType property,
                                    std::uint32_t size, const void* value);

}  // extern "C"
