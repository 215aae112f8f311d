/*
 * Ends a frame when its codec reports that it is done with the data, the pixels or both. Reports
 * go through SmartAsyncProc, or through ICM2AsyncProc for a scheduled frame. Either one first runs
 * complete, which unlocks the screen and updates the sequence and its parents, and then tells the
 * client. What the client has already heard is kept in `reported`, so a report may come in parts
 * or be repeated.
 */
#include "imagesequence/completion.h"

#include <new>
#include <utility>

#include "foundation/mutexes.h"
#include "imagesequence/screen_access.h"
#include "kinemo/errors.h"

namespace {

constexpr std::int16_t bothDone = sourceIsDone | destinationIsDone;

// What of a report is new. Once the pixels are there, nobody needs the data any more.
std::int16_t takeNews(std::int16_t flags, std::int16_t* reported) {
  if (flags & destinationIsDone) flags |= sourceIsDone;
  // If the data is reported first and then the pixels, the second call gives only
  // destinationIsDone; a repeat gives 0, and the client isn't called.
  const auto news = static_cast<std::int16_t>(flags & bothDone & ~*reported);
  *reported = static_cast<std::int16_t>(*reported | news);
  return news;
}

void report(const ICMCompletionProcRecord& client, OSErr error, std::int16_t flags, std::int16_t* reported) {
  // The news is marked as told before the client is called, so a report made from within that call
  // doesn't repeat it.
  const std::int16_t news = takeNews(flags, reported);
  if (news != 0 && client.procedure) {
    client.procedure(error, (flags & ~bothDone) | news, client.refCon);
  }
}

// Hands the client of CompressSequenceFrame what it asked for.
void storeResults(ICMSequence sequence) {
  SequenceShared& shared = *sequence->shared;
  Big<std::int32_t>& described = (*sequence->description)->dataSize;
  // Pointers and size are taken out as they are used, so they serve one frame. A size of 0 leaves
  // the description as it is.
  const std::int32_t dataSize = std::exchange(shared.compression.dataSize, 0);
  if (dataSize != 0) described = dataSize;
  if (auto* size = std::exchange(shared.dataSize, nullptr)) {
    *size = described;
    described = 0;
  }
  if (auto* similarity = std::exchange(shared.similarity, nullptr)) {
    // 0 means that the frame stands for itself.
    const std::int32_t answer = shared.compression.similarity;
    // Only the low byte counts: 300 becomes 44. 256 would become 0 and pass for a frame that
    // stands for itself, so it is raised to 1.
    const auto low = static_cast<std::uint8_t>(answer);
    *similarity = low == 0 && answer != 0 ? 1 : low;
  }
}

void completeStage(ICMSequence sequence, OSErr error, std::int16_t flags) {
  const bool compresses = sequence->kind == compressionSequence;
  // Must be looked at before the flag is cleared below.
  if (sequence->changes & framesAreOutstanding) {
    if (compresses && flags & destinationIsDone && error == noErr) storeResults(sequence);
    // A compressor only reads the picture and is through with it once the source is done; a
    // decompressor is when it has drawn.
    const std::int16_t lastUse = compresses ? sourceIsDone : destinationIsDone;
    if (flags & lastUse && !(flags & keepsCursorShield)) SetDAsync(sequence, false);
  }
  if (flags & destinationIsDone && !sequence->scheduled) {
    sequence->changes &= ~std::uint32_t{framesAreOutstanding | codecMayBeBusy};
    endWatching(sequence->shared);
  }
  if (flags & frameIsNotShown) sequence->wasNotShown = true;
}

void complete(OSErr error, std::int16_t flags, ICMSequence sequence, ScheduledFrame* frame) {
  if (!sequence) return;
  if (flags & unlocksScreen) {
    constexpr std::int16_t showsLater = 0x80;
    ICMSequenceUnlockBits(sequence, flags & showsLater ? std::uint32_t{unlockShowsLater} : 0);
  }
  if (frame && flags & destinationIsDone) unscheduleFrame(frame);
  // The parents get the same report, but with keepsCursorShield, so SetDAsync is called for the
  // first sequence at most.
  for (; sequence; sequence = sequence->parent) {
    completeStage(sequence, error, flags);
    flags |= keepsCursorShield;
  }
}

OSErr completeFor(ICMSequence sequence, OSErr error, std::int16_t flags,
                  ICMCompletionProcRecord* completion) {
  if (!isValid(sequence)) return paramErr;
  if (sequence->parent) flags |= comesFromStage;
  // Such a completion carries a scheduled frame as its refCon and does all the work itself.
  // Otherwise SmartAsyncProc does it, and is not called again if it is also the given procedure.
  if (completion && completion->procedure == ICM2AsyncProc) {
    ICM2AsyncProc(error, flags, completion->refCon);
  } else {
    SmartAsyncProc(error, flags, sequence);
    if (completion && completion->procedure && completion->procedure != SmartAsyncProc) {
      completion->procedure(error, flags, completion->refCon);
    }
  }
  // Reading clears the mark, so it is answered once.
  return std::exchange(sequence->wasNotShown, false) ? frameWasNotShown : noErr;
}

}  // namespace

ComponentResult SmartAsyncProc(Word error, Word flags, Word reference) {
  const auto sequence = reference.to<ICMSequence>();
  if (!isValid(sequence)) return noErr;
  SequenceShared& shared = *sequence->shared;
  // The client may begin the next frame when it hears of this one.
  const ICMCompletionProcRecord client = shared.completion;
  complete(error.to<OSErr>(), flags.to<std::int16_t>(), sequence, nullptr);
  report(client, error.to<OSErr>(), flags.to<std::int16_t>(), &shared.reported);
  return noErr;
}

ComponentResult ICM2AsyncProc(Word error, Word flags, Word reference) {
  auto* frame = reference.to<ScheduledFrame*>();
  // Keeps the frame alive until the client has been told, since complete may unschedule it before
  // that.
  ++frame->references;
  complete(error.to<OSErr>(), flags.to<std::int16_t>(), frame->sequence, frame);
  // -1 and this flag: the frame was left out on purpose.
  constexpr std::int16_t wasDropped = 0x1000;
  // Both are needed: -1 without the flag reaches the client as an error.
  const bool isFine = error.to<OSErr>() == -1 && flags.to<std::int16_t>() & wasDropped;
  report(frame->client, isFine ? OSErr{noErr} : error.to<OSErr>(), flags.to<std::int16_t>(),
         &frame->reported);
  releaseScheduledFrameInfo(frame);
  return noErr;
}

// Drops the result, so the caller doesn't learn that the frame was not shown.
void ICMDecompressComplete(ICMSequence sequence, OSErr error, std::int16_t flags,
                           ICMCompletionProcRecord* completion) {
  completeFor(sequence, error, flags, completion);
}

OSErr ICMDecompressCompleteS(ICMSequence sequence, OSErr error, std::int16_t flags,
                             ICMCompletionProcRecord* completion) {
  return completeFor(sequence, error, flags, completion);
}
