/*
 * Makes, moves and drags windows that consist of a screen port and an event target. A window
 * stores no position: it follows from the bounds of the port's pixel map, which cornerOf reads by
 * way of LocalToGlobal and MoveWindow shifts. Dragging follows the mouse until the button is up,
 * lets the window's handlers change each wanted place, and passes the agreed corner to MoveWindow.
 * Drawing and conversion work on the current port, so CurrentPort sets it and puts the old one
 * back.
 */
#include "host/windows.h"

#include <new>

#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/event_targets.h"
#include "host/ferrow/input.h"
#include "host/grevel/devices.h"
#include "host/grevel/shapes.h"
#include "host/grevel/simulatedscreen.h"
#include "host/grevel/transfer.h"

struct OpaqueWindow {
  CGrafPtr port;
  EventTarget target{};
};

namespace {

// Makes a port current for a while.
class CurrentPort {
 public:
  explicit CurrentPort(CGrafPtr port) {
    GetGWorld(&port_, &device_);
    SetGWorld(port, nullptr);
  }
  ~CurrentPort() { SetGWorld(port_, device_); }
  CurrentPort(const CurrentPort&) = delete;
  CurrentPort& operator=(const CurrentPort&) = delete;

 private:
  CGrafPtr port_;
  GDHandle device_;
};

Point cornerOf(WindowPtr window) {
  // LocalToGlobal converts from the current port, whichever that is.
  const CurrentPort use(window->port);
  Rect bounds;
  GetPortBounds(window->port, &bounds);
  Point corner{bounds.top, bounds.left};
  LocalToGlobal(&corner);
  return corner;
}

Point mouseOnScreen() {
  Point mouse;
  withInput([&](InputState& input) { mouse = input.mouse; });
  return mouse;
}

// Where the window's handlers want it instead.
Rect agreedBounds(WindowPtr window, const Rect& wanted) {
  Event event{windowBoundsChanging};
  SetEventParameter(&event, currentBoundsParameter, rectangleType, sizeof wanted, &wanted);
  sendTo(window->target, event);
  // Stays as wanted if the parameter cannot be read back.
  Rect agreed = wanted;
  GetEventParameter(&event, currentBoundsParameter, rectangleType, sizeof agreed, &agreed);
  return agreed;
}

}  // namespace

WindowPtr NewWindow(const Rect* global) {
  const CGrafPtr port = NewScreenPort(global);
  if (!port) return nullptr;
  auto* window = new (std::nothrow) OpaqueWindow{port};
  if (!window) {
    DisposePort(port);
    return nullptr;
  }
  const CurrentPort use(port);
  Rect bounds;
  GetPortBounds(port, &bounds);
  EraseRect(&bounds);
  return window;
}

void DisposeWindow(WindowPtr window) {
  if (!window) return;
  DisposePort(window->port);
  delete window;
}

CGrafPtr GetWindowPort(WindowPtr window) { return window ? window->port : nullptr; }
void SetPortWindowPort(WindowPtr window) { SetPort(GetWindowPort(window)); }
EventTargetRef GetWindowEventTarget(WindowPtr window) { return window ? &window->target : nullptr; }

void MoveWindow(WindowPtr window, std::int16_t h, std::int16_t v, bool) {
  const Point corner = cornerOf(window);
  const auto dh = static_cast<std::int16_t>(h - corner.h), dv = static_cast<std::int16_t>(v - corner.v);
  PixMap& screen = **GetPortPixMap(window->port);
  // A copy of the record, not of the pixels: it still maps local coordinates to the old place, so
  // CopyBits can use the same rectangle for source and destination.
  const PixMap before = screen;
  // The bounds move against the window: from 100 to 130 their left edge goes from -100 to -130,
  // and local 0 then lies on pixel 130.
  OffsetRect(&screen.bounds, static_cast<std::int16_t>(-dh), static_cast<std::int16_t>(-dv));
  PortChanged(window->port);
  const CurrentPort use(window->port);
  Rect bounds;
  GetPortBounds(window->port, &bounds);
  CopyBits(&before, &screen, &bounds, &bounds, copyMode, nullptr);
}

void DragWindow(WindowPtr window, Point start, const Rect* limits) {
  const Point corner = cornerOf(window);
  Rect bounds;
  GetPortBounds(window->port, &bounds);
  OffsetRect(&bounds, static_cast<std::int16_t>(corner.h - bounds.left),
             static_cast<std::int16_t>(corner.v - bounds.top));
  Point last = start;
  while (WaitMouseUp()) {
    Point mouse = mouseOnScreen();
    if (limits) mouse = PinRect(limits, mouse);
    if (mouse != last) {
      last = mouse;
      // Counted from where the drag began, so a handler's correction does not add up over the
      // steps. With the window at 100, a mouse that went from 50 to 80 wants 130.
      Rect wanted = bounds;
      OffsetRect(&wanted, static_cast<std::int16_t>(mouse.h - start.h),
                 static_cast<std::int16_t>(mouse.v - start.v));
      const Rect agreed = agreedBounds(window, wanted);
      MoveWindow(window, agreed.left, agreed.top, false);
    }
    Delay(1);
  }
}

std::int16_t GetMBarHeight() { return 22; }
