// Where the tracks of other programs' films are shown.
#pragma once

#include "kinemo/kinemo.h"

// Pictures whose pixels are not square get the size in which they look right, unless the file has one. Text
// without a size goes into the lower part of the picture, in front of it.
void layOutTracks(Movie movie);
