// What happens to a movie, as notifications of its object.
#include <utility>

#include "host/drop_error.h"
#include "host/pascal_text.h"
#include "kinemo/movie_status.h"
#include "movie/load_state.h"
#include "movie/movie.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_object.h"
#include "objectmodel/movies/plug_in_settings.h"
#include "output/movie_sound.h"

namespace {

// A notification whose handlers change the rate or the time again brings no second one.
class Guard {
 public:
  explicit Guard(bool* isBusy) : isBusy_(isBusy), wasBusy_(std::exchange(*isBusy, true)) {}
  ~Guard() { *isBusy_ = wasBusy_; }
  Guard(const Guard&) = delete;
  Guard& operator=(const Guard&) = delete;
  explicit operator bool() const { return !wasBusy_; }

 private:
  bool* isBusy_;
  bool wasBusy_;
};

// What a filter answers: whether the action is to be left out.
ComponentResult preventIf(OSErr result, Word outFlags) {
  if (result != userCanceledErr) return false;
  *outFlags.to<std::uint32_t*>() |= actionIsPrevented;
  return true;
}

}  // namespace

ComponentResult KMOMovieObject::PreControllerNotificationFilter(Word, Word action, Word parameter, Word,
                                                                Word outFlags, Word object) {
  // A handler may close the movie.
  const auto held = object.to<KMOMovieObject*>()->weak_from_this().lock();
  if (!held) return false;
  auto& self = static_cast<KMOMovieObject&>(*held);
  return preventIf(self.announceAction(action.to<ControllerAction>(), parameter), outFlags);
}

ComponentResult KMOMovieObject::PostControllerNotificationFilter(Word, Word action, Word parameter, Word,
                                                                 Word outFlags, Word object) {
  const auto held = object.to<KMOMovieObject*>()->weak_from_this().lock();
  if (!held) return false;
  auto& self = static_cast<KMOMovieObject&>(*held);
  return preventIf(self.reportAction(action.to<ControllerAction>(), parameter), outFlags);
}

// ---- Before the controller acts

OSErr KMOMovieObject::announceAction(ControllerAction action, Word value) {
  switch (action) {
    case controllerPlay: {
      const Guard guard(&rateWillChange_);
      const auto rate = value.to<Fixed>();
      return guard ? SendNotification({'stat', 'rate'}, {rate}) : noErr;
    }
    case controllerGoToTime: {
      const Guard guard(&timeWillChange_);
      const auto& time = *value.to<const TimeRecord*>();
      return guard ? SendNotification({'time', 'ctim'}, {time}) : noErr;
    }
    case controllerStep:
      restingTime_ = GetMovieTime_priv(movie_, nullptr);
      return noErr;
    case controllerShowBalloon:
      *value.to<bool*>() = !hidesBalloonHelp;
      return noErr;
    case controllerLinkToURL:
      return SendNotification({'vlmr', 'lurl'}, {value.to<Handle>()});
    case controllerNextURL:
      return SendNotification({'vlmr', 'next'}, {value.to<Handle>()});
    case controllerShowMessage:
      return SendNotification({'vlmr', 'smsg'}, {value.to<ConstStr255Param>()});
    case controllerShowStatus:
      return showStatus(*value.to<const ControllerStatus*>());
    case controllerFindMovie:
      answerQuery(*value.to<const ControllerMovieQuery*>());
      return noErr;
    case controllerWindowEvent:
      switch (value.to<std::int32_t>()) {
        case 3:
          return SendNotification({'vlmr', 'clos'});
        case 4:
          return SendNotification({'vlmr', 'fsex'});
        case 6:
          return SendNotification({'vlmr', 'fsgo'});
        default:
          return noErr;
      }
    default:
      return noErr;
  }
}

OSErr KMOMovieObject::showStatus(const ControllerStatus& status) {
  constexpr std::uint16_t hasCode = 0x18;
  statusCode = (status.flags & hasCode) == hasCode ? status.code : std::int16_t{0};
  statusText = status.text ? status.text : "";
  const std::string text = statusText;  // a handler may cause another status
  const std::uint32_t flags = status.flags;
  return SendNotification({'vlmr', 'stts'}, {text, statusCode, flags});
}

void KMOMovieObject::answerQuery(const ControllerMovieQuery& query) {
  bool isThisOne = false;
  if (query.by == 'moid') {
    std::uint32_t id = 0;
    isThisOne = GetMovieID(&id) == noErr && id == query.id;
  } else if (query.by == 'mona') {
    std::string text;
    isThisOne = GetPluginUserDataItem(movie_, "moviename", &text) == noErr &&
                EqualString(PascalText(text), query.name, false, true);
  }
  if (!isThisOne) return;
  *query.movie = movie_;
  *query.controller = controller_;
}

// ---- After it has acted

OSErr KMOMovieObject::reportAction(ControllerAction action, Word value) {
  switch (action) {
    case controllerIdle:
      states_.checkLoading();
      return noErr;
    case controllerPlay:
      return rateChanged(value.to<Fixed>());
    case controllerGoToTime:
      return timeChanged(*value.to<const TimeRecord*>());
    case controllerStep: {
      // It also stops a film that plays.
      const TimeValue before = restingTime_;
      if (const Fixed rate = MyGetMovieRate(); rate != lastRate_)
        dropError("the step is done", rateChanged(rate));
      restingTime_ = before;
      return tellWhereItRests();
    }
    case controllerSizeChanged: {
      Rect box{};
      GetMovieBox_priv(movie_, &box);
      return SendNotification({'spce', 'size'}, {box});
    }
    case controllerSelectDuration:
      return selectionChanged(*value.to<const TimeRecord*>());
    case controllerMovieEdited:
      return movieEdited();
    case controllerWaiting:
      states_.ProcessStateChangeEvent('wait');
      return noErr;
    case controllerMovieEnded:
      return SendNotification({'stat', 'mend'});
    case controllerChaptersChanged:
      return SendNotification({'stat', 'chap'});
    case controllerLoadStateChanged: {
      const auto state = value.to<std::int32_t>();
      const OSErr result = SendNotification({'stat', 'load'}, {state});
      states_.CheckMovieLoadState(state);
      return result;
    }
    case controllerEditStateChanged: {
      const bool state = value.to<std::uint8_t>() != 0;
      return SendNotification({'stat', 'edch'}, {state});
    }
    case controllerChapterChanged: {
      const auto number = value.to<std::int32_t>();
      return SendNotification({'stat', 'cnum'}, {number});
    }
    default:
      return noErr;
  }
}

OSErr KMOMovieObject::rateChanged(Fixed rate) {
  lastTime_ = -1;
  restingTime_ = GetMovieTime_priv(movie_, nullptr);
  const Fixed old = std::exchange(lastRate_, rate);
  if (old == rate) return noErr;
  const Guard guard(&rateDidChange_);
  if (!guard) return noErr;
  const OSErr result = SendNotification({'stat', 'ratd'}, {rate});
  if (rate == 0) Tell({'stat', 'paus'});
  if (old == 0) Tell({'stat', 'play'});
  return result;
}

OSErr KMOMovieObject::timeChanged(const TimeRecord& time) {
  const auto value = static_cast<TimeValue>(time.value);
  restingTime_ = GetMovieTime_priv(movie_, nullptr);
  if (std::exchange(lastTime_, value) == value) return noErr;
  const Guard guard(&timeDidChange_);
  const OSErr result = guard ? SendNotification({'time', 'dtim'}, {time}) : noErr;
  states_.CheckMovieLoadState(GetMovieLoadState_priv(movie_));
  return result;
}

OSErr KMOMovieObject::tellWhereItRests() {
  const TimeValue now = movie_ ? GetMovieTime_priv(movie_, nullptr) : restingTime_;
  return now == restingTime_ ? OSErr{noErr} : timeChanged(timeOfMovie(movie_, now));
}

OSErr KMOMovieObject::selectionChanged(const TimeRecord& duration) {
  lastSelection_ = selectionOf(movie_);
  return SendNotification({'stat', 'sech'}, {timeOfMovie(movie_, lastSelection_.start), duration});
}

// An edit may also take away what was selected, or the time at which the film stood.
OSErr KMOMovieObject::movieEdited() {
  const OSErr result = SendNotification({'stat', 'edit'});
  const TimeValue duration = GetMovieDuration_priv(movie_);
  if (std::exchange(lastDuration_, duration) != duration) Tell({'stat', 'dura'});
  if (!movie_) return result;  // a handler has closed it
  const Stretch selection = selectionOf(movie_);
  if (selection != lastSelection_)
    dropError("the edit is done", selectionChanged(timeOfMovie(movie_, selection.duration)));
  if (movie_ && MyGetMovieRate() == 0) dropError("the edit is done", tellWhereItRests());
  return result;
}

// ---- Sound

void KMOMovieObject::MoviePropertyChangeCallback(Word notifier, OSType, OSType property, Word object) {
  const auto held = object.to<KMOMovieObject*>()->weak_from_this().lock();
  if (!held) return;
  auto& self = static_cast<KMOMovieObject&>(*held);
  const auto movie = notifier.to<Movie>();
  float value = 0;
  bool isMute = false;
  switch (property) {
    case 'gain':
      dropError("the usual value stays", GetMovieAudioGain_priv(movie, &value, 0));
      self.Tell({'audi', 'cvol'}, {value});
      break;
    case 'mute':
      dropError("the usual value stays", GetMovieAudioMute_priv(movie, &isMute, 0));
      self.Tell({'audi', 'mute'}, {isMute});
      break;
    case 'bala':
      dropError("the usual value stays", GetMovieAudioBalance_priv(movie, &value, 0));
      self.Tell({'audi', 'bals'}, {value});
      break;
    default:
      break;
  }
}
