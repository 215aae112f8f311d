#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/drawing_hooks.h"
#include "imagecodec/graphics_importers.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/errors.h"

// Compressed images in pixel maps and pictures are not drawn yet.
void PrivateStdPix(const PixMap*, const Rect*, const MatrixRecord*, std::int16_t, RgnHandle, const PixMap*,
                   const Rect*, std::int16_t) {}
void CodecOpcode(const Rect*, const Rect*, std::uint16_t) {}

OSErr KMNewGWorld(GWorldPtr* world, OSType depth, const Rect* bounds, CTabHandle colors, GDHandle device,
                  std::uint32_t flags) {
  return NewGWorld(world, static_cast<std::int16_t>(depth), bounds, colors, device, flags);
}

std::int32_t KMGetPixMapHandleRowBytes(PixMapHandle map) { return (*map)->rowBytes & 0x3FFF; }

OSErr MakeImageDescriptionForPixMap(PixMapHandle, ImageDescriptionHandle* description) {
  *description = reinterpret_cast<ImageDescriptionHandle>(QRMemNewHandleClear(sizeof(ImageDescription)));
  return *description ? noErr : memFullErr;
}

OSErr GetGraphicsImporterForDataRefWithFlags(Handle, OSType, ComponentInstance* importer, std::uint32_t) {
  *importer = nullptr;
  return noHandlerFound;
}
