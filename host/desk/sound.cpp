#include "host/desk/sound.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "host/clock.h"
#include "host/desk/library.h"
#include "host/desk/playback.h"
#include "host/lasting.h"
#include "host/sonivar/devices.h"
#include "host/system.h"

namespace {

AudioDeviceID defaultDevice() {
  AudioDeviceID device = 0;
  std::uint32_t size = sizeof device;
  AudioHardwareGetProperty('dOut', &size, &device);
  return device;
}

// It is kept when the machine's device goes, and serves again when that comes back.
class SoundCard : public AudioDriver {
 public:
  SoundCard(std::string name, const SDL_AudioSpec& preferred, AudioDeviceID standIn)
      : name_(std::move(name)), standIn_(standIn) {
    wanted_.freq = preferred.freq > 0 ? preferred.freq : 48000;
    wanted_.channels = preferred.channels > 0 ? std::min<Uint8>(preferred.channels, 8) : 2;
    wanted_.format = AUDIO_F32SYS;
  }

  const std::string& name() const { return name_; }
  bool isMissed() const { return name_.empty() && wasThere_ && !id_; }

  // False when it has gone: it may be back as soon as the lost device is closed, so look again.
  bool update(const std::vector<std::string>& names) {
    const Playback* const playback = playback_;
    const bool isLost = playback && playback->isLost();
    if (id_ && (isLost || !isThere(names))) {
      remove();
      return false;
    }
    if (!id_ && isThere(names)) add();
    return true;
  }

  // A busy machine may call late. With blocks this long that is not heard.
  void start(AudioOutput* output) override {
    constexpr unsigned blocksPerSecond = 25;
    wanted_.samples =
        static_cast<Uint16>(std::bit_ceil(static_cast<unsigned>(wanted_.freq) / blocksPerSecond));
    Microseconds(&startTime_);
    withoutExceptions([&] { playback_ = Playback::start(output, name_, wanted_, &played_); });
  }
  void stop() override {
    Playback* const playback = playback_.exchange(nullptr);
    if (!playback) return;
    if (playback->hasBegun()) hangs_ = false;
    playback->end();
  }
  // Films wait for it when they start. One that hangs holds up only the first of them, and not for long.
  bool isRunning() override {
    constexpr std::uint64_t longestWait = 500'000;
    const Playback* const playback = playback_;
    if (!playback || playback->hasBegun()) return true;
    std::uint64_t now = 0;
    Microseconds(&now);
    hangs_ = hangs_ || now - startTime_ > longestWait;
    return hangs_;
  }
  bool setSampleRate(double rate) override {
    if (!(rate >= 8000 && rate <= 192000)) return false;
    wanted_.freq = static_cast<int>(rate);
    return true;
  }

 private:
  bool isThere(const std::vector<std::string>& names) const {
    if (!name_.empty()) return std::ranges::find(names, name_) != names.end();
    if (playback_) return true;  // many a device can be open only once
    const SDL_AudioDeviceID device = openSoundDevice(name_, wanted_);
    if (device) SDL_CloseAudioDevice(device);
    return device != 0;
  }

  void add() {
    const AudioDeviceSetup setup{name_.empty() ? "desk" : "desk." + name_,
                                 name_.empty() ? "Sound Output" : name_,
                                 static_cast<double>(wanted_.freq),
                                 {{wanted_.channels}}};
    id_ = AddAudioDevice(setup, this);
    wasThere_ = true;
    if (standIn_ && standIn_ == defaultDevice()) AudioHardwareSetProperty('dOut', sizeof id_, &id_);
  }
  void remove() {
    const bool wasDefault = id_ == defaultDevice();
    RemoveAudioDevice(std::exchange(id_, 0));
    standIn_ = wasDefault ? defaultDevice() : 0;
  }

  const std::string name_;  // without one it is whatever the machine plays on just now
  SDL_AudioSpec wanted_{};
  AudioDeviceID id_ = 0;
  bool wasThere_ = false;
  // Plays by default until this card is there. If the program has chosen another one by then, that stays.
  AudioDeviceID standIn_;
  std::uint64_t played_ = 0;
  std::uint64_t startTime_ = 0;  // microseconds
  bool hangs_ = false;
  std::atomic<Playback*> playback_ = nullptr;  // it goes on the sound thread only
};

// They belong to the process.
std::vector<SoundCard*>& cards() {
  static Lasting<std::vector<SoundCard*>> all;
  return *all;
}

void updateCards();

// SDL tells nobody that a sound server has started again.
void lookAgainSoon() {
  static std::atomic<bool> isWaiting = false;
  if (isWaiting.exchange(true)) return;
  const auto wait = [](Word) {
    SDL_Delay(2000);
    isWaiting = false;
    doOnSoundThread(updateCards);
  };
  if (StartServiceThread(wait, {}, nullptr) != noErr) isWaiting = false;
}

void updateCards() {
  std::vector<std::string> names;
  for (int i = 0; i < SDL_GetNumAudioDevices(0); ++i) {
    SDL_AudioSpec preferred{};
    const char* const name = SDL_GetAudioDeviceName(i, 0);
    if (!name || SDL_GetAudioDeviceSpec(i, 0, &preferred) != 0) continue;
    names.emplace_back(name);
    if (std::ranges::find(cards(), names.back(), &SoundCard::name) == cards().end())
      cards().push_back(new SoundCard(names.back(), preferred, 0));
  }
  for (SoundCard* each : cards()) {
    if (!each->update(names)) doOnSoundThread(updateCards);
    if (each->isMissed()) lookAgainSoon();
  }
}

// SDL tells this on threads that must not touch its devices.
int SDLCALL watch(void*, SDL_Event* event) {
  const bool isChange = event->type == SDL_AUDIODEVICEADDED || event->type == SDL_AUDIODEVICEREMOVED;
  if (isChange && !event->adevice.iscapture) doOnSoundThread(updateCards);
  return 0;
}

// As many loudspeakers as the machine plays on by default, for surround sound.
SDL_AudioSpec usualSpec() {
  SDL_AudioSpec usual{};
#if SDL_VERSION_ATLEAST(2, 24, 0)
  char* name = nullptr;
  SDL_AudioSpec found{};
  if (SDL_GetDefaultAudioInfo(&name, &found, 0) == 0) usual.channels = found.channels;
  SDL_free(name);
#endif
  return usual;
}

}  // namespace

void addSoundDevices() {
  // ALSA complains aloud where there is no card; a sound server may be there all the same.
  std::error_code error;
  if (!std::getenv("SDL_AUDIODRIVER") && !std::filesystem::exists("/dev/snd", error))
    SDL_SetHint(SDL_HINT_AUDIODRIVER, "pulseaudio");
  const SignalsBlocked blocked;
  if (!startPart(SDL_INIT_AUDIO)) return;
  cards().push_back(new SoundCard("", usualSpec(), defaultDevice()));
  updateCards();
  SDL_AddEventWatch(watch, nullptr);
}
