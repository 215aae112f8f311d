/*
 * The state of mouse and keyboard, the event queue and the input still to come are kept here under
 * one mutex. Input is added as functions with a time; whoever opens the state through LockedInput
 * first has all functions run whose time has come. These change the state by press(), type() and
 * the like, which put events into the queue.
 */
#include "host/ferrow/input.h"

#include <algorithm>
#include <atomic>
#include <map>

#include "host/clock.h"
#include "host/desk/desk.h"
#include "host/ferrow/dispatch.h"
#include "host/ferrow/event_loop.h"
#include "host/lasting.h"
#include "host/mutex.h"
#include "host/text/units.h"

namespace {

using Arrival = std::function<void(InputState&, std::uint64_t time)>;

Mutex inputMutex;

struct Input {
  InputState state GUARDED_BY(inputMutex);
  // Entries of equal time keep the order in which they were added, so a press stays before its
  // release.
  std::multimap<std::uint64_t, Arrival> coming GUARDED_BY(inputMutex);

  InputState& now() REQUIRES(inputMutex) {
    while (!coming.empty() && coming.begin()->first <= HostNanoseconds()) {
      // Taken out before it runs: one that throws is gone and doesn't run again at the next look.
      const auto next = coming.extract(coming.begin());
      withoutExceptions([&] {
        inputMutex.isHeld();
        // It gets the time it was planned for, not that of this look, so events carry the right
        // time however late somebody asks.
        next.mapped()(state, next.key());
      });
    }
    return state;
  }
};

Input& input() {
  static Lasting<Input> only;
  return *only;
}

}  // namespace

void InputState::press(std::uint8_t key) {
  lastKey_ = key;
  // Must be asked before the bit is set, or every press would count as a repetition.
  isRepeated_ = isPressed(key);
  // One bit for each key: key 55 is bit 7 of byte 6. The remainder keeps numbers from 128 on
  // inside the 16 bytes.
  keys[key / 8 % 16] |= 1 << key % 8;
}

std::uint32_t keyMessage(std::uint32_t key, UniChar character) {
  const char roman = romanOf(character);
  // Key 12 with 'q' gives 0x0C71. A character that doesn't survive the way to Roman and back is
  // also put whole into the upper 16 bits, where characterOf() looks first.
  const std::uint32_t message = key << 8 | static_cast<unsigned char>(roman);
  return unitOf(roman) == character ? message : message | std::uint32_t{character} << 16;
}

UniChar characterOf(const EventRecord& event) {
  const auto message = event.message.to<std::uint32_t>();
  const auto beyondRoman = static_cast<UniChar>(message >> 16);
  return beyondRoman ? beyondRoman : unitOf(static_cast<char>(message & 0xFF));
}

void InputState::type(UniChar character, std::uint64_t time) {
  // Belongs to the key pressed last, so press() has to come before.
  queue.push_back(event(isRepeated_ ? eventAutoKey : eventKeyDown, keyMessage(lastKey_, character), time));
}

void InputState::release(std::uint8_t key) { keys[key / 8 % 16] &= ~(1 << key % 8); }

void InputState::pressButton(std::uint64_t time) {
  // A second press without a release makes no event and leaves the place of the first.
  if (isButtonDown) return;
  isButtonDown = true;
  pressed = mouse;
  queue.push_back(event(eventMouseDown, 0, time));
}

void InputState::releaseButton(std::uint64_t time) {
  if (!isButtonDown) return;
  isButtonDown = false;
  queue.push_back(event(eventMouseUp, 0, time));
}

void InputState::turnWheel(int steps, std::uint64_t time) {
  if (steps != 0) queue.push_back(event(eventWheel, steps, time));
}

EventRecord InputState::event(std::uint16_t what, Word message, std::uint64_t time) const {
  constexpr std::pair<std::uint8_t, std::uint16_t> modifierKeys[] = {
      {keyCommand, modifierCommand}, {keyShift, modifierShift},     {keyCapsLock, modifierCapsLock},
      {keyOption, modifierOption},   {keyControl, modifierControl},
  };
  std::uint16_t modifiers = 0;
  for (const auto& [key, modifier] : modifierKeys) {
    if (isPressed(key)) modifiers |= modifier;
  }
  return {what, message, ticksAt(time), mouse, modifiers};
}

// The lock is declared before the state, so it is held when now() runs.
LockedInput::LockedInput() : lock_(inputMutex), state(input().now()) {}

bool isInputPending() {
  const Lock lock(inputMutex);
  const auto& queue = input().now().queue;
  return std::any_of(queue.begin(), queue.end(),
                     [](const auto& event) { return event.what <= eventAutoKey; });
}

std::uint64_t nextInputTime() {
  const Lock lock(inputMutex);
  const auto& coming = input().coming;
  // Input that is due but hasn't been let in gives a time in the past, which ends a wait at once.
  return coming.empty() ? never : coming.begin()->first;
}

void addInput(std::uint64_t time, Arrival arrive) {
  {
    const Lock lock(inputMutex);
    input().coming.emplace(time, std::move(arrive));
    input().now();
  }
  // The main loop may be sleeping towards a later time and has to look again. The lock is gone by
  // then, as the loop's conditions take it themselves.
  EventLoop::main()->wake();
}

void resetInput() {
  const Lock lock(inputMutex);
  input().coming.clear();
  input().state = {};
}

namespace {
std::atomic<int> inputSources = 0;
}
void addInputSource() { ++inputSources; }
void removeInputSource() { --inputSources; }
bool canUserAnswer() {
  // Connecting a display may raise the count, so it is read again below.
  if (inputSources == 0 && desk()) desk()->connectDisplay();  // not every one brings a source
  return inputSources > 0;
}
