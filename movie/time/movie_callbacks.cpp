// How a movie follows its time base: when rate or time change, its sound and its media hear of it.
#include <algorithm>
#include <cassert>
#include <cmath>

#include "foundation/debug_keys.h"
#include "foundation/idle_manager.h"
#include "foundation/log.h"
#include "foundation/movie_list.h"
#include "host/drop_error.h"
#include "host/service_role.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/own_plug_ins/sound_media.h"
#include "kinemo/time_bases.h"
#include "kinemo/time_callbacks.h"
#include "movie/coverage.h"
#include "movie/in_use.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/tasking.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_walk.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"
#include "output/audio_context.h"
#include "output/visual_context.h"

namespace {

// Keeps a movie's sound, media and tables in step with its time base through two callbacks, which
// GetMovieTimeBase_priv creates and arms when they are missing. On a change of rate,
// movieRateCallBackProc starts, stops or resets the sound and then tells the media handlers. On a
// jump in time, movieTimeCallBackProc resets a sound that plays and tells them of the new time.
// Both arm the callback again before they read the time base, and both check the movie anew after
// calls that may have disposed of it.
constexpr std::uint32_t startFlags = 0x75, stopFlags = 5, resetFlags = 0x30, resetFlagsWithOption = 0x70;

template <typename Procedure>
void forEachEnabledHandler(Movie movie, Procedure procedure) {
  // Whoever hears that the movie wants a turn may have disposed of it.
  for (TrackWalk walk(movie); const Track track = walk.next();) {
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    if (handler && (*track)->versionFlags & trackEnabled) procedure(track, handler);
  }
}

// A moment of the sound: in samples, and on the host's clock when that is known.
struct SoundTime {
  TimeRecord time{};
  AudioStartTime start{};
};

TimeScale soundScale(Movie movie) {
  const double rate = (*movie)->sound.summaryFormat.sampleRate;
  // A sample rate below 1, too large for the scale or not a number gives 0, because casting it
  // would be undefined.
  return rate >= 1 && rate < 2147483648.0 ? static_cast<TimeScale>(rate) : 0;
}

bool startsInStep() {
  static const bool value = [] {
    bool key = true;
    KMDebugKeysGetBoolean_priv("AudioContextStartupSync", &key, true, nullptr, usualDebugKeyMode);
    return key;
  }();
  return value;
}

// When the last change took effect, or will. `isStart`: the change is one of the rate, which can still be to
// come.
SoundTime timeOfLastChange(Movie movie, bool isStart) {
  const TimeBase base = (*movie)->timeBase;
  const TimeScale scale = soundScale(movie);
  SoundTime sound;
  wide hostTime = 0;
  // The time base may know the host's time of the change, and the sound can then be placed by both
  // clocks. Otherwise the sample time alone has to do, and hostTimeIsValid stays false.
  if (startsInStep() && GetTimeBaseTimesForLastChange(base, scale, &sound.time, &hostTime) == noErr) {
    sound.start.hostTime = static_cast<std::uint64_t>(hostTime);
    sound.start.hostTimeIsValid = true;
  } else {
    sound.time = soundTimeOfMovie(movie, isStart);
  }
  sound.start.time = static_cast<double>(sound.time.value);
  return sound;
}

void resetSound(Movie movie, const SoundTime& sound) {
  AudioTimeStamp time{};
  time.sampleTime = sound.start.time;
  time.hostTime = sound.start.hostTime;
  time.flags = sampleTimeIsValid | (sound.start.hostTimeIsValid ? std::uint32_t{hostTimeIsValid} : 0);
  KMAudioContextReset((*movie)->audioContext, &time,
                      (*movie)->clock.audioResetOption ? resetFlagsWithOption : resetFlags);
}

void stopSound(Movie movie) {
  KMIdleManagerSetNextIdleTimeNever_priv((*movie)->sound.idleManager);
  KMAudioContextStop((*movie)->audioContext, 0, stopFlags);
  stopRootSound(movie);
  // Read after the stop, so that startSound can tell the overloads during play from those that
  // came while the movie stood.
  readSoundOverloads(movie, &(*movie)->clock.overloadCountAtStop);
}

void startSound(Movie movie, const SoundTime& sound) {
  KMIdleManagerSetNextIdleTimeDelta_priv((*movie)->sound.idleManager, 500, 1000);
  KMAudioContextStart((*movie)->audioContext, &sound.start, 0, startFlags);
  // What came too late while the movie stood still does not count.
  MovieClock& clock = (*movie)->clock;
  std::uint32_t count = 0;
  if (readSoundOverloads(movie, &count)) {
    // The base moves up by what came meanwhile. With base 4, 10 at the stop and 15 now, 6 were
    // counted, so the base becomes 9 and the difference is 6 again.
    const std::uint32_t counted = clock.overloadCountAtStop > clock.overloadCountBase
                                      ? clock.overloadCountAtStop - clock.overloadCountBase
                                      : 0;
    clock.overloadCountBase = count - counted;
  } else {
    clock.overloadCountBase = 0;
  }
  clock.overloadCountAtStop = 0;
}

void changeSoundRate(Movie movie, Fixed old, Fixed rate) {
  if (rate == 0) {
    if (old != 0) stopSound(movie);
    return;
  }
  const SoundTime sound = timeOfLastChange(movie, true);
  // The speed goes to the context before it is started, so that the sound does not begin at the
  // old one.
  if (rate != old) tellSoundRate(movie, rate);
  // From rest to a negative rate both are true, and the start is what counts below.
  const bool starts = old == 0, turnsRound = (old < 0) != (rate < 0);
  if (starts || turnsRound) tellMediaTimeStampCalibration(movie, sound.time);
  if (starts) {
    startSound(movie, sound);
  } else if (turnsRound || !(*movie)->sound.rateFixed) {
    // Changed on the time base or by a leading film, the rate is heard of later. Until then the sound went on
    // at the old one.
    resetSound(movie, sound);
  }
}

void follow(Movie movie, KMCallBack callBack, KMCallBackUPP procedure) {
  if (callBack)
    dropError("an error says that it is armed already", CallMeWhen_priv(callBack, procedure, movie, 0, 0, 0));
}

}  // namespace

TimeRecord soundTimeOfMovie(Movie movie, bool addsPending) {
  const TimeBase base = (*movie)->timeBase;
  const TimeScale scale = soundScale(movie);
  TimeRecord time{};
  const std::int32_t status = GetTimeBaseStatus_priv(base, &time);
  ConvertTimeScale_priv(&time, scale);
  // While a change of rate is pending, the time is what is left, below 0. Half a second before a
  // start from time 0, at 44100 samples a second, the sum is -22050, so sample 0 falls on the
  // start.
  if (addsPending && status & timeBaseRateIsPending) {
    TimeRecord now{};
    GetTimeBaseTime_priv(base, scale, &now);
    AddTime_priv(&time, &now);
  }
  return time;
}

void tellMediaTimeStampCalibration(Movie movie, const TimeRecord& time) {
  // During the wait for a start the time can be below 0; the media get 0 instead.
  const TimeRecord from{std::max<wide>(time.value, 0), time.scale, nullptr};
  const TimeRecord calibration[2] = {from, from};
  forEachEnabledHandler(movie, [&](Track track, ComponentInstance handler) {
    if ((*track)->sound.hasSubContext) {
      KMSetComponentProperty(handler, 'audi', soundGoesOn, sizeof calibration, calibration);
    }
  });
}

void tellSoundRate(Movie movie, Fixed rate) {
  if ((*movie)->sound.rateFixed) return;
  // 65536 is a rate of 1, and the sign is dropped: a rate of -2 gives speed 2.
  float speed = std::fabs(static_cast<float>(rate)) / 65536;
  const OSErr error =
      KMAudioContextSendMessage((*movie)->audioContext, audioLevels, 0, setsAudioValue, 0, nullptr, &speed);
  if (error != noErr) {
    logTrouble("movieRateCallBackProc: failed to set rate: err %ld", static_cast<long>(error));
  }
}

bool readSoundOverloads(Movie movie, std::uint32_t* count) {
  const std::uint32_t request[4] = {16, 10, 1, 0};
  *count = 0;
  // stopSound does not look at the result, so the count has to be 0 on failure.
  if (KMAudioContextSendMessage((*movie)->audioContext, audioSettings, audioTimesLate, getsAudioValue, 0,
                                request, count) == noErr) {
    return true;
  }
  *count = 0;
  return false;
}

TimeBase GetMovieTimeBase_priv(Movie movie) {
  if (!isValid(movie)) return nullptr;
  const TimeBase base = (*movie)->timeBase;
  // effectiveRate is read before the callback is armed, as movieRateCallBackProc takes it for the
  // old rate.
  if (!(*movie)->clock.rateCallBack) {
    (*movie)->effectiveRate = GetTimeBaseEffectiveRate_priv(base);
    (*movie)->clock.rateCallBack = NewCallBack_priv(base, callBackAtRateChange);
    follow(movie, (*movie)->clock.rateCallBack, movieRateCallBackProc);
  }
  if (!(*movie)->clock.timeCallBack) {
    (*movie)->clock.timeCallBack = NewCallBack_priv(base, callBackAtTimeJump);
    follow(movie, (*movie)->clock.timeCallBack, movieTimeCallBackProc);
  }
  return base;
}

// Another thread may change the time base meanwhile: so the callback is armed before anything is read.
void movieRateCallBackProc(KMCallBack callBack, Word reference) {
  assert(!IsServiceThread());
  const auto movie = reference.to<Movie>();
  const MovieInUse inUse(movie);
  if (inUse.isRefused() || !isValid(movie)) return;
  follow(movie, callBack, movieRateCallBackProc);
  // This is the rate that the movie last acted on. If the base went from 1 to 0 and on to 2 before
  // this runs, the sound sees one change from 1 to 2 and does not stop.
  const Fixed old = (*movie)->effectiveRate;
  (*movie)->rate = GetTimeBaseRate_priv((*movie)->timeBase);
  if ((*movie)->rate != 0) wakeFrequentTimer();
  const Fixed rate = GetTimeBaseEffectiveRate_priv((*movie)->timeBase);
  if ((*movie)->audioContext) changeSoundRate(movie, old, rate);
  notifyTimeTablesOfRateOrTimeChange(movie);
  CoverageRateChanged_priv(movie, rate);
  // The calls above may have ended the movie, so its record is not written before this check.
  if (!isMovie(movie)) return;
  (*movie)->effectiveRate = rate;
  forEachEnabledHandler(movie, [&](Track, ComponentInstance handler) { MediaRateChanged(handler, rate); });
}

void movieTimeCallBackProc(KMCallBack callBack, Word reference) {
  assert(!IsServiceThread());
  const auto movie = reference.to<Movie>();
  const MovieInUse inUse(movie);  // who reads sound ahead may let clients dispose of its track
  if (inUse.isRefused() || !isValid(movie)) return;
  // SetMovieTime_priv cancels the callback and passes null here, so the one to arm is taken from
  // the movie.
  follow(movie, (*movie)->clock.timeCallBack, movieTimeCallBackProc);
  if ((*movie)->rate != 0) wakeFrequentTimer();
  // When it passes null, SetMovieTime_priv has already told the coverage of the move.
  if (callBack) coverageChanged(movie);
  if (!isMovie(movie)) return;
  movieVisualContextTimeChanged(movie);
  // A sound at rest needs no reset, as startSound hands over the time when it starts.
  if ((*movie)->audioContext && (*movie)->rate != 0) {
    const SoundTime sound = timeOfLastChange(movie, false);
    tellMediaTimeStampCalibration(movie, sound.time);
    resetSound(movie, sound);
  }
  notifyTimeTablesOfRateOrTimeChange(movie);
  forEachEnabledHandler(movie, [](Track, ComponentInstance handler) { MediaTimeChanged(handler); });
  if (!isMovie(movie)) return;
  (*movie)->clock.timeChangedSinceTask = true;
  setupNextTaskMovieTime_priv(movie);
}

void DisposeMovieCallBacks_priv(Movie movie) {
  // Set to null afterwards, so that GetMovieTimeBase_priv makes and arms new ones if it is asked
  // again.
  for (KMCallBack* callBack : {&(*movie)->clock.rateCallBack, &(*movie)->clock.timeCallBack}) {
    DisposeCallBack_priv(*callBack);
    *callBack = nullptr;
  }
}
