// The machine's display. Everything that SDL does with it belongs to one thread.
#pragma once

#include <functional>
#include <vector>

#include "host/types.h"

// See host/desk/desk.h.
bool connectDisplay();
std::vector<Rect> displayPlaces();
bool keepsMenusInWindows();

// Does something on the display's thread, for what SDL has there besides windows. False: there is no display,
// or it doesn't answer; then the job may still be done, later, so it must own what it uses.
bool doOnDisplay(std::function<void()> job);
