// What a user does, from a script.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "host/types.h"

struct InputState;

// Each call acts at once, or, behind at(), when the clock reaches that time. The end of the script lets go of
// all keys and the button and empties the queue.
class InputScript {
 public:
  InputScript();
  ~InputScript();
  InputScript(const InputScript&) = delete;
  InputScript& operator=(const InputScript&) = delete;

  // The calls that follow act so many seconds from now.
  InputScript& at(double seconds);

  // Changes the key map; a key that is no modifier also makes a key-down event.
  InputScript& press(std::uint8_t key, char character = 0);
  InputScript& release(std::uint8_t key);
  // A key pressed and released, with the modifiers that are down.
  InputScript& type(std::uint8_t key, char character);
  // The same for a text in any letters.
  InputScript& type(std::u16string_view text);

  InputScript& moveMouse(Point where);
  InputScript& pressButton();
  InputScript& releaseButton();
  // Above 0 to see what lies further down, below 0 to go back up.
  InputScript& turnWheel(int steps);

  // Any other event; time, mouse and modifiers are filled in, and these modifiers added.
  InputScript& post(std::uint16_t what, Word message = 0, std::uint16_t modifiers = 0);

 private:
  InputScript& add(std::function<void(InputState&, std::uint64_t time)> arrive);

  std::uint64_t time_ = 0;
};
