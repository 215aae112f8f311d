// Moving and sizing windows, also by the user.
#include <algorithm>

#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/ferrow/menus/menu_bar.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screens.h"
#include "host/grevel/shapes.h"

namespace {

void tellBoundsChanged(WindowRef window, const Rect& before) {
  const Rect now = window->content;
  const std::uint32_t change =
      (topLeft(now) != topLeft(before) ? windowMoved : 0u) |
      (widthOf(now) != widthOf(before) || heightOf(now) != heightOf(before) ? windowSized : 0u);
  if (!change) return;
  if (change & windowSized && window->root) layOutRoot(window->root);
  Event event{windowBoundsChanged};
  put(event, directObject, windowType, window);
  put(event, currentBoundsParameter, rectangleType, now);
  put(event, previousBoundsParameter, rectangleType, before);
  put(event, changeParameter, unsignedType, change);
  sendTo(*window, event);
}

void setContent(WindowRef window, const Rect& content, bool toFront = false) {
  const Rect before = window->content;
  const int dh = content.left - before.left, dv = content.top - before.top;
  rearrange([&] {
    window->content = content;
    for (const WindowRef sheet : allWindows()) {
      if (sheet->sheetParent == window) sheet->content = moved(sheet->content, dh, dv);
    }
    if (toFront) placeWindow(window, inFrontOfAll);
  });
  tellBoundsChanged(window, before);
}

// Where the window's handlers want it instead.
Rect agreedBounds(WindowRef window, const Rect& wanted) {
  Event event{windowBoundsChanging};
  put(event, directObject, windowType, window);
  put(event, currentBoundsParameter, rectangleType, wanted);
  sendTo(*window, event);
  return get(event, currentBoundsParameter, rectangleType, wanted);
}

}  // namespace

Rect screenAround(Point where) {
  for (GDHandle each = GetDeviceList(); each; each = GetNextDevice(each)) {
    if (PtInRect(where, &(**each).rect)) return (**each).rect;
  }
  const std::vector<Rect> displays = desktopDisplays();
  const auto found = std::ranges::find_if(displays, [&](const Rect& each) { return PtInRect(where, &each); });
  return found == displays.end() ? (**mainScreen()).rect : *found;
}

void placeByUser(WindowRef window, const Rect& structure) {
  const Rect before = structureOf(*window), &content = window->content;
  const Point corner{cut(structure.top + content.top - before.top),
                     cut(structure.left + content.left - before.left)};
  const Point least = window->leastSize;
  const Rect wanted{corner.v, corner.h,
                    std::max(cut(structure.bottom + content.bottom - before.bottom), cut(corner.v + least.v)),
                    std::max(cut(structure.right + content.right - before.right), cut(corner.h + least.h))};
  const Rect agreed = agreedBounds(window, wanted);
  if (IsValidWindow(window)) setContent(window, agreed);
}

namespace {

// The rectangle that a window's outside is centred in, or placed in like an alert.
Rect screenBelow(const Rect& rect) {
  Rect screen = screenAround({cut((rect.top + rect.bottom) / 2), cut((rect.left + rect.right) / 2)});
  if (isOnDesktop() || screen == (**mainScreen()).rect) screen.top = cut(screen.top + menuBarHeight);
  return screen;
}

}  // namespace

OSErr GetWindowBounds(WindowRef window, std::uint16_t region, Rect* bounds) {
  if (!IsValidWindow(window) || !bounds) return paramErr;
  *bounds = partOf(*window, region);
  return noErr;
}

void MoveWindow(WindowRef window, std::int16_t h, std::int16_t v, bool toFront) {
  if (!IsValidWindow(window)) return;
  const Rect& content = window->content;
  setContent(window, {v, h, cut(v + heightOf(content)), cut(h + widthOf(content))}, toFront);
}

void SizeWindow(WindowRef window, std::int16_t width, std::int16_t height, bool update) {
  withoutExceptions([&] {
    if (!IsValidWindow(window)) return;
    const SpanList before = window->update;
    const Rect& content = window->content;
    setContent(window, {content.top, content.left, cut(content.top + height), cut(content.left + width)});
    if (!IsValidWindow(window)) return;
    if (!update) window->update = before;
    drawFrame(*window, window->shownStructure);  // the title is in the middle again
  });
}

OSErr RepositionWindow(WindowRef window, WindowRef parent, PositionMethod method) {
  const bool isOnMain =
      method == centerOnMainScreen || method == cascadeOnMainScreen || method == alertOnMainScreen;
  if (!IsValidWindow(window) || method < centerOnMainScreen || method > alertOnParentScreen) return paramErr;
  if (!isOnMain && !IsValidWindow(parent)) return paramErr;
  const Rect screen = screenBelow(isOnMain ? (**mainScreen()).rect : parent->content);
  const bool isInParent = method == centerOnParent || method == alertOnParent || method == cascadeOnParent;
  const Rect around = isInParent ? structureOf(*parent) : screen;
  const Rect outside = structureOf(*window);
  const int freeWidth = widthOf(around) - widthOf(outside), freeHeight = heightOf(around) - heightOf(outside);
  int left = around.left + freeWidth / 2, top = around.top + freeHeight / 2;
  if (method == alertOnMainScreen || method == alertOnParent || method == alertOnParentScreen)
    top = around.top + freeHeight / 5;
  if (method == cascadeOnMainScreen || method == cascadeOnParent || method == cascadeOnParentScreen) {
    // Under the title bar of the window that is in front now.
    const WindowRef front = isOnMain ? FrontWindow() : parent;
    const Rect last = front && front != window ? structureOf(*front) : Rect{around.top, around.left, 0, 0};
    left = last.left + menuBarHeight;
    top = last.top + menuBarHeight;
  }
  left = std::max<int>(std::min(left, screen.right - widthOf(outside)), screen.left);
  top = std::max<int>(std::min(top, screen.bottom - heightOf(outside)), screen.top);
  MoveWindow(window, cut(left + window->content.left - outside.left),
             cut(top + window->content.top - outside.top), false);
  return noErr;
}

void DragWindow(WindowRef window, Point start, const Rect* limits) {
  withoutExceptions([&] {
    if (!IsValidWindow(window)) return;
    const Rect from = window->content;
    Point last = start;
    followMouse([&](Point mouse) {
      if (!IsValidWindow(window)) return false;
      if (limits) mouse = PinRect(limits, mouse);
      if (mouse == last) return true;
      last = mouse;
      const Rect agreed = agreedBounds(window, moved(from, mouse.h - start.h, mouse.v - start.v));
      if (IsValidWindow(window)) MoveWindow(window, agreed.left, agreed.top, false);
      return true;
    });
  });
}

std::int32_t GrowWindow(WindowRef window, Point start, const Rect* limits) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    if (!IsValidWindow(window)) return 0;
    const Rect from = window->content;
    constexpr Rect all{32, 64, 32767, 32767};
    const Rect& sizes = limits ? *limits : all;
    DraggedRect outline;
    int width = widthOf(from), height = heightOf(from);
    followMouse([&](Point mouse) {
      width =
          std::clamp<int>(widthOf(from) + mouse.h - start.h, sizes.left, std::max(sizes.left, sizes.right));
      height =
          std::clamp<int>(heightOf(from) + mouse.v - start.v, sizes.top, std::max(sizes.top, sizes.bottom));
      outline.moveTo({from.top, from.left, cut(from.top + height), cut(from.left + width)});
      return true;
    });
    if (width == widthOf(from) && height == heightOf(from)) return 0;
    return height << 16 | (width & 0xFFFF);
  });
}

bool TrackGoAway(WindowRef window, Point) {
  return withoutExceptions([&]() -> bool {
    bool isInside = false;
    followMouse([&](Point mouse) {
      const Rect box = IsValidWindow(window) ? partOf(*window, closeBoxRegion) : Rect{};
      isInside = PtInRect(mouse, &box);
      return true;
    });
    return isInside;
  });
}

WindowPart FindWindow(Point where, WindowRef* window) {
  if (window) *window = nullptr;
  const Rect bar = menuBarRect();
  const auto isUnder = [&](WindowRef each) {
    return each && (contains(each->shown, where) || contains(each->shownStructure, where));
  };
  const auto first = std::ranges::find_if(allWindows(), isUnder);
  const WindowRef pressed = pressedOnDesktop();
  const WindowRef found = isUnder(pressed) ? pressed : first == allWindows().end() ? nullptr : *first;
  if (!found) return PtInRect(where, &bar) ? inMenuBar : inDesktop;
  const bool isInStructure = contains(found->shownStructure, where);
  if (isInStructure && isOnDesktop()) return inMenuBar;
  if (window) *window = found;
  const auto isIn = [&](std::uint16_t region) {
    const Rect part = partOf(*found, region);
    return PtInRect(where, &part);
  };
  if (isIn(growRegion)) return inGrow;
  if (!isInStructure) return inContent;
  if (isIn(closeBoxRegion)) return inGoAway;
  return isIn(titleBarRegion) ? inDrag : inContent;
}
