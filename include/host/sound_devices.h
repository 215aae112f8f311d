// Devices that play sound: which there are, what they can do, and how they get their samples.
//
// All calls may be made on any thread. They answer 0 or a four-character code: '!dev' and '!str' for a device
// or stream that is not there (any more), 'who?' for a property that is not known or cannot be set, '!siz'
// for a wrong size, '!dat' for a value that the device cannot have.
#pragma once

#include "host/audio_buffers.h"
#include "host/audio_formats.h"
#include "host/mirel/string.h"

// 0 stands for none.
using AudioDeviceID = std::uint32_t;
using AudioStreamID = std::uint32_t;

enum AudioDeviceError : std::int32_t {
  noSuchAudioDevice = '!dev',
  noSuchAudioStream = '!str',
  unknownDeviceProperty = 'who?',
  badDevicePropertySize = '!siz',
  unsupportedDeviceValue = '!dat',
};

// --- Properties. `size` is the room for the value and receives its size.

// Asks a question whose answer depends on a value: where that lies, and where the answer goes.
struct AudioValueTranslation {
  const void* input;
  std::uint32_t inputSize;
  void* output;
  std::uint32_t outputSize;
};

// Of all devices together:
//   'dev#'  every AudioDeviceID
//   'dOut'  the AudioDeviceID that plays unless another one is asked for; can be set
//   'duid'  an AudioValueTranslation from a device's name (MRStringRef) to its AudioDeviceID
std::int32_t AudioHardwareGetProperty(OSType property, std::uint32_t* size, void* value);
std::int32_t AudioHardwareSetProperty(OSType property, std::uint32_t size, const void* value);

// Of one device. Channel 0 is the whole device; there are no devices for input.
//   'uid '  the name by which programs remember it, and 'lnam' that for users: each a new MRStringRef
//   'stm#'  every AudioStreamID
//   'nsrt'  samples a second, a double; can be set
//   'sfmt'  what it asks for, an AudioStreamBasicDescription: interleaved native floats
//   'goin'  whether it runs, a std::uint32_t; a real one needs a moment from its start on
std::int32_t AudioDeviceGetPropertyInfo(AudioDeviceID device, std::uint32_t channel, bool isInput,
                                        OSType property, std::uint32_t* size, bool* isWritable);
std::int32_t AudioDeviceGetProperty(AudioDeviceID device, std::uint32_t channel, bool isInput,
                                    OSType property, std::uint32_t* size, void* value);
std::int32_t AudioDeviceSetProperty(AudioDeviceID device, std::uint32_t channel, bool isInput,
                                    OSType property, std::uint32_t size, const void* value);

struct AudioValueRange {
  double least, most;
};
struct AudioStreamRangedDescription {
  AudioStreamBasicDescription format;
  AudioValueRange sampleRates;
};
static_assert(sizeof(AudioStreamRangedDescription) == 56);

// Of one stream of a device:
//   'schn'  its first channel in the device, from 1; a std::uint32_t
//   'pft '  what goes over the wire, an AudioStreamBasicDescription; can be set to one of
//   'pfta'  all that are possible, AudioStreamRangedDescriptions
std::int32_t AudioStreamGetPropertyInfo(AudioStreamID stream, std::uint32_t channel, OSType property,
                                        std::uint32_t* size, bool* isWritable);
std::int32_t AudioStreamGetProperty(AudioStreamID stream, std::uint32_t channel, OSType property,
                                    std::uint32_t* size, void* value);
std::int32_t AudioStreamSetProperty(AudioStreamID stream, std::uint32_t channel, OSType property,
                                    std::uint32_t size, const void* value);

// --- Playing

// Adds sound to what the buffer holds already. `time` says which sample of the device comes first, and when
// it is heard, in microseconds of the host's clock. This runs on the device's thread: it must not wait.
using AudioDeviceProcedure = void (*)(Word refCon, const AudioTimeStamp* time, std::uint32_t frames,
                                      AudioBufferList* buffers);
// The device runs while it has any procedure. One that is given twice counts once.
std::int32_t AudioDeviceStart(AudioDeviceID device, AudioDeviceProcedure procedure, Word refCon);
// When this returns, the procedure does not run any more. The device's own thread must not call it.
std::int32_t AudioDeviceStop(AudioDeviceID device, AudioDeviceProcedure procedure, Word refCon);

// A stream whose format on the wire is compressed takes whole frames instead of samples. The procedure writes
// the next one, at most `*size` bytes, and says how many; 0 for none. Without a procedure the stream is
// silent; a change returns when the old one does not run any more.
using AudioFrameProcedure = void (*)(Word refCon, const AudioTimeStamp* time, void* frame,
                                     std::uint32_t* size);
std::int32_t AudioStreamSetFrameProcedure(AudioStreamID stream, AudioFrameProcedure procedure, Word refCon);

// --- Devices that come, go and change

// Called after a device has come or gone or got another sample rate, or another one plays by default, on the
// thread that caused it.
using AudioHardwareListener = void (*)(Word refCon);
void AudioHardwareAddListener(AudioHardwareListener listener, Word refCon);
// When this returns, the listener does not run any more, except on this thread.
void AudioHardwareRemoveListener(AudioHardwareListener listener, Word refCon);
