// Offscreen worlds of any pixel format, and regions that are mapped like pictures.
#pragma once

#include "host/grevel/regions.h"
#include "host/grevel/worlds.h"
#include "host/matrix.h"

// A depth is a pixel format too. The device counts with the flag noNewDevice.
OSErr KMNewGWorld(GWorldPtr* world, OSType pixelFormat, const Rect* bounds, CTabHandle colors,
                  GDHandle device, std::uint32_t flags);
// Also of rows that are too long for the record's own field.
std::int32_t KMGetPixMapHandleRowBytes(PixMapHandle map);
// Maps the region in place.
OSErr TransformRgn(const MatrixRecord* matrix, RgnHandle region);
