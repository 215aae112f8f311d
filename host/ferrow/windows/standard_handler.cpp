// What users expect of a window.
#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/shapes.h"

namespace {

// The close box only sends windowClose; the window is disposed of when that event reaches
// OpaqueWindow::answer().
void sendClose(WindowRef window) {
  Event event{windowClose};
  put(event, directObject, windowType, window);
  sendTo(*window, event);
}

// Three lines in the corner by which the window is sized.
void drawGrowMarks(const OpaqueWindow& window) {
  // An empty corner means the window cannot be sized, so it gets no marks.
  const Rect corner = partOf(window, growRegion);
  if (EmptyRect(&corner)) return;
  constexpr RGBColor grey{0x9000, 0x9000, 0x9000};
  RGBForeColor(&grey);
  const Point port = cornerInPort(window);
  const int right = port.h + widthOf(window.content) - 3, bottom = port.v + heightOf(window.content) - 3;
  // Lengths 2, 6 and 10 give three parallel diagonals. With right at 97, the first runs from 95 on
  // the bottom line to 97, two pixels higher.
  for (int length = 2; length <= 10; length += 4) {
    MoveTo(cut(right - length), cut(bottom));
    LineTo(cut(right), cut(bottom - length));
  }
}

// The port's visible area is cut to the part being updated between BeginUpdate and EndUpdate, so
// the views get just that part. The marks come last to lie on top of them, and only if the window
// has outlived the drawing of its views.
void draw(OpaqueWindow& window) {
  const CurrentPort use(window.port);
  const RgnHandle region = NewRgn();
  GetPortVisRgn(window.port, region);
  if (window.root) drawViews(window.root, region);
  if (IsValidWindow(&window)) drawGrowMarks(window);
  DisposeRgn(region);
}

void drawUpdate(WindowRef window) {
  BeginUpdate(window);
  Event event{windowDrawContent};
  put(event, directObject, windowType, window);
  {
    // The inner block gives back the former port before EndUpdate. A handler may dispose of the
    // window meanwhile; EndUpdate checks for that.
    const CurrentPort use(window->port);
    sendTo(*window, event);
  }
  EndUpdate(window);
}

void pressContent(WindowRef window, Point where, std::uint32_t modifiers) {
  // Selecting a window may run handlers that dispose of it, hence the check that follows.
  if (!window->isHilited) SelectWindow(window);
  if (!IsValidWindow(window) || !window->root) return;
  const Point corner = cornerInPort(*window), content = topLeft(window->content);
  // From global to port coordinates: with the content at v 100, h 200 and a port corner of 0, 0, a
  // press at v 120, h 250 becomes v 20, h 50.
  const Point local{cut(where.v - content.v + corner.v), cut(where.h - content.h + corner.h)};
  if (const UXViewRef view = UXViewFindAt(window, local, nullptr)) UXViewTrack(view, local, modifiers);
}

// Refuses the event only if the press hits another window. A close or resize that the user gives
// up still counts as handled.
OSErr press(WindowRef window, Event& event) {
  const auto where = get<Point>(event, mouseLocationParameter, pointType);
  const auto modifiers = get<std::uint32_t>(event, modifiersParameter, unsignedType);
  WindowRef hit = nullptr;
  const WindowPart part = FindWindow(where, &hit);
  if (hit != window) return eventNotHandledErr;
  switch (part) {
    case inDrag:
      if (!(modifiers & modifierCommand)) SelectWindow(window);  // with it, the window stays where it is
      DragWindow(window, where, nullptr);
      return noErr;
    case inGoAway:
      if (TrackGoAway(window, where) && IsValidWindow(window)) sendClose(window);
      return noErr;
    case inGrow:
      // The new size comes packed, width in the low half and height in the high one: 0x00C80140 is
      // 320 wide and 200 high. Zero means no change.
      if (const std::int32_t size = GrowWindow(window, where, nullptr); size && IsValidWindow(window))
        SizeWindow(window, static_cast<std::int16_t>(size), static_cast<std::int16_t>(size >> 16), true);
      return noErr;
    default:
      pressContent(window, where, modifiers);
      return noErr;
  }
}

}  // namespace

// Without the standard handler each event is refused. Activation events are accepted with nothing
// to do.
OSErr OpaqueWindow::answer(Event& event) {
  if (!hasStandardHandler) return eventNotHandledErr;
  if (event.type == mouseDown) return press(this, event);
  if (event.type == windowUpdate) {
    drawUpdate(this);
  } else if (event.type == windowDrawContent) {
    draw(*this);
  } else if (event.type == windowClose) {
    // This deletes the object, so no member may be touched afterwards.
    DisposeWindow(this);
  } else if (event.type != windowActivated && event.type != windowDeactivated) {
    return eventNotHandledErr;
  }
  return noErr;
}
