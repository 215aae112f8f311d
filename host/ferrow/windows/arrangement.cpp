// Which window is seen where.
#include <algorithm>
#include <utility>

#include "host/drop_error.h"
#include "host/ferrow/menus/menu_bar.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/updates.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/notifications.h"
#include "host/grevel/pixel_maps.h"
#include "host/grevel/port.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"
#include "host/grevel/shapes.h"
#include "host/grevel/thread_state.h"
#include "host/grevel/transfer.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/window_server.h"

namespace {

constexpr RGBColor desktopColor{0xFFFF, 0xFFFF, 0xFFFF};
constexpr std::uint32_t windowsMove = 0x20;  // the kind of these notifications

// Only the main thread changes the list, but any thread may ask whether a window is there.
RecursiveMutex changingWindows;  // the level of a sheet depends on whether its parent is there

std::vector<WindowRef>& windows() {
  static Lasting<std::vector<WindowRef>> all;
  return *all;
}

// What the screens show outside of windows and menu bar.
SpanList& shownDesktop() {
  static Lasting<SpanList> desktop(screenArea());
  return *desktop;
}

struct Place {
  WindowRef window;
  SpanList content, structure;  // what of them is seen, global
};

void subtract(SpanList& from, const SpanList& what) { combine(from, what, SetOperation::subtract, from); }

// On a desktop the program's windows cover nothing: the desktop knows what is in front.
std::vector<Place> arrangeOnDesktop() {
  std::vector<Place> places;
  for (const WindowRef window : windows()) {
    if (!window->isVisible) continue;
    Place place{window, SpanList(window->content), SpanList(structureOf(*window))};
    combine(place.content, visibleArea(), SetOperation::intersect, place.content);
    combine(place.structure, visibleArea(), SetOperation::intersect, place.structure);
    subtract(place.structure, place.content);
    places.push_back(std::move(place));
  }
  return places;
}

std::vector<Place> arrange(SpanList& rest) {
  if (isOnDesktop()) return arrangeOnDesktop();
  std::vector<Place> places;
  rest = screenArea();
  bool isBarPlaced = false;
  const auto placeBar = [&] {
    if (!std::exchange(isBarPlaced, true)) subtract(rest, SpanList(menuBarRect()));
  };
  for (const WindowRef window : windows()) {
    if (levelOf(*window) <= PVWindowLevelForKey(menuBarLevelKey)) placeBar();
    if (!window->isVisible) continue;
    Place place{window, SpanList(window->content), SpanList(structureOf(*window))};
    combine(place.content, rest, SetOperation::intersect, place.content);
    combine(place.structure, rest, SetOperation::intersect, place.structure);
    subtract(rest, place.structure);
    subtract(place.structure, place.content);
    places.push_back(std::move(place));
  }
  placeBar();
  return places;
}

SpanList shifted(SpanList list, int dh, int dv) {
  offset(list, dh, dv);
  return list;
}

// What is drawn in these pixels from another thread, or later, must not come after the window has moved.
void tellOfLosses() {
  SpanList rest;
  const std::vector<Place> places = arrange(rest);
  for (const WindowRef window : std::vector(windows())) {
    if (!IsValidWindow(window) || window->shown.empty()) continue;
    const auto place = std::ranges::find(places, window, &Place::window);
    SpanList lost = window->shown;
    if (place != places.end() && topLeft(window->content) == window->shownCorner)
      subtract(lost, place->content);
    if (lost.empty()) continue;
    const Point inPort = cornerInPort(*window);
    const Rect local =
        moved(lost.bounds(), inPort.h - window->shownCorner.h, inPort.v - window->shownCorner.v);
    CallDrawingNotifications(window->port, &local, windowsMove);
  }
}

// Puts the port over its place. Its coordinates stay.
void placePort(OpaqueWindow& window) {
  GrevelPort& port = *window.port;
  const Point inPort = cornerInPort(window);
  const Rect screen = window.pixels ? desktopArea() : (**mainScreen()).rect;
  Rect& pixels = (**port.pixMap).bounds;
  const int dh = inPort.h - window.content.left, dv = inPort.v - window.content.top;
  pixels = {cut(screen.top + dv), cut(screen.left + dh), cut(screen.bottom + dv), cut(screen.right + dh)};
  port.bounds = {inPort.v, inPort.h, cut(inPort.v + heightOf(window.content)),
                 cut(inPort.h + widthOf(window.content))};
  port.visible = drawablePart(window);
}

// What has come free of a window.
struct Freed {
  WindowRef window;
  SpanList content, structure;
};

void movePixels(const SpanList& to, Point by, const OpaqueWindow* window) {
  if (to.empty()) return;
  const ScreenPainter painter(to, window);
  const Rect place = to.bounds(), from = moved(place, -by.h, -by.v);
  const PixMap& screen = **GetPortPixMap(currentPort());
  CopyBits(&screen, &screen, &from, &place, copyMode, nullptr);
}

// Takes the pixels along that can be used at the new place, on shared screens all at once: one window's new
// place may be another one's old one. Windows that move together move equally far.
std::vector<Freed> moveShownPixels(const std::vector<Place>& places) {
  std::vector<Freed> freed;
  SpanList kept;
  Point move{};
  for (const Place& place : places) {
    const OpaqueWindow& window = *place.window;
    const Point by{cut(window.content.top - window.shownCorner.v),
                   cut(window.content.left - window.shownCorner.h)};
    SpanList stays = shifted(window.shown, by.h, by.v);
    combine(stays, place.content, SetOperation::intersect, stays);
    const bool isMoved = by != Point{};
    if (window.pixels) {
      if (isMoved) movePixels(stays, by, &window);
    } else if (isMoved && !stays.empty()) {
      if (move == Point{}) move = by;
      if (move != by) stays.clear();
      combine(kept, stays, SetOperation::unite, kept);
    }
    Freed free{place.window, place.content, place.structure};
    subtract(free.content, stays);
    if (!isMoved) subtract(free.structure, window.shownStructure);
    freed.push_back(std::move(free));
  }
  movePixels(kept, move, nullptr);
  return freed;
}

// Remembers what is shown now, and marks for an update what was not shown before.
void note(std::vector<Place>& places, const std::vector<Freed>& freed) {
  for (const WindowRef window : windows()) {
    window->shown.clear();
    window->shownStructure.clear();
    window->shownCorner = topLeft(window->content);
  }
  for (std::size_t i = 0; i < places.size(); ++i) {
    OpaqueWindow& window = *places[i].window;
    const Point corner = window.shownCorner;
    combine(window.update, shifted(freed[i].content, -corner.h, -corner.v), SetOperation::unite,
            window.update);
    combine(window.update, shifted(places[i].content, -corner.h, -corner.v), SetOperation::intersect,
            window.update);
    window.shown = std::move(places[i].content);
    window.shownStructure = std::move(places[i].structure);
  }
  for (const WindowRef window : windows()) placePort(*window);
}

// The window's own procedure may leave some of it to the system.
void paintByProcedure(const Freed& free) {
  if (free.content.empty() || !IsValidWindow(free.window) || !free.window->paint) return;
  const RgnHandle freeRgn = NewRgn(), toPaint = NewRgn();
  dropError("without memory nothing is painted", writeRegion(free.content, freeRgn));
  dropError("without memory nothing is painted", writeRegion(free.content, toPaint));
  free.window->paint(free.window->port, mainScreen(), free.window, freeRgn, toPaint);
  SpanList rest;
  readRegion(toPaint, rest);
  if (!rest.empty() && IsValidWindow(free.window))
    ScreenPainter(rest, free.window).fill(rest.bounds(), free.window->background);
  DisposeRgn(freeRgn);
  DisposeRgn(toPaint);
}

void bringScreensUpToDate() {
  std::vector<Freed> freed;
  {
    // Nobody draws into a place before it has been erased.
    const ScreenChange change;
    SpanList desktop;
    std::vector<Place> places = arrange(desktop);
    freed = moveShownPixels(places);
    SpanList freeDesktop = desktop;
    subtract(freeDesktop, shownDesktop());
    if (!freeDesktop.empty()) ScreenPainter(freeDesktop, nullptr).fill(freeDesktop.bounds(), desktopColor);
    shownDesktop() = std::move(desktop);
    note(places, freed);
    for (const Freed& free : freed) {
      if (!free.window->paint && !free.content.empty())
        ScreenPainter(free.content, free.window).fill(free.content.bounds(), free.window->background);
      drawFrame(*free.window, free.structure);
    }
    drawMenuBarIfNeeded();
    if (isOnDesktop()) showOnDesktop();
  }
  for (const Freed& free : freed) paintByProcedure(free);
}

// The active window, and who has been told so.
struct Activation {
  WindowRef active = nullptr, told = nullptr;
};
Activation activation;

void setActive(WindowRef window) {
  if (window == activation.active) return;
  if (const WindowRef old = std::exchange(activation.active, window)) HiliteWindow(old, false);
  if (window) HiliteWindow(window, true);
}

}  // namespace

SpanList visibleArea() { return isOnDesktop() ? SpanList(desktopArea()) : screenArea(); }

const std::vector<WindowRef>& allWindows() { return windows(); }
bool IsValidWindow(WindowRef window) {
  const Lock lock(changingWindows);
  return std::ranges::count(windows(), window) > 0;
}

std::int32_t levelOf(const OpaqueWindow& window) {
  if (window.level) return window.level;
  if (window.group) return window.group->level;
  switch (window.windowClass) {
    case overlayWindow:
      return PVWindowLevelForKey(menuBarLevelKey);
    case floatingWindow:
      return PVWindowLevelForKey(floatingLevelKey);
    // Whoever must be answered first is covered by nothing else, not even by a captured screen's window.
    case alertWindow:
    case movableAlertWindow:
    case modalWindow:
    case movableModalWindow:
      return PVWindowLevelForKey(screenSaverLevelKey) + 1;
    case sheetWindow:
      return IsValidWindow(window.sheetParent) ? levelOf(*window.sheetParent)
                                               : PVWindowLevelForKey(normalLevelKey);
    default:
      return PVWindowLevelForKey(normalLevelKey);
  }
}

void addWindow(WindowRef window, WindowRef behind) {
  {
    const Lock lock(changingWindows);
    windows().push_back(window);
  }
  placeWindow(window, behind);
}

void placeWindow(WindowRef window, WindowRef behind) {
  const Lock lock(changingWindows);
  auto& all = windows();
  const auto own = std::ranges::find(all, window), last = all.end() - 1;
  std::rotate(own, own + 1, all.end());
  const auto found = std::find(all.begin(), last, behind);
  const auto place = behind == inFrontOfAll ? all.begin() : found == last ? last : found + 1;
  std::rotate(place, last, all.end());
  std::ranges::stable_sort(all, std::ranges::greater{}, [](WindowRef each) { return levelOf(*each); });
}

void removeWindow(WindowRef window) {
  {
    const Lock lock(changingWindows);
    std::erase(windows(), window);
  }
  if (activation.told == window) activation.told = nullptr;
  if (activation.active == window) activation.active = nullptr;
}

// Whether the screens do not show the windows as they are.
static bool areScreensOld = false;

void updateScreens() {
  areScreensOld = false;  // whoever is told may wait for events
  const bool isDone = withoutExceptions([] {
    tellOfLosses();
    bringScreensUpToDate();
    return true;
  });
  if (!isDone) areScreensOld = true;
  setActive(FrontWindow());
}

void finishScreens() {
  if (areScreensOld) updateScreens();
}

void redrawScreens() {
  rearrange([] {
    shownDesktop() = screenArea();  // a new mode begins white
    for (const WindowRef window : windows()) {
      window->shown.clear();
      window->shownStructure.clear();
    }
    menuBarWasLost();
  });
}

WindowRef activeWindow() { return activation.active; }

bool takeActivation(WindowRef* window, bool* becomesActive, bool take) {
  if (activation.told == activation.active) return false;
  *becomesActive = !activation.told;
  *window = activation.told ? activation.told : activation.active;
  if (take) activation.told = activation.told ? nullptr : activation.active;
  return true;
}

ScreenPainter::ScreenPainter(const SpanList& area, const OpaqueWindow* window) {
  // Threads that draw have ports of their own; this one belongs to the main thread.
  static const CGrafPtr port = [] {
    const CGrafPtr made = CreateNewPort();
    if (!made) throw std::bad_alloc();
    return made;
  }();
  SpanList visible = visibleArea(), clip = area;
  const PixMap& screen = **(**mainScreen()).pixMap;
  PixMap& map = **port->pixMap;
  map.baseAddr = screen.baseAddr;
  const bool isOwn = window && window->pixels;
  map.bounds = isOwn ? desktopArea() : screen.bounds;
  const OSErr error = isOwn ? useWindowPixels(map, window->pixels) : setRowLength(map, rowLength(&screen));
  if (error != noErr) throw std::bad_alloc();
  GetGWorld(&port_, &device_);
  SetGWorld(port, nullptr);
  port->bounds = map.bounds;
  port->visible = std::move(visible);
  port->clip = std::move(clip);
}
ScreenPainter::~ScreenPainter() { SetGWorld(port_, device_); }

void ScreenPainter::fill(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  PaintRect(&rect);
}

Point cornerInPort(const OpaqueWindow& window) { return topLeft(window.port->bounds); }
Rect fromPort(const OpaqueWindow& window, const Rect& local) {
  const Point corner = cornerInPort(window);
  return moved(local, -corner.h, -corner.v);
}
