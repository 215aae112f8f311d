/*
 * Puts a movie into a movie view, takes it out again, and starts or pauses its playing.
 * UXMovieViewSetMoviePtr clears the view with UXMovieViewDisposeMovie, then setMovie hands the
 * movie to the record's place, makes a controller and lets setUpController install the callbacks;
 * after that the view is laid out and its handlers hear of the movie. Later changes come back
 * through loseMovie, followMovie and followController. All of this works on one UXMovieViewRecord,
 * whose movie and controller may vanish while callbacks run, so the code holds the record and asks
 * it again.
 */
#include "ui/movie_views/movie.h"

#include <utility>

#include "host/drop_error.h"
#include "host/windows.h"
#include "kinemo/controller_actions.h"
#include "kinemo/controllers.h"
#include "movie/controllers.h"
#include "movie/in_use.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/time_base.h"
#include "movie/valid.h"
#include "moviefile/open/from_properties.h"
#include "output/visual_context.h"
#include "ui/movie_views/content.h"
#include "ui/movie_views/settings.h"

namespace {

void loseMovie(Word data) {
  UXMovieViewRecord& record = *data.to<UXMovieViewRecord*>();
  const Kept hold(record);
  UXMovieViewDisposeMovie(record);
}

// What lies between the tracks is white in a view, or has the colour that the program wants there. Elsewhere nothing is
// drawn there.
void colorMovieBox(Movie movie, std::int32_t parts) {
  const std::int32_t color[] = {parts, parts};
  dropError("a movie without pictures has no ground",
            KMSetMovieProperty_priv(movie, 'visu', 'mbxc', sizeof color, color));
}

void fillMovieBox(Movie movie, bool isFilled) {
  const std::uint8_t on = isFilled;
  dropError("a movie without pictures has no ground",
            KMSetMovieProperty_priv(movie, 'visu', 'mbxd', sizeof on, &on));
}

// Sends the view the size that suits the movie. If no event can be made, nobody is told and no
// error comes back. The handlers run before this returns and may dispose of the movie, so a caller
// has to read record.movie() anew.
void tellThatMovieIsThere(const UXMovieViewRecord& record, const UXRect& best) {
  const EventRef event = CreateEvent(movieViewGotMovie, GetCurrentEventTime());
  if (!event) return;
  SetEventParameter(event, directObject, controlType, sizeof record.view, &record.view);
  SetEventParameter(event, optimalBoundsParameter, floatRectType, sizeof best, &best);
  SendEventToEventTargetOnly(event, GetControlEventTarget(record.view));
  ReleaseEvent(event);
}

// A window may have given the movie room of its old proportions.
void followSize(UXMovieViewRecord& record) {
  if (!record.place.findNewSize()) return;
  dropError("the next layout places it again", UXMovieViewUpdateMovieBox(record));
  // Right and bottom serve as width and height, which needs a natural box that starts at 0, 0. A
  // box of 320 by 240 with a bar 16 high is told as 320 by 256.
  const Rect& natural = record.place.naturalBox();
  const float bar = UXMovieViewGetControllerBarSize(record.view).height;
  tellThatMovieIsThere(record, {{0, 0}, float(natural.right), float(natural.bottom) + bar});
}

// When the movie leaves, only its ground is switched off. When it is back, its size is looked at
// first, then the port and the box are set again.
void followMovie(Word data, bool isHere) {
  UXMovieViewRecord& record = *data.to<UXMovieViewRecord*>();
  const Kept hold(record);
  fillMovieBox(record.movie(), isHere);
  if (!isHere) return;
  followSize(record);
  UXMovieViewUpdateMoviePort(record);
  dropError("the next layout places it again", UXMovieViewUpdateMovieBox(record));
}

// The bar was shown or hidden, or the movie has another size.
ComponentResult followController(Word, Word action, Word, Word, Word, Word data) {
  const Kept record(data.to<UXMovieViewRecord*>());
  // UXMovieViewDisposeMovie clears the controller field before it closes the controller, so what
  // is still told during the closing ends here.
  if (action.to<std::int16_t>() != controllerSizeChanged || !record->controller) return false;
  // Movie and bar have views of their own.
  if (MCIsControllerAttached(record->controller) == 1) {
    MCSetControllerAttached(record->controller, false);
    // Detaching calls into the controller, so the field is tested again before the layout.
    if (record->controller) layOutMovieView(*record.get());
    return true;
  }
  const bool isBarVisible = MCGetVisible(record->controller);
  if (isBarVisible != record->controllerVisible) showControllerView(*record.get(), isBarVisible);
  followSize(*record.get());
  return true;
}

// These direct calls answer 0 when they succeed, unlike MCDoAction with its 1, so their answers
// are only narrowed to OSErr. The notification is added after the clip and visibility are set, so
// followController does not hear of those first changes.
OSErr setUpController(UXMovieViewRecord& record) {
  const ComponentInstance controller = record.controller;
  const auto result = [](Word answer) { return static_cast<OSErr>(answer.to<std::int32_t>()); };
  OSErr error = result(MCSetClip(controller, nullptr, nullptr));
  if (error == noErr) error = result(MCSetVisible(controller, record.controllerVisible));
  if (error != noErr) return error;
  UXViewSetVisible(record.controllerView, record.controllerVisible);
  // The controller keeps the bare address of the record as callback data, so it must be closed
  // before the record goes.
  error = result(MCSetControllerNeedsDisplayCallback(controller, UXMovieViewControllerNeedsDisplay, &record));
  if (error == noErr) error = result(MCSetControllerPort(controller, nullptr));
  if (error == noErr) error = result(MCEnableEditing(controller, record.editable));
  if (error != noErr) return error;
  MCDoAction(controller, controllerSetKeys, record.keysEnabled);
  ControllerNotification notification{0, followController, &record, ControllerNotification::after};
  MCDoAction(controller, controllerAddNotification, &notification);
  return result(MCSetViewTranslationCallback(controller, UXMovieViewTranslationCallback, &record));
}

// Does not clean up after an error: whatever was taken, listened to or opened by then stays in the
// record, and the caller has to run UXMovieViewDisposeMovie.
OSErr setMovie(UXMovieViewRecord& record, Movie movie) {
  const bool isOwn = !movie;
  if (isOwn) {
    if (const OSErr error = NewMovieFromProperties_priv(0, nullptr, 0, nullptr, &movie)) return error;
  }
  if (!isMovie(movie)) return invalidMovie;
  const MovieInUse inUse(movie);
  record.place.take(movie, isOwn, {loseMovie, followMovie, &record});
  record.place.lieIn(record.contentView);
  OSErr error = KMAddMoviePropertyListener_priv(
      movie, 'visu', 'yuck', UXMovieContentViewVisualContextStatusPropertyListenerProc, &record);
  if (error != noErr) return error;
  dropError("the next layout places it again", record.place.setBox(record.place.naturalBox()));
  if (record.contentRecord) record.contentRecord->failed = false;

  // Read once, so that placing the box and setActive go by the same answer even if the update
  // between them changes the view.
  const bool isVisible = UXViewIsVisible(record.view);
  UXMovieViewUpdateMoviePort(record);
  if (isVisible) {
    if (const OSErr error = UXMovieViewUpdateMovieBox(record)) return error;
  }
  record.place.setActive(isVisible);

  const std::uint32_t corner = record.locateTopLeft ? std::uint32_t{movieAtTopLeft} : 0;
  record.controller = NewMovieController_priv(movie, &record.place.naturalBox(), controllerDetached | corner);
  // The call gives no error code of its own, so each failure to make a controller is reported as
  // lack of memory.
  if (!record.controller) return memFullErr;
  error = setUpController(record);
  if (error == noErr && record.contentRecord && record.contentRecord->surface)
    error = record.place.useContext(record.contentRecord->surface->visualContext());
  if (error == noErr) error = UXMovieViewSetAutoIdling(record, record.autoIdle);
  // The controller has taken the limit away.
  record.place.showWhole();
  if (record.contentRecord && !record.contentRecord->surface) record.place.followView();
  return error;
}

// Whether it stands where it would end at once.
bool hasNothingLeft(Movie movie, Fixed rate) {
  // Time and limits are all asked for in the movie's scale, so they can be compared. With a stop
  // time of 6000, a forward rate has nothing left at 6000 but still has at 5999; a backward rate
  // has nothing left at the start time.
  const TimeBase base = GetMovieTimeBase_priv(movie);
  const TimeScale scale = GetMovieTimeScale_priv(movie);
  const TimeValue now = GetMovieTime_priv(movie, nullptr);
  return rate > 0 ? now >= GetTimeBaseStopTime_priv(base, scale, nullptr)
                  : now <= GetTimeBaseStartTime_priv(base, scale, nullptr);
}

}  // namespace

// The old movie goes before the new one is tested, so a movie that is refused leaves the view
// empty rather than with its former one.
OSErr UXMovieViewSetMoviePtr(UXMovieViewRecord& record, Movie movie) {
  const Kept hold(record);
  UXMovieViewDisposeMovie(record);
  if (const OSErr error = setMovie(record, movie)) {
    UXMovieViewDisposeMovie(record);
    return error;
  }
  colorMovieBox(record.movie(), -1);
  UXRect best{};
  UXViewGetOptimalBounds(record.view, &best);  // before the bar is as wide as the view
  layOutMovieView(record);
  tellThatMovieIsThere(record, best);
  // The argument will not do here: it is still NULL when the view made an empty movie, and the
  // handlers of the event may have taken the movie away.
  if (const Movie shown = record.movie()) {
    fillMovieBox(shown, true);
    dropError("the movie stays where it is shown", UXMovieContentViewCheckCompatabilityIssue(record));
  }
  return noErr;
}

void UXMovieViewDisposeMovie(UXMovieViewRecord& record) {
  // The field is emptied first, so that a nested call during the closing finds no controller and
  // cannot close it twice. The movie is given back only after its controller is closed.
  if (const ComponentInstance controller = std::exchange(record.controller, nullptr)) {
    stopServing(controller);
    CloseComponent(controller);
  }
  if (const Movie movie = record.movie()) {
    KMRemoveMoviePropertyListener_priv(movie, 'visu', 'yuck',
                                       UXMovieContentViewVisualContextStatusPropertyListenerProc, &record);
    // A movie that is elsewhere at the moment keeps the context it has there.
    if (record.contentRecord && record.contentRecord->surface && !record.place.isElsewhere())
      dropError("then it has none", record.place.useContext(nullptr));
    fillMovieBox(movie, false);
    colorMovieBox(movie, 0);
  }
  record.place.giveBack();
  UXViewSetNeedsDisplay(record.contentView, true);
}

// An answer of 1 becomes noErr and another value is passed on as the error, so -50 stays -50. A
// plain 0 also comes out as noErr.
OSErr controllerResult(Word answer) {
  const auto result = answer.to<std::int32_t>();
  return result == 1 ? OSErr{noErr} : static_cast<OSErr>(result);
}

OSErr playMovie(ComponentInstance controller, Movie movie, bool toggles) {
  if (!controller || !movie) return noErr;
  const Fixed preferred = GetMoviePreferredRate_priv(movie);
  Fixed rate = 0;
  MCDoAction(controller, controllerGetRate, &rate);
  if (!isMovie(movie)) return invalidMovie;  // the program hears of each action, and may have disposed of it
  if (rate == 0 && preferred != 0 && hasNothingLeft(movie, preferred)) {
    TimeRecord start{};
    start.scale = GetMovieTimeScale_priv(movie);
    // A movie that stopped at its end starts over: forwards from 0, backwards from its duration.
    // With a preferred rate of -1 and a duration of 6000 it goes to 6000.
    start.value = preferred > 0 ? 0 : GetMovieDuration_priv(movie);
    MCDoAction(controller, controllerGoToTime, &start);
  }
  if (rate == 0 && preferred != 0) {
    UpdateWindows();  // its first picture is there before its clock runs
    return controllerResult(MCDoAction(controller, controllerPrerollAndPlay, preferred));
  }
  // Reached when the movie is running or its preferred rate is 0. Pausing is playing with rate 0.
  return controllerResult(MCDoAction(controller, controllerPlay, toggles ? 0 : preferred));
}
