// The connection to the window system: what SDL does not tell about it.
#pragma once

#include <SDL.h>

#include <string_view>

// Which of SDL's drivers it is: "x11", "wayland" ...
bool isOn(std::string_view driver);

// The file that has something to read when the window system sends events; -1: not known.
int connectionOf(SDL_Window* window);

// Requests that the window system refuses do not end the program, as they would by themselves. When the
// server has gone, the procedure is called on the thread that uses the display. It must not return.
void keepProgramAlive(void (*whenServerHasGone)());
