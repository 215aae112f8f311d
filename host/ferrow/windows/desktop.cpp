#include "host/ferrow/windows/desktop.h"

#include <errno.h>

#include <algorithm>
#include <atomic>

#include "host/clock.h"
#include "host/desk/desk.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/ferrow/dispatch.h"
#include "host/ferrow/event_loop.h"
#include "host/ferrow/input.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/geometry.h"
#include "host/grevel/mapping.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/screens.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/new_windows.h"
#include "host/plavo/displays.h"
#include "host/system.h"
#include "host/window_server.h"

namespace {

// The user's wishes stand in the queue between the presses, so that each press meets the windows where the
// user saw them. No mask asks for such records.
enum Wish : std::uint16_t { wantsPlace = 20, wantsActivation, isPressed, wantsClose, isPutAway, isBack };

std::atomic<bool> isThere = false, isGone = false, areDisplaysNew = false;
bool hasShownWindows = false;
std::uint32_t pressed = 0;
std::atomic<std::uint32_t> choices = 1;  // of the program's

struct Displays {
  Mutex mutex;
  std::vector<Rect> places GUARDED_BY(mutex);
};
Displays& displays() {
  static Lasting<Displays> all;
  return *all;
}

struct Shown {
  Mutex mutex;
  ShownWindows windows GUARDED_BY(mutex) = std::make_shared<std::vector<ShownWindow>>();
  // The same behind the screen itself; NULL: that is not shown.
  ShownWindows withScreen GUARDED_BY(mutex);
};
Shown& shown() {
  static Lasting<Shown> only;
  return *only;
}

ShownAs kindOf(const OpaqueWindow& window) {
  switch (window.windowClass) {
    case documentWindow:
      return ShownAs::document;
    case floatingWindow:
      return ShownAs::floating;
    case alertWindow:
    case movableAlertWindow:
    case modalWindow:
    case movableModalWindow:
      return ShownAs::dialog;
    default:
      return window.isMenu ? ShownAs::menu : ShownAs::plain;
  }
}

// The one behind it that it belongs to.
std::uint32_t windowBehind(std::size_t index) {
  const auto& all = allWindows();
  const OpaqueWindow& window = *all[index];
  if (window.sheetParent && IsValidWindow(window.sheetParent)) return window.sheetParent->number;
  const ShownAs kind = kindOf(window);
  if (kind != ShownAs::dialog && kind != ShownAs::floating) return 0;
  const auto isBelow = [&](WindowRef each) {
    return each->isVisible && (kindOf(*each) == ShownAs::document || kindOf(*each) == ShownAs::dialog);
  };
  const auto found = std::find_if(all.begin() + static_cast<std::ptrdiff_t>(index) + 1, all.end(), isBelow);
  return found == all.end() ? 0 : (**found).number;
}

bool fillsScreen(const OpaqueWindow& window) {
  return kindOf(window) == ShownAs::plain && structureOf(window) == (**mainScreen()).rect;
}

// A key may have opened it where the mouse was never pressed.
WindowRef windowWithMenu(Point corner) {
  for (const WindowRef each : {pressedOnDesktop(), activeWindow()}) {
    const Rect place = each ? structureOf(*each) : Rect{};
    if (PtInRect(corner, &place)) return each;
  }
  return nullptr;
}

ShownWindow describe(std::size_t index) {
  const OpaqueWindow& window = *allWindows()[index];
  ShownWindow made;
  made.number = window.number;
  made.kind = kindOf(window);
  made.place = structureOf(window);
  made.behind = windowBehind(index);
  if (made.kind == ShownAs::menu) {
    const WindowRef around = windowWithMenu(topLeft(made.place));
    made.around = around ? around->number : 0;
  }
  made.title = window.name.empty() ? program_invocation_short_name : window.name;
  made.isResizable = window.attributes & windowIsResizable;
  made.leastSize = {cut(window.leastSize.v + heightOf(made.place) - heightOf(window.content)),
                    window.leastSize.h};
  made.takesKeys = window.takesKeys;
  made.fillsScreen = fillsScreen(window);
  made.isSeen = window.isSeen;
  made.heard = window.heardWish;
  made.pixels = window.pixels ? window.pixels : (**(**mainScreen()).pixMap).baseAddr;
  return made;
}

// Who has captured the display may draw on its screen without any window.
ShownWindows withScreen(const std::vector<ShownWindow>& windows) {
  const GDevice& screen = **mainScreen();
  ShownWindow itself;
  itself.number = PVShieldingWindowID(PVMainDisplayID());
  itself.kind = ShownAs::plain;
  itself.place = screen.rect;
  itself.fillsScreen = true;
  itself.isSeen = std::make_shared<std::atomic<bool>>();
  itself.pixels = (**screen.pixMap).baseAddr;
  auto all = std::make_shared<std::vector<ShownWindow>>(windows);
  all->insert(all->begin(), itself);
  return all;
}

WindowRef windowNumbered(std::uint32_t number) {
  const auto found = std::ranges::find(allWindows(), number, &OpaqueWindow::number);
  return found == allWindows().end() ? nullptr : *found;
}

void add(const EventRecord& wish) {
  addInput(HostNanoseconds(), [wish](InputState& input, std::uint64_t) { input.queue.push_back(wish); });
}

// The numbers of the wishes; 0 is none.
std::uint16_t nextNumber() {
  static std::uint16_t last = 0;
  if (++last == 0) ++last;
  return last;
}

std::uint32_t sizeOf(const Rect& place) {
  return static_cast<std::uint32_t>(heightOf(place)) << 16 | static_cast<std::uint16_t>(widthOf(place));
}
Rect placeOf(const EventRecord& wish) {
  return {wish.where.v, wish.where.h, cut(wish.where.v + static_cast<int>(wish.when >> 16)),
          cut(wish.where.h + static_cast<int>(wish.when & 0xFFFF))};
}

// The next wish that no press comes before. Some programs take no presses for a while: they don't keep the
// windows from following the user.
bool takeWish(EventRecord& wish) {
  constexpr std::uint32_t tooOld = 60;
  const std::uint32_t now = TickCount();
  bool found = false;
  withInput([&](InputState& input) {
    const auto isNext = [&](const EventRecord& each) {
      const bool isPress = each.what == eventMouseDown || each.what == eventMouseUp;
      return each.what >= wantsPlace || (isPress && now - each.when < tooOld);
    };
    const auto next = std::ranges::find_if(input.queue, isNext);
    found = next != input.queue.end() && next->what >= wantsPlace;
    if (!found) return;
    wish = *next;
    input.queue.erase(next);
  });
  return found;
}

// The close button is the desktop's, and every frame has one.
void close(WindowRef window) {
  if (isInputBlocked(window)) return SysBeep(1);
  SelectWindow(window);
  if (!IsValidWindow(window)) return;
  const bool hasCloseBox = window->attributes & windowHasCloseBox;
  const DialogRef dialog = GetDialogFromWindow(window);
  const bool canCancel = dialog ? dialog->item(dialog->cancelItem) != nullptr
                                : kindOf(*window) == ShownAs::dialog && !hasCloseBox;
  if (!canCancel && !hasCloseBox) return;
  // Keys, which some programs get instead, are the front window's.
  if (FrontWindow() != window && (canCancel || !window->hasStandardHandler)) return;
  constexpr std::uint32_t escape = keyEscape << 8 | 27;
  withInput([&](InputState& input) {
    input.queue.push_back(canCancel ? input.event(eventKeyDown, escape, HostNanoseconds())
                                    : input.event(eventClose, window, HostNanoseconds()));
  });
}

// The program goes on as if it were seen, but need not draw. Afterwards it draws what it has missed.
void setMinimized(WindowRef window, bool isMinimized) {
  if (window->isMinimized == isMinimized) return;
  Rect all;
  GetPortBounds(window->port, &all);
  rearrange([&] { window->isMinimized = isMinimized; });
  if (!isMinimized) InvalWindowRect(window, &all);
}

void carryOut(const EventRecord& wish) {
  const auto number = wish.message.to<std::uint32_t>();
  if (wish.what == isPressed) pressed = number;
  const WindowRef window = windowNumbered(number);
  if (!window) return;
  if (wish.what == wantsPlace) {
    const Rect place = placeOf(wish);
    window->heardWish = wish.modifiers;
    placeByUser(window, place);
  } else if (wish.what == wantsActivation) {
    window->heardWish = wish.modifiers;
    const std::uint32_t known = choices;
    if (isInputBlocked(window) || (wish.when != 0 && wish.when != known)) return updateScreens();
    SelectWindow(window);
    choices = known;
  } else if (wish.what == wantsClose) {
    close(window);
  } else if (wish.what == isPutAway || wish.what == isBack) {
    setMinimized(window, wish.what == isPutAway);
  }
}

OSErr takeDisplays() {
  std::vector<Rect> places = desk()->displayPlaces();
  Rect all = places.front();
  for (const Rect& each : places) UnionRect(&all, &each, &all);
  const bool isFirst = !isThere.exchange(true);
  const OSErr error = setDesktop(all, places.front(), desk()->pixelsPerPoint());
  if (error != noErr && !isFirst) return error;
  places.front() = (**mainScreen()).rect;  // a very large display is cut
  const Lock lock(displays().mutex);
  displays().places = places;
  return error;
}

// Then the program keeps the size that it knows, which the desktop enlarges, until it gives the screen back.
bool isScreenTaken() {
  const auto isFilling = [](WindowRef each) { return each->isVisible && fillsScreen(*each); };
  return std::ranges::any_of(allWindows(), isFilling) || PVDisplayIsCaptured(PVMainDisplayID()) ||
         (**mainScreen()).rect != desktopDisplays().front();
}

void followDisplays() {
  if (!areDisplaysNew || isScreenTaken()) return;
  areDisplaysNew = false;
  if (withoutExceptions(takeDisplays) == memFullErr) {
    areDisplaysNew = true;  // the next event tries it again
  } else {
    tellOfNewMode(PVMainDisplayID());
  }
}

}  // namespace

void lookForDesktop() {
  static bool isKnown = false;
  if (!IsMainThread() || std::exchange(isKnown, true) || !desk() || !desk()->connectDisplay()) return;
  takeDisplays();
}
bool isOnDesktop() { return isThere; }
std::vector<Rect> desktopDisplays() {
  const Lock lock(displays().mutex);
  return displays().places;
}

void showOnDesktop() {
  auto windows = std::make_shared<std::vector<ShownWindow>>();
  for (std::size_t i = 0; i < allWindows().size(); ++i) {
    OpaqueWindow& window = *allWindows()[i];
    if (!window.isVisible) {
      window.isSeen = nullptr;
      continue;
    }
    if (!window.isSeen) window.isSeen = std::make_shared<std::atomic<bool>>();
    windows->push_back(describe(i));
  }
  hasShownWindows |= !windows->empty();
  {
    const Lock lock(shown().mutex);
    shown().windows = std::move(windows);
    shown().withScreen = nullptr;
  }
  noteChange();
}

void noteChoice() {
  if (++choices == 0) ++choices;
}

void WaitUntilSeen(CGrafPtr port) {
  const WindowRef window = IsMainThread() && isOnDesktop() ? GetWindowFromPort(port) : nullptr;
  const auto isSeen = window ? window->isSeen : nullptr;
  if (!isSeen || halfDrawnUpdate() != 0) return;  // the desktop itself waits for who draws an update
  constexpr std::uint64_t patience = 1'000'000'000, step = 1000;
  const std::uint64_t end = HostNanoseconds() + patience;
  while (!*isSeen && !isGone && HostNanoseconds() < end) SleepMicroseconds(step);
  *isSeen = true;  // nobody waits for it twice
}

void followDesktop() {
  if (!isOnDesktop()) return;
  followDisplays();
  EventRecord wish;
  while (takeWish(wish)) {
    withoutExceptions([&] { carryOut(wish); });
  }
}

WindowRef pressedOnDesktop() { return pressed ? windowNumbered(pressed) : nullptr; }
Rect roomForMenu(Point where) {
  const WindowRef window = isOnDesktop() && desk()->keepsMenusInWindows() ? windowWithMenu(where) : nullptr;
  return window ? structureOf(*window) : screenAround(where);
}
bool hasDesktopGone() { return isGone && hasShownWindows; }

ShownWindows shownWindows() {
  const bool isScreenSeen = isScreenItselfDrawn() && PVDisplayIsCaptured(PVMainDisplayID());
  const Lock lock(shown().mutex);
  const auto& windows = *shown().windows;
  if (!isScreenSeen || std::ranges::count(windows, true, &ShownWindow::fillsScreen)) return shown().windows;
  if (!shown().withScreen) shown().withScreen = withScreen(windows);
  return shown().withScreen;
}

std::uint16_t userPlaced(std::uint32_t window, const Rect& place) {
  const std::uint16_t number = nextNumber();
  add({wantsPlace, window, sizeOf(place), {place.top, place.left}, number});
  return number;
}
std::uint16_t userActivated(std::uint32_t window, bool isFinal) {
  const std::uint16_t number = nextNumber();
  add({wantsActivation, window, isFinal ? 0 : +choices, {}, number});
  return number;
}
void userPressed(std::uint32_t window) { add({isPressed, window, 0, {}, 0}); }
void userClosed(std::uint32_t window) { add({wantsClose, window, 0, {}, 0}); }
void userMinimized(std::uint32_t window, bool isMinimized) {
  add({isMinimized ? isPutAway : isBack, window, 0, {}, 0});
}

void userSwitched(bool isToProgram) {
  constexpr std::uint32_t resumes = 0x01000001, suspends = 0x01000000;
  addInput(HostNanoseconds(), [=](InputState& input, std::uint64_t time) {
    input.queue.push_back(input.event(eventSystem, isToProgram ? resumes : suspends, time));
  });
}

void displaysHaveChanged() {
  areDisplaysNew = true;
  EventLoop::main()->wake();
}

void desktopHasGone() {
  isGone = true;
  // Nobody will let go of the mouse any more, and whoever follows it would wait for that.
  const std::uint64_t now = HostNanoseconds();
  withoutExceptions([&] { withInput([&](InputState& input) { input.releaseButton(now); }); });
  EventLoop::main()->wake();
}
