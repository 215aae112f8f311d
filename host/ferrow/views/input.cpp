// Presses, the keyboard focus, and data under tags.
#include <algorithm>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/views/view.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"

namespace {

// Takes the exact origin, not the one rounded to pixels, so the result may have a fraction.
UXPoint inView(UXViewRef view, Point local) {
  const UXPoint origin = placeOf(view).origin;
  return {static_cast<float>(local.h) - origin.x, static_cast<float>(local.v) - origin.y};
}

std::int16_t partAt(UXViewRef view, Point local) {
  Event event{controlHitTest};
  put(event, directObject, controlType, view);
  put(event, mouseLocationParameter, floatPointType, inView(view, local));
  sendTo(*view, event);
  return get<std::int16_t>(event, partParameter, controlPartType);
}

UXViewRef findAt(UXViewRef view, Point local, std::int16_t* part) {
  const Rect place = wholePixels(placeOf(view));
  // Floating windows never become active, but take presses.
  const bool isActive = view->isActivated || !view->superview;
  if (!view->isVisible || !view->isEnabled || !isActive || !PtInRect(local, &place)) return nullptr;
  // Goes backwards through a copy: later subviews lie in front, and hit-test handlers may change
  // the list. The deepest view that reports a part wins; one that reports part 0 lets the press
  // through to what lies behind it.
  const std::vector<UXViewRef> subviews = view->subviews;
  for (auto each = subviews.rbegin(); each != subviews.rend(); ++each) {
    if (!IsValidView(*each)) continue;
    if (const UXViewRef found = findAt(*each, local, part)) return found;
  }
  *part = IsValidView(view) && view->superview ? partAt(view, local) : 0;  // the root has no parts
  return *part ? view : nullptr;
}

// The part that has the focus now.
std::int16_t requestFocus(UXViewRef view, std::int16_t part) {
  Event event{controlSetFocusPart};
  put(event, directObject, controlType, view);
  put(event, partParameter, controlPartType, part);
  // A view that does not handle the event refuses the focus.
  if (sendTo(*view, event) != noErr) return focusNone;
  return get<std::int16_t>(event, partParameter, controlPartType);
}

// Lists a view before its subviews, depth first. A hidden or disabled view leaves out everything
// inside it.
void addFocusOrder(UXViewRef view, std::vector<UXViewRef>& order) {
  if (!view->isVisible || !view->isEnabled) return;
  order.push_back(view);
  for (const UXViewRef each : view->subviews) addFocusOrder(each, order);
}

// Offers the focus to one view after another until one takes it. The direction is passed on as the
// part, so a view with several parts can tell which way to move among them.
OSErr moveFocus(WindowRef window, FocusPart direction) {
  if (!IsValidWindow(window) || !window->root) return paramErr;
  std::vector<UXViewRef> order;
  addFocusOrder(window->root, order);
  if (direction == focusPrevious) std::ranges::reverse(order);
  // Who begins to type means a text or a film, and no button that comes before it.
  if (!window->hadFocus) {
    std::stable_partition(order.begin(), order.end(),
                          [](const UXViewRef each) { return !each->control || !each->control->isButton(); });
  }
  // The view with the focus may have another part that takes it; and it is asked again when all others
  // refuse.
  if (const auto now = std::ranges::find(order, window->focus); now != order.end())
    std::rotate(order.begin(), now, order.end());
  // With A, B and C in order and the focus on B, the views are asked as B, C, A and B again.
  if (window->focus) order.push_back(window->focus);
  for (const UXViewRef each : order) {
    // Handlers run by the round before may have closed the window or removed views from the list.
    if (!IsValidWindow(window)) break;
    if (IsValidView(each) && SetKeyboardFocus(window, each, direction) == noErr && window->focus)
      return noErr;
  }
  return focusRefusedErr;
}

// Asks for the part at each place of the mouse that is reported, and returns the last answer; 0
// means the press ended outside the view's parts.
std::int16_t followPress(UXViewRef view) {
  const WindowRef window = UXViewGetWindow(view);
  std::int16_t part = 0;
  followMouse([&](Point mouse) {
    if (!IsValidView(view) || !IsValidWindow(window)) return false;
    const Point corner = cornerInPort(*window), content = topLeft(window->content);
    // From the content's corner to the port's: a mouse at v 130 with the content at 100 and a
    // corner at 0 gives 30.
    const Point inPort{cut(mouse.v - content.v + corner.v), cut(mouse.h - content.h + corner.h)};
    part = partAt(view, inPort);
    return true;
  });
  return part;
}

}  // namespace

// The answers of a plain view, which has one part, number 1, covering its whole frame.
OSErr OpaqueControl::answer(Event& event) {
  if (event.type == objectInitialize) return noErr;
  if (event.type == controlPartRegion) return answerPartRegion(this, event);
  if (event.type != controlHitTest) return eventNotHandledErr;
  const auto where = get<UXPoint>(event, mouseLocationParameter, floatPointType);
  // The point is relative to the view, so just the size of the frame counts. The far edges are
  // outside: a width of 20 takes x from 0 to just under 20.
  const bool isIn = where.x >= 0 && where.y >= 0 && where.x < frame.width && where.y < frame.height;
  put(event, partParameter, controlPartType, static_cast<std::int16_t>(isIn));
  return noErr;
}

UXViewRef UXViewFindAt(WindowRef window, Point local, std::int16_t* part) {
  std::int16_t found = 0;
  const UXViewRef view = withoutExceptions([&]() -> UXViewRef {
    return IsValidWindow(window) && window->root ? findAt(window->root, local, &found) : nullptr;
  });
  if (part) *part = view ? found : std::int16_t{0};
  return view;
}

// Gives the focus first, then offers the whole press to the view's handlers. If they take it,
// their part is returned and no hit event is sent from here. Otherwise the mouse is followed, and
// a hit event is sent if the press ends on a part.
std::int16_t UXViewTrack(UXViewRef view, Point local, std::uint32_t modifiers) {
  return withoutExceptionsOr<std::int16_t>(0, [&]() -> std::int16_t {
    if (!IsValidView(view)) return 0;
    const WindowRef window = UXViewGetWindow(view);
    // A view that wants the focus gets it by a click on what lies in it, too.
    UXViewRef wanting = view;
    while (wanting && !(wanting->features & viewGetsFocusOnClick)) wanting = wanting->superview;
    if (wanting && window && window->focus != wanting) {
      SetKeyboardFocus(window, wanting, focusNext);
      // Moving the focus runs handlers, which may have removed the pressed view.
      if (!IsValidView(view)) return 0;
    }
    Event event{controlTrack, GetCurrentEventTime()};
    put(event, directObject, controlType, view);
    put(event, mouseLocationParameter, floatPointType, inView(view, local));
    put(event, modifiersParameter, unsignedType, modifiers);
    if (sendTo(*view, event) == noErr) return get<std::int16_t>(event, partParameter, controlPartType);
    const std::int16_t part = followPress(view);
    // Part 0 means the mouse was let go outside, which cancels the press.
    if (part == 0 || !IsValidView(view)) return part;
    Event hit{controlHit, GetCurrentEventTime()};
    put(hit, directObject, controlType, view);
    put(hit, partParameter, controlPartType, part);
    sendTo(*view, hit);
    return part;
  });
}

// --- The focus

void forgetFocus(UXViewRef view) {
  const WindowRef window = UXViewGetWindow(view);
  if (!window) return;
  // Walks outwards from the focus, so the focus is also dropped when it lies somewhere inside the
  // view.
  for (UXViewRef each = window->focus; each; each = each->superview) {
    if (each == view) {
      ClearKeyboardFocus(window);
      // The next key finds the view that has come instead, or this one when it is back, as from full screen.
      if (IsValidWindow(window)) window->hadFocus = false;
      return;
    }
  }
}

// The new view is asked before the old one is told to give up, so a refusal leaves the focus where
// it was. If the view that has the focus answers focusNone, the window is left without one.
OSErr SetKeyboardFocus(WindowRef window, UXViewRef view, std::int16_t part) {
  if (!IsValidWindow(window) || UXViewGetWindow(view) != window) return paramErr;
  const UXViewRef before = window->focus;
  const std::int16_t now = requestFocus(view, part);
  if (!IsValidWindow(window)) return noErr;
  if (now != focusNone && IsValidView(view)) {
    window->focus = view;
    window->hadFocus = true;
    // Told after window->focus has changed, so a handler of the old view that asks for the focus
    // finds the new one.
    if (before != view && IsValidView(before)) requestFocus(before, focusNone);
  } else if (before == view) {
    window->focus = nullptr;
  }
  // Asking for focusNone succeeds although no part has the focus afterwards; for other requests
  // that outcome is a refusal.
  return now != focusNone || part == focusNone ? OSErr{noErr} : OSErr{focusRefusedErr};
}

OSErr GetKeyboardFocus(WindowRef window, UXViewRef* view) {
  if (!IsValidWindow(window) || !view) return paramErr;
  *view = window->focus;
  return noErr;
}
OSErr ClearKeyboardFocus(WindowRef window) {
  if (!IsValidWindow(window)) return paramErr;
  // The focus is emptied before the view is told, so its handler already finds none.
  if (const UXViewRef view = std::exchange(window->focus, nullptr)) requestFocus(view, focusNone);
  return noErr;
}
OSErr AdvanceKeyboardFocus(WindowRef window) {
  return withoutExceptions([&] { return moveFocus(window, focusNext); });
}
OSErr ReverseKeyboardFocus(WindowRef window) {
  return withoutExceptions([&] { return moveFocus(window, focusPrevious); });
}

// --- Data

OSErr SetControlData(UXViewRef view, std::int16_t part, OSType tag, Size size, const void* data) {
  if (!IsValidView(view)) return paramErr;
  Event event{controlSetData};
  put(event, directObject, controlType, view);
  put(event, partParameter, controlPartType, part);
  put(event, dataTagParameter, codeType, tag);
  // The pointer itself travels in the event; the handler reads the caller's buffer through it.
  put(event, dataBufferParameter, pointerType, data);
  put(event, dataSizeParameter, sizeType, size);
  return sendTo(*view, event);
}

OSErr GetControlData(UXViewRef view, std::int16_t part, OSType tag, Size size, void* data, Size* actual) {
  if (!IsValidView(view)) return paramErr;
  Event event{controlGetData};
  put(event, directObject, controlType, view);
  put(event, partParameter, controlPartType, part);
  put(event, dataTagParameter, codeType, tag);
  put(event, dataBufferParameter, pointerType, data);
  // Goes in as the room in the buffer and is read back below as the actual size. If no handler
  // changes it, the caller gets its own size back, so the error has to be checked first.
  put(event, dataSizeParameter, sizeType, size);
  const OSErr error = sendTo(*view, event);
  if (actual) *actual = get<Size>(event, dataSizeParameter, sizeType);
  return error;
}
