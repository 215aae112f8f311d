// Grevel, the 2-D drawing library: everything.
#pragma once

#include "host/grevel/colors.h"
#include "host/grevel/cursor.h"
#include "host/grevel/devices.h"
#include "host/grevel/errors.h"
#include "host/grevel/geometry.h"
#include "host/grevel/notifications.h"
#include "host/grevel/pictures.h"
#include "host/grevel/pixels.h"
#include "host/grevel/ports.h"
#include "host/grevel/procedures.h"
#include "host/grevel/regions.h"
#include "host/grevel/shapes.h"
#include "host/grevel/simulatedscreen.h"
#include "host/grevel/text.h"
#include "host/grevel/transfer.h"
#include "host/grevel/worlds.h"
