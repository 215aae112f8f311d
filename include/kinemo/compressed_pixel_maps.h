// Compressed images that are drawn like pixel maps. While a port records a picture, they are recorded as they
// are; everywhere else they are decompressed.
#pragma once

#include "host/grevel/regions.h"
#include "host/matrix.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/image_sequences.h"

// How StdPix draws.
enum PixelDrawingFlags : std::int16_t {
  drawsThroughPortsBits = 0x1,     // with the bits procedure of the port, if it has one of its own
  drawsThroughStandardBits = 0x2,  // with 0x1: also when that is the standard one
  recordsNoLegend = 0x4,           // for those who cannot decompress the image
};
// A bit of the mode: lower accuracy will do.
inline constexpr std::int16_t fastDrawing = 0x80;

extern "C" {

// Makes the record stand for a compressed image, whose description and data stay the caller's. `bufferSize`
// bytes of the data are there, 0 for all of them; the data procedure, which may be NULL, loads what is
// missing.
OSErr SetCompressedPixMapInfo(PixMap* map, ImageDescriptionHandle description, const void* data,
                              std::int32_t bufferSize, const ICMDataProcRecord* dataProc,
                              const ICMProgressProcRecord* progress);

// What was set. Any address but the first may be NULL. paramErr: this is no compressed image.
OSErr GetCompressedPixMapInfo(const PixMap* map, ImageDescriptionHandle* description, Ptr* data,
                              std::int32_t* bufferSize, ICMDataProcRecord* dataProc,
                              ICMProgressProcRecord* progress);

// Draws pixels or a compressed image in the current port: the rectangle `from` of the source, mapped by the
// matrix, within the mask, and only as far as the matte is dark. All but the first two may be NULL. GVError()
// tells of failures.
void StdPix(const PixMap* source, const Rect* from, const MatrixRecord* matrix, std::int16_t mode,
            RgnHandle mask, const PixMap* matte, const Rect* matteRect, std::int16_t flags);

}  // extern "C"
