/*
 * Implements the frame object that a compressor receives for each picture to encode: its pixels,
 * times, options and the client's tracking record. The submission code fills it in, the compressor
 * reads it through the getters, and whoever lets go of it last sets off the finalizer. The client
 * hears of the release of its buffer when the compressor detaches it or else when the frame is
 * finalized, but not for a copied buffer, since the client was told about that when the copy was
 * made.
 */
#include <memory>
#include <new>

#include "host/mirel/string.h"
#include "imagesession/compression/frames.h"

namespace {

// Follows the encoder pointer for the time scale, so a frame can be described only once its
// encoder is set.
MRStringRef describeSourceFrame(MRTypeRef object) {
  const auto& frame = *static_cast<const ICMCompressorSourceFrame*>(object);
  const auto time = [](TimeValue64 value) { return static_cast<long long>(value); };
  const auto word = [](Word value) { return static_cast<unsigned long>(value.to<std::uintptr_t>()); };
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral("<ICMCompressorSourceFrame %p [%p]>{pixelBuffer:%p, displayTimeStamp:%lld, "
                "displayDuration:%lld, timeScale:%d, validTimeFlags:%#x, frameOptions:%p, "
                "sourceTrackingCallback:{%p,%#lx}, displayNumber:%ld, sourceFrameRefCon:%#lx}"),
      object, static_cast<const void*>(MRGetAllocator(object)), static_cast<const void*>(frame.buffer.get()),
      time(frame.displayTimeStamp), time(frame.displayDuration), frame.encoder->timeScale,
      frame.validTimeFlags, static_cast<const void*>(frame.options.get()),
      reinterpret_cast<const void*>(frame.tracking.procedure), word(frame.tracking.refCon),
      static_cast<long>(frame.displayNumber), word(frame.refCon));
}

void finalizeSourceFrame(void* object) {
  auto* const frame = static_cast<ICMCompressorSourceFrame*>(object);
  // A compressor may be the last one to let go of it.
  const CallFromCompressor call;
  // Worked out before the reset below empties buffer. It is false for a frame whose buffer was
  // detached, so that release is not reported twice.
  const bool hasClientsBuffer = frame->buffer && !frame->isCopy;
  frame->buffer.reset();
  // Comes after the frame has dropped its buffer, so the message is true when it arrives, and
  // before the state is destroyed, because tell still needs it.
  frame->tell(sourceFrameIsReleased | (hasClientsBuffer ? std::uint32_t{sourceBufferIsReleased} : 0));
  std::destroy_at(static_cast<SourceFrameState*>(frame));
}

constexpr MRRuntimeClass sourceFrameClass{
    .name = "ICMCompressorSourceFrame",
    .init =
        [](void* object) {
          // Default-constructs only the state; the submission code sets the fields afterwards.
          new (static_cast<SourceFrameState*>(static_cast<ICMCompressorSourceFrame*>(object)))
              SourceFrameState;
        },
    .finalize = finalizeSourceFrame,
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMCompressorSourceFrame]")); },
    .copyDebugDescription = describeSourceFrame};

}  // namespace

MRTypeID ICMCompressorSourceFrameGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&sourceFrameClass);
  return type;
}
ICMCompressorSourceFrameRef ICMCompressorSourceFrameRetain(ICMCompressorSourceFrameRef frame) {
  return MRRetain(frame);
}
void ICMCompressorSourceFrameRelease(ICMCompressorSourceFrameRef frame) { MRRelease(frame); }

VIPixelBufferRef ICMCompressorSourceFrameGetPixelBuffer(ICMCompressorSourceFrameRef frame) {
  // The reference is borrowed: it holds while the frame keeps its buffer. After a detach, or for a
  // pass without pixels, the result is NULL.
  return frame ? frame->buffer.get() : nullptr;
}

std::uint32_t ICMCompressorSourceFrameGetDisplayNumber(ICMCompressorSourceFrameRef frame) {
  return frame ? frame->displayNumber : 0;
}

// A caller passes NULL for whatever it does not want. The times count only if their bits in
// validTimeFlags are set, and a missing duration may have been filled in from the next frame's
// time before the compressor got this one.
OSErr ICMCompressorSourceFrameGetDisplayTimeStampAndDuration(ICMCompressorSourceFrameRef frame,
                                                             TimeValue64* displayTimeStamp,
                                                             TimeValue64* displayDuration,
                                                             TimeScale* timeScale,
                                                             std::uint32_t* validTimeFlags) {
  if (!frame) return paramErr;
  if (displayTimeStamp) *displayTimeStamp = frame->displayTimeStamp;
  if (displayDuration) *displayDuration = frame->displayDuration;
  if (timeScale) *timeScale = frame->encoder->timeScale;
  if (validTimeFlags) *validTimeFlags = frame->validTimeFlags;
  return noErr;
}

ICMCompressionFrameOptionsRef ICMCompressorSourceFrameGetFrameOptions(ICMCompressorSourceFrameRef frame) {
  return frame ? frame->options.get() : nullptr;
}

OSErr ICMCompressorSourceFrameDetachPixelBuffer(ICMCompressorSourceFrameRef frame) {
  if (!frame) return paramErr;
  // A second detach succeeds without telling the client again.
  if (!frame->buffer) return noErr;
  frame->buffer.reset();
  const CallFromCompressor call;
  // For a copy the client already had its message, together with sourceBufferWasCopied, before the
  // frame existed.
  if (!frame->isCopy) frame->tell(sourceBufferIsReleased);
  return noErr;
}
