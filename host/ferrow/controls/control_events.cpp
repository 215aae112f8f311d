// How the events of views reach controls.
#include <algorithm>
#include <array>
#include <cstring>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/pace.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/mirel/string.h"

namespace {

// Keys do not say which view they come to.
struct Instance {
  // Set when the view is constructed. The handler gets the Instance back as its data with each
  // later event.
  UXViewRef view;
};

// For a view whose origin is at x 100, y 40, the point x 5, y 3 becomes h 105, v 43. Fractions are
// dropped after adding, and Point takes v first.
Point portPoint(const ControlState& control, const UXPoint& inView) {
  const UXPoint origin = placeOf(control.view).origin;
  return {cut(static_cast<int>(inView.y + origin.y)), cut(static_cast<int>(inView.x + origin.x))};
}

bool canBeHit(const ControlState& control) {
  return control.hilite != disabledPart && control.hilite != inactivePart;
}

// Runs a whole press: follow() returns after the button is let go, and the part it gives goes into
// the event. Any part but 0 is then sent to the view as controlHit. A control that cannot be hit
// still answers noErr, with part 0.
OSErr track(ControlState& control, Event& event) {
  const UXViewRef view = control.view;
  const auto where = get<UXPoint>(event, mouseLocationParameter, floatPointType);
  const auto modifiers = get<std::uint32_t>(event, modifiersParameter, unsignedType);
  const std::int16_t part =
      canBeHit(control) ? control.follow(portPoint(control, where), modifiers) : std::int16_t{0};
  put(event, partParameter, controlPartType, part);
  // An action called from follow() may have disposed of the view, so it is tested before anything
  // is sent to it.
  if (part == 0 || !IsValidView(view)) return noErr;
  Event hit{controlHit, GetCurrentEventTime()};
  put(hit, directObject, controlType, view);
  put(hit, partParameter, controlPartType, part);
  sendTo(*view, hit);
  return noErr;
}

// Arrows and page parts of scroll bars take steps; other parts act all the time.
bool takesSteps(std::int16_t part) { return part >= upPart && part <= pageDownPart; }

OSErr setFocus(ControlState& control, Event& event) {
  // A positive part asks for the focus outright. Any other code but focusNone gets it only if the
  // control has none yet, so the first such request enters and the next one leaves.
  const auto wanted = get<std::int16_t>(event, partParameter, controlPartType);
  // Going on from here leaves a control with one part.
  const bool gets = wanted > 0 || (wanted != focusNone && !control.hasFocus);
  if (!control.takesFocus() || !canBeHit(control)) return eventNotHandledErr;
  put(event, partParameter, controlPartType, std::int16_t{gets ? control.ownPart : std::int16_t{focusNone}});
  // The event has its answer by now; without a change there is nothing to tell or draw.
  if (gets == control.hasFocus) return noErr;
  control.hasFocus = gets;
  control.focusChanged();
  control.show();
  return noErr;
}

// The character is in the text event, but the key code and the modifiers are in the keyboard event
// inside it. A press() that returns 0 has not used the key, and the event counts as not handled.
OSErr typeText(ControlState& control, Event& event) {
  const auto input = get<EventRef>(event, textKeyboardEventParameter, eventRefType);
  if (!input) return eventNotHandledErr;
  const auto character = get<UniChar>(event, textParameter, unicodeTextType);
  const auto code = get<std::uint32_t>(*input, keyCodeParameter, unsignedType);
  const auto modifiers = get<std::uint32_t>(*input, modifiersParameter, unsignedType);
  if (!canBeHit(control)) return eventNotHandledErr;
  return control.press(character, static_cast<std::int16_t>(code), modifiers) ? OSErr{noErr}
                                                                              : eventNotHandledErr;
}

OSErr getFocus(ControlState& control, Event& event) {
  const std::int16_t part = control.hasFocus ? control.ownPart : std::int16_t{0};
  put(event, partParameter, controlPartType, part);
  return noErr;
}

OSErr draw(ControlState& control, Event&) {
  control.draw(control.place());
  return noErr;
}

// A control that cannot be hit answers 0 wherever the mouse is.
OSErr hitTest(ControlState& control, Event& event) {
  const auto where = get<UXPoint>(event, mouseLocationParameter, floatPointType);
  const std::int16_t part =
      canBeHit(control) ? control.partAt(control.place(), portPoint(control, where)) : std::int16_t{0};
  put(event, partParameter, controlPartType, part);
  return noErr;
}

// Which part is opaque: none of a control that is not. For the others the view answers.
OSErr getPartRegion(ControlState& control, Event& event) {
  const bool isAsked = get<std::int16_t>(event, partParameter, controlPartType) == opaquePart;
  if (!isAsked || control.isOpaque()) return eventNotHandledErr;
  SetEmptyRgn(get<RgnHandle>(event, regionParameter, regionType));
  return noErr;
}

OSErr setData(ControlState& control, Event& event) {
  return control.setData(get<OSType>(event, dataTagParameter, codeType),
                         get<Size>(event, dataSizeParameter, sizeType),
                         get<void*>(event, dataBufferParameter, pointerType));
}

OSErr getData(ControlState& control, Event& event) {
  Size size = get<Size>(event, dataSizeParameter, sizeType);
  // The size goes in by value as the buffer's limit and comes back through the pointer as the real
  // one, so writing the latter cannot change the former. It is put into the event even after an
  // error.
  const OSErr error = control.getData(get<OSType>(event, dataTagParameter, codeType), size,
                                      get<void*>(event, dataBufferParameter, pointerType), &size);
  put(event, dataSizeParameter, sizeType, size);
  return error;
}

OSErr takeMessage(ControlState& control, Event& event) {
  const auto message = get<std::int32_t>(event, messageParameter, integerType);
  const Word parameter = get<Word>(event, messageDataParameter, pointerType);
  // Only whether the answer is zero matters here; the number itself goes no further.
  return control.message(static_cast<std::int16_t>(message), parameter) ? OSErr{noErr} : eventNotHandledErr;
}

// Others may want to know these too.
OSErr showChange(ControlState& control, Event&) {
  control.show();
  return eventNotHandledErr;
}
OSErr changeBounds(ControlState& control, Event& event) {
  // Before drawing, since a pop-up may bring its value and limits into line here.
  control.changed();
  return showChange(control, event);
}

// The one list of what controls answer. The handled types are made from it, so a new entry is
// registered and found without another change.
constexpr struct Answer {
  EventType type;
  OSErr (*answer)(ControlState& control, Event& event);
} answers[] = {
    {controlDraw, draw},
    {controlHitTest, hitTest},
    {controlTrack, track},
    {controlSetFocusPart, setFocus},
    {controlGetFocusPart, getFocus},
    {controlSetData, setData},
    {controlGetData, getData},
    {controlMessage, takeMessage},
    {controlPartRegion, getPartRegion},
    {controlBoundsChanged, changeBounds},
    {controlEnabledChanged, showChange},
    {controlActivate, showChange},
    {controlDeactivate, showChange},
    {textInput, typeText},
};

// The first two have no entry in the table, as handle() deals with them itself.
constexpr auto handled = [] {
  std::array<EventType, 2 + std::size(answers)> types{objectConstruct, objectDestruct};
  std::transform(std::begin(answers), std::end(answers), types.begin() + 2,
                 [](const Answer& each) { return each.type; });
  return types;
}();

// The same parameter brings the view in and takes the Instance out. Until that has worked the
// unique_ptr owns it, so a failure frees it; afterwards the object's destruct event does.
OSErr construct(Event& event) {
  std::unique_ptr<Instance> made(new Instance{get<UXViewRef>(event, instanceParameter, pointerType)});
  put(event, instanceParameter, pointerType, made.get());
  if (event.lacksParameters) return memFullErr;
  static_cast<void>(made.release());
  return noErr;
}

OSErr handle(EventHandlerCallRef, EventRef event, Word data) {
  const EventType type = event->type;
  // Has to come first: before construction, data is no Instance yet.
  if (type == objectConstruct) return construct(*event);
  auto* const instance = data.to<Instance*>();
  // On destruction this takes the Instance over and frees it on return, after its view has been
  // read.
  const std::unique_ptr<Instance> ended(type == objectDestruct ? instance : nullptr);
  // Held for the whole call, since an answer may dispose of the control it works on.
  const std::shared_ptr<ControlState> control = instance->view->control;
  // A view has no state until makeControl() gives it one, and keeps none if the kind was unknown.
  if (!control) return eventNotHandledErr;
  if (ended) {
    control->ending();
    return noErr;
  }
  // No others come.
  const auto* const found = std::find_if(std::begin(answers), std::end(answers),
                                         [&](const Answer& each) { return each.type == type; });
  // Safe to follow without a test only while the registered types and the table are the same.
  return found->answer(*control, *event);
}

}  // namespace

// Registers the class each time; from the second time on classExistsErr is the usual answer and no
// failure. The view comes without a state, which makeControl() adds.
UXViewRef newControlView() {
  const MRStringRef name = MRLiteral("velmar.control");
  const OSErr error =
      name ? UXObjectRegisterClass(name, nullptr, 0, handle, handled, {}, nullptr) : memFullErr;
  UXViewRef view = nullptr;
  return (error == noErr || error == classExistsErr) && UXObjectCreate(name, nullptr, &view) == noErr
             ? view
             : nullptr;
}

// The order matters: a disabled control in an inactive window looks unavailable, and a pressed one
// there looks inactive.
ThemeDrawState ControlState::drawState() const {
  if (!UXViewIsEnabled(view) || hilite == disabledPart || hilite == inactivePart) return themeUnavailable;
  if (!UXViewIsActive(view)) return themeInactive;
  return hilite ? themePressed : themeActive;
}

Rect ControlState::place() const {
  Rect rect;
  UXViewGetPortRect(view, &rect);
  return rect;
}

void ControlState::show() const {
  const WindowRef window = UXViewGetWindow(view);
  // Outside a window there is nothing to draw into.
  if (!window) return;
  if (window->attributes & windowIsCompositing) {
    UXViewSetNeedsDisplay(view, true);
  } else {
    redraw(view);
  }
}

Point localIn(WindowRef window, Point mouse) {
  if (!IsValidWindow(window)) return mouse;
  const Point corner = cornerInPort(*window), content = topLeft(window->content);
  // With the content's left edge at 300 and the port's corner at 10, a mouse at 350 gives 50 + 10
  // = 60.
  return {cut(mouse.v - content.v + corner.v), cut(mouse.h - content.h + corner.h)};
}

Point ControlState::localOf(Point mouse) const { return localIn(UXViewGetWindow(view), mouse); }

// Only the part pressed first counts. Over another part or outside, now is 0 and the highlight
// goes; coming back restores both. Letting go elsewhere thus returns 0, and track() sends no hit.
std::int16_t ControlState::follow(Point start, std::uint32_t) {
  // As the action may dispose of the control, the view and its state are held until the loop and
  // the last redraw are over.
  const UXViewRef held = UXViewRetain(view);
  const std::shared_ptr<ControlState> self = view->control;
  const std::int16_t first = partAt(place(), start);
  std::int16_t now = 0;
  Pace pace;
  if (first) {
    followMouse([&](Point mouse) {
      // Once the control has left its window, following ends.
      if (!UXViewGetWindow(view)) return false;
      now = partAt(place(), localOf(mouse)) == first ? first : std::int16_t{0};
      if (hilite != now) {
        hilite = now;
        show();
      }
      // Parts that take steps wait for the pace, so that a held arrow does not run at the speed of
      // the loop.
      if (now && action && (!takesSteps(first) || pace.isDue())) action(view, now);
      return true;
    });
    if (hilite && UXViewGetWindow(view)) {
      hilite = 0;
      show();
    }
  }
  UXViewRelease(held);
  return now;
}

// Kinds pass on the tags they do not know, and the event then counts as not handled.
OSErr ControlState::setData(OSType, Size, const void*) { return eventNotHandledErr; }
OSErr ControlState::getData(OSType, Size, void*, Size* actual) {
  *actual = 0;
  // The size is zeroed first, since getData() above reports it to the caller even then.
  return eventNotHandledErr;
}
