/*
 * Asks the host for the default output device, then for its name, which the caller must release;
 * NULL on failure.
 */
#include "movie/audio_devices.h"

#include "host/sound_devices.h"

MRStringRef copyDefaultOutputDeviceUID() {
  AudioDeviceID device = 0;
  std::uint32_t size = sizeof device;
  if (AudioHardwareGetProperty('dOut', &size, &device) != 0) device = 0;
  MRStringRef name = nullptr;
  size = sizeof name;
  return AudioDeviceGetProperty(device, 0, false, 'uid ', &size, &name) == 0 ? name : nullptr;
}
