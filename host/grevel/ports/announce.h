// Telling the port's notifications that Grevel is about to draw.
#pragma once

#include "host/grevel/port.h"

// Called with the pixels that are going to change, in the port's coordinates and after clipping, while the
// port is the current one. Callers look for `port.notifications` first. The procedures may draw: whatever was
// worked out from the port before must be worked out again.
void announceDrawing(GrevelPort& port, const SpanList& pixels);
