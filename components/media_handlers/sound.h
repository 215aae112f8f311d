// What is heard of a media: its sound goes to an audio context of the track's own, below that of the movie.
#pragma once

#include <memory>
#include <optional>

#include "kinemo/audio_engine.h"
#include "sound_cache.h"
#include "sound_source.h"

// Lets a movie work out anew what its sound tracks are mixed to. Who hears of that may end the movie, and the
// handler with it.
void soundFormatHasChanged(Movie movie);

class Sound {
 public:
  explicit Sound(MediaHandler& handler) : source(handler), handler_(handler) {}
  ~Sound() { leaveContext(); }
  Sound(const Sound&) = delete;
  Sound& operator=(const Sound&) = delete;

  // The movie's context, or NULL for none any more.
  [[nodiscard]] OSErr setParent(KMAudioContext parent);
  KMAudioContext context() const { return context_; }

  // A track that is switched off, or whose movie stands aside, is silent at once.
  void enable(bool isOn);
  // Whether the same track can hold the sound of another one: what has fewer channels is heard from where the
  // other one has some too.
  bool canJoin(Sound& other);
  // Whether rate, channels or layout are others than they were the last time.
  bool hasNewFormat();

  // --- What the movie does
  void preroll(TimeValue time, Fixed rate);
  void rateChanged(Fixed rate);
  // The movie's time jumped, or the track plays something else.
  void timeChanged() { readAhead(); }
  void contentsChanged();
  // Another part of the movie plays, or it loops otherwise.
  void partChanged();
  // Reads ahead from where the movie is, and says when to do it again.
  void task(TimeValue time);
  // The movie begins, or goes on elsewhere.
  void begin() { connect(); }  // once more, if memory was short before

  // --- Settings
  void setVolume(std::int16_t volume);
  // For whoever does not play but wants the sound itself, and waits for it.
  void setSynchronous(bool isOn);
  bool isSynchronous() const { return isSynchronous_; }
  void tellLevels();
  [[nodiscard]] OSErr setMetered(bool isOn);
  [[nodiscard]] OSErr send(OSType messageClass, OSType message, std::uint32_t flags, void* value,
                           const AudioContextElement* element = nullptr) const;

  SoundSource source;
  float gain = 1;
  bool isMute = false, isMetered = false;
  std::int16_t bass = 0, treble = 0;  // in 32nds of a decibel
  std::vector<std::uint8_t> layout;   // when a client set another one

 private:
  static std::int32_t supply(Word sound, std::uint32_t* flags, const AudioTimeStamp* time, std::uint32_t bus,
                             std::uint32_t frames, AudioBufferList* buffers);
  static void supplyFrame(Word sound, std::int64_t number, void* frame, std::uint32_t* size);
  // AC-3 can go over the wire as it is.
  bool hasFrames() { return source.format().format == 'ac-3' && source.format().sampleRate > 0; }
  FoundSound readFrame(std::int64_t number, std::uint8_t* bytes);
  void leaveContext();
  // Lets the context know the format, and fetch the sound.
  void connect();
  void disconnect();
  // Whether the movie uses the track as it plays now. Who wants the sound itself has chosen the track.
  bool isUsed() const;
  // Tells the context which part of the movie plays.
  void tellPart();
  void forget();
  // All tracks of a movie have to go the same way.
  void turnRound(Fixed rate);
  void readAhead();
  void readAheadFrom(std::int64_t movieFrame);
  FoundSound read(std::int64_t first, std::uint32_t frames, float* const* channels);

  MediaHandler& handler_;
  KMAudioContext context_ = nullptr;
  Track track_ = nullptr;  // whose context it is
  float volume_ = 1;
  bool isOn_ = false, goesBack_ = false, isConnected_ = false;
  bool isSynchronous_ = false;
  bool isStale_ = false;  // what is known of the sound does not hold any more
  double rate_ = 0;       // the format that was asked for last
  std::uint32_t channels_ = 0;
  std::vector<std::uint8_t> usedLayout_;
  int timesGrown_ = 0;                   // the data, as far as it was read ahead
  double secondsAhead_ = 1;              // that were read, at the speed of now
  std::optional<AudioPlayedPart> part_;  // as the context knows it
  std::unique_ptr<SoundCache<float>> cache_;
  // Of a loop, for the moment when that begins again, or of what a playing film was prerolled for.
  std::unique_ptr<SoundCache<float>> beginning_;
  std::unique_ptr<SoundCache<std::uint8_t>> frames_;
};
