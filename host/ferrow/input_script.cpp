#include "host/clock.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/system/waiting.h"

namespace {

constexpr bool isModifierKey(std::uint8_t key) { return key >= keyCommand && key <= keyControl; }

std::uint32_t keyMessage(std::uint8_t key, char character) {
  return std::uint32_t{key} << 8 | static_cast<unsigned char>(character);
}

}  // namespace

InputScript::InputScript() { addInputSource(); }

InputScript::~InputScript() {
  resetInput();
  removeInputSource();
}

InputScript& InputScript::at(double seconds) {
  time_ = timeAfter(seconds);
  return *this;
}

InputScript& InputScript::add(std::function<void(InputState&, std::uint64_t)> arrive) {
  addInput(time_ ? time_ : HostNanoseconds(), std::move(arrive));
  return *this;
}

InputScript& InputScript::press(std::uint8_t key, char character) {
  return add([=](InputState& input, std::uint64_t time) {
    input.setPressed(key, true);
    if (!isModifierKey(key))
      input.queue.push_back(input.event(eventKeyDown, keyMessage(key, character), time));
  });
}

InputScript& InputScript::release(std::uint8_t key) {
  return add([=](InputState& input, std::uint64_t) { input.setPressed(key, false); });
}

InputScript& InputScript::type(std::uint8_t key, char character) {
  return press(key, character).release(key);
}

InputScript& InputScript::moveMouse(Point where) {
  return add([=](InputState& input, std::uint64_t) { input.mouse = where; });
}

InputScript& InputScript::pressButton() {
  return add([](InputState& input, std::uint64_t time) {
    input.isButtonDown = true;
    input.queue.push_back(input.event(eventMouseDown, 0, time));
  });
}

InputScript& InputScript::releaseButton() {
  return add([](InputState& input, std::uint64_t time) {
    input.isButtonDown = false;
    input.queue.push_back(input.event(eventMouseUp, 0, time));
  });
}

InputScript& InputScript::post(std::uint16_t what, Word message, std::uint16_t modifiers) {
  return add([=](InputState& input, std::uint64_t time) {
    input.queue.push_back(input.event(what, message, time));
    input.queue.back().modifiers |= modifiers;
  });
}
