// The records of frames that wait for their time.
#include <new>
#include <utility>

#include "foundation/mutexes.h"
#include "imagesequence/completion.h"

// Records live in blocks of ten that stay allocated until freeFrameBlocks, so a late report can
// still read a record that has been released.
struct FrameBlock {
  FrameBlock* next;
  ScheduledFrame frames[10];
};

namespace {

// The caller holds the lock.
ScheduledFrame* takeFree(ICMSequence sequence) {
  // A new block is threaded from its first record to its last, so frames[9] is handed out first
  // and frames[0] ends the list.
  if (!sequence->freeFrames) {
    auto* block = new (std::nothrow) FrameBlock{};
    if (!block) return nullptr;
    block->next = std::exchange(sequence->frameBlocks, block);
    for (ScheduledFrame& frame : block->frames) frame.next = std::exchange(sequence->freeFrames, &frame);
  }
  return std::exchange(sequence->freeFrames, sequence->freeFrames->next);
}

}  // namespace

// The one reference set here belongs to the scheduled list, and unscheduleFrame drops it. Without
// memory the result is null and nothing is scheduled.
ScheduledFrame* scheduleFrame(ICMSequence sequence, const ICMFrameTimeRecord& time,
                              const ICMCompletionProcRecord& client) {
  const MutexHold hold(sequence->scheduleLock);
  ScheduledFrame* frame = takeFree(sequence);
  if (!frame) return nullptr;
  frame->sequence = sequence;
  frame->references = 1;
  frame->time = time;
  frame->client = client;
  frame->reported = 0;
  frame->isActive = true;
  frame->next = std::exchange(sequence->scheduled, frame);
  return frame;
}

void unscheduleFrame(ScheduledFrame* frame) {
  const MutexHold hold(frame->sequence->scheduleLock);
  // A second call, or one after abandonFrames, stops here, so the list's reference is dropped
  // once.
  if (!std::exchange(frame->isActive, false)) return;
  ScheduledFrame** link = &frame->sequence->scheduled;
  while (*link != frame) link = &(*link)->next;
  *link = frame->next;
  // The last release takes scheduleLock again on this thread, so the lock has to allow its holder
  // that.
  releaseScheduledFrameInfo(frame);
}

// A count of 1 becomes 2, but one of 0 stays: a released record is not revived.
bool retainScheduledFrame(ScheduledFrame* frame) {
  std::int32_t references = frame->references;
  while (references > 0 && !frame->references.compare_exchange_weak(references, references + 1)) {
  }
  return references > 0;
}

void releaseScheduledFrameInfo(ScheduledFrame* frame) {
  if (--frame->references > 0) return;
  const MutexHold hold(frame->sequence->scheduleLock);
  // Used again as late as possible, because of late reports.
  ScheduledFrame** last = &frame->sequence->freeFrames;
  while (*last) last = &(*last)->next;
  frame->next = nullptr;
  *last = frame;
}

void abandonFrames(ICMSequence sequence) {
  const MutexHold hold(sequence->scheduleLock);
  while (ScheduledFrame* frame = sequence->scheduled) {
    frame->isActive = false;
    sequence->scheduled = frame->next;
  }
}

// Takes no lock, and ends every record at once, whatever its count.
void freeFrameBlocks(ICMSequence sequence) {
  while (FrameBlock* block = sequence->frameBlocks) {
    sequence->frameBlocks = block->next;
    delete block;
  }
  sequence->scheduled = sequence->freeFrames = nullptr;
}
