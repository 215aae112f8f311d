/*
 * Answers the host's events for the view that shows a movie's pictures, and chooses whether they
 * go to the window's port or onto a GLSurface. The handler ties its record to the owner's record
 * when the view is initialized; after that, answer() sorts the events. A change of bounds or
 * visibility sets needsBoxUpdate, and the next draw makes a surface if it may, places the movie,
 * updates it and renders. When a surface or its context fails, failed is set and the pictures go
 * back to the port.
 */
#include "ui/movie_views/content.h"

#include <utility>

#include "foundation/debug_keys.h"
#include "host/accessibility.h"
#include "host/drop_error.h"
#include "host/grevel/notifications.h"
#include "host/mirel/array.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/controller_actions.h"
#include "kinemo/controller_views.h"
#include "kinemo/own_plug_ins/tasking.h"
#include "movie/movie_pictures.h"
#include "movie/movie_properties.h"
#include "movie/tasking.h"
#include "output/visual_context.h"
#include "ui/movie_views/movie.h"

namespace {

// The flag is cleared before placeMovie runs, so a request that arrives during the call survives
// for the next draw. It is cleared as well when there is no owner or when placing fails.
OSErr updateBox(UXMovieContentViewRecord& record) {
  if (!std::exchange(record.needsBoxUpdate, false) || !record.owner) return noErr;
  return placeMovie(*record.owner);
}

// A program that is served comes again soon: the picture that is there is seen until then.
void showMovie(const UXMovieViewRecord& owner) {
  if (owner.autoIdle) {
    TaskMovie_priv(owner.movie(), movieTaskGoesOnLater, nullptr);
  } else {
    MoviesTask_priv(owner.movie(), 0);
  }
}

OSErr draw(UXMovieContentViewRecord& record) {
  // Comes before updateBox because a new surface sets needsBoxUpdate, and the movie is then placed
  // for that surface within the same draw.
  makeSurface(record);
  if (const OSErr error = updateBox(record)) return error;
  // Each step can run the client's code, which may take the movie or the view away.
  if (!record.owner || !record.owner->movie()) return noErr;
  if (!record.surface) record.owner->place.followView();
  if (const OSErr error = UpdateMovie_priv(record.owner->movie())) return error;
  if (record.owner && record.owner->movie()) showMovie(*record.owner);
  if (record.surface) record.surface->render();
  return noErr;
}

// Placing is left to the next draw, so several changes in a row cost one placeMovie call. A clip
// of 0 by 240 is the exception: updateBox then runs at once.
OSErr changeBounds(UXMovieContentViewRecord& record) {
  record.needsBoxUpdate = true;
  if (!record.owner) return noErr;
  const UXRect clip = UXMovieViewGetClipRect(*record.owner);
  for (const UXViewRef each : {record.owner->view, record.view, record.owner->controllerView})
    UXViewSetNeedsDisplay(each, true);
  // Nobody draws what cannot be seen.
  return clip.width == 0 || clip.height == 0 ? updateBox(record) : OSErr{noErr};
}

// Also notices that an ancestor moved the view, which leaves the view's own bounds as they were.
// If a scroll takes its corner from (0, 100) to (0, 60) in the window, the stored origin differs
// and the movie is placed again.
OSErr getPartRegion(UXMovieContentViewRecord& record, EventRef event) {
  UXPoint origin{};
  UXViewConvertPoint(&origin, record.view, nullptr);
  if (!(origin == record.lastOrigin)) {
    record.lastOrigin = origin;
    if (record.owner) dropError("the next layout places it again", placeMovie(*record.owner));
  }
  return UXMovieViewGetPartRegion(event, false);
}

// Others that draw there learn that the pixels move.
OSErr tellThatPixelsMove(const UXMovieContentViewRecord& record) {
  if (!record.owner || !IsValidWindow(record.owner->window)) return noErr;
  Rect place{};
  UXViewGetPortRect(record.view, &place);
  constexpr std::uint32_t pixelsMove = 0x20;
  CallDrawingNotifications(GetWindowPort(record.owner->window), &place, pixelsMove);
  return noErr;
}

OSErr describeAction(EventRef event, MRStringRef name) {
  MRMutableStringRef description = nullptr;
  const OSErr error =
      GetEventParameter(event, actionDescriptionParameter, stringType, sizeof description, &description);
  const Owned<MRStringRef> words(UXCopyAccessibilityActionDescription(name));
  if (error != noErr || !description || !words) return eventNotHandledErr;
  // The caller's mutable string is rewritten in place, from its first character to its last, so
  // nothing has to be set back into the event.
  MRStringReplace(description, {0, MRStringGetLength(description)}, words);
  return noErr;
}

OSErr answerAccessibility(const UXMovieContentViewRecord& record, EventRef event) {
  const EventType type = GetEventType(event);
  if (type == accessibleAttribute) return UXMovieViewAccessibilityGetAttribute(event, MRLiteral("AXImage"));
  if (type == accessibleActionNames) {
    MRMutableArrayRef names = nullptr;
    const OSErr error = GetEventParameter(event, actionNamesParameter, stringType, sizeof names, &names);
    if (error == noErr) MRArrayAppendValue(names, MRLiteral("AXPress"));
    return error;
  }
  MRStringRef name = nullptr;
  GetEventParameter(event, actionNameParameter, stringType, sizeof name, &name);
  if (type == accessibleActionDescription) return describeAction(event, name);
  // A missing name is still null here and is turned away like an unknown action.
  if (type != accessibleActionPerformed || !record.owner || !name || !MREqual(name, MRLiteral("AXPress")))
    return eventNotHandledErr;
  return playMovie(record.owner->controller, record.owner->movie(), true);
}

OSErr answer(UXMovieContentViewRecord& record, EventRef event) {
  const EventType type = GetEventType(event);
  if (type == controlDraw) return draw(record);
  if (type == controlHitTest) return answerPart(event, kUXMovieViewPart);
  if (type == controlGetFocusPart) return answerPart(event, 0);
  if (type == controlPartRegion) return getPartRegion(record, event);
  if (type == controlBoundsChanged || type == controlPlaceChanged) return changeBounds(record);
  if (type == controlVisibilityChanged) {
    if (record.surface) record.surface->setVisible(UXViewIsVisible(record.view));
    if (record.owner) UXMovieViewUpdateMoviePort(*record.owner);
    record.needsBoxUpdate = true;
    return noErr;
  }
  if (type == controlWindowChanged) {
    if (record.owner) UXMovieViewUpdateMoviePort(*record.owner);
    return noErr;
  }
  if (type == controlPixelsMoving) return tellThatPixelsMove(record);
  if (type == controlPixelsMoved || type == windowBoundsChanged) return noErr;
  if (type == controlTrack) {
    return record.owner ? UXMovieViewTrack(event, *record.owner, record.view, inControllerMovie)
                        : eventNotHandledErr;
  }
  if (type.eventClass == accessibilityEvents) return answerAccessibility(record, event);
  return eventNotHandledErr;
}

}  // namespace

OSErr UXMovieContentViewHandler(EventHandlerCallRef next, EventRef event, Word data) {
  const EventType type = GetEventType(event);
  if (type == objectConstruct) return constructView<UXMovieContentViewRecord>(event);
  UXMovieContentViewRecord& record = *data.to<UXMovieContentViewRecord*>();
  // Keeps the record alive until this handler returns, since letGo below, or client code run by an
  // event, could otherwise free it in the middle of a call.
  const Kept hold(record);
  if (type == objectDestruct) {
    // Must come before the owner is cut off, because the movie that may still use the surface's
    // context is reached through record.owner.
    UXMovieContentViewDisposeVisualContext(record);
    if (record.owner) record.owner->contentRecord = nullptr;
    record.owner = nullptr;
    letGo(&record);
    return noErr;
  }
  if (type == objectInitialize) {
    KMDebugKeysGetBoolean_priv("UXMovieViewVisualContext", &record.useVisualContext, true, nullptr,
                               usualDebugKeyMode);
    const OSErr error = CallNextEventHandler(next, event);
    if (error != noErr && error != eventNotHandledErr) return error;
    record.owner = ownerIn(event);
    if (record.owner) record.owner->contentRecord = &record;
    UXViewChangeFeatures(record.view, 0x2000000 | 0xFFFFFFFF80000000, 0);
    return noErr;
  }
  return answer(record, event);
}

// --- The surface

void makeSurface(UXMovieContentViewRecord& record) {
  if (!record.useVisualContext || record.surface || record.failed || !record.owner) return;
  // Not counted as a failure: failed stays false, and a later draw asks again.
  if (record.owner->place.isElsewhere()) return;
  record.surface = GLSurface::make(record.owner->window);
  OSErr error = record.surface ? OSErr{noErr} : OSErr{paramErr};
  if (const Movie movie = record.owner->movie(); movie && error == noErr)
    error = record.owner->place.useContext(record.surface->visualContext());
  record.needsBoxUpdate = record.needsBoxUpdate || record.surface;
  if (error == noErr) return;
  // Without this mark the next draw would build a surface and fail again.
  // UXMovieContentViewCheckCompatabilityIssue clears it once the movie can be shown through a
  // context.
  record.failed = true;
  UXMovieContentViewDisposeVisualContext(record);
}

void UXMovieContentViewDisposeVisualContext(UXMovieContentViewRecord& record) {
  if (!record.surface) return;
  // Taken out of the record first, so whatever the calls below reach already finds no surface
  // there. The GLSurface itself lives until the function returns, after the movie has been taken
  // off its context.
  const std::unique_ptr<GLSurface> surface = std::move(record.surface);
  const Movie movie = record.owner ? record.owner->movie() : nullptr;
  if (!movie) return;
  KMVisualContext used = nullptr;
  // A movie that meanwhile got another context keeps it.
  if (GetMovieVisualContext_priv(movie, &used) == noErr && used == surface->visualContext())
    dropError("then it has none", record.owner->place.useContext(nullptr));
  UXMovieViewUpdateMoviePort(*record.owner);
  record.needsBoxUpdate = true;
}

OSErr UXMovieContentViewCheckCompatabilityIssue(UXMovieViewRecord& owner) {
  std::uint32_t cannotBeShown = 0;
  const OSErr error =
      KMGetMovieProperty_priv(owner.movie(), 'visu', 'yuck', sizeof cannotBeShown, &cannotBeShown, nullptr);
  if (error != noErr || !owner.contentRecord || !owner.controller) return error;
  UXMovieContentViewRecord& record = *owner.contentRecord;
  const bool hasSurface = record.surface != nullptr;
  // Two of the four cases need work: a surface for a movie that cannot be shown, and no surface
  // for one that can. With a surface and cannotBeShown at 0, true differs from false and nothing
  // changes.
  if (hasSurface != (cannotBeShown != 0)) return noErr;
  constexpr std::uint32_t showsThroughContext = 0x400;
  std::uint32_t flags = 0;
  MCDoAction(owner.controller, controllerGetFlags, &flags);
  // In the case without a surface this clears the mark, so the next draw may make one.
  record.failed = cannotBeShown != 0;
  record.needsBoxUpdate = true;
  if (cannotBeShown) {
    UXMovieContentViewDisposeVisualContext(record);
    flags &= ~showsThroughContext;
  } else {
    flags |= showsThroughContext;
  }
  MCDoAction(owner.controller, controllerSetFlags, flags);
  UXMovieViewUpdateMoviePort(owner);
  dropError("the next layout places it again", UXMovieViewUpdateMovieBox(owner));
  return noErr;
}

// The last argument carries the movie view's record, not the content view's; registering with the
// other one would make the cast wrong.
void UXMovieContentViewVisualContextStatusPropertyListenerProc(Word, OSType, OSType, Word record) {
  dropError("the movie stays where it is shown",
            UXMovieContentViewCheckCompatabilityIssue(*record.to<UXMovieViewRecord*>()));
}
