#include "ui/movie_views/movie.h"

#include <utility>

#include "host/grevel/closed_port.h"
#include "host/grevel/geometry.h"
#include "kinemo/controller_actions.h"
#include "kinemo/controllers.h"
#include "movie/activation.h"
#include "movie/controllers.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/movie_regions.h"
#include "movie/movie_time.h"
#include "moviefile/open/from_properties.h"
#include "output/visual_context.h"
#include "ui/movie_views/content.h"
#include "ui/movie_views/settings.h"

namespace {

constinit UXMovieViewRecord* viewsWithMovies = nullptr;

// A movie has one port and one place: it leaves the view that showed it.
void takeFromOthers(UXMovieViewRecord& record, Movie movie) {
  for (UXMovieViewRecord* each = viewsWithMovies; each; each = each->nextWithMovie) {
    if (each->movie() != movie) continue;
    if (std::exchange(each->ownsMovie, false)) record.ownsMovie = true;
    const Kept hold(each);
    UXMovieViewDisposeMovie(*each);
    return;
  }
}

// It plays on, but no longer draws over what is there now.
void leaveWindow(Movie movie, WindowRef window) {
  CGrafPtr port = nullptr;
  GetMovieGWorld_priv(movie, &port, nullptr);
  if (port && IsValidWindow(window) && port == GetWindowPort(window))
    SetMovieGWorld_priv(movie, GetClosedPort(), nullptr);
}

void tellThatMovieIsThere(UXMovieViewRecord& record) {
  const EventRef event = CreateEvent(movieViewGotMovie, GetCurrentEventTime());
  if (!event) return;
  UXRect bounds{};
  UXViewGetOptimalBounds(record.view, &bounds);
  SetEventParameter(event, directObject, controlType, sizeof record.view, &record.view);
  SetEventParameter(event, optimalBoundsParameter, floatRectType, sizeof bounds, &bounds);
  SendEventToEventTargetOnly(event, GetControlEventTarget(record.view));
  ReleaseEvent(event);
}

OSErr setUpController(UXMovieViewRecord& record) {
  const ComponentInstance controller = record.controller;
  const auto result = [](Word answer) { return static_cast<OSErr>(answer.to<std::int32_t>()); };
  OSErr error = result(MCSetClip(controller, nullptr, nullptr));
  if (error == noErr) error = result(MCSetVisible(controller, record.controllerVisible));
  if (error != noErr) return error;
  UXViewSetVisible(record.controllerView, record.controllerVisible);
  error = result(MCSetControllerNeedsDisplayCallback(controller, UXMovieViewControllerNeedsDisplay, &record));
  if (error == noErr) error = result(MCSetControllerPort(controller, nullptr));
  if (error == noErr) error = result(MCEnableEditing(controller, record.editable));
  if (error != noErr) return error;
  MCDoAction(controller, controllerSetKeys, record.keysEnabled);
  return result(MCSetViewTranslationCallback(controller, UXMovieViewTranslationCallback, &record));
}

OSErr setMovie(UXMovieViewRecord& record, Movie movie) {
  if (!movie) {
    if (const OSErr error = NewMovieFromProperties_priv(0, nullptr, 0, nullptr, &movie)) return error;
    record.ownsMovie = true;
  }
  takeFromOthers(record, movie);
  record.lentMovie = LentHandle(reinterpret_cast<Handle>(movie));
  record.nextWithMovie = std::exchange(viewsWithMovies, &record);
  OSErr error = KMAddMoviePropertyListener_priv(
      movie, 'visu', 'yuck', UXMovieContentViewVisualContextStatusPropertyListenerProc, &record);
  if (error != noErr) return error;
  Rect box{};
  GetMovieBox_priv(movie, &box);
  OffsetRect(&box, static_cast<std::int16_t>(-box.left), static_cast<std::int16_t>(-box.top));
  if (!EmptyRect(&box)) SetMovieBox_priv(movie, &box);
  record.naturalBox = box;
  if (record.contentRecord) record.contentRecord->failed = false;

  const bool isVisible = UXViewIsVisible(record.view);
  if (isVisible) {
    UXMovieViewUpdateMoviePort(record);
    if (const OSErr error = UXMovieViewUpdateMovieBox(record)) return error;
  }
  SetMovieActive_priv(movie, isVisible);

  const std::uint32_t corner = record.locateTopLeft ? std::uint32_t{movieAtTopLeft} : 0;
  record.controller = NewMovieController_priv(movie, &record.naturalBox, controllerDetached | corner);
  if (!record.controller) return memFullErr;
  error = setUpController(record);
  if (error == noErr && record.contentRecord && record.contentRecord->surface)
    error = SetMovieVisualContext_priv(movie, record.contentRecord->surface->visualContext());
  if (error == noErr) error = UXMovieViewSetAutoIdling(record, record.autoIdle);
  return error;
}

}  // namespace

OSErr UXMovieViewSetMoviePtr(UXMovieViewRecord& record, Movie movie) {
  const Kept hold(record);
  UXMovieViewDisposeMovie(record);
  if (const OSErr error = setMovie(record, movie)) {
    UXMovieViewDisposeMovie(record);
    return error;
  }
  layOutMovieView(record);
  tellThatMovieIsThere(record);
  if (const Movie shown = record.movie()) {
    // Hints for pictures on surfaces; a movie without such properties needs none.
    constexpr std::int32_t everything[] = {-1, -1};
    constexpr std::uint8_t on = 1;
    KMSetMovieProperty_priv(shown, 'visu', 'mbxc', sizeof everything, everything);
    KMSetMovieProperty_priv(shown, 'visu', 'mbxd', sizeof on, &on);
    UXMovieContentViewCheckCompatabilityIssue(record);
  }
  return noErr;
}

void UXMovieViewDisposeMovie(UXMovieViewRecord& record) {
  if (const ComponentInstance controller = std::exchange(record.controller, nullptr)) {
    stopServing(controller);
    CloseComponent(controller);
  }
  const Movie movie = record.movie();
  record.lentMovie = {};
  for (UXMovieViewRecord** each = &viewsWithMovies; *each; each = &(*each)->nextWithMovie) {
    if (*each != &record) continue;
    *each = std::exchange(record.nextWithMovie, nullptr);
    break;
  }
  if (movie) {
    KMRemoveMoviePropertyListener_priv(movie, 'visu', 'yuck',
                                       UXMovieContentViewVisualContextStatusPropertyListenerProc, &record);
    if (record.contentRecord && record.contentRecord->surface) SetMovieVisualContext_priv(movie, nullptr);
  }
  if (!movie) return;
  if (std::exchange(record.ownsMovie, false)) {
    DisposeMovie_priv(movie);
  } else {
    leaveWindow(movie, record.window);
  }
}

OSErr controllerResult(Word answer) {
  const auto result = answer.to<std::int32_t>();
  return result == 1 ? OSErr{noErr} : static_cast<OSErr>(result);
}

OSErr playMovie(ComponentInstance controller, Movie movie, bool toggles) {
  if (!controller || !movie) return noErr;
  const Fixed preferred = GetMoviePreferredRate_priv(movie);
  Fixed rate = 0;
  MCDoAction(controller, controllerGetRate, &rate);
  if (rate == 0 && preferred != 0)
    return controllerResult(MCDoAction(controller, controllerPrerollAndPlay, preferred));
  return controllerResult(MCDoAction(controller, controllerPlay, toggles ? 0 : preferred));
}
