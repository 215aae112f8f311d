#include "host/ferrow/input.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

#include "host/clock.h"
#include "host/desk/desk.h"
#include "host/ferrow/dispatch.h"
#include "host/ferrow/event_loop.h"
#include "host/lasting.h"

namespace {

using Arrival = std::function<void(InputState&, std::uint64_t time)>;

std::mutex inputMutex;

struct Input {
  InputState state;
  std::multimap<std::uint64_t, Arrival> coming;

  // Call with the lock held.
  InputState& now() {
    while (!coming.empty() && coming.begin()->first <= HostNanoseconds()) {
      const auto next = coming.extract(coming.begin());
      withoutExceptions([&] { next.mapped()(state, next.key()); });
    }
    return state;
  }
};

Input& input() {
  static Lasting<Input> only;
  return *only;
}

}  // namespace

void InputState::setPressed(std::uint8_t key, bool pressed) {
  const std::uint8_t bit = 1 << key % 8;
  std::uint8_t& byte = keys[key / 8 % 16];
  byte = pressed ? byte | bit : byte & ~bit;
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

LockedInput::LockedInput() : lock_(inputMutex), state(input().now()) {}

bool isInputPending() {
  std::lock_guard lock(inputMutex);
  const auto& queue = input().now().queue;
  return std::any_of(queue.begin(), queue.end(),
                     [](const auto& event) { return event.what <= eventAutoKey; });
}

std::uint64_t nextInputTime() {
  std::lock_guard lock(inputMutex);
  const auto& coming = input().coming;
  return coming.empty() ? never : coming.begin()->first;
}

void addInput(std::uint64_t time, Arrival arrive) {
  {
    std::lock_guard lock(inputMutex);
    input().coming.emplace(time, std::move(arrive));
    input().now();
  }
  EventLoop::main()->wake();
}

void resetInput() {
  std::lock_guard lock(inputMutex);
  input().coming.clear();
  input().state = {};
}

namespace {
std::atomic<int> inputSources = 0;
}
void addInputSource() { ++inputSources; }
void removeInputSource() { --inputSources; }
bool canUserAnswer() { return inputSources > 0 || (desk() && desk()->connectDisplay()); }
