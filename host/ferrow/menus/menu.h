// The record of a menu.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "host/ferrow/event_targets.h"
#include "host/ferrow/reused_late.h"
#include "host/menus.h"

struct MenuItem {
  std::u16string text;
  std::string given;  // what the program has called it; empty: the same
  char key = 0, mark = 0;
  bool isEnabled = true;
  OSType command = 0;
  bool isLine() const { return text == u"-"; }
};

struct OpaqueMenu : EventTarget, ReusedLate<OpaqueMenu> {
  EventTarget* around() override { return GetApplicationEventTarget(); }

  std::int16_t id = 0;
  std::string title;
  bool isEnabled = true;
  std::vector<MenuItem> items;
};

// False for one that was disposed of: programs build menus anew while the user chooses.
bool isMenu(MenuRef menu);
std::u16string textOfMenuItem(MenuRef menu, int item);  // empty: there is none

inline constexpr int itemHeight = 18, lineHeight = 8, menuMargin = 4;
int widthOf(const std::vector<MenuItem>& items);
int heightOf(const std::vector<MenuItem>& items);

Point mousePlace();  // global

// The other menus of a bar, for one that is open. Both may be empty; who answers true ends the choice.
struct MenuNeighbours {
  std::function<bool(Point mouse)> isOver;
  std::function<bool(int direction)> goTo;  // by a key: 1 to the right, -1 to the left
};

// Lets the user choose from a menu whose corner, if there is room, lies at a global point. It stays within
// the area, and scrolls if it is longer. A short click leaves it open for the next one, or for keys. `first` is
// chosen already, 0: nothing. The answer is 0 when nothing was chosen, or the menu or the item has gone.
std::uint16_t chooseFrom(MenuRef menu, Point corner, const Rect& area, const MenuNeighbours& neighbours,
                         std::uint16_t first);
