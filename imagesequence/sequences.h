// What other subsystems call of image sequences.
#pragma once

#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "host/matrix.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"

// Begins to decompress images into a port: the part `source` of each, NULL for all, through the matrix. The
// mask is in the port's coordinates, NULL for none.
OSErr DecompressSequenceBegin(ICMSequence* sequence, ImageDescriptionHandle description, CGrafPtr port,
                              GDHandle device, const Rect* source, const MatrixRecord* matrix,
                              std::int16_t mode, RgnHandle mask, std::uint16_t flags, std::uint32_t accuracy,
                              Word codec);
// Sets the flags that the mask selects.
OSErr SetDSequenceFlags(ICMSequence sequence, std::uint32_t flags, std::uint32_t mask);
// Only what the region leaves free is drawn from then on.
OSErr SetDSequenceMask(ICMSequence sequence, RgnHandle mask);
// Decompresses one image. The procedure and the time, for images that are to be shown later, may be NULL.
OSErr DecompressSequenceFrameWhen(ICMSequence sequence, const void* data, std::int32_t size,
                                  std::uint32_t flags, std::uint32_t* outFlags, Word completion, Word time);
OSErr CDSequenceEnd(ICMSequence sequence);

// Whether a decompressor turns pixels of one format into another, and scales them if that is wanted.
bool transferCodecAvailable(OSType source, OSType wanted, bool scaling);
