// Contexts that are heard together: those below one device, or below one client that fetches the sound.
//
// The contexts' settings may be changed on any thread. From them a mix is made anew after each change, and
// the device's thread reads that without waiting.
#pragma once

#include <atomic>
#include <functional>

#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "host/published.h"
#include "host/sound_devices.h"
#include "mix.h"
#include "shared/sound_clock.h"

// What one context does with its sound. Only SoundTree::change() and read() let others at it.
struct Channel {
  Channel* parent = nullptr;  // NULL at the root
  AudioSupplier supplier{};
  AudioFrameSupplier frames{};
  // What comes in; without a layout it is that of the device.
  double sampleRate = 0;
  std::vector<std::uint8_t> layout;
  // What each channel of the device is for; empty when it is as usual.
  std::vector<std::uint8_t> outputLayout;
  bool sendsFrames = false;  // over the wire, in place of samples

  float volume = 1, balance = 0, speed = 1;
  bool keepsPitch = false;     // also at another speed
  float bass = 0, treble = 0;  // of a track, in decibels
  bool isMute = false;
  bool plays = false, isPaused = false;
  Transport transport;
  AudioPlayedPart part = wholeMovie;
  std::shared_ptr<Insert> insert, analyzer;
  bool metersMovie = false, metersDevice = false;
  bool deviceIsNew = false;
  bool isSeparate = false;  // a movie whose tracks were mixed on their own last, not into the device's sound

  // Kept from one mix to the next.
  std::shared_ptr<Playhead> playhead = std::make_shared<Playhead>();
  std::shared_ptr<TrackReader> reader;
  std::shared_ptr<SteadyPitch> steadyPitch;
  std::shared_ptr<ToneFilter> toneFilter;
  std::shared_ptr<Fader> fader, movieFader;
  std::shared_ptr<Levels> levels, deviceLevels;

  const AudioChannelLayout* layoutOrNull() const {
    return layout.empty() ? nullptr : reinterpret_cast<const AudioChannelLayout*>(layout.data());
  }
};

// The places of a device's loudspeakers, with a description of each. Sound servers put the last two of eight
// beside the centre, where films usually have sides.
std::vector<std::uint8_t> deviceLoudspeakers(std::uint32_t channels);

class SoundTree {
 public:
  SoundTree();
  ~SoundTree();
  SoundTree(const SoundTree&) = delete;
  SoundTree& operator=(const SoundTree&) = delete;

  void add(Channel* channel);
  void remove(Channel* channel);
  // Changes settings, and lets them be heard.
  [[nodiscard]] OSErr change(const std::function<OSErr()>& change);
  [[nodiscard]] OSErr read(const std::function<OSErr()>& read) const;

  // --- Where the sound goes. The name is NULL for the device that plays by default.
  void useDevice(MRStringRef name);
  [[nodiscard]] OSErr start();
  [[nodiscard]] OSErr stop();
  bool hasDevice() const { return hasDevice_; }
  // Whether it was started and plays nothing yet.
  bool waitsForDevice() const;
  // NULL without one. It is the tree's.
  MRStringRef deviceName() const;

  double sampleRate() const;
  // Inside change().
  double sampleRateLocked() const {
    mutex_.isHeld();
    return sampleRate_;
  }
  [[nodiscard]] OSErr setSampleRate(double rate);
  // Of the device, or what a client asked for.
  std::uint32_t channels() const;
  // What each channel of the device is for, by the wish of a context if that fits the device.
  std::vector<std::uint8_t> layoutFor(const Channel& channel) const;
  // For a client that fetches the sound.
  void setLayout(const AudioChannelLayout& layout);

  // The next movie has the device for itself, until it sends no frames any more or goes.
  void makeExclusive();
  // Lets the wire carry the frames of a movie, or samples again. paramErr when the device cannot do it.
  [[nodiscard]] OSErr sendFrames(Channel* movie, bool isOn);

  std::uint32_t lateCount() const { return late_; }
  // What the movies' clock shows now, in microseconds.
  double clock() const;
  // What that follows. It outlives the tree.
  const SoundClock& soundClock() const { return sound_; }

  // For a client that fetches the sound: the procedure of an AudioSupplier.
  static std::int32_t render(Word tree, std::uint32_t* flags, const AudioTimeStamp* time, std::uint32_t bus,
                             std::uint32_t frames, AudioBufferList* buffers);

  void addListener(const AudioContextListener& listener);
  void removeListener(const AudioContextListener& listener);
  // Tells of sound that came too late since the last time.
  void task();

 private:
  static void play(Word tree, const AudioTimeStamp* time, std::uint32_t frames, AudioBufferList* buffers);
  static void playFrame(Word tree, const AudioTimeStamp* time, void* frame, std::uint32_t* size);
  static void hardwareChanged(Word tree);
  [[nodiscard]] OSErr switchWire(bool carriesFrames) REQUIRES(mutex_);
  void letGo(Channel* movie) REQUIRES(mutex_);
  void follow(const AudioTimeStamp& time, std::uint32_t frames, double sampleRate);
  OSType followDevice() REQUIRES(mutex_);
  void readDevice(const AudioStreamBasicDescription& format) REQUIRES(mutex_);
  void resetProcessors();
  std::unique_ptr<const Mix> makeMix() REQUIRES(mutex_);
  void noteWhatIsHeard(Mix* mix) REQUIRES(mutex_);
  void publish() REQUIRES(mutex_);
  void endSilence();
  bool shallRun() const REQUIRES(mutex_);
  void runOrStop() REQUIRES(mutex_);
  void tell(OSType notification);
  void keepReader(Channel& track, const Channel& movie) const REQUIRES(mutex_);
  MovieMix mixOf(Channel& movie) REQUIRES(mutex_);
  TrackMix mixOf(Channel& track, const Channel& movie, const AudioChannelLayout* to, std::uint32_t toChannels)
      REQUIRES(mutex_);
  const AudioChannelLayout* deviceLayout(const Channel& movie) const REQUIRES(mutex_);

  mutable Mutex mutex_;
  std::vector<Channel*> all_ GUARDED_BY(mutex_);
  std::atomic<bool> hasDevice_ = false;
  bool isRunning_ GUARDED_BY(mutex_) = false;
  std::uint32_t starts_ GUARDED_BY(mutex_) = 0;
  bool isExclusive_ GUARDED_BY(mutex_) = false;
  Channel* owner_ GUARDED_BY(mutex_) = nullptr;  // whom the device belongs to then
  Owned<MRStringRef> name_ GUARDED_BY(mutex_), usedName_ GUARDED_BY(mutex_);
  AudioDeviceID device_ GUARDED_BY(mutex_) = 0;
  double sampleRate_ GUARDED_BY(mutex_) = 44100;
  std::uint32_t channels_ GUARDED_BY(mutex_) = 2;
  std::vector<std::uint8_t> layout_ GUARDED_BY(mutex_);

  Published<Mix> mix_;
  std::atomic<bool> isSilenced_ = false;         // memory was too short for a mix
  std::uint32_t resets_ GUARDED_BY(mutex_) = 0;  // of the clients' processors, which stand meanwhile
  std::atomic<std::uint32_t> late_ = 0;
  // What follows the tracks that are heard.
  std::vector<const TrackReader*> heard_ GUARDED_BY(mutex_);
  std::uint32_t version_ GUARDED_BY(mutex_) = 0;
  // Of the device's thread; made anew only while it stands.
  ChannelBuffers buffers_{0, 0};
  Joint joint_{0};
  std::uint32_t joinedVersion_ = 0;

  // How the device's samples go by, beside the host's clock; in microseconds.
  SoundClock& sound_;
  double drift_ = 0, origin_ = 0;
  bool isFollowing_ = false;

  RecursiveMutex telling_;  // taken before the other one
  std::vector<AudioContextListener> listeners_ GUARDED_BY(telling_);
  std::uint32_t toldLate_ GUARDED_BY(telling_) = 0;
};
