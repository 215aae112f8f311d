// Finds devices by their numbers. Devices and streams share the numbers, and none comes back.
#pragma once

#include "host/sonivar/devices.h"

class AudioDeviceRegistry {
 public:
  static AudioDeviceRegistry& get();

  std::vector<AudioDeviceID> all();
  AudioDeviceID defaultDevice();
  // False when there is no such device.
  bool setDefaultDevice(AudioDeviceID device);
  std::shared_ptr<AudioOutput> find(AudioDeviceID device);
  // The stream lives as long as the device.
  std::shared_ptr<AudioOutput> findStream(AudioStreamID stream, AudioStream** found);

  AudioDeviceID add(const AudioDeviceSetup& setup, AudioDriver* driver);
  void remove(AudioDeviceID device);

 private:
  Mutex mutex_;
  std::vector<std::shared_ptr<AudioOutput>> devices_ GUARDED_BY(mutex_);
  AudioDeviceID lastID_ GUARDED_BY(mutex_) = 0, default_ GUARDED_BY(mutex_) = 0;
};
