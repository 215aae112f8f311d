// Making image descriptions.
#include <cstring>
#include <utility>

#include "host/memory.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/extensions.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_formats.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// Fixed has 16 bits of fraction, so this is 72.0, or 0x00480000.
constexpr Fixed dotsAnInch = 72 << 16;

// The handle comes zeroed, so only fields whose neutral value is not 0 are set here.
OSErr newDescription(ImageDescriptionHandle* description) {
  OSErr error = noErr;
  *description =
      reinterpret_cast<ImageDescriptionHandle>(QRMemNewHandleClear(sizeof(ImageDescription), &error));
  if (!*description) return error;
  ImageDescription& image = ***description;
  image.size = static_cast<std::int32_t>(sizeof image);
  // An ID of 0 would say that a colour table follows the head, and extensionStart would then look
  // for one.
  image.colorTableID = -1;
  return noErr;
}

// Hands the description on when it is complete, and disposes of it otherwise.
OSErr finish(OSErr error, ImageDescriptionHandle* description) {
  // The caller's handle becomes null as it is disposed of, so a failed call leaves no dangling
  // handle behind.
  if (error != noErr) QRMemDisposeHandle(reinterpret_cast<Handle>(std::exchange(*description, nullptr)));
  return error;
}

bool isPacked(OSType pixelFormat) {
  ICMPixelFormatInfo info{sizeof info};
  // A format that is not known counts as not packed, so it gets no row length.
  return ICMGetPixelFormatInfo(pixelFormat, &info) == noErr && (info.flags & pixelFormatPlanes) == 0;
}

OSErr describe(PixMapHandle map, ImageDescriptionHandle description) {
  const PixMap& pixels = **map;
  const std::int32_t width = pixels.bounds.right - pixels.bounds.left;
  const std::int32_t height = pixels.bounds.bottom - pixels.bounds.top;
  if (width == 0 || height == 0) return emptyImage;
  const auto format = pixels.pixelFormat.to<OSType>();
  // A format above 0xFFFFFF has something in its top byte and is taken as a four-character code,
  // which serves as the codec. A smaller one, such as 32, becomes 'raw ' with the depth of the
  // pixel map.
  const bool isCode = format > 0xFFFFFF;
  std::int32_t rowBytes = KMGetPixMapHandleRowBytes(map);
  ImageDescription& image = **description;
  image.codec = isCode ? format : 'raw ';
  image.depth = isCode ? KMGetPixelFormatDepthForImageDescription(format) : pixels.pixelSize;
  constexpr std::uint32_t normalQuality = 0x200;
  image.spatialQuality = normalQuality;
  image.width = static_cast<std::int16_t>(width);
  image.height = static_cast<std::int16_t>(height);
  image.hRes = pixels.hRes.to<Fixed>();
  image.vRes = pixels.vRes.to<Fixed>();
  // Counts whole rows with their padding: 480 rows of 2560 bytes make 1228800.
  image.dataSize = static_cast<std::int32_t>(std::int64_t{height} * rowBytes);
  // From here on the calls may resize the description and move it, so image must not be used after
  // this line.
  if (const OSErr error = SetImageDescriptionCTable(description, pixels.colorTable)) return error;
  // A level of 0 means that none is set, and no extension is written.
  if (const Fixed gamma = KMGetPixMapHandleGammaLevel(map)) {
    if (const OSErr error = SetImageDescriptionGammaLevel(description, gamma)) return error;
  }
  if (isPacked(format)) {
    // The answer is not looked at: without this property the description still counts as complete.
    ICMImageDescriptionSetProperty(description, 'idsc', 'rowb', sizeof rowBytes, &rowBytes);
  }
  return noErr;
}

}  // namespace

OSErr MakeImageDescriptionForPixMap(PixMapHandle map, ImageDescriptionHandle* description) {
  InitCodecManager();
  if (description) *description = nullptr;
  if (!map || !*map || !description) return paramErr;
  const OSErr error = newDescription(description);
  // finish is only for a description that exists. When newDescription fails there is nothing to
  // dispose of.
  return error == noErr ? finish(describe(map, *description), description) : error;
}

OSErr MakeImageDescriptionForEffect(OSType effect, ImageDescriptionHandle* description) {
  InitCodecManager();
  if (!description) return paramErr;
  if (const OSErr error = newDescription(description)) return error;
  ImageDescription& image = ***description;
  image.codec = effect;
  image.hRes = image.vRes = dotsAnInch;
  image.depth = 24;
  image.frameCount = 1;
  // The literal becomes a string_view of four characters, so its closing zero byte is not stored.
  return finish(addExtension(*description, 'idfm', "fxat"), description);
}

OSErr FillImageDescriptor(const CompressedFormat& format, const CodecInfo& compressor, std::int16_t width,
                          std::int16_t height, Fixed hRes, Fixed vRes, ImageDescriptionHandle description) {
  // Cuts the handle to the bare head, or lengthens it, so a colour table or extensions from
  // earlier use are gone. The reference is taken only afterwards, because resizing may move the
  // block.
  const OSErr error = QRMemSetHandleSize(reinterpret_cast<Handle>(description), sizeof(ImageDescription));
  if (error != noErr) return error;
  ImageDescription& image = **description;
  image = {};
  image.size = static_cast<std::int32_t>(sizeof image);
  image.codec = format.codec;
  image.version = compressor.version;
  image.revision = compressor.revision;
  image.vendor = compressor.vendor;
  image.temporalQuality = format.temporalQuality;
  image.spatialQuality = format.spatialQuality;
  image.width = width;
  image.height = height;
  image.hRes = hRes;
  image.vRes = vRes;
  image.frameCount = 1;
  // Copies the whole field, length byte included, so typeName has to be at least as large as name.
  std::memcpy(image.name, compressor.typeName, sizeof image.name);
  image.depth = format.depth;
  // The head was just cleared, and an ID left at 0 would announce a colour table that is not
  // there.
  image.colorTableID = -1;
  return noErr;
}
