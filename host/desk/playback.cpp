#include "host/desk/playback.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "host/clock.h"
#include "host/desk/library.h"
#include "host/lasting.h"
#include "host/system.h"

// It runs only while there is something to do. Ending a playback asks for no memory, so that it is always
// possible.
class SoundThread {
 public:
  static SoundThread& get() {
    static Lasting<SoundThread> only;
    return *only;
  }

  void add(Playback* playback) {
    const std::lock_guard lock(mutex_);
    all_.push_back(playback);
    wake();
  }
  void end(Playback* playback) {
    const std::lock_guard lock(mutex_);
    playback->isEnded_ = true;
    wake();
  }
  void add(void (*task)()) {
    const std::lock_guard lock(mutex_);
    task_ = task;
    wake();
  }

 private:
  // Without a thread the work waits for the next one.
  void wake() {
    if (isRunning_) return;
    isRunning_ =
        StartServiceThread([](Word thread) { thread.to<SoundThread*>()->run(); }, this,
                           [](Word thread) { new (thread.to<SoundThread*>()) SoundThread; }) == noErr;
  }

  void run() {
    std::unique_lock lock(mutex_);
    while (workOnPlayback(lock) || doTask(lock)) {
    }
    isRunning_ = false;
  }

  // Old ones come first: many a device can be open only once.
  bool workOnPlayback(std::unique_lock<std::mutex>& lock) {
    const auto next =
        std::ranges::find_if(all_, [](const Playback* each) { return each->isEnded_ || !each->isOpened_; });
    if (next == all_.end()) return false;
    Playback* const playback = *next;
    const bool isEnded = playback->isEnded_;
    if (isEnded) all_.erase(next);
    playback->isOpened_ = true;
    lock.unlock();
    if (!isEnded) {
      playback->open();
    } else {
      // A sound that breaks off clicks. A device that stands still is not waited for.
      for (int left = 80; playback->device_ && !playback->isQuiet_ && left > 0; --left) SDL_Delay(5);
      if (playback->device_) SDL_CloseAudioDevice(playback->device_);
      delete playback;
    }
    lock.lock();
    return true;
  }

  bool doTask(std::unique_lock<std::mutex>& lock) {
    const auto task = std::exchange(task_, nullptr);
    if (!task) return false;
    lock.unlock();
    withoutExceptions(task);
    lock.lock();
    return true;
  }

  std::mutex mutex_;
  std::vector<Playback*> all_;
  void (*task_)() = nullptr;
  bool isRunning_ = false;
};

SDL_AudioDeviceID openSoundDevice(const std::string& name, const SDL_AudioSpec& wanted) {
  const SignalsBlocked blocked;
  return SDL_OpenAudioDevice(name.empty() ? nullptr : name.c_str(), 0, &wanted, nullptr, 0);
}

Playback::Playback(AudioOutput* output, const std::string& name, const SDL_AudioSpec& wanted,
                   std::uint64_t* played)
    : target_(std::make_unique<Target>(output)), name_(name), wanted_(wanted), played_(played) {
  wanted_.callback = fill;
  wanted_.userdata = this;
}

Playback* Playback::start(AudioOutput* output, const std::string& name, const SDL_AudioSpec& wanted,
                          std::uint64_t* played) {
  std::unique_ptr<Playback> made(new Playback(output, name, wanted, played));
  SoundThread::get().add(made.get());
  return made.release();
}

void Playback::end() {
  target_.replace(nullptr);
  SoundThread::get().end(this);
}

// One that cannot be opened any more is silent.
void Playback::open() {
  device_ = openSoundDevice(name_, wanted_);
  if (device_) SDL_PauseAudioDevice(device_, 0);
}

void Playback::fadeOut(float* samples, std::uint32_t frames) {
  constexpr float shrinking = 0.97f;
  for (std::uint32_t i = 0; i < frames; ++i) {
    for (std::size_t channel = 0; channel < wanted_.channels; ++channel)
      *samples++ = last_[channel] *= shrinking;
  }
  isQuiet_ = true;
}

// What is filled now is heard when the block before it has been played.
void Playback::fill(void* reference, Uint8* bytes, int size) {
  auto& playback = *static_cast<Playback*>(reference);
  const SDL_AudioSpec& format = playback.wanted_;
  const auto frames = static_cast<std::uint32_t>(size) / (4 * format.channels);
  auto* const samples = reinterpret_cast<float*>(bytes);
  const Published<Target>::Reading target(playback.target_);
  if (!target) return playback.fadeOut(samples, frames);
  AudioTimeStamp time{};
  Microseconds(&time.hostTime);
  time.hostTime += frames * std::uint64_t{1000000} / static_cast<std::uint64_t>(format.freq);
  time.sampleTime = static_cast<double>(*playback.played_);
  time.flags = sampleTimeIsValid | hostTimeIsValid;
  RenderAudio(target->output, time, frames, samples);
  std::copy_n(samples + std::size_t{frames - 1} * format.channels, format.channels, playback.last_.begin());
  *playback.played_ += frames;
}

void doOnSoundThread(void (*task)()) { SoundThread::get().add(task); }
