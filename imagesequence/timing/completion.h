// Frames that codecs still work on, and those that wait for their time.
#pragma once

#include <atomic>

#include "foundation/mutexes.h"
#include "host/kept.h"
#include "imagesession/session_destination.h"
#include "kinemo/sequence_parameters.h"
#include "kinemo/types.h"

// A frame that a codec keeps until its time comes. Its records are used again and again.
struct ScheduledFrame {
  ICMSequence sequence;
  ScheduledFrame* next;  // in the list that it is in
  std::atomic<std::int32_t> references;
  ICMFrameTimeRecord time;
  wide displayTime;                // when it is to be shown; its codec may have to be earlier
  ICMCompletionProcRecord client;  // who hears of it; empty for nobody
  std::int16_t reported;           // CompletionFlags
  bool isActive, isQueued;

  // Of a session: the first stage knows the frame, the last one where its picture is.
  Kept<SessionFrame> sessionFrame;
  Owned<VIPixelBufferRef> buffer;

  // The same frame in the next stage of the chain, which waits until this one has drawn it; and the other way
  // round. The first holds a reference.
  ScheduledFrame *linked, *linkedBy;
  bool isDone;
};

// The frames that a sequence waits for. Codecs complete them on threads of their own.
struct FrameQueue {
  KMMLMutex* lock;
  ScheduledFrame *scheduled, *free;  // the last one first
  struct FrameBlock* blocks;
  std::int32_t immediate;                // how many wait for nothing but their codec
  std::atomic<std::uint32_t> completed;  // how many frames have been
  KMMLMutex* flushLock;
  bool wasNotShown;
  OSErr pendingError;  // takes the place of what the codec reports next
};

// Takes a record for a frame and puts it into the sequence's queue, with one reference. NULL when memory is
// short.
ScheduledFrame* scheduleFrame(ICMSequence sequence, const ICMFrameTimeRecord& time,
                              const ICMCompletionProcRecord& client);
// The same for a frame that waits for nothing but its codec, which may get others before it is done with this
// one. It is in no queue, but the sequence waits for it too.
ScheduledFrame* beginImmediateFrame(ICMSequence sequence, const ICMCompletionProcRecord& client);
void linkFrames(ScheduledFrame* frame, ScheduledFrame* linked);
// A codec that reorders frames has got this one. The next stage shows its frames in the order in which it got
// them, so they change places until that is the order in which they come.
void icmSortScheduledChildFrames(ScheduledFrame* frame);
// Takes it out of the queue when it is still there, and gives back the reference that was made with it.
void unscheduleFrame(ScheduledFrame* frame);
// Codecs may still complete a frame that was given up, when its sequence has ended and taken the record along.
bool isScheduledFrame(const ScheduledFrame* frame);
// Takes a reference. False: the frame is over, and its record waits for another one.
bool retainScheduledFrame(ScheduledFrame* frame);
void releaseScheduledFrameInfo(ScheduledFrame* frame);
// No longer waits for those in the queue. Their records are not used again.
void abandonFrames(ICMSequence sequence);
void freeFrameBlocks(ICMSequence sequence);

// The completion procedures that codecs get: for a frame that is drawn at once, with the sequence as its
// reference constant, and for a scheduled one.
ComponentResult SmartAsyncProc(Word error, Word flags, Word sequence);
ComponentResult ICM2AsyncProc(Word error, Word flags, Word frame);

// Whether nothing more will be completed.
bool hasNoFrames(ICMSequence sequence);

// Waits until the codec, and with `waitsForFrames` also every frame, is done. A frame that takes more than
// three seconds is given up.
void WaitSequenceDone(ComponentInstance codec, ICMSequence sequence, bool waitsForFrames);

// Drops the frames that wait for their time, in all stages.
void FlushQueuedFrames(ICMSequence sequence);
