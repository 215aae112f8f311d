// Sending a movie's AC-3 sound to a device that decodes it.
#pragma once

#include "host/sound_devices.h"
#include "kinemo/types.h"

// Sets one of the movie properties 'ac3p', 'ac3m', 'ac3l', 'ac3d' and 'AC3E' of class 'audi'.
[[nodiscard]] OSErr setAC3Property(Movie movie, OSType property, const void* value);

// Both answer 0, an error number or a code of the host's audio services.

// Finds the stream of a device that takes AC-3; `stream` may be NULL. '!dat' when there is none.
std::int32_t validateAudioDeviceForAC3PlayThrough(MRStringRef device, AudioStreamID* stream);
// Lets two channels of the movie's device carry the frames.
std::int32_t configureAudioDeviceForAC3PlayThrough(Movie movie);
