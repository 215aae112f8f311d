// All output devices, and how their samples are fetched.
#include "host/sonivar/devices.h"

#include <algorithm>
#include <condition_variable>

#include "host/desk/desk.h"
#include "host/lasting.h"
#include "host/sonivar/device_registry.h"
#include "host/sonivar/simulated_driver.h"

namespace {

constexpr double samplesInFrame = 1536;

struct Listener {
  AudioHardwareListener procedure;
  Word refCon;
  bool operator==(const Listener&) const = default;
};

// Who hears of devices that come and go. They are called under no lock.
class Listeners {
 public:
  static Listeners& get() {
    static Lasting<Listeners> listeners;
    return *listeners;
  }
  void add(Listener listener) {
    const std::lock_guard lock(mutex_);
    all_.push_back(listener);
  }
  void remove(Listener listener) {
    std::unique_lock lock(mutex_);
    const auto found = std::find(all_.begin(), all_.end(), listener);
    if (found != all_.end()) all_.erase(found);
    returned_.wait(lock, [&] {
      return std::none_of(running_.begin(), running_.end(), [&](const auto& call) {
        return call.first == listener && call.second != std::this_thread::get_id();
      });
    });
  }
  void tellAll() {
    std::unique_lock lock(mutex_);
    for (const Listener each : std::vector(all_)) {
      if (std::find(all_.begin(), all_.end(), each) == all_.end()) continue;  // taken out meanwhile
      const std::pair call(each, std::this_thread::get_id());
      running_.push_back(call);
      lock.unlock();
      each.procedure(each.refCon);
      lock.lock();
      running_.erase(std::find(running_.begin(), running_.end(), call));
      returned_.notify_all();
    }
  }

 private:
  std::mutex mutex_;
  std::condition_variable returned_;
  std::vector<Listener> all_;
  std::vector<std::pair<Listener, std::thread::id>> running_;
};

}  // namespace

// --- The registry

AudioDeviceRegistry& AudioDeviceRegistry::get() {
  static AudioDeviceRegistry& registry = []() -> AudioDeviceRegistry& {
    auto& made = *new AudioDeviceRegistry;
    made.add({"halden.silent", "Silent Output", 44100, {{2}}}, newSimulatedDriver());
    return made;
  }();
  // Adding devices leads here again.
  static std::atomic<bool> hasAsked = false;
  if (!hasAsked.exchange(true)) {
    if (const Desk* const found = desk()) found->addSoundDevices();
  }
  return registry;
}

std::vector<AudioDeviceID> AudioDeviceRegistry::all() {
  const std::lock_guard lock(mutex_);
  std::vector<AudioDeviceID> ids;
  for (const auto& each : devices_) ids.push_back(each->id);
  return ids;
}

AudioDeviceID AudioDeviceRegistry::defaultDevice() {
  const std::lock_guard lock(mutex_);
  return default_;
}

bool AudioDeviceRegistry::setDefaultDevice(AudioDeviceID device) {
  if (!find(device)) return false;
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(default_, device) == device) return true;
  }
  Listeners::get().tellAll();
  return true;
}

std::shared_ptr<AudioOutput> AudioDeviceRegistry::find(AudioDeviceID device) {
  const std::lock_guard lock(mutex_);
  const auto found =
      std::find_if(devices_.begin(), devices_.end(), [&](const auto& each) { return each->id == device; });
  return found == devices_.end() ? nullptr : *found;
}

std::shared_ptr<AudioOutput> AudioDeviceRegistry::findStream(AudioStreamID stream, AudioStream** found) {
  const std::lock_guard lock(mutex_);
  for (const auto& device : devices_) {
    for (const auto& each : device->streams) {
      *found = each.get();
      if (each->id == stream) return device;
    }
  }
  return nullptr;
}

AudioDeviceID AudioDeviceRegistry::add(const AudioDeviceSetup& setup, AudioDriver* driver) {
  auto device = std::make_shared<AudioOutput>();
  device->setup = setup;
  device->driver = driver;
  device->sampleRate = setup.sampleRate;
  const std::lock_guard lock(mutex_);
  device->id = ++lastID_;
  for (const AudioStreamSetup& each : setup.streams) {
    auto stream = std::make_unique<AudioStream>();
    stream->id = ++lastID_;
    stream->setup = each;
    stream->firstChannel = device->channels;
    device->channels += each.channels;
    device->streams.push_back(std::move(stream));
  }
  devices_.push_back(device);
  if (!default_) default_ = device->id;
  return device->id;
}

void AudioDeviceRegistry::remove(AudioDeviceID device) {
  const std::lock_guard lock(mutex_);
  std::erase_if(devices_, [&](const auto& each) { return each->id == device; });
  if (default_ == device) default_ = devices_.empty() ? 0 : devices_.front()->id;
}

std::shared_ptr<AudioOutput> findAudioDevice(AudioDeviceID device) {
  return AudioDeviceRegistry::get().find(device);
}

// --- Devices that come and go

AudioDeviceID AddAudioDevice(const AudioDeviceSetup& setup, AudioDriver* driver) {
  const AudioDeviceID device = AudioDeviceRegistry::get().add(setup, driver);
  Listeners::get().tellAll();
  return device;
}

void RemoveAudioDevice(AudioDeviceID device) {
  const std::shared_ptr<AudioOutput> removed = findAudioDevice(device);
  if (!removed) return;
  {
    const std::lock_guard lock(removed->changing);
    if (std::exchange(removed->isGone, true)) return;
    if (!removed->players.empty()) removed->driver->stop();
  }
  AudioDeviceRegistry::get().remove(device);
  Listeners::get().tellAll();
}

void AudioHardwareAddListener(AudioHardwareListener listener, Word refCon) {
  // The machine's devices are found now: a listener must not hear of them from inside its own first question.
  AudioDeviceRegistry::get();
  Listeners::get().add({listener, refCon});
}
void AudioHardwareRemoveListener(AudioHardwareListener listener, Word refCon) {
  Listeners::get().remove({listener, refCon});
}

// --- Playing

AudioStreamBasicDescription AudioOutput::format() const {
  const std::uint32_t size = 4 * channels;
  return {sampleRate, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, size, 1, size, channels,
          32,         0};
}

void AudioOutput::playersChanged(bool ranBefore) {
  if (ranBefore && players.empty()) driver->stop();
  playing.replace(std::make_unique<const std::vector<AudioPlayer>>(players));
  if (!ranBefore && !players.empty()) driver->start(this);
}

std::int32_t AudioDeviceStart(AudioDeviceID device, AudioDeviceProcedure procedure, Word refCon) {
  const auto output = findAudioDevice(device);
  if (!output) return noSuchAudioDevice;
  const std::lock_guard lock(output->changing);
  if (output->isGone) return noSuchAudioDevice;
  const AudioPlayer player{procedure, refCon};
  auto& players = output->players;
  if (std::find(players.begin(), players.end(), player) != players.end()) return 0;
  players.push_back(player);
  output->playersChanged(players.size() > 1);
  return 0;
}

std::int32_t AudioDeviceStop(AudioDeviceID device, AudioDeviceProcedure procedure, Word refCon) {
  const auto output = findAudioDevice(device);
  if (!output) return noSuchAudioDevice;
  const std::lock_guard lock(output->changing);
  if (std::erase(output->players, AudioPlayer{procedure, refCon}) > 0 && !output->isGone)
    output->playersChanged(true);
  return 0;
}

std::int32_t AudioStreamSetFrameProcedure(AudioStreamID stream, AudioFrameProcedure procedure, Word refCon) {
  AudioStream* found = nullptr;
  const auto device = AudioDeviceRegistry::get().findStream(stream, &found);
  if (!device) return noSuchAudioStream;
  found->frames.replace(
      procedure ? std::unique_ptr<const AudioFrameSource>(new AudioFrameSource{procedure, refCon}) : nullptr);
  return 0;
}

namespace {

void renderFrames(AudioOutput& output, std::uint32_t index, const AudioTimeStamp& time, std::uint32_t count) {
  AudioStream& stream = *output.streams[index];
  const double end = time.sampleTime + count;
  if (stream.nextFrame + samplesInFrame < time.sampleTime) stream.nextFrame = time.sampleTime;
  for (; stream.nextFrame < end; stream.nextFrame += samplesInFrame) {
    const Published<AudioFrameSource>::Reading source(stream.frames);
    if (!source) continue;
    std::uint8_t frame[8192];
    std::uint32_t size = sizeof frame;
    AudioTimeStamp at = time;
    at.sampleTime = stream.nextFrame;
    at.hostTime += static_cast<std::int64_t>((stream.nextFrame - time.sampleTime) * 1e6 / output.sampleRate);
    source->procedure(source->refCon, &at, frame, &size);
    if (size > 0 && size <= sizeof frame) output.driver->writeFrame(index, frame, size);
  }
}

}  // namespace

void RenderAudio(AudioOutput* output, const AudioTimeStamp& time, std::uint32_t frames, float* samples) {
  std::fill_n(samples, std::size_t{frames} * output->channels, 0.0f);
  {
    const Published<std::vector<AudioPlayer>>::Reading players(output->playing);
    AudioBufferList list{1, {{output->channels, 4 * frames * output->channels, samples}}};
    if (players) {
      for (const AudioPlayer& each : *players) each.procedure(each.refCon, &time, frames, &list);
    }
  }
  for (std::uint32_t i = 0; i < output->streams.size(); ++i) {
    const AudioStream& stream = *output->streams[i];
    if (!stream.isCompressed) continue;
    for (std::uint32_t frame = 0; frame < frames; ++frame)
      std::fill_n(samples + frame * output->channels + stream.firstChannel, stream.setup.channels, 0.0f);
    renderFrames(*output, i, time, frames);
  }
}
