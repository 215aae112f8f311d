// The record of a window, and how the windows share the screens.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "host/ferrow/event_targets.h"
#include "host/ferrow/reused_late.h"
#include "host/ferrow/views/view.h"
#include "host/grevel/spans.h"
#include "host/grevel/window_pixels.h"
#include "host/windows.h"

struct OpaqueWindowGroup : ReusedLate<OpaqueWindowGroup> {
  std::int32_t level;
};

struct OpaqueWindow : EventTarget, ReusedLate<OpaqueWindow> {
  ~OpaqueWindow() { freeWindowPixels(pixels); }
  OSErr answer(Event& event) override;
  EventTarget* around() override { return GetApplicationEventTarget(); }

  CGrafPtr port = nullptr;
  WindowClass windowClass = plainWindow;
  std::uint32_t attributes = 0;
  std::int16_t definition = 0;
  std::uint32_t number = 0;  // for the window server
  std::string title;         // in the system's encoding
  std::string name;          // the same in UTF-8, with all its characters
  Word refCon;
  WindowGroupRef group = nullptr;  // NULL: the level of its class, unless it has one of its own
  std::int32_t level = 0;
  bool isVisible = false;
  bool isMinimized = false;  // by the user: still visible to the program, but nothing of it is seen
  bool isHilited = false;
  bool hasStandardHandler = false;
  bool takesKeys = true;  // floating windows and menus leave them to the window behind
  bool isMenu = false;
  WindowRef sheetParent = nullptr;
  WindowPaintProcedure paint = nullptr;
  RGBColor background{0xFFFF, 0xFFFF, 0xFFFF};

  Rect content{};     // global
  Point leastSize{};  // to which the user can bring that
  // What the screens show of the content, global, where it stood then.
  SpanList shown;
  Point shownCorner{};
  SpanList shownStructure;
  // What must be drawn, counted from the content's corner.
  SpanList update;
  std::vector<SpanList> updating;  // of each BeginUpdate without its EndUpdate
  // Its own, on a desktop; NULL: it shares the screen's.
  Ptr pixels = nullptr;
  std::shared_ptr<std::atomic<bool>> isSeen;  // there since it was shown; the display's thread sets it
  std::uint16_t heardWish = 0;  // the last one of the user's that was carried out, see desktop.h
  bool hasBegunUpdate = false;  // since the last update event
  bool isUpdateLeft = false;    // the program has heard of it, and has not begun it

  UXViewRef root = nullptr;  // made when somebody asks for it
  UXViewRef focus = nullptr;
  bool hadFocus = false;  // some view in it has had the focus, and has not left since
};

// All windows, from front to back.
const std::vector<WindowRef>& allWindows();
std::int32_t levelOf(const OpaqueWindow& window);

// Changes places, order or visibility of windows, then brings the screens up to date: tells those who draw in
// a port what it loses, moves pixels, and draws and marks for update what has come free.
// What memory is too short for is made up for with the next event.
void updateScreens();
template <typename Change>
void rearrange(Change change) {
  change();
  updateScreens();
}
// Where windows can be seen: on the screens, or on all of the desktop.
SpanList visibleArea();
// The screen, or the display, where a global point lies; else the main one.
Rect screenAround(Point where);
// For whoever waits for events: finishes what an update of the screens could not.
void finishScreens();
// The same after pixels of the screens were lost.
void redrawScreens();

// A window for a menu that is open: in front of everything, and shown at once. NULL when memory is short.
WindowRef newMenuWindow(const Rect& place);

// Sends an event about a window to it. It does not throw.
OSErr tellWindow(WindowRef window, EventType type);

// Places in the list.
void addWindow(WindowRef window, WindowRef behind);
void placeWindow(WindowRef window, WindowRef behind);  // one that is there
void removeWindow(WindowRef window);

// The window that looks active and gets the keys: the frontmost that is no floating one.
WindowRef activeWindow();
// Tells the next window of a change of the active one that its program has not heard of yet. False: none.
bool takeActivation(WindowRef* window, bool* becomesActive, bool take);

// --- Frames

bool hasTitleBar(const OpaqueWindow& window);
Rect structureOf(const OpaqueWindow& window);                       // global
Rect partOf(const OpaqueWindow& window, std::uint16_t regionCode);  // global; empty: it has none
// What of it lies in the global area, or nothing when memory is short.
void drawFrame(const OpaqueWindow& window, const SpanList& area);

// The user has moved or sized it on the desktop. Its handlers may want it otherwise.
void placeByUser(WindowRef window, const Rect& structure);

// --- A port over all screens, without limits, for what belongs to no window, or not to its content. Its
// coordinates are global.

class ScreenPainter {
 public:
  // The area, which is global, is the clip. What is painted is seen in this window; NULL: on the screens
  // themselves.
  ScreenPainter(const SpanList& area, const OpaqueWindow* window);
  ~ScreenPainter();
  ScreenPainter(const ScreenPainter&) = delete;
  ScreenPainter& operator=(const ScreenPainter&) = delete;

  void fill(const Rect& rect, const RGBColor& color);

 private:
  CGrafPtr port_;
  GDHandle device_;
};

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

constexpr Point topLeft(const Rect& rect) { return {rect.top, rect.left}; }
// A rectangle of the port's coordinates, counted from the content's corner, and back.
Rect fromPort(const OpaqueWindow& window, const Rect& local);
Point cornerInPort(const OpaqueWindow& window);
