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

// Leaves the result of a call that can fail, by the rules of errors.h.
OSErr setDrawingError(OSErr error);
