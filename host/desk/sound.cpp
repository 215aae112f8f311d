#include "host/desk/sound.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "host/clock.h"
#include "host/desk/library.h"
#include "host/lasting.h"
#include "host/sound_drivers.h"
#include "host/system.h"

namespace {

class SoundCard : public AudioDriver {
 public:
  // Without a name it is whatever the machine plays on just now.
  SoundCard(std::string name, const SDL_AudioSpec& preferred) : name_(std::move(name)) {
    wanted_.freq = preferred.freq > 0 ? preferred.freq : 48000;
    wanted_.channels = preferred.channels > 0 ? std::min<Uint8>(preferred.channels, 8) : 2;
    wanted_.format = AUDIO_F32SYS;
    wanted_.samples = 512;
    wanted_.callback = fill;
    wanted_.userdata = this;
  }

  bool canOpen() {
    const SDL_AudioDeviceID device = open();
    if (device) SDL_CloseAudioDevice(device);
    return device != 0;
  }

  void add() {
    const AudioDeviceSetup setup{name_.empty() ? "desk" : "desk." + name_,
                                 name_.empty() ? "Sound Output" : name_,
                                 static_cast<double>(wanted_.freq),
                                 {{wanted_.channels}}};
    id_ = AddAudioDevice(setup, this);
  }
  AudioDeviceID id() const { return id_; }

  // One that cannot be opened any more is silent.
  void start(AudioOutput* output) override {
    output_ = output;
    device_ = open();
    if (device_) SDL_PauseAudioDevice(device_, 0);
  }
  void stop() override {
    if (const SDL_AudioDeviceID device = device_.exchange(0)) SDL_CloseAudioDevice(device);
  }
  bool setSampleRate(double rate) override {
    if (!(rate >= 8000 && rate <= 192000)) return false;
    wanted_.freq = static_cast<int>(rate);
    return true;
  }

  bool isOpenAs(SDL_AudioDeviceID device) const { return device != 0 && device_ == device; }

 private:
  SDL_AudioDeviceID open() {
    const SignalsBlocked blocked;
    return SDL_OpenAudioDevice(name_.empty() ? nullptr : name_.c_str(), 0, &wanted_, nullptr, 0);
  }

  // What is filled now is heard when the block before it has been played.
  static void fill(void* reference, Uint8* bytes, int size) {
    auto& card = *static_cast<SoundCard*>(reference);
    const auto frames = static_cast<std::uint32_t>(size) / (4 * card.wanted_.channels);
    AudioTimeStamp time{};
    Microseconds(&time.hostTime);
    time.hostTime += frames * std::uint64_t{1000000} / static_cast<std::uint64_t>(card.wanted_.freq);
    time.sampleTime = static_cast<double>(card.played_);
    time.flags = sampleTimeIsValid | hostTimeIsValid;
    RenderAudio(card.output_, time, frames, reinterpret_cast<float*>(bytes));
    card.played_ += frames;
  }

  const std::string name_;
  SDL_AudioSpec wanted_{};
  AudioDeviceID id_ = 0;
  AudioOutput* output_ = nullptr;
  std::atomic<SDL_AudioDeviceID> device_ = 0;
  std::uint64_t played_ = 0;
};

// They belong to the process.
std::vector<SoundCard*>& cards() {
  static Lasting<std::vector<SoundCard*>> all;
  return *all;
}

// SDL tells this on the device's own thread, which must not be the one that ends the device.
int SDLCALL watch(void*, SDL_Event* event) {
  if (event->type != SDL_AUDIODEVICEREMOVED || event->adevice.iscapture) return 0;
  for (SoundCard* each : cards()) {
    if (!each->isOpenAs(event->adevice.which)) continue;
    StartServiceThread([](Word device) { RemoveAudioDevice(device.to<AudioDeviceID>()); }, each->id());
  }
  return 0;
}

}  // namespace

void addSoundDevices() {
  // ALSA complains aloud where there is no card; a sound server may be there all the same.
  std::error_code error;
  if (!std::getenv("SDL_AUDIODRIVER") && !std::filesystem::exists("/dev/snd", error))
    SDL_SetHint(SDL_HINT_AUDIODRIVER, "pulseaudio");
  const SignalsBlocked blocked;
  if (!startPart(SDL_INIT_AUDIO)) return;
  auto* const usual = new SoundCard("", {});
  if (!usual->canOpen()) {
    delete usual;
    return;
  }
  cards().push_back(usual);
  for (int i = 0; i < SDL_GetNumAudioDevices(0); ++i) {
    SDL_AudioSpec preferred{};
    const char* const name = SDL_GetAudioDeviceName(i, 0);
    if (name && SDL_GetAudioDeviceSpec(i, 0, &preferred) == 0)
      cards().push_back(new SoundCard(name, preferred));
  }
  for (SoundCard* each : cards()) each->add();
  const AudioDeviceID device = usual->id();
  AudioHardwareSetProperty('dOut', sizeof device, &device);
  SDL_AddEventWatch(watch, nullptr);
}
