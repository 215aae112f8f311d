// Mouse and keys of the machine as the host's input. Places are global already.
#pragma once

#include <SDL.h>

class DisplayInput {
 public:
  void handle(const SDL_Event& event);

 private:
  void press(const SDL_KeyboardEvent& event);
  void type(const char* utf8) const;

  // The text that follows a key is what it makes, unless that is known already. What comes after its release is
  // from an input method, which sends no keys.
  bool isTyped_ = false;
};
