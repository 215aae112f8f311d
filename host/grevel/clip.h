// What of a shape shows in a port.
#pragma once

#include "host/grevel/port.h"

// Cuts the shape, in the port's coordinates, to visible region, clip and pixels, and tells the port's
// notifications about the rest. False: nothing is left, or the pen level forbids drawing.
bool prepareDrawing(GrevelPort& port, const SpanList& shape, SpanList& out);
