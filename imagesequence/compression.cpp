/*
 * Compresses one frame of a sequence as a single band. DoBandedCompress makes a short-lived
 * Compression, whose run decides on a key frame, fills the parameter record in the sequence's
 * shared part, finds a compressor that accepts the frame and hands it the client's pixels or a
 * converted copy. The order matters: the key frame decision sets a flag that the parameters and
 * the choice of codec read, and the compressor's answers in the capabilities decide whether a copy
 * is made. An error skips the steps up to compression, but completion is still reported.
 */
#include "imagesequence/compression.h"

#include <utility>

#include "host/clock.h"
#include "host/grevel/errors.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/completion.h"
#include "imagesequence/screen_access.h"
#include "imagesequence/smart_progress.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "movie/port_state.h"

namespace {

// Moves the rectangle to the origin and keeps its extent. In the order top, left, bottom, right,
// {10, 20, 110, 340} becomes {0, 0, 100, 320}.
Rect sizeOf(const Rect& rect) {
  return {0, 0, static_cast<std::int16_t>(rect.bottom - rect.top),
          static_cast<std::int16_t>(rect.right - rect.left)};
}

class Compression {
 public:
  Compression(ICMSequence sequence, const CompressionWork& work)
      : sequence_(sequence), work_(work), parameters_(sequence->shared->compression) {}

  OSErr run();

 private:
  CodecChoice choice() const;
  void chooseKeyFrame();
  void fillParameters();
  OSErr chooseCompressor();
  OSErr prepareSource();
  OSErr convert(OSType format);
  void extendEdges(const Rect& size);
  OSErr compress();
  void keepPrevious();

  bool isTemporal() const { return !(sequence_->flags & frameIsKeyFrame); }
  // The capabilities are cleared for each compressor that is tried and then passed to its
  // ImageCodecPreCompress, so this has a meaning only after chooseCompressor has succeeded.
  bool codecCompletes() const {
    return work_.completion && sequence_->capabilities.flags & codecCompletesItself;
  }

  ICMSequence sequence_;
  const CompressionWork& work_;
  // Lies in the sequence's shared record and not in this object, so it is still there for a
  // compressor that goes on working after run has returned.
  CodecCompressParams& parameters_;
  const PixMap* source_ = nullptr;  // as the compressor reads it
  Rect sourceRect_{};
};

void Compression::chooseKeyFrame() {
  std::int32_t& sinceKey = sequence_->framesSinceKey;
  const bool isFirst = sinceKey < 0;
  // With a rate of 10, a count of 9 is not yet due and a count of 10 is. A rate of zero makes no
  // frame due by counting. A negative count means that there was no frame yet.
  const bool isDue = sequence_->keyFrameRate != 0 && (isFirst || sequence_->keyFrameRate <= sinceKey);
  if (isFirst) sinceKey = 0;
  // The frame stays a difference only if there is a temporal quality to work with and the client
  // did not ask for a key frame. In all other cases the count starts again.
  if (!isDue && sequence_->temporalQuality != 0 && isTemporal()) return;
  sinceKey = 0;
  sequence_->flags |= frameIsKeyFrame;
}

CodecChoice Compression::choice() const {
  constexpr std::uint32_t compressesTemporally = 0x400;
  return {isTemporal() ? compressesTemporally : 0, true, false};
}

void Compression::fillParameters() {
  // The record is used again for each frame. Clearing it keeps the previous image, progress and
  // completion of the last frame from reaching this one. It must happen after chooseKeyFrame,
  // since the flags and the temporal quality depend on its decision.
  parameters_ = {};
  parameters_.sequence = sequence_;
  parameters_.description = sequence_->description;
  parameters_.data = static_cast<char*>(work_.data);
  parameters_.bufferSize = sequence_->dataSize;
  parameters_.frameNumber = sequence_->frameNumber;
  parameters_.conditionFlags = codecConditionFirstBand | codecConditionLastBand;
  if (sequence_->frameNumber == 0) parameters_.conditionFlags |= 0x4;
  parameters_.frameFlags = sequence_->flags;
  parameters_.capabilities = &sequence_->capabilities;
  parameters_.spatialQuality = sequence_->spatialQuality;
  parameters_.temporalQuality = isTemporal() ? sequence_->temporalQuality : 0;
  parameters_.dataRate = sequence_->dataRate;
  parameters_.packetSize = sequence_->packetSize;
  parameters_.flushProc = sequence_->flushProc;
  parameters_.sources = firstSource(sequence_);
  parameters_.majorSourceSeed = sequence_->majorSourceSeed;
  parameters_.minorSourceSeed = sequence_->minorSourceSeed;
}

// The first compressor that takes the frame. One that does not is passed over by later frames too.
OSErr Compression::chooseCompressor() {
  const PixMapForCodec source(*work_.pixels);
  OSErr refusal = noErr;
  // Ends because each refusal marks its codec as failed, and the cache then offers another or
  // none. A codec that the client named has no substitute, so its refusal is returned at once.
  for (;;) {
    OSErr error;
    CachedCodec* codec = CacheChannelCodecs(sequence_, choice(), &error);
    // When the candidates run out, the refusal of the last one tried tells more than the cache's
    // error, so it has precedence.
    if (!codec) return refusal ? refusal : error;
    sequence_->codec = codec->instance;
    sequence_->capabilities = {};
    parameters_.source = source.record;
    parameters_.sourceRect = sequence_->sourceRect;
    parameters_.stopLine = sequence_->sourceRect.bottom - sequence_->sourceRect.top;
    refusal = static_cast<OSErr>(ImageCodecPreCompress(codec->instance, &parameters_));
    if (refusal == noErr) return noErr;
    constexpr OSErr noMemory = -32767;
    if (refusal == noMemory) refusal = memFullErr;
    if (codec->hasFailed || Word(sequence_->wantedCodec).to<std::intptr_t>() > 0) return refusal;
    codec->hasFailed = true;
  }
}

// The compressor gets the client's pixels, or when they are not as it wants them, a copy.
OSErr Compression::prepareSource() {
  const CodecCapabilities& wants = sequence_->capabilities;
  // The compressor may name a pixel format, or else a depth. If it leaves both at zero, the
  // sequence's own depth is taken.
  OSType format = parameters_.wantedPixelFormat;
  if (format == 0) format = static_cast<OSType>(wants.wantedPixelSize);
  if (format == 0) format = static_cast<OSType>(sequence_->depth);
  source_ = work_.pixels;
  sourceRect_ = sequence_->sourceRect;
  // Counted from the left edge of the pixel map, since a compressor can only be pointed at a whole
  // byte. A left edge 3 pixels in gives 3 bits at depth 1, which needs a copy, but 24 bits at
  // depth 8, which does not.
  const int bitOffset = (sourceRect_.left - source_->bounds.left) * source_->pixelSize;
  // A part of the frame may lie on another screen.
  Rect inside;
  const bool isWhole = SectRect(&sourceRect_, &source_->bounds, &inside) && inside == sourceRect_;
  const bool isAsWanted = isWhole && format == formatOf(*source_) && wants.extendWidth == 0 &&
                          wants.extendHeight == 0 && bitOffset % 8 == 0;
  return isAsWanted ? noErr : convert(format);
}

OSErr Compression::convert(OSType format) {
  const CodecCapabilities& wants = sequence_->capabilities;
  const Rect size = sizeOf(sourceRect_);
  const std::int32_t height = size.bottom + wants.extendHeight;
  const bool isIndexed = format <= 8;
  const BandWorld world{size.right + wants.extendWidth,          height,  height, 0,   format,
                        isIndexed ? sequence_->colors : nullptr, nullptr, 0,      true};
  // Only plain depths can be drawn into here, so another format is refused before a buffer is
  // made.
  if (!isDepth(format)) return codecCannotDoIt;
  if (const OSErr error = GetNewGWorld(&sequence_->imageBuffer, world)) return error;
  sequence_->changes |= hasImageBuffer;
  const PixMapHandle pixels = GetPortPixMap(sequence_->imageBuffer);
  const bool losesColors = work_.pixels->pixelSize >= 16 && isIndexed;
  const SavedWorld before;
  SetGWorld(sequence_->imageBuffer, nullptr);
  // Cleared so that GVError at the end tells only of the drawing done here, which includes the
  // edges.
  LMSetGVErr(noErr);
  DoCopyBits(work_.pixels, *pixels, &sourceRect_, &size, losesColors ? ditherMode : copyMode, nullptr, false,
             nullptr);
  extendEdges(size);
  source_ = *pixels;
  sourceRect_ = size;
  return GVError();
}

// Fills what the compressor needs beyond the image with the colours of its last column and row.
void Compression::extendEdges(const Rect& size) {
  const PixMap* pixels = *GetPortPixMap(sequence_->imageBuffer);
  const Rect& all = pixels->bounds;
  const auto repeat = [&](const Rect& from, const Rect& to) {
    if (!EmptyRect(&to)) CopyBits(pixels, pixels, &from, &to, copyMode, nullptr);
  };
  const auto before = [](std::int16_t edge) { return static_cast<std::int16_t>(edge - 1); };
  // The column comes first, because the row below is copied over the full width and so takes the
  // corner along. For an image 100 wide and 50 high in a buffer of 104 by 52, column 99 fills
  // columns 100 to 103, then row 49 fills rows 50 and 51 across all 104 columns.
  repeat({0, before(size.right), size.bottom, size.right}, {0, size.right, size.bottom, all.right});
  repeat({before(size.bottom), 0, size.bottom, all.right}, {size.bottom, 0, all.bottom, all.right});
}

OSErr Compression::compress() {
  const PixMapForCodec source(*source_);
  PixMapHandle previous = sequence_->previousFrame;
  // A previous frame that the client supplied has precedence over the sequence's own copy.
  if (!previous && sequence_->previousBuffer) previous = GetPortPixMap(sequence_->previousBuffer);
  const PixMap none{};
  const PixMapForCodec before(previous ? **previous : none);
  parameters_.source = source.record;
  parameters_.sourceRect = sourceRect_;
  parameters_.stopLine = sourceRect_.bottom - sourceRect_.top;
  if (previous) parameters_.previous = before.record;
  parameters_.previousRect = sequence_->previousRect;
  SmartProgress progress{};
  if (!work_.completion && work_.progress && work_.progress->procedure) {
    progress.client = work_.progress;
    progress.port = sequence_->port;
    progress.device = GetGDevice();
    progress.startTime = TickCount();
    parameters_.progress = {SmartProgressProc, &progress};
  }
  if (codecCompletes()) parameters_.completion = {SmartAsyncProc, sequence_};
  // Set before the codec is called, so that the marks already stand if SmartAsyncProc runs before
  // the call returns.
  sequence_->changes |= framesAreOutstanding | codecMayBeBusy;
  return static_cast<OSErr>(ImageCodecBandCompress(sequence_->codec, &parameters_));
}

void Compression::keepPrevious() {
  if (sequence_->capabilities.flags & codecKeepsNoPrevious || !(sequence_->flags & frameBecomesPrevious))
    return;
  PixMapHandle previous = sequence_->previousFrame;
  const SavedWorld before;
  if (!previous) {
    const Rect size = sizeOf(sequence_->sourceRect);
    const BandWorld world{size.right,
                          size.bottom,
                          size.bottom,
                          0,
                          formatOf(*work_.pixels),
                          work_.pixels->pixelSize <= 8 ? work_.pixels->colorTable : nullptr,
                          nullptr,
                          0,
                          true};
    // A failure here ends the copying without an error, since the frame itself is already
    // compressed.
    if (GetNewGWorld(&sequence_->previousBuffer, world) != noErr) return;
    sequence_->changes |= hasPreviousBuffer;
    sequence_->previousRect = size;
    SetGWorld(sequence_->previousBuffer, nullptr);
    previous = GetPortPixMap(sequence_->previousBuffer);
  }
  CopyBits(work_.pixels, *previous, &sequence_->sourceRect, &sequence_->previousRect, copyMode, nullptr);
}

OSErr Compression::run() {
  SequenceShared& shared = *sequence_->shared;
  // completeSilently is a mark that is compared by address. With it the compressor may still
  // finish by itself, but the shared record gets an empty completion, so there is no client
  // procedure in it to call.
  const bool isReal = work_.completion && work_.completion != completeSilently;
  shared.reported = 0;
  shared.completion = isReal ? *work_.completion : ICMCompletionProcRecord{};
  const CodecThreadState* thread = ICMGetPerThreadStorage();
  OSErr error = thread && thread->isCancelled ? codecAborted : noErr;
  if (error == noErr) {
    chooseKeyFrame();
    fillParameters();
    error = chooseCompressor();
  }
  // It would be in the picture.
  if (error == noErr && shared.shieldsCursor) SetDAsync(sequence_, true);
  if (error == noErr) error = prepareSource();
  if (error == noErr) error = compress();
  // A compressor that accepted the frame and completes by itself reports through SmartAsyncProc.
  // In the other cases the report is made here, after waiting for the codec if it had no error.
  if (error != noErr || !codecCompletes()) {
    if (error == noErr) WaitSequenceDone(sequence_->codec, sequence_, false);
    SmartAsyncProc(error, sourceIsDone | destinationIsDone, sequence_);
  }
  if (error == noErr) keepPrevious();
  if (work_.progress && work_.progress->procedure) work_.progress->procedure(2, 0, work_.progress->refCon);
  return error;
}

}  // namespace

OSErr DoBandedCompress(ICMSequence sequence, const CompressionWork& work) {
  return Compression(sequence, work).run();
}
