// What drives a movie's time base.
#include <algorithm>

#include "kinemo/calls/clock.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "output/audio_context.h"

namespace {

// Chooses what a movie's time base runs by: the clock of the first track whose media handler
// offers one, or else that of the audio context. Where it came from is kept in the movie's clock
// source, which later tells a clock of the movie's own from one that a client set. A movie whose
// base follows another time base is left alone, and replaceLostMaster chooses again once the clock
// or master has gone. The clock and the media latencies together also give the limits for the
// delay of a rate change.
struct ClockChoice {
  ComponentInstance clock = nullptr;
  Word source;  // the track or audio context that it comes from
};

ClockChoice findClock(Movie movie) {
  ClockChoice choice;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    if (!handler || (*(*track)->media)->disposing) continue;
    // Cleared before each question, so that what an earlier handler wrote before failing is not
    // taken for a clock.
    choice.clock = nullptr;
    if (MediaGetClock(handler, &choice.clock) == noErr && choice.clock) return {choice.clock, track};
  }
  choice.clock = nullptr;
  KMAudioContext context = (*movie)->audioContext;
  if (context && KMAudioContextSendMessage(context, audioSettings, audioClock, getsAudioValue, 0, nullptr,
                                           &choice.clock) == noErr) {
    choice.source = context;
  }
  return choice;
}

// Whether the time base stands because the clock or time base that the client gave it has gone.
bool hasLostItsMaster(TimeBase base) {
  return !GetTimeBaseMasterTimeBase_priv(base) && !isOpenInstance(GetTimeBaseMasterClock_priv(base));
}

}  // namespace

void ChooseMovieClock_priv(Movie movie, std::int32_t) {
  if (!isValid(movie)) return;
  // Its sound may go off and on while it follows another movie.
  if (GetTimeBaseMasterTimeBase_priv((*movie)->timeBase)) return;
  const ClockChoice choice = findClock(movie);
  MovieClock& clock = (*movie)->clock;
  clock.usesDefaultClock = !choice.clock;
  // If nothing offers a clock, the present one is replaced only when it came from a track or the
  // audio context, or has gone. One set by a client has an empty source and stays.
  if (choice.clock || clock.source != Word() || hasLostItsMaster((*movie)->timeBase)) {
    clock.source = Word();
    SetTimeBaseMasterClock_priv((*movie)->timeBase, choice.clock, nullptr);
    if (choice.clock) (*movie)->clock.source = choice.source;
  }
}

void replaceLostMaster(Movie movie) {
  if (hasLostItsMaster((*movie)->timeBase)) ChooseMovieClock_priv(movie, 0);
}

// The empty source marks the clock as the client's. It stays until a track or the audio context
// offers one to ChooseMovieClock_priv.
void SetMovieMasterClock_priv(Movie movie, ComponentInstance clock, const TimeRecord* slaveZero) {
  if (!isValid(movie)) return;
  (*movie)->clock.usesDefaultClock = !clock;
  (*movie)->clock.source = Word();
  SetTimeBaseMasterClock_priv((*movie)->timeBase, clock, slaveZero);
}

void SetMovieMasterTimeBase_priv(Movie movie, TimeBase master, const TimeRecord* slaveZero) {
  if (isValid(movie)) SetTimeBaseMasterTimeBase_priv((*movie)->timeBase, master, slaveZero);
}

OSErr GetMovieRateChangeConstraints_priv(Movie movie, TimeRecord* minimumDelay, TimeRecord* maximumDelay) {
  if (!isValid(movie)) return invalidMovie;
  TimeRecord minimum{0, (*movie)->timeScale, nullptr}, maximum = minimum;
  if (ComponentInstance clock = GetTimeBaseMasterClock_priv((*movie)->timeBase)) {
    ClockGetRateChangeConstraints(clock, &minimum, &maximum);
  }
  TimeRecord smallest{0, minimum.scale, nullptr}, largest{0, maximum.scale, nullptr};
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    ComponentInstance handler = GetTrackMediaComponent_priv((*movie)->tracks[i]);
    TimeRecord latency{};
    if (!handler || MediaGetLatency(handler, &latency) != noErr) continue;
    // Both start at 0, so only a negative latency lowers the minimum and only a positive one
    // raises the maximum. With a clock that allows 100 to 1000 and latencies of -20 and 50 in the
    // same scale, the result is 80 to 1050.
    smallest.value = std::min(smallest.value, convertedToScale(latency.value, latency.scale, smallest.scale));
    largest.value = std::max(largest.value, convertedToScale(latency.value, latency.scale, largest.scale));
  }
  AddTime_priv(&minimum, &smallest);
  AddTime_priv(&maximum, &largest);
  if (minimumDelay) *minimumDelay = minimum;
  if (maximumDelay) *maximumDelay = maximum;
  return noErr;
}
