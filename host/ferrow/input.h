// The user's input as the host keeps it: the event queue, and the state of keyboard and mouse.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

#include "host/events.h"

struct InputState {
  std::vector<EventRecord> queue;
  std::uint8_t keys[16] = {};
  Point mouse = {0, 0};
  bool isButtonDown = false;

  bool isPressed(std::uint8_t key) const { return keys[key / 8 % 16] >> key % 8 & 1; }
  void setPressed(std::uint8_t key, bool pressed);
  // An event of now: place and modifiers are those of mouse and keyboard.
  EventRecord event(std::uint16_t what, Word message, std::uint64_t time) const;
};

// Reads or changes the state after all input whose time has come has arrived. Nothing inside may call the
// host.
class LockedInput {
  std::lock_guard<std::mutex> lock_;

 public:
  LockedInput();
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
