#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/graphics_importers.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/errors.h"

OSErr InitCodecManager() { return 0; }
OSErr CodecManagerVersion(std::uint32_t* version) {
  *version = 0;
  return 0;
}
void CloseCodecManager() {}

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
