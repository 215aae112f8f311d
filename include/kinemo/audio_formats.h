// Descriptions of sound as files hold them, high byte first, and as the machine does. Both calls of a pair
// convert in place; on a big-endian machine they only check.
#pragma once

#include "host/audio_formats.h"

extern "C" {

// Answer their argument, which may be NULL.
AudioStreamBasicDescription* EndianAudioStreamBasicDescription_NtoB(AudioStreamBasicDescription* description);
AudioStreamBasicDescription* EndianAudioStreamBasicDescription_BtoN(AudioStreamBasicDescription* description);

// `size` is that of the whole layout. One that does not fit into it, or is none, gives badPropertySize and
// stays as it was.
OSErr EndianAudioChannelLayout_NtoB(AudioChannelLayout* layout, std::uint32_t size);
OSErr EndianAudioChannelLayout_BtoN(AudioChannelLayout* layout, std::uint32_t size);

}  // extern "C"
