// All output devices, and how their samples are fetched.
#include "host/sonivar/devices.h"

#include <algorithm>
#include <condition_variable>

#include "host/clock.h"
#include "host/desk/desk.h"
#include "host/lasting.h"
#include "host/service_role.h"
#include "host/sonivar/device_registry.h"
#include "host/sonivar/simulated_driver.h"

namespace {

// The step between two compressed frames, in samples of the device's time.
constexpr double samplesInFrame = 1536;
// remove() compares with this name, so that the default passes to this device only when no other
// is left.
constexpr char silentDevice[] = "halden.silent";

// Procedure and refCon together make the identity: one procedure with two refCons counts as two
// listeners.
struct Listener {
  AudioHardwareListener procedure;
  Word refCon;
  bool operator==(const Listener&) const = default;
};

// Who hears of devices that come and go. They are called under no lock.
class Listeners {
  // One running call of a listener, linked into running_ so that remove() can see whom to wait
  // for.
  struct Call {
    Listener listener;
    std::thread::id thread;
    Call* next;
  };

 public:
  static Listeners& get() {
    static Lasting<Listeners> listeners;
    return *listeners;
  }
  void add(Listener listener) {
    const Lock lock(mutex_);
    // Starts out as already told in the current round. A listener added while round 5 runs gets 5,
    // which is not below 5, and first hears of round 6.
    all_.push_back({listener, round_});
  }
  void remove(Listener listener) {
    Lock lock(mutex_);
    const auto found = std::ranges::find(all_, listener, &Known::listener);
    if (found != all_.end()) all_.erase(found);
    // Once this returns, no other thread is still inside the listener, so its refCon may be freed.
    // Calls on this very thread are passed over, or a listener that removes itself while being
    // told would wait for its own end.
    returned_.wait(lock.toWait(), [&] {
      mutex_.isHeld();
      const Call* call = running_;
      while (call && (!(call->listener == listener) || call->thread == std::this_thread::get_id()))
        call = call->next;
      return !call;
    });
  }
  // The lock is dropped for each call, so all_ may change meanwhile, and the search starts from
  // the front each time instead of keeping an iterator. The round number marks who has been told.
  // If a listener told in round 7 sets off round 8, that one tells everybody and marks them 8;
  // back in round 7 nobody is below 7, and it ends.
  void tellAll() {
    Lock lock(mutex_);
    const std::uint64_t round = ++round_;
    const auto isNext = [&](const Known& each) { return each.lastRound < round; };
    for (;;) {
      const auto next = std::ranges::find_if(all_, isNext);
      if (next == all_.end()) return;
      next->lastRound = round;
      // Holds a copy of the listener, because its entry in all_ may be erased or moved once the
      // lock is open.
      Call call{next->listener, std::this_thread::get_id(), running_};
      running_ = &call;
      lock.unlock();
      call.listener.procedure(call.listener.refCon);
      lock.lock();
      // Other threads may have put their calls in front meanwhile, so this one is searched for,
      // not taken from the head. It must be unlinked before it leaves the stack.
      Call** place = &running_;
      while (*place != &call) place = &(**place).next;
      *place = call.next;
      returned_.notify_all();
    }
  }

 private:
  Mutex mutex_;
  std::condition_variable returned_;
  struct Known {
    Listener listener;
    std::uint64_t lastRound;  // in which it was told
  };
  std::vector<Known> all_ GUARDED_BY(mutex_);
  std::uint64_t round_ GUARDED_BY(mutex_) = 0;
  Call* running_ GUARDED_BY(mutex_) = nullptr;  // on the stacks of those who tell
};

}  // namespace

// --- The registry

AudioDeviceRegistry& AudioDeviceRegistry::get() {
  // Made once and never deleted. The silent device comes first, so it gets number 1 and is the
  // default until another is chosen.
  static AudioDeviceRegistry& registry = []() -> AudioDeviceRegistry& {
    auto& made = *new AudioDeviceRegistry;
    made.add({silentDevice, "Silent Output", 44100, {{2}}}, newSimulatedDriver());
    return made;
  }();
  // Adding devices leads here again.
  static std::atomic<bool> hasAsked = false;
  // The flag is set before the desk is asked, so the nested call goes straight to the registry.
  // This also stays outside the initializer above, which must not be entered again while it runs.
  if (!hasAsked.exchange(true)) {
    if (const Desk* const found = desk()) found->addSoundDevices();
  }
  return registry;
}

std::vector<AudioDeviceID> AudioDeviceRegistry::all() {
  const Lock lock(mutex_);
  std::vector<AudioDeviceID> ids;
  for (const auto& each : devices_) ids.push_back(each->id);
  return ids;
}

AudioDeviceID AudioDeviceRegistry::defaultDevice() {
  const Lock lock(mutex_);
  return default_;
}

bool AudioDeviceRegistry::setDefaultDevice(AudioDeviceID device) {
  // find() takes the lock itself, so it comes before the locked block. That block ends before the
  // listeners are told, since they may ask the registry in turn.
  if (!find(device)) return false;
  {
    const Lock lock(mutex_);
    // Choosing the present default again succeeds but tells nobody.
    if (std::exchange(default_, device) == device) return true;
  }
  Listeners::get().tellAll();
  return true;
}

std::shared_ptr<AudioOutput> AudioDeviceRegistry::find(AudioDeviceID device) {
  const Lock lock(mutex_);
  const auto found =
      std::find_if(devices_.begin(), devices_.end(), [&](const auto& each) { return each->id == device; });
  return found == devices_.end() ? nullptr : *found;
}

// found is written for each stream passed on the way, so it means something only when the result
// is not null.
std::shared_ptr<AudioOutput> AudioDeviceRegistry::findStream(AudioStreamID stream, AudioStream** found) {
  const Lock lock(mutex_);
  for (const auto& device : devices_) {
    for (const auto& each : device->streams) {
      *found = each.get();
      if (each->id == stream) return device;
    }
  }
  return nullptr;
}

// Numbers and channels are dealt out in order. If the last number was 2, a device with streams of
// 2 and 6 channels becomes 3, its streams 4 and 5, their first channels 0 and 2, and the device
// has 8 channels. It enters the list only when complete.
AudioDeviceID AudioDeviceRegistry::add(const AudioDeviceSetup& setup, AudioDriver* driver) {
  auto device = std::make_shared<AudioOutput>();
  device->setup = setup;
  device->driver = driver;
  device->sampleRate = setup.sampleRate;
  const Lock lock(mutex_);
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
  // Zero stands for no device, as numbers begin at 1.
  if (!default_) default_ = device->id;
  return device->id;
}

// Tells no listeners; that is left to the caller, after the lock is released.
void AudioDeviceRegistry::remove(AudioDeviceID device) {
  const Lock lock(mutex_);
  std::erase_if(devices_, [&](const auto& each) { return each->id == device; });
  if (default_ != device) return;
  const auto audible =
      std::ranges::find_if(devices_, [](const auto& each) { return each->setup.identifier != silentDevice; });
  default_ = audible != devices_.end() ? (*audible)->id : devices_.empty() ? 0 : devices_.front()->id;
}

std::shared_ptr<AudioOutput> findAudioDevice(AudioDeviceID device) {
  return AudioDeviceRegistry::get().find(device);
}

// --- Devices that come, go and change

void tellOfAudioHardware() { Listeners::get().tellAll(); }

AudioDeviceID AddAudioDevice(const AudioDeviceSetup& setup, AudioDriver* driver) {
  return withoutExceptions([&] {
    const AudioDeviceID device = AudioDeviceRegistry::get().add(setup, driver);
    Listeners::get().tellAll();
    return device;
  });
}

// The device is marked as gone before it leaves the registry, so an AudioDeviceStart that has
// already found it still fails. Of two removals at once, the second ends at the mark. The driver
// is stopped only if there are players, as it is started only for the first of them.
void RemoveAudioDevice(AudioDeviceID device) {
  withoutExceptions([&] {
    const std::shared_ptr<AudioOutput> removed = findAudioDevice(device);
    if (!removed) return;
    {
      const Lock lock(removed->changing);
      if (std::exchange(removed->isGone, true)) return;
      if (!removed->players.empty()) removed->driver->stop();
    }
    AudioDeviceRegistry::get().remove(device);
    Listeners::get().tellAll();
  });
}

void AudioHardwareAddListener(AudioHardwareListener listener, Word refCon) {
  withoutExceptions([&] {
    // The machine's devices are found now: a listener must not hear of them from inside its own first
    // question.
    AudioDeviceRegistry::get();
    Listeners::get().add({listener, refCon});
  });
}
// Can block until a call on another thread returns, so the caller must hold no lock that the
// listener needs.
void AudioHardwareRemoveListener(AudioHardwareListener listener, Word refCon) {
  Listeners::get().remove({listener, refCon});
}

// --- Playing

AudioStreamBasicDescription AudioOutput::format() const {
  // Samples are interleaved 32-bit floats: with 6 channels a frame takes 24 bytes.
  const std::uint32_t size = 4 * channels;
  return {sampleRate, 'lpcm', audioIsFloat | audioIsPacked | audioIsNativeEndian, size, 1, size, channels,
          32,         0};
}

std::int32_t AudioDeviceStart(AudioDeviceID device, AudioDeviceProcedure procedure, Word refCon) {
  return withoutExceptions([&]() -> std::int32_t {
    const auto output = findAudioDevice(device);
    if (!output) return noSuchAudioDevice;
    const Lock lock(output->changing);
    // The device may have been removed between the search and the lock.
    if (output->isGone) return noSuchAudioDevice;
    const AudioPlayer player{procedure, refCon};
    auto& players = output->players;
    if (std::find(players.begin(), players.end(), player) != players.end()) return 0;
    const std::size_t count = players.size() + 1;
    // All that can run out of memory happens before players changes, so a failure leaves the
    // players as they were. For a second player, there are then two spare lists with room for two
    // each, and the push_back on players needs no new memory.
    auto& lists = output->listsForEnds;
    while (lists.size() < count) lists.push_back(std::make_unique<std::vector<AudioPlayer>>());
    for (const auto& each : lists) each->reserve(count);
    players.reserve(count);
    auto all = std::make_unique<std::vector<AudioPlayer>>(players);
    all->push_back(player);
    players.push_back(player);
    // Published before the driver starts, so that the first rendering already finds the player.
    output->playing.replace(std::move(all));
    if (count == 1) output->driver->start(output.get());
    return 0;
  });
}

std::int32_t AudioDeviceStop(AudioDeviceID device, AudioDeviceProcedure procedure, Word refCon) {
  return withoutExceptions([&]() -> std::int32_t {
    const auto output = findAudioDevice(device);
    if (!output) return noSuchAudioDevice;
    const Lock lock(output->changing);
    auto& players = output->players;
    if (std::erase(players, AudioPlayer{procedure, refCon}) == 0 || output->isGone) return 0;
    if (players.empty()) output->driver->stop();
    // There is at least one spare list for each player, so back() exists, and its room suffices
    // for assign() without new memory. With three players and three spares, one stop leaves two of
    // both.
    auto all = std::move(output->listsForEnds.back());
    output->listsForEnds.pop_back();
    all->assign(players.begin(), players.end());
    output->playing.replace(std::move(all));
    return 0;
  });
}

std::int32_t AudioStreamSetFrameProcedure(AudioStreamID stream, AudioFrameProcedure procedure, Word refCon) {
  return withoutExceptions([&]() -> std::int32_t {
    AudioStream* found = nullptr;
    const auto device = AudioDeviceRegistry::get().findStream(stream, &found);
    if (!device) return noSuchAudioStream;
    found->frames.replace(
        procedure ? std::unique_ptr<const AudioFrameSource>(new AudioFrameSource{procedure, refCon})
                  : nullptr);
    return 0;
  });
}

namespace {

// Asks for each frame that begins before this buffer ends. For 512 samples from 10000 with
// nextFrame at 9000, one frame is fetched and nextFrame becomes 10536, past the end at 10512; the
// next buffer fetches that one.
void renderFrames(AudioOutput& output, std::uint32_t index, const AudioTimeStamp& time, std::uint32_t count) {
  AudioStream& stream = *output.streams[index];
  const double end = time.sampleTime + count;
  // More than a whole frame behind, as after a pause, the stream skips to the present instead of
  // catching up.
  if (stream.nextFrame + samplesInFrame < time.sampleTime) stream.nextFrame = time.sampleTime;
  for (; stream.nextFrame < end; stream.nextFrame += samplesInFrame) {
    const Published<AudioFrameSource>::Reading source(stream.frames);
    // Time still moves on without a source.
    if (!source) continue;
    std::uint8_t frame[8192];
    std::uint32_t size = sizeof frame;
    AudioTimeStamp at = time;
    at.sampleTime = stream.nextFrame;
    // In microseconds: a frame 24 samples into the buffer at 48000 Hz is heard 500 later.
    at.hostTime += static_cast<std::int64_t>((stream.nextFrame - time.sampleTime) * 1e6 / output.sampleRate);
    source->procedure(source->refCon, &at, frame, &size);
    // size went in as the room in the buffer and comes back as the bytes written; nothing, or more
    // than fits, is dropped.
    if (size > 0 && size <= sizeof frame) output.driver->writeFrame(index, frame, size);
  }
}

// A driver that cannot tell when its sound is heard plays what belongs to this moment.
AudioTimeStamp withHostTime(AudioTimeStamp time) {
  if (!(time.flags & hostTimeIsValid)) Microseconds(&time.hostTime);
  time.flags |= hostTimeIsValid;
  return time;
}

}  // namespace

void RenderAudio(AudioOutput* output, const AudioTimeStamp& given, std::uint32_t frames, float* samples) {
  const AudioTimeStamp time = withHostTime(given);
  const ServiceThreadRole role;  // a sound card calls on a thread of its own
  // Without players the buffer stays silent.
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
    // Compressed streams send their sound through writeFrame, so whatever the players left in
    // their channels is cleared, and this must follow the players.
    if (!stream.isCompressed) continue;
    for (std::uint32_t frame = 0; frame < frames; ++frame)
      std::fill_n(samples + frame * output->channels + stream.firstChannel, stream.setup.channels, 0.0f);
    renderFrames(*output, i, time, frames);
  }
}
