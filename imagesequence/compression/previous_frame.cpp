/*
 * Keeps the frame that was just compressed so that the next one can build on it. keepFrame either
 * copies the compressor's pixels or decompresses the new data with an auxiliary sequence, which
 * draws into previousBuffer. When the client gave a previous frame of its own, the result ends up
 * there. The auxiliary sequence depends on previousBuffer, so it has to end before that buffer is
 * replaced, swapped or disposed of.
 */
#include "imagesequence/compression/previous_frame.h"

#include <utility>

#include "host/drop_error.h"
#include "host/grevel/port_state.h"
#include "host/grevel/worlds.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/errors.h"

namespace {

void copyPixels(const PixMap& from, const PixMap& to, const Rect& fromRect, const Rect& toRect) {
  DoCopyBits(&from, &to, &fromRect, &toRect, copyMode, nullptr, false, nullptr);
}

// The codec goes on from what it made last, which lies in a buffer of its own: the frame before has to get there too.
// So that there is such a buffer, the new frame is decompressed once without being shown.
OSErr putPreviousFrameBack(const CompressionState& state, const CompressedFrame& frame) {
  const OSErr error = DecompressSequenceFrameS(state.auxiliary, frame.data, frame.dataSize,
                                               frameUpdatesNoScreen, nullptr, nullptr);
  if (error != noErr) return error;
  const PixMap& pixels = **GetPortPixMap(state.auxiliary->imageBuffer);
  const Rect image = boundsOf(**state.auxiliary->description);
  Rect inBuffer;
  // With an image of 320 by 240 and a buffer of 320 by 64 the intersection is smaller than the
  // image, and the frame before cannot be put back whole. keepFrame then falls back on copying the
  // compressor's pixels.
  if (!SectRect(&image, &pixels.bounds, &inBuffer) || inBuffer != image)
    return noImageBuffer;  // only a band of it
  copyPixels(**GetPortPixMap(state.previousBuffer), pixels, frame.size, image);
  return noErr;
}

OSErr decompressIntoPrevious(ICMSequence sequence, const CompressedFrame& frame) {
  CompressionState& state = sequence->compression;
  if (!state.auxiliary) {
    const Rect from = boundsOf(**sequence->description);
    MatrixRecord matrix;
    // The description's size may differ from that of the kept frame, so the auxiliary sequence
    // scales one to the other. It is begun once and used again until something ends it.
    RectMatrix(&matrix, &from, &frame.size);
    const OSErr error =
        DecompressSequenceBegin(&state.auxiliary, sequence->description, state.previousBuffer, nullptr,
                                nullptr, &matrix, copyMode, nullptr, 0, 0x200, anyCodec);
    if (error != noErr) return error;
  }
  // Pixels that came into the buffer by another way are unknown to the auxiliary codec, so they
  // are handed to it before the new data is applied.
  if (std::exchange(state.isPreviousChanged, false)) {
    if (const OSErr error = putPreviousFrameBack(state, frame)) return error;
  }
  return DecompressSequenceFrameS(state.auxiliary, frame.data, frame.dataSize, frameUsesImageBuffer, nullptr,
                                  nullptr);
}

OSErr makePreviousBuffer(ICMSequence sequence, const CompressedFrame& frame) {
  CompressionState& state = sequence->compression;
  // The size starts at (0, 0), so right and bottom are width and height. Colours go along for
  // formats up to 8; a format of 32 gets none.
  const BandWorld world{frame.size.right,
                        frame.size.bottom,
                        frame.size.bottom,
                        0,
                        frame.format,
                        frame.format <= 8 ? frame.colors : nullptr,
                        nullptr,
                        0,
                        true};
  return renewWorld(&state.previousBuffer, world, &state.auxiliary);
}

}  // namespace

// Keeps the size and moves the corner to (0, 0): top 10, left 20, bottom 250, right 340 becomes 0,
// 0, 240, 320.
Rect sizeOf(const Rect& rect) {
  return {0, 0, static_cast<std::int16_t>(rect.bottom - rect.top),
          static_cast<std::int16_t>(rect.right - rect.left)};
}

OSErr renewWorld(GWorldPtr* world, const BandWorld& wanted, ICMSequence* user) {
  const PixMap* map = *world ? *GetPortPixMap(*world) : nullptr;
  const bool stays = map && formatOf(*map) == wanted.pixelFormat && map->bounds.right == wanted.width &&
                     map->bounds.bottom == wanted.height;
  // The user is cleared too, so that whoever needs it next begins a new one on the new world.
  if (*user && !stays) CDSequenceEnd(std::exchange(*user, nullptr));
  return GetNewGWorld(world, wanted);
}

void keepFrame(ICMSequence sequence, const CompressedFrame& frame) {
  constexpr std::uint16_t keeps = frameBecomesPrevious | compressedFrameBecomesPrevious;
  if (sequence->capabilities.flags & codecKeepsNoPrevious || !(sequence->flags & keeps)) return;
  CompressionState& state = sequence->compression;
  const SavedWorld before;
  const PixMapHandle given = state.previousFrame;
  const bool takesCompressed = sequence->flags & compressedFrameBecomesPrevious && frame.dataSize > 0;
  if (!takesCompressed) state.isPreviousChanged = true;
  // The client's frame is about to be overwritten, so the codec must finish reading it first. With
  // buffers of our own there is no need to wait: the two change places and the codec goes on
  // reading the older one.
  if (frame.isInWork && given) {
    WaitSequenceDone(sequence->codec, sequence, true);
  } else if (frame.isInWork) {
    if (state.auxiliary) CDSequenceEnd(std::exchange(state.auxiliary, nullptr));
    std::swap(state.previousBuffer, state.olderBuffer);
  }
  if (given && !takesCompressed) return frame.copy(**given, state.previousRect);
  if (makePreviousBuffer(sequence, frame) != noErr) return;
  SetGWorld(state.previousBuffer, nullptr);
  const PixMap& kept = **GetPortPixMap(state.previousBuffer);
  // The data may only tell what differs from there.
  if (given) copyPixels(**given, kept, state.previousRect, frame.size);
  // A failed decompression is not reported; the compressor's own pixels are kept instead.
  if (!takesCompressed || decompressIntoPrevious(sequence, frame) != noErr) frame.copy(kept, frame.size);
  if (given) {
    copyPixels(kept, **given, frame.size, state.previousRect);
  } else {
    state.previousRect = frame.size;
  }
}

// The auxiliary sequence goes before the buffers, because it draws into one of them. The client's
// previous frame is left alone, and the session for whole frames is ended elsewhere, by
// endFrameCompression. Pointers are cleared on the way, so a second call finds nothing to do.
void endCompression(ICMSequence sequence) {
  CompressionState& state = sequence->compression;
  if (state.conversion)
    dropError("there may be none", RemoveChannel(std::exchange(state.conversion, nullptr)));
  if (state.auxiliary) dropError("there may be none", RemoveChannel(std::exchange(state.auxiliary, nullptr)));
  for (GWorldPtr* each : {&state.previousBuffer, &state.olderBuffer}) {
    if (*each) DisposeGWorld(std::exchange(*each, nullptr));
  }
  if (state.ownColors) QRMemDisposeHandle(reinterpret_cast<Handle>(std::exchange(state.ownColors, nullptr)));
}
