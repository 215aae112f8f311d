// Copying pixels with the decompressor for uncompressed images, which is faster than Grevel where it can do
// it, and through a chain of codecs where Grevel does not know the format.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "host/cut.h"
#include "host/grevel/cursor.h"
#include "host/grevel/devices.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "host/memory.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"
#include "imagecodec/pixels/plain_pixels.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/errors.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/single_images.h"

namespace {

// Finds a way for each copy of pixels and carries it out. CodecCopyBits hands it to the port's
// pixel procedure, to copyToScreen or straight to DoCopyBits, where copyToScreen also ends once it
// has found a single screen. DoCopyBits takes the caller's procedure, the chain of codecs, the
// codec for 'raw ' images or Grevel, which also steps in whenever the codec's way answers false. A
// Transfer carries the arguments along. Much depends on the current port and device, so these must
// be set before the masks and checks ask for them.
constexpr std::int16_t lowerAccuracy = 0x80;  // of our own, in modes

struct Transfer {
  const BitMap* from;
  const BitMap* to;
  Rect fromRect, toRect;
  std::int16_t mode;
  RgnHandle mask;

  // The mode without our flag, which others would not understand: 0xC0 becomes 0x40.
  std::int16_t plainMode() const { return static_cast<std::int16_t>(mode & ~lowerAccuracy); }
};

// The mark in rowBytes tells the two records apart. NULL stands for a bitmap of 1 bit, and callers
// must expect it.
const PixMap* asPixMap(const BitMap* bits) {
  return bits->rowBytes & pixelMapMark ? static_cast<const PixMap*>(bits) : nullptr;
}

// With pixelsInHandle the address is that of a handle, and one more step leads to the pixels. The
// answer then holds only while that block stays where it is.
Ptr pixelsOf(const PixMap& map) {
  return map.version & pixelsInHandle ? *reinterpret_cast<Handle>(map.baseAddr) : map.baseAddr;
}

// A format of 0, where only pixelSize counts, passes as well.
bool areOfADepth(const PixMap& map) { return map.pixelFormat.to<OSType>() <= 40; }

// --- Through a procedure: it gets a source whose rectangle begins at (0, 0).

void copyWith(BitsProcedure procedure, const Transfer& transfer) {
  const Rect& rect = transfer.fromRect;
  const PixMap* original = asPixMap(transfer.from);
  if (!original || (rect.left == 0 && rect.top == 0)) {
    procedure(transfer.from, &rect, &transfer.toRect, transfer.plainMode(), transfer.mask);
    return;
  }
  PixMap source = *original;
  const int left = rect.left - source.bounds.left, top = rect.top - source.bounds.top;
  // With 4 bits a pixel and left = 5 the part begins at bit 20: the address moves on by 2 bytes,
  // and the 4 bits left over make bounds.left -1, so that pixel 0 is the second one in its byte.
  const int firstBit = left * source.pixelSize;
  source.baseAddr =
      pixelsOf(*original) + std::ptrdiff_t{top} * KMGetPixMapPtrRowBytes(original) + firstBit / 8;
  // baseAddr is a plain address now, and must not be followed as a handle any more. Only the copy
  // of the record changes.
  source.version &= ~pixelsInHandle;
  const Rect atOrigin = rectOf(0, 0, rect.bottom - rect.top, rect.right - rect.left);
  source.bounds = atOrigin;
  // A row may begin within a byte.
  source.bounds.left = static_cast<std::int16_t>(-(firstBit % 8) / std::max<int>(source.pixelSize, 1));
  procedure(&source, &atOrigin, &transfer.toRect, transfer.plainMode(), transfer.mask);
}

// --- Through Grevel

void copyWithGrevel(const Transfer& transfer) {
  const PixMap *from = asPixMap(transfer.from), *to = asPixMap(transfer.to);
  const int fromDepth = from ? from->pixelSize : 1, toDepth = to ? to->pixelSize : 1;
  const Rect &a = transfer.fromRect, &b = transfer.toRect;
  const bool shrinks = b.right - b.left < a.right - a.left || b.bottom - b.top < a.bottom - a.top;
  std::int16_t mode = transfer.plainMode();
  // Nothing is gained by dithering when every colour is there.
  const bool hasColors = fromDepth <= 8 && toDepth >= fromDepth;
  // From 8 to 32 bits at the same size, dithering becomes a plain copy; from 16 bits it stays. A
  // copy that shrinks keeps it too, unless lower accuracy will do.
  if (mode == ditherMode && hasColors && (transfer.mode & lowerAccuracy || !shrinks)) mode = copyMode;
  CopyBits(transfer.from, transfer.to, &a, &b, mode, transfer.mask);
}

// --- Through the codec

bool differs(Word resolution, Word other) {
  // Resolutions have 16 bits of fraction, so this is 8 whole units: 72 and 80 pass as equal, 72
  // and 81 do not. The difference is taken in 64 bits, where it cannot overflow.
  constexpr std::int64_t most = 8 << 16;
  return std::abs(std::int64_t{resolution.to<Fixed>()} - other.to<Fixed>()) > most;
}

bool contains(const Rect& outer, const Rect& inner) {
  Rect common;
  // An empty rectangle counts as contained, wherever it lies.
  return EmptyRect(&inner) || (SectRect(&outer, &inner, &common) && common == inner);
}

// Codecs work from top to bottom: what they read later must not have been written before.
bool sharesRows(const Transfer& transfer) {
  // Both must be pixel maps, which callers have to check first. Whole rows are compared: two parts
  // side by side in the same rows count as shared, though no pixel is in both.
  const PixMap &from = *asPixMap(transfer.from), &to = *asPixMap(transfer.to);
  const auto rowsOf = [](const PixMap& map, const Rect& part) {
    const auto base = reinterpret_cast<std::uintptr_t>(pixelsOf(map));
    const auto rowBytes = static_cast<std::uintptr_t>(KMGetPixMapPtrRowBytes(&map));
    Rect inside;
    SectRect(&part, &map.bounds, &inside);
    return std::pair(base + static_cast<std::uintptr_t>(inside.top - map.bounds.top) * rowBytes,
                     base + static_cast<std::uintptr_t>(inside.bottom - map.bounds.top) * rowBytes);
  };
  const auto source = rowsOf(from, transfer.fromRect), destination = rowsOf(to, transfer.toRect);
  // The ends are exclusive, so rows 0 to 10 and 10 to 20 of one map do not meet.
  return source.first < destination.second && destination.first < source.second;
}

// What is drawn into the current port must pass its procedures, be recorded or hidden.
bool isPlainPort(CGrafPtr port) { return GetPortPenLevel(port) >= 0 && !GetPortProcs(port); }

// The order of the tests matters: those for from and to come first because the later ones follow
// these pointers. A false answer costs only speed, as the caller then copies with Grevel.
bool suitsCodec(const Transfer& transfer) {
  const PixMap *from = asPixMap(transfer.from), *to = asPixMap(transfer.to);
  CGrafPtr port;
  GetPort(&port);
  const GDevice& device = **GetGDevice();
  // What lies beyond the pixels of one screen may be on the next one, which only Grevel knows.
  return from && to && from->pixelSize >= 8 && areOfADepth(*from) && areOfADepth(*to) &&
         contains(from->bounds, transfer.fromRect) && !sharesRows(transfer) && isPlainPort(port) &&
         !device.searchProcedures && KMGetPixMapPtrRowBytes(from) % 4 == 0 &&
         !differs(from->hRes, (**device.pixMap).hRes) && !differs(from->vRes, (**device.pixMap).vRes);
}

bool isNothing(const Transfer& transfer, RgnHandle mask) {
  // No mask means no limits; only a mask that exists and is empty leaves nothing to draw.
  return EmptyRect(&transfer.toRect) || EmptyRect(&transfer.from->bounds) || (mask && EmptyRgn(mask));
}

// Puts a mask that is a rectangle into the rectangles of the copy. False when that would show another
// picture, since the part begins or ends within a pixel of the source.
bool applyMask(Transfer& transfer, OwnedRgn& mask) {
  // A mask of another shape stays as it is, for the codec to apply.
  if (!mask || !IsRegionRectangular(mask.get())) return true;
  Rect to;
  GetRegionBounds(mask.get(), &to);
  Rect from = to;
  // Maps the mask into the source and back again. When 10 pixels become 20, a mask from 0 to 6
  // gives 0 to 3 and returns unchanged. One from 0 to 5 would end at 2.5, comes back different
  // after rounding, and is refused.
  MapRect(&from, &transfer.toRect, &transfer.fromRect);
  Rect back = from;
  MapRect(&back, &transfer.fromRect, &transfer.toRect);
  if (back != to) return false;
  transfer.fromRect = from;
  transfer.toRect = to;
  // The rectangles now say all that the mask said, so even a codec that cannot mask will do.
  mask.reset();
  return true;
}

// The mask, and only what the current port shows of itself when that is the destination. NULL for no limits.
// False when memory is short.
bool getMask(const Transfer& transfer, OwnedRgn* mask) {
  CGrafPtr port;
  GetPort(&port);
  const Ptr pixels = transfer.to->baseAddr, screen = (**(**GetGDevice()).pixMap).baseAddr;
  // Either the port's own pixels, or those of the screen while the port is not offscreen. Only
  // then do its visible region and its clip limit the copy.
  const bool isPort =
      (**GetPortPixMap(port)).baseAddr == pixels || (!IsPortOffscreen(port) && pixels == screen);
  const bool isInside = contains(transfer.to->bounds, transfer.toRect);
  // Leaves the mask NULL, which spares the codec a mask it does not need.
  if (!transfer.mask && !isPort && isInside) return true;
  const OwnedRgn part(NewRgn());
  mask->reset(NewRgn());
  if (!part || !*mask) return false;
  RectRgn(mask->get(), &transfer.toRect);
  const auto cutTo = [&](RgnHandle region) {
    // The first check catches a failure in filling the region just before, the second one in
    // cutting. After either, the mask could show too much.
    if (GVError() == noErr) SectRgn(mask->get(), region, mask->get());
    return GVError() == noErr;
  };
  if (transfer.mask && !cutTo(transfer.mask)) return false;
  if (!isInside) {
    RectRgn(part.get(), &transfer.to->bounds);
    if (!cutTo(part.get())) return false;
  }
  if (!isPort) return true;
  GetPortVisRgn(port, part.get());
  if (!cutTo(part.get())) return false;
  GetPortClipRgn(port, part.get());
  return cutTo(part.get());
}

OSErr describe(const PixMap& source, ImageDescriptionHandle description) {
  ImageDescription& image = **description;
  image.size = static_cast<std::int32_t>(sizeof image);
  image.codec = 'raw ';
  image.width = static_cast<std::int16_t>(source.bounds.right - source.bounds.left);
  image.height = static_cast<std::int16_t>(source.bounds.bottom - source.bounds.top);
  image.depth = source.pixelSize;
  image.hRes = source.hRes.to<Fixed>();
  image.vRes = source.vRes.to<Fixed>();
  image.dataSize = KMGetPixMapPtrRowBytes(&source) * image.height;
  // No colour table of its own; below, SetImageDescriptionCTable adds one for up to 8 bits.
  image.colorTableID = -1;
  if (source.pixelSize > 8) return noErr;
  const OSErr error = SetImageDescriptionCTable(description, source.colorTable);
  constexpr std::int16_t greys = 40;
  // Goes through the handle again, since adding the table may have moved the block and left the
  // reference above behind. An image with the table of greys has the depth 40 and not 8.
  if ((*description)->colorTableID == greys) (*description)->depth = greys;
  return error;
}

// False: the codec cannot do it, and has drawn nothing that counts.
bool decompress(ComponentInstance codec, const Transfer& transfer, RgnHandle mask) {
  const PixMap &from = *asPixMap(transfer.from), &to = *asPixMap(transfer.to);
  const OwnedHandle owned(QRMemNewHandleClear(sizeof(ImageDescription)));
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{owned});
  // Nothing has been drawn yet, so the caller can still copy in another way.
  if (!description || describe(from, description) != noErr) return false;

  CodecCapabilities capabilities{};
  CodecDecompressParams parameters{};
  parameters.description = description;
  parameters.data = pixelsOf(from);
  parameters.stopLine = transfer.fromRect.bottom - transfer.fromRect.top;
  parameters.conditionFlags = 0xFFF;
  parameters.capabilities = &capabilities;
  GetPort(&parameters.port);
  // Keeps the pixels locked until this function returns, as the codec works with their plain
  // address.
  const PixMapForCodec destination(to);
  parameters.destination = destination.record;
  parameters.sourceRect = transfer.fromRect;
  // The described image begins at (0, 0), whatever the bounds of the source are. The matrix below
  // is made from the moved rectangle and must come after this.
  OffsetRect(&parameters.sourceRect, static_cast<std::int16_t>(-from.bounds.left),
             static_cast<std::int16_t>(-from.bounds.top));
  MatrixRecord matrix;
  RectMatrix(&matrix, &parameters.sourceRect, &transfer.toRect);
  parameters.matrix = &matrix;
  parameters.matrixType = GetMatrixType(&matrix);
  parameters.accuracy = transfer.mode & lowerAccuracy ? 0x200 : 0x300;
  parameters.transferMode = transfer.plainMode();
  parameters.destinationRect = transfer.toRect;
  parameters.maskRegion = mask;
  MaskBitMap maskBits{};
  // The codec learns here that there will be a mask, while its bits are still empty. They are
  // drawn only after it has agreed to the job.
  if (mask) parameters.maskBits = &maskBits;
  // The codec states its wishes in the capabilities. Another pixel size, or more width or height
  // than asked for, would need a buffer in between, which this way does not have.
  if (ImageCodecPreDecompress(codec, &parameters) != noErr || capabilities.wantedPixelSize != to.pixelSize ||
      capabilities.extendWidth != 0 || capabilities.extendHeight != 0) {
    return false;
  }
  if (mask) {
    if (!(capabilities.flags & codecCanMask)) return false;
    // The mask's bits begin at (0, 0) for the corner of the destination rectangle.
    maskBits.bounds = transfer.toRect;
    OffsetRect(&maskBits.bounds, static_cast<std::int16_t>(-transfer.toRect.left),
               static_cast<std::int16_t>(-transfer.toRect.top));
    CreateMaskBitMap(mask, &maskBits, &transfer.toRect);
  }
  // Without an address the mask could not be made, and drawing would ignore its limits. When the
  // band fails halfway, the answer is false and Grevel draws the whole copy over it.
  const bool isDrawn = (!mask || maskBits.baseAddr) && ImageCodecBandDecompress(codec, &parameters) == noErr;
  // The earlier returns come before these pixels exist, so this is the one place to dispose of
  // them.
  if (maskBits.pixels) QRMemDisposeHandle(maskBits.pixels);
  if (isDrawn) PixelsChanged(&to, &transfer.toRect, mask);
  return isDrawn;
}

bool copyWithCodec(Transfer transfer) {
  bool isOpened;
  const ComponentInstance codec =
      OpenCodecComponent(anyCodec, 'raw ', false, installedCodecs, nullptr, &isOpened);
  if (!codec) return false;
  // Closes the codec only if it was opened for this call; an instance that was open already stays
  // so.
  const OwnedInstance closed(isOpened ? codec : nullptr);
  OwnedRgn mask;
  if (!getMask(transfer, &mask)) return false;
  // True, because a copy of nothing is done: with false, Grevel would be asked to do it again.
  if (isNothing(transfer, mask.get())) return true;
  return applyMask(transfer, mask) && decompress(codec, transfer, mask.get());
}

// --- Through a chain of codecs: video and other formats that Grevel does not know

OSErr copyWithChain(const Transfer& transfer);

// Copies in two steps through a world of its own. Its pixels share no rows with the source or the
// destination, so neither call of copyWithChain comes back here.
OSErr copyAside(const Transfer& transfer) {
  const PixMap& source = *asPixMap(transfer.from);
  Rect part;
  if (!SectRect(&transfer.fromRect, &source.bounds, &part)) return noErr;
  GWorldPtr made = nullptr;
  const OSType format = formatOf(source);
  if (const OSErr error =
          KMNewGWorld(&made, format, &part, format <= 8 ? source.colorTable : nullptr, nullptr, 0))
    return error;
  const OwnedWorld aside(made);
  const BitMap* const copy = *GetPortPixMap(made);
  // The world has the bounds of the part, so its pixels keep their coordinates and the second copy
  // can use the same source rectangle. Mode and mask wait for that second copy, or they would
  // count twice.
  const OSErr error = copyWithChain({transfer.from, copy, part, part, copyMode, nullptr});
  if (error != noErr) return error;
  return copyWithChain({copy, transfer.to, transfer.fromRect, transfer.toRect, transfer.mode, transfer.mask});
}

OSErr copyWithChain(const Transfer& transfer) {
  const PixMap *source = asPixMap(transfer.from), *destination = asPixMap(transfer.to);
  if (!source || !destination) return paramErr;
  if (sharesRows(transfer)) return copyAside(transfer);
  OwnedRgn mask;
  // Has to come before SetGWorld below, since it asks the current port for its visible region and
  // clip.
  if (!getMask(transfer, &mask)) return memFullErr;
  const PixMapForCodec from(*source), to(*destination);
  PixMap pixels = *source;
  // The call wants a handle. The address of a pointer to the local copy serves as one, and the
  // caller's record stays untouched.
  PixMap* address = &pixels;
  ImageDescriptionHandle description = nullptr;
  if (const OSErr error = MakeImageDescriptionForPixMap(&address, &description)) return error;
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  OwnedWorld world;
  // The world lies over the destination's own pixels, so what is drawn into it needs no further
  // copy.
  if (const OSErr error = makeWorldOver(to.record, &world)) return error;
  // Declared after the world, and so destroyed before it: the former port is current again by the
  // time the world goes.
  const SavedWorld before;
  SetGWorld(world.get(), nullptr);
  Rect rect = transfer.fromRect;
  OffsetRect(&rect, static_cast<std::int16_t>(-source->bounds.left),
             static_cast<std::int16_t>(-source->bounds.top));
  const OSErr error = DecompressImage(from.record.baseAddr, description, GetPortPixMap(world.get()), &rect,
                                      &transfer.toRect, transfer.plainMode(), mask.get());
  // Pixels of video say which gamma they have: that of what has been copied. All their records share that.
  PixMap copied = *destination;
  if (error == noErr && KMGetPixMapPtrGammaLevel(&copied) != 0)
    KMSetPixMapPtrGammaLevel(&copied, KMGetPixMapHandleGammaLevel(GetPortPixMap(world.get())));
  return error;
}

// The only screen that the rectangle touches; NULL when there are none or several. A window with pixels of
// its own counts as one on the main screen, wherever it lies.
GDHandle onlyScreenUnder(const Rect& global, const BitMap& pixels, int* count) {
  GDHandle only = GetDeviceList();
  *count = 1;
  // Pixels at another address than those of the main screen are not searched for among the
  // screens.
  if (pixels.baseAddr != (**(**only).pixMap).baseAddr) return only;
  only = nullptr;
  *count = 0;
  for (GDHandle device = GetDeviceList(); device; device = GetNextDevice(device)) {
    Rect part;
    if (!SectRect(&global, &(*device)->rect, &part)) continue;
    only = device;
    // With several screens, only holds the last one found; the count decides whether it may be
    // used.
    ++*count;
  }
  return *count == 1 ? only : nullptr;
}

void copyToScreens(Transfer transfer) {
  // Grevel itself spreads the copy over the screens. The source must live until that is done, as
  // transfer.from points to it.
  const PlainPixels source(transfer.from, transfer.fromRect);
  if (source.error() != noErr) return LMSetGVErr(source.error());
  transfer.from = source.get();
  copyWithGrevel(transfer);
}

void copyToScreen(const Transfer& transfer) {
  // The bounds hold the port's place on the screen with the sign turned: with bounds.left = -100,
  // a local 10 becomes a global 110.
  const auto left = static_cast<std::int16_t>(-transfer.to->bounds.left);
  const auto top = static_cast<std::int16_t>(-transfer.to->bounds.top);
  Rect global = transfer.toRect;
  OffsetRect(&global, left, top);
  int screens;
  const GDHandle screen = onlyScreenUnder(global, *transfer.to, &screens);
  // Off all screens there is nothing to draw, and that is no error.
  if (screens == 0) return;
  if (!screen) return copyToScreens(transfer);
  const GDHandle before = GetGDevice();
  // suitsCodec and getMask ask for the current device, so it must be the screen that is drawn to.
  SetGDevice(screen);
  PixMap pixels;
  GetPixelsOnScreen(transfer.to, screen, &pixels);
  // Hides the cursor only where the copy can reach: the destination, cut to the bounds of the
  // mask.
  Rect shield = transfer.toRect;
  if (transfer.mask) {
    Rect masked;
    GetRegionBounds(transfer.mask, &masked);
    SectRect(&shield, &masked, &shield);
  }
  ShieldCursor(&shield, {transfer.to->bounds.top, transfer.to->bounds.left});
  DoCopyBits(transfer.from, &pixels, &transfer.fromRect, &transfer.toRect, transfer.mode, transfer.mask,
             false, nullptr);
  // Undoes ShieldCursor; the two must stay in pairs.
  ShowCursor();
  SetGDevice(before);
}

// Whether the copy is to be recorded, hidden or left to the port's own procedures, and Grevel, which does
// that with all others, does not know the pixels.
bool needsPixelProcedure(const BitMap* from, const BitMap* to) {
  CGrafPtr port;
  GetPort(&port);
  // A port's procedures draw into that port alone, so they can take the copy only when its pixels
  // are the destination.
  return asPixMap(from) && hasOwnFormat(from) && !isPlainPort(port) &&
         (**GetPortPixMap(port)).baseAddr == to->baseAddr;
}

}  // namespace

OSErr makeWorldOver(const PixMap& pixels, OwnedWorld* world) {
  RGBColor operation, back;
  CGrafPtr port;
  GetPort(&port);
  // Read before SetGWorld, while the caller's port is current: the new world's port has colours of
  // its own.
  GetPortOpColor(port, &operation);
  GetBackColor(&back);
  GWorldPtr made = nullptr;
  const OSType format = formatOf(pixels);
  const OSErr error =
      KMNewGWorldFromPtr(&made, format, &pixels.bounds, format <= 8 ? pixels.colorTable : nullptr, nullptr, 0,
                         pixels.baseAddr, KMGetPixMapPtrRowBytes(&pixels));
  if (error != noErr) return error;
  // From here on the world has an owner.
  world->reset(made);
  const SavedWorld before;
  SetGWorld(made, nullptr);
  SetPortOpColor(made, &operation);
  RGBBackColor(&back);
  return noErr;
}

void DoCopyBits(const BitMap* from, const BitMap* to, const Rect* fromRect, const Rect* toRect,
                std::int16_t mode, RgnHandle mask, bool withoutCodec, BitsProcedure bits) {
  const Transfer transfer{from, to, *fromRect, *toRect, mode, mask};
  // The caller's procedure goes before everything else, even for formats that Grevel does not
  // know.
  if (bits) return copyWith(bits, transfer);
  if (hasOwnFormat(from) || hasOwnFormat(to)) {
    // A chain that ends here cannot go on with another one.
    return LMSetGVErr(withoutCodec ? OSErr{codecCannotDoIt} : copyWithChain(transfer));
  }
  const bool isPlain = transfer.plainMode() == copyMode || transfer.plainMode() == ditherMode;
  // The codec's way is meant for plain and dithered copies alone; other modes go to Grevel without
  // our flag.
  if (!isPlain) return CopyBits(from, to, fromRect, toRect, transfer.plainMode(), mask);
  if (withoutCodec || !suitsCodec(transfer) || !copyWithCodec(transfer)) copyWithGrevel(transfer);
}

OSErr CodecCopyBits(const BitMap* from, const BitMap* to, const Rect* fromRect, const Rect* toRect,
                    std::int16_t mode, RgnHandle mask) {
  if (!from || !to || !fromRect || !toRect) return paramErr;
  InitCodecManager();
  // Clears what earlier calls left, so that GVError tells of this copy afterwards. The result
  // below is noErr even when the copy has set an error there.
  LMSetGVErr(noErr);
  return withoutExceptions([&]() -> OSErr {
    if (needsPixelProcedure(from, to)) {
      MatrixRecord matrix;
      // StdPix takes no destination rectangle; place and scale reach it through the matrix.
      RectMatrix(&matrix, fromRect, toRect);
      StdPix(asPixMap(from), fromRect, &matrix, mode, mask, nullptr, nullptr, drawsThroughPortsBits);
    } else if (GetScreenOfPixels(to) == GetDeviceList()) {
      copyToScreen({from, to, *fromRect, *toRect, mode, mask});
    } else {
      DoCopyBits(from, to, fromRect, toRect, mode, mask, false, nullptr);
    }
    return noErr;
  });
}
