// What every thread has of its own.
#pragma once

#include "host/grevel/ports.h"

struct PicturePlayer;

struct ThreadState {
  CGrafPtr port;
  GDHandle device;
  OSErr error;
  PicturePlayer* player;  // the picture that is being played, NULL outside DrawPicture
};

// Makes the thread's starting port when it is the first question.
ThreadState& threadState();
inline CGrafPtr currentPort() { return threadState().port; }

// The port that the thread began with, and goes back to.
CGrafPtr startingPort();

// For a port or a device that is about to be disposed of: it is no longer the thread's current one.
void leave(CGrafPtr port);
void leave(GDHandle device);

// Leaves the result of a call that can fail, by the rules of errors.h.
OSErr setDrawingError(OSErr error);
// For withoutExceptions.
inline void tellShortMemory() { setDrawingError(memFullErr); }
