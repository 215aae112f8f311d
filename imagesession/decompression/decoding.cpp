// Frames on their way to the decompressor.
#include <algorithm>
#include <utility>

#include "foundation/mutexes.h"
#include "host/drop_error.h"
#include "imagesequence/frame_times.h"
#include "imagesequence/sequence.h"
#include "imagesession/decompression/session.h"
#include "kinemo/errors.h"
#include "kinemo/time_bases.h"

namespace {

// The reference constant is the SessionFrame that ICMDecompressionSessionDecodeFrame put into the
// completion record. The null buffer tells delivery to fetch the picture from the sequence's image
// buffer.
ComponentResult decompressionSessionCompletionProc(Word error, Word flags, Word frame) {
  icmCallDecompressionTrackingCallback(frame.to<SessionFrame*>(), error.to<OSErr>(), flags.to<std::int16_t>(),
                                       nullptr);
  return noErr;
}

// False when the property cannot be read, so callers must not rely on the value then.
template <typename T>
bool read(ImageDescriptionHandle description, OSType property, T* value) {
  return ICMImageDescriptionGetProperty(description, 'idsc', property, sizeof *value, value, nullptr) ==
         noErr;
}

PictureShape shapeOf(ImageDescriptionHandle description) {
  PictureShape shape;
  // A missing or non-positive encoded size gives way to the size in the description itself.
  if (!read(description, 'encw', &shape.width) || shape.width < 1) shape.width = (*description)->width;
  if (!read(description, 'ench', &shape.height) || shape.height < 1) shape.height = (*description)->height;
  shape.hasAperture = read(description, 'clap', &shape.aperture);
  // A spacing of zero would make no ratio, so such an aspect counts as absent.
  shape.hasPixelAspect = read(description, 'pasp', &shape.pixelAspect) &&
                         shape.pixelAspect.horizontalSpacing != 0 && shape.pixelAspect.verticalSpacing != 0;
  shape.hasFields = read(description, 'fiel', &shape.fields);
  return shape;
}

// Sets what the duct and its sequence know of one frame, for as long as the object lives.
class CurrentFrame {
 public:
  // NULL when memory is short.
  CurrentFrame(DecompressionDuct& duct, ICMDecompressionFrameOptionsRef options,
               const ICMFrameTimeRecord* time, void* refCon)
      : duct_(duct), options_(Owned<ICMDecompressionFrameOptionsRef>::retained(options)) {
    frame_ = makeRecord<SessionFrame>();
    // With no record nothing in the duct has been touched yet, and the destructor likewise leaves
    // it alone.
    if (!frame_) return;
    const DecompressionValues& values = valuesOf(duct.session->options);
    frame_->duct = &duct;
    frame_->refCon = refCon;
    frame_->apertureMode = values.apertureMode;
    frame_->shape = shapeOf(duct.sequence->description);
    if (options) frame_->forcedBuffer = options->forcedBuffer;
    if (time) {
      frame_->time = readFrameTime(*time);
      frame_->isNotShown = frame_->time.flags & frameIsNotDisplayed;
    }
    duct.apertureMode = values.apertureMode;
    duct.options = duct.session->options;
    duct.frameOptions = options;
    duct.needsNoDisplayOrder = duct.session->options && !values.needsDisplayOrder;
    // The options' output-ahead time counts only if value and scale are both positive; 0/600 falls
    // back to that of the session.
    const bool isStated = values.outputAhead.value > 0 && values.outputAhead.scale > 0;
    const TimeRecord& ahead = isStated ? values.outputAhead : duct.session->outputAhead;
    duct.outputAhead = {ahead.value, ahead.scale};
    // A client may decode the next frame when it hears of this one.
    before_ = std::exchange(duct.frame, frame_);
  }
  // The duct stops pointing to the record before this object lets go of it.
  ~CurrentFrame() {
    if (!frame_) return;
    duct_.frame = before_;
    duct_.frameOptions = nullptr;
    duct_.framesAreShownByHand = duct_.framesAreDecodedNow = false;
    letGo(frame_);
  }
  CurrentFrame(const CurrentFrame&) = delete;
  CurrentFrame& operator=(const CurrentFrame&) = delete;
  explicit operator bool() const { return frame_; }
  SessionFrame* operator->() const { return frame_; }
  SessionFrame* get() const { return frame_; }

 private:
  DecompressionDuct& duct_;
  // Members go after the destructor's body, so the options outlive their use through the duct.
  Owned<ICMDecompressionFrameOptionsRef> options_;
  // before_ is the frame that was current when this one began, and null if there was none.
  SessionFrame *frame_ = nullptr, *before_ = nullptr;
};

// The session's options may have changed since the last frame.
void bringUpToDate(DecompressionDuct& duct) {
  const ICMDecompressionSessionOptionsRef options = duct.session->options;
  if (!options) return;
  // The seed tells whether the list changed, so the sequence hears of it only then and not at each
  // frame.
  if (duct.preferredCodecsSeed != options->preferredCodecsSeed) {
    const Handle codecs = options->preferredCodecs;
    ICMSequenceSetInfo(duct.sequence, 'punt', &codecs, sizeof codecs);
    duct.preferredCodecsSeed = options->preferredCodecsSeed;
  }
  if (duct.sequence->accuracy != options->values.accuracy) {
    SetDSequenceAccuracy(duct.sequence, options->values.accuracy);
  }
  const std::uint32_t fields = fieldFlagsOf(options->values);
  // The mask confines both the comparison and the change to the field flags; other settings of the
  // sequence stay.
  if ((duct.sequence->settings & fieldFlags) != fields) SetDSequenceFlags(duct.sequence, fields, fieldFlags);
}

// The answer holds only for the moment of the lock; the queue may change as soon as it is
// released.
bool hasWaitingFrames(ICMSequence sequence) {
  const MutexHold hold(sequence->queue.lock);
  return sequence->queue.scheduled != nullptr;
}

// While the clock stands still nothing would show a frame whose time has come already.
void noteWhetherDue(DecompressionDuct& duct, SessionFrame& frame) {
  const ICMFrameTimeRecord& time = frame.time;
  // Goes on only for a frame with a time base that stands still and a positive rate of its own,
  // and only if no earlier frame waits, which this one would otherwise overtake.
  if (time.flags & frameIsShownByHand || !time.base || time.rate <= 0 || GetTimeBaseRate(time.base) != 0 ||
      duct.session->rtch != 0 || hasWaitingFrames(duct.sequence)) {
    return;
  }
  TimeRecord now{};
  GetTimeBaseTime(time.base, time.scale, &now);
  wide ahead = icmDecompressionSessionGetOutputAheadAdjustTime(duct, time.scale, time.rate);
  if (duct.poolFormat == 'glop' && isSetting(duct.aheadOfOutput)) ahead *= duct.aheadOfOutput;
  // With a scale of 600, a clock at 1000 and 60 units ahead, latest is 1060. A frame for 1050 is
  // due, and one for 1100 is not, unless its decode time has come.
  const wide latest = now.value + ahead;
  const bool hasDecodeTime = time.flags & frameHasDecodeTime;
  frame.isDue = time.value <= latest || (hasDecodeTime && time.decodeTime <= latest);
  duct.framesAreShownByHand = frame.isDue;
  // A frame that is not due may still be decoded early, up to one duration ahead. With latest at
  // 1060 and a duration of 30, a decode time of 1080 qualifies. A negative duration counts as 0.
  duct.framesAreDecodedNow =
      !frame.isDue && hasDecodeTime && time.decodeTime <= latest + std::max(time.duration, 0);
}

// Shows what waits for this moment of the sequence's own clock.
void showNow(ICMSequence sequence, const ICMFrameTimeRecord& time) {
  wide value = 0;
  TimeScale scale = 1;
  // The present display time is kept so that it can be put back; if it cannot be read, 0 at scale
  // 1 takes its place.
  if (GetDSequenceNonScheduledDisplayTime(sequence, &value, &scale) != noErr) {
    value = 0;
    scale = 1;
  }
  // Moving the clock to the frame's time shows the frame, and the second call undoes the move.
  SetDSequenceNonScheduledDisplayTime(sequence, time.value, time.scale, 0);
  SetDSequenceNonScheduledDisplayTime(sequence, value, scale, 0);
}

}  // namespace

std::int32_t icmDecompressionSessionGetOutputAheadAdjustTime(const SessionDestination& duct, TimeScale scale,
                                                             Fixed rate) {
  if (rate == 0 || duct.outputAhead.value <= 0 || duct.outputAhead.scale <= 0) return 0;
  // Rounds to the nearest unit: 2/30 of a second at a scale of 1000 is 66.67, plus 0.5 is 67.17,
  // cut to 67.
  const double ahead = static_cast<double>(duct.outputAhead.value) * scale / duct.outputAhead.scale + 0.5;
  // The clamp keeps the conversion to 32 bits defined for large scales. Backwards playback turns
  // the sign round.
  const auto whole = static_cast<std::int32_t>(std::clamp<double>(ahead, 0, INT32_MAX));
  return rate < 0 ? -whole : whole;
}

OSErr ICMDecompressionSessionDecodeFrame(ICMDecompressionSessionRef session, const void* data,
                                         std::size_t dataSize, ICMDecompressionFrameOptionsRef options,
                                         const ICMFrameTimeRecord* time, void* refCon) {
  // The sequence takes the size as a signed 32-bit number, hence the upper limit.
  if (!session || !data || dataSize == 0 || dataSize > INT32_MAX) return paramErr;
  // The client may let go of the session when it hears of the frame.
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  DecompressionDuct& duct = *session->duct;
  // This comes before the frame is set up, so that the sequence decodes it with the present
  // options.
  bringUpToDate(duct);
  const CurrentFrame frame(duct, options, time, refCon);
  if (!frame) return memFullErr;
  if (time) noteWhetherDue(duct, *frame.get());
  const auto flags = static_cast<std::uint16_t>(frameUpdatesNoScreen |
                                                (options && options->isDifference ? frameIsDifference : 0) |
                                                (frame->isNotShown ? frameOnlyLeadsOn : 0));
  ICMCompletionProcRecord completion{decompressionSessionCompletionProc, frame.get()};
  // Runs twice at most: a retry sets cannotSchedule, which makes waits false, and then the
  // condition for another retry cannot hold.
  for (;;) {
    const bool waits = time && !(session->decodesWithoutScheduling && duct.cannotSchedule);
    if (time && !waits) {
      // Without scheduling the sequence gets no time record, so the frame number has to be handed
      // over directly. A number of 0 leaves the sequence's own.
      if (frame->time.frameNumber != 0) duct.sequence->frameNumber = frame->time.frameNumber;
      duct.framesAreShownByHand = duct.framesAreDecodedNow = frame->isDue = false;
    }
    // A scheduled frame that has neither a time base nor the flag for showing by hand is reported
    // without its time.
    frame->reportsTime = time && (!waits || frame->time.base || frame->time.flags & frameIsShownByHand);
    const OSErr error =
        DecompressSequenceFrameWhen(duct.sequence, data, static_cast<std::int32_t>(dataSize), flags, nullptr,
                                    &completion, waits ? &frame->time : nullptr);
    if (error == frameNotScheduled && session->decodesWithoutScheduling && waits) {
      // The mark stays in the duct, so later frames skip the scheduled attempt. The tracking
      // callback has kept silent about the refusal, as the mark was not yet set.
      duct.cannotSchedule = true;
      continue;
    }
    // The clock stands still, so a due frame needs this push once it has been accepted.
    if (error == noErr && frame->isDue) showNow(duct.sequence, frame->time);
    return error;
  }
}

// The buffer already holds a picture, so it bypasses the sequence and goes straight to delivery.
OSErr ICMDecompressionSessionSendPixelBuffer(ICMDecompressionSessionRef session, VIPixelBufferRef buffer,
                                             ICMDecompressionFrameOptionsRef options,
                                             const ICMFrameTimeRecord* time, void* refCon) {
  if (!session || !buffer) return paramErr;
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  DecompressionDuct& duct = *session->duct;
  const CurrentFrame frame(duct, options, time, refCon);
  if (!frame) return memFullErr;
  // A frame that is not to be shown has nothing to decode here either, so it succeeds without a
  // report.
  if (frame->isNotShown) return noErr;
  if (frame->time.flags & frameIsShownByHand) return paramErr;
  frame->reportsTime = time;
  const std::int32_t width = VIPixelBufferGetWidth(buffer), height = VIPixelBufferGetHeight(buffer);
  const bool isOfOtherSize = duct.sentWidth != width || duct.sentHeight != height;
  // Pools are built when there are none, or when the size differs from that of the last buffer
  // they were built for. The size is noted only on success, so a failed build is tried again with
  // the next buffer.
  if (!duct.pool || (duct.sentWidth > 0 && isOfOtherSize)) {
    // Without them the picture goes as it is.
    if (ICMBuildDecompressionDuctPixelBufferPools(&duct, width, height) == noErr) {
      duct.sentWidth = width;
      duct.sentHeight = height;
    }
  }
  keepForDelivery(duct);
  // Both flags together make this report the frame's last. An error in preparing the picture
  // reaches the client through the callback, not through the result.
  icmCallDecompressionTrackingCallback(frame.get(), noErr, sourceIsDone | destinationIsDone, buffer);
  return noErr;
}
