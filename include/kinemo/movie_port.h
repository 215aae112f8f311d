// Where a movie draws: a port, with the device whose colours it has.
#pragma once

#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "kinemo/types.h"

extern "C" {

// A movie begins with the port that is current when it is made. NULL takes the port that is current now. The
// movie erases with the port's colours and background pattern of this moment. The port stays the client's,
// and must live as long as the movie draws into it.
void SetMovieGWorld(Movie movie, CGrafPtr port, GDHandle device);
// Either address may be NULL.
void GetMovieGWorld(Movie movie, CGrafPtr* port, GDHandle* device);

}  // extern "C"
