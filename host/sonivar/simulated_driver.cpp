/*
 * Plays the sound of simulated audio devices: at the pace of the host clock it has an output
 * rendered in blocks of up to 512 samples, and may write them to a WAVE file. start() gives the
 * output and begins a run; a service thread in run() compares the samples due with those taken,
 * then renders or sleeps until the next block. stop() and waitForSound() ask for what is due so
 * far and block until it has been rendered. Callers and thread share one mutex and one condition
 * variable. Drivers are kept for the process, so end() just ends the thread and closes the file.
 */
#include "host/sonivar/simulated_driver.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "host/clock.h"
#include "host/errors.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/sonivar/devices.h"
#include "host/sonivar/wave_file.h"
#include "host/system.h"
#include "host/system/waiting.h"

namespace {

constexpr std::uint64_t second = 1'000'000'000;
constexpr std::uint32_t blockSize = 512;

// Its thread begins with the first start and ends when the device is removed. The driver itself belongs to the
// process: somebody may still wait in it then.
class SimulatedDriver : public AudioDriver {
 public:
  SimulatedDriver(double sampleRate, std::uint32_t channels, std::vector<AudioStreamSetup> streams,
                  const char* path)
      : sampleRate_(sampleRate), samples_(std::size_t{blockSize} * channels), frames_(streams.size()) {
    if (path) file_.emplace(path, sampleRate, channels);
  }

  void start(AudioOutput* output) override {
    const Lock lock(mutex_);
    output_ = output;
    startTime_ = HostNanoseconds();
    taken_ = 0;
    // If the thread cannot be started, hasThread_ stays false and the next start tries again;
    // until then takeAll() does not wait.
    if (!hasThread_) {
      hasThread_ = StartServiceThread([](Word driver) { driver.to<SimulatedDriver*>()->run(); }, this,
                                      [](Word driver) { driver.to<SimulatedDriver*>()->renew(); }) == noErr;
    }
    changed_.notify_all();
  }

  // The device has had all sound up to now when it stops.
  void stop() override {
    Lock lock(mutex_);
    // The order matters: what is due is rendered first, then the null output keeps the thread from
    // beginning another block, and the wait lets a block under way finish with the samples and the
    // file. Must not be called from inside the rendering, whose end it awaits.
    takeAll(lock);
    output_ = nullptr;
    changed_.wait(lock.toWait(), [&] {
      mutex_.isHeld();
      return !isRendering_;
    });
    if (file_) file_->flush();
  }

  // Nobody starts it again.
  void end() {
    const Lock lock(mutex_);
    hasEnded_ = true;
    file_.reset();
    changed_.notify_all();
  }

  bool setSampleRate(double rate) override {
    const Lock lock(mutex_);
    // The header of a file holds one rate, so a driver with a file refuses. The negated test
    // refuses NaN too.
    if (file_ || !(rate >= 8000 && rate <= 192000)) return false;
    sampleRate_ = rate;
    return true;
  }

  void writeFrame(std::uint32_t stream, const void* bytes, std::uint32_t size) override {
    const Lock lock(mutex_);
    frames_[stream].emplace_back(static_cast<const char*>(bytes), size);
  }

  void waitForSound() {
    Lock lock(mutex_);
    takeAll(lock);
    if (file_) file_->flush();
  }

  std::vector<std::string> framesOf(std::uint32_t stream) {
    const Lock lock(mutex_);
    return stream < frames_.size() ? frames_[stream] : std::vector<std::string>{};
  }

 private:
  // Samples whose time has come since the start. Whole seconds apart, so that the product stays exact.
  std::uint64_t due(std::uint64_t time) const REQUIRES(mutex_) {
    // For example 1.5 s at 44100 Hz: 44100 for the whole second and 22050 for the rest, 66150 in
    // all. A fraction of a sample is cut off.
    const std::uint64_t passed = time - startTime_, wholeSeconds = passed / second;
    return static_cast<std::uint64_t>(static_cast<double>(wholeSeconds) * sampleRate_ +
                                      static_cast<double>(passed % second) * sampleRate_ / second);
  }
  std::uint64_t timeOf(std::uint64_t sample) const REQUIRES(mutex_) {
    const double seconds = static_cast<double>(sample) / sampleRate_;
    return startTime_ + static_cast<std::uint64_t>(std::llround(seconds * second));
  }

  void takeAll(Lock<std::mutex>& lock) REQUIRES(mutex_) {
    if (!output_ || !hasThread_) return;  // without a thread nobody takes any
    // total_ - taken_ is what earlier runs had, so the target counts over all runs: with total_
    // 10000, taken_ 1000 and 1500 due it is 10500. The maximum keeps a higher target that another
    // thread waits for.
    wanted_ = std::max(wanted_, total_ - taken_ + due(HostNanoseconds()));
    changed_.notify_all();
    changed_.wait(lock.toWait(), [&] {
      mutex_.isHeld();
      return !output_ || total_ >= wanted_;
    });
  }

  // Makes both anew in place, whatever state they were left in, and forgets a block under way, for
  // which stop() would otherwise wait.
  void renew() WITHOUT_THREAD_RULES {
    new (&mutex_) Mutex;
    new (&changed_) std::condition_variable;
    isRendering_ = false;
  }

  void run() {
    // Comes before the lock: its constructor and destructor take the lock of the list of waits,
    // which has to be taken before mutex_.
    ClockWait wait(mutex_, changed_);
    Lock lock(mutex_);
    while (!hasEnded_) {
      if (!output_) {
        wait.until(lock.toWait(), never, [&] {
          mutex_.isHeld();
          return output_ || hasEnded_;
        });
        continue;
      }
      const std::uint64_t now = due(HostNanoseconds());
      skipLostTime(now);
      const std::uint64_t left = now > taken_ ? now - taken_ : 0;
      // Normally only whole blocks are rendered. Of 700 samples due, 512 are taken and 188 stay,
      // unless somebody waits for them in takeAll().
      if (left >= blockSize || (left > 0 && total_ < wanted_)) {
        render(static_cast<std::uint32_t>(std::min<std::uint64_t>(left, blockSize)));
      } else {
        // due() cuts off fractions, so waking exactly on time could find a sample too few: sample
        // 512 at 44100 Hz comes after 11609977 ns, which due() turns into 511. A microsecond more
        // makes it 512.
        constexpr std::uint64_t rounding = 1000;
        const std::uint64_t next = timeOf(taken_ + blockSize) + rounding;
        const AudioOutput* const output = output_;
        wait.until(lock.toWait(), next, [&] {
          mutex_.isHeld();
          return output_ != output || total_ < wanted_;
        });
      }
    }
  }

  // As a device in a machine that slept.
  void skipLostTime(std::uint64_t now) REQUIRES(mutex_) {
    constexpr double longest = 60;
    const auto most = static_cast<std::uint64_t>(longest * sampleRate_);
    // More than a minute behind, the samples count as taken without being rendered. At 44100 Hz
    // the limit is 2646000 samples. total_ moves along, so that waiting threads go on and the
    // sample time jumps with the clock.
    if (now <= taken_ + most) return;
    total_ += now - taken_;
    taken_ = now;
    changed_.notify_all();
  }

  void render(std::uint32_t count) REQUIRES(mutex_) {
    AudioOutput* const output = output_;
    AudioTimeStamp time{};
    // The sample time goes on through all runs; the host time, in microseconds, is reckoned from
    // the start of this one.
    time.sampleTime = static_cast<double>(total_);
    time.hostTime = timeOf(taken_) / 1000;
    time.rateScalar = 1;
    time.flags = sampleTimeIsValid | hostTimeIsValid | rateScalarIsValid;
    isRendering_ = true;
    // Rendering goes on without the lock, so that it can call writeFrame(), which takes it.
    // isRendering_ makes stop() wait meanwhile, and the counts grow only afterwards, when the
    // samples are in the file.
    mutex_.unlock();
    RenderAudio(output, time, count, samples_.data());
    if (file_) file_->write(samples_.data(), std::size_t{count} * output->channels);
    mutex_.lock();
    isRendering_ = false;
    taken_ += count;
    total_ += count;
    changed_.notify_all();
  }

  Mutex mutex_;
  // Both the thread and those who wait for it sleep on this one, hence notify_all() everywhere.
  std::condition_variable changed_;
  AudioOutput* output_ GUARDED_BY(mutex_) = nullptr;  // while it runs
  bool hasThread_ GUARDED_BY(mutex_) = false, hasEnded_ GUARDED_BY(mutex_) = false;
  bool isRendering_ GUARDED_BY(mutex_) = false;  // its thread uses the samples and the file
  double sampleRate_ GUARDED_BY(mutex_);
  // Of this run, and of all runs.
  std::uint64_t startTime_ GUARDED_BY(mutex_) = 0, taken_ GUARDED_BY(mutex_) = 0;
  std::uint64_t total_ GUARDED_BY(mutex_) = 0, wanted_ GUARDED_BY(mutex_) = 0;
  std::vector<float> samples_;
  std::optional<WaveFile> file_;
  std::vector<std::vector<std::string>> frames_ GUARDED_BY(mutex_);
};

SimulatedDriver* driverOf(AudioDeviceID device) {
  const auto output = findAudioDevice(device);
  return output ? dynamic_cast<SimulatedDriver*>(output->driver) : nullptr;
}

// Threads may still be in a driver when its device has gone.
SimulatedDriver* keep(std::unique_ptr<SimulatedDriver> driver) {
  // The vector holds pointers, so a driver stays at its address when the vector grows.
  static Mutex mutex;
  static Lasting<std::vector<std::unique_ptr<SimulatedDriver>>> all;
  const Lock lock(mutex);
  return all->emplace_back(std::move(driver)).get();
}

std::uint32_t countChannels(const AudioDeviceSetup& setup) {
  std::uint32_t count = 0;
  for (const AudioStreamSetup& each : setup.streams) count += each.channels;
  return count;
}

}  // namespace

AudioDriver* newSimulatedDriver() {
  return keep(std::make_unique<SimulatedDriver>(44100, 2, std::vector<AudioStreamSetup>{{2}}, nullptr));
}

AudioDeviceID AddSimulatedDevice(const AudioDeviceSetup& setup, const char* path) {
  return withoutExceptions([&] {
    return AddAudioDevice(setup, keep(std::make_unique<SimulatedDriver>(
                                     setup.sampleRate, countChannels(setup), setup.streams, path)));
  });
}
void RemoveSimulatedDevice(AudioDeviceID device) {
  withoutExceptions([&] {
    // Looked up first, while the device can still be found.
    SimulatedDriver* const driver = driverOf(device);
    RemoveAudioDevice(device);
    if (driver) driver->end();
  });
}

void WaitForSound(AudioDeviceID device) {
  withoutExceptions([&] {
    if (SimulatedDriver* const driver = driverOf(device)) driver->waitForSound();
  });
}

std::vector<std::string> GetSimulatedFrames(AudioDeviceID device, std::uint32_t stream) {
  SimulatedDriver* const driver = driverOf(device);
  return driver ? driver->framesOf(stream) : std::vector<std::string>{};
}
