// Starting parts of SDL.
#pragma once

#include <SDL.h>

// SDL_INIT_VIDEO or SDL_INIT_AUDIO, each once. SDL leaves the process's signals and the screen saver alone.
// Parts may be started by different threads.
bool startPart(Uint32 part);
