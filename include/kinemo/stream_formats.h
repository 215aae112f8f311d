// Forms of uncompressed sound that parts of the library agree on. Other formats are left as they are, and a
// description may be NULL.
#pragma once

#include "host/audio_formats.h"

extern "C" {

// What is mixed: floats, a buffer for each channel.
bool StreamBasicDescriptionIsCanonical(const AudioStreamBasicDescription* description);
OSErr StreamBasicDescriptionSetCanonical(AudioStreamBasicDescription* description, double sampleRate,
                                         std::uint32_t channels);

// What a movie can hold: interleaved samples of whole bytes.
bool StreamBasicDescriptionIsMovieSafe(const AudioStreamBasicDescription* description);
void StreamBasicDescriptionSetMovieSafe(AudioStreamBasicDescription* description);

// Works out the sizes, and what else was left at 0. Other formats than 'lpcm' keep only their rate and
// channels.
void FillOutBasicDescriptionFieldsCompletely(AudioStreamBasicDescription* description);

// The library's error number for an error of the host's audio services, which are four-character codes. One
// that is not known comes back unchanged.
std::int32_t SonivarErrToHaldenErr(std::int32_t code);

}  // extern "C"
