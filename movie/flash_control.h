// Whether Flash tracks of a movie may reach the network.
#pragma once

#include "movie/records.h"

// Around the opening of a movie: the first notes that it goes on, the second settles what was found.
OSErr initializeFlashSecurityControlState(Movie movie);
OSErr updateFlashSecurityControlState(Movie movie, bool isFromWeb);
