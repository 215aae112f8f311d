/*
 * Decompresses one frame of a sequence, or shows again what its image buffer holds.
 * DoBandedDecompress makes a Decompression for the one call, and run leads it through prepare,
 * checkTime, drawFrame and finish. What differs from the last frame is gathered as bits in the
 * sequence's changes, and prepare chooses a codec anew when they ask for it. The codec draws
 * either to the destination or into the image buffer, from which copyToDestination goes on. A
 * frame may be finished when the call returns, or be left to the codec to report later.
 */
#include "imagesequence/decompression.h"

#include <cstring>
#include <utility>

#include "foundation/mutexes.h"
#include "host/clock.h"
#include "host/grevel/errors.h"
#include "imagesequence/completion.h"
#include "imagesequence/image_buffer.h"
#include "imagesequence/screen_access.h"
#include "imagesequence/smart_progress.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/times.h"
#include "movie/handles.h"
#include "movie/port_state.h"

namespace {

// What makes it necessary to ask the codec again.
constexpr std::uint32_t formChanges = matrixChanged | sourceRectChanged | maskChanged | matteChanged |
                                      modeChanged | colorsChanged | accuracyChanged | destinationChanged |
                                      mustChooseCodec;

// Whether the codec is to blame. Those that are left out say something about the frame, or about its time.
bool isCodecsFault(OSErr error) {
  // Success is listed as well, so drawFrame can ask about whatever result it gets.
  switch (error) {
    case noErr:
    case frameNotScheduled:
    case framesWereFlushed:
    case -8978:
    case noImageBuffer:
    case framesOutOfOrder:
    case codecAborted:
    case -8969:
    case -8970:
    case noFrameData:
    case -8987:
    case -8989:
    case codecLostBuffers:
      return false;
    default:
      return true;
  }
}

// One call's work on a sequence that outlives it. The work is a copy, because transcode puts other
// data in its place. The destructor gives that data back and restores the sequence's data size; a
// copy of the object would do so twice, hence there is none.
class Decompression {
 public:
  Decompression(ICMSequence sequence, const FrameWork& work) : sequence_(sequence), work_(work) {}
  ~Decompression() {
    if (!transcoded_) return;
    ImageTranscodeDisposeFrameData(sequence_->transcoder, transcoded_);
    sequence_->dataSize = givenSize_;
  }
  Decompression(const Decompression&) = delete;
  Decompression& operator=(const Decompression&) = delete;

  OSErr run();

 private:
  bool isAsynchronous() const { return work_.completion || work_.time; }
  bool onlyShows() const { return sequence_->flags & frameOnlyUpdatesScreen; }
  bool needsBuffer() const { return sequence_->flags & (frameUpdatesNoScreen | frameUsesImageBuffer); }
  // Whether the codec may go on after the call. What it draws into a buffer has to be copied on, and
  // transcoded data does not stay.
  bool codecCompletes() const {
    // The answer depends on the transcoded data, the image buffer and the capabilities of the
    // chosen codec, so it holds only after prepare. callCodec stores it in isLeftToCodec_.
    return work_.time || (work_.completion && !sequence_->imageBuffer && !transcoded_ &&
                          sequence_->capabilities.flags & codecCompletesItself);
  }
  ICMCompletionProcRecord client() const {
    // completeSilently is recognised by its address. The client then has nobody to call, yet the
    // frame still counts as asynchronous, because the work's completion is not null.
    const bool isReal = work_.completion && work_.completion != completeSilently;
    return isReal ? *work_.completion : ICMCompletionProcRecord{};
  }

  OSErr transcode();
  void noteDestination();
  void noteClip();
  OSErr prepare();
  OSErr checkTime() const;
  OSErr drawFrame();
  OSErr decompress();
  OSErr callCodec(CodecDecompressParams& parameters);
  void copyToDestination();
  OSErr finish(OSErr error);
  void answer(std::uint16_t flags) const {
    // A sequence may be drawn once for each device; the first one alone answers, so that the
    // others do not mix in theirs.
    if (work_.outFlags && sequence_->isFirstDevice) *work_.outFlags |= flags;
  }

  ICMSequence sequence_;
  FrameWork work_;
  void* transcoded_ = nullptr;
  std::int32_t givenSize_ = 0;  // of the data before that
  bool isNew_ = false;          // in whatever the codec was asked about
  // Set by callCodec and taken back when the codec fails. While it holds, drawFrame does not wait
  // for the codec, and finish does not tell the client.
  bool isLeftToCodec_ = false;
};

OSErr Decompression::transcode() {
  if (!sequence_->transcoder || onlyShows() || !work_.data) return noErr;
  // A waiting frame would need its data after this call, but the destructor disposes of transcoded
  // data.
  if (work_.time) return frameNotScheduled;
  std::int32_t size = 0;
  const OSErr error =
      ImageTranscodeFrame(sequence_->transcoder, work_.data, sequence_->dataSize, &transcoded_, &size);
  if (error != noErr) return error;
  work_.data = transcoded_;
  // If 5000 bytes become 7200, the sequence says 7200 while the codec works, and 5000 again after
  // the destructor.
  givenSize_ = std::exchange(sequence_->dataSize, size);
  return noErr;
}

// Compares the destination with that of the last frame and remembers the new one at once. The bits
// it sets stay until prepare succeeds, so a change is not lost when this frame fails.
void Decompression::noteDestination() {
  const PixMap& map = *work_.pixels;
  const std::uint32_t seed = map.colorTable ? std::uint32_t{(*map.colorTable)->seed} : 0;
  auto& last = sequence_->lastDestination;
  const std::int32_t rowBytes = KMGetPixMapPtrRowBytes(&map);
  if (map.baseAddr != last.address || rowBytes != last.rowBytes || map.bounds != last.bounds) {
    sequence_->changes |= destinationChanged;
  }
  const Fixed gamma = KMGetPixMapPtrRequestedGammaLevel(&map);
  if (std::exchange(sequence_->lastGamma, gamma) != gamma) sequence_->changes |= destinationChanged;
  if (seed != last.colorSeed) sequence_->changes |= colorsChanged;
  last = {map.baseAddr, rowBytes, map.bounds, seed};
}

void Decompression::noteClip() {
  if (AreRegionsEqual_priv(work_.clip, sequence_->lastClip)) return;
  sequence_->changes |= maskChanged;
  // A copy is kept, since the client may alter its region in place; compared with itself, it would
  // show no change.
  RgnHandle copy = work_.clip ? NewRgn() : nullptr;
  if (copy) CopyRgn(work_.clip, copy);
  replaceRegion(&sequence_->lastClip, copy);
}

// Brings the sequence into a state in which the codec can be called. The destination and clip must
// be noted before isNew_ is worked out, as they add to the changes it looks at.
OSErr Decompression::prepare() {
  if (const CodecThreadState* thread = ICMGetPerThreadStorage(); thread && thread->isCancelled) {
    return codecAborted;
  }
  if (work_.time && sequence_->crossesDevices) return frameNotScheduled;
  if (const OSErr error = transcode()) return error;
  // Showing again takes no codec, just the buffer that an earlier frame has filled.
  if (onlyShows()) return sequence_->imageBuffer ? noErr : cannotShowAgain;
  noteDestination();
  noteClip();
  isNew_ = !sequence_->codec || !sequence_->isPrepared || sequence_->changes & formChanges ||
           sequence_->failedCodec || (needsBuffer() && !sequence_->imageBuffer);
  if (isNew_) {
    // Frames that wait were scheduled under the old form, so they are flushed before a codec is
    // chosen. A timed frame is then turned away for its client to offer again; the change bits
    // stay set, so the next attempt still chooses anew.
    if (sequence_->scheduled) {
      CDSequenceFlush(sequence_);
      if (work_.time) return framesWereFlushed;
    }
    const OSErr error = chooseCodec(sequence_, work_);
    // Cleared whatever the choice gave, but not before chooseCodec has returned. If the choice
    // failed, isPrepared stays false and the next frame chooses again.
    sequence_->failedCodec = nullptr;
    sequence_->isPrepared = error == noErr;
    if (error != noErr) return error;
  }
  sequence_->changes &= ~(formChanges | matrixMoved | isPreparing);
  return noErr;
}

// Frames that wait must share a clock and come in its order, unless the codec sorts them.
OSErr Decompression::checkTime() const {
  if (!work_.time) return noErr;
  const CodecCapabilities& can = sequence_->capabilities;
  constexpr std::uint32_t keeps = codecKeepsFrames | codecCompletesItself;
  const bool sorts = can.moreFlags & codecReordersFrames;
  const bool waits = (can.flags & keeps) == keeps || (sorts && work_.time->flags & frameIsShownByHand);
  if (!waits || sequence_->imageBuffer) return frameNotScheduled;
  // Held to the end, as the last frame's time is read from the schedule.
  const MutexHold hold(sequence_->scheduleLock);
  if (!sequence_->scheduled) return noErr;
  const ICMFrameTimeRecord &last = sequence_->scheduled->time, &next = *work_.time;
  if (last.base != next.base) return framesWereFlushed;
  if (sorts) return noErr;
  TimeRecord difference{next.value, next.scale, nullptr};
  const TimeRecord before{last.value, last.scale, nullptr};
  SubtractTime(&difference, &before);
  // Played forwards, each frame must come after the last: 1200 after 600 on a scale of 600 gives
  // 600 and passes. With a negative rate the difference must be below 0. An equal time is out of
  // order either way.
  return (next.rate < 0 ? difference.value < 0 : difference.value > 0) ? noErr : framesOutOfOrder;
}

// Calls the codec and settles who reports the frame. The schedule entry and the outstanding bits
// are set before the call, because the codec may report the frame before it returns.
OSErr Decompression::callCodec(CodecDecompressParams& parameters) {
  ICMCompletionProcRecord& completion = parameters.completion;
  SequenceShared& shared = *sequence_->shared;
  isLeftToCodec_ = codecCompletes();
  if (work_.time) {
    ScheduledFrame* frame = scheduleFrame(sequence_, *work_.time, client());
    if (!frame) return memFullErr;
    completion = {ICM2AsyncProc, frame};
    parameters.time = &frame->time;
    sequence_->changes |= framesAreOutstanding;
  } else if (isLeftToCodec_) {
    completion = {SmartAsyncProc, sequence_};
    sequence_->changes |= framesAreOutstanding | codecMayBeBusy;
  }
  // For a frame that waits, the codec does it when the time has come.
  const bool shields = shared.shieldsCursor && !sequence_->imageBuffer && !work_.time;
  if (shields) SetDAsync(sequence_, true);
  const auto error = static_cast<OSErr>(ImageCodecBandDecompress(sequence_->codec, &parameters));
  // When the codec goes on after the call, the cursor stays shielded, unless the codec failed and
  // will not report.
  if (shields && (!isLeftToCodec_ || error != noErr)) SetDAsync(sequence_, false);
  if (error != noErr && work_.time) unscheduleFrame(completion.refCon.to<ScheduledFrame*>());
  if (error != noErr && isLeftToCodec_) {
    isLeftToCodec_ = false;
    // Nobody will report this frame, so nobody may wait for it.
    const MutexHold hold(sequence_->scheduleLock);
    // Earlier frames may still wait, and then the bits are theirs and must stay.
    if (!sequence_->scheduled) sequence_->changes &= ~std::uint32_t{framesAreOutstanding | codecMayBeBusy};
  }
  answer(parameters.answers);
  return error;
}

OSErr Decompression::decompress() {
  const CodecTarget target = targetOf(sequence_, work_);
  CodecParameters parameters(sequence_, work_, target);
  CodecDecompressParams& record = parameters.record;
  if (isNew_) record.conditionFlags |= codecConditionAllNew;
  SmartProgress progress{};
  // The progress record lies on this stack, so a codec that may go on after the call does not get
  // it.
  if (!isAsynchronous() && work_.progress && work_.progress->procedure) {
    progress.client = work_.progress;
    progress.port = sequence_->port;
    progress.device = GetGDevice();
    progress.startTime = TickCount();
    record.progress = {SmartProgressProc, &progress};
  }
  if (sequence_->timeCodeFormat || sequence_->timeCode) {
    // Both are cleared as they are passed, so the codec hears of a time code once and not with
    // each frame.
    ImageCodecSetTimeCode(sequence_->codec, std::exchange(sequence_->timeCodeFormat, nullptr),
                          std::exchange(sequence_->timeCode, nullptr));
  }
  if (target.clip) {
    // A codec that goes on after the call still looks at it.
    MaskBitMap& mask = sequence_->maskBits;
    // A changed clip has made isNew_ true, so the mask is drawn again then and otherwise used as
    // it is. Its bounds are moved to (0, 0): left 100, top 50, right 420, bottom 290 becomes 0, 0,
    // 320, 240.
    if (isNew_ || !mask.baseAddr) {
      mask.bounds = target.destinationRect;
      OffsetRect(&mask.bounds, static_cast<std::int16_t>(-mask.bounds.left),
                 static_cast<std::int16_t>(-mask.bounds.top));
      CreateMaskBitMap(target.clip, &mask, &target.destinationRect);
    }
    if (!mask.baseAddr) return memFullErr;
    record.maskBits = &mask;
  }
  const SavedWorld before;
  if (sequence_->imageBuffer) SetGWorld(sequence_->imageBuffer, nullptr);
  return callCodec(record);
}

void Decompression::copyToDestination() {
  const PixMap* buffer = *GetPortPixMap(sequence_->imageBuffer);
  const Rect& to = sequence_->destinationRect;
  const Rect& from = isCopiedUpright(sequence_) ? sequence_->sourceRect : to;
  std::int16_t mode = sequence_->mode;
  constexpr std::int16_t quickDither = 0xC0;
  // Plain copying alone is replaced, and by accuracy: above 0x200 it becomes ditherMode, up to
  // that the quick one. Other modes stay as the client set them.
  if (mode == copyMode) mode = sequence_->accuracy > 0x200 ? std::int16_t{ditherMode} : quickDither;
  const bool shields = sequence_->shared->shieldsCursor;
  if (shields) SetDAsync(sequence_, true);
  if (sequence_->matte) {
    // The bit 0x80 is taken out for a copy through a matte, so the quick mode 0xC0 becomes 0x40.
    CheapCopyDeepMask(buffer, *sequence_->matte, work_.pixels, &from, &sequence_->matteRect, &to,
                      static_cast<std::int16_t>(mode & ~0x80), work_.clip, nullptr);
  } else {
    DoCopyBits(buffer, work_.pixels, &from, &to, mode, work_.clip, sequence_->codecType == 'raw ', nullptr);
  }
  if (shields) SetDAsync(sequence_, false);
}

OSErr Decompression::drawFrame() {
  if (sequence_->flags & frameUpdatesNoScreen && !sequence_->imageBuffer) return noImageBuffer;
  if (!onlyShows()) {
    const OSErr error = decompress();
    // Both notes are for the next frame: either one makes prepare choose a codec again.
    if (error == codecLostBuffers) sequence_->changes |= mustChooseCodec;
    if (isCodecsFault(error)) sequence_->failedCodec = sequence_->codecComponent;
    if (error != noErr) return error;
    // The buffer is copied on below, and the client may reuse its data once the call returns, so
    // the codec has to be done by then.
    if (!isLeftToCodec_) WaitSequenceDone(sequence_->codec, sequence_, false);
  }
  if (sequence_->imageBuffer) {
    if (std::exchange(sequence_->imageBufferIsNew, false)) answer(frameMadeImageBuffer);
    sequence_->access = throughImageBuffer;
    if (!(sequence_->flags & frameUpdatesNoScreen)) copyToDestination();
  } else {
    sequence_->access = direct;
    sequence_->lastPixels = *work_.pixels;
  }
  if (isLeftToCodec_) watchDestination(sequence_);
  sequence_->screenIsValid = true;
  return noErr;
}

// Tells the client, unless the codec will.
OSErr Decompression::finish(OSErr error) {
  if (sequence_->capabilities.flags & codecAnswersFrames) answer(0x800);
  if (work_.progress && work_.progress->procedure) work_.progress->procedure(2, 0, work_.progress->refCon);
  // These errors ask the client to offer the frame again. Its completion is not called for them,
  // or the frame would count as done.
  const bool isToTryAgain =
      error == framesWereFlushed || error == frameNotScheduled || error == framesOutOfOrder;
  if (!work_.completion || isLeftToCodec_ || isToTryAgain) return error;
  constexpr std::int16_t done = sourceIsDone | destinationIsDone;
  if (!work_.time) {
    // Takes the same way as a report from the codec itself, with the client that run put into the
    // shared record. A timed frame has its client in the work, and is answered directly.
    SmartAsyncProc(error, done, sequence_);
  } else if (const ICMCompletionProcRecord record = client(); record.procedure) {
    record.procedure(error, done, record.refCon);
  }
  return error;
}

OSErr Decompression::run() {
  // Other names of the same things.
  if (sequence_->flags & 0x2) sequence_->flags |= frameUsesImageBuffer;
  if (sequence_->mode == 0x103) sequence_->mode = copyMode;
  if (sequence_->mode == 0x143) sequence_->mode = ditherMode;
  if (work_.outFlags && sequence_->isFirstDevice) *work_.outFlags = 0;
  SequenceShared& shared = *sequence_->shared;
  // A timed frame carries its client in its schedule entry, so it must not disturb the shared
  // record, which may belong to a frame without a time.
  if (!work_.time) {
    shared.reported = 0;
    shared.completion = client();
  }
  const bool hasInput = work_.data || firstSource(sequence_);
  if (work_.onlyPrepares && !hasInput) return openFirstCodec(sequence_);
  OSErr error = prepare();
  // Mere preparation ends without finish, so neither progress nor completion is called.
  if (work_.onlyPrepares) return error;
  if (error == noErr) error = checkTime();
  if (error == noErr) error = drawFrame();
  // Reached after an error as well, since the client may have to be told of that too.
  return finish(error);
}

}  // namespace

// The object lasts until run has its result; its destructor then restores what transcoding changed
// in the sequence.
OSErr DoBandedDecompress(ICMSequence sequence, const FrameWork& work) {
  return Decompression(sequence, work).run();
}
