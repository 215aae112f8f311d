// Codecs for sound: the older decompressors, and converters between formats. Both are plug-ins.
#pragma once

#include "host/audio_buffers.h"
#include "host/audio_formats.h"
#include "host/components.h"

// --- Sound decompressors, components of type 'sdec' with the format as their subtype.

// What they say about their format.
struct SoundCompressionInfo {
  std::int32_t recordSize;
  OSType format;
  std::int16_t compressionID;  // -2: the sizes of packets vary
  std::uint16_t samplesPerPacket, bytesPerPacket, bytesPerFrame, bytesPerSample, reserved;
};
static_assert(sizeof(SoundCompressionInfo) == 20);

// What can be set and read. `value` is an address or, where a number is named, the number itself.
enum SoundInfoSelector : OSType {
  soundInfoSettings = 'wave',     // the contents of the extension of that name
  soundInfoRate = 'cprt',         // a number, 16.16 without a sign
  soundInfoChannels = 'cpct',     // a number
  soundInfoCompression = 'cmfa',  // read: a SoundCompressionInfo
};
inline constexpr std::int16_t soundComponentGetInfoSelector = 0x103, soundComponentSetInfoSelector = 0x104;
inline OSErr SoundComponentGetInfo(ComponentInstance codec, OSType selector, void* value) {
  return static_cast<OSErr>(callComponent<soundComponentGetInfoSelector, Word, Word>(codec, selector, value));
}
inline OSErr SoundComponentSetInfo(ComponentInstance codec, OSType selector, Word value) {
  return static_cast<OSErr>(callComponent<soundComponentSetInfoSelector, Word, Word>(codec, selector, value));
}

// --- Converters. Between two forms of 'lpcm' the host converts by itself: numbers of any size, rates, and
// channels. From another format it takes a decoder, a component of type 'adec' with the compressed format as
// its subtype. An encoder ('aenc') only tells about itself: nothing is converted to other formats here. All
// calls answer 0 or a four-character code; 'fmt?' when the format is not known.

struct AudioConverter;
std::int32_t AudioConverterNew(const AudioStreamBasicDescription* from, const AudioStreamBasicDescription* to,
                               AudioConverter** converter);
void AudioConverterDispose(AudioConverter* converter);

// Forgets what went in so far: the next sample begins a new stream.
std::int32_t AudioConverterReset(AudioConverter* converter);

struct AudioStreamPacketDescription {
  std::int64_t start;
  std::uint32_t variableFrames, size;
};

// Hands the converter what goes in: sets `*packets` and lets the buffers point to the data, which stays until
// the next call. 0 packets end the stream. An error ends the call that needs them. A decoder is given one
// packet at a time, as long as its buffer.
using AudioConverterInputProcedure = std::int32_t (*)(AudioConverter* converter, std::uint32_t* packets,
                                                      AudioBufferList* data,
                                                      AudioStreamPacketDescription** descriptions,
                                                      Word refCon);
// Fills the buffers. `*packets` says how many are wanted, and then how many came: fewer only at the end of
// the stream, or before an error. The sizes of the buffers become those of what they hold.
std::int32_t AudioConverterFillComplexBuffer(AudioConverter* converter, AudioConverterInputProcedure input,
                                             Word refCon, std::uint32_t* packets, AudioBufferList* output,
                                             AudioStreamPacketDescription* descriptions);

// 'icl ' and 'ocl ' are the AudioChannelLayout of what goes in and comes out. A codec says what else there
// is: 'brat' bits a second, 'cmgc' and 'dmgc' the settings of an encoder and a decoder.
std::int32_t AudioConverterGetProperty(AudioConverter* converter, OSType property, std::uint32_t* size,
                                       void* value);
std::int32_t AudioConverterSetProperty(AudioConverter* converter, OSType property, std::uint32_t size,
                                       const void* value);

// What a codec gets for the calls above, in this order: the formats, settings ('dmgc'), then packets. It
// answers the same codes. A decoder makes interleaved native floats, in the rate and the channels of its
// format, which come in the order of the bits of a layout (host/audio_formats.h): left, right, centre, low
// frequencies, surround. Whatever else a client wants is made of them.
enum : std::int16_t {
  audioCodecInitializeSelector = 1,   // *from, *to
  audioCodecGetPropertySelector = 2,  // property, &size, *value
  audioCodecSetPropertySelector = 3,  // property, size, *value
  // A decoder needs this one: *packet, its size, *samples, &the size there: first the room, then what came.
  audioCodecDecodeSelector = 4,
  audioCodecResetSelector = 5,  // the next packet follows none
};
