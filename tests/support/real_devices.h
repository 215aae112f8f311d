// The code that talks to a real display and sound card, in a test. SDL has drivers of its own that need
// neither.
#pragma once

// From now on this process uses what the environment names, for example SDL_VIDEODRIVER=dummy. Call it first.
// False: that code was not built, as with sanitizers.
bool useRealDevices();
