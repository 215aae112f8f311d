// Offscreen worlds and pixel maps inside the library, and regions that are mapped like pictures.
#pragma once

#include "host/grevel/regions.h"
#include "host/matrix.h"
#include "kinemo/offscreen_worlds.h"

// A world for bands of an image: as many rows of the wanted height as fit into the memory that a band may
// take, in whole steps, and never fewer than the minimum. Keeps the world that is there already when it has
// this format, size and colour table, otherwise disposes of it. -108 when none can be made.
struct BandWorld {
  std::int32_t width, height;
  std::int32_t minimumHeight, heightStep;
  OSType pixelFormat;
  CTabHandle colors;
  GDHandle device;
  std::uint32_t flags;
  bool mayBeLarger;
};
OSErr GetNewGWorld(GWorldPtr* world, const BandWorld& wanted);

// Fills in a copy of the record for a codec, with the plain address of its pixels, which are locked. The
// answer gives them back their state afterwards; it is -1 when there is none to give back.
std::int32_t CleanUpPixMap(PixMap* copy, PixMapHandle map);
void DoSetPixelsState(PixMapHandle map, std::int32_t state);

// Maps the region in place.
OSErr TransformRgn(const MatrixRecord* matrix, RgnHandle region);
