// The screen saver of the user's desktop.
#pragma once

#include "host/grevel/devices.h"

// For who shows something that people watch without touching anything: the screen saver waits for the next
// half minute. Nothing happens while nobody can see what is drawn in this port.
void HoldScreenSaver(CGrafPtr port);
