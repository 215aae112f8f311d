#include "imagesequence/compression/previous_frame.h"

#include <utility>

#include "host/grevel/transfer.h"
#include "host/grevel/worlds.h"
#include "imagecodec/pixel_formats.h"
#include "kinemo/errors.h"
#include "movie/port_state.h"

namespace {

OSErr decompressIntoPrevious(ICMSequence sequence, const void* data, std::int32_t dataSize) {
  CompressionState& state = sequence->compression;
  if (!state.auxiliary) {
    const Rect from = boundsOf(**sequence->description);
    MatrixRecord matrix;
    RectMatrix(&matrix, &from, &state.previousRect);
    const OSErr error =
        DecompressSequenceBegin(&state.auxiliary, sequence->description, state.previousBuffer, nullptr,
                                nullptr, &matrix, copyMode, nullptr, 0, 0x200, anyCodec);
    if (error != noErr) return error;
  }
  return DecompressSequenceFrameS(state.auxiliary, data, dataSize, 0, nullptr, nullptr);
}

}  // namespace

Rect sizeOf(const Rect& rect) {
  return {0, 0, static_cast<std::int16_t>(rect.bottom - rect.top),
          static_cast<std::int16_t>(rect.right - rect.left)};
}

OSErr renewWorld(GWorldPtr* world, const BandWorld& wanted, ICMSequence* user) {
  const PixMap* map = *world ? *GetPortPixMap(*world) : nullptr;
  const bool stays = map && formatOf(*map) == wanted.pixelFormat && map->bounds.right == wanted.width &&
                     map->bounds.bottom == wanted.height;
  if (*user && !stays) CDSequenceEnd(std::exchange(*user, nullptr));
  return GetNewGWorld(world, wanted);
}

void keepFrame(ICMSequence sequence, const CompressionWork& work, std::int32_t dataSize) {
  constexpr std::uint16_t keeps = frameBecomesPrevious | compressedFrameBecomesPrevious;
  if (sequence->capabilities.flags & codecKeepsNoPrevious || !(sequence->flags & keeps)) return;
  CompressionState& state = sequence->compression;
  const SavedWorld before;
  if (state.previousFrame) {
    CopyBits(work.pixels, *state.previousFrame, &sequence->sourceRect, &state.previousRect, copyMode,
             nullptr);
    return;
  }
  const Rect size = sizeOf(sequence->sourceRect);
  const BandWorld world{size.right,
                        size.bottom,
                        size.bottom,
                        0,
                        formatOf(*work.pixels),
                        work.pixels->pixelSize <= 8 ? work.pixels->colorTable : nullptr,
                        nullptr,
                        0,
                        true};
  if (renewWorld(&state.previousBuffer, world, &state.auxiliary) != noErr) return;
  sequence->changes |= hasPreviousBuffer;
  state.previousRect = size;
  const bool takesCompressed = sequence->flags & compressedFrameBecomesPrevious && dataSize > 0;
  if (takesCompressed && decompressIntoPrevious(sequence, work.data, dataSize) == noErr) return;
  SetGWorld(state.previousBuffer, nullptr);
  CopyBits(work.pixels, *GetPortPixMap(state.previousBuffer), &sequence->sourceRect, &state.previousRect,
           copyMode, nullptr);
}

void endCompression(ICMSequence sequence) {
  CompressionState& state = sequence->compression;
  if (state.conversion) RemoveChannel(std::exchange(state.conversion, nullptr));
  if (state.auxiliary) RemoveChannel(std::exchange(state.auxiliary, nullptr));
  if (state.previousBuffer) DisposeGWorld(std::exchange(state.previousBuffer, nullptr));
}
