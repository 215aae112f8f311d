// What other parts of the host tell displays.
#pragma once

#include "host/displays.h"

// A display has got another mode: for those who have registered for that. Only on the main thread.
void tellOfNewMode(PVDirectDisplayID display);
