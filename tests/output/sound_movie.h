// A movie whose tracks play sound through its audio context, in a format that the test sets.
#pragma once

#include <gtest/gtest.h>

#include <deque>

#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "movie/movie.h"
#include "tests/support/test_sound.h"

// What one media says of its sound, and what it was told.
struct MediaSound {
  // The fields down to hasLayout are answers that a test may change; the rest, apart from
  // description, record what the handler was told. Their starting values show that no call has
  // come yet: volume stays -1 until setVolume, context null until setContext.
  double rate = 44100;
  std::uint32_t channels = 2, sampleSize = 16;
  AudioChannelLayout layout{audioLayoutStereo, 0, 0};
  bool hasLayout = true;
  KMAudioContext context = nullptr;
  std::int16_t volume = -1;
  Handle localization = nullptr;
  float gain = 0;
  std::uint8_t isMute = 0, isMetered = 0;
  int meteringCalls = 0;
  std::vector<std::uint32_t> bandEdges;
  Handle description = nullptr;  // of all its samples; the test's
};
// Each open instance keeps a pointer to its element as storage. A deque leaves its elements in
// place when more are appended; a vector could move them and break the pointers of earlier media.
inline std::deque<MediaSound> mediaSounds;  // in the order in which the media were made

namespace sound_movie {

inline OSErr open(Word, ComponentInstance instance) {
  SetComponentInstanceStorage(instance, &mediaSounds.emplace_back());
  return noErr;
}
inline OSErr initialize(Word, Media, Handle, OSType) { return noErr; }
inline OSErr complete(Word, const MediaMovieCompleteRecord*) { return noErr; }
inline OSErr enable(Word, bool) { return noErr; }
inline OSErr setContext(MediaSound* media, KMAudioContext context) {
  media->context = context;
  return noErr;
}
// The handle is emptied first, so it holds no leftovers after noSuchSampleDescription. On success
// it gets a copy, and the test keeps its own handle.
inline OSErr describe(MediaSound* media, std::int32_t, Handle description) {
  EmptyHandle(description);
  return media->description ? HandAndHand(media->description, description) : OSErr{noSuchSampleDescription};
}
// The parameters come packed: a 16-bit count and, directly behind it at offset 2, the pointer to
// the edges. That pointer is misaligned, so it is copied out with memcpy.
inline OSErr setBands(MediaSound* media, const char* bands) {
  std::uint16_t count = 0;
  const std::uint32_t* edges = nullptr;
  std::memcpy(&count, bands, sizeof count);
  std::memcpy(&edges, bands + sizeof count, sizeof edges);
  media->bandEdges.assign(edges, edges + count);
  return noErr;
}
inline OSErr getBandLevels(MediaSound* media, std::uint8_t* levels) {
  for (std::size_t i = 0; i < media->bandEdges.size(); ++i) levels[i] = 255;
  return noErr;
}
inline OSErr setVolume(MediaSound* media, std::int16_t volume) {
  media->volume = volume;
  return noErr;
}
inline OSErr setLocalization(MediaSound* media, Handle settings) {
  media->localization = settings;
  return noErr;
}
inline OSErr hasCharacteristic(Word, OSType characteristic, bool* has) {
  *has = characteristic == 'ears';
  return noErr;
}
// Only layout and metering are described here, although get answers more. Clearing hasLayout hides
// 'tlay' from this call alone; get still gives the layout.
inline OSErr getInfo(MediaSound* media, OSType, OSType property, OSType*, std::uint32_t* size,
                     std::uint32_t* flags) {
  const bool isLayout = property == 'tlay', isMetering = property == 'mtre';
  if (!isMetering && !(isLayout && media->hasLayout)) return noSuchProperty;
  if (size) *size = isLayout ? sizeof media->layout : 1;
  if (flags) *flags = isLayout ? propertyIsReadable : propertyIsReadable | propertyIsWritable;
  return noErr;
}
// Copies sizeof(T) bytes without checking a buffer size, so the argument's type decides how much
// is written. The float parameter of answerLevels keeps -6 from going out as an integer.
template <typename T>
OSErr answer(void* to, const T& value) {
  std::memcpy(to, &value, sizeof value);
  return noErr;
}
// The caller puts the channel count into the first four bytes and the levels go behind it: for 2
// channels, floats at offsets 4 and 8.
inline OSErr answerLevels(void* to, float level) {
  std::uint32_t channels = 0;
  std::memcpy(&channels, to, sizeof channels);
  for (std::uint32_t i = 0; i < channels; ++i) answer(static_cast<char*>(to) + 4 + 4 * i, level);
  return noErr;
}
inline OSErr get(MediaSound* media, OSType, OSType property, std::uint32_t, void* value, std::uint32_t*) {
  switch (property) {
    case 'strf':
      // A frame takes 2 * channels bytes, 4 for stereo, and is a packet by itself. A changed
      // sampleSize shows in 'mssz' but not here.
      return answer(value, AudioStreamBasicDescription{media->rate, 'lpcm', audioIsSigned | audioIsPacked,
                                                       2 * media->channels, 1, 2 * media->channels,
                                                       media->channels, 16, 0});
    case 'mssz':
      return answer(value, media->sampleSize);
    case 'tlay':
      return answer(value, media->layout);
    case 'gain':
      return answer(value, media->gain);
    case 'mute':
      return answer(value, media->isMute);
    case 'mtre':
      return answer(value, media->isMetered);
    case 'mtra':
      return answerLevels(value, -6);
    case 'mtrp':
      return answerLevels(value, -3);
    default:
      return noSuchProperty;
  }
}
// Properties other than these three are accepted and ignored, so noErr does not prove that
// something was stored.
inline OSErr set(MediaSound* media, OSType, OSType property, std::uint32_t, const void* value) {
  if (property == 'gain') std::memcpy(&media->gain, value, sizeof media->gain);
  if (property == 'mute') std::memcpy(&media->isMute, value, sizeof media->isMute);
  if (property == 'mtre') {
    std::memcpy(&media->isMetered, value, sizeof media->isMetered);
    ++media->meteringCalls;
  }
  return noErr;
}

inline void registerHandler(OSType type, bool usesContext) {
  std::vector<ComponentOperation> operations = {
      {openComponentSelector, receiveCall<open>},
      {MediaHandlerInitSelector, receiveCall<initialize>},
      {MediaGetMovieCompleteSelector, receiveCall<complete>},
      {MediaEnableSelector, receiveCall<enable>},
      {MediaGetSampleDescriptionSelector, receiveCall<describe>},
      {MediaSetSoundEqualizerBandsSelector, receiveCall<setBands>},
      {MediaGetSoundEqualizerBandLevelsSelector, receiveCall<getBandLevels>},
      {MediaSetVolumeSelector, receiveCall<setVolume>},
      {MediaSetSoundLocalizationSelector, receiveCall<setLocalization>},
      {MediaHasCharacteristicSelector, receiveCall<hasCharacteristic>},
      {KMGetComponentPropertyInfoSelector, receiveCall<getInfo>},
      {KMGetComponentPropertySelector, receiveCall<get>},
      {KMSetComponentPropertySelector, receiveCall<set>},
  };
  // Without this entry the handler never hears of a context, and MediaSound::context stays null.
  if (usesContext) operations.push_back({MediaSetParentAudioContextSelector, receiveCall<setContext>});
  RegisterComponent({{'mhlr', type, 'test', componentIsThreadSafe, 0}, 1, "Sound", operations, {}});
}

}  // namespace sound_movie

class SoundMovie {
 public:
  SoundMovie() {
    EnterMovies();
    useTestSound();
    // Makes the media of this movie count from 0 again. It also destroys the records that handlers
    // of an older SoundMovie point to, so two of them must not have media at the same time.
    mediaSounds.clear();
    static const bool isRegistered = [] {
      sound_movie::registerHandler('sctx', true);
      sound_movie::registerHandler('sown', false);
      return true;
    }();
    EXPECT_TRUE(isRegistered);
    movie = NewMovie(0);
  }
  ~SoundMovie() {
    DisposeMovie(movie);
    ExitMovies();
  }
  SoundMovie(const SoundMovie&) = delete;
  SoundMovie& operator=(const SoundMovie&) = delete;
  operator Movie() const { return movie; }
  MovieType* operator->() const { return *movie; }

  // 'sctx' plays through the movie's context, 'sown' by itself.
  Track add(OSType type = 'sctx') const {
    Track track = NewMovieTrack(movie, 0, 0, 0x100);
    EXPECT_NE(NewTrackMedia(track, type, 600, nullptr, 0), nullptr) << GetMoviesError();
    return track;
  }
  // Gives the movie a context on the default device.
  KMAudioContext connect() const {
    KMAudioContext context = newTestContext();
    EXPECT_EQ(SetMovieAudioContext(movie, context), noErr);
    // Gives up the reference from newTestContext. The caller gets a pointer that it does not own
    // and must not release.
    KMAudioContextRelease(context);
    return context;
  }
  void play() const {
    // 6000 units at 600 a second are 10 seconds. Tracks from add hold no samples and so give the
    // movie no duration to play; this stop time gives the clock room to run.
    const TimeRecord end{6000, 600, nullptr};
    SetTimeBaseStopTime(GetMovieTimeBase(movie), &end);
    StartMovie(movie);
    EXPECT_EQ(GetMoviesError(), noErr);
  }

  Movie movie;
};

// As the device or the mixer does.
inline void announceNewFormat() {
  // Throws when nobody listens for 'cnfg', so a missing listener fails the test.
  const AudioContextListener& listener = testSound.listeners.at('cnfg');
  listener.procedure(nullptr, 'aelp', 'cnfg', listener.refCon);
}

// Counts the notices of one property of class 'audi'.
class SoundListener {
 public:
  // Registers its own address, so it cannot be copied, and it must go before the movie does,
  // because the destructor needs the movie to unregister.
  SoundListener(Movie movie, OSType property) : movie_(movie), property_(property) {
    EXPECT_EQ(KMAddMoviePropertyListener(movie, 'audi', property, hear, this), noErr);
  }
  ~SoundListener() { KMRemoveMoviePropertyListener(movie_, 'audi', property_, hear, this); }
  SoundListener(const SoundListener&) = delete;
  SoundListener& operator=(const SoundListener&) = delete;
  // Also sets the count back to 0, so each call tells of the notices since the one before.
  int heard() { return std::exchange(count_, 0); }

 private:
  static void hear(Word, OSType, OSType, Word self) { ++self.to<SoundListener*>()->count_; }
  Movie movie_;
  OSType property_;
  int count_ = 0;
};
