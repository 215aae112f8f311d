/*
 * A script plays the user: each step is wrapped in a function and given to addInput(), with the
 * time set by at() or that of the call. The steps return the script, so they can be chained. While
 * a script exists it counts as a source of input.
 */
#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/system/waiting.h"
#include "host/testing/input.h"
#include "host/text/units.h"

InputScript::InputScript() { addInputSource(); }

InputScript::~InputScript() {
  // Steps that haven't arrived must not reach whoever comes next. This clears the whole input
  // state, not just what this script added.
  resetInput();
  removeInputSource();
}

InputScript& InputScript::at(double seconds) {
  // Counted from this call, not from the last at(), and kept for all steps that follow.
  time_ = timeAfter(seconds);
  return *this;
}

InputScript& InputScript::add(std::function<void(InputState&, std::uint64_t)> arrive) {
  // 0 means that at() wasn't called.
  addInput(time_ ? time_ : HostNanoseconds(), std::move(arrive));
  return *this;
}

InputScript& InputScript::press(std::uint8_t key, char character) {
  // Captured by value, because the step may run long after this call has returned.
  return add([=](InputState& input, std::uint64_t time) {
    input.press(key);
    if (!isModifierKey(key)) input.type(unitOf(character), time);
  });
}

InputScript& InputScript::release(std::uint8_t key) {
  return add([=](InputState& input, std::uint64_t) { input.release(key); });
}

InputScript& InputScript::type(std::uint8_t key, char character) {
  return press(key, character).release(key);
}

InputScript& InputScript::type(std::u16string_view text) {
  for (const UniChar character : text) {
    add([=](InputState& input, std::uint64_t time) {
      input.press(0);
      input.type(character, time);
    });
    // Without the release, the next character would count as a repetition of key 0.
    release(0);
  }
  return *this;
}

InputScript& InputScript::moveMouse(Point where) {
  return add([=](InputState& input, std::uint64_t) { input.moveMouse(where); });
}

InputScript& InputScript::pressButton() {
  return add([](InputState& input, std::uint64_t time) { input.pressButton(time); });
}

InputScript& InputScript::releaseButton() {
  return add([](InputState& input, std::uint64_t time) { input.releaseButton(time); });
}

InputScript& InputScript::turnWheel(int steps) {
  return add([=](InputState& input, std::uint64_t time) { input.turnWheel(steps, time); });
}

InputScript& InputScript::post(std::uint16_t what, Word message, std::uint16_t modifiers) {
  return add([=](InputState& input, std::uint64_t time) {
    input.queue.push_back(input.event(what, message, time));
    // Added to the modifiers of the keys that are down.
    input.queue.back().modifiers |= modifiers;
  });
}
