// The records of frames that wait for their time.
#include <new>
#include <utility>

#include "foundation/live_set.h"
#include "foundation/mutexes.h"
#include "imagesequence/sequence.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/times.h"

// Records are allocated ten at a time and belong to the sequence's list of blocks. They move
// between the free list and use, and their memory goes only with the whole block.
struct FrameBlock : RetiredLate {
  FrameBlock* next;
  ScheduledFrame frames[10];
};

namespace {

// Holds the addresses of the records in all blocks, so that a late report can be checked by its
// pointer before the record is touched.
constinit LiveSet<ScheduledFrame> liveFrames;

void deleteFrameBlock(FrameBlock* block) {
  for (const ScheduledFrame& frame : block->frames) liveFrames.remove(&frame);
  delete block;
}

FrameBlock* newFrameBlock() {
  auto* const block = new (std::nothrow) FrameBlock{};
  if (!block) return nullptr;
  for (ScheduledFrame& frame : block->frames) {
    if (liveFrames.add(&frame)) continue;
    // Removes all ten, also those that were never added: when the fourth fails, only three are in
    // the set.
    deleteFrameBlock(block);
    return nullptr;
  }
  return block;
}

// The caller holds the lock.
ScheduledFrame* takeFree(ICMSequence sequence) {
  if (!sequence->queue.free) {
    FrameBlock* const block = newFrameBlock();
    if (!block) return nullptr;
    block->next = std::exchange(sequence->queue.blocks, block);
    for (ScheduledFrame& frame : block->frames) frame.next = std::exchange(sequence->queue.free, &frame);
  }
  return std::exchange(sequence->queue.free, sequence->queue.free->next);
}

// Not in a queue yet; the same.
ScheduledFrame* beginFrame(ICMSequence sequence, const ICMFrameTimeRecord& time,
                           const ICMCompletionProcRecord& client) {
  ScheduledFrame* frame = takeFree(sequence);
  if (!frame) return nullptr;
  frame->sequence = sequence;
  // This reference belongs to isActive. unscheduleFrame clears the one and gives back the other.
  frame->references = 1;
  frame->time = time;
  frame->displayTime = time.value;
  frame->client = client;
  frame->reported = 0;
  frame->isActive = true;
  frame->isDone = frame->isQueued = false;
  frame->linked = frame->linkedBy = nullptr;
  return frame;
}

}  // namespace

// Says only that the record's memory is still there. Whether a frame is using it,
// retainScheduledFrame tells.
bool isScheduledFrame(const ScheduledFrame* frame) { return liveFrames.has(frame); }

ScheduledFrame* scheduleFrame(ICMSequence sequence, const ICMFrameTimeRecord& time,
                              const ICMCompletionProcRecord& client) {
  const MutexHold hold(sequence->queue.lock);
  ScheduledFrame* const frame = beginFrame(sequence, time, client);
  if (!frame) return nullptr;
  frame->isQueued = true;
  frame->next = std::exchange(sequence->queue.scheduled, frame);
  return frame;
}

ScheduledFrame* beginImmediateFrame(ICMSequence sequence, const ICMCompletionProcRecord& client) {
  const MutexHold hold(sequence->queue.lock);
  // isQueued stays false, which tells unscheduleFrame to count down instead of searching the list.
  ScheduledFrame* const frame = beginFrame(sequence, {}, client);
  if (frame) ++sequence->queue.immediate;
  return frame;
}

bool hasNoFrames(ICMSequence sequence) {
  const MutexHold hold(sequence->queue.lock);
  return !sequence->queue.scheduled && sequence->queue.immediate == 0;
}

void unscheduleFrame(ScheduledFrame* frame) {
  // Held while releaseScheduledFrameInfo may take the same lock again, so the lock must allow
  // nesting on one thread.
  const MutexHold hold(frame->sequence->queue.lock);
  // Completion and flushing may both come here for one frame. Only the first gets past this line,
  // so the reference is given back once.
  if (!std::exchange(frame->isActive, false)) return;
  if (frame->isQueued) {
    ScheduledFrame** link = &frame->sequence->queue.scheduled;
    while (*link != frame) link = &(*link)->next;
    *link = frame->next;
  } else if (frame->sequence->queue.immediate > 0) {
    --frame->sequence->queue.immediate;
  }
  releaseScheduledFrameInfo(frame);
}

bool retainScheduledFrame(ScheduledFrame* frame) {
  std::int32_t references = frame->references;
  // A count of 0 is never raised again. If 1 was read and another thread drops it to 0 meanwhile,
  // the exchange fails, reloads 0 and ends the loop.
  while (references > 0 && !frame->references.compare_exchange_weak(references, references + 1)) {
  }
  return references > 0;
}

void linkFrames(ScheduledFrame* frame, ScheduledFrame* linked) {
  ++linked->references;
  frame->linked = linked;
  linked->linkedBy = frame;
}

void icmSortScheduledChildFrames(ScheduledFrame* frame) {
  const MutexHold hold(frame->sequence->queue.lock);
  if (!frame->linked || frame->sequence->parent) return;
  const auto comesAfter = [&](const ScheduledFrame& other) {
    TimeRecord difference{other.displayTime, other.time.scale, nullptr};
    const TimeRecord own{frame->displayTime, frame->time.scale, nullptr};
    SubtractTime(&difference, &own);
    return frame->time.rate < 0 ? difference.value < 0 : difference.value > 0;
  };
  // Moves one place at a time, so that the others keep their order. Say frames shown at 30 and 40
  // have linked times 2 and 3, and one shown at 10 comes with 4. It changes with 40 and then with
  // 30, which leaves 10 at 2, 30 at 3 and 40 at 4.
  for (;;) {
    // The nearest place before its own that a later frame has.
    ScheduledFrame* nearest = nullptr;
    for (ScheduledFrame* other = frame->sequence->queue.scheduled; other; other = other->next) {
      // What the next stage has drawn already keeps its place. Frames with equal display times do
      // not change either.
      if (other == frame || !other->linked || other->linked->isDone || !comesAfter(*other)) continue;
      const wide place = other->linked->time.value;
      const bool isNearer = !nearest || place > nearest->linked->time.value;
      if (place < frame->linked->time.value && isNearer) nearest = other;
    }
    if (!nearest) return;
    // Each link takes its reference along, so no count changes; only the pointers back must be set
    // anew.
    std::swap(frame->linked, nearest->linked);
    frame->linked->linkedBy = frame;
    nearest->linked->linkedBy = nearest;
  }
}

void releaseScheduledFrameInfo(ScheduledFrame* frame) {
  if (--frame->references > 0) return;
  // Gives back the reference made by linkFrames, which may in turn end the frames further down the
  // chain.
  if (ScheduledFrame* linked = std::exchange(frame->linked, nullptr)) {
    linked->linkedBy = nullptr;
    releaseScheduledFrameInfo(linked);
  }
  if (ScheduledFrame* other = std::exchange(frame->linkedBy, nullptr)) other->linked = nullptr;
  // beginFrame does not clear these two, so they must be empty before the record is free again.
  frame->sessionFrame = {};
  frame->buffer.reset();
  const MutexHold hold(frame->sequence->queue.lock);
  // Used again as late as possible, because of late reports.
  ScheduledFrame** last = &frame->sequence->queue.free;
  while (*last) last = &(*last)->next;
  frame->next = nullptr;
  *last = frame;
}

void abandonFrames(ICMSequence sequence) {
  const MutexHold hold(sequence->queue.lock);
  while (ScheduledFrame* frame = sequence->queue.scheduled) {
    // The reference is not given back, and a later unscheduleFrame returns early. So the record
    // never reaches the free list, and a late report cannot hit another frame.
    frame->isActive = false;
    sequence->queue.scheduled = frame->next;
  }
  sequence->queue.immediate = 0;
}

// Takes no lock and does not look whether records are in use. Afterwards isScheduledFrame denies
// them, and ICM2AsyncProc ignores reports about them.
void freeFrameBlocks(ICMSequence sequence) {
  while (FrameBlock* block = sequence->queue.blocks) {
    sequence->queue.blocks = block->next;
    deleteFrameBlock(block);
  }
  // Both lists pointed into the blocks that are gone.
  sequence->queue.scheduled = sequence->queue.free = nullptr;
}
