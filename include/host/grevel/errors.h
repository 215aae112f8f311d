// The drawing error: how the thread's last call that can fail has ended.
//
// Allocations, region arithmetic, worlds, transfers, pictures and inverse tables leave their result here, 0
// included. All other calls leave it alone, unless they should draw into pixels of a format that nobody knows. While
// a picture plays, success does not clear an error that is pending: the player stops at it and leaves it for its
// caller.
#pragma once

#include "host/errors.h"
#include "host/types.h"

OSErr GVError();
void LMSetGVErr(OSErr error);

enum : OSErr {
  regionTooLargeErr = -147,   // the region would pass 32,767 bytes
  depthErr = -157,            // no such depth
  bitmapTooLargeErr = -500,   // the region of a bitmap would pass 32,767 bytes
  pictureDamagedErr = -11005  // the picture's data cannot be read
};
