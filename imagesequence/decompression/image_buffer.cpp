/*
 * Manages the offscreen world that a stage draws into and the next stage reads from.
 * makeImageBuffer keeps a buffer that fits the wish and otherwise replaces it; eraseNewImageBuffer
 * and stateRowBytes then get it ready for the codec and for the reader. A client may put its own
 * pixels under the world for a while, which is why the original address is kept in the sequence
 * and put back before the world goes. Buffers come in several kinds, and the kind decides who
 * frees the memory, so a buffer has to go before the stage behind it does.
 */
#include "imagesequence/decompression/image_buffer.h"

#include <algorithm>
#include <utility>

#include "host/drop_error.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/screens/screen_access.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// In bytes: 39,475,712. isLargeImage compares the memory of the whole image with it.
constexpr std::int64_t usualMemory = 0x25A5A00;

}  // namespace

// Clears the fields of the sequence as it goes, so a second call finds no world and returns early.
// The codec that made the buffer is taken out of the record here, because a world of the kind
// codecsWorld must go back to that instance.
void RemoveBandWorld(ICMSequence sequence) {
  sequence->bufferIsRaw = false;
  const GWorldPtr world = std::exchange(sequence->imageBuffer, nullptr);
  if (!world) return;
  CGrafPtr port;
  GetPort(&port);
  // The world must not stay the current port once it is disposed of, so drawing goes back to the
  // sequence's own port.
  if (port == world) SetGWorld(sequence->port, sequence->device);
  PixMap& map = **GetPortPixMap(world);
  // Pixels that ICMSequenceDataPtrHACK put in belong to the client. The world gets back the
  // address, row length and version it was made with, so that what is freed below is its own
  // memory.
  if (sequence->ownPixels.address) {
    map.baseAddr = std::exchange(sequence->ownPixels.address, nullptr);
    map.rowBytes = sequence->ownPixels.rowBytes;
    map.version = sequence->ownPixels.version;
  }
  sequence->pixelBuffer.reset();
  const ComponentInstance codec = std::exchange(sequence->bufferCodec, nullptr);
  // Read now, since the pixel map goes away with the world.
  const Ptr memory = map.baseAddr;
  const BufferKind kind = std::exchange(sequence->bufferKind, BufferKind::own);
  if (kind == BufferKind::codecsWorld) {
    ImageCodecDisposeImageGWorld(codec, world);
  } else {
    DisposeGWorld(world);
    // The world only pointed to this memory, which is handed back through the next stage. That
    // stage must therefore still exist here.
    if (kind == BufferKind::codecsMemory && sequence->nextStage) {
      CDSequenceDisposeMemory(sequence->nextStage, memory);
    }
  }
  sequence->news = codecConditionAllNew;
}

// Counts in 64 bits, so large sides cannot overflow. At 32 bits per pixel, 4096 by 2409 takes
// 39,469,056 bytes and is not large; 4096 by 2410 takes 39,485,440 and is.
bool isLargeImage(OSType format, const Rect& bounds) {
  const std::int64_t width = bounds.right - bounds.left, height = bounds.bottom - bounds.top;
  return width * height * KMGetPixelSize(format) / 8 > usualMemory;
}

// A buffer from a codec does not fit, whatever its size. Colour tables are compared by their
// seeds, not by their handles, and a wish without colours accepts whichever table is there.
bool hasImageBufferFor(ICMSequence sequence, const ImageBufferWish& wish) {
  if (!sequence->imageBuffer) return false;
  const PixMap& map = **GetPortPixMap(sequence->imageBuffer);
  const bool hasColors =
      !wish.colors || (map.colorTable && +(*map.colorTable)->seed == +(*wish.colors)->seed);
  return sequence->bufferKind == BufferKind::own && map.bounds == wish.bounds &&
         areAlike(formatOf(map), wish.format) && hasColors;
}

OSErr makeImageBuffer(ICMSequence sequence, const ImageBufferWish& wish) {
  if (EmptyRect(&wish.bounds)) return damagedFrame;
  if (hasImageBufferFor(sequence, wish)) return noErr;
  // The old buffer goes before the new one is allocated, so the two do not take up memory
  // together. After a failure the sequence has no buffer.
  RemoveBandWorld(sequence);
  GWorldPtr world = nullptr;
  OSErr error;
  // Bands need both: a codec that states an increment, and an image large enough to be worth it.
  if (wish.bandIncrement > 0 && isLargeImage(wish.format, wish.bounds)) {
    const BandWorld band{wish.bounds.right,
                         wish.bounds.bottom,
                         std::max<std::int32_t>(wish.bandMinimum, 1),
                         wish.bandIncrement,
                         wish.format,
                         wish.colors,
                         nullptr,
                         0,
                         false,
                         true};
    error = GetNewGWorld(&world, band);
  } else {
    error = KMNewGWorld(&world, wish.format, &wish.bounds, wish.colors, nullptr, 0);
  }
  if (error != noErr) return error;
  LockPixels(GetPortPixMap(world));
  sequence->imageBuffer = world;
  sequence->news = codecConditionAllNew;
  sequence->bufferIsNew = true;
  // Marks the pixels as not yet erased, for formats that are plain depths. The mark is used up by
  // eraseNewImageBuffer.
  sequence->bufferIsRaw = isDepth(wish.format);
  return noErr;
}

void eraseNewImageBuffer(ICMSequence sequence) {
  const GWorldPtr world = sequence->imageBuffer;
  // The mark is cleared in the same step as it is read, so a later frame does not wipe the picture
  // that the next one may build upon.
  if (!std::exchange(sequence->bufferIsRaw, false) || !world) return;
  const Rect bounds = (**GetPortPixMap(world)).bounds;
  const SavedWorld before;
  SetGWorld(world, nullptr);
  EraseRect(&bounds);
}

OSErr stateRowBytes(ICMSequence stage) {
  const ICMSequence reader = stage->nextStage;
  if (!reader || !stage->imageBuffer) return noErr;
  const PixMapHandle map = GetPortPixMap(stage->imageBuffer);
  const OSType format = formatOf(**map);
  ICMPixelFormatInfo info{sizeof info};
  // A format that nobody has described is treated like one with planes: a single row length would
  // not be certain to describe it.
  const bool hasPlanes = ICMGetPixelFormatInfo(format, &info) != noErr || info.flags & pixelFormatPlanes;
  if (isDepth(format) || hasPlanes) return noErr;
  const std::int32_t rowBytes = KMGetPixMapHandleRowBytes(map);
  std::int32_t stated = 0;
  ICMImageDescriptionGetProperty(reader->description, 'idsc', 'rowb', sizeof stated, &stated, nullptr);
  // Writes only a changed value. Without the property, stated remains 0 and the length is written.
  if (stated == rowBytes) return noErr;
  return ICMImageDescriptionSetProperty(reader->description, 'idsc', 'rowb', sizeof rowBytes, &rowBytes);
}

// Lets the buffer's world point to pixels of the client. Where that is impossible it changes
// nothing and still returns noErr, so success does not tell the client that its pixels are in use.
OSErr ICMSequenceDataPtrHACK(ICMSequence sequence, void* pixels, std::int32_t rowBytes) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !sequence->imageBuffer || !pixels) return noErr;
  // Leaves the two highest bits of the 16-bit field free, where the mark of a pixel map is added
  // below.
  constexpr std::int32_t longestRow = 0x3FFF;
  if (!(sequence->capabilities.moreFlags & codecTakesOtherPixels) || rowBytes <= 0 || rowBytes > longestRow) {
    return noErr;
  }
  PixMap& map = **GetPortPixMap(sequence->imageBuffer);
  // Saved on the first exchange only. On a second one the map already holds the client's address,
  // which must not be taken for the original.
  if (!sequence->ownPixels.address) sequence->ownPixels = {map.baseAddr, map.rowBytes, map.version};
  map.baseAddr = static_cast<Ptr>(pixels);
  map.rowBytes = static_cast<std::int16_t>(rowBytes | pixelMapMark);
  // The new address is a plain pointer, so the map must no longer say that its pixels are in a
  // handle.
  map.version = static_cast<std::int16_t>(map.version & ~pixelsInHandle);
  PortChanged(sequence->imageBuffer);
  if (const OSErr error = stateRowBytes(sequence)) return error;
  // A codec that shows the last frame from there has to look for it elsewhere.
  const ICMSequence next = sequence->nextStage;
  if (next && next->codec && CallComponentCanDo(next->codec, ImageCodecChangeLastFrameDataPtrHACKSelector)) {
    ImageCodecChangeLastFrameDataPtrHACK(next->codec, pixels);
  }
  return noErr;
}

void removeNextStages(ICMSequence sequence) {
  if (!sequence->nextStage) return;
  // Pixels of its codec go with it.
  if (sequence->bufferKind != BufferKind::own) RemoveBandWorld(sequence);
  dropError("there may be none", RemoveChannel(std::exchange(sequence->nextStage, nullptr)));
}

void RemoveChannelBandWorld(ICMSequence sequence) {
  ICMSequence root = sequence;
  while (root->parent) root = root->parent;
  // Noted before the flush, which can wait long enough for the sequence to be ended meanwhile. If
  // it had ended before, this call belongs to the ending itself and must go on.
  const bool hadEnded = root->hasEnded || sequence->hasEnded;
  CDSequenceFlush(sequence);
  // Whoever holds it takes the rest down.
  if (root->hasEnded && !hadEnded) return;
  ++root->chainSeed;
  if (showsOverlay(root)) drawOverlayOntoScreen(root);
  // The search goes on from where it is when the chain is wanted again.
  root->isPrepared = false;
  // The buffer goes first, while the next stage that may own its memory is still there.
  RemoveBandWorld(sequence);
  removeNextStages(sequence);
}
