/*
 * Gives callers a sequence's pixels to draw into, and passes on word of what was drawn there. Lock
 * and unlock both go to the owner in the shared record and work out from the flags and the last
 * frame's access whether the destination or an image buffer is meant, so a pair needs the same
 * lockTakesPort. A buffer that a codec keeps is locked through that codec, and only pixels on the
 * destination are shown at unlock.
 */
#include "imagesequence/screens/screen_access.h"

#include "foundation/mutexes.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/screen_pixels.h"
#include "host/windows.h"
#include "imagecodec/references.h"
#include "imagesequence/decompression/image_buffer.h"
#include "kinemo/calls/image_codec.h"

namespace {

// Lets others know that the place has new pixels, or shows them at once.
void showDestination(ICMSequence sequence) {
  const CGrafPtr port = sequence->port;
  if (!IsValidPort(port) || IsPortOffscreen(port)) return;
  const OwnedRgn drawn(NewRgn()), dirty(NewRgn());
  if (!drawn || !dirty) return;
  RectRgn(drawn.get(), &sequence->destinationRect);
  // The place is cut down to the work region, if there is one, so that covered parts are not
  // shown.
  if (sequence->screens.workRgn) SectRgn(drawn.get(), sequence->screens.workRgn, drawn.get());
  if (sequence->shared->flushesWindow) {
    GVFlushPortBuffer(port, drawn.get());
    return;
  }
  // What others have already marked is merged in, so that setting the region does not lose it.
  GVGetDirtyRegion(port, dirty.get());
  UnionRgn(dirty.get(), drawn.get(), dirty.get());
  GVSetDirtyRegion(port, dirty.get());
}

const PixMap& pixelsOf(ICMSequence sequence, std::uint32_t flags) {
  if (flags & lockTakesPort) return **sequence->destination;
  return sequence->last.access == direct ? sequence->last.pixels : **GetPortPixMap(sequence->imageBuffer);
}

// Only the codec that has made an image buffer gives access to it. NULL for other memory.
ComponentInstance keeperOfPixels(ICMSequence sequence, std::uint32_t flags) {
  const bool isInBuffer = !(flags & lockTakesPort) && sequence->last.access == throughImageBuffer;
  const ComponentInstance codec = sequence->bufferCodec;
  // While the buffer has borrowed memory, ownPixels.address is set, and the codec that made the
  // buffer has no say over it.
  if (!isInBuffer || !codec || sequence->ownPixels.address) return nullptr;
  return CallComponentCanDo(codec, ImageCodecLockBitsSelector) ? codec : nullptr;
}

bool hasPixels(ICMSequence sequence, std::uint32_t flags) {
  return flags & lockTakesPort || sequence->last.access == direct ||
         (sequence->last.access == throughImageBuffer && sequence->imageBuffer);
}

}  // namespace

void tellOfDrawnDestination(ICMSequence root) {
  if (isPixelMap(root->destination))
    PixelsChanged(*root->destination, &root->destinationRect, root->screens.workRgn);
}

OSErr ICMSequenceLockBits(ICMSequence sequence, PixMap* pixels, std::uint32_t flags) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  const ICMSequence root = sequence->shared->owner;
  const bool isInBuffer = !(flags & lockTakesPort) && root->last.access == throughImageBuffer;
  if (!hasPixels(root, flags) || (!isInBuffer && !isPixelMap(root->destination))) return paramErr;
  // This comes before all steps with an effect: if the codec refuses, the lock count, the cursor
  // and the other sequences are untouched.
  if (const ComponentInstance codec = keeperOfPixels(root, flags)) {
    if (const auto error = static_cast<OSErr>(ImageCodecLockBits(codec, root->imageBuffer))) return error;
  }
  if (flags & lockShieldsCursor) SetDAsync(sequence, true);
  if (!(flags & lockTellsNobody)) tellOverlappingSequences(root);
  ++root->shared->locks;
  if (flags & lockTakesPort) LockPortBits(root->port);
  if (!pixels) return noErr;
  *pixels = pixelsOf(root, flags);
  constexpr std::int16_t marks = static_cast<std::int16_t>(0xC000), plainAddress = 1;
  // The two top bits are no part of the width: 0x8A00 becomes 0x0A00, which is 2560 bytes.
  pixels->rowBytes = static_cast<std::int16_t>(pixels->rowBytes & ~marks);
  // Only the caller's copy changes: it gets the address itself, and a version that no longer
  // speaks of a handle.
  if (pixels->version & pixelsInHandle) {
    pixels->baseAddr = *reinterpret_cast<Handle>(pixels->baseAddr);
    pixels->version = plainAddress;
  }
  return noErr;
}

OSErr ICMSequenceUnlockBits(ICMSequence sequence, std::uint32_t flags) {
  // A lock may have to be given back while the sequence ends, so this takes keepKnown() where
  // locking takes keep().
  const KeptSequence kept = keepKnown(sequence);
  if (!kept) return paramErr;
  const ICMSequence root = sequence->shared->owner;
  if (!hasPixels(root, flags)) return paramErr;
  --root->shared->locks;
  // Pixels in a codec's buffer are not on the destination yet, so this way out shows nothing.
  if (const ComponentInstance codec = keeperOfPixels(root, flags)) {
    return static_cast<OSErr>(ImageCodecUnlockBits(codec, root->imageBuffer));
  }
  if (flags & lockTakesPort) UnlockPortBits(root->port);
  if (!(flags & lockTakesPort) && root->last.access == direct) tellOfDrawnDestination(root);
  const bool isOnDestination = flags & lockTakesPort || root->last.access == direct;
  if (isOnDestination && !(flags & unlockShowsLater)) showDestination(root);
  return noErr;
}

OSErr ICMShieldSequenceCursor(ICMSequence sequence) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  SetDAsync(sequence, true);
  return noErr;
}

OSErr WindowMoved(CGrafPtr port) {
  const WindowRef window = GetWindowFromPort(port);
  const OwnedRgn stale(NewRgn());
  if (!window || !stale) return noErr;
  {
    const CodecManager& manager = *InitCodecManager();
    const MutexHold hold(manager.sequenceLock);
    for (ICMSequence each = manager.firstSequence; each; each = each->next) {
      const bool isStale = each->port == port && each->capabilities.flags & codecFollowsWindow;
      if (isStale && each->screens.workRgn) UnionRgn(stale.get(), each->screens.workRgn, stale.get());
    }
  }
  // The regions were gathered under the sequence lock, but the window is invalidated after its
  // release. With no sequence to follow the window, the region is empty.
  InvalWindowRgn(window, stale.get());
  return noErr;
}
