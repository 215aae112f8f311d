// The user's input as the host keeps it: the event queue, and the state of keyboard and mouse.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "host/events.h"
#include "host/mutex.h"

// The wheel was turned; the message is the number of steps, as turnWheel() has them. No mask has this kind,
// so programs don't get it.
inline constexpr std::uint16_t eventWheel = 16;

// F10 opens the menu bar. The character is that of all function keys.
inline constexpr std::uint8_t keyMenuBar = 109;
inline constexpr char functionKey = 16;

// Keys that make no event by themselves.
constexpr bool isModifierKey(std::uint8_t key) { return key >= keyCommand && key <= keyControl; }

// The message of a key event, and the character in it.
std::uint32_t keyMessage(std::uint32_t key, UniChar character);
UniChar characterOf(const EventRecord& event);

struct InputState {
  std::vector<EventRecord> queue;
  std::uint8_t keys[16] = {};
  Point mouse = {0, 0};
  bool isButtonDown = false;
  Point pressed = {0, 0};  // where that was last so

  // What the user does, at that time. Whatever brings input, a display or a script, does it by these.

  // A key goes down. What it makes is typed: one character, none, or several that come later.
  void press(std::uint8_t key);
  void type(UniChar character, std::uint64_t time);
  void release(std::uint8_t key);
  void moveMouse(Point where) { mouse = where; }
  void pressButton(std::uint64_t time);
  void releaseButton(std::uint64_t time);
  // Above 0 to see what lies further down, below 0 to go back up.
  void turnWheel(int steps, std::uint64_t time);

  bool isPressed(std::uint8_t key) const { return keys[key / 8 % 16] >> key % 8 & 1; }
  // An event of now: place and modifiers are those of mouse and keyboard.
  EventRecord event(std::uint16_t what, Word message, std::uint64_t time) const;

 private:
  std::uint8_t lastKey_ = 0;
  bool isRepeated_ = false;  // that key was down already
};

// Reads or changes the state after all input whose time has come has arrived. Nothing inside may call the
// host.
class LockedInput {
  const Lock<std::mutex> lock_;

 public:
  LockedInput() WITHOUT_THREAD_RULES;
  InputState& state;
};
template <typename Access>
void withInput(Access access) {
  access(LockedInput().state);
}

// Whether a key or the mouse has made an event that nobody has taken yet.
bool isInputPending();

// When the next scripted input arrives.
std::uint64_t nextInputTime();

// Input that arrives at this time, at once when that is past.
void addInput(std::uint64_t time, std::function<void(InputState&, std::uint64_t time)> arrive);
// Somebody who gives input comes, and goes: a script, or a display. See canUserAnswer().
void addInputSource();
void removeInputSource();

// Forgets everything that was added, the queue and what is pressed.
void resetInput();
