// How the events of views reach controls.
#include <algorithm>
#include <cstring>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/pace.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/mirel/string.h"

namespace {

constexpr EventType handled[] = {
    controlDraw,      controlHitTest,    controlTrack,   controlSetFocusPart,  controlGetFocusPart,
    controlSetData,   controlGetData,    controlMessage, controlBoundsChanged, controlEnabledChanged,
    controlActivate,  controlDeactivate, textInput,      objectConstruct,      objectDestruct,
    controlPartRegion};

// Keys do not say which view they come to.
struct Instance {
  UXViewRef view;
};

Point portPoint(const ControlState& control, const UXPoint& inView) {
  const UXPoint origin = placeOf(control.view).origin;
  return {cut(static_cast<int>(inView.y + origin.y)), cut(static_cast<int>(inView.x + origin.x))};
}

bool canBeHit(const ControlState& control) {
  return control.hilite != disabledPart && control.hilite != inactivePart;
}

OSErr track(ControlState& control, Event& event) {
  const UXViewRef view = control.view;
  const auto where = get<UXPoint>(event, mouseLocationParameter, floatPointType);
  const auto modifiers = get<std::uint32_t>(event, modifiersParameter, unsignedType);
  const std::int16_t part =
      canBeHit(control) ? control.follow(portPoint(control, where), modifiers) : std::int16_t{0};
  put(event, partParameter, controlPartType, part);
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
  const auto wanted = get<std::int16_t>(event, partParameter, controlPartType);
  // Going on from here leaves a control with one part.
  const bool gets = wanted > 0 || (wanted != focusNone && !control.hasFocus);
  if (!control.takesFocus() || !canBeHit(control)) return eventNotHandledErr;
  put(event, partParameter, controlPartType, std::int16_t{gets ? control.ownPart : std::int16_t{focusNone}});
  if (gets == control.hasFocus) return noErr;
  control.hasFocus = gets;
  control.focusChanged();
  control.show();
  return noErr;
}

OSErr typeText(ControlState& control, const Event& event) {
  const auto input = get<EventRef>(event, textKeyboardEventParameter, eventRefType);
  if (!input) return eventNotHandledErr;
  const auto character = get<char>(*input, keyCharacterParameter, characterType);
  const auto code = get<std::uint32_t>(*input, keyCodeParameter, unsignedType);
  const auto modifiers = get<std::uint32_t>(*input, modifiersParameter, unsignedType);
  if (!canBeHit(control)) return eventNotHandledErr;
  return control.press(character, static_cast<std::int16_t>(code), modifiers) ? OSErr{noErr}
                                                                              : eventNotHandledErr;
}

OSErr handle(EventHandlerCallRef, EventRef event, Word data) {
  const EventType type = event->type;
  if (type == objectConstruct) {
    std::unique_ptr<Instance> made(new Instance{get<UXViewRef>(*event, instanceParameter, pointerType)});
    put(*event, instanceParameter, pointerType, made.get());
    if (event->lacksParameters) return memFullErr;
    static_cast<void>(made.release());
    return noErr;
  }
  const std::unique_ptr<Instance> ended(type == objectDestruct ? data.to<Instance*>() : nullptr);
  const std::shared_ptr<ControlState> control = data.to<Instance*>()->view->control;
  if (!control) return eventNotHandledErr;
  if (type == objectDestruct) {
    control->ending();
  } else if (type == textInput) {
    return typeText(*control, *event);
  } else if (type == controlPartRegion) {
    const bool isAsked = get<std::int16_t>(*event, partParameter, controlPartType) == opaquePart;
    if (!isAsked || control->isOpaque()) return eventNotHandledErr;
    SetEmptyRgn(get<RgnHandle>(*event, regionParameter, regionType));
  } else if (type == controlDraw) {
    control->draw(control->place());
  } else if (type == controlHitTest) {
    const auto where = get<UXPoint>(*event, mouseLocationParameter, floatPointType);
    const std::int16_t part =
        canBeHit(*control) ? control->partAt(control->place(), portPoint(*control, where)) : std::int16_t{0};
    put(*event, partParameter, controlPartType, part);
  } else if (type == controlTrack) {
    return track(*control, *event);
  } else if (type == controlSetFocusPart) {
    return setFocus(*control, *event);
  } else if (type == controlGetFocusPart) {
    put(*event, partParameter, controlPartType,
        std::int16_t{control->hasFocus ? control->ownPart : std::int16_t{0}});
  } else if (type == controlSetData || type == controlGetData) {
    const auto tag = get<OSType>(*event, dataTagParameter, codeType);
    const auto data = get<void*>(*event, dataBufferParameter, pointerType);
    Size size = get<Size>(*event, dataSizeParameter, sizeType);
    if (type == controlSetData) return control->setData(tag, size, data);
    const OSErr error = control->getData(tag, size, data, &size);
    put(*event, dataSizeParameter, sizeType, size);
    return error;
  } else if (type == controlMessage) {
    const auto message = get<std::int32_t>(*event, messageParameter, integerType);
    const Word parameter = get<Word>(*event, messageDataParameter, pointerType);
    return control->message(static_cast<std::int16_t>(message), parameter) ? OSErr{noErr}
                                                                           : eventNotHandledErr;
  } else {
    if (type == controlBoundsChanged) control->changed();
    control->show();
    return eventNotHandledErr;
  }
  return noErr;
}

}  // namespace

UXViewRef newControlView() {
  const MRStringRef name = MRLiteral("velmar.control");
  const OSErr error =
      name ? UXObjectRegisterClass(name, nullptr, 0, handle, handled, {}, nullptr) : memFullErr;
  UXViewRef view = nullptr;
  return (error == noErr || error == classExistsErr) && UXObjectCreate(name, nullptr, &view) == noErr
             ? view
             : nullptr;
}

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
  return {cut(mouse.v - content.v + corner.v), cut(mouse.h - content.h + corner.h)};
}

Point ControlState::localOf(Point mouse) const { return localIn(UXViewGetWindow(view), mouse); }

std::int16_t ControlState::follow(Point start, std::uint32_t) {
  const UXViewRef held = UXViewRetain(view);
  const std::shared_ptr<ControlState> self = view->control;
  const std::int16_t first = partAt(place(), start);
  std::int16_t now = 0;
  Pace pace;
  if (first) {
    followMouse([&](Point mouse) {
      if (!UXViewGetWindow(view)) return false;
      now = partAt(place(), localOf(mouse)) == first ? first : std::int16_t{0};
      if (hilite != now) {
        hilite = now;
        show();
      }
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

OSErr ControlState::setData(OSType, Size, const void*) { return eventNotHandledErr; }
OSErr ControlState::getData(OSType, Size, void*, Size* actual) {
  *actual = 0;
  return eventNotHandledErr;
}
