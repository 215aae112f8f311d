// A movie as an object, together with the controller that it has at the moment.
//
// Most of what a client wants goes through the controller when there is one, so that its display follows; the
// controller's own doings come back as notifications.
#pragma once

#include <optional>

#include "foundation/atoms.h"
#include "host/drop_error.h"
#include "kinemo/controller_actions.h"
#include "kinemo/panoramas.h"
#include "objectmodel/movies/movie_lookups.h"
#include "objectmodel/movies/movie_states.h"
#include "objectmodel/movies/timed_callbacks.h"
#include "objectmodel/tree/generic_object.h"

// One of movieNotifications. What is not listed there cannot be sent: it does not compile.
class MovieNotification {
 public:
  consteval MovieNotification(OSType messageClass, OSType id) : description_(find(messageClass, id)) {}
  operator const KMNotificationDescription&() const { return *description_; }

 private:
  static consteval const KMNotificationDescription* find(OSType messageClass, OSType id) {
    for (const KMNotificationDescription& each : movieNotifications) {
      if (each.messageClass == messageClass && each.id == id) return &each;
    }
    throw "no such notification";
  }
  const KMNotificationDescription* description_;
};

class KMOMovieObject : public KMOGenericObject {
 public:
  explicit KMOMovieObject(KMObjectToken parent) : KMOGenericObject('moov', parent), states_(*this) {}
  ~KMOMovieObject() override { ForgetOldMovie(); }

  // A movie that it had is let go of first.
  [[nodiscard]] OSErr SetupForNewMovie(Movie movie);
  void ForgetOldMovie();

  Movie movie() const { return movie_; }
  // The movie's controller, or NULL.
  ComponentInstance GetController();
  std::shared_ptr<KMMovieTimedCallbacks> callbacks();
  // The panorama that the controller plays, and its nodes; NULL for other movies.
  KMVRInstance GetVRInstance();
  KMAtomContainer GetVRWorld();

  // noMovieController without one. What the controller answers beyond an error counts as success.
  [[nodiscard]] OSErr MyMCDoAction(ControllerAction action, Word parameter);

  Fixed MyGetMovieRate();
  [[nodiscard]] OSErr Play(Fixed rate);
  bool IsPlaying();
  [[nodiscard]] OSErr GoToTime(const TimeRecord& time);
  [[nodiscard]] OSErr GoToTime(TimeValue time);
  std::int16_t GetOurMovieVolume();
  void SetOurMovieVolume(std::int16_t volume);

  void SetMovieChanged(bool changed);
  // For whoever has changed the movie without its controller.
  void TellMovieItHasBeenChanged(bool isEdited);

  std::uint32_t controllerInfo();  // ControllerInfo; 0 without a controller
  MovieStates& states() { return states_; }

  // What is not given stays, but a new start or end moves the other one along where it would come to lie
  // behind it. A duration counts from the start, also from one that is set after it. paramErr when what is
  // given lies the wrong way round.
  [[nodiscard]] OSErr SetSelection(std::optional<TimeValue> start, std::optional<TimeValue> end,
                                   std::optional<TimeValue> duration);

  // The pictures in a second, as the movie expects ('frte') or as it runs ('rrte').
  [[nodiscard]] OSErr GetFrameRate(OSType property, Fixed* rate) const;
  [[nodiscard]] OSErr GetMovieID(std::uint32_t* id) const;

  [[nodiscard]] OSErr SendNotification(MovieNotification notification,
                                       std::initializer_list<ToldValue> values = {}) {
    return KMOGenericObject::SendNotification(notification, values);
  }
  // Of what has happened already: nobody can keep it from happening.
  void Tell(MovieNotification notification, std::initializer_list<ToldValue> values = {}) {
    dropError("it has happened", SendNotification(notification, values));
  }

  // The object of a track, and the track of an object, or NULL.
  [[nodiscard]] OSErr tokenOf(Track track, KMObjectToken* token);
  Track trackOf(KMObjectToken token);

  // What clients have set, and what the controller last said of its doings.
  bool hidesBalloonHelp = false;
  std::uint32_t findTextFlags = 0;
  std::string statusText;
  std::int16_t statusCode = 0;

  [[nodiscard]] OSErr GetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SetProperty(OSType propertyClass, OSType property, ComponentMessage message) override;
  [[nodiscard]] OSErr SendCommand(OSType command, ComponentMessage message) override;
  [[nodiscard]] OSErr CountChildren(ComponentMessage message, OSType childClass, OSType subclass) override;
  [[nodiscard]] OSErr DeleteChildObject(ComponentMessage message, KMObjectToken child) override;
  [[nodiscard]] OSErr ResolveChild(KMObjectToken* child, const ChildKey& key) override;

 protected:
  const InterfaceDescription& description() const override;
  bool hasProperty(const InterfaceEntry& property) const override;

 private:
  void SetupForNewController(ComponentInstance controller);
  void ForgetOldController();

  [[nodiscard]] OSErr ResolveTrack(KMObjectToken* child, const ChildKey& key);
  [[nodiscard]] OSErr ResolveController(KMObjectToken* child, const ChildKey& key);
  [[nodiscard]] OSErr ResolveChapter(KMObjectToken* child, const ChildKey& key);
  [[nodiscard]] OSErr ResolveNode(KMObjectToken* child, const ChildKey& key);
  [[nodiscard]] OSErr ResolveAnyChild(KMObjectToken* child, const ChildKey& key);

  // ---- Notifications
  static ComponentResult PreControllerNotificationFilter(Word controller, Word action, Word parameter,
                                                         Word flags, Word outFlags, Word object);
  static ComponentResult PostControllerNotificationFilter(Word controller, Word action, Word parameter,
                                                          Word flags, Word outFlags, Word object);
  static void MoviePropertyChangeCallback(Word movie, OSType propertyClass, OSType property, Word object);
  [[nodiscard]] OSErr announceAction(ControllerAction action, Word parameter);
  [[nodiscard]] OSErr reportAction(ControllerAction action, Word parameter);
  [[nodiscard]] OSErr showStatus(const ControllerStatus& status);
  void answerQuery(const ControllerMovieQuery& query);
  [[nodiscard]] OSErr rateChanged(Fixed rate);
  [[nodiscard]] OSErr timeChanged(const TimeRecord& time);
  // When the film stands at another time than before.
  [[nodiscard]] OSErr tellWhereItRests();
  [[nodiscard]] OSErr selectionChanged(const TimeRecord& duration);
  [[nodiscard]] OSErr movieEdited();

  Movie movie_ = nullptr;
  ComponentInstance controller_ = nullptr;
  MovieStates states_;
  std::shared_ptr<KMMovieTimedCallbacks> callbacks_;
  std::vector<std::shared_ptr<KMOGenericObject>> chapters_, nodes_;  // those that were looked up
  KMVRInstance panorama_ = nullptr;
  OwnedContainer world_;
  // The duration that was set last, and the selection that it made, which ends where the movie does.
  struct GivenDuration {
    TimeValue duration, start, selected;
  };
  std::optional<GivenDuration> givenDuration_;
  Fixed lastRate_ = 0;  // what the controller last reported
  TimeValue lastTime_ = 0, lastDuration_ = 0;
  TimeValue restingTime_ = 0;  // where it stood when clients last heard of its time or its rate
  Stretch lastSelection_{};
  // While its handlers are told.
  bool rateWillChange_ = false, timeWillChange_ = false, rateDidChange_ = false, timeDidChange_ = false;
};

// The movie of an object; paramErr when it is no movie.
[[nodiscard]] OSErr getMovieOfObject(KMObjectToken object, Movie* movie);
