// Small services for handles: comparing and copying their bytes, handles that begin with a type, and regions
// in a form that can be stored.
#pragma once

#include "host/grevel/regions.h"
#include "host/types.h"

extern "C" {

bool EqualHandles(Handle a, Handle b);
// For handles that begin with their own size, such as sample descriptions: compares that many bytes. Handles
// that are shorter than they say are unequal.
bool SizedDataHEqual(Handle a, Handle b);
// Gives the second handle the size and the bytes of the first.
OSErr CopyHandleData(Handle from, Handle to);

// A new handle of zeroes that begins with a four-character type, of at least 4 bytes; NULL when memory is
// short.
Handle NewTypedHandleClear(Size size, OSType type);
// The same with the error, which may be NULL. The first form only sets the type.
Handle KMNewTypedHandle(Size size, OSType type, OSErr* error);
Handle KMNewTypedHandleClear(Size size, OSType type, OSErr* error);

// A region as bytes in a new handle, and back. NULL when memory is short, and for bytes that are no region.
Handle KMNewRegionForStorage(RgnHandle region);
RgnHandle KMNewRegionFromStorage(Handle storage);

}  // extern "C"
