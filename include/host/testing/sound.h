// Sound devices without sound. One is always there and plays by default unless there is a real one. They run
// on the host's clock, exactly, and take each sample when its time has come.
#pragma once

#include "host/sound_drivers.h"

// Adds a device that also writes what it plays into a WAVE file, as floats; NULL for no file.
AudioDeviceID AddSimulatedDevice(const AudioDeviceSetup& setup, const char* path);
// Unplugs it. Its file is complete then.
void RemoveSimulatedDevice(AudioDeviceID device);

// Returns when a device that runs has taken all sound up to now. The file holds it then.
void WaitForSound(AudioDeviceID device);

// The frames that went over the wire of a stream, from 0, in place of samples.
std::vector<std::string> GetSimulatedFrames(AudioDeviceID device, std::uint32_t stream);
