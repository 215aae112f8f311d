#include "imagesequence/timing/completion.h"

#include <atomic>
#include <utility>

#include "foundation/mutexes.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sequence_call.h"
#include "kinemo/calls/clock.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

constexpr std::int16_t bothDone = sourceIsDone | destinationIsDone;

// What codecs also tell of frames that wait for their time.
constexpr std::int16_t remarks = 0x1C00;

// What of a report is new. Once the pixels are there, nobody needs the data any more.
std::int16_t takeNews(std::int16_t flags, std::int16_t told, std::int16_t* reported) {
  if (flags & destinationIsDone) flags |= sourceIsDone;
  const auto news = static_cast<std::int16_t>(flags & told & ~*reported);
  *reported = static_cast<std::int16_t>(*reported | news);
  return news;
}

// What the client is told. It is put together before anything else happens: from then on the next frame may
// begin, or the sequence end.
class Report {
 public:
  // `told` are the flags that are worth a call.
  Report(const ICMCompletionProcRecord& client, OSErr error, std::int16_t flags, std::int16_t told,
         std::int16_t* reported)
      : client_(client), error_(error), news_(takeNews(flags, told, reported)), others_(flags & ~bothDone) {}

  // The frame belongs to a session, or is NULL.
  void addPicture(SessionFrame* frame, VIPixelBufferRef buffer) {
    frame_ = Kept(frame);
    buffer_ = Owned<VIPixelBufferRef>::retained(buffer);
  }

  void send() const {
    if (news_ == 0) return;
    if (frame_) {
      const auto flags = static_cast<std::int16_t>(others_ | news_);
      icmCallDecompressionTrackingCallback(frame_.get(), error_, flags, buffer_);
    } else if (client_.procedure) {
      client_.procedure(error_, others_ | news_, client_.refCon);
    }
  }

 private:
  Kept<SessionFrame> frame_;
  Owned<VIPixelBufferRef> buffer_;
  ICMCompletionProcRecord client_;
  OSErr error_;
  std::int16_t news_;
  int others_;
};

// Hands the client of CompressSequenceFrame what it asked for.
void storeResults(ICMSequence sequence) {
  SequenceShared& shared = *sequence->shared;
  Big<std::int32_t>& described = (*sequence->description)->dataSize;
  const std::int32_t dataSize = std::exchange(shared.compression.dataSize, 0);
  if (dataSize != 0) described = dataSize;
  if (auto* size = std::exchange(shared.dataSize, nullptr)) {
    *size = described;
    described = 0;
  }
  if (auto* similarity = std::exchange(shared.similarity, nullptr)) {
    // 0 means that the frame stands for itself.
    const std::int32_t answer = shared.compression.similarity;
    const auto low = static_cast<std::uint8_t>(answer);
    *similarity = low == 0 && answer != 0 ? 1 : low;
  }
}

// Nobody waits for a codec that has done its last frame. The next one may be scheduled at this moment: it
// must not be forgotten as well, or the sequence would end before it.
bool forgetOutstanding(ICMSequence sequence) {
  const MutexHold hold(sequence->queue.lock);
  const bool wasLast = hasNoFrames(sequence);
  if (wasLast) sequence->framesAreOutstanding = sequence->codecMayBeBusy = false;
  return wasLast;
}

void completeStage(ICMSequence sequence, OSErr error, std::int16_t flags) {
  const bool compresses = sequence->kind == compressionSequence;
  if (flags & destinationIsDone) ++sequence->queue.completed;
  if (sequence->framesAreOutstanding) {
    if (compresses && flags & destinationIsDone && error == noErr) storeResults(sequence);
    const std::int16_t lastUse = compresses ? sourceIsDone : destinationIsDone;
    if (flags & lastUse && !(flags & keepsCursorShield)) SetDAsync(sequence, false);
  }
  if (flags & destinationIsDone && forgetOutstanding(sequence) && !showsOverlay(sequence->shared->owner)) {
    endWatching(sequence->shared);
  }
  if (flags & frameIsNotShown) std::atomic_ref(sequence->queue.wasNotShown) = true;
}

void complete(OSErr error, std::int16_t flags, ICMSequence sequence, ScheduledFrame* frame) {
  if (!sequence) return;
  if (flags & unlocksScreen) {
    constexpr std::int16_t showsLater = 0x80;
    ICMSequenceUnlockBits(sequence, flags & showsLater ? std::uint32_t{unlockShowsLater} : 0);
  }
  if (frame && flags & destinationIsDone) unscheduleFrame(frame);
  // A codec that has gone on after its call. Of frames that wait for their time it tells by unlocking the screen.
  const bool isLate = !frame && sequence->kind != compressionSequence && sequence->framesAreOutstanding;
  if (isLate && flags & destinationIsDone && !sequence->imageBuffer)
    tellOfDrawnDestination(sequence->shared->owner);
  for (; sequence; sequence = sequence->parent) {
    completeStage(sequence, error, flags);
    flags |= keepsCursorShield;
  }
}

// Lets the next stage show a frame that this one has drawn for it. False: there is none, or the frame ends.
bool passOn(ScheduledFrame* frame, OSErr error, std::int16_t flags) {
  enum : std::int16_t { isNotToBeShown = 0x1040, needsExtraFrame = 0x200 };
  ScheduledFrame* const linked = frame->linked;
  if (!linked || flags & completesAtOnce || error == -1) return false;
  const ICMSequence stage = linked->sequence;
  if (flags & needsExtraFrame && error == noErr && !(flags & destinationIsDone)) {
    ImageCodecTriggerExtraDecompress(stage->codec, &linked->time, 0);
    return true;
  }
  if (!(flags & destinationIsDone)) return false;
  bool isFirst = false;
  {
    const MutexHold hold(stage->queue.lock);
    linked->isDone = true;
    if (!linked->isActive) return true;
    isFirst = linked->next == nullptr;
  }
  const TimeRecord time{linked->time.value, linked->time.scale, nullptr};
  if (error == noErr && !(flags & isNotToBeShown)) {
    KMCodecClockSetTime(stage->ownClock.component, &time);
    return true;
  }
  // Its codec reports the frame as it drops it.
  if (error != noErr) std::atomic_ref(stage->queue.pendingError) = error;
  if (isFirst) {
    ImageCodecFlushFrame(stage->codec, 1);
  } else {
    ImageCodecFlushFrameAtTime(stage->codec, &time, 0);
  }
  return true;
}

OSErr completeFor(ICMSequence sequence, OSErr error, std::int16_t flags,
                  ICMCompletionProcRecord* completion) {
  const SequenceCall call(sequence);
  if (!call) return paramErr;
  // Frames are dropped on one thread while another one completes some.
  if (const OSErr pending = std::atomic_ref(sequence->queue.pendingError).exchange(noErr)) error = pending;
  if (sequence->parent) flags |= comesFromStage;
  if (completion && completion->procedure == ICM2AsyncProc) {
    ICM2AsyncProc(error, flags, completion->refCon);
  } else {
    SmartAsyncProc(error, flags, sequence);
    if (completion && completion->procedure && completion->procedure != SmartAsyncProc) {
      completion->procedure(error, flags, completion->refCon);
    }
  }
  return isKnown(sequence) && std::atomic_ref(sequence->queue.wasNotShown).exchange(false) ? frameWasNotShown
                                                                                           : noErr;
}

}  // namespace

ComponentResult SmartAsyncProc(Word error, Word flags, Word reference) {
  const auto sequence = reference.to<ICMSequence>();
  const SequenceCall call(sequence);
  if (!call) return noErr;
  SequenceShared& shared = *sequence->shared;
  Report report = [&] {
    const MutexHold hold(shared.owner->queue.lock);
    Report made(shared.completion, error.to<OSErr>(), flags.to<std::int16_t>(), bothDone, &shared.reported);
    made.addPicture(shared.sessionFrame.get(), shared.buffer);
    return made;
  }();
  complete(error.to<OSErr>(), flags.to<std::int16_t>(), sequence, nullptr);
  report.send();
  return noErr;
}

ComponentResult ICM2AsyncProc(Word error, Word flags, Word reference) {
  auto* frame = reference.to<ScheduledFrame*>();
  if (!isScheduledFrame(frame)) return noErr;
  const SequenceCall call(frame->sequence);
  // A codec may still say that it has read the data when the picture is there already.
  if (!call || !retainScheduledFrame(frame)) return noErr;
  auto done = flags.to<std::int16_t>();
  // -1 and this flag: the frame was left out on purpose.
  constexpr std::int16_t wasDropped = 0x1000;
  const bool isFine = error.to<OSErr>() == -1 && done & wasDropped;
  const bool goesOn = passOn(frame, error.to<OSErr>(), done);
  if (goesOn) done = static_cast<std::int16_t>(done & ~destinationIsDone);
  // The first stage's frame knows the client.
  ScheduledFrame* first = frame;
  while (first->linkedBy) first = first->linkedBy;
  Report report(first->client, isFine ? OSErr{noErr} : error.to<OSErr>(), done, bothDone | remarks,
                &first->reported);
  {
    // Another thread may drop the frame at this moment.
    const MutexHold hold(frame->sequence->queue.lock);
    report.addPicture(first->sessionFrame.get(), frame->buffer);
  }
  if (!goesOn) {
    for (ScheduledFrame* before = frame->linkedBy; before && done & destinationIsDone;) {
      ScheduledFrame* const next = before->linkedBy;
      unscheduleFrame(before);
      before = next;
    }
    complete(error.to<OSErr>(), done, frame->sequence, frame);
  }
  releaseScheduledFrameInfo(frame);
  report.send();
  return noErr;
}

void ICMDecompressComplete(ICMSequence sequence, OSErr error, std::int16_t flags,
                           ICMCompletionProcRecord* completion) {
  completeFor(sequence, error, flags, completion);
}

OSErr ICMDecompressCompleteWithBuffer(ICMSequence sequence, OSErr error, std::int16_t flags,
                                      ICMCompletionProcRecord* completion, VIPixelBufferRef buffer) {
  auto given = Owned<VIPixelBufferRef>::retained(buffer);
  {
    const SequenceCall call(sequence);
    if (!call) return paramErr;
    if (completion && completion->procedure == ICM2AsyncProc) {
      auto* frame = completion->refCon.to<ScheduledFrame*>();
      if (retainScheduledFrame(frame)) {
        {
          const MutexHold hold(frame->sequence->queue.lock);
          std::swap(frame->buffer, given);
        }
        releaseScheduledFrameInfo(frame);
      }
    } else {
      SequenceShared& shared = *sequence->shared;
      const MutexHold hold(shared.owner->queue.lock);
      std::swap(shared.buffer, given);
    }
  }
  return completeFor(sequence, error, flags, completion);
}

OSErr ICMDecompressCompleteS(ICMSequence sequence, OSErr error, std::int16_t flags,
                             ICMCompletionProcRecord* completion) {
  return completeFor(sequence, error, flags, completion);
}
