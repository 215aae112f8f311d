// Sending a movie's AC-3 sound to a device that decodes it.
#pragma once

#include "movie/records.h"

// Sets one of the movie properties 'ac3p', 'ac3m', 'ac3l', 'ac3d' and 'AC3E' of class 'audi'.
OSErr setAC3Property(Movie movie, OSType property, const void* value);
