// Compressed images that go through a port's drawing procedures as pixel maps.
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/picture_opcodes/pixel_drawing.h"

// The image takes the place of what only pixels need:
//
// packSize                 the description
// hRes, vRes               the progress procedure and its reference constant
// pixelFormat, components  the data procedure and its reference constant
// extension                the size of the buffer
OSErr SetCompressedPixMapInfo(PixMap* map, ImageDescriptionHandle description, const void* data,
                              std::int32_t bufferSize, const ICMDataProcRecord* dataProc,
                              const ICMProgressProcRecord* progress) {
  InitCodecManager();
  if (!map || !data || !isImageDescription(description)) return paramErr;
  const ImageDescription& image = **description;
  map->baseAddr = const_cast<Ptr>(static_cast<const char*>(data));
  map->rowBytes = static_cast<std::int16_t>(pixelMapMark);
  map->bounds = {0, 0, image.height, image.width};
  map->packType = compressedPixels;
  map->packSize = description;
  map->hRes = progress ? Word(progress->procedure) : Word();
  map->vRes = progress ? progress->refCon : Word();
  map->pixelType = 0;
  map->pixelSize = image.depth;
  map->components = dataProc ? dataProc->refCon : Word();
  map->pixelFormat = dataProc ? Word(dataProc->procedure) : Word();
  map->colorTable = nullptr;
  map->extension = Word(bufferSize).to<Handle>();
  return noErr;
}

OSErr GetCompressedPixMapInfo(const PixMap* map, ImageDescriptionHandle* description, Ptr* data,
                              std::int32_t* bufferSize, ICMDataProcRecord* dataProc,
                              ICMProgressProcRecord* progress) {
  InitCodecManager();
  // A bitmap ends before the pack type.
  if (!map || !(map->rowBytes & pixelMapMark) || map->packType != compressedPixels) return paramErr;
  if (description) *description = map->packSize.to<ImageDescriptionHandle>();
  if (data) *data = map->baseAddr;
  if (bufferSize) *bufferSize = Word(map->extension).to<std::int32_t>();
  if (dataProc) *dataProc = {map->pixelFormat.to<ICMDataUPP>(), map->components};
  if (progress) *progress = {map->hRes.to<ICMProgressUPP>(), map->vRes};
  return noErr;
}

bool ImageInRecord::read(const PixMap& map) {
  Ptr bytes;
  if (GetCompressedPixMapInfo(&map, &description, &bytes, &bufferSize, &loading, &progress) != noErr)
    return false;
  data = bytes;
  dataProc = loading.procedure ? &loading : nullptr;
  return true;
}
