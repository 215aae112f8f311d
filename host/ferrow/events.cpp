#include "host/events.h"

#include <algorithm>
#include <cstring>

#include "host/clock.h"
#include "host/ferrow/event_loop.h"
#include "host/ferrow/input.h"
#include "host/grevel/ports.h"
#include "host/system.h"

namespace {

bool isWanted(const EventRecord& event, std::uint16_t mask) {
  return event.what < 16 && mask >> event.what & 1;
}

// The first wanted event, or a null event.
bool lookAtQueue(std::uint16_t mask, EventRecord* event, bool take) {
  bool found = false;
  withInput([&](InputState& input) {
    const auto first = std::find_if(input.queue.begin(), input.queue.end(),
                                    [&](const auto& each) { return isWanted(each, mask); });
    found = first != input.queue.end();
    *event = found ? *first : input.event(eventNull, 0, HostNanoseconds());
    if (found && take) input.queue.erase(first);
  });
  return found;
}

// Whoever asks without waiting asks again: a stopped clock has to move, or a loop that polls never ends.
void pollingTakesTime() { moveStoppedClock(HostNanoseconds() + ticksLong(1)); }

}  // namespace

bool GetNextEvent(std::uint16_t mask, EventRecord* event) { return WaitNextEvent(mask, event, 0); }

bool EventAvail(std::uint16_t mask, EventRecord* event) {
  const bool found = lookAtQueue(mask, event, false);
  if (!found && mask) pollingTakesTime();
  return found;
}

bool WaitNextEvent(std::uint16_t mask, EventRecord* event, std::uint32_t sleep, Word) {
  const std::uint64_t limit = HostNanoseconds() + ticksLong(sleep);
  const auto loop = EventLoop::current();
  for (;;) {
    // Input that comes earlier than known when the wait began ends it too.
    const std::uint64_t until = std::min(limit, nextInputTime());
    loop->run({.until = until, .isDone = [&] {
                 EventRecord waiting;
                 return lookAtQueue(mask, &waiting, false) || nextInputTime() < until;
               }});
    if (lookAtQueue(mask, event, true)) return true;
    if (HostNanoseconds() >= limit) break;
  }
  if (sleep == 0) pollingTakesTime();
  return false;
}

bool CheckEventQueueForUserCancel() {
  bool found = false;
  withInput([&](InputState& input) {
    const auto isCancel = [](const EventRecord& event) {
      if (event.what != eventKeyDown) return false;
      const auto message = event.message.to<std::uint32_t>();
      const bool isPeriod = (message & 0xFF) == '.' && event.modifiers & modifierCommand;
      return isPeriod || (message >> 8 & 0xFF) == keyEscape;
    };
    const auto cancel = std::find_if(input.queue.begin(), input.queue.end(), isCancel);
    found = cancel != input.queue.end();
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

bool Button() {
  bool isDown = false;
  withInput([&](InputState& input) { isDown = input.isButtonDown; });
  pollingTakesTime();
  return isDown;
}

bool StillDown() {
  EventRecord up;
  return Button() && !lookAtQueue(1 << eventMouseUp, &up, false);
}

bool WaitMouseUp() {
  EventRecord up;
  return !lookAtQueue(1 << eventMouseUp, &up, true) && Button();
}

void SysBeep(std::int16_t) { SystemLog(7, "beep"); }
