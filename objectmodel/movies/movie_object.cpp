#include "objectmodel/movies/movie_object.h"

#include <algorithm>
#include <utility>

#include "host/components.h"
#include "host/drop_error.h"
#include "host/system.h"
#include "kinemo/calls/standard.h"
#include "kinemo/movie_properties.h"
#include "kinemo/object_navigation.h"
#include "movie/change.h"
#include "movie/controllers.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "objectmodel/kinemo_object.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/plug_in_settings.h"
#include "output/movie_sound.h"

namespace {

constexpr OSType audioProperties[] = {'gain', 'mute', 'bala'};

// Whether the system plays panoramas at all.
bool hasPanoramas() {
  std::uint32_t features = 0, version = 0;
  return Gestalt('kmvr', &features) == noErr && features & 1 && Gestalt('kmvv', &version) == noErr &&
         version != 0;
}

}  // namespace

// ---- The movie

OSErr KMOMovieObject::SetupForNewMovie(Movie movie) {
  ForgetOldMovie();
  if (GetToken() == noObject) return invalidObject;
  dropError("the movie is found by its controller then",
            KMSetMoviePrivateInfo_priv('omgr', movie, static_cast<std::uint32_t>(token())));
  movie_ = movie;
  GetController();
  for (const OSType property : audioProperties) {
    dropError("without it changes are heard late",
              KMAddMoviePropertyListener_priv(movie, 'audi', property, MoviePropertyChangeCallback, this));
  }
  return noErr;
}

void KMOMovieObject::ForgetOldMovie() {
  if (callbacks_) callbacks_->Finalize();
  callbacks_.reset();
  chapters_.clear();
  if (ValidateMovie(movie_)) {
    states_.abort();
    for (const OSType property : audioProperties) {
      KMRemoveMoviePropertyListener_priv(movie_, 'audi', property, MoviePropertyChangeCallback, this);
    }
    // The movie tells of its end only when it knows of an object. A data object is not the only one.
    KMOKinemoObject* root = nullptr;
    const auto other = GetKinemoObject(&root) == noErr ? root->findMovieObject(movie_) : nullptr;
    const bool isKnown = other && other.get() != this;
    dropError(
        "it is a note for the next object only",
        KMSetMoviePrivateInfo_priv('omgr', movie_, isKnown ? static_cast<std::uint32_t>(other->token()) : 0));
  }
  ForgetOldController();
  statusText.clear();
  movie_ = nullptr;
}

// ---- The controller

ComponentInstance KMOMovieObject::GetController() {
  if (!movie_) return nullptr;
  ComponentInstance controller = GetMovieController(movie_);
  if (controller != controller_) SetupForNewController(controller);
  return controller_;
}

void KMOMovieObject::SetupForNewController(ComponentInstance controller) {
  ForgetOldController();
  controller_ = controller;
  if (!controller) return;
  restingTime_ = GetMovieTime_priv(movie_, nullptr);
  lastSelection_ = selectionOf(movie_);
  lastDuration_ = GetMovieDuration_priv(movie_);
  ControllerNotification before{0, PreControllerNotificationFilter, this, ControllerNotification::before};
  ControllerNotification after{0, PostControllerNotificationFilter, this, ControllerNotification::after};
  MCDoAction(controller, controllerAddNotification, &before);
  MCDoAction(controller, controllerAddNotification, &after);
  Track track = hasPanoramas() ? KMVRGetKMVRTrack(movie_, 1) : nullptr;
  if (track && KMVRGetKMVRInstance(&panorama_, track, controller) == noErr && panorama_) {
    KMVRGetVRWorld(panorama_, world_.out());
  }
}

KMVRInstance KMOMovieObject::GetVRInstance() {
  GetController();
  return panorama_;
}
KMAtomContainer KMOMovieObject::GetVRWorld() {
  GetController();
  return world_;
}

void KMOMovieObject::ForgetOldController() {
  ComponentInstance controller = std::exchange(controller_, nullptr);
  nodes_.clear();
  panorama_ = nullptr;
  world_.reset();
  // It may be closed by now. Otherwise it would go on calling an object that is gone.
  if (!isOpenInstance(controller)) return;
  for (const MCActionNotificationUPP procedure :
       {PreControllerNotificationFilter, PostControllerNotificationFilter}) {
    ControllerNotification notification{0, procedure, this, 0};
    MCDoAction(controller, controllerRemoveNotification, &notification);
  }
}

OSErr KMOMovieObject::MyMCDoAction(ControllerAction action, Word parameter) {
  ComponentInstance controller = GetController();
  if (!controller) return noMovieController;
  const ComponentResult result = MCDoAction(controller, action, parameter);
  return result > 0 ? noErr : static_cast<OSErr>(result);
}

std::uint32_t KMOMovieObject::controllerInfo() {
  ComponentInstance controller = GetController();
  std::uint32_t flags = 0;
  return controller && MCGetControllerInfo(controller, &flags) == noErr ? flags : 0;
}

// ---- Playing

Fixed KMOMovieObject::MyGetMovieRate() {
  Fixed rate = 0;
  return MyMCDoAction(controllerGetRate, &rate) == noErr ? rate : GetMovieRate_priv(movie_);
}

OSErr KMOMovieObject::Play(Fixed rate) {
  if (!GetController()) {
    SetMovieRate_priv(movie_, rate);
    return noErr;
  }
  const bool isStarted = rate != 0 && MyGetMovieRate() == 0;
  return MyMCDoAction(isStarted ? controllerPrerollAndPlay : controllerPlay, rate);
}

bool KMOMovieObject::IsPlaying() {
  return GetController() ? controllerInfo() & controllerIsPlaying : MyGetMovieRate() != 0;
}

OSErr KMOMovieObject::GoToTime(const TimeRecord& time) {
  if (!GetController()) {
    SetMovieTime_priv(movie_, &time);
    return noErr;
  }
  const Fixed rate = GetMovieRate_priv(movie_);
  if (rate == 0) return MyMCDoAction(controllerGoToTime, &time);
  const ControllerTimeAndRate both{static_cast<TimeValue>(time.value), rate};
  return MyMCDoAction(controllerGoToTimeAndPlay, &both);
}
OSErr KMOMovieObject::GoToTime(TimeValue time) { return GoToTime(timeOfMovie(movie_, time)); }

std::int16_t KMOMovieObject::GetOurMovieVolume() {
  if (!GetController()) return movie_ ? GetMovieVolume_priv(movie_) : std::int16_t{0};
  std::int16_t volume = 0;
  dropError("the controller changes nothing then", MyMCDoAction(controllerGetVolume, &volume));
  return volume;
}

void KMOMovieObject::SetOurMovieVolume(std::int16_t volume) {
  if (GetController()) {
    dropError("the controller changes nothing then", MyMCDoAction(controllerSetVolume, volume));
  } else if (movie_) {
    SetMovieVolume_priv(movie_, volume);
  }
}

OSErr KMOMovieObject::SetSelection(std::optional<TimeValue> start, std::optional<TimeValue> end,
                                   std::optional<TimeValue> duration) {
  TimeValue oldStart = 0, oldDuration = 0;
  GetMovieSelection_priv(movie_, &oldStart, &oldDuration);
  const std::int64_t length = GetMovieDuration_priv(movie_);
  const auto limited = [&](std::int64_t time) {
    return static_cast<TimeValue>(std::clamp<std::int64_t>(time, 0, length));
  };
  const bool isAsGiven =
      givenDuration_ && givenDuration_->start == oldStart && givenDuration_->selected == oldDuration;
  if (isAsGiven && start && !end && !duration) duration = givenDuration_->duration;
  std::int64_t from = start.value_or(oldStart);
  std::int64_t to = duration ? from + *duration : end.value_or(oldStart + oldDuration);
  if (!end && !duration) to = std::max(from, to);
  if (!start && !duration) from = std::min(from, to);
  if (to < from) return paramErr;
  const TimeValue newStart = limited(from), newDuration = limited(to) - newStart;
  givenDuration_.reset();
  if (duration) givenDuration_ = {*duration, newStart, newDuration};
  if (!GetController()) {
    SetMovieSelection_priv(movie_, newStart, newDuration);
    return noErr;
  }
  const TimeRecord first = timeOfMovie(movie_, newStart), range = timeOfMovie(movie_, newDuration);
  const OSErr error = MyMCDoAction(controllerSelectFrom, &first);
  return error == noErr ? MyMCDoAction(controllerSelectDuration, &range) : error;
}

// ---- Changes

void KMOMovieObject::SetMovieChanged(bool changed) {
  if (!changed) return ClearMovieChanged_priv(movie_);
  if (ValidateMovie(movie_)) countChange(movie_);
  TellMovieItHasBeenChanged(true);
}

void KMOMovieObject::TellMovieItHasBeenChanged(bool isEdited) {
  ComponentInstance controller = GetController();
  if (!controller) return;
  if (isEdited) dropError("the controller changes nothing then", MyMCDoAction(controllerMovieEdited, 0));
  MCMovieChanged(controller, movie_);
}

// ---- About the movie

std::shared_ptr<KMMovieTimedCallbacks> KMOMovieObject::callbacks() {
  if (!callbacks_) callbacks_ = std::make_shared<KMMovieTimedCallbacks>(*this);
  return callbacks_;
}

OSErr KMOMovieObject::GetFrameRate(OSType property, Fixed* rate) const {
  *rate = 0;
  OSErr result = noSuchProperty;
  const std::int32_t count = GetMovieTrackCount_priv(movie_);
  for (std::int32_t i = 1; i <= count; ++i) {
    Track track = GetMovieIndTrack_priv(movie_, i);
    ComponentInstance handler = GetTrackEnabled_priv(track) ? GetTrackMediaComponent_priv(track) : nullptr;
    std::uint32_t flags = 0;
    if (!handler ||
        KMGetComponentPropertyInfo(handler, 'time', property, nullptr, nullptr, &flags) != noErr ||
        !(flags & propertyIsReadable)) {
      continue;
    }
    result =
        static_cast<OSErr>(KMGetComponentProperty(handler, 'time', property, sizeof *rate, rate, nullptr));
    if (result == noErr && *rate != 0) break;
  }
  return result;
}

OSErr KMOMovieObject::GetMovieID(std::uint32_t* id) const {
  std::string text;
  const OSErr error = GetPluginUserDataItem(movie_, "movieid", &text);
  if (error != noErr) return error;
  return ComponentMessageCoerceValueToType('ui32', sizeof *id, id, 'cbuf',
                                           static_cast<std::uint32_t>(text.size()), text.data(), nullptr);
}

OSErr getMovieOfObject(KMObjectToken object, Movie* movie) {
  OSType objectClass = 0;
  const OSErr error = KMGetObjectProperty(object, 'objt', 'clas', 'code', &objectClass, sizeof objectClass,
                                          nullptr, nullptr, 0);
  if (error != noErr) return error;
  if (objectClass != 'moov') return paramErr;
  return KMGetObjectProperty(object, 'objt', 'self', '****', movie, sizeof *movie, nullptr, nullptr, 0);
}
