/*
 * Takes one frame from the caller's data through a chain of codecs to the device, or queues it for
 * its time. A Decompression lives for a single call, and its run() goes through prepare(),
 * drawFrame() and finish(). The first compares destination, clip and settings with the last
 * frame's and builds the chain again only if needed. The second passes the image from stage to
 * stage, where the buffer of one is the data of the next, or schedules all stages, last one first.
 * What must outlast the call is kept in the sequence; isLeftToCodec_ settles who reports the end.
 */
#include "imagesequence/decompression/decompression.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "foundation/mutexes.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "host/grevel/errors.h"
#include "host/grevel/pictures.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/shapes.h"
#include "imagesequence/chain/building.h"
#include "imagesequence/decompression/drawn_parts.h"
#include "imagesequence/decompression/fine_frame.h"
#include "imagesequence/decompression/frame_copies.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/frame_times.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/session_buffers.h"
#include "imagesequence/sessions/session_output.h"
#include "imagesequence/smart_progress.h"
#include "imagesequence/sources.h"
#include "imagesequence/timing/completion.h"
#include "imagesequence/timing/own_clock.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/missing_pixels.h"
#include "kinemo/times.h"
#include "movie/handles.h"

namespace {

constexpr std::uint16_t frameWasAnsweredByCodec = 0x800;

// What makes it necessary to ask the codecs again.
constexpr std::uint32_t formChanges = matrixChanged | matrixMoved | sourceRectChanged | maskChanged |
                                      matteChanged | modeChanged | colorsChanged | accuracyChanged |
                                      destinationChanged | mustChooseCodec;

// Whether the codec is to blame. Those that are left out say something about the frame, or about its time.
bool isCodecsFault(OSErr error) {
  // An unlisted error counts as the codec's fault, and drawBand() then reports the stage as
  // failed. codecLostBuffers is not blamed, but makes the next frame choose a codec again.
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

class Decompression {
 public:
  Decompression(ICMSequence sequence, const FrameWork& work) : sequence_(sequence), work_(work) {}
  ~Decompression() {
    // The transcoder's data goes with the call, and the size of the given data comes back, because
    // the next call starts from that size again.
    if (!transcoded_) return;
    ImageTranscodeDisposeFrameData(sequence_->transcoder, transcoded_);
    sequence_->dataSize = givenSize_;
  }
  // A copy would dispose of the transcoded data twice.
  Decompression(const Decompression&) = delete;
  Decompression& operator=(const Decompression&) = delete;

  OSErr run();

 private:
  bool isAsynchronous() const { return work_.completion || work_.time; }
  bool onlyShows() const { return sequence_->flags & frameOnlyUpdatesScreen; }
  // The frames of a session never reach a screen from here; their last stage has a buffer anyway.
  bool updatesNoScreen() const { return sequence_->flags & frameUpdatesNoScreen && !sequence_->session; }
  // The codec completes its frames with buffers of the graphics processor.
  bool isForGraphics() const { return sequence_->session && sequence_->session->poolFormat == 'glop'; }
  bool needsBuffer() const {
    return sequence_->flags & (frameUpdatesNoScreen | frameUsesImageBuffer) && !isForGraphics();
  }
  // What a further screen shows must not be decompressed again: it may build on what is there. But the
  // screens before may have got it without a buffer.
  bool isShownAgain() const {
    // A buffer alone does not prove that the image is in it: the last frame must have gone through
    // it, too.
    const bool isInBuffer = sequence_->imageBuffer && sequence_->last.access == throughImageBuffer;
    return onlyShows() || (sequence_->screens.areSeveral && !sequence_->screens.isFirst && isInBuffer);
  }
  bool hasOtherGamma() const {
    return !sequence_->session && KMGetPixMapPtrRequestedGammaLevel(work_.pixels) != sequence_->last.gamma;
  }
  // A codec would draw into the port's pixels, past the picture that the port records.
  bool passesPicture() const {
    return !sequence_->session && CheckPictureRecording() && !lastStage(sequence_)->imageBuffer;
  }
  // Of the port: its colours may be others when a frame's time has come.
  bool mixesColors() const { return sequence_->mode & 0x20 || sequence_->mode > 0xFF; }
  // Whether the codec may go on after the call: only the last one, when nothing has to be copied from its
  // buffer. Transcoded data does not stay.
  bool codecCompletes(ICMSequence stage) const {
    return work_.time ||
           (work_.completion && !stage->nextStage && (!stage->imageBuffer || sequence_->session) &&
            (stage->parent || !transcoded_) && stage->capabilities.flags & codecCompletesItself);
  }
  ICMCompletionProcRecord client() const {
    // completeSilently is told by its address alone: it makes the call asynchronous, but there is
    // nobody to inform, so the record stays empty.
    const bool isReal = work_.completion && work_.completion != completeSilently;
    return isReal ? *work_.completion : ICMCompletionProcRecord{};
  }

  OSErr transcode();
  void noteDestination();
  OSErr noteClip();
  OSErr prepare();
  OSErr drawFrame();
  OSErr scheduleStages();
  ScheduledFrame* scheduleOn(ICMSequence stage);
  OSErr drawStage(ICMSequence stage, const StageBand& band);
  OSErr drawBand(ICMSequence stage, const StageBand& band);
  OSErr callCodec(ICMSequence stage, CodecDecompressParams& parameters);
  OSErr finish(OSErr error);
  void answer(std::uint16_t flags) const {
    if (work_.outFlags && sequence_->screens.isFirst) *work_.outFlags |= flags;
  }

  ICMSequence sequence_;
  // A copy, since transcode() may put in other data and noteClip() another clip.
  FrameWork work_;
  OwnedRgn clip_;  // when the destination does not reach as far as the frame
  void* transcoded_ = nullptr;
  std::int32_t givenSize_ = 0;  // of the data before that
  // Set by callCodec() at each call of a codec. While it is true, finish() keeps silent.
  bool isLeftToCodec_ = false;
  ScheduledFrame* linked_ = nullptr;  // this frame in the next stage
};

OSErr Decompression::transcode() {
  if (!sequence_->transcoder || onlyShows() || !work_.data) return noErr;
  // A waiting frame would need its data after the call, but the destructor disposes of transcoded
  // data.
  if (work_.time) return frameNotScheduled;
  std::int32_t size = 0;
  const OSErr error =
      ImageTranscodeFrame(sequence_->transcoder, work_.data, sequence_->dataSize, &transcoded_, &size);
  if (error != noErr) return error;
  work_.data = transcoded_;
  // From here on the codecs see the size of the new data. The old one waits for the destructor.
  givenSize_ = std::exchange(sequence_->dataSize, size);
  return noErr;
}

void Decompression::noteDestination() {
  const PixMap& map = *work_.pixels;
  const std::uint32_t seed = map.colorTable ? std::uint32_t{(*map.colorTable)->seed} : 0;
  auto& last = sequence_->last.destination;
  const std::int32_t rowBytes = KMGetPixMapPtrRowBytes(&map);
  if (map.baseAddr != last.address || rowBytes != last.rowBytes || map.bounds != last.bounds) {
    sequence_->changes |= destinationChanged;
  }
  // Has to be asked before last.gamma is renewed on the next line, or the two would always be
  // equal. For the same reason prepare() asks before it calls noteDestination().
  if (hasOtherGamma()) sequence_->changes |= destinationChanged;
  sequence_->last.gamma = KMGetPixMapPtrRequestedGammaLevel(&map);
  if (seed != last.colorSeed) sequence_->changes |= colorsChanged;
  last = {map.baseAddr, rowBytes, map.bounds, seed};
}

OSErr Decompression::noteClip() {
  // A destination that reaches past the pixels gets a clip. With columns 0 to 320 on pixels that
  // end at 300, only 0 to 300 remain, cut further by the caller's clip if there is one.
  Rect shown;
  SectRect(&sequence_->destinationRect, &work_.pixels->bounds, &shown);
  // What goes through a procedure, or to several screens at once, may land anywhere.
  if (!sequence_->bits && !sequence_->screens.areSeveral && !(shown == sequence_->destinationRect)) {
    clip_.reset(NewRgn());
    if (!clip_) return memFullErr;
    RectRgn(clip_.get(), &shown);
    if (work_.clip) SectRgn(work_.clip, clip_.get(), clip_.get());
    work_.clip = clip_.get();
  }
  // Compared by shape, not by handle, so a new region of the same form does not cause the codecs
  // to be asked again.
  if (AreRegionsEqual_priv(work_.clip, sequence_->last.clip)) return noErr;
  sequence_->changes |= maskChanged;
  // The sequence needs a copy to compare with next time: clip_ ends with this call.
  RgnHandle copy = work_.clip ? NewRgn() : nullptr;
  if (copy) CopyRgn(work_.clip, copy);
  replaceRegion(&sequence_->last.clip, copy);
  return noErr;
}

OSErr Decompression::prepare() {
  // Stands before all other work, so a cancelled thread neither transcodes nor notes a change.
  if (const CodecThreadState* thread = ICMGetPerThreadStorage(); thread && thread->isCancelled) {
    return codecAborted;
  }
  if (work_.time && sequence_->screens.areSeveral) return frameNotScheduled;
  if (const OSErr error = transcode()) return error;
  if (isShownAgain() && !sequence_->imageBuffer) return cannotShowAgain;
  // The image that is there was made for another gamma.
  if (onlyShows() && (updatesNoScreen() || hasOtherGamma())) return cannotShowAgain;
  noteDestination();
  if (const OSErr error = noteClip()) return error;
  // Grevel copies to any place.
  if (isShownAgain() && !sequence_->nextStage) return noErr;
  // Change bits are cleared only at the end of this method. One noted in a call that returned
  // early, as when a frame was just shown again, therefore still counts here.
  const bool isNew = !sequence_->codec || !sequence_->isPrepared || !sequence_->shared->chain ||
                     sequence_->changes & formChanges || (needsBuffer() && !sequence_->imageBuffer) ||
                     passesPicture();
  if (isNew) {
    // Queued frames belong to the codecs that are about to be replaced, so they go first. A frame
    // with a time is then turned away with framesWereFlushed; one without goes on.
    if (sequence_->queue.scheduled) {
      CDSequenceFlush(sequence_);
      if (work_.time) return framesWereFlushed;
    }
    // The data can be checked for missing rows only when all of it is here. With a loading
    // procedure more may still come.
    const bool isKnown = work_.data && sequence_->dataSize > 0 && !sequence_->dataProc.procedure;
    if (isKnown && lacksPixels(**sequence_->description, sequence_->sourceRect.bottom, sequence_->dataSize))
      return damagedFrame;
    // Remembered now, since building the chain can take the buffer away and so change the answer.
    const bool isAgain = isShownAgain();
    OSErr error = buildCodecChain(sequence_, work_, isAgain);
    // The image was in memory of a codec that is no longer needed.
    if (error == noErr && isAgain && !sequence_->imageBuffer) {
      // Showing alone has nothing left to show. A further screen can still have the frame
      // decompressed once more, so the chain is built again without that condition.
      error = onlyShows() ? cannotShowAgain : buildCodecChain(sequence_, work_, false);
    }
    // After a failure this stays false, and the next frame tries again even if nothing else
    // changes.
    sequence_->isPrepared = error == noErr;
    if (error != noErr) return error;
  }
  if (sequence_->session) {
    if (const OSErr error = renewSessionPools(sequence_)) return error;
    tellCodecOfOutput(sequence_);
  }
  // Reached only with a chain that is ready. An error above leaves the bits set for the next call.
  for (ICMSequence stage = sequence_; stage; stage = stage->nextStage) {
    stage->changes &= ~formChanges;
    stage->isPreparing = false;
  }
  return noErr;
}

// A further stage has a clock of its own, which the stage before sets when it has drawn the frame.
ScheduledFrame* Decompression::scheduleOn(ICMSequence stage) {
  ICMFrameTimeRecord time = *work_.time;
  if (stage->parent) {
    if (!makeOwnClock(stage, fixedOne)) return nullptr;
    // Each frame takes one unit of the stage's own clock: the first has the value 1, the next 2.
    time = {.value = ++stage->queuedFrames,
            .scale = 1,
            .base = stage->ownClock.base,
            .rate = fixedOne,
            .recordSize = sizeof time,
            .flags = frameHasOwnClock};
  }
  // Only the first stage carries the client's completion, so that the client is not told once for
  // each stage.
  ScheduledFrame* const frame =
      scheduleFrame(stage, time, stage->parent ? ICMCompletionProcRecord{} : client());
  if (frame && sequence_->session) {
    if (!stage->parent) {
      comeEarlier(*sequence_->session, &frame->time);
      frame->sessionFrame = Kept(sequence_->session->frame);
    }
    if (!stage->nextStage) frame->buffer = stage->pixelBuffer;
  }
  // The stages are scheduled from the last to the first, so linked_ is the frame of the stage
  // after this one. For the last stage it is still null.
  if (frame && linked_) linkFrames(frame, linked_);
  if (frame && !stage->parent) icmSortScheduledChildFrames(frame);
  return linked_ = frame;
}

// The last stage has to be waiting when the first one draws.
OSErr Decompression::scheduleStages() {
  for (ICMSequence stage = lastStage(sequence_); stage; stage = stage->parent) {
    // A further stage reads the buffer of its parent, which is empty of this frame now and gets
    // filled when the parent draws.
    const void* const data =
        stage->parent ? GetPixBaseAddr(GetPortPixMap(stage->parent->imageBuffer)) : work_.data;
    const OSErr error = drawBand(stage, wholeImage(stage, data));
    if (error == noErr) continue;
    // The stages after this one are already waiting for an image that will not come, so their
    // frames are taken back.
    for (ICMSequence next = stage->nextStage; next; next = next->nextStage)
      ImageCodecFlushFrame(next->codec, 1);
    return error;
  }
  return noErr;
}

// There are three ways to an end. A frame with a time completes through its queue entry. A codec
// that finishes by itself completes through the stage, or through an immediate frame in a session.
// Otherwise the completion stays empty and the frame is done when the call returns.
OSErr Decompression::callCodec(ICMSequence stage, CodecDecompressParams& parameters) {
  ICMCompletionProcRecord& completion = parameters.completion;
  SequenceShared& shared = *sequence_->shared;
  isLeftToCodec_ = codecCompletes(stage);
  ScheduledFrame* frame = nullptr;
  if (work_.time) {
    frame = scheduleOn(stage);
    if (!frame) return memFullErr;
    completion = {ICM2AsyncProc, frame};
    parameters.time = &frame->time;
    stage->framesAreOutstanding = true;
  } else if (isLeftToCodec_) {
    completion = {SmartAsyncProc, stage};
    if (sequence_->session && sequence_->session->frame) {
      frame = beginImmediateFrame(stage, client());
      if (!frame) return memFullErr;
      frame->sessionFrame = Kept(sequence_->session->frame);
      frame->buffer = stage->pixelBuffer;
      completion = {ICM2AsyncProc, frame};
    }
    // Set before the call and up to the first stage, because the codec may complete the frame
    // before the call even returns.
    for (ICMSequence each = stage; each; each = each->parent) {
      each->framesAreOutstanding = each->codecMayBeBusy = true;
    }
  }
  // For a frame that waits, the codec does it when the time has come.
  const bool shields = shared.shieldsCursor && !stage->imageBuffer && !work_.time;
  if (shields) SetDAsync(sequence_, true);
  if (isLeftToCodec_) stage->codecIsInCall = true;
  const auto error = static_cast<OSErr>(ImageCodecBandDecompress(stage->codec, &parameters));
  stage->codecIsInCall = false;
  // If the codec goes on by itself, the cursor must stay shielded after the call. It is let go
  // here only when the drawing is over or has failed.
  if (shields && (!isLeftToCodec_ || error != noErr)) SetDAsync(sequence_, false);
  if (error != noErr && frame) unscheduleFrame(frame);
  if (error != noErr && isLeftToCodec_) {
    // Gives the report back to finish(), which then tells the client of the error.
    isLeftToCodec_ = false;
    // Nobody will report this frame, so nobody may wait for it.
    const MutexHold hold(sequence_->queue.lock);
    // The marks stay if other frames are still queued, since those do have to be waited for. The
    // lock keeps the queue from changing between the question and the answer.
    for (ICMSequence each = stage; each && hasNoFrames(sequence_); each = each->parent) {
      each->framesAreOutstanding = each->codecMayBeBusy = false;
    }
  }
  answer(parameters.answers);
  return error;
}

OSErr Decompression::drawBand(ICMSequence stage, const StageBand& band) {
  // Has to live until the codec has returned: the record points at the matrix inside this object.
  CodecParameters parameters(stage, work_, band);
  CodecDecompressParams& record = parameters.record;
  // So much is scaled down that nothing is left of the band.
  if (EmptyRect(&record.destinationRect)) return noErr;
  record.conditionFlags |= stage->news;
  // Lies on the stack, so it is given only to calls that are over when they return, and only to
  // the first stage.
  SmartProgress progress{};
  if (stage == sequence_ && !isAsynchronous() && work_.progress && work_.progress->procedure) {
    progress.client = work_.progress;
    progress.port = sequence_->port;
    progress.device = GetGDevice();
    progress.startTime = TickCount();
    progress.opensAtOnce = sequence_->flags & frameReportsAtOnce;
    record.progress = {SmartProgressProc, &progress};
  }
  // The exchange empties both fields, so a time code is told to the codec once and not again with
  // the next band.
  if (stage == sequence_ && (stage->timeCodeFormat || stage->timeCode)) {
    ImageCodecSetTimeCode(stage->codec, std::exchange(stage->timeCodeFormat, nullptr),
                          std::exchange(stage->timeCode, nullptr));
  }
  if (const OSErr error = setMask(sequence_, stage, band, &record)) return error;
  if (!sequence_->session && !work_.time) {
    if (const OSErr error = askForDrawn(stage, &record)) return error;
  }
  const SavedWorld before;
  // The codec finds the buffer's world as the current one. The caller's comes back when `before`
  // goes.
  if (stage->imageBuffer) SetGWorld(stage->imageBuffer, nullptr);
  std::optional<FineFrame> fine;
  // Only for a codec that draws straight onto the device and is finished when the call returns.
  if (!stage->imageBuffer && !codecCompletes(stage)) fine.emplace(*work_.pixels, &record);
  const OSErr error = callCodec(stage, record);
  // Must be read before the reset, which leaves nothing to ask. The pixels are reported as changed
  // below only if this is false.
  const bool isFine = fine && *fine;
  fine.reset();
  if (!stage->imageBuffer && !isFine) PixelsChanged(work_.pixels, &record.destinationRect, record.maskRegion);
  // Whoever hears of the progress may dispose of the world that is drawn into.
  if (sequence_->port && !IsValidPort(sequence_->port)) return paramErr;
  if (error == noErr) keepDrawn(stage, record);
  // This bit is one of formChanges, so the next prepare() builds the chain again.
  if (error == codecLostBuffers) sequence_->changes |= mustChooseCodec;
  if (isCodecsFault(error)) reportFailure(stage);
  // The rows are copied on or read by the next stage right after this, so the codec must really be
  // done with them.
  if (error == noErr && !isLeftToCodec_) WaitSequenceDone(stage->codec, stage, false);
  return error;
}

// Draws the rows that the band has of the stage's image, and lets the further stages go on with them. What
// does not fit into the image buffer passes through it in several parts.
OSErr Decompression::drawStage(ICMSequence stage, const StageBand& band) {
  const PixMap* buffer = stage->imageBuffer ? *GetPortPixMap(stage->imageBuffer) : nullptr;
  const Rect& all = stage->work.destination;
  const int room = buffer ? buffer->bounds.bottom - buffer->bounds.top : 0;
  // An image 240 high with a buffer of 60 rows goes through in parts from 0, 60, 120 and 180. If
  // the buffer is high enough, or there is none, the loop runs once with the whole band.
  const bool isInParts = buffer && room < all.bottom - all.top;
  const int rows = isInParts ? room : band.bottom - band.top;
  for (int top = band.top; top < band.bottom; top += rows) {
    StageBand part = band;
    part.top = top;
    part.bottom = std::min(top + rows, +band.bottom);
    // In parts, each one starts at the buffer's top row. Otherwise every row has its own place
    // there and nothing is shifted.
    part.firstDrawnRow = isInParts ? top : 0;
    // Only the outermost parts may be marked, or the codec would take each part for the start or
    // end of a frame.
    part.isFirst = band.isFirst && top == band.top;
    part.isLast = band.isLast && part.bottom == band.bottom;
    if (const OSErr error = drawBand(stage, part)) return error;
    // Without a buffer the codec has already drawn onto the device. A frame that updates no screen
    // stays in the buffer.
    if (!buffer || updatesNoScreen()) continue;
    if (!stage->nextStage) {
      copyToDestination(sequence_, work_, part);
      continue;
    }
    const StageWork& next = stage->nextStage->work;
    StageBand drawn = wholeImage(stage->nextStage, GetPixBaseAddr(GetPortPixMap(stage->imageBuffer)));
    if (isInParts) {
      // Only rows that the next stage reads are passed on. If the part is 60 to 120 and that
      // stage's source 80 to 200, it gets 80 to 120 marked as first, with firstRow 60, as the
      // buffer starts at row 60.
      drawn.top = std::max<int>(part.top, next.source.top);
      drawn.bottom = std::min<int>(part.bottom, next.source.bottom);
      drawn.firstRow = top;
      drawn.isFirst = drawn.top == next.source.top;
      drawn.isLast = drawn.bottom == next.source.bottom;
    }
    // The part lies wholly outside of what the next stage reads, like rows 0 to 60 in that case.
    if (drawn.top >= drawn.bottom) continue;
    if (const OSErr error = drawStage(stage->nextStage, drawn)) return error;
  }
  return noErr;
}

OSErr Decompression::drawFrame() {
  if (updatesNoScreen() && !sequence_->imageBuffer) return noImageBuffer;
  OSErr error = noErr;
  if (sequence_->session && sequence_->session->frame) {
    error = drawIntoPixelBuffer(sequence_, lastStage(sequence_));
    if (error != noErr) return error;
    const MutexHold hold(sequence_->queue.lock);
    // Completion may come on another thread, hence the lock. A frame with a time keeps its buffer
    // in its queue entry instead, set by scheduleOn().
    if (!work_.time) sequence_->shared->buffer = lastStage(sequence_)->pixelBuffer;
  }
  if (!sequence_->session) fillFirst(lastStage(sequence_));
  if (work_.time) {
    error = scheduleStages();
  } else if (!isShownAgain()) {
    copyFromDestination(sequence_, *work_.pixels);
    error = drawStage(sequence_, wholeImage(sequence_, work_.data));
  } else if (const ICMSequence next = sequence_->nextStage) {
    // The first codec's image is still in its buffer, so only the stages after it work again.
    error = drawStage(next, wholeImage(next, GetPixBaseAddr(GetPortPixMap(sequence_->imageBuffer))));
  } else {
    copyToDestination(sequence_, work_, wholeImage(sequence_, nullptr));
  }
  if (error != noErr) return error;
  // Noted only after success. isShownAgain() relies on it for the further screens and for later
  // calls.
  if (sequence_->imageBuffer) {
    if (sequence_->bufferIsNew) answer(frameMadeImageBuffer);
    sequence_->bufferIsNew = false;
    sequence_->last.access = throughImageBuffer;
  } else {
    sequence_->last.access = direct;
    sequence_->last.pixels = *work_.pixels;
  }
  if (sequence_->nextStage) answer(frameHasSeveralCodecs);
  constexpr std::uint32_t onScreen = codecDrawsOnScreen | codecShowsOverlay;
  if (mixesColors() || lastStage(sequence_)->capabilities.flags & onScreen) answer(frameIsNotPlain);
  if (!sequence_->session && (isLeftToCodec_ || showsOverlay(sequence_))) watchDestination(sequence_);
  // When the frame is only shown again, the first codec was not called and has not heard the news
  // yet, so it is kept for the next frame.
  if (!isShownAgain()) sequence_->news = 0;
  for (ICMSequence next = sequence_->nextStage; next; next = next->nextStage) next->news = 0;
  sequence_->last.screenIsValid = true;
  sequence_->hasDrawn = true;
  return noErr;
}

// Tells the client, unless the codec will.
OSErr Decompression::finish(OSErr error) {
  if (sequence_->capabilities.flags & codecAnswersFrames) answer(frameWasAnsweredByCodec);
  // Comes after failures too, so that a client that has opened a progress display gets its last
  // call.
  if (work_.progress && work_.progress->procedure) work_.progress->procedure(2, 0, work_.progress->refCon);
  // A frame that is to be tried again is not over. Telling of it now would make the client hear of
  // the same frame twice.
  if (!work_.completion || isLeftToCodec_ || isToTryAgain(error)) return error;
  constexpr std::int16_t done = sourceIsDone | destinationIsDone;
  // run() has put the client's completion into the shared state only for frames without a time.
  // For the others it is called directly, if there is one.
  if (!work_.time) {
    SmartAsyncProc(error, done, sequence_);
  } else if (const ICMCompletionProcRecord record = client(); record.procedure) {
    record.procedure(error, done, record.refCon);
  }
  return error;
}

OSErr Decompression::run() {
  constexpr std::uint16_t olderUsesImageBuffer = 0x2;
  constexpr std::int16_t olderCopyMode = 0x103, olderDitherMode = 0x143;
  // The older values are replaced before anything reads them: 0x103 is above 0xFF, so
  // mixesColors() would take a plain copy for a mixing mode.
  if (sequence_->flags & olderUsesImageBuffer) sequence_->flags |= frameUsesImageBuffer;
  if (sequence_->mode == olderCopyMode) sequence_->mode = copyMode;
  if (sequence_->mode == olderDitherMode) sequence_->mode = ditherMode;
  // Cleared for the first screen only, which is also the only one that answer() writes for.
  if (work_.outFlags && sequence_->screens.isFirst) *work_.outFlags = 0;
  SequenceShared& shared = *sequence_->shared;
  if (!work_.time) {
    Kept<SessionFrame> frame(sequence_->session ? sequence_->session->frame : nullptr);
    // Declared before the lock, so that the buffer of the frame before, swapped into it, is
    // released after the lock is given up.
    Owned<VIPixelBufferRef> buffer;
    const MutexHold hold(sequence_->queue.lock);
    shared.reported = 0;
    shared.completion = client();
    shared.sessionFrame = std::move(frame);
    std::swap(shared.buffer, buffer);
  }
  const bool hasInput = work_.data || firstSource(sequence_);
  // With neither data nor a source there is nothing to build a chain for, so it is enough to open
  // a codec.
  if (work_.onlyPrepares && !hasInput) return openFirstCodec(sequence_);
  OSErr error = prepare();
  if (work_.onlyPrepares) return error;
  if (error == noErr && work_.time)
    error = mixesColors() ? OSErr{frameNotScheduled} : checkFrameTime(sequence_, *work_.time);
  if (error == noErr) error = drawFrame();
  // Errors of prepare() and drawFrame() come through here as well, so that a waiting client hears
  // of them.
  return finish(error);
}

}  // namespace

OSErr DoBandedDecompress(ICMSequence sequence, const FrameWork& work) {
  return Decompression(sequence, work).run();
}
