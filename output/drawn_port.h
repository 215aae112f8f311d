// Where a movie has drawn: only there something of it can be left to erase.
#pragma once

#include "kinemo/types.h"

void noteDrawnPort(Movie movie);
bool hasDrawnInItsPort(Movie movie);

// What was drawn between the tracks has gone too when the movie must be drawn again.
void redrawBoxWithMovie(Movie movie);

// Each thread has a port of its own, into which a movie draws that was given no other one. That port stays behind
// when the movie comes to the calling thread: there it begins anew with the port that is current.
void takePortOfThread(Movie movie);
