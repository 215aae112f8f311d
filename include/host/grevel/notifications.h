// Drawing notifications: a procedure that is called when somebody is about to draw in a part of a port.
#pragma once

#include <cstdint>

#include "host/grevel/ports.h"
#include "host/types.h"

// A number in pointer clothing. One that is no longer registered does no harm.
using DrawingNotification = struct OpaqueDrawingNotification*;

enum : std::uint32_t {
  drawnByGrevel = 0,  // the kind of everything that Grevel itself draws
};

// Gets the port, the local rectangle around all that is about to change, the kind of drawing and the
// reference. None of the pixels has changed yet. When Grevel draws, the port is current, with the clip and
// the visible region of the drawing. The procedure may draw, also into this port, and may move, add and
// remove notifications, its own too. It is not called again while it runs.
using DrawingNotificationProcedure = void (*)(CGrafPtr port, const Rect* rect, std::uint32_t kind,
                                              Word reference);

// Watches a local rectangle of the port. It stays with its pixels when the port's origin moves. Any rectangle
// is legal, one outside the port never fires. `flags` is 0. The notification ends with its port. NULL when
// memory is short.
DrawingNotification RegisterDrawingNotification(CGrafPtr port, const Rect* rect,
                                                DrawingNotificationProcedure procedure, std::uint32_t flags,
                                                Word reference);
void SetDrawingNotificationRect(DrawingNotification notification, const Rect* rect);
void UnregisterDrawingNotification(DrawingNotification notification);

// Calls those whose rectangle meets this one, for whoever changes the port's pixels in other ways.
void CallDrawingNotifications(CGrafPtr port, const Rect* rect, std::uint32_t kind);
