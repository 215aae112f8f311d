// The watch over what others draw where a movie plays, see movie_threads.h.
#pragma once

#include "host/grevel/notifications.h"
#include "host/grevel/ports.h"
#include "kinemo/types.h"

struct StompWatch {
  CGrafPtr port;
  DrawingNotification notification;
};
