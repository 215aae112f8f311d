// What the calls for single images share, and the questions about their size.
#include "imagecodec/single_images.h"

#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/references.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

// The depth at which the compressor would work; 0 for none.
std::int16_t bestDepth(ComponentInstance compressor, PixMapHandle source, std::int16_t depth) {
  // Returns 0 also when neither a depth nor a source is given, because GetBestDepth knows no depth
  // 0. The callers turn that into paramErr.
  CodecInfo info{};
  if (ImageCodecGetCodecInfo(compressor, &info) != noErr) return 0;
  if (depth == 0 && source) depth = imageDepthOf(**source);
  return GetBestDepth(static_cast<std::uint16_t>(info.formatFlags), depth);
}

}  // namespace

ProgressInUse::ProgressInUse(const ICMProgressProcRecord* given) : record_(given) {
  // A client's own record, or none, is passed on as it is, and nothing is opened for it.
  if (given != defaultProgress) return;
  // Points into this object, or is null when the component didn't open; the work then goes on
  // without progress.
  record_ = SetDefaultProgressProc(&usual_);
  // From here on component_ owns the instance, which the record's refCon still refers to. The
  // record may therefore not be used after this object is gone.
  component_.reset(usual_.refCon.to<ComponentInstance>());
}

OSErr GetMaxCompressionSize(PixMapHandle source, const Rect* sourceRect, std::int16_t depth,
                            std::uint32_t quality, OSType codecType, Component codec, std::int32_t* size) {
  InitCodecManager();
  if (!isPixelMap(source) || !size) return paramErr;
  const CodecInUse compressor(codec, codecType, true);
  if (!compressor) return compressor.error();
  // The size is asked for the depth the codec would really work at. If 16 is wanted and the codec
  // has just 32, it is asked about 32.
  const std::int16_t best = bestDepth(compressor, source, depth);
  if (best == 0) return paramErr;
  const Rect rect = sourceRect ? *sourceRect : (*source)->bounds;
  return static_cast<OSErr>(ImageCodecGetMaxCompressionSize(compressor, source, &rect, best, quality, size));
}

OSErr GetCSequenceMaxCompressionSize(ICMSequence sequence, PixMapHandle source, std::int32_t* size) {
  InitCodecManager();
  if (!isValid(sequence) || !isPixelMap(source) || !size) return paramErr;
  // Opened by the sequence's codec type for this question alone, and closed again on return.
  const CodecInUse compressor(anyCodec, sequence->codecType, true);
  if (!compressor) return compressor.error();
  const Rect rect = sequence->sourceRect;
  const ComponentResult error = ImageCodecGetMaxCompressionSizeWithSources(
      compressor, source, &rect, sequence->depth, sequence->compression.spatialQuality, firstSource(sequence),
      size);
  // Codecs that don't know the call with sources are asked again without them. Other errors, and
  // success, are final.
  if (!notImplemented(error)) return static_cast<OSErr>(error);
  return static_cast<OSErr>(ImageCodecGetMaxCompressionSize(compressor, source, &rect, sequence->depth,
                                                            sequence->compression.spatialQuality, size));
}

OSErr GetCompressionTime(PixMapHandle source, const Rect* sourceRect, std::int16_t depth, OSType codecType,
                         Component codec, std::uint32_t* spatialQuality, std::uint32_t* temporalQuality,
                         std::uint32_t* time) {
  InitCodecManager();
  // A missing source is allowed here, unlike in the size calls, but then the caller has to name a
  // depth. A handle that has been emptied is an error.
  if (source && !*source) return paramErr;
  const CodecInUse compressor(codec, codecType, true);
  if (!compressor) return compressor.error();
  const std::int16_t best = bestDepth(compressor, source, depth);
  if (best == 0) return paramErr;
  std::uint32_t spatial = 0x200, temporal = 0x200, ignored = 0;
  // The codec gets a valid place for each value, even for those the caller doesn't want. Qualities
  // that were given go in as they are; missing ones start at 0x200.
  if (!spatialQuality) spatialQuality = &spatial;
  if (!temporalQuality) temporalQuality = &temporal;
  if (!time) time = &ignored;
  if (!sourceRect && source) sourceRect = &(*source)->bounds;
  const ComponentResult error = ImageCodecGetCompressionTime(compressor, source, sourceRect, best,
                                                             spatialQuality, temporalQuality, time);
  // A codec that can't estimate is no failure: the caller gets a time of 0 and noErr.
  if (!notImplemented(error)) return static_cast<OSErr>(error);
  *time = 0;
  return noErr;
}

OSErr GetCompressedImageSize(ImageDescriptionHandle description, const void* data, std::int32_t bufferSize,
                             const ICMDataProcRecord* dataProc, std::int32_t* dataSize) {
  InitCodecManager();
  if (!isImageDescription(description) || !data || !dataSize) return paramErr;
  // The caller names no codec, so any decompressor for the description's type will do.
  const CodecInUse decompressor(anyCodec, (*description)->codec, false);
  if (!decompressor) return decompressor.error();
  return static_cast<OSErr>(
      ImageCodecGetCompressedImageSize(decompressor, description, data, bufferSize, dataProc, dataSize));
}

OSErr TrimImage(ImageDescriptionHandle description, const void* data, std::int32_t bufferSize,
                const ICMDataProcRecord* dataProc, void* newData, std::int32_t newBufferSize,
                const ICMFlushProcRecord* flushProc, Rect* trimRect, const ICMProgressProcRecord* progress) {
  InitCodecManager();
  if (!isImageDescription(description) || !data || !newData || !trimRect) return paramErr;
  const CodecInUse decompressor(anyCodec, (*description)->codec, false);
  if (!decompressor) return decompressor.error();
  // The flag belongs to the thread and may still be set from earlier work, so it is cleared before
  // the codec starts.
  if (CodecThreadState* thread = ICMGetPerThreadStorage()) thread->isCancelled = false;
  // Has to live until the codec returns, since the default progress record lies inside it. It goes
  // before the decompressor, being declared later.
  const ProgressInUse reporting(progress);
  return static_cast<OSErr>(ImageCodecTrimImage(decompressor, description, data, bufferSize, dataProc,
                                                newData, newBufferSize, flushProc, trimRect,
                                                reporting.get()));
}
