// Offscreen worlds in every pixel format.
#include <algorithm>
#include <iterator>
#include <utility>

#include "host/grevel/devices.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/replacing_worlds.h"
#include "host/memory.h"
#include "host/pixel_formats.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"

namespace {

// The depth that Grevel has for a depth in greys, with the colour table that makes the difference.
class PlainDepth {
 public:
  PlainDepth(OSType format, CTabHandle colors) : format_(format), colors_(colors) {
    if (format != 34 && format != 36 && format != 40) return;
    // 34, 36 and 40 become 2, 4 and 8.
    format_ = format - 32;
    // Colours from the caller take the place of the greys.
    if (colors) return;
    colors_ = GetCTable(static_cast<std::int16_t>(format));
    // The greys last as long as this object, so it must outlive each use of colors().
    greys_.reset(reinterpret_cast<Handle>(colors_));
  }

  OSType format() const { return format_; }
  CTabHandle colors() const { return colors_; }

 private:
  OSType format_;
  CTabHandle colors_;
  OwnedHandle greys_;
};

std::int64_t widthOf(const Rect& r) { return std::int64_t{r.right} - r.left; }
std::int64_t heightOf(const Rect& r) { return std::int64_t{r.bottom} - r.top; }

// Rows are padded to 32 bytes.
std::int64_t paddedBytes(std::int64_t bits) { return (bits + 255) / 256 * 32; }

// How the pixels of a format are laid out in one block.
struct Layout {
  std::int64_t rowBytes = 0;
  PlaneRecord planes[15];
  std::size_t planeCount = 0;  // 0: the pixels are packed, and there are no records
};

OSErr layOutPacked(OSType format, const ICMPixelFormatInfo& info, const Rect& bounds, Layout* layout) {
  const std::int64_t width = widthOf(bounds);
  const PixelFormat* const known = findPixelFormat(format);
  // A format that isn't in the table of known ones must at least state how many bits a pixel has.
  if (!known && info.bitsPerPixel[0] <= 0) return depthErr;
  const auto bytes =
      known ? static_cast<std::int64_t>(known->storedRowBytes(static_cast<std::size_t>(width))) : 0;
  // A row of 100 pixels of 32 bits has 3200 bits, which are padded to 416 bytes.
  layout->rowBytes = paddedBytes(known ? 8 * bytes : info.bitsPerPixel[0] * width);
  return noErr;
}

OSErr layOutPlanes(const ICMPixelFormatInfo& info, const Rect& bounds, Layout* layout) {
  constexpr std::size_t planesInInfo = std::size(ICMPixelFormatInfo{}.bitsPerPixel);
  layout->planeCount = info.flags & pixelFormatPlanes;
  if (layout->planeCount > planesInInfo) return depthErr;
  // The plane records stand at the start of the block, so the first plane begins behind them at a
  // multiple of 16.
  std::int64_t offset = (static_cast<std::int64_t>(layout->planeCount * sizeof(PlaneRecord)) + 15) / 16 * 16;
  for (std::size_t i = 0; i < layout->planeCount; ++i) {
    // A subsampling of 0 counts as 1, which also keeps it from being a divisor.
    const std::int64_t h = std::max<std::int64_t>(info.horizontalSubsampling[i], 1);
    const std::int64_t v = std::max<std::int64_t>(info.verticalSubsampling[i], 1);
    // Rounded up so that the last odd column or row has its sample: 5 pixels at a subsampling of 2
    // need 3 columns.
    const std::int64_t columns = (widthOf(bounds) + h - 1) / h, rows = (heightOf(bounds) + v - 1) / v;
    if (info.bitsPerPixel[i] < 0) return depthErr;
    // An odd number of 16 bytes keeps the rows of a plane apart in the processor's cache.
    const std::int64_t rowBytes = paddedBytes(info.bitsPerPixel[i] * columns) | 16;
    // Checked before the offset is narrowed to 32 bits. The end of the last plane is covered by
    // newWorldOfCode's check of the whole size.
    if (offset > INT32_MAX) return memFullErr;
    layout->planes[i] = {static_cast<std::int32_t>(offset), static_cast<std::int32_t>(rowBytes)};
    offset += rows * rowBytes;
  }
  // An average, so that rowBytes times the height covers all planes: 552992 bytes in 480 rows give
  // 1153, rounded up to 1156. The height can't be 0, because KMNewGWorld refuses empty bounds.
  layout->rowBytes = ((offset + heightOf(bounds) - 1) / heightOf(bounds) + 3) / 4 * 4;
  return noErr;
}

// Changes the world's record of its pixels, and that of the device which came with it.
template <typename Change>
OSErr changePixelMaps(GWorldPtr world, std::uint32_t flags, Change change) {
  OSErr error = change(**GetPortPixMap(world));
  PortChanged(world);
  // With noNewDevice the world brought no device of its own, so the one it uses must not be
  // changed.
  if (error != noErr || flags & noNewDevice) return error;
  const GDHandle device = GetGWorldDevice(world);
  error = change(**(**device).pixMap);
  DeviceChanged(device);
  return error;
}

// Makes a world of one pixel into one over these pixels.
OSErr takePixels(GWorldPtr world, OSType format, std::int16_t pixelSize, const Rect& bounds,
                 std::uint32_t flags, void* pixels, std::int32_t rowBytes) {
  // Allocated before anything is changed, so that a failure here leaves the world intact.
  OwnedRgn visible(NewRgn());
  if (!visible) return paramErr;
  // The world of one pixel keeps its pixels in a handle. It has to be noted now, since the change
  // overwrites baseAddr.
  const auto own = reinterpret_cast<Handle>((**GetPortPixMap(world)).baseAddr);
  const OSErr error = changePixelMaps(world, flags, [&](PixMap& map) {
    map.baseAddr = static_cast<Ptr>(pixels);
    // Marks baseAddr as a plain pointer. newWorldOfCode sets pixelsInHandle instead once it puts
    // in a handle.
    map.version = 0;
    map.bounds = bounds;
    map.pixelFormat = format;
    map.pixelSize = pixelSize;
    return KMSetPixMapPtrRowBytes(&map, rowBytes);
  });
  // Freed even if the row bytes were refused, because by then the map no longer refers to it.
  QRMemDisposeHandle(own);
  if (error != noErr) return paramErr;
  // The visible region, the port's bounds and the device's rectangle are still those of one pixel
  // and must follow the map.
  RectRgn(visible.get(), &bounds);
  SetPortVisRgn(world, visible.get());
  SetPortBounds(world, &bounds);
  if (!(flags & noNewDevice)) (**GetGWorldDevice(world)).rect = bounds;
  return noErr;
}

void stateGamma(PixMapHandle map, OSType format, const Rect& bounds) {
  const auto width = static_cast<std::int32_t>(widthOf(bounds));
  const auto height = static_cast<std::int32_t>(heightOf(bounds));
  const Fixed gamma = KMGetPixelFormatGammaLevelForDimensions(format, width, height);
  // No gamma is known for the format, so the map keeps what it has.
  if (gamma == 0) return;
  KMSetPixMapHandleGammaLevel(map, gamma);
  KMSetPixMapHandleRequestedGammaLevel(map, gamma);
}

OSErr newWorldOfCode(GWorldPtr* world, OSType format, const Rect& bounds, CTabHandle colors, GDHandle device,
                     std::uint32_t flags) {
  ICMPixelFormatInfo info{sizeof info};
  if (const OSErr error = ICMGetPixelFormatInfo(format, &info)) return error;
  Layout layout;
  // A single plane needs no records and is laid out like packed pixels.
  const bool isPacked = (info.flags & pixelFormatPlanes) < 2;
  OSErr error = isPacked ? layOutPacked(format, info, bounds, &layout) : layOutPlanes(info, bounds, &layout);
  if (error != noErr) return error;
  const std::int64_t size = layout.rowBytes * heightOf(bounds);
  // The size is worked out in 64 bits, so one that is too large shows up here instead of wrapping
  // around.
  if (size > INT32_MAX) return memFullErr;
  OwnedHandle pixels(QRMemNewHandle(static_cast<Size>(size), &error));
  if (!pixels) return error;
  // For packed pixels the count is 0 and nothing is copied.
  std::copy_n(layout.planes, layout.planeCount, reinterpret_cast<PlaneRecord*>(*Handle{pixels}));
  // Here the world gets the address of the pixels, not their handle. If this fails, the
  // OwnedHandle still frees them.
  error = KMNewGWorldFromPtr(world, format, &bounds, colors, device, flags, *Handle{pixels},
                             static_cast<std::int32_t>(layout.rowBytes));
  if (error != noErr) return error;
  // From here on the pixels belong to the world, whose maps must now hold the handle and say so in
  // their version.
  const Handle owned = pixels.release();
  return changePixelMaps(*world, flags, [&](PixMap& map) {
    map.baseAddr = reinterpret_cast<Ptr>(owned);
    map.version = pixelsInHandle;
    return noErr;
  });
}

}  // namespace

OSErr KMNewGWorld(GWorldPtr* world, OSType pixelFormat, const Rect* bounds, CTabHandle colors,
                  GDHandle device, std::uint32_t flags) {
  InitCodecManager();
  if (!world) return paramErr;
  *world = nullptr;
  // Empty bounds must stop here, for layOutPlanes divides by the height.
  if (!bounds || EmptyRect(bounds)) return paramErr;
  // Which of two kinds of memory to try first. There is only one kind, but asking for both is an error.
  constexpr std::uint32_t memoryOrder = 0x3000;
  // Noted before the bits are removed, because the error is reported only for Grevel's own depths.
  const bool hasBothOrders = (flags & memoryOrder) == memoryOrder;
  flags &= ~memoryOrder;
  const PlainDepth plain(pixelFormat, colors);
  // Formats that Grevel lacks get a block laid out here, and the unchanged format goes with them.
  if (!isGrevels(pixelFormat)) return newWorldOfCode(world, pixelFormat, *bounds, colors, device, flags);
  if (hasBothOrders) return paramErr;
  return NewGWorld(world, static_cast<std::int16_t>(plain.format()), bounds, plain.colors(), device, flags);
}

OSErr KMNewGWorldFromPtr(GWorldPtr* world, OSType pixelFormat, const Rect* bounds, CTabHandle colors,
                         GDHandle device, std::uint32_t flags, void* pixels, std::int32_t rowBytes) {
  InitCodecManager();
  if (!world) return paramErr;
  *world = nullptr;
  // The pixels stay the caller's and must last as long as the world uses them.
  if (pixelFormat == 0 || !bounds || !pixels || rowBytes <= 0) return paramErr;
  const PlainDepth plain(pixelFormat, colors);
  const std::int16_t pixelSize = KMGetPixelSize(plain.format());
  if (pixelSize == 0) return depthErr;
  constexpr Rect onePixel{0, 0, 1, 1};
  // This has to be a depth of Grevel's own. With another format KMNewGWorld would call
  // newWorldOfCode, which comes back here, without end.
  const OSType depth = isGrevels(pixelFormat) ? plain.format() : 32;
  OSErr error = KMNewGWorld(world, depth, &onePixel, plain.colors(), device, flags);
  if (error != noErr) return error;
  error = takePixels(*world, plain.format(), pixelSize, *bounds, flags, pixels, rowBytes);
  // The caller gets either a finished world or null, not one that is still half a single pixel.
  if (error != noErr) {
    DisposeGWorld(std::exchange(*world, nullptr));
    return error;
  }
  stateGamma(GetPortPixMap(*world), plain.format(), *bounds);
  return noErr;
}

OSErr KMUpdateGWorld(GWorldPtr* world, OSType pixelFormat, const Rect* bounds, CTabHandle colors,
                     GDHandle device, std::uint32_t flags) {
  InitCodecManager();
  if (!world || !IsValidPort(*world)) return paramErr;
  const PixMap& map = **GetPortPixMap(*world);
  // Grevel can change a world itself if both the old and the new format are its own.
  if (isGrevels(pixelFormat) && isGrevels(formatOf(map))) {
    return UpdateGWorld(world, static_cast<std::int16_t>(pixelFormat), bounds, colors, device, flags);
  }
  // With the same format and bounds the world is kept as it is, and the colours, device and flags
  // are not looked at.
  if (formatOf(map) == pixelFormat && bounds && map.bounds == *bounds) return noErr;
  GWorldPtr fresh = nullptr;
  const OSErr error = KMNewGWorld(&fresh, pixelFormat, bounds, colors, device, flags);
  // The fresh world is put into the old one, so the caller's pointer keeps its value.
  return error == noErr ? ReplaceGWorld(*world, fresh) : error;
}

OSErr NewImageGWorld(GWorldPtr* world, ImageDescriptionHandle description, std::uint32_t flags) {
  InitCodecManager();
  if (!world) return paramErr;
  *world = nullptr;
  if (!isImageDescription(description)) return paramErr;
  const OSType codec = (*description)->codec;
  const std::int16_t ownDepth = (*description)->depth;
  // Pixels of one of Grevel's depths may be stored under that number.
  auto depth =
      static_cast<OSType>(codec <= 40 && KMGetPixelSize(codec) ? codec : static_cast<OSType>(ownDepth));
  // 24 bits are stored in pixels of 32.
  if (depth == 24) depth = 32;
  // Greys are reduced to their plain depth, 40 to 8 for example, because the colour table comes
  // from the description below.
  if (depth > 32 && depth <= 40) depth -= 32;
  if (depth == 48) depth = 'b48r';  // 16 bits for each colour
  if (depth == 64) depth = 'b64a';
  const Rect bounds{0, 0, (*description)->height, (*description)->width};
  CTabHandle colors = nullptr;
  OSErr error = GetImageDescriptionCTable(description, &colors);
  const OwnedHandle owned(reinterpret_cast<Handle>(colors));
  // A paramErr from the colour table doesn't keep the world from being made.
  if (error != noErr && error != paramErr) return error;
  error = KMNewGWorld(world, depth, &bounds, colors, nullptr, flags);
  constexpr std::int32_t withAlpha = 4 << 16 | 8;
  // Depths of 24 and 32 both lead to pixels of 32 bits. Only a description that states 32 has
  // alpha counted as a fourth component.
  if (error == noErr && ownDepth == 32) (**GetPortPixMap(*world)).components = withAlpha;
  return error;
}
