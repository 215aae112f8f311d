// What a menu looks like while the user chooses from it.
#include <algorithm>
#include <cstdlib>

#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/dispatch.h"
#include "host/ferrow/input.h"
#include "host/ferrow/menus/menu.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/devices.h"
#include "host/grevel/mapping.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"
#include "host/system/waiting.h"
#include "host/text/units.h"

namespace {

constexpr int markWidth = 18, keyWidth = 34;
constexpr std::int16_t itemBaseline = 13;
constexpr RGBColor listGround{0xFFFF, 0xFFFF, 0xFFFF}, chosenItem{0x3000, 0x6000, 0xC800}, itemInk{0, 0, 0},
    faintItem{0x9800, 0x9800, 0x9800}, listBorder{0x8000, 0x8000, 0x8000};

int heightOf(const MenuItem& item) { return item.isLine() ? lineHeight : itemHeight; }

void drawTextAt(int h, int v, std::u16string_view text) {
  MoveTo(cut(h), cut(v));
  DrawUnicodeText(text.data(), static_cast<std::int32_t>(text.size()));
}

void drawCheck(int h, int v) {
  MoveTo(cut(h), cut(v + 8));
  LineTo(cut(h + 3), cut(v + 11));
  LineTo(cut(h + 8), cut(v + 4));
}

void drawItem(const MenuItem& item, int top, int width, bool isChosen) {
  if (item.isLine()) {
    RGBForeColor(&faintItem);
    MoveTo(1, cut(top + lineHeight / 2));
    LineTo(cut(width - 2), cut(top + lineHeight / 2));
    return;
  }
  if (isChosen) {
    const Rect bar{cut(top), 1, cut(top + itemHeight), cut(width - 1)};
    RGBForeColor(&chosenItem);
    PaintRect(&bar);
  }
  RGBForeColor(isChosen ? &listGround : item.isEnabled ? &itemInk : &faintItem);
  if (item.mark) drawCheck(6, top);
  drawTextAt(markWidth, top + itemBaseline, item.text);
  if (item.key) drawTextAt(width - keyWidth + 6, top + itemBaseline, std::u16string(u"^") + unitOf(item.key));
}

// A menu as the user sees it while he chooses, whatever the program does to it meanwhile. Where there is more
// behind its upper or lower edge, a triangle lies there, under which it scrolls.
class OpenMenu {
 public:
  OpenMenu(const OpaqueMenu& menu, Point corner, const Rect& area)
      : items_(menu.items), isEnabled_(menu.isEnabled), length_(heightOf(items_)) {
    const int width = widthOf(items_), height = std::min(length_, heightOf(area));
    const int left = std::max<int>(area.left, std::min(int{corner.h}, area.right - width));
    const int top = std::max<int>(area.top, std::min(int{corner.v}, area.bottom - height));
    place_ = {cut(top), cut(left), cut(top + height), cut(left + width)};
    scrolled_ = std::clamp(top - corner.v, 0, length_ - height);
    window_ = newMenuWindow(place_);
    draw();
  }
  ~OpenMenu() { DisposeWindow(window_); }
  OpenMenu(const OpenMenu&) = delete;
  OpenMenu& operator=(const OpenMenu&) = delete;

  bool isShown() const { return IsValidWindow(window_); }
  // What would be chosen now; 0: nothing.
  std::uint16_t item() const { return item_; }
  const MenuItem& at(std::uint16_t item) const { return items_[item - 1u]; }

  void follow(Point mouse) {
    const std::uint16_t item = std::exchange(item_, std::uint16_t{0});
    const int scrolled = scrolled_;
    scrollByWheel();
    if (mouse.h >= place_.left && mouse.h < place_.right) {
      scrolled_ += isUnderUpperEdge(mouse) ? -scrollStep : isUnderLowerEdge(mouse) ? scrollStep : 0;
    }
    scrolled_ = std::clamp(scrolled_, 0, length_ - heightOf(place_));
    item_ = itemAt(mouse);
    if (item_ != item || scrolled_ != scrolled) draw();
  }

 private:
  static constexpr int edgeHeight = itemHeight, scrollStep = 6, wheelStep = 3 * itemHeight;

  void scrollByWheel() {
    for (EventRecord turn; takeWheel(&turn);) scrolled_ += turn.message.to<std::int32_t>() * wheelStep;
  }

  bool hasMoreAbove() const { return scrolled_ > 0; }
  bool hasMoreBelow() const { return scrolled_ < length_ - heightOf(place_); }
  bool isUnderUpperEdge(Point mouse) const { return hasMoreAbove() && mouse.v < place_.top + edgeHeight; }
  bool isUnderLowerEdge(Point mouse) const { return hasMoreBelow() && mouse.v >= place_.bottom - edgeHeight; }

  std::uint16_t itemAt(Point mouse) const {
    if (!isEnabled_ || !PtInRect(mouse, &place_) || isUnderUpperEdge(mouse) || isUnderLowerEdge(mouse))
      return 0;
    int bottom = place_.top + menuMargin - scrolled_;
    if (mouse.v < bottom) return 0;
    for (std::size_t i = 0; i < items_.size(); ++i) {
      bottom += heightOf(items_[i]);
      if (mouse.v < bottom) return items_[i].isEnabled ? static_cast<std::uint16_t>(i + 1) : std::uint16_t{0};
    }
    return 0;
  }

  void draw() const {
    if (!isShown()) return;
    const CurrentPort use(window_->port);
    const int width = widthOf(place_), height = heightOf(place_);
    const Rect all{0, 0, cut(height), cut(width)};
    RGBForeColor(&listGround);
    PaintRect(&all);
    int top = menuMargin - scrolled_;
    for (std::size_t i = 0; i < items_.size() && top < height; top += heightOf(items_[i]), ++i) {
      if (top + heightOf(items_[i]) > 0) drawItem(items_[i], top, width, i + 1 == item_);
    }
    if (hasMoreAbove()) drawEdge(0, true);
    if (hasMoreBelow()) drawEdge(height - edgeHeight, false);
    RGBForeColor(&listBorder);
    FrameRect(&all);
  }

  void drawEdge(int top, bool pointsUp) const {
    const int middle = widthOf(place_) / 2;
    const Rect edge{cut(top), 0, cut(top + edgeHeight), cut(widthOf(place_))};
    RGBForeColor(&listGround);
    PaintRect(&edge);
    RGBForeColor(&itemInk);
    for (int i = 0; i < 6; ++i) {
      const int half = pointsUp ? i : 5 - i;
      MoveTo(cut(middle - half), cut(top + 6 + i));
      LineTo(cut(middle + half), cut(top + 6 + i));
    }
  }

  const std::vector<MenuItem> items_;
  const bool isEnabled_;
  const int length_;
  Rect place_{};
  int scrolled_ = 0;
  WindowRef window_ = nullptr;
  std::uint16_t item_ = 0;
};

Point mousePlace() {
  Point place{};
  withInput([&](InputState& input) { place = input.mouse; });
  return place;
}

// Whether the button is let go soon, and where it was pressed or the menu opened: that leaves the menu open.
class Click {
 public:
  Click() {
    withInput([&](InputState& input) { pressed_ = input.pressed; });
  }
  bool wasShort(Point end) const {
    constexpr std::uint64_t soon = 400'000'000;
    const auto isNear = [&](Point place) {
      constexpr int farAway = 4;
      return std::abs(end.h - place.h) < farAway && std::abs(end.v - place.v) < farAway;
    };
    return HostNanoseconds() - time_ < soon && (isNear(place_) || isNear(pressed_));
  }

 private:
  const std::uint64_t time_ = HostNanoseconds();
  const Point place_ = mousePlace();
  Point pressed_{};
};

// Takes a press or Escape from the queue. Going to another program is for this one to know, too.
std::uint16_t endOfHovering() {
  std::uint16_t what = eventNull;
  withInput([&](InputState& input) {
    const auto end = std::ranges::find_if(input.queue, [](const EventRecord& event) {
      const auto message = event.message.to<std::uint32_t>();
      return event.what == eventMouseDown || (event.what == eventSystem && !(message & 1)) ||
             (event.what == eventKeyDown && (message >> 8 & 0xFF) == keyEscape);
    });
    if (end == input.queue.end()) return;
    what = end->what;
    if (what != eventSystem) input.queue.erase(end);
  });
  return what;
}

// Follows the mouse until it is pressed again, or `step` answers false. False: the user has left the menu.
bool hover(const std::function<bool(Point)>& step) {
  for (;;) {
    const std::uint16_t end = endOfHovering();
    if (end != eventNull) return end == eventMouseDown;
    const bool mayBePressed = (isOnDesktop() && !hasDesktopGone()) || nextInputTime() != never;
    if (!mayBePressed || !step(mousePlace())) return true;
    RunEventLoop(1.0 / 60);
  }
}

}  // namespace

int widthOf(const std::vector<MenuItem>& items) {
  int widest = 0;
  bool hasKeys = false;
  for (const MenuItem& item : items) {
    const auto length = static_cast<std::int32_t>(item.text.size());
    widest = std::max<int>(widest, UnicodeTextWidth(item.text.data(), length));
    hasKeys |= item.key != 0;
  }
  return markWidth + widest + (hasKeys ? keyWidth : markWidth);
}

int heightOf(const std::vector<MenuItem>& items) {
  int height = 2 * menuMargin;
  for (const MenuItem& item : items) height += heightOf(item);
  return height;
}

std::uint16_t chooseFrom(MenuRef menu, Point corner, const Rect& area,
                         const std::function<bool(Point)>& leaves) {
  if (!isMenu(menu)) return 0;
  OpenMenu open(*menu, corner, area);
  if (!open.isShown()) return 0;
  const Click click;
  Point last = mousePlace();
  const auto step = [&](Point mouse) {
    last = mouse;
    open.follow(mouse);
    return !leaves || !leaves(mouse);
  };
  followMouse(step);
  if (click.wasShort(last)) {
    if (!hover(step)) return 0;
    followMouse(step);
  }
  const std::uint16_t item = open.item();
  const bool isThere = item && isMenu(menu) && item <= menu->items.size();
  return isThere && menu->items[item - 1u].text == open.at(item).text ? item : std::uint16_t{0};
}
