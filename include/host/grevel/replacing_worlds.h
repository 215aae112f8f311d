// Giving a world another form, of whatever kind.
#pragma once

#include "host/grevel/ports.h"

// Gives a world the pixels, form and device of a fresh one, which goes. Records that callers know stay in
// place.
OSErr ReplaceGWorld(GWorldPtr world, GWorldPtr fresh);
