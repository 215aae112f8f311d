/*
 * Draws no overlays: the call returns at once for every port.
 */
#include "imagesequence/screen_access.h"

void drawOverlaysForPort(CGrafPtr) {}
