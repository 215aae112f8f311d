/*
 * Keeps the settings of contexts that are heard together and renders their sound. change() runs an
 * edit under mutex_ and ends in publish(), which makes a new mix and puts it in place of the old
 * one; play(), playFrame() and render() work from whichever mix is published. play() also steers
 * the sound clock by the device's samples and counts late sound, of which task() later tells the
 * listeners. Where both locks are needed, telling_ is taken before mutex_.
 */
#include "tree.h"

#include <algorithm>
#include <cmath>

#include "host/clock.h"
#include "kinemo/errors.h"

namespace {

double now() {
  std::uint64_t time = 0;
  Microseconds(&time);
  return static_cast<double>(time);
}

// Clocks may still look at them when their tree has gone. They are used again.
class SoundClocks {
 public:
  static SoundClocks& get() {
    // Never destroyed, so a clock can still be read while the program ends.
    static auto& clocks = *new SoundClocks;
    return clocks;
  }
  SoundClock& take() {
    const Lock lock(mutex_);
    if (free_.empty()) {
      // With room for every clock, this new one included, push_back() in giveBack() never
      // allocates, and a tree's destructor cannot fail there.
      free_.reserve(all_.size() + 1);  // who gives one back needs no memory
      return *all_.emplace_back(std::make_unique<SoundClock>());
    }
    SoundClock& clock = *free_.back();
    free_.pop_back();
    clock.ahead = clock.nextBlock = 0;
    return clock;
  }
  void giveBack(SoundClock& clock) {
    const Lock lock(mutex_);
    free_.push_back(&clock);
  }

 private:
  Mutex mutex_;
  std::vector<std::unique_ptr<SoundClock>> all_ GUARDED_BY(mutex_);
  std::vector<SoundClock*> free_ GUARDED_BY(mutex_);
};

}  // namespace

SoundTree::SoundTree() : layout_(deviceLoudspeakers(2)), sound_(SoundClocks::get().take()) {}

SoundTree::~SoundTree() {
  // The order counts: play() writes to the clock, so the device is stopped before the clock goes
  // back, where another tree may take it.
  AudioHardwareRemoveListener(hardwareChanged, this);
  if (isRunning_) AudioDeviceStop(device_, play, this);
  SoundClocks::get().giveBack(sound_);
}

void SoundTree::add(Channel* channel) {
  const Lock lock(mutex_);
  all_.push_back(channel);
  // A movie has a parent but no grandparent. While the tree is exclusive and has no owner, the
  // next movie added becomes it.
  const bool isMovie = channel->parent && !channel->parent->parent;
  if (isMovie && isExclusive_ && !owner_) owner_ = channel;
}

void SoundTree::remove(Channel* channel) {
  const Lock lock(mutex_);
  letGo(channel);
  std::erase(all_, channel);
  // Children may outlive their parent and must not go on pointing at it. Publishing comes last, so
  // that the new mix is made without the channel.
  for (Channel* each : all_) {
    if (each->parent == channel) each->parent = nullptr;
  }
  publish();
}

// Publishes even when the change fails, since it may have altered something before that. The lock
// is held meanwhile, so the function has to use sampleRateLocked() and not sampleRate(), which
// takes the lock itself.
OSErr SoundTree::change(const std::function<OSErr()>& change) {
  const Lock lock(mutex_);
  const OSErr error = change();
  publish();
  return error;
}

OSErr SoundTree::read(const std::function<OSErr()>& read) const {
  const Lock lock(mutex_);
  return read();
}

// The old mix may call somebody who goes now. When memory is too short for a new one there is silence until
// endSilence() finds some.
//
// A device that stands needs none: a film tells of each of its tracks while it opens and when it goes.
void SoundTree::publish() {
  const bool isHeard = resets_ == 0 && (!hasDevice_ || shallRun());
  auto mix = isHeard ? withoutExceptions([&] {
    mutex_.isHeld();
    return makeMix();
  })
                     : nullptr;
  // No mix is a lack of memory only if there should have been one; otherwise endSilence() would
  // try again for a tree that is meant to be silent.
  isSilenced_ = !mix && isHeard;
  mix_.replace(std::move(mix));
  runOrStop();
}

MRStringRef SoundTree::deviceName() const {
  const Lock lock(mutex_);
  return usedName_;
}
double SoundTree::sampleRate() const {
  const Lock lock(mutex_);
  return sampleRate_;
}
std::uint32_t SoundTree::channels() const {
  const Lock lock(mutex_);
  return channels_;
}
std::vector<std::uint8_t> SoundTree::layoutFor(const Channel& channel) const {
  const Lock lock(mutex_);
  return copyOfLayout(*deviceLayout(channel));
}

OSErr SoundTree::setSampleRate(double rate) {
  // Written this way round, the test refuses NaN as well.
  if (!(rate > 0)) return paramErr;
  AudioDeviceID device = 0;
  {
    // The lock ends with this block, before the host is asked for the new rate, because its notice
    // comes back to this tree. With a device, sampleRate_ is not touched here.
    const Lock lock(mutex_);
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
  const Lock lock(mutex_);
  // A device has its own layout, so the wish of a client counts only without one.
  if (hasDevice_) return;
  channels_ = countChannels(&layout);
  layout_ = copyOfLayout(layout);
  publish();
}

// --- Time

double SoundTree::clock() const { return now() + static_cast<double>(sound_.ahead); }

// A device counts its samples a little faster or slower than the host counts time. The movies' clock gives
// way in steps that nobody notices, and only when more than a millisecond has come together.
void SoundTree::follow(const AudioTimeStamp& time, std::uint32_t frames, double sampleRate) {
  // In microseconds: 512 frames at 44100 are 11610.
  sound_.blockLength = std::llround(frames * 1e6 / sampleRate);
  sound_.nextBlock = static_cast<std::int64_t>(time.hostTime) + sound_.blockLength;
  constexpr double longestPause = 100000, tolerance = 1000, smallestStep = 4, share = 0.01;
  // How far the device's count of samples is before the host's clock; only changes of it matter,
  // as origin_ takes away where it began.
  const double device = time.sampleTime * 1e6 / sampleRate - static_cast<double>(time.hostTime);
  const auto ahead = static_cast<double>(sound_.ahead);
  if (!isFollowing_ || std::abs(device - origin_ - drift_) > longestPause) {
    // After a start or a gap of more than 100 milliseconds the count begins anew, with an origin
    // chosen so that the clock goes on from its present value without a jump.
    origin_ = device - ahead;
    drift_ = ahead;
    isFollowing_ = true;
  }
  // A hundredth of the difference per block smooths out time stamps that come unevenly.
  drift_ += (device - origin_ - drift_) * 0.01;
  // With ahead at 0 and a drift of 1500 the surplus is 500 and the step 5; with a drift of 1200 it
  // would be 2, so the smallest step of 4 is taken.
  const double surplus = std::abs(drift_ - ahead) - tolerance;
  if (surplus > 0)
    sound_.ahead =
        std::llround(ahead + std::copysign(std::max(smallestStep, surplus * share), drift_ - ahead));
}

// --- Sound, on the device's thread

void SoundTree::play(Word reference, const AudioTimeStamp* time, std::uint32_t frames,
                     AudioBufferList* list) {
  auto& tree = *reference.to<SoundTree*>();
  const Published<Mix>::Reading mix(tree.mix_);
  if (mix) tree.follow(*time, frames, mix->sampleRate);
  auto* const samples = static_cast<float*>(list->buffers[0].data);
  const std::uint32_t channels = list->buffers[0].channels;
  // Samples are added to the device's buffer further down, so returning here leaves it as it came.
  if (!mix || mix->channels != channels || tree.buffers_.channels() != channels) return;
  for (std::uint32_t done = 0; done < frames; done += largestBlock) {
    const std::uint32_t count = std::min(frames - done, largestBlock);
    const double clock = static_cast<double>(time->hostTime) + static_cast<double>(tree.sound_.ahead) +
                         done * 1e6 / mix->sampleRate;
    tree.buffers_.clear(count);
    const Rendered rendered = renderMix(*mix, clock, 0, count, tree.buffers_.samples());
    tree.late_ += rendered.late;
    // A new version means that the sound may not follow on smoothly from the last block, so the
    // joint is told of it as of a jump.
    const bool isOther = std::exchange(tree.joinedVersion_, mix->version) != mix->version;
    const std::uint32_t jump = rendered.jump.value_or(0);
    // A jump at frame 200 of 512 splits the block into 0 to 200 and 200 to 512. Without one the
    // first run is empty and the second is the whole block.
    tree.joint_.process(tree.buffers_.samples(), 0, jump, true);
    tree.joint_.process(tree.buffers_.samples(), jump, count, rendered.jump || isOther, rendered.onset);
    for (std::uint32_t i = 0; i < channels; ++i) {
      const float* const from = tree.buffers_.samples()[i];
      // The device wants the channels interleaved: frame 3 of channel 1 in stereo is sample 7.
      for (std::uint32_t frame = 0; frame < count; ++frame)
        samples[std::size_t{done + frame} * channels + i] += from[frame];
    }
  }
}

void SoundTree::playFrame(Word reference, const AudioTimeStamp* time, void* frame, std::uint32_t* size) {
  auto& tree = *reference.to<SoundTree*>();
  const Published<Mix>::Reading mix(tree.mix_);
  const double clock = static_cast<double>(time->hostTime) + static_cast<double>(tree.sound_.ahead);
  if (mix) {
    renderFrame(*mix, clock, frame, size);
  } else {
    *size = 0;
  }
}

std::int32_t SoundTree::render(Word reference, std::uint32_t* flags, const AudioTimeStamp* time,
                               std::uint32_t, std::uint32_t frames, AudioBufferList* buffers) {
  auto& tree = *reference.to<SoundTree*>();
  // Unlike play(), this may wait for the lock and make a mix, so that the client gets sound again
  // as soon as there is memory.
  tree.endSilence();
  const Published<Mix>::Reading mix(tree.mix_);
  if (!mix || buffers->count != mix->channels) return paramErr;
  std::vector<float*> to(buffers->count);
  for (std::uint32_t i = 0; i < buffers->count; ++i) {
    // Reckoned in 64 bits, as four times a large number of frames would overflow 32.
    if (buffers->buffers[i].size < std::uint64_t{frames} * 4) return paramErr;
    buffers->buffers[i].size = 4 * frames;
    to[i] = static_cast<float*>(buffers->buffers[i].data);
    std::fill_n(to[i], frames, 0.0f);
  }
  double position = time->sampleTime;
  // 1200 frames are rendered as 512, 512 and 176. The place comes from the client's sample time,
  // so the clock is 0, where play() gives a clock and no position.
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
  const Lock lock(telling_);
  listeners_.push_back(listener);
}
void SoundTree::removeListener(const AudioContextListener& listener) {
  const Lock lock(telling_);
  // Only the first match goes, so a listener that was added twice has to be removed twice.
  const auto found = std::find_if(listeners_.begin(), listeners_.end(), [&](const auto& each) {
    return each.procedure == listener.procedure && each.refCon == listener.refCon &&
           each.listenerClass == listener.listenerClass && each.notification == listener.notification;
  });
  if (found != listeners_.end()) listeners_.erase(found);
}

void SoundTree::tell(OSType notification) {
  const Lock lock(telling_);
  // A copy, since a listener may add or remove others while it is called; telling_ is recursive
  // and lets it.
  for (const AudioContextListener& each : std::vector(listeners_)) {
    if (each.notification == notification)
      each.procedure(nullptr, each.listenerClass, notification, each.refCon);
  }
}

void SoundTree::endSilence() {
  // The flag is read without the lock, so the usual case costs next to nothing. If memory is still
  // short, publish() sets it again.
  if (!isSilenced_) return;
  const Lock lock(mutex_);
  publish();
}

void SoundTree::task() {
  endSilence();
  const Lock lock(telling_);
  // Read once, so that what comes late during the telling is left for the next call. However much
  // was late since the last time, there is one notice.
  const std::uint32_t late = late_;
  if (std::exchange(toldLate_, late) != late) tell('ovct');
}
