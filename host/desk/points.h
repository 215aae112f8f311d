// Programs count in points. Displays of small pixels have several in each, across and down, so that windows and
// letters have the size there that users know.
#pragma once

#include <SDL.h>

#include "host/types.h"

// Asks the window system, with any window; the variable HALDEN_SCALE, from 1 to 4, counts more on X11.
void findPointSize(SDL_Window* window);
int pixelsInPoint();

// SDL's own lengths, which are pixels on X11, and points on Wayland.
int toPoints(int length);
int fromPoints(int points);
Rect toPoints(const SDL_Rect& rect);
