// A window of the desktop, with the pixels that it has there. SDL has each for itself.
#pragma once

#include <SDL.h>

#include <memory>

#include "host/desk/window_surface.h"

class MachineWindow {
 public:
  explicit MachineWindow(SDL_Window* window) : window(window), pixels(window) {}

  SDL_Window* const window;
  WindowSurface pixels;
};

// A hidden one; NULL: the desktop makes no more.
std::unique_ptr<MachineWindow> takeWindow(const char* title, const SDL_Rect& place, Uint32 flags);

// It has gone for the user.
void giveBack(std::unique_ptr<MachineWindow> window);

// Before SDL ends.
void forgetWindows();
