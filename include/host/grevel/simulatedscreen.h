// The screens of this host: memory. At first there is one, 1024 x 768 pixels at depth 32. Tests arrange the
// screens that they need, and look at what was drawn.
#pragma once

#include "host/grevel/devices.h"
#include "host/types.h"

struct ScreenSetup {
  Rect rect;           // global; the main screen's begins at (0, 0)
  std::int16_t depth;  // 1 to 32, or 33, 34, 36 and 40 for greys
};

// Replaces all screens; the first is the main one. Devices stay where a screen of the same place in the list
// was before, the desktop becomes the new screens, and all pixels are white. paramErr for no screen, one
// without pixels or an unknown depth: then nothing changes.
OSErr ConfigureScreens(const ScreenSetup* screens, std::int32_t count);

// Gives one screen another form. Ports on it draw into the new pixels.
OSErr SetScreenMode(GDHandle screen, std::int16_t width, std::int16_t height, std::int16_t depth);

// A port on the screen whose (0, 0) is the corner of the global rectangle, and which shows only that. NULL
// when memory is short. DisposePort ends it.
CGrafPtr NewScreenPort(const Rect* global);

// The colour of a pixel, in the coordinates of the bounds. Black outside.
void GetPixel(const PixMap* map, std::int16_t h, std::int16_t v, RGBColor* color);

// Writes the pixels as a binary PPM file, 8 bits for each channel.
OSErr SavePixMap(const PixMap* map, const char* path);
