#include "ui/movie_views/content.h"

#include <utility>

#include "host/grevel/notifications.h"
#include "host/mirel/array.h"
#include "host/mirel/string.h"
#include "kinemo/controller_views.h"
#include "movie/movie_pictures.h"
#include "movie/tasking.h"
#include "ui/movie_views/movie.h"

namespace {

OSErr updateBox(UXMovieContentViewRecord& record) {
  if (!std::exchange(record.needsBoxUpdate, false) || !record.owner) return noErr;
  return UXMovieViewUpdateMovieBox(*record.owner);
}

OSErr draw(UXMovieContentViewRecord& record) {
  if (const OSErr error = updateBox(record)) return error;
  // Each step can run the client's code, which may take the movie or the view away.
  if (!record.owner || !record.owner->movie()) return noErr;
  if (const OSErr error = UpdateMovie_priv(record.owner->movie())) return error;
  if (record.owner && record.owner->movie()) MoviesTask_priv(record.owner->movie(), 0);
  return noErr;
}

OSErr changeBounds(UXMovieContentViewRecord& record) {
  record.needsBoxUpdate = true;
  if (!record.owner) return noErr;
  const UXRect clip = UXMovieViewGetClipRect(*record.owner);
  for (const UXViewRef each : {record.owner->view, record.view, record.owner->controllerView})
    UXViewSetNeedsDisplay(each, true);
  // Nobody draws what cannot be seen.
  return clip.width == 0 || clip.height == 0 ? updateBox(record) : OSErr{noErr};
}

OSErr getPartRegion(UXMovieContentViewRecord& record, EventRef event) {
  UXPoint origin{};
  UXViewConvertPoint(&origin, record.view, nullptr);
  if (!(origin == record.lastOrigin)) {
    record.lastOrigin = origin;
    if (record.owner) UXMovieViewUpdateMovieBox(*record.owner);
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

constexpr std::uint32_t getNamedAttribute = 22, getActionNames = 41, performAction = 42;
constexpr OSType actionNamesParameter = 'acns', actionNameParameter = 'acnm';

OSErr answerAccessibility(const UXMovieContentViewRecord& record, EventRef event) {
  const std::uint32_t kind = GetEventType(event).kind;
  if (kind == getNamedAttribute) return UXMovieViewAccessibilityGetAttribute(event, MRLiteral("AXImage"));
  if (kind == getActionNames) {
    MRMutableArrayRef names = nullptr;
    const OSErr error = GetEventParameter(event, actionNamesParameter, stringType, sizeof names, &names);
    if (error == noErr) MRArrayAppendValue(names, MRLiteral("AXPress"));
    return error;
  }
  if (kind != performAction || !record.owner) return eventNotHandledErr;
  MRStringRef name = nullptr;
  GetEventParameter(event, actionNameParameter, stringType, sizeof name, &name);
  if (!name || !MREqual(name, MRLiteral("AXPress"))) return eventNotHandledErr;
  return playMovie(record.owner->controller, record.owner->movie(), true);
}

OSErr answer(UXMovieContentViewRecord& record, EventRef event) {
  const EventType type = GetEventType(event);
  if (type == controlDraw) return draw(record);
  if (type == controlHitTest) return answerPart(event, kUXMovieViewPart);
  if (type == controlGetFocusPart) return answerPart(event, 0);
  if (type == controlPartRegion) return getPartRegion(record, event);
  if (type == controlBoundsChanged || type == controlPlaceChanged) return changeBounds(record);
  if (type == controlVisibilityChanged) return record.needsBoxUpdate = true, noErr;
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
  const Kept hold(record);
  if (type == objectDestruct) {
    if (record.owner) record.owner->contentRecord = nullptr;
    record.owner = nullptr;
    letGo(&record);
    return noErr;
  }
  if (type == objectInitialize) {
    const OSErr error = CallNextEventHandler(next, event);
    if (error != noErr && error != eventNotHandledErr) return error;
    record.owner = ownerIn(event);
    if (record.owner) record.owner->contentRecord = &record;
    UXViewChangeFeatures(record.view, 0x2000000 | 0xFFFFFFFF80000000, 0);
    return noErr;
  }
  return answer(record, event);
}
