/*
 * Builds the description by which the next codec reads what the previous one wrote, from the pixel
 * format and size of that image and a few facts kept from the chain's source.
 */
#include "imagesequence/chain/stage_description.h"

#include "imagecodec/extensions.h"
#include "imagecodec/pixel_formats.h"
#include "kinemo/errors.h"

OSErr describeStage(const StageImage& image, OwnedHandle* out) {
  // Width and height are stored in 16 signed bits, hence the limit of 0x7FFF.
  if (image.width < 1 || image.height < 1 || image.width > 0x7FFF || image.height > 0x7FFF)
    return damagedFrame;
  out->reset(QRMemNewHandleClear(sizeof(ImageDescription)));
  if (!*out) return memFullErr;
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{*out});
  const ImageDescription& source = **image.source;
  ImageDescription& stage = **description;
  stage.size = static_cast<std::int32_t>(sizeof stage);
  // A plain depth travels as 'raw ' with the depth noted below, so 32 gives 'raw ' and 32. Any
  // other format is its own codec type, with depth 0.
  stage.codec = isDepth(image.format) ? OSType{'raw '} : image.format;
  stage.spatialQuality = 0x200;
  stage.width = static_cast<std::int16_t>(image.width);
  stage.height = static_cast<std::int16_t>(image.height);
  stage.hRes = +source.hRes;
  stage.vRes = +source.vRes;
  stage.frameCount = 1;
  stage.depth = isDepth(image.format) ? static_cast<std::int16_t>(image.format) : std::int16_t{0};
  stage.colorTableID = -1;
  if (image.colors) {
    if (const OSErr error = SetImageDescriptionCTable(description, image.colors)) return error;
  }
  for (const OSType kept : {OSType{'colr'}, OSType{'fiel'}}) {
    const auto bytes = extensionData(image.source, kept);
    if (const OSErr error = bytes ? addExtension(description, kept, *bytes) : OSErr{noErr}) return error;
  }
  return noErr;
}
