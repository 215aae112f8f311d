/*
 * Compresses whole frames through a compression session that is kept in the sequence from one
 * frame to the next. For each frame, compressWholeFrame first gets a pixel buffer, either around
 * the client's pixels or as a 32-bit copy, then lets begin keep or rebuild the session, renews the
 * rates and encodes. The encoded data goes straight to the work's memory through a transfer record
 * on the stack, so the session has to complete the frame before the call returns. The session
 * lives until begin replaces it or endFrameCompression deletes it.
 */
#include "imagesequence/compression/frame_compression.h"

#include <new>
#include <utility>

#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/compression/previous_frame.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/compression_session.h"
#include "imagesession/numbers.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/single_images.h"

struct FrameCompression {
  ComponentInstance codec;
  bool isTemporal;  // as its description says
  // Declared before the session, so that on deletion the session goes first. They are still
  // written to after the session has begun, since setRates runs for each frame.
  Owned<ICMCompressionSessionOptionsRef> options;
  Owned<ICMCompressionSessionRef> session;
  // Where the next frame begins, on the session's scale of 1000 units a second.
  TimeValue64 time = 0;
};

namespace {

constexpr TimeScale milliseconds = 1000;

// The size passed on is that of the argument's type, so callers must give exactly the type that
// the property has. That is why they spell out std::int32_t or cast instead of passing any number.
template <typename Value>
OSErr set(ICMCompressionSessionOptionsRef options, OSType property, const Value& value) {
  return ICMCompressionSessionOptionsSetProperty(options, 'icso', property, sizeof value, &value);
}

OSErr setOptions(ICMSequence sequence, ICMCompressionSessionOptionsRef options) {
  OSErr error = set(options, 'cwin', std::int32_t{0});  // each frame comes out before the next one
  if (error == noErr) error = set(options, 'imco', sequence->codec);
  if (error == noErr) error = set(options, 'deep', static_cast<std::uint32_t>(sequence->depth));
  if (error == noErr) error = set(options, 'clut', sequence->colors);
  if (error == noErr) error = set(options, 'wasc', (sequence->flags & wasCompressedBefore) != 0);
  return error;
}

// What can change between two frames.
OSErr setRates(ICMSequence sequence, ICMCompressionSessionOptionsRef options) {
  // A quality of 0 stands for no temporal compression at all. These settings are written again for
  // each frame, while those of setOptions stay as they were when the session began.
  ICMCompressionSessionOptionsSetAllowTemporalCompression(options,
                                                          sequence->compression.temporalQuality != 0);
  ICMCompressionSessionOptionsSetMaxKeyFrameInterval(options, sequence->compression.keyFrameRate);
  const OSErr error = set(options, 'qual', sequence->compression.spatialQuality);
  return error == noErr
             ? set(options, 'aver', static_cast<std::int32_t>(sequence->compression.dataRate.dataRate))
             : error;
}

Owned<MRDictionaryRef> attributesOf(std::int32_t width, std::int32_t height, OSType format) {
  const Owned<MRNumberRef> numbers[] = {newNumber(width), newNumber(height),
                                        newNumber(static_cast<std::int32_t>(format))};
  const void* const keys[] = {kVIPixelBufferWidthKey, kVIPixelBufferHeightKey,
                              kVIPixelBufferPixelFormatTypeKey};
  const void* const values[] = {numbers[0].get(), numbers[1].get(), numbers[2].get()};
  // Checked before the dictionary is made, so that it gets no null value. The caller takes an
  // empty result for a lack of memory.
  if (!numbers[0] || !numbers[1] || !numbers[2]) return {};
  return Owned<MRDictionaryRef>(
      MRDictionaryCreate(nullptr, keys, values, 3, &kMRObjectElements, &kMRObjectElements));
}

// Makes sure that a session fits the sequence's codec and temporal quality. After a failure
// nothing half made remains, and the next frame tries again from the start.
OSErr begin(ICMSequence sequence, VIPixelBufferRef buffer) {
  const bool isTemporal = sequence->compression.temporalQuality != 0;
  const FrameCompression* const old = sequence->compression.frames;
  // A session that may build on earlier frames also serves when temporal quality drops to 0,
  // because setRates turns that off. One begun without it is replaced as soon as the quality is no
  // longer 0, for example when it goes from 0 to 512.
  if (old && old->codec == sequence->codec && (old->isTemporal || !isTemporal)) return noErr;
  endFrameCompression(sequence);
  auto* const frames = new (std::nothrow) FrameCompression{sequence->codec, isTemporal, {}, {}};
  if (!frames) return memFullErr;
  // Stored before it is filled, so that endFrameCompression can delete it when a later step fails.
  sequence->compression.frames = frames;
  OSErr error = ICMCompressionSessionOptionsCreate(nullptr, frames->options.out());
  if (error == noErr) error = setOptions(sequence, frames->options);
  if (error == noErr) error = setRates(sequence, frames->options);
  if (error == noErr) {
    const std::int32_t width = VIPixelBufferGetWidth(buffer), height = VIPixelBufferGetHeight(buffer);
    const Owned<MRDictionaryRef> attributes =
        attributesOf(width, height, VIPixelBufferGetPixelFormatType(buffer));
    const ICMEncodedFrameOutputRecord output{icmCopyEncodedFrameToClientBuffer, sequence->description,
                                             nullptr};
    error = attributes
                ? ICMCompressionSessionCreate(nullptr, width, height, sequence->codecType, milliseconds,
                                              frames->options, attributes, &output, frames->session.out())
                : memFullErr;
  }
  if (error != noErr) endFrameCompression(sequence);
  return error;
}

// Draws the frame into a buffer of 32 bits.
OSErr drawIntoBuffer(const CompressionWork& work, const Rect& rect, VIPixelBufferRef buffer) {
  const Rect bounds = sizeOf(rect);
  GWorldPtr made = nullptr;
  const OSErr error =
      KMNewGWorldFromPtr(&made, 32, &bounds, nullptr, nullptr, 0, VIPixelBufferGetBaseAddress(buffer),
                         static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer)));
  if (error != noErr) return error;
  const OwnedWorld world(made);
  // Declared after the world, so it is destroyed first: the former port is current again before
  // the world goes.
  const SavedWorld before;
  SetGWorld(made, nullptr);
  if (work.fillBand) return (*work.fillBand)(rect, bounds);
  // An error left from earlier drawing would otherwise be returned as if this copy had failed.
  LMSetGVErr(noErr);
  DoCopyBits(work.pixels, *GetPortPixMap(made), &rect, &bounds, copyMode, nullptr, false, nullptr);
  return GVError();
}

// Whether the pixels can stay where they are. A pixel buffer has no colours of its own, for which indices
// could stand.
bool fitsPixelBuffer(const PixMap& pixels, const Rect& rect) {
  // Pixels of a plain depth may start anywhere inside the map, but need more than 8 bits: 16
  // passes, 8 does not. Other formats must start at the map's corner, where no offset has to be
  // worked out from a pixel size. A rectangle that reaches beyond the map is refused.
  const OSType format = formatOf(pixels);
  Rect inside;
  const bool isWithin = SectRect(&rect, &pixels.bounds, &inside) && inside == rect;
  const bool isAtCorner = rect.left == pixels.bounds.left && rect.top == pixels.bounds.top;
  return isWithin && (isDepth(format) ? pixels.pixelSize > 8 : isAtCorner) &&
         icmAndVistrelBothKnowPixelFormat(format);
}

// The frame's pixels where they are, or else a copy of 32 bits.
OSErr makeBuffer(ICMSequence sequence, const CompressionWork& work, VIPixelBufferRef* buffer) {
  const Rect& rect = sequence->sourceRect;
  const std::int32_t width = rect.right - rect.left, height = rect.bottom - rect.top;
  if (!work.fillBand && fitsPixelBuffer(*work.pixels, rect)) {
    const PixMapForCodec source(*work.pixels);
    const Rect& bounds = source.record.bounds;
    const auto rowBytes = static_cast<std::ptrdiff_t>(KMGetPixMapPtrRowBytes(&source.record));
    // The base address belongs to the corner of the bounds, so the rectangle's first pixel is
    // found from there. With bounds at (0, 0), rows of 2560 bytes and 32 bits a pixel, top 5 and
    // left 10 give 5 * 2560 + 10 * 32 / 8 = 12840 bytes.
    return VIPixelBufferCreateWithBytes(nullptr, width, height, formatOf(*work.pixels),
                                        source.record.baseAddr + (rect.top - bounds.top) * rowBytes +
                                            (rect.left - bounds.left) * source.record.pixelSize / 8,
                                        static_cast<std::size_t>(rowBytes), nullptr, nullptr, nullptr,
                                        buffer);
  }
  Owned<VIPixelBufferRef> made;
  OSErr error = VIPixelBufferCreate(nullptr, width, height, 32, nullptr, made.out());
  // The base address that drawIntoBuffer asks for is good while the lock is held. The unlock below
  // therefore comes after the drawing, and also when the drawing failed.
  if (error == noErr) error = VIPixelBufferLockBaseAddress(made, 0);
  if (error != noErr) return error;
  error = drawIntoBuffer(work, rect, made);
  VIPixelBufferUnlockBaseAddress(made, 0);
  if (error == noErr) *buffer = made.give();
  return error;
}

}  // namespace

// A compressor that has just one of the two band calls still counts as taking frames only, since
// bands need both.
bool takesFramesOnly(ComponentInstance codec) {
  const auto can = [&](std::int16_t selector) { return CallComponentCanDo(codec, selector); };
  return can(ImageCodecPrepareToCompressFramesSelector) && can(ImageCodecEncodeFrameSelector) &&
         can(ImageCodecCompleteFrameSelector) &&
         !(can(ImageCodecPreCompressSelector) && can(ImageCodecBandCompressSelector));
}

OSErr compressWholeFrame(ICMSequence sequence, const CompressionWork& work, CodecCompressParams* parameters) {
  Owned<VIPixelBufferRef> buffer;
  OSErr error = makeBuffer(sequence, work, buffer.out());
  if (error == noErr) error = begin(sequence, buffer);
  if (error != noErr) return error;
  FrameCompression& frames = *sequence->compression.frames;
  error = setRates(sequence, frames.options);
  if (error != noErr) return error;
  Owned<ICMCompressionFrameOptionsRef> options;
  // The session may allow temporal compression while this one frame must stand alone. Without
  // options the session decides by itself.
  if (parameters->temporalQuality == 0) {
    error = ICMCompressionFrameOptionsCreate(nullptr, frames.session, options.out());
    if (error != noErr) return error;
    ICMCompressionFrameOptionsSetForceKeyFrame(options, true);
  }
  // The error starts as codecCannotDoIt, so a session that delivers no frame is not mistaken for
  // success.
  EncodedFrameTransfer transfer{work.data, parameters->bufferSize, 0,
                                0,         codecCannotDoIt,        sequence->flushProc};
  // Without a duration from the client a frame lasts 1000 units, so frames begin at 0, 1000, 2000
  // and so on.
  const TimeValue64 duration = sequence->compression.dataRate.frameDuration
                                   ? sequence->compression.dataRate.frameDuration
                                   : std::uint32_t{milliseconds};
  // The compressor may want to see a frame again when the client has changed its pixels.
  const bool mustKeep = sequence->compression.temporalQuality != 0;
  error = icmCompressionSessionEncodeFrameInternal(frames.session, buffer, frames.time, duration,
                                                   displayTimeIsValid | displayDurationIsValid, options,
                                                   nullptr, &transfer, mustKeep);
  frames.time += duration;
  // Done even after a failed encode, because the session may still hold the address of the
  // transfer record, which ends with this call. The first error found is the one returned.
  const OSErr completed = ICMCompressionSessionCompleteFrames(frames.session, true, 0, 0);
  if (error == noErr) error = completed;
  if (error == noErr) error = transfer.error;
  parameters->dataSize = transfer.dataSize;
  parameters->similarity = transfer.similarity;
  return error;
}

// The pointer is cleared as the session is deleted, so a second call, or one without a session,
// does nothing.
void endFrameCompression(ICMSequence sequence) {
  delete std::exchange(sequence->compression.frames, nullptr);
}
