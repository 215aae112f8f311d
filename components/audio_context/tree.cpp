#include "tree.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "host/clock.h"
#include "kinemo/errors.h"

namespace {

std::vector<std::uint8_t> bytesOf(const AudioChannelLayout& layout) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(&layout);
  return {bytes, bytes + sizeOf(layout)};
}

// The usual places of so many loudspeakers, with a description of each.
std::vector<std::uint8_t> usualLayout(std::uint32_t channels) {
  std::uint32_t tag = channels == 1   ? std::uint32_t{audioLayoutMono}
                      : channels == 6 ? 121 << 16 | 6  // 5.1
                      : channels == 8 ? 126 << 16 | 8
                                      : std::uint32_t{audioLayoutStereo};
  std::vector<std::uint8_t> layout(audioChannelLayoutSize(channels));
  auto size = static_cast<std::uint32_t>(layout.size());
  if ((tag & 0xFFFF) == channels &&
      AudioFormatGetProperty('cmpl', sizeof tag, &tag, &size, layout.data()) == 0)
    return layout;
  const AudioChannelLayout header{audioLayoutByDescriptions, 0, channels};
  std::memcpy(layout.data(), &header, sizeof header);
  for (std::uint32_t i = 0; i < channels; ++i) {
    const AudioChannelDescription channel{i < 2 ? i + 1 : std::uint32_t{audioChannelUnused}, 0, {}};
    std::memcpy(layout.data() + audioChannelLayoutSize(i), &channel, sizeof channel);
  }
  return layout;
}

double now() {
  std::uint64_t time = 0;
  Microseconds(&time);
  return static_cast<double>(time);
}

// The channels of the left become softer when the balance moves to the right, and the other way round.
float balanceGain(std::uint32_t label, float balance) {
  constexpr std::uint32_t left[] = {1, 5, 7, 10, 33, 35}, right[] = {2, 6, 8, 11, 34, 36};
  if (std::count(std::begin(left), std::end(left), label)) return std::min(1.0f, 1 - balance);
  if (std::count(std::begin(right), std::end(right), label)) return std::min(1.0f, 1 + balance);
  return 1;
}

void keepFader(std::shared_ptr<Fader>* fader, const std::vector<float>& gains) {
  if (!*fader || !(*fader)->isFor(gains)) *fader = std::make_shared<Fader>(gains.size());
}

// All that a context does to how loud each channel of the device is.
void applySettings(const Channel& channel, const AudioChannelLayout* layout, std::vector<float>* gains) {
  const std::uint32_t places = countChannels(layout);
  const std::size_t sources = places ? gains->size() / places : 0;
  for (std::uint32_t place = 0; place < places; ++place) {
    const std::uint32_t label =
        layout->tag == audioLayoutByDescriptions ? layout->descriptions()[place].label : place + 1;
    const float gain = channel.isMute ? 0 : channel.volume * balanceGain(label, channel.balance);
    for (std::size_t i = 0; i < sources; ++i) (*gains)[place * sources + i] *= gain;
  }
}

}  // namespace

namespace {

// Clocks may still look at them when their tree has gone. They are used again.
class Aheads {
 public:
  static Aheads& get() {
    static auto& aheads = *new Aheads;
    return aheads;
  }
  std::atomic<std::int64_t>& take() {
    const std::lock_guard lock(mutex_);
    if (free_.empty()) return *all_.emplace_back(std::make_unique<std::atomic<std::int64_t>>(0));
    std::atomic<std::int64_t>& ahead = *free_.back();
    free_.pop_back();
    return ahead = 0, ahead;
  }
  void giveBack(std::atomic<std::int64_t>& ahead) {
    const std::lock_guard lock(mutex_);
    free_.push_back(&ahead);
  }

 private:
  std::mutex mutex_;
  std::vector<std::unique_ptr<std::atomic<std::int64_t>>> all_;
  std::vector<std::atomic<std::int64_t>*> free_;
};

}  // namespace

SoundTree::SoundTree() : layout_(usualLayout(2)), ahead_(Aheads::get().take()) {}

SoundTree::~SoundTree() {
  AudioHardwareRemoveListener(hardwareChanged, this);
  if (isRunning_) AudioDeviceStop(device_, play, this);
  Aheads::get().giveBack(ahead_);
}

void SoundTree::add(Channel* channel) {
  const std::lock_guard lock(mutex_);
  all_.push_back(channel);
  const bool isMovie = channel->parent && !channel->parent->parent;
  if (isMovie && isExclusive_ && !owner_) owner_ = channel;
}

void SoundTree::remove(Channel* channel) {
  const std::lock_guard lock(mutex_);
  letGo(channel);
  std::erase(all_, channel);
  for (Channel* each : all_) {
    if (each->parent == channel) each->parent = nullptr;
  }
  publish();
}

OSErr SoundTree::change(const std::function<OSErr()>& change) {
  const std::lock_guard lock(mutex_);
  const OSErr error = change();
  publish();
  return error;
}

OSErr SoundTree::read(const std::function<OSErr()>& read) const {
  const std::lock_guard lock(mutex_);
  return read();
}

// --- The mix

const AudioChannelLayout* SoundTree::deviceLayout(const Channel& movie) const {
  const auto* const own = reinterpret_cast<const AudioChannelLayout*>(movie.outputLayout.data());
  if (!movie.outputLayout.empty() && countChannels(own) == channels_) return own;
  return reinterpret_cast<const AudioChannelLayout*>(layout_.data());
}

TrackMix SoundTree::mixOf(Channel& track, const Channel& movie, const AudioChannelLayout* to,
                          std::uint32_t toChannels) {
  const double rate = track.sampleRate > 0 ? track.sampleRate : sampleRate_;
  const AudioChannelLayout* layout = track.layoutOrNull();
  std::uint32_t channels = layout ? countChannels(layout) : channels_;
  if (!track.reader || !track.reader->isFor(rate, sampleRate_, movie.speed, channels))
    track.reader = std::make_shared<TrackReader>(rate, sampleRate_, movie.speed, channels);
  TrackMix mix{track.supplier, track.reader, track.insert, {}, nullptr, track.isMute ? 0 : track.volume, {},
               nullptr};
  if (track.insert) {
    mix.insertGains = track.insert->gainsFrom(layout, channels);
    layout = track.insert->outputLayout();
    channels = track.insert->outputChannels();
  }
  if (track.metersMovie && !track.levels) track.levels = std::make_shared<Levels>(channels);
  if (track.metersMovie) mix.levels = track.levels;
  mix.gains = AudioMixingGains(layout, channels, to, toChannels);
  if (&track != &movie) applySettings(track, to, &mix.gains);
  return mix;
}

// Usually the tracks are added to the device's channels directly.
MovieMix SoundTree::mixOf(Channel& movie) {
  MovieMix mix{movie.transport,
               movie.part,
               movie.speed,
               movie.isMute ? 0 : movie.volume,
               movie.playhead,
               {},
               {},
               {},
               {},
               {},
               {},
               {},
               {},
               {},
               {}};
  mix.transport.runs = movie.plays && !movie.isPaused;
  const bool isSeparate = movie.insert || movie.analyzer || movie.metersMovie || movie.metersDevice;
  const AudioChannelLayout* layout = isSeparate ? movie.layoutOrNull() : nullptr;
  if (!layout) layout = deviceLayout(movie);
  std::uint32_t channels = countChannels(layout);
  for (Channel* each : all_) {
    const Channel* top = each;
    while (top->parent && top != &movie) top = top->parent;
    if (top != &movie) continue;
    if (movie.sendsFrames && each->frames.procedure) mix.frames = each->frames;
    if (!each->supplier.procedure) continue;
    mix.tracks.push_back(mixOf(*each, movie, layout, channels));
    if (!isSeparate) applySettings(movie, layout, &mix.tracks.back().gains);
    keepFader(&each->fader, mix.tracks.back().gains);
    mix.tracks.back().fader = each->fader;
  }
  if (!isSeparate) return mix;
  mix.processing = std::make_shared<MovieProcessing>(channels, channels_);
  if (movie.metersMovie && !movie.levels) movie.levels = std::make_shared<Levels>(channels);
  if (movie.metersDevice && !movie.deviceLevels) movie.deviceLevels = std::make_shared<Levels>(channels_);
  if (movie.metersMovie) mix.levels = movie.levels;
  if (movie.metersDevice) mix.deviceLevels = movie.deviceLevels;
  if (movie.insert) {
    mix.insert = movie.insert;
    mix.insertGains = movie.insert->gainsFrom(layout, channels);
    layout = movie.insert->outputLayout();
    channels = movie.insert->outputChannels();
  }
  if (movie.analyzer) {
    mix.analyzer = movie.analyzer;
    mix.analyzerGains = movie.analyzer->gainsFrom(layout, channels);
  }
  mix.gains = AudioMixingGains(layout, channels, deviceLayout(movie), channels_);
  applySettings(movie, deviceLayout(movie), &mix.gains);
  keepFader(&movie.movieFader, mix.gains);
  mix.fader = movie.movieFader;
  return mix;
}

void SoundTree::noteWhatIsHeard(Mix* mix) {
  std::vector<const TrackReader*> heard;
  for (const MovieMix& movie : mix->movies) {
    for (const TrackMix& track : movie.tracks) {
      if (movie.transport.runs) heard.push_back(track.reader.get());
    }
  }
  if (heard != heard_) ++version_;
  heard_ = std::move(heard);
  mix->version = version_;
}

std::unique_ptr<const Mix> SoundTree::makeMix() {
  auto mix = std::make_unique<Mix>();
  mix->sampleRate = sampleRate_;
  mix->channels = channels_;
  for (Channel* each : all_) {
    const bool isMovie = each->parent && !each->parent->parent;
    if (isMovie && (!owner_ || owner_ == each)) mix->movies.push_back(mixOf(*each));
  }
  noteWhatIsHeard(mix.get());
  return mix;
}

// The old mix may call somebody who goes now. When memory is too short for a new one there is silence until
// endSilence() finds some.
void SoundTree::publish() {
  auto mix = resets_ > 0 ? nullptr : withoutExceptions([&] { return makeMix(); });
  isSilenced_ = !mix && resets_ == 0;
  mix_.replace(std::move(mix));
  runOrStop();
}

// --- The device

void SoundTree::useDevice(MRStringRef name) {
  {
    const std::lock_guard lock(mutex_);
    hasDevice_ = true;
    name_ = Owned<MRStringRef>::retained(name);
  }
  AudioHardwareAddListener(hardwareChanged, this);
  const std::lock_guard lock(mutex_);
  followDevice();
}

// The device does not run.
void SoundTree::readDevice(const AudioStreamBasicDescription& format) {
  sampleRate_ = format.sampleRate;
  if (channels_ == format.channelsPerFrame && buffers_.channels() == channels_) return;
  channels_ = format.channelsPerFrame;
  buffers_ = ChannelBuffers(channels_, largestBlock);
  joint_ = Joint(channels_);
  layout_ = usualLayout(channels_);
  for (Channel* each : all_) each->deviceLevels.reset();
}

// Goes over to the device that is to be used now, and takes over what it is like. Without one everything
// stays as it was, and is not heard. Answers what its listeners have to know: 'devc' for another device,
// 'cnfg' for one that has changed, or 0.
OSType SoundTree::followDevice() {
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
  if (isRunning_) AudioDeviceStop(device_, play, this);
  isRunning_ = false;
  if (isOther) {
    device_ = wanted;
    size = sizeof(MRStringRef);
    if (AudioDeviceGetProperty(device_, 0, false, 'uid ', &size, usedName_.out()) != 0) usedName_.reset();
    for (Channel* each : all_) each->deviceIsNew = true;
  }
  if (isKnown) readDevice(format);
  publish();
  return isOther ? 'devc' : 'cnfg';
}

void SoundTree::hardwareChanged(Word reference) {
  auto& tree = *reference.to<SoundTree*>();
  const std::lock_guard telling(tree.telling_);
  OSType news = 0;
  double rateBefore = 0;
  {
    const std::lock_guard lock(tree.mutex_);
    rateBefore = tree.sampleRate_;
    news = tree.followDevice();
  }
  if (!news) return;
  if (tree.sampleRate() != rateBefore) tree.resetProcessors();
  tree.tell(news);
}

// Lets the clients' processors begin anew in the rate of now. Nothing plays until they have.
void SoundTree::resetProcessors() {
  std::vector<std::shared_ptr<Insert>> processors;
  double rate = 0;
  {
    const std::lock_guard lock(mutex_);
    rate = sampleRate_;
    for (const Channel* each : all_) {
      for (const auto& processor : {each->insert, each->analyzer}) {
        if (processor) processors.push_back(processor);
      }
    }
    if (processors.empty()) return;
    ++resets_;
    publish();
  }
  for (const auto& each : processors) each->reset(rate);
  const std::lock_guard lock(mutex_);
  --resets_;
  publish();
}

void SoundTree::runOrStop() {
  const bool plays = std::any_of(all_.begin(), all_.end(),
                                 [](const Channel* each) { return each->plays && !each->isPaused; });
  const bool wanted = hasDevice_ && device_ != 0 && (starts_ > 0 || plays);
  if (wanted == isRunning_) return;
  if (wanted) {
    isFollowing_ = false;
    joint_.begin();
    isRunning_ = AudioDeviceStart(device_, play, this) == 0;
  } else {
    AudioDeviceStop(device_, play, this);
    isRunning_ = false;
  }
}

OSErr SoundTree::start() {
  const std::lock_guard lock(mutex_);
  ++starts_;
  runOrStop();
  return noErr;
}
OSErr SoundTree::stop() {
  const std::lock_guard lock(mutex_);
  if (starts_ == 0) return paramErr;
  --starts_;
  runOrStop();
  return noErr;
}

MRStringRef SoundTree::deviceName() const {
  const std::lock_guard lock(mutex_);
  return usedName_;
}
double SoundTree::sampleRate() const {
  const std::lock_guard lock(mutex_);
  return sampleRate_;
}
std::uint32_t SoundTree::channels() const {
  const std::lock_guard lock(mutex_);
  return channels_;
}
std::vector<std::uint8_t> SoundTree::layoutFor(const Channel& channel) const {
  const std::lock_guard lock(mutex_);
  return bytesOf(*deviceLayout(channel));
}

OSErr SoundTree::setSampleRate(double rate) {
  if (!(rate > 0)) return paramErr;
  AudioDeviceID device = 0;
  {
    const std::lock_guard lock(mutex_);
    if (rate == sampleRate_) return noErr;
    if (hasDevice_) {
      device = device_;
    } else {
      sampleRate_ = rate;
      publish();
    }
  }
  if (hasDevice_) {
    // The host tells everybody who plays there, and this tree with them.
    return AudioDeviceSetProperty(device, 0, false, 'nsrt', sizeof rate, &rate) == 0 ? OSErr{noErr}
                                                                                     : paramErr;
  }
  resetProcessors();
  return noErr;
}

void SoundTree::setLayout(const AudioChannelLayout& layout) {
  const std::lock_guard lock(mutex_);
  if (hasDevice_) return;
  channels_ = countChannels(&layout);
  layout_ = bytesOf(layout);
  publish();
}

// --- A device for one movie, and its wire

void SoundTree::makeExclusive() {
  const std::lock_guard lock(mutex_);
  isExclusive_ = true;
}

// Switches the stream of the device that takes AC-3.
OSErr SoundTree::switchWire(bool carriesFrames) {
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
    if (find(true) == formats.end() || wanted == formats.end()) continue;
    AudioStreamSetFrameProcedure(stream, carriesFrames ? playFrame : nullptr, this);
    return AudioStreamSetProperty(stream, 0, 'pft ', sizeof wanted->format, &wanted->format) == 0
               ? OSErr{noErr}
               : paramErr;
  }
  return paramErr;
}

OSErr SoundTree::sendFrames(Channel* movie, bool isOn) {
  const std::lock_guard lock(mutex_);
  if (isOn) {
    const OSErr error = switchWire(true);
    if (error != noErr) {
      letGo(movie);
      publish();
      return error;
    }
    movie->sendsFrames = true;
  } else {
    letGo(movie);
  }
  publish();
  return noErr;
}

void SoundTree::letGo(Channel* movie) {
  if (std::exchange(movie->sendsFrames, false)) switchWire(false);
  if (owner_ != movie) return;
  owner_ = nullptr;
  isExclusive_ = false;
}

// --- Time

double SoundTree::clock() const { return now() + static_cast<double>(ahead_); }

// A device counts its samples a little faster or slower than the host counts time. The movies' clock gives
// way in steps that nobody notices, and only when more than a millisecond has come together.
void SoundTree::follow(const AudioTimeStamp& time, double sampleRate) {
  constexpr double longestPause = 100000, tolerance = 1000, step = 4;
  const double device = time.sampleTime * 1e6 / sampleRate - static_cast<double>(time.hostTime);
  const auto ahead = static_cast<double>(ahead_);
  if (!isFollowing_ || std::abs(device - origin_ - drift_) > longestPause) {
    origin_ = device - ahead;
    drift_ = ahead;
    isFollowing_ = true;
  }
  drift_ += (device - origin_ - drift_) * 0.01;
  if (std::abs(drift_ - ahead) > tolerance)
    ahead_ = static_cast<std::int64_t>(ahead + (drift_ > ahead ? step : -step));
}

// --- Sound, on the device's thread

void SoundTree::play(Word reference, const AudioTimeStamp* time, std::uint32_t frames,
                     AudioBufferList* list) {
  auto& tree = *reference.to<SoundTree*>();
  const Published<Mix>::Reading mix(tree.mix_);
  if (mix) tree.follow(*time, mix->sampleRate);
  auto* const samples = static_cast<float*>(list->buffers[0].data);
  const std::uint32_t channels = list->buffers[0].channels;
  if (!mix || mix->channels != channels || tree.buffers_.channels() != channels) return;
  for (std::uint32_t done = 0; done < frames; done += largestBlock) {
    const std::uint32_t count = std::min(frames - done, largestBlock);
    const double clock =
        static_cast<double>(time->hostTime) + static_cast<double>(tree.ahead_) + done * 1e6 / mix->sampleRate;
    tree.buffers_.clear(count);
    const Rendered rendered = renderMix(*mix, clock, 0, count, tree.buffers_.samples());
    tree.late_ += rendered.late;
    const bool isOther = std::exchange(tree.joinedVersion_, mix->version) != mix->version;
    const std::uint32_t jump = rendered.jump.value_or(0);
    tree.joint_.process(tree.buffers_.samples(), 0, jump, true);
    tree.joint_.process(tree.buffers_.samples(), jump, count, rendered.jump || isOther);
    for (std::uint32_t i = 0; i < channels; ++i) {
      const float* const from = tree.buffers_.samples()[i];
      for (std::uint32_t frame = 0; frame < count; ++frame)
        samples[std::size_t{done + frame} * channels + i] += from[frame];
    }
  }
}

void SoundTree::playFrame(Word reference, const AudioTimeStamp* time, void* frame, std::uint32_t* size) {
  auto& tree = *reference.to<SoundTree*>();
  const Published<Mix>::Reading mix(tree.mix_);
  const double clock = static_cast<double>(time->hostTime) + static_cast<double>(tree.ahead_);
  if (mix) {
    renderFrame(*mix, clock, frame, size);
  } else {
    *size = 0;
  }
}

std::int32_t SoundTree::render(Word reference, std::uint32_t* flags, const AudioTimeStamp* time,
                               std::uint32_t, std::uint32_t frames, AudioBufferList* buffers) {
  auto& tree = *reference.to<SoundTree*>();
  tree.endSilence();
  const Published<Mix>::Reading mix(tree.mix_);
  if (!mix || buffers->count != mix->channels) return paramErr;
  std::vector<float*> to(buffers->count);
  for (std::uint32_t i = 0; i < buffers->count; ++i) {
    if (buffers->buffers[i].size < std::uint64_t{frames} * 4) return paramErr;
    buffers->buffers[i].size = 4 * frames;
    to[i] = static_cast<float*>(buffers->buffers[i].data);
    std::fill_n(to[i], frames, 0.0f);
  }
  double position = time->sampleTime;
  for (std::uint32_t left = frames; left > 0;) {
    const std::uint32_t count = std::min(left, largestBlock);
    if (renderMix(*mix, 0, position, count, to.data()).late > 0) *flags |= audioIsLate;
    for (float*& each : to) each += count;
    position += count;
    left -= count;
  }
  return noErr;
}

// --- Who hears of changes

void SoundTree::addListener(const AudioContextListener& listener) {
  const std::lock_guard lock(telling_);
  listeners_.push_back(listener);
}
void SoundTree::removeListener(const AudioContextListener& listener) {
  const std::lock_guard lock(telling_);
  const auto found = std::find_if(listeners_.begin(), listeners_.end(), [&](const auto& each) {
    return each.procedure == listener.procedure && each.refCon == listener.refCon &&
           each.listenerClass == listener.listenerClass && each.notification == listener.notification;
  });
  if (found != listeners_.end()) listeners_.erase(found);
}

void SoundTree::tell(OSType notification) {
  const std::lock_guard lock(telling_);
  for (const AudioContextListener& each : std::vector(listeners_)) {
    if (each.notification == notification)
      each.procedure(nullptr, each.listenerClass, notification, each.refCon);
  }
}

void SoundTree::endSilence() {
  if (!isSilenced_) return;
  const std::lock_guard lock(mutex_);
  publish();
}

void SoundTree::task() {
  endSilence();
  const std::lock_guard lock(telling_);
  const std::uint32_t late = late_;
  if (std::exchange(toldLate_, late) != late) tell('ovct');
}
