/*
 * Programs ask here for events, by waiting, polling or looking at mouse and keys. All searches for
 * a record go through findEvent(), which asks for activations first, then the input queue, then
 * updates, and either looks or takes. WaitNextEvent() repeats waitForRecord() until a record is
 * left that the handlers didn't take, or until its time is up. Windows and the wheel are served on
 * the main thread only; other threads see just the queue. Calls that poll move a stopped clock on.
 */
#include "host/events.h"

#include <algorithm>
#include <cstring>

#include "host/clock.h"
#include "host/ferrow/dispatch.h"
#include "host/ferrow/event_loop.h"
#include "host/ferrow/input.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/updates.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/ports.h"
#include "host/system.h"

namespace {

bool isWanted(const EventRecord& event, std::uint16_t mask) {
  // The mask has 16 bits, so kinds from 16 on, such as eventWheel, are wanted by nobody. The test
  // of the range must come first, or the shift would bring up nothing meaningful.
  return event.what < 16 && mask >> event.what & 1;
}

// Windows tell of themselves: of changes of the active one before all input, of what they must draw when
// there is none.
bool fromWindows(std::uint16_t mask, std::uint16_t what, EventRecord* event, bool take) {
  WindowRef window = nullptr;
  bool isActive = false;
  if (!(mask >> what & 1) || !IsMainThread()) return false;
  if (what == eventUpdate) {
    window = windowToUpdate();
    if (!window) return false;
    window->isUpdateLeft = take;
  } else if (!takeActivation(&window, &isActive, take)) {
    return false;
  }
  // Made from the input state, so that place and modifiers are those of now, as with events from
  // the queue.
  withInput([&](InputState& input) { *event = input.event(what, window, HostNanoseconds()); });
  if (isActive) event->modifiers |= modifierActive;
  return true;
}

bool findEvent(std::uint16_t mask, EventRecord* event, bool take) {
  if (IsMainThread()) {
    followDesktop();
    finishScreens();
  }
  if (fromWindows(mask, eventActivate, event, take)) return true;
  bool found = false;
  withInput([&](InputState& input) {
    const auto first = std::find_if(input.queue.begin(), input.queue.end(),
                                    [&](const auto& each) { return isWanted(each, mask); });
    // Without a match the caller still gets a null event, with the mouse and modifiers of now.
    found = first != input.queue.end();
    *event = found ? *first : input.event(eventNull, 0, HostNanoseconds());
    // Erased under the same lock that found it, so two threads can't take one event.
    if (found && take) input.queue.erase(first);
  });
  // Updates come last: they are asked for only when the queue has nothing wanted, and then replace
  // the null event.
  return found || fromWindows(mask, eventUpdate, event, take);
}
// The first wanted event, or a null event.
bool lookAtQueue(std::uint16_t mask, EventRecord* event) { return findEvent(mask, event, false); }
bool takeFromQueue(std::uint16_t mask, EventRecord* event) { return findEvent(mask, event, true); }

auto findWheel(InputState& input) { return std::ranges::find(input.queue, eventWheel, &EventRecord::what); }
bool isWheelTurned() {
  bool found = false;
  withInput([&](InputState& input) { found = findWheel(input) != input.queue.end(); });
  // Another thread can't take the turn, see takeWheel(). If it said yes there, waitForRecord()
  // would wake again and again for nothing.
  return found && IsMainThread();
}

// Whoever asks without waiting asks again: a stopped clock has to move, or a loop that polls never ends.
void pollingTakesTime() { moveStoppedClock(HostNanoseconds() + ticksLong(1)); }

}  // namespace

bool takeWheel(EventRecord* turn) {
  if (!IsMainThread()) return false;  // lists belong to that one
  bool found = false;
  withInput([&](InputState& input) {
    const auto first = findWheel(input);
    found = first != input.queue.end();
    if (!found) return;
    *turn = *first;
    input.queue.erase(first);
  });
  return found;
}

bool GetNextEvent(std::uint16_t mask, EventRecord* event) { return WaitNextEvent(mask, event, 0); }

bool EventAvail(std::uint16_t mask, EventRecord* event) {
  const bool found = lookAtQueue(mask, event);
  // With an empty mask nothing can be found, so this is no polling, and the clock stays.
  if (!found && mask) pollingTakesTime();
  if (!found && IsMainThread()) offerLeftUpdates();
  return found;
}

bool waitForRecord(std::uint16_t mask, EventRecord* event, std::uint64_t limit,
                   const std::function<bool()>& isDone) {
  const auto loop = EventLoop::current();
  for (;;) {
    // Input that comes earlier than known when the wait began ends it too.
    const std::uint64_t until = std::min(limit, nextInputTime());
    // The condition only looks. Taking is left to the lines after the wait, so that a record isn't
    // lost when the wait ends for another reason.
    loop->run({.until = until, .isDone = [&] {
                 EventRecord waiting;
                 return lookAtQueue(mask, &waiting) || isWheelTurned() || nextInputTime() < until ||
                        (isDone && isDone());
               }});
    // Turns are taken one by one and sent after the input lock is released, since sending runs
    // code that may ask for input itself.
    for (EventRecord turn; takeWheel(&turn);) sendWheel(turn);
    // Asked before the queue: when the caller is done, a waiting record stays there for the next
    // one who asks.
    if (isDone && isDone()) return false;
    if (takeFromQueue(mask, event)) return true;
    // The loop may have run only until the next scripted input, which needn't be wanted; then it
    // goes round again until the real limit.
    if (HostNanoseconds() >= limit) return false;
  }
}

bool WaitNextEvent(std::uint16_t mask, EventRecord* event, std::uint32_t sleep, Word) {
  return withoutExceptions([&]() -> bool {
    // Set once, so events that handlers take don't make the wait longer.
    const std::uint64_t limit = HostNanoseconds() + ticksLong(sleep);
    while (waitForRecord(mask, event, limit)) {
      if (IsMainThread() && isForHandlers(*event) && sendToHandlers(*event)) continue;
      if (event->what != eventClose) return true;
      // A wish to close becomes command-w, with 0 as the key's number. If the mask has no place
      // for key-downs it is dropped, and the wait goes on.
      event->what = eventKeyDown;
      event->message = 'w';
      event->modifiers |= modifierCommand;
      if (isWanted(*event, mask)) return true;
    }
    // No kind fits mask 0, so this fills in a null event, also over a record that was dropped
    // above.
    lookAtQueue(0, event);
    if (IsMainThread()) offerLeftUpdates();
    if (sleep == 0) pollingTakesTime();
    return false;
  });
}

bool CheckEventQueueForUserCancel() {
  if (IsMainThread()) followDesktop();  // a dialog's close button cancels too
  bool found = false;
  withInput([&](InputState& input) {
    const auto isCancel = [](const EventRecord& event) {
      if (event.what != eventKeyDown) return false;
      // As keyMessage() packs it: the character in the lowest byte, the key in the one above.
      // Escape is known by its key, the period by its character.
      const auto message = event.message.to<std::uint32_t>();
      const bool isPeriod = (message & 0xFF) == '.' && event.modifiers & modifierCommand;
      return isPeriod || (message >> 8 & 0xFF) == keyEscape;
    };
    const auto cancel = std::find_if(input.queue.begin(), input.queue.end(), isCancel);
    found = cancel != input.queue.end();
    // Only the cancelling event goes; what was typed before it stays in the queue.
    if (found) input.queue.erase(cancel);
  });
  if (!found) pollingTakesTime();
  return found;
}

void GetKeys(std::uint8_t* keys) {
  withInput([&](InputState& input) { std::memcpy(keys, input.keys, sizeof input.keys); });
}

void GetMouse(Point* where) {
  withInput([&](InputState& input) { *where = input.mouse; });
  GlobalToLocal(where);
}

static bool isButtonDown() {
  bool isDown = false;
  withInput([&](InputState& input) { isDown = input.isButtonDown; });
  return isDown;
}

bool Button() {
  // Read before the clock moves. A loop on Button() ends because each call brings a scripted
  // release nearer.
  const bool isDown = isButtonDown();
  pollingTakesTime();
  return isDown;
}

bool StillDown() {
  EventRecord up;
  // Pressed, let go and pressed again, the button is down but the first release is still queued,
  // so the answer is no. The release is only looked at and stays.
  return Button() && !lookAtQueue(1 << eventMouseUp, &up);
}

bool WaitMouseUp() {
  EventRecord up;
  // Unlike StillDown(), this takes the release out of the queue. It answers at once.
  return isMousePressed(&up);
}

bool isMousePressed(EventRecord* up) {
  // The button first: let go between the two looks, it would leave its event behind, which ends the next
  // drag.
  const bool wasDown = isButtonDown();
  if (takeFromQueue(1 << eventMouseUp, up)) return false;
  pollingTakesTime();
  return wasDown;
}

void SysBeep(std::int16_t) { SystemLog(7, "beep"); }
