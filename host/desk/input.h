// Mouse, keys, focus and closing of the machine's window as the host's input.
#pragma once

#include <SDL.h>

#include <cstdint>

class DisplayInput {
 public:
  void handle(const SDL_Event& event);

 private:
  void press(const SDL_KeyboardEvent& event);

  // A key that makes text tells of it in an event that follows.
  std::uint8_t lastKey_ = 0;
  bool isRepeated_ = false;
};
