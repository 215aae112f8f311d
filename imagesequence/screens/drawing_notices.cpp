// Noticing that somebody else draws where a sequence does.
#include "foundation/mutexes.h"
#include "host/grevel/notifications.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/timing/completion.h"

namespace {

struct OverdrawnCallback {
  ICMSequenceOverdrawnCallbackUPP procedure = nullptr;
  Word refCon;
};
OverdrawnCallback callback;

constexpr Rect nowhere{-20000, -20000, -20000, -20000};

// While the overlay is drawn, its own codec draws into the port.
bool isStillToDraw(ICMSequence sequence) {
  if (sequence->shared->isDrawingOverlay) return false;
  return sequence->queue.scheduled || sequence->isAtWork() || showsOverlay(sequence);
}

void dropFrames(ICMSequence sequence) {
  SequenceShared& shared = *sequence->shared;
  if (shared.isBeingTold || !isStillToDraw(sequence)) return;
  shared.isBeingTold = true;
  CDSequenceFlush(sequence);
  WaitSequenceDone(sequence->codec, sequence, true);
  if (showsOverlay(sequence)) takeOverlayAway(sequence);
  if (callback.procedure) callback.procedure(sequence, sequence->port, 0, callback.refCon);
  shared.isBeingTold = false;
}

void noticeDrawing(CGrafPtr, const Rect* rect, std::uint32_t, Word reference) {
  const auto sequence = reference.to<ICMSequence>();
  Rect common;
  // What the sequence draws itself does not count.
  if (isValid(sequence) && sequence->shared->locks == 0 &&
      SectRect(rect, &sequence->destinationRect, &common)) {
    dropFrames(sequence);
  }
}

bool areBuddies(const SequenceShared& a, const SequenceShared& b) {
  return a.buddyTag != 0 && a.buddyTag == b.buddyTag;
}

// A sequence that still has to draw where this one draws.
ICMSequence findOverdrawn(ICMSequence sequence) {
  const CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.sequenceLock);
  for (ICMSequence other = manager.firstSequence; other; other = other->next) {
    Rect common;
    // Others may just be beginning on other threads, or be at work there for ports of their own.
    if (other->shared->isWatching && other->port == sequence->port && other->shared->owner == other &&
        other != sequence && !other->shared->isBeingTold && isStillToDraw(other) &&
        !areBuddies(*other->shared, *sequence->shared) &&
        SectRect(&other->destinationRect, &sequence->destinationRect, &common)) {
      return other;
    }
  }
  return nullptr;
}

}  // namespace

void watchDestination(ICMSequence sequence) {
  SequenceShared& shared = *sequence->shared;
  if (shared.owner != sequence) return;
  if (shared.notice) {
    SetDrawingNotificationRect(shared.notice, &sequence->destinationRect);
  } else {
    shared.notice =
        RegisterDrawingNotification(sequence->port, &sequence->destinationRect, noticeDrawing, 0, sequence);
  }
  shared.isWatching = true;
}

void endWatching(SequenceShared* shared) {
  if (shared->isWatching.exchange(false)) SetDrawingNotificationRect(shared->notice, &nowhere);
}

void tellOverlappingSequences(ICMSequence sequence) {
  // Codecs need the list of sequences to complete the frames that are waited for.
  while (ICMSequence other = findOverdrawn(sequence)) dropFrames(other);
}

OSErr ICMSetSequenceOverdrawnCallback(ICMSequenceOverdrawnCallbackUPP procedure, Word refCon) {
  callback = {procedure, refCon};
  return noErr;
}
