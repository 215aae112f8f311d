// What a menu looks like while the user chooses from it.
#include <algorithm>

#include "host/clock.h"
#include "host/ferrow/menus/menu.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/devices.h"
#include "host/grevel/mapping.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"

namespace {

constexpr int markWidth = 18, keyWidth = 34;
constexpr std::int16_t baseline = 13;
constexpr RGBColor ground{0xFFFF, 0xFFFF, 0xFFFF}, chosen{0x3000, 0x6000, 0xC800}, ink{0, 0, 0},
    faint{0x9800, 0x9800, 0x9800}, border{0x8000, 0x8000, 0x8000};

int heightOf(const MenuItem& item) { return item.isLine() ? lineHeight : itemHeight; }

void drawTextAt(int h, int v, const std::string& text) {
  MoveTo(cut(h), cut(v));
  DrawText(text.data(), 0, static_cast<std::int16_t>(text.size()));
}

void drawCheck(int h, int v) {
  MoveTo(cut(h), cut(v + 8));
  LineTo(cut(h + 3), cut(v + 11));
  LineTo(cut(h + 8), cut(v + 4));
}

void drawItem(const MenuItem& item, int top, int width, bool isChosen) {
  if (item.isLine()) {
    RGBForeColor(&faint);
    MoveTo(1, cut(top + lineHeight / 2));
    LineTo(cut(width - 2), cut(top + lineHeight / 2));
    return;
  }
  if (isChosen) {
    const Rect bar{cut(top), 1, cut(top + itemHeight), cut(width - 1)};
    RGBForeColor(&chosen);
    PaintRect(&bar);
  }
  RGBForeColor(isChosen ? &ground : item.isEnabled ? &ink : &faint);
  if (item.mark) drawCheck(6, top);
  drawTextAt(markWidth, top + baseline, item.text);
  if (item.key) drawTextAt(width - keyWidth + 6, top + baseline, std::string("^") + item.key);
}

}  // namespace

int widthOf(const OpaqueMenu& menu) {
  int widest = 0;
  bool hasKeys = false;
  for (const MenuItem& item : menu.items) {
    widest =
        std::max<int>(widest, TextWidth(item.text.data(), 0, static_cast<std::int16_t>(item.text.size())));
    hasKeys |= item.key != 0;
  }
  return markWidth + widest + (hasKeys ? keyWidth : markWidth);
}

int heightOf(const OpaqueMenu& menu) {
  int height = 2 * menuMargin;
  for (const MenuItem& item : menu.items) height += heightOf(item);
  return height;
}

std::uint16_t itemAt(const OpaqueMenu& menu, int v) {
  int top = menuMargin;
  for (std::size_t i = 0; i < menu.items.size(); top += heightOf(menu.items[i]), ++i) {
    if (v < top || v >= top + heightOf(menu.items[i])) continue;
    return menu.isEnabled && menu.items[i].isEnabled ? static_cast<std::uint16_t>(i + 1) : std::uint16_t{0};
  }
  return 0;
}

void drawMenu(const OpaqueMenu& menu, std::uint16_t highlighted) {
  const int width = widthOf(menu);
  const Rect all{0, 0, cut(heightOf(menu)), cut(width)};
  RGBForeColor(&ground);
  PaintRect(&all);
  RGBForeColor(&border);
  FrameRect(&all);
  int top = menuMargin;
  for (std::size_t i = 0; i < menu.items.size(); top += heightOf(menu.items[i]), ++i) {
    drawItem(menu.items[i], top, width, i + 1 == highlighted);
  }
}

std::uint16_t chooseFrom(const OpaqueMenu& menu, Point corner, const std::function<bool(Point)>& leaves) {
  const Rect& screen = (**GetMainDevice()).rect;
  const int width = widthOf(menu), height = heightOf(menu);
  corner.h = cut(std::max<int>(screen.left, std::min(int{corner.h}, screen.right - width)));
  corner.v = cut(std::max<int>(screen.top, std::min(int{corner.v}, screen.bottom - height)));
  const Rect place{corner.v, corner.h, cut(corner.v + height), cut(corner.h + width)};
  const WindowRef window = newMenuWindow(place);
  if (!window) return 0;
  const auto show = [&](std::uint16_t item) {
    const CurrentPort use(window->port);
    drawMenu(menu, item);
  };
  std::uint16_t chosenItem = 0;
  show(0);
  followMouse([&](Point mouse) {
    const std::uint16_t item = PtInRect(mouse, &place) ? itemAt(menu, mouse.v - place.top) : std::uint16_t{0};
    if (item != chosenItem) show(item);
    chosenItem = item;
    return !leaves || !leaves(mouse);
  });
  DisposeWindow(window);
  return chosenItem;
}
