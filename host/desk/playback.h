// Playing on the machine's sound devices without ever waiting for them: a sound server may not answer for a
// while. All that SDL does with devices happens on the sound thread, one thing after the other.
#pragma once

#include <SDL.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <string>

#include "host/published.h"
#include "host/sound_drivers.h"

// Without a name it is whatever the machine plays on just now.
SDL_AudioDeviceID openSoundDevice(const std::string& name, const SDL_AudioSpec& wanted);

// From a start to the stop that follows, and then until SDL has closed the device.
class Playback {
 public:
  // A device that somebody played on just now goes on, so that this is heard at once. The count of samples goes
  // on from one playback to the next.
  static Playback* start(AudioOutput* output, const std::string& name, const SDL_AudioSpec& wanted,
                         std::uint64_t* played);
  // When this returns, nobody calls the output any more, and the playback is no longer the caller's.
  void end();

  // Whether the device has asked for sound, or never will.
  bool hasBegun() const { return hasBegun_; }
  // Whether the machine has ended the device.
  bool isLost() const { return device_ != 0 && SDL_GetAudioDeviceStatus(device_) == SDL_AUDIO_STOPPED; }

 private:
  friend class SoundThread;
  struct Target {
    explicit Target(AudioOutput* made) : output(made) {}
    AudioOutput* output;
  };

  Playback(AudioOutput* output, const std::string& name, const SDL_AudioSpec& wanted, std::uint64_t* played);
  static void fill(void* playback, Uint8* bytes, int size);
  void open();
  void fadeOut(float* samples, std::uint32_t frames);

  Published<Target> target_;
  const std::string name_;
  SDL_AudioSpec wanted_;
  std::uint64_t* const played_;
  std::atomic<SDL_AudioDeviceID> device_ = 0;
  std::uint64_t heardUntil_ = 0;  // microseconds
  std::array<float, 8> last_{};   // what was heard last on each channel
  std::atomic<bool> hasBegun_ = false, isQuiet_ = false;
};

// Has the sound thread call this soon.
void doOnSoundThread(void (*task)());
