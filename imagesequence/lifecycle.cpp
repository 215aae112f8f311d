// Making and ending the records of image sequences, and the list of them all.
#include <new>
#include <utility>

#include "foundation/mutexes.h"
#include "host/grevel/owned_rgn.h"
#include "imagesequence/chain/building.h"
#include "imagesequence/compression/frame_compression.h"
#include "imagesequence/compression/previous_frame.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "imagesequence/timing/completion.h"
#include "imagesequence/trace.h"

namespace {

void link(ICMSequence sequence) {
  CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.sequenceLock);
  // New records go to the end, so a walk along next meets sequences in the order they were linked.
  // The conditional below picks the pointer that must lead to the record: the predecessor's next
  // or the head of the list.
  sequence->previous = manager.lastSequence;
  (sequence->previous ? sequence->previous->next : manager.firstSequence) = sequence;
  manager.lastSequence = sequence;
}

void unlink(ICMSequence sequence) {
  CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.sequenceLock);
  (sequence->previous ? sequence->previous->next : manager.firstSequence) = sequence->next;
  (sequence->next ? sequence->next->previous : manager.lastSequence) = sequence->previous;
}

void closeCodecs(ICMSequence sequence) {
  UncacheCodecs(sequence);
  // A codec that is not ours stays open; the pointer is cleared in either case.
  if (sequence->codec && sequence->codecIsOurs) CloseComponent(sequence->codec);
  sequence->codec = nullptr;
}

void disposeShared(ICMSequence sequence) {
  SequenceShared* shared = std::exchange(sequence->shared, nullptr);
  // Stages of a chain can point to one SequenceShared. Its owner frees it; the others just forget
  // the pointer.
  if (!shared || shared->owner != sequence) return;
  if (shared->preferredCodecs) QRMemDisposeHandle(shared->preferredCodecs);
  if (shared->transferCodecs) QRMemDisposeHandle(shared->transferCodecs);
  if (shared->notice) UnregisterDrawingNotification(shared->notice);
  disposeChainSearch(shared);
  delete shared;
}

}  // namespace

// Compares addresses and reads nothing from the sequence asked about, so a stale pointer can be
// tested. Null counts as unknown.
bool isKnown(ICMSequence sequence) {
  CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.sequenceLock);
  ICMSequence other = manager.firstSequence;
  while (other && other != sequence) other = other->next;
  return other != nullptr;
}

bool isValid(ICMSequence sequence) {
  // Held over both steps, so that the record cannot leave the list between the search and the look
  // at hasEnded. isKnown takes the same lock again, so the lock must let its holder enter twice.
  const MutexHold hold(InitCodecManager()->sequenceLock);
  return isKnown(sequence) && !sequence->hasEnded;
}

KeptSequence keep(ICMSequence sequence) {
  // Testing and holding happen under one lock; otherwise the sequence could go in between.
  const MutexHold hold(InitCodecManager()->sequenceLock);
  return KeptSequence(isValid(sequence) ? sequence : nullptr);
}

KeptSequence keepKnown(ICMSequence sequence) {
  const MutexHold hold(InitCodecManager()->sequenceLock);
  // Nothing is tested here: the caller must already know that the record exists.
  return KeptSequence(sequence);
}

Kept<ICMSequenceRecord> keepForFrame(ICMSequence sequence) {
  const MutexHold hold(InitCodecManager()->sequenceLock);
  return Kept<ICMSequenceRecord>(isValid(sequence) ? sequence : nullptr);
}

ICMSequence newChannel() {
  auto* sequence = makeRecord<ICMSequenceRecord>();
  if (!sequence) return nullptr;
  auto* shared = new (std::nothrow) SequenceShared{};
  sequence->shared = shared;
  sequence->queue.lock = KMMLCreateMutex();
  sequence->queue.flushLock = KMMLCreateMutex();
  if (!shared || !sequence->queue.lock || !sequence->queue.flushLock) {
    // The record is not in the list yet, so no other thread can find it there while it is taken
    // apart.
    delete std::exchange(sequence->shared, nullptr);
    KMMLDestroyMutex(std::exchange(sequence->queue.lock, nullptr));
    KMMLDestroyMutex(std::exchange(sequence->queue.flushLock, nullptr));
    letGo(sequence);
    return nullptr;
  }
  shared->owner = sequence;
  shared->flushesWindow = InitCodecManager()->servesOldProgram;
  sequence->chainSeed = 1;
  link(sequence);
  return sequence;
}

void PurgeChannel(ICMSequence sequence) {
  if (sequence->isAtWork()) {
    WaitSequenceDone(sequence->codec, sequence, true);
  }
  // Whoever hears of the last frames may still look at their pictures.
  for (ICMSequence stage = sequence; stage; stage = stage->nextStage) waitForCalls(stage);
  while (sequence->shared->cursorShields > 0) SetDAsync(sequence, false);
  disposeCodecMemory(sequence, false);
  endCompression(sequence);
  // The further stages go while this one still has its codec, queue locks and shared data, because
  // the removal begins by flushing this sequence.
  if (sequence->nextStage || sequence->imageBuffer) RemoveChannelBandWorld(sequence);
  replaceRegion(&sequence->screens.workRgn, nullptr);
  replaceRegion(&sequence->last.clip, nullptr);
  replaceRegion(&sequence->work.clip, nullptr);
  replaceRegion(&sequence->drawn.part, nullptr);
  for (MaskBitMap* const bits : {&sequence->drawn.mask, &sequence->drawn.bits}) {
    if (bits->pixels) QRMemDisposeHandle(std::exchange(bits->pixels, nullptr));
  }
  // A compression sequence leaves its description alone; just decompression sequences dispose of
  // theirs.
  if (sequence->kind == decompressionSequence && sequence->description) {
    QRMemDisposeHandle(reinterpret_cast<Handle>(std::exchange(sequence->description, nullptr)));
  }
  if (sequence->transcoder) ImageTranscodeSequenceEnd(std::exchange(sequence->transcoder, nullptr));
  if (sequence->ownProgress) CloseComponent(std::exchange(sequence->ownProgress, nullptr));
  disposeSources(sequence);
  endFrameCompression(sequence);
  closeCodecs(sequence);
  unlink(sequence);
  // Out of the list, the sequence can no longer be found there, so this second wait covers calls
  // that got hold of it before. The clock, frame blocks, shared data and locks go after that.
  waitForCalls(sequence);
  disposeOwnClock(sequence);
  freeFrameBlocks(sequence);
  disposeShared(sequence);
  KMMLDestroyMutex(std::exchange(sequence->queue.lock, nullptr));
  KMMLDestroyMutex(std::exchange(sequence->queue.flushLock, nullptr));
  trace(TraceEvent::disposed, sequence);
}

OSErr RemoveChannel(ICMSequence sequence) {
  {
    // Test and mark are one step, so when two threads end the same sequence, one of them gets
    // paramErr.
    const MutexHold hold(InitCodecManager()->sequenceLock);
    if (!isValid(sequence)) return paramErr;
    sequence->hasEnded = true;
  }
  // A call that waits for this thread takes the sequence down itself.
  constexpr std::chrono::seconds longestWait{3};
  // Waits outside the lock, because the calls still running may need it to finish.
  waitForCalls(sequence, longestWait);
  letGo(sequence);
  return noErr;
}

OSErr CDSequenceEnd(ICMSequence sequence) {
  // A client may look at the further stages of a chain, but they end with it.
  return isValid(sequence) && sequence->parent ? OSErr{paramErr} : RemoveChannel(sequence);
}
