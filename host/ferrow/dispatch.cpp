/*
 * Turns raw event records into events and offers them to the view with the focus, its window or
 * the application. sendToHandlers finds the window of a record, holds back presses that another
 * window or a sheet blocks, and passes the rest to one sender for each kind. Keys that nobody
 * takes raw may become menu choices, text or control messages, and menu choices become commands.
 * Running loops form a chain that starts at `innermost`; ending one sets its flag and wakes the
 * main event loop, which then asks for that flag.
 */
#include "host/ferrow/dispatch.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "host/clock.h"
#include "host/counting.h"
#include "host/dialogs.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/event_loop.h"
#include "host/ferrow/input.h"
#include "host/ferrow/lists/list.h"
#include "host/ferrow/menus/menu_bar.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/updates.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/cursor_shapes.h"
#include "host/lasting.h"
#include "host/menus.h"

namespace {

constexpr char tabKey = '\t';

// It is there also when memory was short at its first use.
struct Application : EventTarget {
  // The empty owner makes a pointer that allocates nothing. It refers to `always`, which gets its
  // value after the base class is built; until then just its address is used.
  Application() : EventTarget(std::shared_ptr<EventTarget*>(std::shared_ptr<void>(), &always)) {}
  OSErr answer(Event& event) override;
  EventTarget* always = this;
  bool hasStandardHandler = false;
};
Application& application() {
  static Lasting<Application> one;
  return *one;
}

// Head of the chain of running loops, linked by `around`; null while none runs.
InputLoop* innermost = nullptr;

// Searches outwards, so of two loops for one window the inner one is found. With null it finds the
// program's own loop even from inside a modal one.
InputLoop* loopFor(WindowRef window) {
  InputLoop* loop = innermost;
  while (loop && loop->window != window) loop = loop->around;
  return loop;
}

// The flag has to stand before the wake-up, since the loop asks for it in the turn that follows.
// An outer loop returns to its caller after those inside it have returned.
void end(InputLoop& loop) {
  loop.isDone = true;
  withoutExceptions([] { EventLoop::main()->wake(); });
}

void run(WindowRef window) {
  const InputLoop loop(window);
  // A program may start its loop before it opens a window. Without this the loop would end at
  // once; one that started with windows ends when the last has gone.
  const bool hadWindows = !allWindows().empty();
  const auto isDone = [&] {
    const bool isClosed = loop.window ? !IsValidWindow(loop.window) : hadWindows && allWindows().empty();
    return loop.isDone || isClosed || hasDesktopGone();
  };
  while (!isDone()) {
    // What memory is too short for is lost; the program goes on.
    withoutExceptions([&] {
      EventRecord record;
      // The wait gets the same question, so that it can end without a record when the loop is
      // done.
      if (waitForRecord(everyEvent, &record, never, isDone)) sendToHandlers(record);
    });
  }
}

bool hasSheet(WindowRef window) {
  const auto isItsSheet = [&](WindowRef each) { return each->isVisible && each->sheetParent == window; };
  return std::ranges::any_of(allWindows(), isItsSheet);
}

// Behind a window that waits for an answer no other one gets input.
bool isBlocked(WindowRef window) {
  // The program's own loop has no window and blocks nobody.
  if (!innermost || !innermost->window) return false;
  const auto& all = allWindows();
  // Compares places in the list. With windows A, B, C and a loop for B, A and B get input (0 and 1
  // are not above 1), while C at 2 is blocked. If the loop's window has left the list, its place
  // is the end and nothing lies behind it.
  return std::ranges::find(all, window) > std::ranges::find(all, innermost->window);
}

// Presses belong to the window under the mouse and keys to the active one; the other kinds carry
// their window in the message. Null sends mouse and key events to the application.
WindowRef windowOf(const EventRecord& record) {
  switch (record.what) {
    case eventMouseDown:
    case eventMouseUp: {
      WindowRef window = nullptr;
      FindWindow(record.where, &window);
      return window;
    }
    case eventKeyDown:
    case eventAutoKey:
      return activeWindow();
    case eventClose:
    case eventUpdate:
    case eventActivate: {
      const auto window = record.message.to<WindowRef>();
      // The window may have been closed while its record waited.
      return IsValidWindow(window) ? window : nullptr;
    }
    default:
      return nullptr;
  }
}

// A press soon after another one at the same place makes a double click, and so on.
std::uint32_t clickCount(const EventRecord& press) {
  constexpr int farAway = 4;
  constexpr std::uint32_t late = 30;
  static EventRecord last{};
  // From 0 the first press counts as 1, whether or not it lies near the zeroed `last`.
  static std::uint32_t count = 0;
  const bool isNear =
      std::abs(press.where.h - last.where.h) < farAway && std::abs(press.where.v - last.where.v) < farAway;
  // Compares with the press just before, not with the first of the series. At one place, presses
  // at 100, 120 and 145 count 1, 2 and 3; another at 175 is 30 later, which is not below `late`,
  // and counts 1 again.
  count = isNear && press.when - last.when < late ? count + 1 : 1;
  last = press;
  return count;
}

// Errors count as taken too: a handler that failed still ends the search for another.
bool isTaken(OSErr result) { return result != eventNotHandledErr; }

bool sendMouse(const EventRecord& record, WindowRef window) {
  Event event{record.what == eventMouseDown ? mouseDown : mouseUp, GetCurrentEventTime()};
  put(event, mouseLocationParameter, pointType, record.where);
  put(event, modifiersParameter, unsignedType, std::uint32_t{record.modifiers});
  put(event, mouseButtonParameter, unsignedType, std::uint32_t{1});
  // clickCount remembers each press it is asked about, so it is asked once for a press and not for
  // a release.
  if (record.what == eventMouseDown) put(event, clickCountParameter, unsignedType, clickCount(record));
  if (window) put(event, windowParameter, windowType, window);
  EventTarget& target = window ? static_cast<EventTarget&>(*window) : application();
  return isTaken(sendUpwards(target, event));
}

// The definition of a control gets the keys that no handler takes as text.
bool sendKeyMessage(UXViewRef view, const EventRecord& record) {
  const auto message = record.message.to<std::uint32_t>();
  // The key code lies in bits 8 to 15 of the message and the character in bits 0 to 7: 0x0C71
  // gives code 0x0C and character 0x71.
  ControlKeyRecord key{record.modifiers, static_cast<std::uint16_t>(message >> 8 & 0xFF),
                       static_cast<std::uint16_t>(message & 0xFF)};
  Event event{controlMessage};
  put(event, directObject, controlType, view);
  put(event, messageParameter, integerType, keyDownMessage);
  // Handlers get the address of a local record, so it holds just until sendTo returns.
  put(event, messageDataParameter, pointerType, static_cast<void*>(&key));
  return isTaken(sendTo(*view, event));
}

// Makes a text event from the raw key event, with the same time and a reference to it. `send`
// decides how far it goes: sendTo asks one target, sendUpwards also those around it.
bool sendText(EventTarget& target, Event& key, OSErr (*send)(EventTarget&, Event&)) {
  const auto text = get<UniChar>(key, textParameter, unicodeTextType);
  Event event{textInput, key.time};
  put(event, textParameter, unicodeTextType, text);
  put(event, textKeyboardEventParameter, eventRefType, static_cast<EventRef>(&key));
  return isTaken(send(target, event));
}

// Where no view has had the focus yet, the first that accepts it gets the key that nobody took. Those around
// it have heard of the key already.
bool sendToFirstView(const EventRecord& record, WindowRef window, Event& key) {
  if (!IsValidWindow(window) || window->hadFocus || AdvanceKeyboardFocus(window) != noErr) return false;
  // Moving the focus can run handlers that close the window, so it is checked again.
  const UXViewRef view = IsValidWindow(window) ? window->focus : nullptr;
  // Same order as in sendKey: raw key, text, control message. Each goes to this view alone, and
  // the view is checked before each because the handlers of the last step may have ended it.
  return (IsValidView(view) && isTaken(sendTo(*view, key))) ||
         (IsValidView(view) && sendText(*view, key, sendTo)) ||
         (IsValidView(view) && sendKeyMessage(view, record));
}

// Offers a key in steps until one takes it: raw to the handlers, as a menu key, as text, as a
// control message, and last as a move of the focus or to a first view.
bool sendKey(const EventRecord& record, WindowRef window) {
  const auto message = record.message.to<std::uint32_t>();
  const char character = static_cast<char>(message & 0xFF);
  Event event{record.what == eventKeyDown ? rawKeyDown : rawKeyRepeat, GetCurrentEventTime()};
  put(event, keyCodeParameter, unsignedType, message >> 8 & 0xFF);
  put(event, keyCharacterParameter, characterType, character);
  put(event, textParameter, unicodeTextType, characterOf(record));
  put(event, modifiersParameter, unsignedType, std::uint32_t{record.modifiers});

  // Asked anew at each step: handlers of the step before may have moved the focus or closed the
  // window.
  const auto focus = [&] { return IsValidWindow(window) ? window->focus : nullptr; };
  const auto target = [&]() -> EventTarget& {
    if (focus()) return *focus();
    return IsValidWindow(window) ? static_cast<EventTarget&>(*window) : application();
  };
  if (isTaken(sendUpwards(target(), event))) return true;
  const bool isCommand = record.modifiers & modifierCommand;
  // Comes after the raw key event, so a handler can take a key before the menus see it. When no
  // item's command is taken, the key goes on.
  if (isCommand && sendCommandOfItem(MenuKey(character))) return true;
  // This key is used up even when the user chooses nothing from the bar.
  if ((message >> 8 & 0xFF) == keyMenuBar && (application().hasStandardHandler || innermost)) {
    sendCommandOfItem(selectFromBarOf(IsValidWindow(window) ? window : nullptr));
    return true;
  }
  // Without the standard handler the raw key event was all that this window wanted.
  if (!IsValidWindow(window) || !window->hasStandardHandler) return false;
  if (isCommand) {  // texts can be copied and pasted also where no menu does it
    const UXViewRef view = focus();
    // Command keys go as text to the control with the focus alone, not upwards, and get neither
    // the control message nor the moves of the focus below.
    return IsValidView(view) && view->control && sendText(*view, event, sendTo);
  }
  if (sendText(target(), event, sendUpwards)) return true;
  if (focus() && sendKeyMessage(focus(), record)) return true;
  if (character != tabKey) return sendToFirstView(record, window, event);
  if (!IsValidWindow(window)) return false;
  // A tab that nobody took as text moves the focus, backwards with Shift. It counts as taken if
  // the focus could move.
  return (record.modifiers & modifierShift ? ReverseKeyboardFocus(window) : AdvanceKeyboardFocus(window)) ==
         noErr;
}

bool sendActivation(WindowRef window, bool becomesActive) {
  Event event{becomesActive ? windowActivated : windowDeactivated};
  put(event, directObject, windowType, window);
  return isTaken(sendTo(*window, event));
}

}  // namespace

bool isInputBlocked(WindowRef window) { return isBlocked(window) || hasSheet(window); }

// Loops must end in the reverse order of their start, since the destructor puts back the loop that
// was innermost before.
InputLoop::InputLoop(WindowRef window) : window(window), around(innermost) { innermost = this; }
InputLoop::~InputLoop() { innermost = around; }

// Reached when no handler of the application took the event. It carries out the quit command and
// presses in the menu bar; the rest stays unhandled.
OSErr Application::answer(Event& event) {
  if (event.type == processCommand) {
    if (get<CommandRecord>(event, directObject, commandType).command != quitCommand)
      return eventNotHandledErr;
    QuitApplicationEventLoop();
    return noErr;
  }
  // A running loop is enough here: the menu bar then works without the standard handler.
  if (event.type != mouseDown || !(hasStandardHandler || innermost)) return eventNotHandledErr;
  const auto where = get<Point>(event, mouseLocationParameter, pointType);
  if (FindWindow(where, nullptr) != inMenuBar) return eventNotHandledErr;
  sendCommandOfItem(MenuSelect(where));
  // The press is used up even if no item was chosen or nobody took its command.
  return noErr;
}

EventTargetRef GetApplicationEventTarget() { return &application(); }

// Windows and the application have such a handler; another target, or null, gets paramErr.
OSErr InstallStandardEventHandler(EventTargetRef target) {
  if (auto* window = dynamic_cast<OpaqueWindow*>(target)) {
    window->hasStandardHandler = true;
  } else if (target == &application()) {
    application().hasStandardHandler = true;
  } else {
    return paramErr;
  }
  return noErr;
}

bool isForHandlers(const EventRecord& record) {
  const WindowRef window = windowOf(record);
  // Records without a window, or whose window has gone, go by the application's setting.
  return window ? window->hasStandardHandler : application().hasStandardHandler;
}

bool sendToHandlers(const EventRecord& record) {
  const WindowRef window = windowOf(record);
  switch (record.what) {
    case eventMouseDown:
      // Asked before the sheet, so a window behind a modal one cannot be moved even if it has a
      // sheet. The beep uses up the press.
      if (window && isBlocked(window)) {
        SysBeep(1);
        return true;
      }
      if (window && hasSheet(window)) {
        // It can still be moved, with its sheet.
        const bool isMoved = FindWindow(record.where, nullptr) == inDrag;
        isMoved ? DragWindow(window, record.where, nullptr) : SysBeep(1);
        return true;
      }
      return sendMouse(record, window);
    case eventMouseUp:
      return sendMouse(record, window);
    case eventKeyDown:
    case eventAutoKey:
      return sendKey(record, window);
    case eventUpdate:
      if (window) sendUpdate(window);
      // Used up also when the window has gone, as nothing is left to draw.
      return true;
    case eventActivate:
      return window && sendActivation(window, record.modifiers & modifierActive);
    case eventClose: {
      // A blocked window stays open, and the caller hears that nobody took the request.
      if (!window || isInputBlocked(window)) return false;
      Event event{windowClose};
      put(event, directObject, windowType, window);
      return isTaken(sendTo(*window, event));
    }
    case eventSystem: {
      // The lowest bit of the message tells whether the program comes to the front or leaves it.
      const bool isActive = record.message.to<std::uint32_t>() & 1;
      Event event{isActive ? applicationActivated : applicationDeactivated};
      return isTaken(sendTo(application(), event));
    }
    default:
      return false;
  }
}

void sendWheel(const EventRecord& turn) {
  constexpr int rowsForStep = 3;
  WindowRef window = nullptr;
  // FindWindow has to come first in the condition: it fills in the window that the other two
  // questions use.
  if (FindWindow(turn.where, &window) != inContent || isBlocked(window) || hasSheet(window)) return;
  // The message holds signed steps: 2 scrolls by 6 rows, -1 by -3.
  scrollListAt(window, localIn(window, turn.where), turn.message.to<std::int32_t>() * rowsForStep);
}

// To the menu itself, then from the view with the focus upwards.
static bool sendCommand(EventType type, MenuRef menu, std::uint16_t item) {
  // The question about an item and its command take the same way, so both reach the same targets
  // while focus and windows stay as they are. Items without a command are not sent.
  OSType command = 0;
  if (GetMenuItemCommandID(menu, item, &command) != noErr || !command) return false;
  Event event{type};
  put(event, directObject, commandType, CommandRecord{commandFromMenu, command, menu, item});
  const WindowRef window = activeWindow();
  if (isTaken(sendTo(*GetMenuEventTarget(menu), event))) return true;
  // Nobody has to click first in a window that has just been opened.
  if (IsValidWindow(window) && window->hasStandardHandler && !window->hadFocus) AdvanceKeyboardFocus(window);
  // The menu's handlers or the move of the focus may have closed the window, so it is checked
  // again.
  if (IsValidWindow(window) && window->focus) return isTaken(sendUpwards(*window->focus, event));
  return isTaken(
      sendUpwards(IsValidWindow(window) ? static_cast<EventTarget&>(*window) : application(), event));
}

void updateCommandsOf(MenuRef menu) {
  // The answers are not needed here; what handlers do to the items is what counts.
  for (const std::uint16_t item : upTo(CountMenuItems(menu))) sendCommand(updateCommandStatus, menu, item);
}

bool sendCommandOfItem(std::int32_t choice) {
  HiliteMenu(0);  // a dialog may come, and the menu shall not look open behind it
  const MenuRef menu = GetMenuHandle(static_cast<std::int16_t>(choice >> 16));
  // The upper half of the choice is the menu's number and the lower half the item: 0x00810003
  // means item 3 of menu 129. Zero means that nothing was chosen.
  return choice != 0 && menu && sendCommand(processCommand, menu, static_cast<std::uint16_t>(choice));
}

bool ConvertEventRefToEventRecord(EventRef event, EventRecord* record) {
  // Starts from a null event with the present input state; the branches below replace what the
  // event itself knows. So the record has changed even when the answer is false.
  withInput([&](InputState& input) { *record = input.event(eventNull, 0, HostNanoseconds()); });
  const EventType type = GetEventType(event);
  const auto modifiers = get<std::uint32_t>(*event, modifiersParameter, unsignedType);
  const auto window = get<WindowRef>(*event, directObject, windowType);
  if (type == mouseDown || type == mouseUp) {
    record->what = type == mouseDown ? eventMouseDown : eventMouseUp;
    record->where = get<Point>(*event, mouseLocationParameter, pointType);
  } else if (type == rawKeyDown || type == rawKeyRepeat) {
    record->what = type == rawKeyDown ? eventKeyDown : eventAutoKey;
    const auto code = get<std::uint32_t>(*event, keyCodeParameter, unsignedType);
    // Stands in for the text where the event carries none.
    const UniChar plain = unitOf(get<char>(*event, keyCharacterParameter, characterType));
    record->message = keyMessage(code, get<UniChar>(*event, textParameter, unicodeTextType, plain));
  } else if (type == windowUpdate) {
    record->what = eventUpdate;
    record->message = window;
    // Leaves before the modifiers are overwritten below; activations return early for the same
    // reason, to keep their own flag.
    return true;
  } else if (type == windowActivated || type == windowDeactivated) {
    record->what = eventActivate;
    record->message = window;
    record->modifiers = type == windowActivated ? modifierActive : 0;
    return true;
  } else {
    return false;
  }
  // Mouse and key events alone get here.
  record->modifiers = static_cast<std::uint16_t>(modifiers);
  return true;
}

void RunApplicationEventLoop() { run(nullptr); }
void QuitApplicationEventLoop() {
  // Does nothing when the program's own loop is not running.
  if (InputLoop* const own = loopFor(nullptr)) end(*own);
}

OSErr RunAppModalLoopForWindow(WindowRef window) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidWindow(window)) return paramErr;
    // Without somebody to answer, the loop would wait for ever, so this counts as cancelled.
    if (!canUserAnswer()) return userCanceledErr;
    // Filled for dialogs and held until the loop has ended.
    std::optional<CursorIsNeeded> cursor;
    if (GetDialogFromWindow(window)) cursor.emplace();
    run(window);
    return hasDesktopGone() ? OSErr{userCanceledErr} : OSErr{noErr};
  });
}
OSErr QuitAppModalLoopForWindow(WindowRef window) {
  // Null is refused here because loopFor would take it for the program's own loop and quit that.
  InputLoop* const own = window ? loopFor(window) : nullptr;
  if (!own) return paramErr;
  end(*own);
  return noErr;
}
