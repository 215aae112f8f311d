/*
 * Carries out what is asked of a controller, on its own state or on the film. Requests go through
 * act, which asks the filter, then the notifications, then does the work and tells of it. Those
 * callbacks may close the controller or take the film away, so code that goes on after act looks
 * at both again. Regular idle actions serve the film, hold it while its data is late and report
 * changes. A held film has rate 0, and waits_ keeps the rate at which it is to go on.
 */
#include "player.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

#include "host/events.h"
#include "host/fixed.h"
#include "host/handle_contents.h"
#include "host/launching.h"
#include "host/memory.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/service_role.h"
#include "host/stored_names.h"
#include "kinemo/activation.h"
#include "kinemo/arriving_movies.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/interesting_times.h"
#include "kinemo/movie_properties.h"
#include "kinemo/movie_sound.h"
#include "kinemo/movie_status.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"
#include "kinemo/own_plug_ins/tasking.h"
#include "kinemo/time_bases.h"
#include "late_data.h"

namespace {

// Results share one number with the errors, which are negative. So noErr, being 0, must not be
// returned for success: it would read as an unknown action.
constexpr std::int32_t carriedOut = 1, unknownAction = 0;
constexpr std::int32_t loopFlags = timeBaseLoops | timeBaseTurnsRound;

// Web pages are for the desktop's browser.
std::int32_t openLink(Handle text) {
  if (!text || !*text) return paramErr;
  const std::string url(textUpToZeroIn(text));
  const OSErr error = LSOpenURL(url.c_str());
  return error == noErr ? carriedOut : error;
}

// The actions that set a switch and that read it.
constexpr struct {
  // The state is stored under the action that sets it; the one that reads it is only a way to find
  // that entry.
  ControllerAction set, get;
} switchActions[] = {
    {controllerSetLooping, controllerGetLooping}, {controllerSetPalindrome, controllerGetPalindrome},
    {controllerSetKeys, controllerGetKeys},       {controllerSetPlaysSelection, controllerGetPlaysSelection},
    {controllerSetBadge, controllerGetBadge},     {controllerSetAllFrames, controllerGetAllFrames},
    {controllerSetDrag, controllerGetDrag},
};

}  // namespace

void Player::setMovie(Movie movie) {
  assert(!IsServiceThread());
  const Movie former = this->movie();
  // Must be read before waits_ is cleared and the film replaced, since rate() looks at both.
  const Fixed waited = waits_ != 0 ? rate() : 0;
  waits_ = 0;
  // The state for undoing belongs to the former film and would be of no use for the next.
  if (before_) DisposeMovieEditState(before_);
  before_ = nullptr;
  movie_ = LentHandle(reinterpret_cast<Handle>(movie));
  // What was asked of the controller holds for its next film too.
  if (const auto loops = switches_.find(controllerSetLooping); loops != switches_.end())
    setLoop(loops->second, switches_[controllerSetPalindrome]);
  selectionChanged();
  changes_.watch(this->movie());
  if (waited != 0) SetMovieRate(former, waited);  // as one that is there plays on
}

void Player::close() {
  setMovie(nullptr);
  notifications_.clear();
  setFilter(nullptr);
  // By this a running action learns that the controller was closed: tell answers false, and
  // tellChanges ends.
  controller_ = nullptr;
}

void Player::setFilter(MCActionFilterUPP filter) {
  // One kind of filter replaces the other, so at most one is asked. Setting NULL here removes
  // both.
  filter_ = filter;
  filterWithRefCon_ = nullptr;
}
void Player::setFilter(MCActionFilterWithRefConUPP filter, Word refCon) {
  filter_ = nullptr;
  filterWithRefCon_ = filter;
  filterRefCon_ = refCon;
}

// ---- Actions

bool Player::tell(std::uint32_t when, ControllerAction action, Word parameter) {
  // One that is added during the round is not told of this action, and one that is removed still
  // is.
  const auto all = notifications_;  // they may come and go meanwhile
  for (const ControllerNotification& n : all) {
    if (!controller_) return false;
    std::uint32_t flags = 0;
    // Preventing takes both a true answer and the flag. The round ends there, so those further on
    // hear nothing.
    if (n.flags & when && n.procedure(controller_, action, parameter, 0, &flags, n.refCon) &&
        flags & actionIsPrevented) {
      return false;
    }
  }
  // The last one told may have closed the controller, and then the action must not be carried out.
  return controller_ != nullptr;
}

// Answers carriedOut, unknownAction or an error. Adding and removing notifications comes first, so
// neither the filter nor other notifications hear of it.
std::int32_t Player::act(ControllerAction action, Word parameter) {
  assert(!IsServiceThread());
  if (action == controllerAddNotification) {
    auto* notification = parameter.to<ControllerNotification*>();
    notifications_.push_back(*notification);
    notification->answer = 'noti';
    return carriedOut;
  }
  if (action == controllerRemoveNotification) {
    const auto& gone = *parameter.to<const ControllerNotification*>();
    // Procedure and refCon together tell which one is meant. One that was added twice goes
    // altogether, and finding none is no error.
    std::erase_if(notifications_, [&](const ControllerNotification& n) {
      return n.procedure == gone.procedure && n.refCon == gone.refCon;
    });
    return carriedOut;
  }
  // A filter that answers other than 0 has dealt with the action itself: it counts as carried out,
  // but no notification hears of it.
  if (isFiltered(action, parameter)) return carriedOut;
  if (!tell(ControllerNotification::before, action, parameter)) return userCanceledErr;
  const std::int32_t result = carryOut(action, parameter);
  // Errors and unknown actions are not told. The answer no longer matters, since the work is done.
  if (result == carriedOut) tell(ControllerNotification::after, action, parameter);
  return result;
}

// The filter may close the controller.
bool Player::isFiltered(ControllerAction action, Word parameter) const {
  const ComponentResult answer = filter_ ? filter_(controller_, action, parameter)
                                 : filterWithRefCon_
                                     ? filterWithRefCon_(controller_, action, parameter, filterRefCon_)
                                     : 0;
  return answer != 0;
}

// The film is tried only for what is unknown without it. An error, as from a link that does not
// open, ends the action here, and without a film the rest stays unknown.
std::int32_t Player::carryOut(ControllerAction action, Word parameter) {
  const std::int32_t result = carryOutAlone(action, parameter);
  return result == unknownAction && movie() ? carryOutOnMovie(action, parameter) : result;
}

// What needs no movie.
std::int32_t Player::carryOutAlone(ControllerAction action, Word parameter) {
  for (const auto& each : switchActions) {
    if (action == each.set) {
      setSwitch(action, parameter.to<std::uint8_t>() != 0);
      return carriedOut;
    }
    if (action == each.get) {
      *parameter.to<bool*>() = isOn(each.set);
      return carriedOut;
    }
  }
  switch (action) {
    case controllerSetFlags:
      flags_ = parameter.to<std::uint32_t>();
      return carriedOut;
    case controllerGetFlags:
      *parameter.to<std::uint32_t*>() = flags_;
      return carriedOut;
    case controllerActivate:
    case controllerDeactivate:
      isActive_ = action == controllerActivate;
      return carriedOut;
    case controllerIsActive:
      *parameter.to<bool*>() = isActive_;
      return carriedOut;
    case controllerLinkToURL:
      return openLink(parameter.to<Handle>());
    default:
      return unknownAction;
  }
}

// Whoever hears of one may close the controller.
void Player::tellChanges() {
  // Takes one change at a time and looks again after each, since the action for it may have ended
  // the controller or the film.
  while (controller_ && movie()) {
    const auto change = changes_.take(movie(), waits_ != 0);
    if (!change) return;
    act(change->action, change->parameter);
  }
}

void Player::serveMovie() const {
  assert(!IsServiceThread());
  if (GetMovieActive(movie())) {
    TaskMovie(movie(), movieTaskGoesOnLater, nullptr);
  } else {
    MoviesTask(movie(), 0);
  }
}

// A held film still counts as playing at the rate it waits for. So info() shows it as playing, and
// toggle() stops it instead of starting it again.
Fixed Player::rate() const {
  const Fixed now = movie() ? GetMovieRate(movie()) : 0;
  if (now != 0 || waits_ == 0 || !movie()) return now;
  // Somebody who stops the movie itself meanwhile takes back what it is prepared for.
  return GetTimeBasePrerollRate(GetMovieTimeBase(movie())) != 0 ? waits_ : 0;
}

void Player::beginToWait(Fixed rate) {
  SetMovieRate(movie(), 0);
  // The film is asked for once more after its rate was changed, before its time base is used.
  if (!movie()) return;
  // While the film is held its own rate is 0, so rate() and goBackToEnd read this one.
  SetTimeBasePrerollRate(GetMovieTimeBase(movie()), rate);
  waits_ = rate;
  KMStreamingQOSLogPauseToBuffer(movie());
}

// The time of a movie goes on where nothing has arrived yet, and nothing is seen or heard there. So one that
// comes more slowly than it plays stands still where its data ends, until some seconds are there.
OSErr Player::waitForData() {
  const Fixed rate = this->rate();
  // Waiting is over if the film runs again, or if its preroll rate was set to 0, which makes
  // rate() answer 0.
  if (rate == 0 || GetMovieRate(movie()) != 0) waits_ = 0;  // somebody else has stopped or started it
  if (rate == 0) seen_ = {};
  if (rate == 0) return noErr;
  const Supply supply = supplyOf(movie());
  if (supply == Supply::neverComes) {
    // Read before the film is stopped, as the stop goes through callbacks that may take the film
    // away. If the film names no error, the answer is transferFailed.
    const auto error = static_cast<OSErr>(GetMovieStatus(movie(), nullptr));
    act(controllerPlay, 0);
    return error != noErr ? error : transferFailed;
  }
  // Noted while the film runs and has data. Once it is held its time stands still, and noting the
  // time then would spoil the reckoning of how far it could have played.
  if (waits_ == 0 && supply != Supply::none) seen_.isThere(movie());
  if (waits_ == 0 && supply == Supply::none) {
    // In this order: goBackToEnd takes the rate from the time base, where beginToWait puts it.
    // Starting again takes Supply::enough, while stopping takes Supply::none. With anything
    // between, a running film runs on and a held one stays held, so it does not stop and start at
    // every turn.
    beginToWait(rate);
    seen_.goBackToEnd(movie());
  } else if (waits_ != 0 && supply == Supply::enough) {
    // waits_ is cleared before the rate is set, so whoever asks during that call finds a film that
    // no longer waits.
    SetMovieRate(movie(), std::exchange(waits_, 0));
  }
  return noErr;
}

std::int32_t Player::carryOutOnMovie(ControllerAction action, Word parameter) {
  switch (action) {
    case controllerIdle: {
      serveMovie();
      const OSErr error = waitForData();
      // A movie that has come to its end does not stand there as if it still played.
      if (movie() && GetMovieRate(movie()) != 0 && IsMovieDone(movie())) {
        // Stopping is an action of its own, so the filter and the notifications hear of it. One of
        // them may close the controller, and then the end is not reported.
        act(controllerPlay, 0);
        if (controller_) act(controllerMovieEnded, nullptr);
      }
      tellChanges();
      return error != noErr ? error : carriedOut;
    }
    case controllerPrerollAndPlay:
    case controllerAutoPlay: {
      PrerollMovie(movie(), GetMovieTime(movie(), nullptr), parameter.to<Fixed>());
      // Play is an action of its own here, which can be prevented. It also clears waits_, so
      // waiting can begin only afterwards. If it was prevented the film's rate is 0 and there is
      // nothing to hold.
      const std::int32_t result = act(controllerPlay, parameter);
      // Who begins with little would stop soon.
      const Fixed rate = movie() ? GetMovieRate(movie()) : 0;
      if (rate != 0 && supplyOf(movie()) != Supply::enough) beginToWait(rate);
      return result;
    }
    case controllerPlay:
      // Any order to play or stop ends the waiting. Otherwise a film stopped while held would
      // start by itself when its data came.
      waits_ = 0;
      if (parameter.to<Fixed>() != 0) SetMovieActive(movie(), true);
      SetMovieRate(movie(), parameter.to<Fixed>());
      return carriedOut;
    case controllerGetRate:
      *parameter.to<Fixed*>() = rate();
      return carriedOut;
    case controllerGoToTime:
      SetMovieTime(movie(), parameter.to<const TimeRecord*>());
      return carriedOut;
    case controllerGoToTimeAndPlay: {
      const auto there = *parameter.to<const ControllerTimeAndRate*>();
      TimeRecord time{};
      time.value = there.time;
      time.scale = GetMovieTimeScale(movie());
      const std::int32_t result = act(controllerGoToTime, &time);
      // Does not play if going there was prevented or failed, or if the film went away meanwhile.
      return result == carriedOut && movie() ? act(controllerPlay, there.rate) : result;
    }
    case controllerStep:
      step(parameter.to<std::int32_t>());
      return carriedOut;
    case controllerSetVolume:
      SetMovieVolume(movie(), parameter.to<std::int16_t>());
      return carriedOut;
    case controllerGetVolume:
      *parameter.to<std::int16_t*>() = GetMovieVolume(movie());
      return carriedOut;
    case controllerSelectFrom: {
      const Selection old = selection();
      const TimeValue from = inMovieScale(*parameter.to<const TimeRecord*>());
      // The end stays where it was: with 100 to 150 selected, a start of 120 leaves 30, and one of
      // 200 leaves 0 rather than less.
      select(from, std::max(old.start + old.duration - from, 0));
      return carriedOut;
    }
    case controllerSelectDuration:
      select(selection().start, inMovieScale(*parameter.to<const TimeRecord*>()));
      return carriedOut;
    case controllerGetChapter:
      getChapter(parameter.to<ControllerChapter*>());
      return carriedOut;
    case controllerMovieEdited:
      changes_.movieWasEdited();
      return carriedOut;
    // Nothing is to be done for these. They are carried out all the same, so that the
    // notifications for afterwards are told.
    case controllerWaiting:
    case controllerChaptersChanged:
    case controllerLoadStateChanged:
    case controllerEditStateChanged:
    case controllerChapterChanged:
    case controllerMovieEnded:
    case controllerSizeChanged:
      return carriedOut;
    default:
      return unknownAction;
  }
}

TimeValue Player::inMovieScale(TimeRecord time) const {
  // At a film scale of 600, 3 at scale 1 becomes 1800. A scale of 0 means that the value is in the
  // film's scale already.
  if (time.scale != 0) ConvertTimeScale(&time, GetMovieTimeScale(movie()));
  return static_cast<TimeValue>(std::clamp<wide>(time.value, INT32_MIN, INT32_MAX));
}

void Player::getChapter(ControllerChapter* chapter) const {
  // Remains the answer if there are no chapters, the index is out of range or the chapter has no
  // start. Indices count from 1, those of the array from 0.
  chapter->start = -1;
  Owned<MRArrayRef> all;
  if (KMGetMovieProperty(movie(), 'chap', 'clst', sizeof(MRArrayRef), all.out(), nullptr) != noErr || !all ||
      chapter->index < 1 || chapter->index > static_cast<std::uint32_t>(MRArrayGetCount(all)))
    return;
  const auto found =
      static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(all, static_cast<MRIndex>(chapter->index - 1)));
  const auto start = static_cast<MRNumberRef>(MRDictionaryGetValue(found, MRLiteral("StartTime")));
  const auto name = static_cast<MRStringRef>(MRDictionaryGetValue(found, MRLiteral("Name")));
  if (start) MRNumberGetValue(start, kMRNumberSInt32, &chapter->start);
  copyStoredName(name, chapter->name);
}

void Player::setSwitch(ControllerAction setter, bool isOn) {
  // Looping and turning round share the flags of the time base, so changing one needs the present
  // state of the other.
  if (setter == controllerSetLooping) return setLoop(isOn, this->isOn(controllerSetPalindrome));
  if (setter == controllerSetPalindrome) return setLoop(this->isOn(controllerSetLooping), isOn);
  switches_[setter] = isOn;
  if (setter == controllerSetPlaysSelection && movie()) playPart(isOn);
}

// The film's time base keeps it, where others may change it too.
void Player::setLoop(bool loops, bool turnsRound) {
  switches_[controllerSetLooping] = loops;
  switches_[controllerSetPalindrome] = turnsRound;
  if (!movie()) return;
  TimeBase base = GetMovieTimeBase(movie());
  // Flags that have nothing to do with looping are kept. Turning round without looping sets none,
  // but the switch remembers it for when looping comes on.
  const std::int32_t others = GetTimeBaseFlags(base) & ~loopFlags;
  SetTimeBaseFlags(base, others | (!loops ? 0 : turnsRound ? timeBaseTurnsRound : timeBaseLoops));
}

Player::Selection Player::selection() const {
  Selection selection;
  if (movie()) GetMovieSelection(movie(), &selection.start, &selection.duration);
  return selection;
}

void Player::playPart(bool isSelection) {
  // Where nothing is selected there is nothing to leave out.
  const Selection part = selection();
  const bool isWhole = !isSelection || part.duration <= 0;
  // A start of -1 makes the whole film active, whatever the duration.
  SetMovieActiveSegment(movie(), isWhole ? -1 : part.start, part.duration);
}

void Player::selectionChanged() {
  if (!movie()) return;
  // What was selected may have gone, and what is pasted comes where the film is.
  const Selection old = selection();
  const TimeValue end = GetMovieDuration(movie());
  if (old.start > end - old.duration) SetMovieSelection(movie(), std::min(old.start, end), old.duration);
  // The part that plays is a copy of the selection, so it is set again whenever the selection
  // changes.
  if (isOn(controllerSetPlaysSelection)) playPart(true);
}

void Player::select(TimeValue start, TimeValue duration) {
  SetMovieSelection(movie(), start, duration);
  selectionChanged();
}

// Takes the ends in either order: 300 and 100 select from 100 for 200. The start goes first, as
// the duration is then counted from it. The difference is taken in 64 bits, where it cannot
// overflow.
void Player::selectBetween(TimeValue one, TimeValue other) {
  if (!movie()) return;
  TimeRecord time{};
  time.scale = GetMovieTimeScale(movie());
  time.value = std::min(one, other);
  act(controllerSelectFrom, &time);
  time.value = std::abs(std::int64_t{one} - other);
  act(controllerSelectDuration, &time);
}

void Player::step(std::int32_t count) {
  // A step ends the waiting too, or the film would run off when its data arrives.
  waits_ = 0;
  SetMovieRate(movie(), 0);
  constexpr OSType visual = 'eyes';
  const TimeBase base = GetMovieTimeBase(movie());
  const TimeScale scale = GetMovieTimeScale(movie());
  const TimeValue first = GetTimeBaseStartTime(base, scale, nullptr);
  TimeValue time = GetMovieTime(movie(), nullptr);
  if (count < 0) {
    // From the beginning of the picture that is shown, or the first step would only lead there. At the end of a
    // selection that is the last one in it, not the one that begins there.
    const TimeValue last = GetTimeBaseStopTime(base, scale, nullptr) - 1;
    // If 100 to 200 plays and the film stands at 200, the search begins at 199. The second test
    // leaves an empty part alone.
    if (time > last && last >= first) time = last;
    TimeValue shown = -1;
    GetMovieNextInterestingTime(movie(), nextTimeStep | nextTimeEdgeOK, 1, &visual, time, -fixedOne, &shown,
                                nullptr);
    if (shown >= 0) time = shown;
  }
  for (std::int32_t i = std::abs(count); i > 0 && time >= 0; --i) {
    TimeValue next = -1;
    GetMovieNextInterestingTime(movie(), nextTimeStep, 1, &visual, time, count > 0 ? fixedOne : -fixedOne,
                                &next, nullptr);
    // The first picture may have begun before the part that plays.
    if (next == -1 && count < 0) next = std::min(first, time);
    // Where no further picture is found the film stays at the last one reached: 5 steps with 2
    // pictures left go 2.
    if (next == -1 || next == time) break;
    time = next;
  }
  SetMovieTimeValue(movie(), time);
}

void Player::toggle() {
  if (!movie()) return;
  if (rate() != 0) {
    act(controllerPlay, 0);
    return;
  }
  // A film that prefers no rate plays at the normal one.
  const Fixed preferred = GetMoviePreferredRate(movie()), rate = preferred ? preferred : fixedOne;
  TimeBase base = GetMovieTimeBase(movie());
  const TimeScale scale = GetMovieTimeScale(movie());
  const TimeValue first = GetTimeBaseStartTime(base, scale, nullptr),
                  last = GetTimeBaseStopTime(base, scale, nullptr), now = GetMovieTime(movie(), nullptr);
  // At the end of what plays, it begins anew: forward through 100 to 200, a film at 200 goes to
  // 100 first. Backward it is the other way round.
  if (rate > 0 ? now >= last : now <= first) {
    TimeRecord start{};
    start.value = rate > 0 ? first : last;
    start.scale = scale;
    act(controllerGoToTime, &start);
  }
  act(controllerPrerollAndPlay, rate);
}

bool Player::isOn(ControllerAction setter) const {
  const std::int32_t loop = movie() ? GetTimeBaseFlags(GetMovieTimeBase(movie())) & loopFlags : 0;
  // With a film its time base decides, since others may have changed the flags; either flag means
  // looping. Turning round is read there only while the film loops, and otherwise comes from the
  // stored switch.
  if (setter == controllerSetLooping && movie()) return loop != 0;
  if (setter == controllerSetPalindrome && loop != 0) return loop & timeBaseTurnsRound;
  const auto found = switches_.find(setter);
  return found != switches_.end() && found->second;
}

std::uint32_t Player::info() const {
  if (!movie()) return 0;
  std::uint32_t info = 0;
  if (canBeEdited) {
    info |= controllerCanEdit | controllerCanPaste;
    // Undoing needs a film that may be edited and the state from before its last edit, which
    // editing keeps in before_.
    if (before_) info |= controllerCanUndo;
    if (selection().duration > 0) info |= controllerCanCut | controllerCanCopy | controllerCanClear;
  }
  // Tracks that are switched off do not count, so a film whose sound track is disabled has no
  // sound here.
  constexpr std::int32_t usedNow = matchesMediaCharacteristic | onlyEnabledTracks;
  if (GetMovieIndTrackType(movie(), 1, 'ears', usedNow)) info |= controllerHasSound;
  if (GetMovieIndTrackType(movie(), 1, 'actn', usedNow)) info |= controllerIsInteractive;
  if (rate() != 0) info |= controllerIsPlaying;
  if (isOn(controllerSetLooping)) info |= controllerIsLooping;
  if (isOn(controllerSetPalindrome)) info |= controllerIsInPalindrome;
  return info;
}
