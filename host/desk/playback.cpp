#include "host/desk/playback.h"

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <utility>
#include <vector>

#include "host/clock.h"
#include "host/desk/library.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/system.h"
#include "host/system/waiting.h"

// It runs only while there is something to do. Ending a playback asks for no memory, so that it is always
// possible.
//
// To open a device takes a tenth of a second. So it stays open for a while when a film stops, unless somebody
// wants another one.
class SoundThread {
 public:
  static SoundThread& get() {
    static Lasting<SoundThread> only;
    return *only;
  }

  void add(Playback* playback) {
    const Lock lock(mutex_);
    all_.push_back({playback});
    wake();
  }
  void end(const Playback* playback) {
    const Lock lock(mutex_);
    const auto ended = std::ranges::find(all_, playback, &Entry::playback);
    if (ended != all_.end()) {
      ended->isEnded = true;
      ended->closesAt = timeAfter(3);
    }
    wake();
  }
  // One that has ended and is still open, or NULL.
  Playback* takeBack(const std::string& name, const SDL_AudioSpec& wanted) {
    const Lock lock(mutex_);
    const auto found = std::ranges::find_if(all_, [&](const Entry& each) {
      const Playback& playback = *each.playback;
      return each.isEnded && playback.device_ && !playback.isLost() && playback.name_ == name &&
             playback.wanted_.freq == wanted.freq && playback.wanted_.channels == wanted.channels;
    });
    if (found == all_.end()) return nullptr;
    found->isEnded = false;
    return found->playback;
  }
  void add(void (*task)()) {
    const Lock lock(mutex_);
    task_ = task;
    wake();
  }

 private:
  struct Entry {
    Playback* playback;
    bool isOpened = false, isEnded = false;
    std::uint64_t closesAt = never;
  };

  // Without a thread the work waits for the next one.
  void wake() REQUIRES(mutex_) {
    hasNews_ = true;
    changed_.notify_all();
    if (isRunning_) return;
    isRunning_ =
        StartServiceThread([](Word thread) { thread.to<SoundThread*>()->run(); }, this,
                           [](Word thread) { new (thread.to<SoundThread*>()) SoundThread; }) == noErr;
  }

  void run() {
    ClockWait wait(mutex_, changed_);
    Lock lock(mutex_);
    do {
      while (const std::function<void()> work = nextWork()) {
        lock.unlock();
        withoutExceptions(work);
        lock.lock();
      }
      hasNews_ = false;
    } while (waitForNews(wait, lock));
    isRunning_ = false;
  }

  // False when nothing is left to be closed.
  bool waitForNews(ClockWait& wait, Lock<std::mutex>& lock) REQUIRES(mutex_) {
    std::uint64_t next = never;
    for (const Entry& each : all_) {
      if (each.isEnded) next = std::min(next, each.closesAt);
    }
    if (next == never) return false;
    wait.until(lock.toWait(), next, [&] {
      mutex_.isHeld();
      return hasNews_;
    });
    return true;
  }

  // Old ones come first: many a device can be open only once.
  std::function<void()> nextWork() REQUIRES(mutex_) {
    const bool isWanted = task_ || !std::ranges::all_of(all_, &Entry::isOpened);
    const std::uint64_t now = HostNanoseconds();
    const auto next = std::ranges::find_if(all_, [&](const Entry& each) {
      return each.isEnded ? isWanted || each.closesAt <= now : !each.isOpened;
    });
    if (next == all_.end()) return std::exchange(task_, nullptr);
    Playback* const playback = next->playback;
    if (!next->isEnded) {
      next->isOpened = true;
      return [playback] { playback->open(); };
    }
    all_.erase(next);
    return [playback] { close(playback); };
  }

  // A sound that breaks off clicks. A device that stands still is not waited for.
  static void close(Playback* playback) {
    for (int left = 80; playback->device_ && !playback->isQuiet_ && left > 0; --left) SDL_Delay(5);
    if (playback->device_) SDL_CloseAudioDevice(playback->device_);
    delete playback;
  }

  Mutex mutex_;
  std::condition_variable changed_;
  bool hasNews_ GUARDED_BY(mutex_) = false;
  std::vector<Entry> all_ GUARDED_BY(mutex_);
  void (*task_)() GUARDED_BY(mutex_) = nullptr;
  bool isRunning_ GUARDED_BY(mutex_) = false;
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
  auto target = std::make_unique<Target>(output);
  if (Playback* const open = SoundThread::get().takeBack(name, wanted)) {
    open->hasBegun_ = false;
    open->target_.replace(std::move(target));
    return open;
  }
  std::unique_ptr<Playback> made(new Playback(output, name, wanted, played));
  SoundThread::get().add(made.get());
  return made.release();
}

void Playback::end() {
  isQuiet_ = false;
  target_.replace(nullptr);
  SoundThread::get().end(this);
}

// One that cannot be opened any more is silent.
void Playback::open() {
  device_ = openSoundDevice(name_, wanted_);
  if (device_) SDL_PauseAudioDevice(device_, 0);
  if (!device_) hasBegun_ = true;
}

void Playback::fadeOut(float* samples, std::uint32_t frames) {
  constexpr float shrinking = 0.97f;
  for (std::uint32_t i = 0; i < frames; ++i) {
    for (std::size_t channel = 0; channel < wanted_.channels; ++channel)
      *samples++ = last_[channel] *= shrinking;
  }
  isQuiet_ = true;
}

// What is filled now is heard when the block before it has been played, or at once when there is none any more.
// A device that asks a little late has not run dry.
void Playback::fill(void* reference, Uint8* bytes, int size) {
  auto& playback = *static_cast<Playback*>(reference);
  const SDL_AudioSpec& format = playback.wanted_;
  const auto frames = static_cast<std::uint32_t>(size) / (4 * format.channels);
  auto* const samples = reinterpret_cast<float*>(bytes);
  AudioTimeStamp time{};
  Microseconds(&time.hostTime);
  const std::uint64_t length = frames * std::uint64_t{1000000} / static_cast<std::uint64_t>(format.freq);
  if (time.hostTime < playback.heardUntil_ + length / 4) time.hostTime += length;
  playback.heardUntil_ = time.hostTime + length;
  const Published<Target>::Reading target(playback.target_);
  if (!target) return playback.fadeOut(samples, frames);
  time.sampleTime = static_cast<double>(*playback.played_);
  time.flags = sampleTimeIsValid | hostTimeIsValid;
  RenderAudio(target->output, time, frames, samples);
  std::copy_n(samples + std::size_t{frames - 1} * format.channels, format.channels, playback.last_.begin());
  *playback.played_ += frames;
  playback.hasBegun_ = true;
}

void doOnSoundThread(void (*task)()) { SoundThread::get().add(task); }
