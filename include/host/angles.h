// Angles on the screen: whole degrees, clockwise from 0 at the top.
#pragma once

#include "host/types.h"

// Under which angle a point is seen from the middle of a rectangle, 0 to 359. In one that is not square
// angles follow it, so that 45 is always the corner.
void PtToAngle(const Rect* rect, Point point, std::int16_t* angle);

// How far a line of that angle goes to the right for each pixel down: -1 for 45. The greatest number where it
// never goes down.
Fixed SlopeFromAngle(std::int16_t angle);
