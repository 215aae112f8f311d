// What cannot go at once, and goes with the next turn of its own thread.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// A callback that runs at once may come from the clock. The movie, track or media that it disposes of may just
// be in use on the movie's own thread. So its record is marked, and it goes there with the movie's next turn.
// False on any other thread: it goes at once.
bool leftToNextTurn(Movie movie);
bool leftToNextTurn(Track track);
bool leftToNextTurn(Media media);
// A movie that comes to another thread has that turn there.
void bringNextTurn(Movie movie);
// The same for whose time it is, on any thread.
void bringNextTurnOf(TimeBase base);
// For a movie whose thread ends: it belongs to none then. What was left to that thread's next turn goes now.
void abandonMovie(Movie movie);
// The task of that turn, which each thread has. Media hear there too of what the clock's thread has changed.
void doWhatWasLeft(KMSyncTask task);
