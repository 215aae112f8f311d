// For whoever brings devices: the host's simulated ones, and plug-ins that reach real ones.
#pragma once

#include <string>
#include <vector>

#include "host/sound_devices.h"

struct AudioStreamSetup {
  std::uint32_t channels;
  // What can go over its wire besides samples; 0 for nothing. 'ac-3' has 1536 samples in a frame.
  OSType compressedFormat = 0;
};

struct AudioDeviceSetup {
  std::string identifier, name;  // UTF-8; the first names the device also after a restart
  double sampleRate;
  std::vector<AudioStreamSetup> streams;  // their channels are the device's, in this order
};

// A device as its driver sees it.
struct AudioOutput;

// What the host asks of a driver. Each call is made by one thread at a time, and never by that of the device.
class AudioDriver {
 public:
  virtual ~AudioDriver() = default;
  // From now on the driver's thread calls RenderAudio().
  virtual void start(AudioOutput* output) = 0;
  // When this returns, it does not call any more.
  virtual void stop() = 0;
  // Whether it has begun to call since the start, or is not worth waiting for.
  virtual bool isRunning() { return true; }
  // Answers whether it can run at that rate. The device stands still meanwhile.
  virtual bool setSampleRate(double) { return false; }
  // A frame for the wire of one of its streams, from 0, in place of samples.
  virtual void writeFrame(std::uint32_t /*stream*/, const void* /*bytes*/, std::uint32_t /*size*/) {}
};

// The driver has to live until the device was removed.
AudioDeviceID AddAudioDevice(const AudioDeviceSetup& setup, AudioDriver* driver);
// As if it were unplugged. Whoever played on it hears of that before this returns.
void RemoveAudioDevice(AudioDeviceID device);

// Fills interleaved samples, with silence where nobody plays. Only the device's thread calls this, while it
// is started, and waits for nothing in it. `time` holds the number of the first sample, which goes on from call to
// call, and when it is heard, in microseconds of the host's clock; without hostTimeIsValid that is now.
void RenderAudio(AudioOutput* output, const AudioTimeStamp& time, std::uint32_t frames, float* samples);
