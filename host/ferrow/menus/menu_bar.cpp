// The menu bar.
#include "host/ferrow/menus/menu_bar.h"

#include <algorithm>
#include <cctype>
#include <optional>

#include "host/counting.h"
#include "host/drop_error.h"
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
#include "host/plain_locale.h"

namespace {

constexpr int firstTitle = 10, titleMargin = 8, moreWidth = 16;
constexpr std::int16_t barBaseline = 15;
constexpr RGBColor barGround{0xF400, 0xF400, 0xF400}, barBorder{0xA000, 0xA000, 0xA000}, titleInk{0, 0, 0},
    faintTitle{0x9800, 0x9800, 0x9800}, chosenTitle{0x3000, 0x6000, 0xC800}, white{0xFFFF, 0xFFFF, 0xFFFF};

struct Bar {
  // Titles stand in the order of the bar. Pop-up menus are kept apart, so that GetMenuHandle finds
  // them but no bar shows them.
  std::vector<MenuRef> titles, popups;
  std::size_t first = 0;  // the title with which a bar begins that has no room for all
  // The id of the menu whose title is drawn as chosen; 0 stands for none.
  std::int16_t highlighted = 0;
  Rect open{};  // the bar that a menu hangs from, on a desktop with several
  // Counts the calls of HideMenuBar that ShowMenuBar has not yet undone.
  int hidden = 0;
  // isUsed stays true once it is set. Clearing isDrawn asks drawMenuBarIfNeeded to paint again.
  bool isUsed = false, isDrawn = false;
};
Bar& bar() {
  static Lasting<Bar> only;
  return *only;
}

Rect wholeBar() {
  const Rect& screen = (**mainScreen()).rect;
  return {screen.top, screen.left, cut(screen.top + menuBarHeight), screen.right};
}

int widthOfTitle(const OpaqueMenu& menu) {
  return TextWidth(menu.title.data(), 0, static_cast<std::int16_t>(menu.title.size())) + 2 * titleMargin;
}

Rect stripOf(const OpaqueWindow& window) {
  const Rect& content = window.content;
  return {cut(content.top - menuBarHeight), content.left, content.top, content.right};
}

// What a bar shows. One without room for all titles has a place at its end that leads to the next ones.
struct Titles {
  std::vector<std::pair<MenuRef, Rect>> shown;
  Rect more{};
  std::size_t next = 0;
};
// Lays the titles out afresh at each call, so drawing and hit testing agree. In a bar 100 wide,
// three titles of 40 need 130 with the margin: the arrows take the last 16, two titles end at 80,
// the third would pass 84, and next is 2.
Titles titlesIn(const Rect& all) {
  const auto& menus = bar().titles;
  int width = firstTitle;
  for (const MenuRef menu : menus) width += widthOfTitle(*menu);
  Titles titles;
  const bool hasAll = width <= widthOf(all) || menus.size() < 2;
  int left = all.left + (hasAll ? firstTitle : 0), end = all.right;
  if (!hasAll) {
    end -= moreWidth;
    titles.more = {all.top, cut(end), cut(all.bottom - 1), all.right};
    // The menus may have become fewer since first was set. When the last title is shown, next
    // equals the number of menus, and the remainder makes the following page begin with title 0
    // again.
    titles.next = bar().first % menus.size();
  }
  for (; titles.next < menus.size(); ++titles.next) {
    const MenuRef menu = menus[titles.next];
    const int right = left + widthOfTitle(*menu);
    // The first title of a page is shown even if it is too wide, cut off at the arrows; otherwise
    // a page could be empty.
    if (!hasAll && !titles.shown.empty() && right > end) break;
    titles.shown.emplace_back(
        menu, Rect{all.top, cut(left), cut(all.bottom - 1), cut(std::min(right, hasAll ? right : end))});
    left = right;
  }
  return titles;
}

// Shows this title, and the ones behind it.
void beginWith(std::size_t title) {
  bar().first = title;
  DrawMenuBar();
}

MenuRef menuAt(const Rect& all, Point mouse, Rect* place) {
  for (const auto& [menu, title] : titlesIn(all).shown) {
    if (!PtInRect(mouse, &title)) continue;
    *place = title;
    return menu;
  }
  return nullptr;
}

// In the title beside this menu's, round and round.
Point besideTitle(const Rect& all, MenuRef menu, int direction) {
  const auto& menus = bar().titles;
  if (menus.empty()) return topLeft(all);
  const auto now = static_cast<std::size_t>(std::ranges::find(menus, menu) - menus.begin());
  // Adding the size first keeps a step to the left from falling below zero: of three menus, from
  // the first by -1 is (0 + 3 - 1) % 3 = 2, the last.
  const std::size_t wanted = (now + menus.size() + static_cast<std::size_t>(direction)) % menus.size();
  // If the wanted title is not on this page, beginWith makes it the first one, and the second try
  // finds it there.
  for (int tries = 0; tries < 2; ++tries) {
    const Titles titles = titlesIn(all);
    const auto found = std::ranges::find(titles.shown, menus[wanted], &std::pair<MenuRef, Rect>::first);
    if (found != titles.shown.end()) return topLeft(found->second);
    beginWith(wanted);
  }
  return topLeft(all);
}

// The bar that was pressed: on a desktop one of several.
Rect barAt(Point mouse) {
  if (!isOnDesktop()) return wholeBar();
  const auto isPressed = [&](WindowRef window) {
    const Rect strip = window ? stripOf(*window) : Rect{};
    return window && window->isVisible && hasMenuStrip(*window) && PtInRect(mouse, &strip);
  };
  // The window that was pressed goes before the others, whose strips may lie at the same point. An
  // empty rectangle means that no strip was hit, and then no title is found in it either.
  if (isPressed(pressedOnDesktop())) return stripOf(*pressedOnDesktop());
  const auto found = std::ranges::find_if(allWindows(), isPressed);
  return found == allWindows().end() ? Rect{} : stripOf(**found);
}

// Two arrows to the right.
void drawMore(const Rect& place, ScreenPainter& painter) {
  painter.fill(place, barGround);
  RGBForeColor(&titleInk);
  for (const int left : {3, 8}) {
    const int top = (place.top + place.bottom) / 2 - 4;
    MoveTo(cut(place.left + left), cut(top));
    LineTo(cut(place.left + left + 4), cut(top + 4));
    LineTo(cut(place.left + left), cut(top + 8));
  }
}

void drawBar(const Rect& all, const SpanList& area, const OpaqueWindow* window) {
  if (area.empty()) return;
  ScreenPainter painter(area, window);
  painter.fill(all, barGround);
  RGBForeColor(&barBorder);
  MoveTo(all.left, cut(all.bottom - 1));
  LineTo(all.right, cut(all.bottom - 1));
  const Titles titles = titlesIn(all);
  for (const auto& [menu, place] : titles.shown) {
    // On a desktop the strips of all windows have the same titles, so the chosen one is coloured
    // just in the strip from which its menu was opened.
    const bool isChosen = menu->id == bar().highlighted && (!window || all == bar().open);
    if (isChosen) painter.fill(place, chosenTitle);
    RGBForeColor(isChosen ? &white : menu->isEnabled ? &titleInk : &faintTitle);
    MoveTo(cut(place.left + titleMargin), cut(place.top + barBaseline));
    DrawText(menu->title.data(), 0, static_cast<std::int16_t>(menu->title.size()));
  }
  if (!EmptyRect(&titles.more)) drawMore(titles.more, painter);
}

// The desktop has the bar's place while that is hidden.
void changeDesktop(SetOperation operation) {
  withoutExceptions([&] {
    SpanList desktop;
    readRegion(GetGrayRgn(), desktop);
    combine(desktop, SpanList(wholeBar()), operation, desktop);
    dropError("without memory the region stays", writeRegion(desktop, GetGrayRgn()));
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
  Rect room = roomForMenu(topLeft(title));
  const int above = title.top - room.top, below = room.bottom - title.bottom;
  // When the menu fits on neither side, the larger one is taken and the menu scrolls there.
  if (heightOf(menu.items) <= below || below >= above) {
    room.top = title.bottom;
  } else {
    room.bottom = title.top;
  }
  return room;
}

// The id goes into the upper 16 bits and the item into the lower: menu 2, item 3 gives 131075. No
// item gives plain 0, without the id.
std::int32_t answer(MenuRef menu, std::uint16_t item) {
  return item ? static_cast<std::int32_t>(static_cast<std::uint32_t>(menu->id) << 16 | item) : 0;
}

// From the menu whose title lies at this place on. `left` is where the mouse still is, after a key has opened
// it, or has gone to another one.
std::int32_t select(const Rect& all, Point place, std::optional<Point> left) {
  bar().open = all;
  Rect title{};
  // Each round opens one menu. The neighbours' functions set place and changes and end chooseFrom
  // by answering true; the next round then opens whatever lies at place.
  for (;;) {
    const MenuRef menu = updatedMenu([&] { return menuAt(all, place, &title); });
    HiliteMenu(menu ? menu->id : std::int16_t{0});
    if (!menu) return 0;
    bool changes = false;
    // While the mouse rests where it was when a key opened the menu, it has no say, even if it
    // lies over another title. Its first movement clears left, and from then on titles under it
    // open their menus.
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
    // After a key the first item is offered as chosen, so that the arrow keys have a place to
    // start from. With the mouse nothing is chosen beforehand.
    const std::uint16_t item = chooseFrom(menu, {title.bottom, title.left}, roomBeside(title, *menu),
                                          {isOver, goTo}, left ? std::uint16_t{1} : std::uint16_t{0});
    if (changes) continue;
    // After a choice the title stays highlighted while the program carries out the command; the
    // program ends that with HiliteMenu(0).
    if (item == 0) HiliteMenu(0);
    return answer(menu, item);
  }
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
  // Overlays and plain windows do not bring up the bar. Once another visible window has, it
  // remains in use even when that window closes.
  bar().isUsed |= hasWindows;
  if (!bar().isUsed || bar().isDrawn) return;
  if (!isOnDesktop()) return DrawMenuBar();
  bar().isDrawn = true;
  // On a desktop there is no single bar to paint, so the frames of the windows are drawn again
  // instead.
  for (const WindowRef window : allWindows()) drawFrame(*window, window->shownStructure);
}

void DrawMenuBar() {
  withoutExceptions([&] {
    bar().isUsed = true;
    if (isOnDesktop()) return rearrange([] { bar().isDrawn = false; });  // strips may come or go
    const Rect all = menuBarRect();
    // While the bar is hidden its rectangle is empty, and it counts as not drawn.
    bar().isDrawn = !EmptyRect(&all);
    if (!bar().isDrawn) return;
    // Overlays above the bar may cover it.
    SpanList area(all);
    for (const WindowRef window : allWindows()) combine(area, window->shown, SetOperation::subtract, area);
    drawBar(all, area, nullptr);
  });
}

void HideMenuBar() {
  // Calls nest: after two of these, two of ShowMenuBar are needed. Region and windows change just
  // on the step from 0 to 1.
  if (++bar().hidden != 1) return;
  changeDesktop(SetOperation::unite);
  bar().isDrawn = false;
  rearrange([] {});
}
void ShowMenuBar() {
  // A call without a matching HideMenuBar does nothing, so the count cannot fall below zero.
  if (bar().hidden == 0 || --bar().hidden != 0) return;
  changeDesktop(SetOperation::subtract);
  rearrange([] {});
}
bool IsMenuBarVisible() { return bar().hidden == 0; }

void InsertMenu(MenuRef menu, std::int16_t before) {
  withoutExceptions([&] {
    constexpr std::int16_t popsUp = -1;
    if (!GetMenuEventTarget(menu)) return;  // there is no such menu
    // Takes out any menu with this id, from titles and pop-ups alike, so that an id stands for one
    // menu. Inserting a menu again thereby moves it.
    DeleteMenu(menu->id);
    if (before == popsUp) {
      bar().popups.push_back(menu);
      return;
    }
    auto& titles = bar().titles;
    const auto behind = std::ranges::find(titles, before, &OpaqueMenu::id);
    // The new menu goes behind the one with the id in `before`: with 1, 2, 3 and before = 2 it
    // stands between 2 and 3. For 0 or an unknown id it goes to the end.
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
  // exchange stores the new id and gives back the old one, so highlighting the same menu again
  // does not redraw the bar.
  if (std::exchange(bar().highlighted, id) != id && (bar().isUsed || isOnDesktop())) DrawMenuBar();
}

std::int32_t MenuSelect(Point start) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    const Rect all = barAt(start);
    // A press on the arrows turns to the next page and opens nothing, which the program sees as no
    // choice.
    if (const Titles titles = titlesIn(all); PtInRect(start, &titles.more)) {
      beginWith(titles.next);
      return 0;
    }
    return select(all, start, {});
  });
}

std::int32_t selectFromBarOf(const OpaqueWindow* window) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    const Rect all = !isOnDesktop()                    ? menuBarRect()
                     : window && hasMenuStrip(*window) ? stripOf(*window)
                                                       : Rect{};
    const Titles titles = EmptyRect(&all) ? Titles{} : titlesIn(all);
    // The corner of the first title lies inside it, so select finds that menu there. Passing the
    // mouse's place marks the menu as opened by a key.
    return titles.shown.empty() ? 0 : select(all, topLeft(titles.shown.front().second), mousePlace());
  });
}

std::int32_t MenuKey(char character) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    const auto upper = [](char c) { return toupper_l(static_cast<unsigned char>(c), PlainLocale::plain()); };
    // updatedMenu lets the program change the bar, which would spoil a loop over the titles
    // themselves. The ids are copied, and each menu is looked up again by its id.
    std::vector<std::int16_t> ids;
    for (const MenuRef menu : bar().titles) ids.push_back(menu->id);
    for (const std::int16_t id : ids) {
      const MenuRef menu = updatedMenu([&] { return GetMenuHandle(id); });
      for (const std::uint16_t item : upTo(CountMenuItems(menu))) {
        const char key = menu->items[item - 1u].key;
        // Case does not matter. The first enabled item that fits wins, in the order of the titles;
        // one that is disabled lets the search go on.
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
    // Adds up what lies above the item: for item 3 behind two ordinary ones 4 + 18 + 18 = 40, so
    // the menu begins 40 above `top`. For 0 just the margin counts.
    for (std::size_t i = 0; i + 1 < item && i < menu->items.size(); ++i)
      above += menu->items[i].isLine() ? lineHeight : itemHeight;
    return answer(menu, chooseFrom(menu, {cut(top - above), left}, roomForMenu({top, left}), {}, item));
  });
}
