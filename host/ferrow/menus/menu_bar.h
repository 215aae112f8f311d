// The menu bar as the windows see it.
#pragma once

#include "host/types.h"

// Its place, global; empty while it is hidden, and on a desktop: there each document window has a strip over
// its content, as long as there are menus.
Rect menuBarRect();
bool hasMenuStrip(const struct OpaqueWindow& window);
void drawMenuStrip(const OpaqueWindow& window);

// The bar appears when the first window does, or the first menu, and is drawn when its pixels are lost.
void drawMenuBarIfNeeded();
void menuBarWasLost();

// MenuSelect by a key: it begins with the first menu of the window's bar, or of the one that all have.
std::int32_t selectFromBarOf(const struct OpaqueWindow* window);
