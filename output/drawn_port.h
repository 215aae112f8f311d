// Where a movie has drawn: only there something of it can be left to erase.
#pragma once

#include "kinemo/types.h"

void noteDrawnPort(Movie movie);
bool hasDrawnInItsPort(Movie movie);
