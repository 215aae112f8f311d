// What one image is: how it is compressed, how large it is, and its colours.
#pragma once

#include "host/grevel/pixels.h"
#include "host/mirel/object.h"
#include "host/types.h"

// As it lies in sample descriptions, pictures and handles. A colour table follows when `colorTableID` is 0,
// then extensions, which are atoms.
struct ImageDescription {
  Big<std::int32_t> size;  // of all, in bytes
  Big<OSType> codec;       // 'raw ' for pixels of Grevel's own depths
  std::uint8_t reserved[6];
  Big<std::int16_t> dataRefIndex;
  Big<std::int16_t> version, revision;  // of the codec
  Big<OSType> vendor;
  Big<std::uint32_t> temporalQuality, spatialQuality;  // up to 0x400: lossless
  Big<std::int16_t> width, height;
  Big<Fixed> hRes, vRes;       // dots an inch
  Big<std::int32_t> dataSize;  // 0 when unknown
  Big<std::int16_t> frameCount;
  std::uint8_t name[32];           // of the codec; length byte first
  Big<std::int16_t> depth;         // bits a pixel; 33, 34, 36 and 40 for greys
  Big<std::int16_t> colorTableID;  // that of a standard table; -1: the usual one of the depth
};
static_assert(sizeof(ImageDescription) == 86 && alignof(ImageDescription) == 1);
using ImageDescriptionHandle = ImageDescription**;

extern "C" {

// --- Making descriptions. The caller disposes of the handle, which is NULL after an error.

// Of the pixels of a pixel map, as uncompressed data. emptyImage when its bounds are empty.
OSErr MakeImageDescriptionForPixMap(PixMapHandle map, ImageDescriptionHandle* description);
// Of an effect without sources.
OSErr MakeImageDescriptionForEffect(OSType effect, ImageDescriptionHandle* description);

// --- Extensions: what else is known of the image, in atoms of a type each. There may be several of a type;
// an index counts from 1. Type 0 stands for every type. noSuchExtension: there is no such extension.

// Adds a copy of the data behind all others.
OSErr AddImageDescriptionExtension(ImageDescriptionHandle description, Handle data, OSType type);
// A new copy of an extension's data.
OSErr GetImageDescriptionExtension(ImageDescriptionHandle description, Handle* data, OSType type,
                                   std::int32_t index);
// The same for an extension of type 'uuid', whose data begins with the identifier.
OSErr GetUUIDImageDescriptionExtension(ImageDescriptionHandle description, Handle* data, MRUUIDRef uuid);
OSErr RemoveImageDescriptionExtension(ImageDescriptionHandle description, OSType type, std::int32_t index);
OSErr CountImageDescriptionExtensionType(ImageDescriptionHandle description, OSType type,
                                         std::int32_t* count);
// The types that there are, one at a time: begin with 0, and end when 0 comes back.
OSErr GetNextImageDescriptionExtensionType(ImageDescriptionHandle description, OSType* type);

// --- Colours

// The gamma that the pixel values are encoded with; 0 is stored as not stated, which reads as
// noSuchExtension.
OSErr GetImageDescriptionGammaLevel(ImageDescriptionHandle description, Fixed* gamma);
// paramErr when the description states more than one.
OSErr SetImageDescriptionGammaLevel(ImageDescriptionHandle description, Fixed gamma);

// A new copy of the image's colour table, or of the usual one of its depth.
OSErr GetImageDescriptionCTable(ImageDescriptionHandle description, CTabHandle* colors);
// A standard table is noted by its number, any other is copied into the description. NULL: the usual one.
OSErr SetImageDescriptionCTable(ImageDescriptionHandle description, CTabHandle colors);

}  // extern "C"
