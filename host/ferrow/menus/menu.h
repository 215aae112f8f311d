// The record of a menu.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "host/ferrow/event_targets.h"
#include "host/menus.h"

struct MenuItem {
  std::string text;
  char key = 0, mark = 0;
  bool isEnabled = true;
  OSType command = 0;
  Word refCon{};
  bool isLine() const { return text == "-"; }
};

struct OpaqueMenu : EventTarget {
  EventTarget* around() override { return GetApplicationEventTarget(); }

  std::int16_t id = 0;
  std::string title;
  bool isEnabled = true;
  std::vector<MenuItem> items;
};

// Where the items lie in a menu that is shown, and what they look like.
inline constexpr int itemHeight = 18, lineHeight = 8, menuMargin = 4;
int widthOf(const OpaqueMenu& menu);
int heightOf(const OpaqueMenu& menu);
// The item at a height below the menu's top that can be chosen; 0: none.
std::uint16_t itemAt(const OpaqueMenu& menu, int v);
// Into the current port, whose (0, 0) is the menu's corner.
void drawMenu(const OpaqueMenu& menu, std::uint16_t highlighted);

// Lets the user choose from a menu that hangs from a global point. `leaves` may end that, and is asked with
// the mouse's place. 0: nothing chosen.
std::uint16_t chooseFrom(const OpaqueMenu& menu, Point corner, const std::function<bool(Point)>& leaves);
