// Giving a movie its audio context, and taking it away.
#include <algorithm>
#include <iterator>
#include <utility>

#include "foundation/debug_keys.h"
#include "foundation/idle_manager.h"
#include "foundation/log.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "kinemo/errors.h"
#include "kinemo/idle_managers.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/track_sound.h"
#include "movie/valid.h"
#include "output/audio_context.h"
#include "output/audio_engine.h"
#include "output/audio_summary.h"
#include "output/channel_layouts.h"
#include "output/metering.h"
#include "output/movie_sound.h"

namespace {

// The value is sent by the address of this copy, without its size. T therefore has to be the type
// the message expects, which is why switches are passed as std::uint8_t.
template <typename T>
OSErr set(KMAudioContext context, OSType messageClass, OSType message, T value, std::uint32_t flags = 0,
          const AudioContextElement* element = nullptr) {
  return KMAudioContextSendMessage(context, messageClass, message, setsAudioValue | flags, nullptr, element,
                                   &value);
}

// --- What the movie wants to hear of

// A device can change on any thread. The movie hears of it on its own, as it hears of another device.
void hearFromContext(KMAudioContext context, OSType messageClass, OSType message, Word reference) {
  const auto movie = reference.to<Movie>();
  // The movie may have ended while the message was on its way.
  if (!isMovie(movie)) return;
  if ((*movie)->isOfThisThread()) {
    AudioContextReconfigCallback(messageClass, message, movie);
  } else {
    // 'perf' and 'devc' are the pair that listen registers hearFromMovie for.
    AudioContextIOProcListenerCallback(context, 'perf', 'devc', reference);
  }
}
void hearFromMovie(Word, OSType propertyClass, OSType property, Word movie) {
  AudioContextReconfigCallback(propertyClass, property, movie.to<Movie>());
}

void listen(Movie movie) {
  set((*movie)->audioContext, audioSettings, audioAddsListener,
      AudioContextListener{sizeof(AudioContextListener), movie, hearFromContext, movie, audioSettings,
                           audioFormatIsNew});
  listenToAudioDevice(movie);
  dropError("without it changes are heard late",
            KMAddMoviePropertyListener_priv(movie, 'perf', 'devc', hearFromMovie, movie));
}
// Names each registration with the same values as listen did. The context is reached through the
// movie, so this has to run before the movie's audioContext is cleared.
void stopListening(Movie movie) {
  KMRemoveMoviePropertyListener_priv(movie, 'perf', 'devc', hearFromMovie, movie);
  stopListeningToAudioDevice(movie);
  set((*movie)->audioContext, audioSettings, audioRemovesListener,
      AudioContextListener{sizeof(AudioContextListener), movie, hearFromContext, movie, audioSettings,
                           audioFormatIsNew});
}

// --- Taking it away

constexpr OSType volumeMeteringKinds[] = {'dcly', 'clay'};

// The steps up to the check for the movie reach the context through the movie, so they come before
// the field is cleared. Metering goes first, while its analyzer and meters still have their
// context.
void takeAway(KMAudioContext context, Movie movie) {
  dropError("levels read 0 without it", SetMovieAudioFrequencyMeteringNumBands_priv(
                                            movie, (*movie)->sound.metering.frequencyKind, nullptr));
  for (OSType kind : volumeMeteringKinds)
    dropError("levels read 0 without it", SetMovieAudioVolumeMeteringEnabled_priv(movie, kind, false));
  if ((*movie)->rate != 0) KMAudioContextStop(context, 0, 5);
  // The extra starts belong to this context and have to be given back to it, not to the next one.
  stopRootSound(movie);
  if ((*movie)->sound.ac3PlayThroughEngaged) {
    set(context, audioSettings, audioPassesFrames, std::uint8_t{0});
    (*movie)->sound.ac3PlayThroughEngaged = false;
  }
  stopListening(movie);
  dropError("each track leaves in any case", ForEachTrack_priv(movie, unsetupTrackAudioSubContext, nullptr));
  // The tracks' handlers and clients may have ended the movie or changed its context meanwhile.
  // Then the fields below are no longer this call's to clear.
  if (!isMovie(movie) || (*movie)->audioContext != context) return;
  (*movie)->audioContext = nullptr;
  (*movie)->output.audioContextGiven = false;
  (*movie)->output.ownsAudioContext = true;
  // Without a client the context can be given to another movie; attach refuses one that still has
  // a client.
  KMAudioContextSetClientID(context, nullptr);
  // Gives back the hold that attach took for the movie. The caller's own hold keeps the context
  // alive for the comparison below.
  KMAudioContextRelease(context);
  // A clock that ran on this context has to be replaced, as the movie no longer holds its source.
  if ((*movie)->clock.source == Word(context)) ChooseMovieClock_priv(movie, 0);
}

void detach(Movie movie) {
  // Kept aside because the movie's field is null, or holds another context, by the time of the
  // release.
  KMAudioContext const context = (*movie)->audioContext;
  if (!context) return;
  KMAudioContextRetain(context);  // clients who are called meanwhile may take it away, too
  takeAway(context, movie);
  KMAudioContextRelease(context);
}

// --- Giving it

// A constant pitch is a wish: without a processor for it, the pitch follows the speed.
OSErr addVariableSpeed(Movie movie, KMAudioContext context) {
  // A reference to the movie's own setting, so a fallback below also changes what the movie says
  // of itself.
  bool& keepsPitch = (*movie)->sound.pitchControl;
  KMDebugKeysGetBoolean_priv("ConstantPitchVarispeed", &keepsPitch, keepsPitch, nullptr, usualDebugKeyMode);
  if (keepsPitch) {
    OSErr error = KMAudioContextAddProcessor(context, 1, &kAudioContextProcessorVariSpeedCP);
    // A processor that can be added but not initialized counts as a failure too.
    if (error == noErr) error = KMAudioContextInitialize(context);
    if (error == noErr) return noErr;
    // Taken out again so that the plain processor does not come on top of it.
    KMAudioContextRemoveProcessor(context, 1, &kAudioContextProcessorVariSpeedCP);
    keepsPitch = false;
  }
  const OSErr error = KMAudioContextAddProcessor(context, 1, &kAudioContextProcessorVariSpeed);
  return error == noErr ? KMAudioContextInitialize(context) : error;
}

// On success the context is also initialized, by addVariableSpeed, once all the processors are in
// place.
OSErr addProcessors(Movie movie, KMAudioContext context) {
  constexpr AudioProcessorDescription processors[] = {
      kAudioContextProcessorInputMixer, kAudioContextProcessorVolume, kAudioContextProcessorBalance,
      kAudioContextProcessorMute};
  OSErr error = KMAudioContextAddProcessor(context, 4, processors);
  // A context that another movie gave back still has those of that movie, and its settings with them.
  if (error != noErr && KMAudioContextRemoveProcessor(context, 4, processors) == noErr) {
    KMAudioContextRemoveProcessor(context, 1, &kAudioContextProcessorVariSpeedCP);
    KMAudioContextRemoveProcessor(context, 1, &kAudioContextProcessorVariSpeed);
    error = KMAudioContextAddProcessor(context, 4, processors);
  }
  if (error == noErr) return addVariableSpeed(movie, context);
  logTrouble("PrivateSetMovieAudioContext failed to add movie processors (%ld)", static_cast<long>(error));
  return error;
}

// Without addsProcessors the context is neither given processors nor initialized here; whoever
// passes it has to have done so. An error leaves the undoing to attach.
OSErr setUp(Movie movie, KMAudioContext context, bool addsProcessors) {
  OSErr error = addsProcessors ? addProcessors(movie, context) : OSErr{noErr};
  constexpr AudioContextElement output{sizeof output, 10, 1, 0};
  if (error == noErr) error = set(context, audioSettings, 'aets', std::uint8_t{1}, 0, &output);
  if (error != noErr) return error;
  AudioStreamBasicDescription format{};
  error = KMAudioContextGetParentContextFormat_priv(context, &format, nullptr, nullptr);
  // A format without a sample rate is of no use for the summary, so it is treated like a failed
  // read.
  if (error == noErr && format.sampleRate == 0) error = paramErr;
  if (error == noErr) {
    (*movie)->sound.summaryFormat = format;
    (*movie)->sound.summarySampleRate = 0;  // the new mixer has to hear of the movie's channels, too
  } else {
    logTrouble("Could not get context output ASBD?!");
  }
  return error;
}

// Lets the tracks join the context, then settles the clock. The tracks of an inactive movie are
// not asked, so they do not join here.
void giveToMedia(Movie movie) {
  bool isNeeded = false;
  if ((*movie)->active)
    dropError("the flag is the answer", ForEachTrack_priv(movie, needsMovieAudioContext, &isNeeded));
  if (isNeeded) {
    {
      // The summary waits until all the tracks have joined. The inner block ends the delay before
      // the summary is made below.
      const DeferredAudioSummary deferred(movie);
      dropError("each track is silent without its own",
                ForEachTrack_priv(movie, setupTrackAudioSubContext, nullptr));
    }
    if (isMovie(movie)) dropError("it is made again with the next change", updateAudioSummary(movie));
    if (!isMovie(movie)) return;
  }
  const MovieClock& clock = (*movie)->clock;
  // A clock chosen by a client is kept. Otherwise a new one is chosen if tracks use the context or
  // the movie runs on its default clock.
  if ((isNeeded || clock.usesDefaultClock) && !clock.chosenByClient) ChooseMovieClock_priv(movie, 0);
}

// The context begins with the usual settings.
void passSettingsOn(Movie movie, KMAudioContext context) {
  constexpr std::uint32_t usualQuality = 0x8000;
  const MovieSound& sound = (*movie)->sound;
  // Only what differs from the usual is sent. A gain of 1 and a sound check of 0, for example,
  // make a volume of 1, so nothing is said.
  if (sound.quality != usualQuality)
    set(context, audioSettings, audioQuality, sound.quality, leavesStreamAlone);
  if (sound.pitch != 0) set(context, audioLevels, audioPitch, sound.pitch);
  if (sound.mute) set(context, audioLevels, audioMute, std::uint8_t{1});
  if (sound.preferredVolumeGain != 1 || sound.soundCheck != 0)
    set(context, audioLevels, audioVolume, linearVolume(movie));
  if (sound.balance != 0) set(context, audioLevels, audioBalance, sound.balance);
  // A rate of 0 is not passed on.
  if (const Fixed rate = GetTimeBaseEffectiveRate_priv((*movie)->timeBase)) tellSoundRate(movie, rate);
}

// What a movie measures of its sound, to be measured in another context too.
class Meters {
 public:
  // Has to be made before anything is switched off, because it reads the state that switching off
  // clears. If a getter refuses, the measure counts as off.
  explicit Meters(Movie movie) : frequencyKind_((*movie)->sound.metering.frequencyKind) {
    if (frequencyKind_)
      dropError("off without a context",
                GetMovieAudioFrequencyMeteringNumBands_priv(movie, frequencyKind_, &bands_));
    for (std::size_t i = 0; i < std::size(measuresVolume_); ++i)
      dropError("off without a context",
                GetMovieAudioVolumeMeteringEnabled_priv(movie, volumeMeteringKinds[i], &measuresVolume_[i]));
  }
  // The setters look at the movie as it is now, so they find the new context even if a track was
  // metered before.
  void setAgain(Movie movie) {
    if (bands_)
      dropError("levels read 0 without it",
                SetMovieAudioFrequencyMeteringNumBands_priv(movie, frequencyKind_, &bands_));
    for (std::size_t i = 0; i < std::size(measuresVolume_); ++i) {
      if (measuresVolume_[i])
        dropError("levels read 0 without it",
                  SetMovieAudioVolumeMeteringEnabled_priv(movie, volumeMeteringKinds[i], true));
    }
  }

 private:
  OSType frequencyKind_;
  std::uint32_t bands_ = 0;
  bool measuresVolume_[std::size(volumeMeteringKinds)] = {};
};

// Gives the movie a context in place of the one it may have. If the setup fails, the movie is left
// without any, since the old one has already gone. A noErr can also mean that a client stepped in
// and this context was not kept.
OSErr attach(Movie movie, KMAudioContext context, bool addsProcessors) {
  Word client;
  // A context serves one movie at a time: an ID that is already set means it is taken.
  if (KMAudioContextGetClientID(context, &client) != noErr || client != Word()) return paramErr;
  Meters meters(movie);
  // Done while the old context, or the track metered without one, can still be reached.
  for (OSType kind : volumeMeteringKinds)
    dropError("levels read 0 without it", SetMovieAudioVolumeMeteringEnabled_priv(movie, kind, false));

  // The device of the new context runs before that of the old one stops.
  if ((*movie)->audioContext) {
    // With 2 extra starts the new context is started twice, then detach stops the old one twice
    // and leaves the count at 0. The 2 is put back afterwards, and now stands for the new context.
    const std::int32_t starts = (*movie)->clock.extraRootStarts;
    for (std::int32_t i = 0; i < starts; ++i) KMAudioContextStartRootContext(context);
    detach(movie);
    if (!isMovie(movie) || (*movie)->audioContext) {  // a client who was called has given it another one
      // The movie did not keep this context, so the starts made in advance are taken back.
      for (std::int32_t i = 0; i < starts; ++i) KMAudioContextStopRootContext(context);
      return noErr;
    }
    (*movie)->clock.extraRootStarts = starts;
  }
  // The ID marks the context as taken, and the retain below is the movie's own hold; takeAway
  // undoes both.
  KMAudioContextSetClientID(context, movie);
  (*movie)->audioContext = KMAudioContextRetain(context);
  (*movie)->output.ownsAudioContext = true;
  // Made once and kept from one context to the next. It asks for no idle time until somebody sets
  // one.
  if (!(*movie)->sound.idleManager) {
    KMIdleManager const manager = KMIdleManagerOpen_priv();
    KMIdleManagerSetNextIdleTimeNever_priv(manager);
    KMIdleManagerSetParent_priv(manager, (*movie)->idleManager);
    (*movie)->sound.idleManager = manager;
  }
  const OSErr error = setUp(movie, context, addsProcessors);
  if (error != noErr) {
    // The starts are given back while the movie still points to the context; then its ID and the
    // movie's hold go.
    stopRootSound(movie);
    (*movie)->audioContext = nullptr;
    KMAudioContextSetClientID(context, nullptr);
    KMAudioContextRelease(context);
    return error;
  }
  giveToMedia(movie);
  // Whoever heard of the new summary may have ended the movie, or given it another context.
  if (!isMovie(movie) || (*movie)->audioContext != context) return noErr;
  // Metering needs the context in place and the tracks in it, so it follows giveToMedia.
  meters.setAgain(movie);
  passSettingsOn(movie, context);
  // A running movie starts to sound only now, with its volume, mute and balance already passed on.
  if ((*movie)->rate != 0) RestartAudioContextAtCurrentTime(movie, 0x75);
  readSoundOverloads(movie, &(*movie)->clock.overloadCountBase);
  (*movie)->clock.overloadCountAtStop = 0;
  // Comes last, so the early returns above leave no listener behind.
  listen(movie);
  return noErr;
}

}  // namespace

// Each start that succeeds is counted, and stopRootSound makes one stop for each. The count does
// not change when this returns false.
bool startRootSound(Movie movie) {
  if (!(*movie)->audioContext || KMAudioContextStartRootContext((*movie)->audioContext) != noErr)
    return false;
  ++(*movie)->clock.extraRootStarts;
  return true;
}

// The count is lowered in the movie itself and ends at 0, so a second call does nothing. While it
// is above 0 the movie must still have its context.
void stopRootSound(Movie movie) {
  for (std::int32_t& starts = (*movie)->clock.extraRootStarts; starts > 0; --starts) {
    KMAudioContextStopRootContext((*movie)->audioContext);
  }
}

// The context is handed out without a further hold; a caller who wants to keep it has to retain
// it.
OSErr GetMovieAudioContext_priv(Movie movie, KMAudioContext* context) {
  if (!isValid(movie)) return invalidMovie;
  if (!context) return recorded(paramErr);
  *context = (*movie)->audioContext;
  return noErr;
}

OSErr SetMovieAudioContext_priv(Movie movie, KMAudioContext context) {
  return PrivateSetMovieAudioContext_priv(movie, context, 0);
}

// Null takes the context away, and the one the movie already has is left as it is, with noErr in
// both cases.
OSErr PrivateSetMovieAudioContext_priv(Movie movie, KMAudioContext context, std::uint32_t flags) {
  constexpr std::uint32_t leavesProcessorsOut = 0x1;
  if (!isValid(movie)) return invalidMovie;
  OSErr error = noErr;
  if (!context) {
    detach(movie);
  } else if (context != (*movie)->audioContext) {
    error = initializeAudioEngine();
    if (error == noErr) error = attach(movie, context, !(flags & leavesProcessorsOut));
  }
  return recorded(error);
}

void RestartAudioContextAtCurrentTime(Movie movie, std::uint32_t flags) {
  if (!(*movie)->audioContext || !(*movie)->timeBase) return;
  const TimeRecord now = soundTimeOfMovie(movie, true);
  // The sound cannot start before 0: a time of -20 starts at 0.
  AudioStartTime start{static_cast<double>(std::max<wide>(now.value, 0)), 0, true};
  Microseconds(&start.hostTime);
  // Backwards, the media are told of this time before the context starts.
  if ((*movie)->effectiveRate < 0) tellMediaTimeStampCalibration(movie, now);
  KMAudioContextStart((*movie)->audioContext, &start, 0, flags);
}

// A new device needs the whole round of stop, message, summary and restart; for other news a new
// summary is enough.
void AudioContextReconfigCallback(OSType, OSType notification, Movie movie) {
  if (!isMovie(movie)) return;
  if (notification != audioDeviceIsNew) {
    dropError("it is made again with the next change", updateAudioSummary(movie));
    return;
  }
  KMAudioContext const context = (*movie)->audioContext;
  // Remembered before the stop, so that only a movie that was running is started again.
  const bool restarts = context && (*movie)->rate != 0;
  if (restarts) KMAudioContextStop(context, 0, 1);
  if (context)
    KMAudioContextSendMessage(context, audioSettings, audioDeviceIsNew, setsAudioValue, nullptr, nullptr,
                              nullptr);
  // Nothing that was known of the old device holds for the new one.
  if ((*movie)->sound.summaryDeferral <= 0) {
    (*movie)->sound.summarySampleRate = 0;
    ChannelLayoutAccumulatorDispose(std::exchange((*movie)->sound.channelLayoutAccumulator, nullptr));
  }
  dropError("it is made again with the next change", updateAudioSummary(movie));
  // Making the summary can call clients, so the movie is checked again before each further step.
  // Listeners are told last, when the new state is in place.
  if (restarts && isMovie(movie)) RestartAudioContextAtCurrentTime(movie, 0x31);
  if (isMovie(movie)) notifyMovieListeners(movie, 'audi', 'dcly');
}
