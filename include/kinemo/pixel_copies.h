// Copying pixels through codecs, and the geometry of that.
#pragma once

#include "host/grevel/regions.h"
#include "host/grevel/transfer.h"
#include "host/matrix.h"

extern "C" {

// Copies like CopyBits, faster where a codec can do it. 0x80 in the mode allows lower accuracy. Always 0;
// GVError says whether the pixels were copied.
OSErr CodecCopyBits(const BitMap* from, const BitMap* to, const Rect* fromRect, const Rect* toRect,
                    std::int16_t mode, RgnHandle mask);

// Maps a region in place, by any matrix. paramErr when the result does not fit.
OSErr TransformRgn(const MatrixRecord* matrix, RgnHandle region);

// The matrix that maps four corners onto four others.
OSErr QuadToQuadMatrix(const FixedPoint* from, const FixedPoint* to, MatrixRecord* matrix);

}  // extern "C"
