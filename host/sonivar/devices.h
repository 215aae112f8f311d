// What the host knows of each output device.
#pragma once

#include <memory>

#include "host/mutex.h"
#include "host/published.h"
#include "host/sound_drivers.h"

struct AudioPlayer {
  AudioDeviceProcedure procedure;
  Word refCon;
  bool operator==(const AudioPlayer&) const = default;
};

struct AudioFrameSource {
  AudioFrameProcedure procedure;
  Word refCon;
};

struct AudioStream {
  AudioStreamID id;
  AudioStreamSetup setup;
  std::uint32_t firstChannel;  // from 0
  std::atomic<bool> isCompressed = false;
  Published<AudioFrameSource> frames;
  // Of the device's thread.
  double nextFrame = 0;
};

struct AudioOutput {
  AudioDeviceID id;
  AudioDeviceSetup setup;
  AudioDriver* driver;
  std::uint32_t channels = 0;
  std::vector<std::unique_ptr<AudioStream>> streams;
  std::atomic<double> sampleRate;

  Mutex changing;  // held while the driver is called
  bool isGone GUARDED_BY(changing) = false;
  std::vector<AudioPlayer> players GUARDED_BY(changing);
  Published<std::vector<AudioPlayer>> playing;  // the same for the device's thread
  // To stop must always be possible: so there is a list for the end of each player, with room for all.
  std::vector<std::unique_ptr<std::vector<AudioPlayer>>> listsForEnds GUARDED_BY(changing);

  AudioStreamBasicDescription format() const;
};

// Tells all who listen to the hardware. No lock may be held.
void tellOfAudioHardware();

// NULL for one that is not there.
std::shared_ptr<AudioOutput> findAudioDevice(AudioDeviceID device);
