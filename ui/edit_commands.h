// The commands of an Edit menu, for movies in controls and views.
#pragma once

#include "host/components.h"
#include "host/event_handlers.h"

// Carries the command out, or enables its menu item when the controller can do it now. eventNotHandledErr for
// all other commands and events.
[[nodiscard]] OSErr handleEditCommand(ComponentInstance controller, EventRef event);
