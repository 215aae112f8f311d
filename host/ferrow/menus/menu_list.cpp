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
  // The key is shown with a caret in a column of its own, which widthOf reserves when an item has
  // one.
  if (item.key) drawTextAt(width - keyWidth + 6, top + itemBaseline, std::u16string(u"^") + unitOf(item.key));
}

// A menu as the user sees it while he chooses, whatever the program does to it meanwhile. Where there is more
// behind its upper or lower edge, a triangle lies there, under which it scrolls.
class OpenMenu {
 public:
  OpenMenu(const OpaqueMenu& menu, Point corner, const Rect& area)
      : items_(menu.items), isEnabled_(menu.isEnabled), length_(heightOf(items_)) {
    const int width = widthOf(items_), height = std::min(length_, heightOf(area));
    // The right edge gives way first and the left one last, so a menu wider than the area still
    // shows its beginning. The same holds for top and bottom.
    const int left = std::max<int>(area.left, std::min(int{corner.h}, area.right - width));
    const int top = std::max<int>(area.top, std::min(int{corner.v}, area.bottom - height));
    place_ = {cut(top), cut(left), cut(top + height), cut(left + width)};
    // A menu cut off above starts scrolled by as much, so its items lie where the corner wanted
    // them: with the corner at -30 and the area from 20 on, by 50, if there is that much to
    // scroll. One that fits whole gets 0.
    scrolled_ = std::clamp(top - corner.v, 0, length_ - height);
    window_ = newMenuWindow(place_);
    draw();
  }
  ~OpenMenu() { DisposeWindow(window_); }
  OpenMenu(const OpenMenu&) = delete;
  OpenMenu& operator=(const OpenMenu&) = delete;

  // The window can be gone while the menu is still followed, so draw asks this each time.
  bool isShown() const { return IsValidWindow(window_); }
  // What would be chosen now; 0: nothing.
  std::uint16_t item() const { return item_; }
  const MenuItem& at(std::uint16_t item) const { return items_[item - 1u]; }

  void follow(Point mouse) {
    const int scrolled = scrolled_;
    scrollByWheel();
    // An item chosen by key stays while the mouse rests where it was. Moving the mouse or turning
    // the wheel far enough to change the position gives the choice back to the mouse.
    if (mouse == resting_ && scrolled_ == scrolled) return;
    resting_ = nowhere;
    const std::uint16_t item = std::exchange(item_, std::uint16_t{0});
    if (mouse.h >= place_.left && mouse.h < place_.right) {
      // Under a triangle, or beyond it above or below the menu, each call scrolls by 6 pixels,
      // even when the mouse is still. To the left and right of the menu nothing scrolls.
      scrolled_ += isUnderUpperEdge(mouse) ? -scrollStep : isUnderLowerEdge(mouse) ? scrollStep : 0;
    }
    // Wheel and edges may both have moved past an end. This must come before itemAt, which reckons
    // with the final position.
    scrolled_ = std::clamp(scrolled_, 0, length_ - heightOf(place_));
    item_ = itemAt(mouse);
    if (item_ != item || scrolled_ != scrolled) draw();
  }

  // By a key, while the mouse lies here: the next one that can be chosen, round and round.
  void step(int direction, Point mouse) {
    const int count = static_cast<int>(items_.size());
    // Counts from 0 here, while item_ counts from 1. With nothing chosen it starts just outside
    // the list: of three items, down gives (-1 + 1 + 3) % 3 = 0 and up gives (3 - 1 + 3) % 3 = 2.
    int item = item_ ? item_ - 1 : direction > 0 ? -1 : count;
    for (int tries = 0; tries < count; ++tries) {
      item = (item + direction + count) % count;
      const MenuItem& next = items_[static_cast<std::size_t>(item)];
      if (isEnabled_ && next.isEnabled && !next.isLine())
        return choose(static_cast<std::uint16_t>(item + 1), mouse);
    }
  }
  void chooseFrom(std::uint16_t first, Point mouse) {
    // Starts one before, so that the step tries `first` itself and goes on to the next if that is
    // disabled or a line. `first` must not be 0.
    item_ = static_cast<std::uint16_t>(first - 1);
    step(1, mouse);
  }

 private:
  static constexpr int edgeHeight = itemHeight, scrollStep = 6, wheelStep = 3 * itemHeight;

  void choose(std::uint16_t item, Point mouse) {
    resting_ = mouse;
    item_ = item;
    int top = menuMargin;
    for (std::size_t i = 0; i + 1 < item; ++i) top += heightOf(items_[i]);
    const int height = heightOf(place_);
    if (length_ > height) {  // it lies between the two triangles
      // Scrolls no further than needed. In a menu 500 long and 200 high, an item at 300 gives 300
      // + 18 + 18 - 200 = 136: it then lies from 164 to 182, right above the lower triangle.
      scrolled_ = std::max(std::min(scrolled_, top - edgeHeight), top + itemHeight + edgeHeight - height);
      // The first and last items need no room for a triangle, as there is none at the very ends.
      scrolled_ = std::clamp(scrolled_, 0, length_ - height);
    }
    draw();
  }

  void scrollByWheel() {
    // Takes all turns that are waiting, at 54 pixels for each unit. The result may lie outside the
    // range until follow limits it.
    for (EventRecord turn; takeWheel(&turn);) scrolled_ += turn.message.to<std::int32_t>() * wheelStep;
  }

  bool hasMoreAbove() const { return scrolled_ > 0; }
  bool hasMoreBelow() const { return scrolled_ < length_ - heightOf(place_); }
  bool isUnderUpperEdge(Point mouse) const { return hasMoreAbove() && mouse.v < place_.top + edgeHeight; }
  bool isUnderLowerEdge(Point mouse) const { return hasMoreBelow() && mouse.v >= place_.bottom - edgeHeight; }

  std::uint16_t itemAt(Point mouse) const {
    if (!isEnabled_ || !PtInRect(mouse, &place_) || isUnderUpperEdge(mouse) || isUnderLowerEdge(mouse))
      return 0;
    // Runs down the lower edges of the items until one lies below the mouse. In an unscrolled menu
    // at 100 the edges are 122 and 140, so a mouse at 125 is on item 2. The margins belong to no
    // item.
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
    // Stops at the lower edge and skips items wholly above the upper one; those cut by an edge are
    // drawn.
    for (std::size_t i = 0; i < items_.size() && top < height; top += heightOf(items_[i]), ++i) {
      if (top + heightOf(items_[i]) > 0) drawItem(items_[i], top, width, i + 1 == item_);
    }
    // The triangles come after the items because their ground has to cover those that lie beneath.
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
    // Six lines make the triangle, each reaching 0 to 5 pixels to both sides of the middle,
    // growing downwards if it points up.
    for (int i = 0; i < 6; ++i) {
      const int half = pointsUp ? i : 5 - i;
      MoveTo(cut(middle - half), cut(top + 6 + i));
      LineTo(cut(middle + half), cut(top + 6 + i));
    }
  }

  // These stand in this order because length_ is computed from items_ when the menu is built.
  const std::vector<MenuItem> items_;
  const bool isEnabled_;
  const int length_;
  Rect place_{};
  int scrolled_ = 0;
  WindowRef window_ = nullptr;
  std::uint16_t item_ = 0;
  // Where the mouse was when a key chose the item, which stays until that moves.
  static constexpr Point nowhere{INT16_MIN, INT16_MIN};
  Point resting_ = nowhere;
};

// Whether the button is let go soon, and where it was pressed or the menu opened: that leaves the menu open.
class Click {
 public:
  Click() {
    withInput([&](InputState& input) {
      pressed_ = input.pressed;
      wasDown_ = input.isButtonDown;
    });
  }
  bool wasShort(Point end) const {
    constexpr std::uint64_t soon = 400'000'000;
    const auto isNear = [&](Point place) {
      constexpr int farAway = 4;
      return std::abs(end.h - place.h) < farAway && std::abs(end.v - place.v) < farAway;
    };
    // Soon is within 0.4 seconds of the menu's opening. If the button was not down then, time does
    // not count, just the place.
    const bool isSoon = !wasDown_ || HostNanoseconds() - time_ < soon;
    // Either place will do, as the mouse may have moved between the press and the opening. Near
    // means less than 4 pixels away in both directions.
    return isSoon && (isNear(place_) || isNear(pressed_));
  }

 private:
  const std::uint64_t time_ = HostNanoseconds();
  const Point place_ = mousePlace();
  Point pressed_{};
  bool wasDown_ = false;  // else a key has opened it, or the program was slow
};

// Takes a press or a key from the queue. Going to another program is for this one to know, too.
EventRecord nextWhileHovering() {
  EventRecord next{};
  withInput([&](InputState& input) {
    const auto found = std::ranges::find_if(input.queue, [](const EventRecord& event) {
      const bool isLeaving = event.what == eventSystem && !(event.message.to<std::uint32_t>() & 1);
      return event.what == eventMouseDown || event.what == eventKeyDown || event.what == eventAutoKey ||
             isLeaving;
    });
    if (found == input.queue.end()) return;
    next = *found;
    if (next.what != eventSystem) input.queue.erase(found);
  });
  return next;
}

// Follows the mouse until it is pressed again, or `step` or `press`, which gets the keys, answers false. False:
// the user has left the menu.
bool hover(const std::function<bool(Point)>& step, const std::function<bool(char)>& press) {
  constexpr char escape = 27;
  for (;;) {
    const EventRecord event = nextWhileHovering();
    const auto character = static_cast<char>(event.message.to<std::uint32_t>() & 0xFF);
    // The press is already taken from the queue, so the caller goes on following the mouse from
    // here until it is let go.
    if (event.what == eventMouseDown) return true;
    if (event.what == eventSystem || (event.what != eventNull && character == escape)) return false;
    if (event.what != eventNull) {
      if (!press(character)) return true;
      // Keys that are waiting are all handled before the mouse is looked at again.
      continue;
    }
    // With no desktop to send input and none due to arrive, no press could end this loop, so it
    // ends by itself.
    const bool mayBePressed = (isOnDesktop() && !hasDesktopGone()) || nextInputTime() != never;
    if (!mayBePressed || !step(mousePlace())) return true;
    RunEventLoop(1.0 / 60);
  }
}

}  // namespace

Point mousePlace() {
  Point place{};
  withInput([&](InputState& input) { place = input.mouse; });
  return place;
}

int widthOf(const std::vector<MenuItem>& items) {
  int widest = 0;
  bool hasKeys = false;
  for (const MenuItem& item : items) {
    const auto length = static_cast<std::int32_t>(item.text.size());
    widest = std::max<int>(widest, UnicodeTextWidth(item.text.data(), length));
    hasKeys |= item.key != 0;
  }
  // The left column is for marks. On the right there is room for keys if an item has one, else an
  // equal margin: text 80 wide gives 132 or 116.
  return markWidth + widest + (hasKeys ? keyWidth : markWidth);
}

int heightOf(const std::vector<MenuItem>& items) {
  // Both margins count: three ordinary items and a line make 8 + 54 + 8 = 70.
  int height = 2 * menuMargin;
  for (const MenuItem& item : items) height += heightOf(item);
  return height;
}

std::uint16_t chooseFrom(MenuRef menu, Point corner, const Rect& area, const MenuNeighbours& neighbours,
                         std::uint16_t first) {
  if (!isMenu(menu)) return 0;
  OpenMenu open(*menu, corner, area);
  if (!open.isShown()) return 0;
  // Made after the window, so the time a slow opening takes is not held against the click.
  const Click click;
  Point last = mousePlace();
  const auto step = [&](Point mouse) {
    last = mouse;
    open.follow(mouse);
    // False, which ends the following, comes when a neighbour takes over. A menu without
    // neighbours goes on.
    return !neighbours.isOver || !neighbours.isOver(mouse);
  };
  const auto press = [&](char key) {
    enum : char { enter = 3, returnKey = 13, left = 28, right = 29, up = 30, down = 31, space = ' ' };
    if (key == up || key == down) open.step(key == down ? 1 : -1, mousePlace());
    // Without neighbours these keys do nothing and the menu stays open.
    if (key == left || key == right) return !neighbours.goTo || !neighbours.goTo(key == right ? 1 : -1);
    return key != enter && key != returnKey && key != space;
  };
  open.follow(last);
  // An item already under the mouse goes before `first`.
  if (first && !open.item()) open.chooseFrom(first, last);
  followMouse(step);
  // Holding the button down and letting go chooses at once. After a short click hover waits for a
  // press or key, and then the mouse is followed a second time until that press ends.
  if (click.wasShort(last)) {
    if (!hover(step, press)) return 0;
    followMouse(step);
  }
  const std::uint16_t item = open.item();
  // The program ran meanwhile and may have disposed of the menu or filled it anew. The item counts
  // only if its number still exists and carries the text that the user saw.
  const bool isThere = item && isMenu(menu) && item <= menu->items.size();
  return isThere && menu->items[item - 1u].text == open.at(item).text ? item : std::uint16_t{0};
}
