// One frame after the other: what clients call.
#include <algorithm>
#include <cstring>

#include "foundation/mutexes.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "host/grevel/port_state.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/references.h"
#include "imagesequence/compression.h"
#include "imagesequence/compression/previous_frame.h"
#include "imagesequence/device_loop.h"
#include "imagesequence/frame_times.h"
#include "imagesequence/sequence.h"
#include "imagesequence/timing/completion.h"
#include "imagesequence/timing/own_clock.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

// Three seconds, at about 60 ticks each.
constexpr std::uint32_t longestWait = 180;  // ticks

// The colour that the transfer mode needs, in the current port: the port's own one until a client sets another.
class ModeColor {
 public:
  // Must be made after the sequence's port has been set, since the background colour is that of
  // the current port. transparentMode uses that colour, the other modes concerned use the port's
  // operation colour. Modes without the blendMode bit and below 0x100 leave the port alone.
  ModeColor(ICMSequence sequence)
      : port_(sequence->port),
        isBackground_(sequence->mode == transparentMode),
        isUsed_(sequence->mode & blendMode || sequence->mode >= 0x100) {
    if (!isUsed_) return;
    if (isBackground_) {
      GetBackColor(&before_);
      // Without a colour from the client the port's present one is taken afresh for each frame, so
      // a change to the port is followed.
      if (!sequence->hasOpColor) sequence->opColor = before_;
      RGBBackColor(&sequence->opColor);
    } else {
      GetPortOpColor(port_, &before_);
      if (!sequence->hasOpColor) sequence->opColor = before_;
      SetPortOpColor(port_, &sequence->opColor);
    }
  }
  ~ModeColor() {
    // The client may have disposed of it.
    if (!isUsed_ || !IsValidPort(port_)) return;
    if (isBackground_) {
      // RGBBackColor acts on the current port, which may have changed during the frame.
      // SetPortOpColor below is told its port.
      SetPort(port_);
      RGBBackColor(&before_);
    } else {
      SetPortOpColor(port_, &before_);
    }
  }
  ModeColor(const ModeColor&) = delete;
  ModeColor& operator=(const ModeColor&) = delete;

 private:
  CGrafPtr port_;
  bool isBackground_, isUsed_;
  RGBColor before_{};
};

// A record without a procedure says the same as none; one with the silent value says that.
ICMCompletionProcRecord* effective(ICMCompletionProcRecord* completion) {
  // completeSilently is a special value, so it is compared before anything is read through the
  // pointer.
  if (!completion || completion == completeSilently) return completion;
  if (reinterpret_cast<std::intptr_t>(completion->procedure) == -1) return completeSilently;
  return completion->procedure ? completion : nullptr;
}

// The mark belongs to the thread, not to the sequence, so one left by an earlier frame would
// otherwise still be set for this one.
void forgetCancelling() {
  if (CodecThreadState* thread = ICMGetPerThreadStorage()) thread->isCancelled = false;
}

// False: memory is short.
bool readTime(ICMSequence sequence, const ICMFrameTimeRecord& given, ICMFrameTimeRecord* time) {
  *time = readFrameTime(given);
  // 0 means that the client gave no number, and the sequence keeps its own.
  if (time->frameNumber != 0) sequence->frameNumber = time->frameNumber;
  if (const SessionDestination* session = sequence->session) {
    if (session->framesAreShownByHand) time->flags |= frameIsShownByHand;
    if (session->framesAreDecodedNow) time->flags |= frameIsDecodedNow;
  }
  if (!(time->flags & frameIsShownByHand)) return true;
  // A frame shown by hand has no use for the client's clock. It gets the sequence's own one, at
  // normal rate, in place of the base and rate that were given.
  if (!makeOwnClock(sequence, fixedOne)) return false;
  time->base = sequence->ownClock.base;
  time->rate = sequence->ownClock.rate;
  time->flags |= frameHasOwnClock;
  return true;
}

// A codec that is missing or in an error state has nothing to flush, and one that does not
// implement the call counts as successful. So callers see only real failures.
ComponentResult flushCodec(ICMSequence sequence) {
  if (!sequence->codec || GetComponentInstanceError(sequence->codec) != noErr) return noErr;
  const ComponentResult result = ImageCodecFlush(sequence->codec);
  return notImplemented(result) ? noErr : result;
}

void waitABit() { SleepMicroseconds(500); }

// All frames have the size of the first one, which the description and the client's buffers have. Of a window
// that has grown since then they show as much as before.
OSErr chooseSourceRect(ICMSequence sequence, PixMapHandle source, const Rect* given) {
  // If the first frame was 320 by 240 and the window is now 400 by 300, the rectangle is cut back
  // to 320 by 240. A window of 300 by 240 cannot fill it and gives paramErr, as does a given
  // rectangle of another size. The sequence's rectangle changes only on success.
  const Rect size = sizeOf(sequence->sourceRect);
  Rect rect = sourceRectOf(sequence, source, given);
  if (!given) {
    rect.right = static_cast<std::int16_t>(std::min<int>(rect.right, rect.left + size.right));
    rect.bottom = static_cast<std::int16_t>(std::min<int>(rect.bottom, rect.top + size.bottom));
  }
  if (sizeOf(rect) != size) return paramErr;
  sequence->sourceRect = rect;
  return noErr;
}

}  // namespace

// The way of every decompressed frame: the other two calls end here. Only the first sequence of a
// chain is accepted, since the stages behind it are fed by the chain itself.
OSErr DecompressSequenceFrameWhen(ICMSequence sequence, const void* data, std::int32_t dataSize,
                                  std::uint16_t flags, std::uint16_t* outFlags,
                                  ICMCompletionProcRecord* completion, const ICMFrameTimeRecord* time) {
  const Kept<ICMSequenceRecord> kept = keepForFrame(sequence);
  if (!kept || sequence->kind != decompressionSequence || sequence->parent) return paramErr;
  // The order of these objects matters. At the end the colour is put back first, then the caller's
  // port, and the hold on the sequence is given up last.
  const SavedWorld before;
  sequence->flags = flags;
  SetGWorld(sequence->port, sequence->device);
  const ModeColor color(sequence);
  // 0 means that the size is not given, and the one from an earlier call stays.
  if (dataSize != 0) sequence->dataSize = dataSize;
  ICMFrameTimeRecord frameTime;
  if (time && !readTime(sequence, *time, &frameTime)) return memFullErr;
  completion = effective(completion);
  // A time without a clock counts as none, so that frame is to be drawn now.
  SequenceAction action{completion, outFlags, time && frameTime.base ? &frameTime : nullptr};
  forgetCancelling();
  constexpr std::uint32_t usual = drawsOnAllDevices | clipsToVisible | opensClip | matchesPortColors;
  // completeSilently is not NULL either, so such a frame is asynchronous too.
  return ICMDeviceLoop(&action, decompressFrame, sequence, sequence->mask, sequence->destinationRect,
                       sequence->destination, data, completion ? usual | isAsynchronousFrame : usual);
}

OSErr DecompressSequenceFrameS(ICMSequence sequence, const void* data, std::int32_t dataSize,
                               std::uint16_t flags, std::uint16_t* outFlags,
                               ICMCompletionProcRecord* completion) {
  return DecompressSequenceFrameWhen(sequence, data, dataSize, flags, outFlags, completion, nullptr);
}

OSErr DecompressSequenceFrame(ICMSequence sequence, const void* data, std::uint16_t flags,
                              std::uint16_t* outFlags, ICMCompletionProcRecord* completion) {
  // This older call has no size to pass on, and the 0 keeps what the sequence has.
  return DecompressSequenceFrameWhen(sequence, data, 0, flags, outFlags, completion, nullptr);
}

OSErr CompressSequenceFrame(ICMSequence sequence, PixMapHandle source, const Rect* sourceRect,
                            std::uint16_t flags, void* data, std::int32_t* dataSize, std::uint8_t* similarity,
                            ICMCompletionProcRecord* completion) {
  const Kept<ICMSequenceRecord> kept = keepForFrame(sequence);
  if (!kept || sequence->kind != compressionSequence || !data) return paramErr;
  const PixMapHandle previous = sequence->compression.previousFrame;
  // The handle of the previous frame may still be there while its pixel map is gone, hence the
  // second look through it.
  if (!isPixelMap(source) || (previous && !*previous) || !isColorTableOrNone(sequence->colors) ||
      !isImageDescription(sequence->description)) {
    return paramErr;
  }
  // The results of a frame that is still being compressed must arrive first.
  if (sequence->framesAreOutstanding) WaitSequenceDone(sequence->codec, sequence, true);
  if (const OSErr error = chooseSourceRect(sequence, source, sourceRect)) return error;
  const SavedWorld before;
  sequence->flags = flags;
  SetGWorld(sequence->port, sequence->device);
  // The codec's results go through these pointers, so the client's variables must last until the
  // frame is complete. A client that does not ask for the similarity gets a place in the record
  // instead, so there is always somewhere to write.
  SequenceShared& shared = *sequence->shared;
  shared.dataSize = dataSize;
  shared.similarity = similarity ? similarity : &shared.ownSimilarity;
  completion = effective(completion);
  SequenceAction action{completion, nullptr, nullptr};
  forgetCancelling();
  return ICMDeviceLoop(&action, compressFrame, sequence, nullptr, sequence->sourceRect, source, data,
                       drawsOnAllDevices | (completion ? std::uint32_t{isAsynchronousFrame} : 0));
}

// Returns the first answer in the chain that is not 0, which may be an error. An unknown sequence
// gives paramErr, which is negative, so callers that wait have to test for more than 0.
std::int32_t CDSequenceBusy(ICMSequence sequence) {
  const KeptSequence kept = keepKnown(sequence);
  if (!kept) return paramErr;
  for (; sequence; sequence = sequence->nextStage) {
    if (!sequence->codecMayBeBusy) continue;
    if (sequence->codec && GetComponentInstanceError(sequence->codec) == noErr) {
      const ComponentResult answer = ImageCodecBusy(sequence->codec, sequence);
      if (answer != 0 && !notImplemented(answer)) return static_cast<std::int32_t>(answer);
    }
    // Idle, or unable to tell: the stage is not asked again until the mark is set anew.
    sequence->codecMayBeBusy = false;
  }
  return 0;
}

namespace {

// A codec that is at work still writes into the buffer, so this never gives up. But some that reorder frames
// also count those as work that they keep for the next ones, which would not come: they are told once that
// nothing follows.
template <typename IsBusy>
void waitForCodec(ICMSequence sequence, IsBusy isBusy) {
  bool mayKeepFrames = sequence->capabilities.moreFlags & codecReordersFrames;
  // The time runs from the last completed frame, not from the beginning. A codec that finishes a
  // frame every second is therefore not flushed, however long the queue.
  std::uint32_t completed = sequence->queue.completed, start = TickCount();
  while (isBusy()) {
    if (const std::uint32_t now = sequence->queue.completed; now != completed) {
      completed = now;
      start = TickCount();
    }
    if (mayKeepFrames && TickCount() - start > longestWait) {
      // Cleared so that the codec is flushed once at most; after that the loop waits for as long
      // as it takes.
      mayKeepFrames = false;
      flushCodec(sequence);
    }
    waitABit();
  }
}

}  // namespace

// Waits for the codec of each stage in turn and, if asked to, for the frames still outstanding
// there. The codec given is meant for the first stage only; those behind it are asked through
// CDSequenceBusy.
void WaitSequenceDone(ComponentInstance codec, ICMSequence sequence, bool waitsForFrames) {
  for (; sequence; sequence = sequence->nextStage, codec = nullptr) {
    if (codec && GetComponentInstanceError(codec) == noErr) {
      waitForCodec(sequence, [&] { return ImageCodecBusy(codec, sequence) > 0; });
    } else {
      waitForCodec(sequence, [&] { return sequence->codecMayBeBusy && CDSequenceBusy(sequence) > 0; });
    }
    if (!waitsForFrames) continue;
    // A codec that keeps scheduled frames would hold them until their time, so it is told to let
    // go of them before the wait.
    if (sequence->queue.scheduled && sequence->capabilities.flags & codecKeepsFrames) flushCodec(sequence);
    const std::uint32_t start = TickCount();
    while (sequence->framesAreOutstanding) {
      // Unlike the wait for the codec, this one does end: after 180 ticks the frames are
      // abandoned, and the mark is cleared so that the loop stops.
      if (TickCount() - start > longestWait) {
        abandonFrames(sequence);
        sequence->framesAreOutstanding = false;
      } else {
        CDSequenceBusy(sequence);
        waitABit();
      }
    }
  }
}

// Brings the outstanding frames of this stage and those behind it to an end. The result is that of
// this stage's codec alone; failures further along are not reported.
ComponentResult CDSequenceFlush(ICMSequence sequence) {
  const KeptSequence kept = keepKnown(sequence);
  if (!kept) return paramErr;
  // A deferred task must not wait.
  if (!IAmTheDeferredTaskThread()) {
    // The lock is held while the next stage takes its own, so locks are taken from the front of
    // the chain to its end. Taking them the other way round could block two flushes for good.
    KMMLGrabMutex(sequence->queue.flushLock);
  } else if (!KMMLTryGrabMutex(sequence->queue.flushLock)) {
    return noErr;
  }
  ComponentResult result = noErr;
  if (sequence->framesAreOutstanding) result = flushCodec(sequence);
  if (sequence->nextStage) CDSequenceFlush(sequence->nextStage);
  // Asked again, since the flushes above may already have finished the frames.
  if (sequence->framesAreOutstanding) WaitSequenceDone(sequence->codec, sequence, true);
  KMMLReturnMutex(sequence->queue.flushLock);
  return result;
}

// Only tells the codecs to flush, stage by stage. It neither waits for the frames nor takes the
// flush lock, so frames may still be outstanding on return.
void FlushQueuedFrames(ICMSequence sequence) {
  for (; sequence; sequence = sequence->nextStage) {
    if (sequence->queue.scheduled) flushCodec(sequence);
  }
}
