// How a movie view and its controller view answer the events of the host.
#include <utility>

#include "host/accessibility.h"
#include "host/drop_error.h"
#include "host/grevel.h"
#include "host/mirel/owned.h"
#include "host/theme.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controller_views.h"
#include "ui/edit_commands.h"
#include "ui/movie_views/content.h"
#include "ui/movie_views/movie.h"
#include "ui/movie_views/settings.h"

namespace {

// If UXViewAddSubview fails, the new view still stands in *made. The callers pass fields of the
// record, so destruct() finds it there and releases it.
OSErr makeSubview(MRStringRef className, EventRef initialize, UXViewRef around, UXViewRef* made) {
  OSErr error = UXObjectCreate(className, initialize, made);
  if (error == noErr) error = UXViewAddSubview(around, *made);
  return error;
}

OSErr initialize(UXMovieViewRecord& record) {
  UXViewChangeFeatures(record.view, viewHoldsViews | viewGetsFocusOnClick, 0);
  // The subviews learn their owner from this event: while they initialize, they read
  // ownerParameter through ownerIn and enter themselves in contentRecord and controllerViewRecord.
  // Both are made with the same event, so it is released after the second.
  const EventRef event = CreateEvent(objectInitialize, GetCurrentEventTime());
  if (!event) return memFullErr;
  UXMovieViewRecord* const owner = &record;
  OSErr error = SetEventParameter(event, ownerParameter, pointerType, sizeof owner, &owner);
  if (error == noErr) {
    error =
        makeSubview(MRLiteral("velmar.kinemo.UXMovieContentView"), event, record.view, &record.contentView);
  }
  if (error == noErr) {
    error = makeSubview(MRLiteral("velmar.kinemo.UXMovieControllerView"), event, record.view,
                        &record.controllerView);
  }
  ReleaseEvent(event);
  return error == noErr ? UXMovieViewSetMoviePtr(record, nullptr) : error;
}

// Others may still work with the record.
void destruct(UXMovieViewRecord& record) {
  UXMovieViewDisposeMovie(record);
  for (UXViewRef* each : {&record.contentView, &record.controllerView}) {
    // Emptied before the view is removed, so events sent during the removal find no subview in the
    // record.
    const UXViewRef view = std::exchange(*each, nullptr);
    if (!view) continue;
    UXViewRemoveFromSuperview(view);
    UXViewRelease(view);
  }
  // A subview that dies with its release has already cleared this pointer in its own handler. One
  // that somebody else still holds lives on and must not reach back to this record.
  if (record.contentRecord) record.contentRecord->owner = nullptr;
  if (record.controllerViewRecord) record.controllerViewRecord->owner = nullptr;
  record.contentRecord = nullptr;
  record.controllerViewRecord = nullptr;
  // A null view marks a record whose view is gone: UXMovieViewHandler then answers later events
  // with eventNotHandledErr.
  record.view = nullptr;
  record.window = nullptr;
  letGo(&record);
}

// Rect lists top, left, bottom, right, so the height comes before the width. The origin is 0, 0
// whatever the bounds say, and fractions are cut off: 320.7 becomes 320.
Rect wholeBounds(UXViewRef view) {
  UXRect bounds{};
  UXViewGetBounds(view, &bounds);
  return {0, 0, static_cast<std::int16_t>(bounds.height), static_cast<std::int16_t>(bounds.width)};
}

OSErr draw(const UXMovieViewRecord& record, EventRef event) {
  if (!record.focusPart) return noErr;
  PVContextRef context = nullptr;
  if (const OSErr error = GetEventParameter(event, contextParameter, contextType, sizeof context, &context))
    return error;
  const Rect bounds = wholeBounds(record.view);
  const PVRect all{{0, 0}, static_cast<float>(bounds.right), static_cast<float>(bounds.bottom)};
  const Rect inPort = PVContextConvertRectToPort(context, all);
  return DrawThemeFocusRect(&inPort, true);
}

// The port is renewed for showing and hiding alike, the box just for showing, since a hidden movie
// is placed when it is seen again.
OSErr changeVisibility(UXMovieViewRecord& record) {
  if (!record.movie()) return noErr;
  const bool isVisible = UXViewIsVisible(record.view);
  UXMovieViewUpdateMoviePort(record);
  if (isVisible) dropError("the next layout places it again", UXMovieViewUpdateMovieBox(record));
  record.place.setActive(isVisible);
  return noErr;
}

OSErr changeWindow(UXMovieViewRecord& record) {
  record.window = UXViewGetWindow(record.view);
  // Emptied first, so that a view without a window does not keep a pointer into the old one.
  record.windowContentView = nullptr;
  if (record.window)
    UXViewFindByID(UXViewGetRoot(record.window), windowContentViewID, &record.windowContentView);
  return changeVisibility(record);
}

OSErr setFocus(UXMovieViewRecord& record, EventRef event) {
  std::int16_t part = 0;
  if (const OSErr error = GetEventParameter(event, partParameter, controlPartType, sizeof part, &part))
    return error;
  const bool isStep = part == focusNext || part == focusPrevious;
  // A step in either direction toggles the focus: from 0 it becomes 1, and from a focused part 0,
  // which tells the host that the focus leaves the view. Another value, 0 included, is taken as it
  // is.
  record.focusPart = isStep ? !record.focusPart : part;
  UXViewReshapeStructure(record.view);
  return answerPart(event, record.focusPart);
}

// The bar adds its height to the picture's, and a picture narrower than the bar is widened to it
// in proportion. For 100 by 80 with a bar of 200 by 16, the height becomes 200 * 80 / 100 = 160
// and the result 200 by 176. Without a picture size, as with sound alone, scaled is 0 and the
// bar's own size remains.
OSErr getOptimalBounds(const UXMovieViewRecord& record, EventRef event) {
  const Rect& natural = record.place.naturalBox();
  // Right and bottom stand for width and height, so the natural box must begin at 0, 0. The wide
  // type keeps barWidth * height from overflowing.
  const std::int64_t width = natural.right, height = natural.bottom;
  Rect bar{};
  if (record.controllerVisible && record.controller) MCGetControllerBoundsRect(record.controller, &bar);
  const std::int64_t barWidth = bar.right - bar.left, barHeight = bar.bottom - bar.top;
  UXRect bounds{{0, 0}, static_cast<float>(width), static_cast<float>(height + barHeight)};
  if (width < barWidth) {
    const std::int64_t scaled = width > 0 && height > 0 ? barWidth * height / width : 0;
    bounds = {{0, 0}, static_cast<float>(barWidth), static_cast<float>(scaled + barHeight)};
  }
  return SetEventParameter(event, optimalBoundsParameter, floatRectType, sizeof bounds, &bounds);
}

OSErr takeKey(const UXMovieViewRecord& record, EventRef event) {
  if (!record.keysEnabled || !record.controller) return eventNotHandledErr;
  EventRef key = nullptr;
  if (const OSErr error =
          GetEventParameter(event, textKeyboardEventParameter, eventRefType, sizeof key, &key))
    return error;
  char character = 0;
  GetEventParameter(key, keyCharacterParameter, characterType, 1, &character);
  // Tab stays with the host, which can move the focus with it; if the controller took it, the
  // keyboard could not lead out of the view.
  if (character == '\t') return eventNotHandledErr;
  return static_cast<OSErr>(MCHandleEvent(record.controller, eventRefType, key, 0));
}

OSErr answerMovieView(UXMovieViewRecord& record, EventRef event) {
  const EventType type = GetEventType(event);
  if (type == controlDraw) return draw(record, event);
  if (type == controlBoundsChanged) return layOutMovieView(record), noErr;
  if (type == controlVisibilityChanged) return changeVisibility(record);
  if (type == controlWindowChanged) return changeWindow(record);
  if (type == controlActivate || type == controlDeactivate || type == controlEnabledChanged)
    return UXViewSetNeedsDisplay(record.view, true);
  if (type == controlPartRegion) return UXMovieViewGetPartRegion(event, record.focusPart != 0);
  if (type == controlGetFocusPart) return answerPart(event, record.focusPart);
  if (type == controlSetFocusPart) return setFocus(record, event);
  if (type == controlGetData || type == controlSetData) return UXMovieViewManipulateData(event, record);
  if (type == controlOptimalBounds) return getOptimalBounds(record, event);
  if (type == textInput) return takeKey(record, event);
  if (type == processCommand || type == updateCommandStatus)
    return record.handleEditingCommands ? handleEditCommand(record.controller, event) : eventNotHandledErr;
  if (type == accessibleAttribute) return UXMovieViewAccessibilityGetAttribute(event, MRLiteral("AXGroup"));
  return eventNotHandledErr;
}

// The controller's coordinates begin at the bar's lower left corner and go up.
OSErr drawBar(const UXMovieViewRecord& owner, EventRef event) {
  PVContextRef context = nullptr;
  RgnHandle region = nullptr;
  OSErr error = GetEventParameter(event, contextParameter, contextType, sizeof context, &context);
  if (error == noErr) error = GetEventParameter(event, regionParameter, regionType, sizeof region, &region);
  if (error != noErr) return error;
  if (!owner.controller) return noErr;
  Rect area{};
  GetRegionBounds(region, &area);
  const PVRect dirty{{static_cast<float>(area.left), static_cast<float>(area.top)},
                     static_cast<float>(area.right - area.left),
                     static_cast<float>(area.bottom - area.top)};
  PVContextSaveGState(context);
  // Moves the origin to the bar's lower edge, then turns the y axis. With a bar 16 high, the
  // controller's y = 0 lands at 16 in the view and its 16 at 0. In the other order the same move
  // would go the wrong way.
  PVContextTranslateCTM(context, 0, owner.controllerBarSize.height);
  PVContextScaleCTM(context, 1, -1);
  error = static_cast<OSErr>(MCDrawControllerWithPVContext(owner.controller, &dirty, context));
  // Runs after a failed draw too, so the turned axis does not stay for what is drawn next in this
  // context.
  PVContextRestoreGState(context);
  return error;
}

OSErr answerControllerView(UXMovieControllerViewRecord& record, EventRef event) {
  const EventType type = GetEventType(event);
  if (type == controlGetFocusPart) return answerPart(event, 0);
  if (type == controlHitTest) return answerPart(event, kUXMovieViewPart);
  if (type == controlPartRegion) return UXMovieViewGetPartRegion(event, false);
  if (type == accessibleAttribute) return UXMovieViewAccessibilityGetAttribute(event, MRLiteral("AXGroup"));
  // The answers above need no owner. Those below work on its movie, so a view without one leaves
  // them to the host.
  if (!record.owner) return eventNotHandledErr;
  if (type == controlDraw) return drawBar(*record.owner, event);
  if (type == controlTrack) return UXMovieViewTrack(event, *record.owner, record.view, inControllerBar);
  if (type == controlBoundsChanged) {
    const Rect bounds = wholeBounds(record.view);
    // An empty box is kept from the controller, which goes on with its last bounds.
    if (!record.owner->controller || EmptyRect(&bounds)) return noErr;
    return static_cast<OSErr>(MCSetControllerBoundsRect(record.owner->controller, &bounds));
  }
  return eventNotHandledErr;
}

}  // namespace

// --- What the views answer alike

UXMovieViewRecord* ownerIn(EventRef event) {
  UXMovieViewRecord* owner = nullptr;
  GetEventParameter(event, ownerParameter, pointerType, sizeof owner, &owner);
  return owner;
}

OSErr answerPart(EventRef event, std::int16_t part) {
  return SetEventParameter(event, partParameter, controlPartType, sizeof part, &part);
}

// Serves all three kinds of view. A part other than the three tested here gets noErr, and the
// region stays as it came.
OSErr UXMovieViewGetPartRegion(EventRef event, bool hasFocus) {
  std::int16_t part = 0;
  RgnHandle region = nullptr;
  UXViewRef view = nullptr;
  OSErr error = GetEventParameter(event, partParameter, controlPartType, sizeof part, &part);
  if (error == noErr) error = GetEventParameter(event, regionParameter, regionType, sizeof region, &region);
  if (error == noErr) error = GetEventParameter(event, directObject, controlType, sizeof view, &view);
  if (error != noErr) return error;
  if (part != structurePart && part != contentPart && part != clickablePart) return noErr;
  Rect bounds = wholeBounds(view);
  constexpr std::int16_t ringWidth = 3;
  // The focus ring lies outside the view: at 320 by 240 the structure region runs from (-3, -3) to
  // (323, 243). That is why setFocus has the structure reshaped when the focus changes. The
  // content and clickable parts keep to the bounds.
  if (part == structurePart && hasFocus) InsetRect(&bounds, -ringWidth, -ringWidth);
  RectRgn(region, &bounds);
  return noErr;
}

OSErr UXMovieViewTrack(EventRef event, UXMovieViewRecord& record, UXViewRef view, std::uint32_t flags) {
  if (!record.controller) return eventNotHandledErr;
  const Kept hold(record);
  UXPoint where{};
  std::uint32_t modifiers = 0;
  OSErr error = GetEventParameter(event, mouseLocationParameter, floatPointType, sizeof where, &where);
  if (error != noErr) return error;
  GetEventParameter(event, modifiersParameter, unsignedType, sizeof modifiers, &modifiers);
  // A null target means the window's coordinates. Point takes y before x, and the casts cut off
  // fractions: x = 10.7 and y = 20.2 become 20, 10.
  UXViewConvertPoint(&where, view, nullptr);
  const Point point{static_cast<std::int16_t>(where.y), static_cast<std::int16_t>(where.x)};
  // The tracking event holds a point in floats that is relative to the view, so the controller
  // gets a mouse-down of its own, with the time of the original and whole numbers in the window.
  const EventRef press = CreateEvent(mouseDown, GetEventTime(event));
  if (!press) return memFullErr;
  error = SetEventParameter(press, mouseLocationParameter, pointType, sizeof point, &point);
  if (error == noErr)
    error = SetEventParameter(press, modifiersParameter, unsignedType, sizeof modifiers, &modifiers);
  if (error == noErr)
    error = static_cast<OSErr>(MCHandleEvent(record.controller, eventRefType, press, flags));
  ReleaseEvent(press);
  return error;
}

OSErr UXMovieViewAccessibilityGetAttribute(EventRef event, MRStringRef role) {
  MRStringRef name = nullptr;
  if (GetEventParameter(event, attributeNameParameter, stringType, sizeof name, &name) != noErr)
    return eventNotHandledErr;
  if (MREqual(name, MRLiteral("AXRole")))
    return SetEventParameter(event, attributeValueParameter, stringType, sizeof role, &role);
  // Attributes other than these two are left to the host's own answer.
  if (!MREqual(name, MRLiteral("AXRoleDescription"))) return eventNotHandledErr;
  const Owned<MRStringRef> description(UXCopyAccessibilityRoleDescription(role, nullptr));
  const MRStringRef words = description;
  if (!words) return eventNotHandledErr;
  return SetEventParameter(event, attributeValueParameter, stringType, sizeof words, &words);
}

// --- The handlers

OSErr UXMovieViewHandler(EventHandlerCallRef next, EventRef event, Word data) {
  const EventType type = GetEventType(event);
  if (type == objectConstruct) return constructView<UXMovieViewRecord>(event);
  UXMovieViewRecord& record = *data.to<UXMovieViewRecord*>();
  // Answered before a hold is taken: destruct() lets go of the record as its last step, and
  // nothing here touches it afterwards.
  if (type == objectDestruct) return destruct(record), noErr;
  const Kept hold(record);
  if (type == objectInitialize) {
    const OSErr error = CallNextEventHandler(next, event);
    // The base class has gone first; its eventNotHandledErr means that it had nothing to do, and
    // counts as success. Another error leaves the view without subviews.
    return error == noErr || error == eventNotHandledErr ? initialize(record) : error;
  }
  return record.view ? answerMovieView(record, event) : eventNotHandledErr;
}

OSErr UXMovieControllerViewHandler(EventHandlerCallRef next, EventRef event, Word data) {
  const EventType type = GetEventType(event);
  if (type == objectConstruct) return constructView<UXMovieControllerViewRecord>(event);
  UXMovieControllerViewRecord& record = *data.to<UXMovieControllerViewRecord*>();
  const Kept hold(record);
  if (type == objectDestruct) {
    if (record.owner) record.owner->controllerViewRecord = nullptr;
    letGo(&record);
    return noErr;
  }
  if (type == objectInitialize) {
    const OSErr error = CallNextEventHandler(next, event);
    if (error != noErr && error != eventNotHandledErr) return error;
    UXViewChangeFeatures(record.view, 0x2000000, 0);
    record.owner = ownerIn(event);
    // Ties the two records to each other, since drawing, tracking and bounds go through the owner.
    // The destruct branch above clears the owner's side, so the owner keeps no pointer to a freed
    // record.
    if (record.owner) record.owner->controllerViewRecord = &record;
    return noErr;
  }
  return answerControllerView(record, event);
}
