// A movie as an object, together with the controller that it has at the moment.
//
// Most of what a client wants goes through the controller when there is one, so that its display follows; the
// controller's own doings come back as notifications.
#pragma once

#include "objectmodel/controller_actions.h"
#include "objectmodel/generic_object.h"
#include "objectmodel/movie_states.h"
#include "objectmodel/timed_callbacks.h"

inline constexpr OSErr noMovieController = -2080;

class KMOMovieObject : public KMOGenericObject {
 public:
  explicit KMOMovieObject(KMObjectToken parent) : KMOGenericObject('moov', parent), states_(*this) {}
  ~KMOMovieObject() override { ForgetOldMovie(); }

  // A movie that it had is let go of first.
  OSErr SetupForNewMovie(Movie movie);
  void ForgetOldMovie();

  Movie movie() const { return movie_; }
  // The movie's controller, or NULL.
  ComponentInstance GetController();
  std::shared_ptr<KMMovieTimedCallbacks> callbacks();

  // noMovieController without one. What the controller answers beyond an error counts as success.
  OSErr MyMCDoAction(ControllerAction action, Word parameter);

  Fixed MyGetMovieRate();
  OSErr Play(Fixed rate);
  bool IsPlaying();
  OSErr GoToTime(const TimeRecord& time);
  OSErr GoToTime(TimeValue time);
  std::int16_t GetOurMovieVolume();
  void SetOurMovieVolume(std::int16_t volume);

  void SetMovieChanged(bool changed);
  // For whoever has changed the movie without its controller.
  void TellMovieItHasBeenChanged(bool isEdited);

  // The pictures in a second, as the movie expects ('frte') or as it runs ('rrte').
  OSErr GetFrameRate(OSType property, Fixed* rate) const;
  OSErr GetMovieID(std::uint32_t* id) const;

 private:
  void SetupForNewController(ComponentInstance controller);
  void ForgetOldController();
  std::uint32_t controllerInfo();  // ControllerInfo; 0 without a controller

  // ---- Notifications
  static ComponentResult PreControllerNotificationFilter(Word controller, Word action, Word parameter,
                                                         Word flags, Word outFlags, Word object);
  static ComponentResult PostControllerNotificationFilter(Word controller, Word action, Word parameter,
                                                          Word flags, Word outFlags, Word object);
  static void MoviePropertyChangeCallback(Word movie, OSType propertyClass, OSType property, Word object);
  OSErr announceAction(ControllerAction action, Word parameter);
  OSErr reportAction(ControllerAction action, Word parameter);
  OSErr showStatus(const ControllerStatus& status);
  void answerQuery(const ControllerMovieQuery& query);
  OSErr rateChanged(Fixed rate);
  OSErr timeChanged(const TimeRecord& time);
  OSErr movieEdited();

  Movie movie_ = nullptr;
  ComponentInstance controller_ = nullptr;
  MovieStates states_;
  std::shared_ptr<KMMovieTimedCallbacks> callbacks_;
  std::string statusText_;
  std::int16_t statusCode_ = 0;
  Fixed lastRate_ = 0;  // what the controller last reported
  TimeValue lastTime_ = 0, lastDuration_ = 0;
  bool hidesBalloonHelp_ = false;
};
