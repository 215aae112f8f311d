// The menu bar as the windows see it.
#pragma once

#include "host/types.h"

// Its place, global; empty while it is hidden.
Rect menuBarRect();

// The bar appears when the first window does, or the first menu, and is drawn when its pixels are lost.
void drawMenuBarIfNeeded();
void menuBarWasLost();
