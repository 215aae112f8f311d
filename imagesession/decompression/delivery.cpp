// Frames on their way to the client.
#include <optional>
#include <utility>

#include "host/errors.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/sequence.h"
#include "imagesequence/session_buffers.h"
#include "imagesession/decompression/attachments.h"
#include "imagesession/decompression/session.h"
#include "imagesession/decompression/wrapping.h"
#include "kinemo/errors.h"

namespace {

// Format, width and height must all match; attachments and row lengths are not compared.
bool areOfOneKind(VIPixelBufferRef one, VIPixelBufferRef other) {
  return VIPixelBufferGetPixelFormatType(one) == VIPixelBufferGetPixelFormatType(other) &&
         VIPixelBufferGetWidth(one) == VIPixelBufferGetWidth(other) &&
         VIPixelBufferGetHeight(one) == VIPixelBufferGetHeight(other);
}

// The picture of one frame, as the client gets it.
class Picture {
 public:
  // A null buffer means that the picture still lies in the sequence's image buffer, and prepare
  // fetches it from there.
  Picture(SessionFrame& frame, VIPixelBufferRef decoded)
      : frame_(frame), duct_(*frame.duct), buffer_(Owned<VIPixelBufferRef>::retained(decoded)) {}

  OSErr prepare() {
    return withoutExceptions([&]() -> OSErr {
      // Held to the end, because the scratch memory and the conversion state belong to the duct
      // and serve all its frames.
      const Lock lock(duct_.conversionLock);
      // Noted before buffer_ is filled, since afterwards the two origins look the same.
      const bool isKept = buffer_;
      if (!buffer_) {
        if (const OSErr error = takeFromImageBuffer()) return error;
      }
      // Has to come before suits, which looks for the aperture and aspect attached here.
      describeDecoded(buffer_, frame_);
      // A picture taken from the image buffer is converted even if it would suit, except for
      // graphics.
      if (frame_.isForGraphics || (isKept && suits())) return noErr;
      const OSErr error = convert();
      // Another frame will be drawn into the memory of the image buffer.
      if (error != noErr && world_.buffer() && buffer_.get() == world_.buffer()) return error;
      return noErr;
    });
  }
  VIPixelBufferRef buffer() const { return buffer_; }

 private:
  // Whether the client can have the buffer of the decompressor.
  bool suits() const {
    // An output pool rules the decompressor's buffer out. So does a picture with a stated shape
    // when the scaling mode has to respect it, even if format and size agree.
    const MRDictionaryRef wishes = duct_.wantedAttributes;
    const bool hasShape = VIBufferGetAttachment(buffer_, kVIImageBufferCleanApertureKey, nullptr) ||
                          VIBufferGetAttachment(buffer_, kVIImageBufferPixelAspectRatioKey, nullptr) ||
                          (wishes && MRDictionaryGetValue(wishes, kVIImageBufferPixelAspectRatioKey));
    return !frame_.outputPool && !(hasShape && keepsShape(scalingModeIn(wishes))) &&
           VIPixelBufferIsCompatibleWithAttributes(buffer_, wishes);
  }

  OSErr takeFromImageBuffer() REQUIRES(duct_.conversionLock) {
    // The picture is complete only after the last stage, so its image buffer is the one to read.
    const ICMSequence stage = lastStage(duct_.sequence);
    if (!stage->imageBuffer) return noImageBuffer;
    const PixMap& map = **GetPortPixMap(stage->imageBuffer);
    const Rect part = withoutMargins(duct_, map.bounds);
    // This format is copied into a new buffer of another format. world_ then wraps nothing, so
    // prepare can deliver the copy even if the later conversion fails.
    if (formatOf(map) == 'syv9') {
      return icmCreate2vuyVIPixelBufferFromsyv9GWorld(frame_.pool, stage->imageBuffer, part, &duct_.scratch,
                                                      &buffer_);
    }
    // Wraps the pixels in place, without the margins, so they are valid only until the next frame
    // is drawn.
    const OSErr error = world_.icmCreateVIPixelBufferWrappingGWorld(stage->imageBuffer, part);
    if (error == noErr) buffer_ = Owned<VIPixelBufferRef>::retained(world_.buffer());
    return error;
  }

  OSErr convert() REQUIRES(duct_.conversionLock) {
    Owned<VIPixelBufferRef> converted;
    // The output pool goes first if there is one; the frame's ordinary pool serves otherwise.
    const VIPixelBufferPoolRef pool = frame_.outputPool ? frame_.outputPool : frame_.pool;
    OSErr error = VIPixelBufferPoolCreatePixelBuffer(nullptr, pool, converted.out());
    if (error != noErr) return error;
    const VIPixelBufferRef own = frame_.forcedBuffer;
    // The pool's buffer serves as the pattern: the client's own replaces it only if it is of the
    // same kind, and not if the picture is already in it, as source and target would then
    // coincide.
    if (own && own != buffer_ && areOfOneKind(own, converted))
      converted = Owned<VIPixelBufferRef>::retained(own);
    const OSType mode = scalingModeIn(duct_.wantedAttributes);
    describeAsWanted(converted, duct_.wantedAttributes);
    error = icmCopyFromPixelBufferToPixelBuffer(buffer_, converted, duct_.conversion, mode, 1, 0);
    if (error == noErr) describeConverted(buffer_, converted, frame_, mode, duct_.wantedAttributes);
    // buffer_ changes only after a successful transfer, so on failure it still holds the decoded
    // picture.
    if (error == noErr) buffer_ = std::move(converted);
    return error;
  }

  SessionFrame& frame_;
  DecompressionDuct& duct_;
  WorldAsBuffer world_;
  Owned<VIPixelBufferRef> buffer_;
};

// Flags without a counterpart here are dropped. destinationIsDone is one of them: the caller
// reports a picture only once it has been prepared.
std::uint32_t trackingFlagsOf(std::int32_t flags) {
  std::uint32_t tracking = 0;
  const auto add = [&](std::int32_t flag, std::uint32_t as) {
    if (flags & flag) tracking |= as;
  };
  constexpr std::int32_t needsRequeueing = 0x800;
  add(sourceIsDone, trackingReleaseSource);
  add(frameWasDecoded, trackingFrameDecoded);
  add(frameWasDropped, trackingFrameDropped);
  add(needsRequeueing, trackingFrameNeedsRequeueing);
  return tracking;
}

}  // namespace

namespace {

// A report that is going on. It does not keep its session: whoever ends that on another thread waits for the
// last reports, and hears nothing behind it.
class Reporting {
 public:
  // Links itself in front of the report that is already running on this thread, as a client may
  // cause another one from within its callback.
  explicit Reporting(ICMDecompressionSessionRef session)
      : session_(session), around_(std::exchange(innermost, this)) {}
  ~Reporting() { innermost = around_; }
  Reporting(const Reporting&) = delete;
  Reporting& operator=(const Reporting&) = delete;

  bool sessionIsThere() const { return session_ != nullptr; }
  // Goes through all nested reports, since several of them may be about the same session.
  static void forget(ICMDecompressionSessionRef session) {
    for (Reporting* each = innermost; each; each = each->around_) {
      if (each->session_ == session) each->session_ = nullptr;
    }
  }

 private:
  // One chain for each thread, so it needs no lock, but forget reaches only reports on the thread
  // that calls it.
  inline static thread_local Reporting* innermost = nullptr;
  ICMDecompressionSessionRef session_;
  Reporting* const around_;
};

}  // namespace

// Must run on the thread whose reports are to learn that the session is gone.
void forgetSessionInReports(ICMDecompressionSessionRef session) { Reporting::forget(session); }

void icmCallDecompressionTrackingCallback(SessionFrame* frame, OSErr result, std::int16_t completionFlags,
                                          VIPixelBufferRef decoded) {
  DecompressionDuct& duct = *frame->duct;
  const ICMDecompressionSessionRef session = duct.session;
  const Reporting reporting(session);
  // The frame will come once more, to be shown at once.
  if (session->decodesWithoutScheduling && result == frameNotScheduled && !duct.cannotSchedule) return;
  std::int32_t flags = completionFlags;
  if (flags & destinationIsDone && frame->isNotShown) flags |= frameIsLeftOut;
  // Completion may come in parts, so the flags gather in the frame. If the source is done in one
  // report and the destination in the next, only the second has both.
  const std::int32_t completed = frame->completed |= flags;
  // Uses the flags of this report alone, so that earlier events are not told twice.
  std::uint32_t tracking = trackingFlagsOf(flags);
  // Lives to the end of the function, and so keeps the buffer alive through the client's procedure
  // and showInContext.
  std::optional<Picture> picture;
  if (result == noErr && flags & destinationIsDone && !(flags & (frameWasDropped | frameIsLeftOut))) {
    result = picture.emplace(*frame, decoded).prepare();
    if (result == noErr) tracking |= trackingEmitsFrame;
  }
  constexpr std::int32_t both = sourceIsDone | destinationIsDone;
  // An error ends the frame's reports at once, even if one half has not been completed.
  if (result != noErr || (completed & both) == both) tracking |= trackingLastCall;
  const ICMFrameTimeRecord& time = frame->time;
  const bool hasTime = frame->reportsTime;
  // A duration of 0 counts as unknown, so only the display time is marked as valid.
  const std::uint32_t valid = !hasTime        ? 0
                              : time.duration ? displayTimeIsValid | displayDurationIsValid
                                              : std::uint32_t{displayTimeIsValid};
  // The emitting flag is set only after picture was filled, so the access is valid.
  const VIPixelBufferRef buffer = tracking & trackingEmitsFrame ? picture->buffer() : nullptr;
  if (session->tracking.procedure) {
    session->tracking.procedure(session->tracking.refCon, result, tracking, buffer, hasTime ? time.value : 0,
                                hasTime ? time.duration : 0, valid, nullptr, frame->refCon.to<void*>());
  }
  // The client's procedure may have ended the session, and then neither it nor the frame may be
  // used here.
  if (buffer && reporting.sessionIsThere()) showInContext(session, *frame, buffer);
}
