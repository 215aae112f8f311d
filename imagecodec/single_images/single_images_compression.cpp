// Compressing single images.
#include "host/grevel/port_state.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/references.h"
#include "imagecodec/single_images.h"
#include "imagesequence/device_loop.h"
#include "imagesequence/sequence.h"
#include "kinemo/errors.h"
#include "kinemo/sequence_parameters.h"

namespace {

// Compresses one image as a sequence of a single frame. Both public calls check their arguments,
// open a codec and hand it with a Wish to compress, which begins the sequence, sets its
// procedures, runs the device loop once and ends it. The codec is opened by the caller of
// compress, so it outlives the sequence. A buffer size of 0 becomes noLimit.
constexpr std::int32_t noLimit = 0x7FFFFFFF;

// Holds the client's pointers without owning them, for the length of one call.
struct Wish {
  const Rect* sourceRect;
  std::int16_t depth;
  std::uint32_t quality;
  OSType codecType;
  CTabHandle colors;
  std::uint32_t codecFlags;
  std::int32_t bufferSize;
  const ICMFlushProcRecord* flushProc;
  const ICMProgressProcRecord* progress;
};

OSErr compress(PixMapHandle source, const CodecInUse& codec, const Wish& wish, ActionCode action,
               ImageDescriptionHandle description, void* data) {
  // Checked here for both callers, which pass the codec on without looking at its error.
  if (!codec) return codec.error();
  const SavedWorld before;
  const Rect rect = wish.sourceRect ? *wish.sourceRect : (*source)->bounds;
  ICMSequence sequence;
  // There is no previous image, and temporal quality and key frame rate are 0, as one frame has
  // nothing to refer to. Just the lower 16 bits of the codec flags are passed on.
  OSErr error = CompressSequenceBegin(&sequence, source, nullptr, &rect, nullptr, wish.depth, wish.codecType,
                                      codec.asComponent(), wish.quality, 0, 0, wish.colors,
                                      static_cast<std::uint16_t>(wish.codecFlags), description);
  if (error != noErr) return error;
  SetCSequenceFlushProc(sequence, wish.flushProc, wish.bufferSize ? wish.bufferSize : noLimit);
  SetSequenceProgressProc(sequence, wish.progress);
  error =
      ICMDeviceLoop(nullptr, action, sequence, nullptr, rect, source, data, drawsOnAllDevices | isOnePass);
  // From a successful beginning on, the sequence has to be ended even if the loop failed; the
  // loop's error is what the caller gets.
  CDSequenceEnd(sequence);
  return error;
}

}  // namespace

OSErr CompressImage(PixMapHandle source, const Rect* sourceRect, std::uint32_t quality, OSType codecType,
                    ImageDescriptionHandle description, void* data) {
  InitCodecManager();
  if (!isPixelMap(source) || !description || !data) return paramErr;
  const CodecInUse codec(anyCodec, codecType, true);
  return compress(source, codec, {sourceRect, 0, quality, codecType, nullptr, 0, 0, nullptr, nullptr},
                  compressImage, description, data);
}

OSErr FCompressImage(PixMapHandle source, const Rect* sourceRect, std::int16_t depth, std::uint32_t quality,
                     OSType codecType, Component codec, CTabHandle colors, std::uint32_t codecFlags,
                     std::int32_t bufferSize, const ICMFlushProcRecord* flushProc,
                     const ICMProgressProcRecord* progress, ImageDescriptionHandle description, void* data) {
  InitCodecManager();
  if (!isPixelMap(source) || !description || !data) return paramErr;
  const Wish wish{sourceRect, depth, quality, codecType, colors, codecFlags, bufferSize, flushProc, progress};
  // First looks for a compressor that takes no more away from such an image. If none opens, that
  // isn't an error, and the usual search below decides.
  if (codecFlags & wasCompressedBefore) {
    const CodecInUse careful(codec, codecType, true, losesNothingMore);
    if (careful) return compress(source, careful, wish, compressImageWithProgress, description, data);
  }
  const CodecInUse any(codec, codecType, true);
  return compress(source, any, wish, compressImageWithProgress, description, data);
}
