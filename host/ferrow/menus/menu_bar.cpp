// The menu bar.
#include "host/ferrow/menus/menu_bar.h"

#include <algorithm>
#include <cctype>
#include <optional>

#include "host/ferrow/dispatch.h"
#include "host/ferrow/menus/menu.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/screens.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"
#include "host/lasting.h"

namespace {

constexpr int firstTitle = 10, titleMargin = 8;
constexpr std::int16_t barBaseline = 15;
constexpr RGBColor barGround{0xF400, 0xF400, 0xF400}, barBorder{0xA000, 0xA000, 0xA000}, titleInk{0, 0, 0},
    faintTitle{0x9800, 0x9800, 0x9800}, chosenTitle{0x3000, 0x6000, 0xC800}, white{0xFFFF, 0xFFFF, 0xFFFF};

struct Bar {
  std::vector<MenuRef> titles, popups;
  std::int16_t highlighted = 0;
  Rect open{};  // the bar that a menu hangs from, on a desktop with several
  int hidden = 0;
  bool isUsed = false, isDrawn = false;
};
Bar& bar() {
  static Lasting<Bar> only;
  return *only;
}

Rect wholeBar() {
  const Rect& screen = (**GetMainDevice()).rect;
  return {screen.top, screen.left, cut(screen.top + menuBarHeight), screen.right};
}

int widthOfTitle(const OpaqueMenu& menu) {
  return TextWidth(menu.title.data(), 0, static_cast<std::int16_t>(menu.title.size())) + 2 * titleMargin;
}

Rect stripOf(const OpaqueWindow& window) {
  const Rect& content = window.content;
  return {cut(content.top - menuBarHeight), content.left, content.top, content.right};
}

// Calls the action with each menu and the place of its title in this bar.
template <typename Action>
void forEachTitle(const Rect& all, Action action) {
  int left = all.left + firstTitle;
  for (const MenuRef menu : bar().titles) {
    const int right = left + widthOfTitle(*menu);
    action(*menu, Rect{all.top, cut(left), cut(all.bottom - 1), cut(right)});
    left = right;
  }
}

MenuRef menuAt(const Rect& all, Point mouse, Rect* place) {
  MenuRef found = nullptr;
  forEachTitle(all, [&](OpaqueMenu& menu, const Rect& title) {
    if (!PtInRect(mouse, &title)) return;
    found = &menu;
    *place = title;
  });
  return found;
}

// In the title beside this menu's, round and round.
Point besideTitle(const Rect& all, MenuRef menu, int direction) {
  std::vector<Point> places;
  std::size_t now = 0;
  forEachTitle(all, [&](const OpaqueMenu& each, const Rect& title) {
    if (&each == menu) now = places.size();
    places.push_back(topLeft(title));
  });
  if (places.empty()) return topLeft(all);
  return places[(now + places.size() + static_cast<std::size_t>(direction)) % places.size()];
}

// The bar that was pressed: on a desktop one of several.
Rect barAt(Point mouse) {
  if (!isOnDesktop()) return wholeBar();
  const auto isPressed = [&](WindowRef window) {
    const Rect strip = window ? stripOf(*window) : Rect{};
    return window && window->isVisible && hasMenuStrip(*window) && PtInRect(mouse, &strip);
  };
  if (isPressed(pressedOnDesktop())) return stripOf(*pressedOnDesktop());
  const auto found = std::ranges::find_if(allWindows(), isPressed);
  return found == allWindows().end() ? Rect{} : stripOf(**found);
}

void drawBar(const Rect& all, const SpanList& area, const OpaqueWindow* window) {
  if (area.empty()) return;
  ScreenPainter painter(area, window);
  painter.fill(all, barGround);
  RGBForeColor(&barBorder);
  MoveTo(all.left, cut(all.bottom - 1));
  LineTo(all.right, cut(all.bottom - 1));
  forEachTitle(all, [&](const OpaqueMenu& menu, const Rect& place) {
    const bool isChosen = menu.id == bar().highlighted && (!window || all == bar().open);
    if (isChosen) painter.fill(place, chosenTitle);
    RGBForeColor(isChosen ? &white : menu.isEnabled ? &titleInk : &faintTitle);
    MoveTo(cut(place.left + titleMargin), cut(place.top + barBaseline));
    DrawText(menu.title.data(), 0, static_cast<std::int16_t>(menu.title.size()));
  });
}

// The desktop has the bar's place while that is hidden.
void changeDesktop(SetOperation operation) {
  withoutExceptions([&] {
    SpanList desktop;
    readRegion(GetGrayRgn(), desktop);
    combine(desktop, SpanList(wholeBar()), operation, desktop);
    writeRegion(desktop, GetGrayRgn());
  });
}

// The menu that is found, after those who carry out its commands have said whether they can. They may build
// it anew.
MenuRef updatedMenu(auto find) {
  const MenuRef menu = find();
  if (!menu) return nullptr;
  updateCommandsOf(menu);
  return find();
}

// Below the title. A menu that does not fit there, under a bar far down on the screen, stands above it.
Rect roomBeside(const Rect& title, const OpaqueMenu& menu) {
  Rect room = screenAround(topLeft(title));
  const int above = title.top - room.top, below = room.bottom - title.bottom;
  if (heightOf(menu.items) <= below || below >= above) {
    room.top = title.bottom;
  } else {
    room.bottom = title.top;
  }
  return room;
}

std::int32_t answer(MenuRef menu, std::uint16_t item) {
  return item ? static_cast<std::int32_t>(static_cast<std::uint32_t>(menu->id) << 16 | item) : 0;
}

}  // namespace

std::int16_t GetMBarHeight() { return menuBarHeight; }
Rect menuBarRect() { return bar().hidden || isOnDesktop() ? Rect{} : wholeBar(); }
bool hasMenuStrip(const OpaqueWindow& window) {
  return isOnDesktop() && window.windowClass == documentWindow && !bar().hidden && !bar().titles.empty();
}
void drawMenuStrip(const OpaqueWindow& window) {
  withoutExceptions([&] { drawBar(stripOf(window), SpanList(stripOf(window)), &window); });
}
void menuBarWasLost() { bar().isDrawn = false; }

void drawMenuBarIfNeeded() {
  const bool hasWindows = std::ranges::any_of(allWindows(), [](WindowRef each) {
    return each->isVisible && each->windowClass != overlayWindow && each->windowClass != plainWindow;
  });
  bar().isUsed |= hasWindows;
  if (!bar().isUsed || bar().isDrawn) return;
  if (!isOnDesktop()) return DrawMenuBar();
  bar().isDrawn = true;
  for (const WindowRef window : allWindows()) drawFrame(*window, window->shownStructure);
}

void DrawMenuBar() {
  withoutExceptions([&] {
    bar().isUsed = true;
    if (isOnDesktop()) return rearrange([] { bar().isDrawn = false; });  // strips may come or go
    const Rect all = menuBarRect();
    bar().isDrawn = !EmptyRect(&all);
    if (!bar().isDrawn) return;
    // Overlays above the bar may cover it.
    SpanList area(all);
    for (const WindowRef window : allWindows()) combine(area, window->shown, SetOperation::subtract, area);
    drawBar(all, area, nullptr);
  });
}

void HideMenuBar() {
  if (++bar().hidden != 1) return;
  changeDesktop(SetOperation::unite);
  bar().isDrawn = false;
  rearrange([] {});
}
void ShowMenuBar() {
  if (bar().hidden == 0 || --bar().hidden != 0) return;
  changeDesktop(SetOperation::subtract);
  rearrange([] {});
}
bool IsMenuBarVisible() { return bar().hidden == 0; }

void InsertMenu(MenuRef menu, std::int16_t before) {
  withoutExceptions([&] {
    constexpr std::int16_t popsUp = -1;
    if (!GetMenuEventTarget(menu)) return;  // there is no such menu
    DeleteMenu(menu->id);
    if (before == popsUp) {
      bar().popups.push_back(menu);
      return;
    }
    auto& titles = bar().titles;
    const auto behind = std::ranges::find(titles, before, &OpaqueMenu::id);
    titles.insert(before == 0 || behind == titles.end() ? titles.end() : behind + 1, menu);
    bar().isDrawn = false;
  });
}
void DeleteMenu(std::int16_t id) {
  const auto hasId = [&](MenuRef menu) { return menu->id == id; };
  std::erase_if(bar().popups, hasId);
  if (std::erase_if(bar().titles, hasId)) bar().isDrawn = false;
}
MenuRef GetMenuHandle(std::int16_t id) {
  for (const auto* all : {&bar().titles, &bar().popups}) {
    const auto found = std::ranges::find(*all, id, &OpaqueMenu::id);
    if (found != all->end()) return *found;
  }
  return nullptr;
}

void HiliteMenu(std::int16_t id) {
  if (std::exchange(bar().highlighted, id) != id && (bar().isUsed || isOnDesktop())) DrawMenuBar();
}

std::int32_t MenuSelect(Point start) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    Rect title{};
    const Rect all = bar().open = barAt(start);
    std::optional<Point> left;  // where the mouse still is, after a key has gone to another menu
    for (Point place = start;;) {
      const MenuRef menu = updatedMenu([&] { return menuAt(all, place, &title); });
      HiliteMenu(menu ? menu->id : std::int16_t{0});
      if (!menu) return 0;
      bool changes = false;
      const auto isOver = [&](Point mouse) {
        if (mouse == left) return changes;
        left.reset();
        place = mouse;
        Rect other;
        const MenuRef next = menuAt(all, mouse, &other);
        return changes = next && next != menu;
      };
      const auto goTo = [&](int direction) {
        left = mousePlace();
        place = besideTitle(all, menu, direction);
        return changes = true;
      };
      const std::uint16_t item = chooseFrom(menu, {title.bottom, title.left}, roomBeside(title, *menu),
                                            {isOver, goTo}, left ? std::uint16_t{1} : std::uint16_t{0});
      if (changes) continue;
      if (item == 0) HiliteMenu(0);
      return answer(menu, item);
    }
  });
}

std::int32_t MenuKey(char character) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    const auto upper = [](char c) { return std::toupper(static_cast<unsigned char>(c)); };
    std::vector<std::int16_t> ids;
    for (const MenuRef menu : bar().titles) ids.push_back(menu->id);
    for (const std::int16_t id : ids) {
      const MenuRef menu = updatedMenu([&] { return GetMenuHandle(id); });
      for (std::uint16_t item = 1; item <= CountMenuItems(menu); ++item) {
        const char key = menu->items[item - 1u].key;
        if (!key || upper(key) != upper(character) || !IsMenuItemEnabled(menu, item)) continue;
        HiliteMenu(id);
        return answer(menu, item);
      }
    }
    return 0;
  });
}

std::int32_t PopUpMenuSelect(MenuRef menu, std::int16_t top, std::int16_t left, std::uint16_t item) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    if (CountMenuItems(menu) == 0) return 0;  // also for a menu that is gone
    // The item that is chosen now lies under the mouse.
    int above = menuMargin;
    for (std::size_t i = 0; i + 1 < item && i < menu->items.size(); ++i)
      above += menu->items[i].isLine() ? lineHeight : itemHeight;
    return answer(menu, chooseFrom(menu, {cut(top - above), left}, screenAround({top, left}), {}, item));
  });
}
