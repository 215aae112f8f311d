// The program's cursor on the machine's display.
#pragma once

#include <SDL.h>

#include "host/cursors.h"

class DisplayCursor {
 public:
  void show();

 private:
  void shape();

  CursorRecord cursor_{};  // all 0: the arrow
  SDL_Cursor* shape_ = nullptr;
  bool isVisible_ = true;
};
