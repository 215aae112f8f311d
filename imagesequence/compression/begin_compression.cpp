// Beginning compression sequences.

#include "host/drop_error.h"
#include "host/grevel/port_state.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/references.h"
#include "imagesequence/compression.h"
#include "imagesequence/device_loop.h"
#include "imagesequence/sequence.h"
#include "kinemo/errors.h"

namespace {

// What the sequence's compressor will be like. It is opened again when the first frame comes.
OSErr findCompressor(OSType codecType, Component codec, bool isTemporal, CodecInfo* info) {
  // For temporal compression the flag is given twice, as value and as mask, so that the component
  // must have it. Without it both are zero and any component passes.
  const CodecFlags flags = isTemporal ? CodecFlags{compressesTemporally, compressesTemporally} : CodecFlags{};
  OSErr error;
  bool isOpened;
  const ComponentInstance instance = OpenCodecComponent(codec, codecType, true, flags, &error, &isOpened);
  if (!instance) return error;
  // Only an instance that OpenCodecComponent opened itself is handed over to be closed. One that
  // was open before belongs to somebody else and is left alone.
  const OwnedInstance closed(isOpened ? instance : nullptr);
  // The flags' mask names the component.
  ComponentDescription description;
  error = GetComponentInfo(instance, &description, nullptr);
  if (error != noErr) return error;
  return CachedGetCodecInfo(Word(description.flagsMask).to<Component>(), codecType, true, info);
}

}  // namespace

Rect sourceRectOf(ICMSequence sequence, PixMapHandle source, const Rect* given) {
  // A rectangle from the client is taken as it is, without clipping it to the source's bounds.
  if (given) return *given;
  Rect shown = (*source)->bounds;
  if (IsValidPort(sequence->port) && GetPortPixMap(sequence->port) == source)
    GetPortBounds(sequence->port, &shown);
  return shown;
}

OSErr CompressSequenceBegin(ICMSequence* out, PixMapHandle source, PixMapHandle previous,
                            const Rect* sourceRect, const Rect* previousRect, std::int16_t depth,
                            OSType codecType, Component codec, std::uint32_t spatialQuality,
                            std::uint32_t temporalQuality, std::int32_t keyFrameRate, CTabHandle colors,
                            std::uint16_t flags, ImageDescriptionHandle description) {
  // All arguments are checked and the compressor is looked up before a channel is made, so these
  // failures have nothing to undo. Once the channel exists, each error must go through
  // RemoveChannel. The client's pointer stays null unless everything succeeded.
  InitCodecManager();
  if (!out) return paramErr;
  *out = nullptr;
  OSErr missing = noErr;
  // The size itself is not used. The call serves to find out whether the description is a usable
  // handle, which its error tells.
  QRMemGetHandleSize(reinterpret_cast<Handle>(description), &missing);
  if (!isPixelMap(source) || (previous && !*previous) || !isColorTableOrNone(colors) || missing != noErr) {
    return paramErr;
  }
  const SavedWorld before;
  CodecInfo info{};
  if (const OSErr error = findCompressor(codecType, codec, temporalQuality != 0, &info)) return error;
  // A depth of zero asks for the source's own depth. The result is the nearest that the
  // compressor's format flags allow, or zero if there is none.
  const std::int16_t bestDepth =
      GetBestDepth(static_cast<std::uint16_t>(info.formatFlags), depth ? depth : imageDepthOf(**source));
  if (bestDepth == 0) return paramErr;

  const ICMSequence sequence = newChannel();
  if (!sequence) return memFullErr;
  sequence->kind = compressionSequence;
  sequence->codecType = sequence->typeName = codecType;
  sequence->depth = bestDepth;
  // The port must be stored before the source rectangle is worked out, because sourceRectOf
  // compares the port's pixels with the source. The rectangle in turn must stand before it serves
  // as default for the previous one.
  GetGWorld(&sequence->port, &sequence->device);
  sequence->sourceRect = sourceRectOf(sequence, source, sourceRect);
  sequence->flags = flags;
  sequence->colors = colors;
  sequence->wantedCodec = codec;
  sequence->description = description;
  sequence->compression.keyFrameRate = keyFrameRate;
  // Negative means that no frame has come yet, which makes chooseKeyFrame turn the first one into
  // a key frame.
  sequence->compression.framesSinceKey = -1;
  sequence->matrix = sequence->wantedMatrix = identityMatrix;
  sequence->compression.previousFrame = previous;
  sequence->compression.previousRect = previousRect ? *previousRect : sequence->sourceRect;
  sequence->compression.spatialQuality = spatialQuality;
  sequence->compression.temporalQuality = temporalQuality;
  // The largest signed 32-bit value. fillParameters passes it on as the buffer's size, so it sets
  // no real limit.
  sequence->dataSize = 0x7FFFFFFF;

  // A cancellation left over from earlier work on this thread would make the first frame fail with
  // codecAborted.
  if (CodecThreadState* thread = ICMGetPerThreadStorage()) thread->isCancelled = false;
  OSErr error =
      ICMDeviceLoop(nullptr, beginCompression, sequence, nullptr, sequence->sourceRect, source, nullptr, 0);
  if (error == noErr) {
    const Rect& rect = sequence->sourceRect;
    // The description has the size of the source rectangle, not of the whole source. The sequence
    // keeps the same handle, so what a frame changes in it later is seen by the client.
    error = FillImageDescriptor({codecType, temporalQuality, spatialQuality, bestDepth}, info,
                                static_cast<std::int16_t>(rect.right - rect.left),
                                static_cast<std::int16_t>(rect.bottom - rect.top),
                                (*source)->hRes.to<Fixed>(), (*source)->vRes.to<Fixed>(), description);
  }
  if (error != noErr) {
    dropError("the first error is told", RemoveChannel(sequence));
    return error;
  }
  *out = sequence;
  return noErr;
}
