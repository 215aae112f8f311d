// The way of a frame from the client to the compressor.
#include <algorithm>
#include <utility>

#include "host/fixed.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/string.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/compression/frames.h"
#include "imagesession/compression_session.h"
#include "imagesession/numbers.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/pixel_formats.h"

namespace {

// --- Buffers that the compressor cannot take as they are

MRTypeRef attributeOf(const Encoder& encoder, MRStringRef key) {
  // An encoder without attributes wants nothing in particular, so the callers see the same NULL as
  // for a missing key. The value is borrowed from the dictionary.
  return encoder.attributes ? MRDictionaryGetValue(encoder.attributes, key) : nullptr;
}

MRDictionaryRef wantedAperture(const Encoder& encoder) {
  const MRDictionaryRef own = asDictionary(attributeOf(encoder, kVIImageBufferCleanApertureKey));
  return own ? own : asDictionary(attributeOf(encoder, kVIImageBufferPreferredCleanApertureKey));
}

// If both sides state an aperture, the two are compared. If only one does, it is held against the
// full width and height of the buffer, so an aperture that covers the whole picture counts as
// none. If neither does, there is no difference.
bool hasOtherAperture(const Encoder& encoder, VIPixelBufferRef buffer) {
  const MRDictionaryRef wanted = wantedAperture(encoder);
  const MRDictionaryRef own =
      asDictionary(VIBufferGetAttachment(buffer, kVIImageBufferCleanApertureKey, nullptr));
  if (wanted && own) return !icmCleanAperturesMatch(wanted, own);
  return (wanted || own) && !icmPixelBufferWidthAndHeightMatchCleanAperture(buffer, wanted ? wanted : own);
}

bool hasOtherPixelAspect(const Encoder& encoder, VIPixelBufferRef buffer) {
  double wanted[2], own[2];
  icmExtractPixelAspectRatio(asDictionary(attributeOf(encoder, kVIImageBufferPixelAspectRatioKey)),
                             &wanted[0], &wanted[1]);
  icmExtractPixelAspectRatio(
      asDictionary(VIBufferGetAttachment(buffer, kVIImageBufferPixelAspectRatioKey, nullptr)), &own[0],
      &own[1]);
  // Compares the ratios by cross-multiplying, which needs no division: 10:11 and 20:22 both give
  // 220 and count as equal.
  return wanted[0] * own[1] != own[0] * wanted[1];
}

bool hasOtherMatrix(const Encoder& encoder, VIPixelBufferRef buffer) {
  const auto is709 = [](MRStringRef matrix) {
    return matrix && MREqual(matrix, kVIImageBufferYCbCrMatrix_ITU_R_709_2);
  };
  const MRStringRef wanted = asString(attributeOf(encoder, kVIImageBufferYCbCrMatrixKey));
  // Only tells ITU-R 709 from everything else, and a buffer without a matrix counts as not 709. So
  // a compressor that wants 709 gets a copy of an untagged buffer, while one that wants another
  // matrix takes it as it is.
  return wanted && is709(wanted) !=
                       is709(asString(VIBufferGetAttachment(buffer, kVIImageBufferYCbCrMatrixKey, nullptr)));
}

bool mustCopy(const Encoder& encoder, VIPixelBufferRef buffer) {
  if (!VIPixelBufferIsCompatibleWithAttributes(buffer, encoder.attributes)) return true;
  const CompressionValues& values = encoder.values();
  // These two modes depend on the shape of the picture, so aperture, pixel aspect and the extra
  // aspect factor matter for them. For 'sc2c' only the aperture does, and for other modes none of
  // these forces a copy. The matrix is checked in every mode.
  const bool mindsShape = values.scalingMode == 'trim' || values.scalingMode == 'lett';
  if ((mindsShape || values.scalingMode == 'sc2c') && hasOtherAperture(encoder, buffer)) return true;
  if (mindsShape && (hasOtherPixelAspect(encoder, buffer) || values.aspectFactor != fixedOne)) return true;
  return hasOtherMatrix(encoder, buffer);
}

// The gamma that the compressor wants, if it does. Nothing that shows pictures converts gamma, so those that
// get another one without need look darker.
Owned<MRTypeRef> wantedGamma(const Encoder& encoder, VIPixelBufferRef copy) {
  if (const MRTypeRef stated = attributeOf(encoder, kVIImageBufferGammaLevelKey)) {
    return Owned<MRTypeRef>::retained(stated);
  }
  const MRTypeRef usesDefault = attributeOf(encoder, MRLiteral("UseDefaultGammaLevelForPixelFormatType"));
  ICMPixelFormatInfo info{sizeof info};
  // The attribute must be the boolean true object itself, as the comparison is by address.
  if (usesDefault != MRTypeRef{kMRBooleanTrue} ||
      ICMGetPixelFormatInfo(VIPixelBufferGetPixelFormatType(copy), &info) != noErr) {
    return {};
  }
  // Fixed point with 16 fraction bits: 0x1CCCC is 117964, and divided by 65536 that is about 1.8.
  // It serves for pixel formats that state no default.
  constexpr Fixed usualGamma = 0x1CCCC;
  const Fixed gamma = info.defaultGammaLevel ? info.defaultGammaLevel : usualGamma;
  return Owned<MRTypeRef>(newNumber(gamma / 65536.0).give());
}

OSErr copyBuffer(Encoder& encoder, VIPixelBufferRef source, VIPixelBufferRef* result) {
  // The pool is built when the first copy is needed and then serves the later ones.
  if (!encoder.compressorPool) {
    if (const OSErr error = icmCompressionSessionBuildPixelBufferPools(encoder)) return error;
  }
  Owned<VIPixelBufferRef> copy;
  OSErr error = VIPixelBufferPoolCreatePixelBuffer(nullptr, encoder.compressorPool, copy.out());
  if (error != noErr) return error;
  const auto attach = [&](MRStringRef key, MRTypeRef value) {
    // A NULL value means that the compressor has no wish, and the copy then gets no attachment
    // from here.
    if (value) VIBufferSetAttachment(copy, key, value, kVIAttachmentModeShouldPropagate);
  };
  attach(kVIImageBufferPreferredCleanApertureKey, wantedAperture(encoder));
  attach(kVIImageBufferPixelAspectRatioKey, attributeOf(encoder, kVIImageBufferPixelAspectRatioKey));
  // The temporary number lives until the end of this statement, long enough for the attachment to
  // be made.
  attach(kVIImageBufferGammaLevelKey, wantedGamma(encoder, copy));
  attach(kVIImageBufferYCbCrMatrixKey, attributeOf(encoder, kVIImageBufferYCbCrMatrixKey));
  const CompressionValues& values = encoder.values();
  error = icmCopyFromPixelBufferToPixelBuffer(source, copy, encoder.conversion, values.scalingMode,
                                              values.aspectFactor / 65536.0, assumeUsualGamma);
  // The result is written only on success. Otherwise copy lets go of its buffer on return.
  if (error == noErr) *result = copy.give();
  return error;
}

// --- Frames

// Options for a frame that has to be a key frame.
OSErr forceKeyFrame(ICMCompressionSessionRef session, ICMCompressionFrameOptionsRef given,
                    Owned<ICMCompressionFrameOptionsRef>* options) {
  // The client's options are copied rather than changed, since it may use the same object for
  // other frames that need not be key frames.
  const OSErr error = given ? ICMCompressionFrameOptionsCreateCopy(nullptr, given, options->out())
                            : ICMCompressionFrameOptionsCreate(nullptr, session, options->out());
  return error == noErr ? ICMCompressionFrameOptionsSetForceKeyFrame(*options, true) : error;
}

// Takes out a frame that did not get through.
void forget(Encoder& encoder, ICMCompressorSourceFrameRef frame) {
  // Letting go of the last reference runs finalizeSourceFrame, which tells the client. Declared
  // before the lock, these two are destroyed after it.
  Owned<ICMCompressorSourceFrameRef> held, waiting;  // released without the lock
  const Lock lock(encoder.lock);
  // A frame that is already done has been taken out, so a second call has no effect.
  if (frame->isDone) return;
  frame->isDone = true;
  if (encoder.heldSource == frame) waiting = std::exchange(encoder.heldSource, {});
  const auto pending = std::find_if(encoder.pending.begin(), encoder.pending.end(),
                                    [&](const auto& each) { return each.get() == frame; });
  if (pending != encoder.pending.end()) {
    // Moved out first, so that erase destroys an empty entry and releases no frame under the lock.
    held = std::move(*pending);
    encoder.pending.erase(pending);
  }
  // give adds an entry before the compressor is called, so a frame that failed there has left one
  // behind.
  std::erase_if(encoder.times,
                [&](const TimePair& pair) { return pair.displayNumber == frame->displayNumber; });
}

OSErr give(Encoder& encoder, ICMCompressorSourceFrameRef frame) {
  {
    // The bookkeeping is finished before the compressor is called, because it may deal with the
    // frame during that very call. The lock covers the bookkeeping alone and not the call.
    const Lock lock(encoder.lock);
    encoder.times.push_back({frame->displayTimeStamp, frame->displayDuration, 0, frame->displayNumber});
    frame->isWithCompressor = true;
  }
  return encoder.isFrameBased ? static_cast<OSErr>(ImageCodecEncodeFrame(encoder.codec(), frame, 0))
                              : encodeWithSequence(encoder, frame);
}

OSErr keepDelays(Encoder& encoder, ICMCompressorSourceFrameRef frame) {
  const CompressionValues& values = encoder.values();
  FramesDue due;
  if (values.mostDelayedFrames >= 0) {
    // Widened to 64 bits before subtracting, so frame 1 with a limit of 2 gives -1 and not a huge
    // unsigned number. Frame 10 with that limit makes everything up to frame 8 due, and a limit of
    // 0 makes the frame itself due.
    due.displayNumber = std::int64_t{frame->displayNumber} - values.mostDelayedFrames;
  }
  if (values.longestDelay >= 0 && frame->validTimeFlags & displayTimeIsValid) {
    // With a longest delay of 600, a frame at time 3000 makes those up to 2400 due. A frame
    // without a valid time cannot say what is due by time.
    due.displayTimeStamp = frame->displayTimeStamp - values.longestDelay;
  }
  return encoder.isFrameBased && (due.displayNumber || due.displayTimeStamp)
             ? icmCompressionSessionCompleteFramesUpToDisplayNumberAndDisplayTimeStamp(encoder, due)
             : OSErr{noErr};
}

// Lets the frame in, and those that have waited for it.
OSErr submit(Encoder& encoder, Owned<ICMCompressorSourceFrameRef> frame) {
  Owned<ICMCompressorSourceFrameRef> waiting;
  SourceFrameState& state = *frame.get();
  // Equality is meant here: the frame has a time but no duration, and the compressor needs one.
  // The frame then stays in heldSource until the next frame arrives.
  const bool mustWait = encoder.values().needsDurations && state.validTimeFlags == displayTimeIsValid;
  {
    // Numbering, queueing and the exchange of the held frame happen under one lock, so frames
    // stand in pending in the order of their numbers.
    const Lock lock(encoder.lock);
    state.displayNumber = encoder.nextDisplayNumber;
    if (encoder.passModeFlags & passEmitsFrames) encoder.pending.push_back(frame);
    ++encoder.nextDisplayNumber;
    if (state.displayNumber == 1 && state.validTimeFlags & displayTimeIsValid) {
      // Decode times start from the display time of the first frame, if it has one.
      encoder.nextDecodeTimeStamp = state.displayTimeStamp;
    }
    // Takes the frame held so far and leaves this one, or nothing, in its place. At most one frame
    // is held at a time.
    waiting = std::exchange(encoder.heldSource, mustWait ? frame : Owned<ICMCompressorSourceFrameRef>());
  }
  if (waiting) {
    if (state.validTimeFlags & displayTimeIsValid) {
      // The held frame lasts until this one begins: held at 100 and followed at 140, it gets a
      // duration of 40. If this frame has no valid time, the held one goes on without a duration.
      waiting.get()->displayDuration = state.displayTimeStamp - waiting.get()->displayTimeStamp;
      waiting.get()->validTimeFlags |= displayDurationIsValid;
      const Lock lock(encoder.lock);
      // Keeps the remembered duration at 1 or more, even when two frames have the same time. The
      // frame's own duration is not raised.
      encoder.lastDuration = std::max<TimeValue64>(waiting.get()->displayDuration, 1);
    }
    // After an error the client knows that its frame is not in.
    if (const OSErr error = icmCompressionSessionEncodeSourceFrame(encoder, waiting)) {
      // The new frame is already numbered and perhaps in pending or heldSource, so it has to be
      // taken out too. Its display number is not given back, which leaves a gap.
      forget(encoder, frame);
      return error;
    }
  }
  return mustWait ? OSErr{noErr} : icmCompressionSessionEncodeSourceFrame(encoder, frame);
}

}  // namespace

OSErr icmCompressionSessionEncodeSourceFrame(Encoder& encoder, ICMCompressorSourceFrameRef frame) {
  // Exceptions become error codes here, so one thrown by the compressor's side also leads to
  // forget.
  const OSErr error = withoutExceptions([&] { return give(encoder, frame); });
  // The frame is in by now. An error in completing older frames is returned, but the frame is not
  // taken out for it.
  if (error == noErr) return keepDelays(encoder, frame);
  forget(encoder, frame);
  return error;
}

OSErr icmCompressionSessionEncodeFrameInternal(ICMCompressionSessionRef session, VIPixelBufferRef buffer,
                                               TimeValue64 displayTimeStamp, TimeValue64 displayDuration,
                                               std::uint32_t validTimeFlags,
                                               ICMCompressionFrameOptionsRef frameOptions,
                                               const ICMSourceTrackingCallbackRecord* tracking,
                                               Word frameRefCon, bool copiesAlways) {
  Encoder* const encoder = validEncoder(session);
  // A frame without pixels is allowed only in a pass that needs none.
  if (!encoder || (!buffer && !(encoder->passModeFlags & passNeedsNoPixels))) return paramErr;
  // A procedure of the client's may release it.
  const auto held = Owned<ICMCompressionSessionRef>::retained(session);
  return withoutExceptions([&]() -> OSErr {
    if (const OSErr error = icmCompressionSessionPrepareCompressor(*encoder)) return error;
    Owned<VIPixelBufferRef> copy;
    // Copies when the caller insists or when the compressor cannot take the buffer. Later steps
    // then use the copy alone.
    if (buffer && (copiesAlways || mustCopy(*encoder, buffer))) {
      if (const OSErr error = copyBuffer(*encoder, buffer, copy.out())) return error;
      if (tracking && tracking->procedure) {
        // The client may reuse its buffer from here on. There is no frame object yet, hence the
        // NULL.
        tracking->procedure(tracking->refCon, sourceBufferIsReleased | sourceBufferWasCopied, frameRefCon,
                            nullptr);
      }
    }
    Owned<ICMCompressorSourceFrameRef> frame(
        createInstance<ICMCompressorSourceFrame>(nullptr, ICMCompressorSourceFrameGetTypeID()));
    if (!frame) return memFullErr;
    SourceFrameState& state = *frame.get();
    // Set first, because the description and the time getter follow this pointer without checking
    // it.
    state.encoder = Kept(encoder);
    state.options = Owned<ICMCompressionFrameOptionsRef>::retained(frameOptions);
    bool isForced;
    {
      const Lock lock(encoder->lock);
      // Reads and clears the request in one step under the lock, so that one request forces one
      // key frame even if several threads submit frames.
      isForced = std::exchange(encoder->forcesKeyFrame, false);
    }
    if (isForced) {
      if (const OSErr error = forceKeyFrame(session, frameOptions, &state.options)) return error;
    }
    // Keeps the finalizer and the detach call from reporting the client's buffer a second time.
    state.isCopy = copy.get() != nullptr;
    state.buffer = copy ? copy : Owned<VIPixelBufferRef>::retained(buffer);
    state.displayTimeStamp = displayTimeStamp;
    state.displayDuration = displayDuration;
    // Unknown bits have to go, because submit compares the flags for equality and an extra bit
    // would let a frame without a duration pass unheld.
    state.validTimeFlags = validTimeFlags & (displayTimeIsValid | displayDurationIsValid);
    // The record is copied, so the client's own need not outlast this call. The refCon inside it
    // must stay usable until the frame is released.
    if (tracking) state.tracking = *tracking;
    state.refCon = frameRefCon;
    return submit(*encoder, std::move(frame));
  });
}

OSErr ICMCompressionSessionEncodeFrame(ICMCompressionSessionRef session, VIPixelBufferRef buffer,
                                       TimeValue64 displayTimeStamp, TimeValue64 displayDuration,
                                       std::uint32_t validTimeFlags,
                                       ICMCompressionFrameOptionsRef frameOptions,
                                       const ICMSourceTrackingCallbackRecord* tracking, Word frameRefCon) {
  // The client's buffer is used directly unless mustCopy finds a reason against it, so the client
  // should leave the pixels alone until it is told of the release.
  return icmCompressionSessionEncodeFrameInternal(session, buffer, displayTimeStamp, displayDuration,
                                                  validTimeFlags, frameOptions, tracking, frameRefCon, false);
}
