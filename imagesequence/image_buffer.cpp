/*
 * Makes, redirects and drops the offscreen world that holds the frame of a sequence.
 * makeImageBuffer keeps a world with the same bounds and a like format, and otherwise replaces it.
 * ICMSequenceDataPtrHACK can point that world at pixels of a client, while ownPixels remembers
 * where its own were. RemoveChannelBandWorld flushes the sequence, then drops the world and the
 * stages behind it. The hasImageBuffer bit in changes is set and cleared together with the
 * pointer.
 */
#include "imagesequence/image_buffer.h"

#include <utility>

#include "host/grevel/shapes.h"
#include "imagecodec/pixel_formats.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/sequence_screens.h"
#include "movie/port_state.h"

namespace {

bool fits(GWorldPtr world, OSType pixelFormat, const Rect& bounds) {
  const PixMap& map = **GetPortPixMap(world);
  return map.bounds == bounds && areAlike(formatOf(map), pixelFormat);
}

void dispose(ICMSequence sequence) {
  const GWorldPtr world = std::exchange(sequence->imageBuffer, nullptr);
  if (!world) return;
  CGrafPtr port;
  GetPort(&port);
  // The world about to be freed must not stay current, or later drawing would go to freed memory.
  if (port == world) SetGWorld(sequence->port, sequence->device);
  if (sequence->ownPixels.address) {
    // Puts the world's own pixels back, so that DisposeGWorld frees those and not the memory of a
    // client.
    PixMap& map = **GetPortPixMap(world);
    map.baseAddr = std::exchange(sequence->ownPixels.address, nullptr);
    map.rowBytes = sequence->ownPixels.rowBytes;
    map.version = sequence->ownPixels.version;
  }
  DisposeGWorld(world);
  sequence->changes &= ~std::uint32_t{hasImageBuffer};
}

}  // namespace

OSErr makeImageBuffer(ICMSequence sequence, OSType pixelFormat, const Rect& bounds) {
  if (sequence->imageBuffer && fits(sequence->imageBuffer, pixelFormat, bounds)) return noErr;
  dispose(sequence);
  // Depths up to 8 and values above 32 take a colour table from the description; 16, 24 and 32 go
  // without.
  const OwnedHandle colors(pixelFormat <= 8 || pixelFormat > 32 ? [&] {
    CTabHandle table = nullptr;
    GetImageDescriptionCTable(sequence->description, &table);
    return reinterpret_cast<Handle>(table);
  }() : nullptr);
  GWorldPtr world = nullptr;
  const auto table = reinterpret_cast<CTabHandle>(Handle{colors});
  if (const OSErr error = KMNewGWorld(&world, pixelFormat, &bounds, table, nullptr, 0)) return error;
  if (isDepth(pixelFormat)) {
    const SavedWorld before;
    SetGWorld(world, nullptr);
    EraseRect(&bounds);
  }
  LockPixels(GetPortPixMap(world));
  sequence->imageBuffer = world;
  sequence->changes |= hasImageBuffer;
  sequence->imageBufferIsNew = true;
  return noErr;
}

OSErr ICMSequenceDataPtrHACK(ICMSequence sequence, void* pixels, std::int32_t rowBytes) {
  if (!isValid(sequence) || !sequence->imageBuffer || !pixels) return noErr;
  constexpr std::int32_t longestRow = 0x3FFF;
  if (!(sequence->capabilities.moreFlags & codecTakesOtherPixels) || rowBytes <= 0 || rowBytes > longestRow) {
    return noErr;
  }
  PixMap& map = **GetPortPixMap(sequence->imageBuffer);
  // Saved once: a second call would otherwise take the client's address for the world's own.
  if (!sequence->ownPixels.address) sequence->ownPixels = {map.baseAddr, map.rowBytes, map.version};
  map.baseAddr = static_cast<Ptr>(pixels);
  map.rowBytes = static_cast<std::int16_t>(rowBytes | pixelMapMark);
  map.version = static_cast<std::int16_t>(map.version & ~pixelsInHandle);
  PortChanged(sequence->imageBuffer);
  return noErr;
}

void RemoveChannelBandWorld(ICMSequence sequence) {
  CDSequenceFlush(sequence);
  ICMSequence root = sequence;
  while (root->parent) root = root->parent;
  ++root->chainSeed;
  dispose(sequence);
  if (ICMSequence next = std::exchange(sequence->nextStage, nullptr)) RemoveChannel(next);
}
