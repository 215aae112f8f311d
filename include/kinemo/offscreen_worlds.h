// Offscreen worlds in every pixel format, and what pixel maps say beyond their record.
#pragma once

#include "host/grevel/worlds.h"
#include "kinemo/image_descriptions.h"

// Where a plane lies, counted from the first of these records.
struct PlaneRecord {
  Big<std::int32_t> offset, rowBytes;
};
static_assert(sizeof(PlaneRecord) == 8);

extern "C" {

// A new world whose pixels are not cleared. Those of host/pixel_formats.h can be drawn in like any other; what clients
// have registered besides can be read and written by codecs only (CodecCopyBits, DecompressImage).
// The planes of a format that has several lie behind one PlaneRecord each. The flags are those of NewGWorld.
// unknownPixelFormat: no such format.
OSErr KMNewGWorld(GWorldPtr* world, OSType pixelFormat, const Rect* bounds, CTabHandle colors,
                  GDHandle device, std::uint32_t flags);

// The same over pixels of the caller's own, who keeps them until the world is gone.
OSErr KMNewGWorldFromPtr(GWorldPtr* world, OSType pixelFormat, const Rect* bounds, CTabHandle colors,
                         GDHandle device, std::uint32_t flags, void* pixels, std::int32_t rowBytes);

// A world that suits an image: its size, depth and colours.
OSErr NewImageGWorld(GWorldPtr* world, ImageDescriptionHandle description, std::uint32_t flags);

// Gives a world another form, where it is not in that form already. Its pixels are not kept.
OSErr KMUpdateGWorld(GWorldPtr* world, OSType pixelFormat, const Rect* bounds, CTabHandle colors,
                     GDHandle device, std::uint32_t flags);

// The bytes from one row to the next, also when they are too many for the record's own field. 0 when they are
// not known; 0 cannot be set.
OSErr KMSetPixMapHandleRowBytes(PixMapHandle map, std::int32_t rowBytes);
OSErr KMSetPixMapPtrRowBytes(PixMap* map, std::int32_t rowBytes);
std::int32_t KMGetPixMapHandleRowBytes(PixMapHandle map);
std::int32_t KMGetPixMapPtrRowBytes(const PixMap* map);

// The gamma that the pixel values are encoded with; 0: not stated.
OSErr KMSetPixMapHandleGammaLevel(PixMapHandle map, Fixed gamma);
OSErr KMSetPixMapPtrGammaLevel(PixMap* map, Fixed gamma);
Fixed KMGetPixMapHandleGammaLevel(PixMapHandle map);
Fixed KMGetPixMapPtrGammaLevel(const PixMap* map);

// The gamma that codecs shall convert to when they draw here; 0: none.
OSErr KMSetPixMapHandleRequestedGammaLevel(PixMapHandle map, Fixed gamma);
OSErr KMSetPixMapPtrRequestedGammaLevel(PixMap* map, Fixed gamma);
Fixed KMGetPixMapHandleRequestedGammaLevel(PixMapHandle map);
Fixed KMGetPixMapPtrRequestedGammaLevel(const PixMap* map);

}  // extern "C"
