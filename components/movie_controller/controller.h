// What the files of the standard movie controller share.
#pragma once

#include "bar.h"
#include "host/grevel/regions.h"
#include "host/kept.h"
#include "host/menus.h"
#include "host/plavo.h"
#include "kinemo/objects.h"
#include "placement.h"

struct Controller : KeptRecord {
  // NULL: its window is gone.
  CGrafPtr portInUse() const;
  BarSurface surface() const;

  // Behind every call that may have changed the film or the place of the bar: the bar goes to where it
  // belongs, and others hear when the film or the bounds are no longer what they were told of.
  void follow();
  // While the film plays or arrives the bar follows it, 10 times a second.
  void setNextIdleTime() const;
  // A film's object and its idle manager go by the controller that has got it last. When that one leaves, the one
  // before it has the film again.
  void joinFilm();
  void leaveFilm();
  // Film and bar, as far as they are seen: the caller's. NULL when memory is short.
  RgnHandle newRegion() const;

  Player player;
  Bar bar{player};
  Placement placement;
  WindowRef window = nullptr;           // may be gone
  CGrafPtr port = nullptr;              // NULL: the window's
  BarSurface views;                     // without the port
  OwnedHandle barClip;                  // a region; NULL: no limit
  KMIdleManager idleManager = nullptr;  // the film's, for this controller
  KMObjectToken token{}, parent{};
  ComponentInstance instance = nullptr;  // its own

 private:
  struct Told {
    Rect bounds{}, film{};
    bool operator==(const Told&) const = default;
  };
  Told told_;
  ComponentInstance before_ = nullptr;  // the film's other controller; may be closed
};

// controller.cpp
[[nodiscard]] OSErr isPointInside(Controller* controller, Point where, bool* isInside);

// input.cpp: what the user sees and does.
OSErr idle(Controller* controller);
[[nodiscard]] OSErr draw(Controller* controller, Word window);
[[nodiscard]] OSErr drawWithContext(Controller* controller, const PVRect* area, PVContextRef context);
OSErr activate(Controller* controller, Word window, bool isActive);
bool click(Controller* controller, Word window, Point where, Word when, Word modifiers);
bool key(Controller* controller, std::uint8_t character, Word modifiers);
bool isPlayerEvent(Controller* controller, const EventRecord* event);
[[nodiscard]] OSErr handleEvent(Controller* controller, OSType kind, EventRef event, std::uint32_t which);
bool adjustCursor(Controller* controller, WindowRef window, Point where, Word modifiers);

// menus.cpp: the edit menu.
[[nodiscard]] OSErr setUpEditMenu(Controller* controller, Word modifiers, MenuRef menu);
bool getMenuString(Controller* controller, Word modifiers, std::int16_t item, unsigned char* text);
