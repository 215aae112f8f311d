// The calls that only media with sound answer.
#include <utility>

#include "handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "kinemo/media.h"
#include "kinemo/movies.h"
#include "kinemo/tracks.h"
#include "shared/whole_call.h"

namespace {

// The display looks again whether or not the sound took the context; the error goes back to the
// caller afterwards.
OSErr setParentContext(MediaHandler* handler, KMAudioContext context) {
  const OSErr error = handler->sound.setParent(context);
  handler->display.lookAgain();  // without a context it wanted no turns
  return error;
}
OSErr getContext(MediaHandler* handler, KMAudioContext* context) {
  *context = handler->sound.context();
  return noErr;
}

// Without a track there is no movie to tell, so the call ends after the switch. A movie that is
// not active is not told of a changed format either.
OSErr enable(MediaHandler* handler, bool isOn) {
  handler->display.drawAgain();
  handler->sound.enable(isOn);
  if (!handler->display.track) return noErr;
  const Movie movie = GetTrackMovie(handler->display.track);
  if (GetMovieActive(movie)) soundFormatHasChanged(movie);
  return noErr;
}

OSErr preroll(MediaHandler* handler, TimeValue time, Fixed rate) {
  handler->sound.preroll(time, rate);
  return noErr;
}
// The display keeps the rate before the sound hears of it, so whatever rateChanged looks up there
// is current.
OSErr soundRateChanged(MediaHandler* handler, Fixed rate) {
  handler->display.rate = rate;
  handler->sound.rateChanged(rate);
  handler->display.lookAgain();
  return noErr;
}
OSErr timeChanged(MediaHandler* handler) {
  handler->sound.timeChanged();
  handler->display.lookAgain();
  return noErr;
}
OSErr timeBaseChanged(MediaHandler* handler) {
  handler->sound.partChanged();
  return noErr;
}
// The edited range is ignored: an edit anywhere counts as a change of the whole contents.
OSErr trackEdited(MediaHandler* handler, TimeValue, TimeValue) {
  handler->sound.contentsChanged();
  handler->display.lookAgain();
  return noErr;
}
// The scale is stored first, so that work begun by contentsChanged finds the new one.
OSErr soundTimeScaleChanged(MediaHandler* handler, TimeScale scale) {
  handler->display.movieScale = scale;
  handler->sound.contentsChanged();
  return noErr;
}

OSErr taskSound(MediaHandler* handler, std::uint32_t, std::uint32_t* did, TimeValue time, const TimeRecord*) {
  store(did, 0);
  // True ends this turn before the sound gets its task. Otherwise the sound works first, and a
  // preroll that still waits after that asks for an early next turn.
  if (handler->preroll.finish()) return noErr;
  handler->sound.task(time);
  if (handler->preroll.isWaiting()) handler->display.lookSoon();
  return noErr;
}

OSErr setVolume(MediaHandler* handler, std::int16_t volume) {
  handler->sound.setVolume(volume);
  return noErr;
}
OSErr setBalance(MediaHandler* handler, std::int16_t balance) {
  // The exchange hands back the old balance: going from 0 to 64 bumps the media's seed, setting 64
  // once more does not. The levels are told in both cases.
  if (std::exchange(handler->balance, balance) != balance) BumpMediaSeed(handler->media);
  handler->sound.tellLevels();
  return noErr;
}

OSErr setTone(MediaHandler* handler, std::int16_t bass, std::int16_t treble) {
  handler->sound.bass = bass;
  handler->sound.treble = treble;
  handler->sound.tellLevels();
  return noErr;
}
OSErr getTone(MediaHandler* handler, std::int16_t* bass, std::int16_t* treble) {
  store(bass, handler->sound.bass);
  store(treble, handler->sound.treble);
  return noErr;
}

constexpr ComponentOperation soundCalls[] = {
    {MediaSetParentAudioContextSelector, receiveCall<setParentContext>},
    {MediaGetAudioContextSelector, receiveWhole<getContext>},
    {MediaEnableSelector, receiveCall<enable>},
    {MediaPreRollSelector, receiveCall<preroll>},
    {MediaRateChangedSelector, receiveCall<soundRateChanged>},
    {MediaTimeChangedSelector, receiveCall<timeChanged>},
    {MediaTimeBaseChangedSelector, receiveCall<timeBaseChanged>},
    {MediaTrackEditedAtTimeSelector, receiveCall<trackEdited>},
    {MediaMovieTimeScaleChangedSelector, receiveCall<soundTimeScaleChanged>},
    {MediaMoviesTaskSelector, receiveCall<taskSound>},
    {MediaSetVolumeSelector, receiveCall<setVolume>},
    {MediaSetSoundBalanceSelector, receiveCall<setBalance>},
    {MediaSetSoundBassAndTrebleSelector, receiveCall<setTone>},
    {MediaGetSoundBassAndTrebleSelector, receiveCall<getTone>},
};

}  // namespace

// Initialised at compile time, so static objects elsewhere can use it whatever order they are
// constructed in.
constinit const Operations soundOperations = soundCalls;
