// What the display's thread asks about the screen saver.
#pragma once

// Whether it has to wait now.
bool isScreenSaverHeld();
