// The device that plays a tree: finding and following it, letting it run, and having it for one movie.
#include <algorithm>
#include <cstring>
#include <utility>

#include "host/drop_error.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "tree.h"

// The low half of a tag is its number of channels, so only a tag whose low half equals `channels`
// fits. With 4 channels the tag falls back to stereo, 2 is not 4, and the layout is written by
// hand below.
std::vector<std::uint8_t> deviceLoudspeakers(std::uint32_t channels) {
  std::uint32_t tag = channels == 1   ? std::uint32_t{audioLayoutMono}
                      : channels == 6 ? 121 << 16 | 6  // 5.1
                      : channels == 8 ? 126 << 16 | 8
                                      : std::uint32_t{audioLayoutStereo};
  // Large enough for one description per channel, since the same bytes serve both ways of filling
  // them.
  std::vector<std::uint8_t> layout(audioChannelLayoutSize(channels));
  auto size = static_cast<std::uint32_t>(layout.size());
  if ((tag & 0xFFFF) == channels &&
      AudioFormatGetProperty('cmpl', sizeof tag, &tag, &size, layout.data()) == 0)
    return layout;
  const AudioChannelLayout header{audioLayoutByDescriptions, 0, channels};
  std::memcpy(layout.data(), &header, sizeof header);
  for (std::uint32_t i = 0; i < channels; ++i) {
    // The first two channels are left and right (labels 1 and 2), the others unused: 4 channels
    // become 1, 2, unused, unused.
    const AudioChannelDescription channel{i < 2 ? i + 1 : std::uint32_t{audioChannelUnused}, 0, {}};
    // The size of a layout with i descriptions is also where description i begins.
    std::memcpy(layout.data() + audioChannelLayoutSize(i), &channel, sizeof channel);
  }
  return layout;
}

// Without a name the tree follows the default output device, whichever that is at the time.
void SoundTree::useDevice(MRStringRef name) {
  {
    const Lock lock(mutex_);
    hasDevice_ = true;
    name_ = Owned<MRStringRef>::retained(name);
  }
  // Called without the lock, because `hardwareChanged` takes it itself. Listening begins before
  // the first look at the device, so that no change falls between the two.
  AudioHardwareAddListener(hardwareChanged, this);
  const Lock lock(mutex_);
  followDevice();
}

// The device does not run. Where the movies are counts in its frames.
void SoundTree::readDevice(const AudioStreamBasicDescription& format) {
  // Keeps every movie at the same moment: frame 44100 at 44100 Hz becomes frame 48000 at 48000 Hz.
  // The rate before must not be 0.
  const double before = std::exchange(sampleRate_, format.sampleRate);
  for (Channel* each : all_) each->transport.time *= sampleRate_ / before;
  // A new rate alone needs no new buffers. They are asked too, because `channels_` can already
  // match before any were made for it.
  if (channels_ == format.channelsPerFrame && buffers_.channels() == channels_) return;
  channels_ = format.channelsPerFrame;
  buffers_ = ChannelBuffers(channels_, largestBlock);
  joint_ = Joint(channels_);
  layout_ = deviceLoudspeakers(channels_);
}

// Goes over to the device that is to be used now, and takes over what it is like. Without one everything
// stays as it was, and is not heard. Answers what its listeners have to know: 'devc' for another device,
// 'cnfg' for one that has changed, or 0.
OSType SoundTree::followDevice() {
  // Stays 0 when no device is found, and `shallRun` is false for 0.
  AudioDeviceID wanted = 0;
  std::uint32_t size = sizeof wanted;
  if (name_) {
    const MRStringRef name = name_;
    AudioValueTranslation translation{&name, sizeof name, &wanted, sizeof wanted};
    size = sizeof translation;
    if (AudioHardwareGetProperty('duid', &size, &translation) != 0) wanted = 0;
  } else if (AudioHardwareGetProperty('dOut', &size, &wanted) != 0) {
    wanted = 0;
  }
  AudioStreamBasicDescription format{};
  size = sizeof format;
  const bool isKnown = AudioDeviceGetProperty(wanted, 0, false, 'sfmt', &size, &format) == 0;
  const bool isOther = wanted != device_;
  const bool hasChanged =
      isKnown && (format.sampleRate != sampleRate_ || format.channelsPerFrame != channels_);
  if (!isOther && !hasChanged) return 0;
  // Must come before `device_` and the buffers change: it is the old device that has to be
  // stopped, and `readDevice` relies on nothing playing.
  if (isRunning_) AudioDeviceStop(device_, play, this);
  isRunning_ = false;
  for (Channel* each : all_) ++each->transport.count;  // their clock goes on meanwhile
  if (isOther) {
    device_ = wanted;
    size = sizeof(MRStringRef);
    if (AudioDeviceGetProperty(device_, 0, false, 'uid ', &size, usedName_.out()) != 0) usedName_.reset();
    for (Channel* each : all_) each->deviceIsNew = true;
  }
  if (isKnown) readDevice(format);
  publish();
  // When both the device and its format are different, only the new device is reported.
  return isOther ? audioDeviceIsNew : audioFormatIsNew;
}

void SoundTree::hardwareChanged(Word reference) {
  auto& tree = *reference.to<SoundTree*>();
  // Held until the listeners have been told, so that two changes are told one after the other. It
  // is taken before `mutex_`, which is free again by the time processors and listeners are called.
  const Lock telling(tree.telling_);
  OSType news = 0;
  double rateBefore = 0;
  {
    const Lock lock(tree.mutex_);
    // Read first, since `followDevice` overwrites it.
    rateBefore = tree.sampleRate_;
    news = tree.followDevice();
  }
  if (!news) return;
  if (tree.sampleRate() != rateBefore) tree.resetProcessors();
  tree.tell(news);
}

// Lets the clients' processors begin anew in the rate of now. Nothing plays until they have.
void SoundTree::resetProcessors() {
  // Shared pointers, so that a processor outlives the unlocked stretch below even if its channel
  // lets go of it.
  std::vector<std::shared_ptr<Insert>> processors;
  double rate = 0;
  {
    const Lock lock(mutex_);
    rate = sampleRate_;
    for (const Channel* each : all_) {
      for (const auto& processor : {each->insert, each->analyzer}) {
        if (processor) processors.push_back(processor);
      }
    }
    if (processors.empty()) return;
    // A count and not a flag: where two resets overlap, the first to finish must not end the
    // waiting for the other.
    ++resets_;
    publish();
  }
  // Runs the clients' code, therefore without the lock.
  for (const auto& each : processors) each->reset(rate);
  const Lock lock(mutex_);
  --resets_;
  publish();
}

// Either an explicit `start` without its `stop` yet, or one channel that plays and is not paused,
// is enough.
bool SoundTree::shallRun() const {
  const bool plays = std::any_of(all_.begin(), all_.end(),
                                 [](const Channel* each) { return each->plays && !each->isPaused; });
  return hasDevice_ && device_ != 0 && (starts_ > 0 || plays);
}

void SoundTree::runOrStop() {
  const bool wanted = shallRun();
  if (wanted == isRunning_) return;
  if (wanted) {
    isFollowing_ = false;
    // Before the start, because the device may call `play` from its own thread at once.
    joint_.begin();
    // If the start fails this stays false, so the next call tries again.
    isRunning_ = AudioDeviceStart(device_, play, this) == 0;
  } else {
    AudioDeviceStop(device_, play, this);
    isRunning_ = false;
  }
}

// True between the request to start and the moment the device really goes. A device that gives no
// answer is not waited for.
bool SoundTree::waitsForDevice() const {
  const Lock lock(mutex_);
  std::uint32_t plays = 0, size = sizeof plays;
  return isRunning_ && AudioDeviceGetProperty(device_, 0, false, 'goin', &size, &plays) == 0 && !plays;
}

OSErr SoundTree::start() {
  const Lock lock(mutex_);
  ++starts_;
  publish();
  return noErr;
}
OSErr SoundTree::stop() {
  const Lock lock(mutex_);
  // An unmatched `stop` is refused, as the count would otherwise wrap round.
  if (starts_ == 0) return paramErr;
  --starts_;
  runOrStop();
  return noErr;
}

// --- A device for one movie, and its wire

void SoundTree::makeExclusive() {
  const Lock lock(mutex_);
  isExclusive_ = true;
}

// Switches the stream of the device that takes AC-3.
OSErr SoundTree::switchWire(bool carriesFrames) {
  // Room for 64; the device answers with the bytes it filled, from which the true number is worked
  // out.
  std::vector<AudioStreamID> streams(64);
  auto size = static_cast<std::uint32_t>(streams.size() * sizeof streams[0]);
  if (AudioDeviceGetProperty(device_, 0, false, 'stm#', &size, streams.data()) != 0) return paramErr;
  streams.resize(size / sizeof streams[0]);
  for (const AudioStreamID stream : streams) {
    std::vector<AudioStreamRangedDescription> formats(64);
    size = static_cast<std::uint32_t>(formats.size() * sizeof formats[0]);
    if (AudioStreamGetProperty(stream, 0, 'pfta', &size, formats.data()) != 0) continue;
    formats.resize(size / sizeof formats[0]);
    const auto find = [&](bool isCompressed) {
      return std::find_if(formats.begin(), formats.end(), [&](const auto& each) {
        const OSType format = each.format.format;
        return isCompressed ? format == 'ac-3' || format == 'cac3' : format == 'lpcm';
      });
    };
    const auto wanted = find(carriesFrames);
    // The stream must know a compressed format even on the way back to 'lpcm'. That way turning
    // off finds the stream that was turned on, not merely the first with linear sound.
    if (find(true) == formats.end() || wanted == formats.end()) continue;
    AudioStreamSetFrameProcedure(stream, carriesFrames ? playFrame : nullptr, this);
    return AudioStreamSetProperty(stream, 0, 'pft ', sizeof wanted->format, &wanted->format) == 0
               ? OSErr{noErr}
               : paramErr;
  }
  return paramErr;
}

OSErr SoundTree::sendFrames(Channel* movie, bool isOn) {
  const Lock lock(mutex_);
  if (isOn) {
    const OSErr error = switchWire(true);
    if (error != noErr) {
      // A movie that cannot send frames does not keep the device to itself either.
      letGo(movie);
      publish();
      return error;
    }
    // Set only after the switch has worked, because `letGo` switches back whatever has this set.
    movie->sendsFrames = true;
  } else {
    letGo(movie);
  }
  publish();
  return noErr;
}

void SoundTree::letGo(Channel* movie) {
  // The exchange makes a second call harmless: the wire is switched back once.
  if (std::exchange(movie->sendsFrames, false)) dropError("it is only turned off", switchWire(false));
  // Another movie may own the device, and its claim stays.
  if (owner_ != movie) return;
  owner_ = nullptr;
  isExclusive_ = false;
}
