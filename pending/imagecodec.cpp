#include "host/errors.h"
#include "imagecodec/drawing_hooks.h"
#include "imagecodec/graphics_importers.h"
#include "kinemo/errors.h"

// Compressed images in pixel maps and pictures are not drawn yet.
void PrivateStdPix(const PixMap*, const Rect*, const MatrixRecord*, std::int16_t, RgnHandle, const PixMap*,
                   const Rect*, std::int16_t) {}
void CodecOpcode(const Rect*, const Rect*, std::uint16_t) {}

OSErr GetGraphicsImporterForDataRefWithFlags(Handle, OSType, ComponentInstance* importer, std::uint32_t) {
  *importer = nullptr;
  return noHandlerFound;
}
OSErr GetGraphicsImporterForFileWithFlags(const FSSpec*, ComponentInstance* importer, std::uint32_t) {
  *importer = nullptr;
  return noHandlerFound;
}
