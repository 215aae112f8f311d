// What sequences tell of themselves, by selector.
#include <cstring>
#include <type_traits>
#include <utility>

#include "foundation/mutexes.h"
#include "imagesequence/screens/screen_access.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "movie/handles.h"

namespace {

// No size is checked here: out must have room for the type that the selector stands for. Copying
// bytes lets out have any alignment.
template <typename Value>
OSErr answer(void* out, const Value& value) {
  std::memcpy(out, &value, sizeof value);
  return noErr;
}

// The one that was made after this one; after NULL the first.
ICMSequence nextSequence(ICMSequence sequence) {
  // The lock guards the reading of the link and is released on return, so the result is not held.
  // It may name a sequence that has ended but is still in the list.
  const CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.sequenceLock);
  return sequence ? sequence->next : manager.firstSequence;
}

OSErr copyPreferredCodecs(ICMSequence sequence, void* out) {
  // The client gets a copy of its own to dispose of. Without a list the answer is null with noErr;
  // when copying fails it is null with the error.
  Handle copy = sequence->shared->preferredCodecs;
  const OSErr error = copy ? QRMemHandToHand(&copy) : noErr;
  answer(out, error == noErr ? copy : nullptr);
  return error;
}

PixMapHandle drawnPixels(ICMSequence sequence) {
  // With direct access the frame went straight to the destination; otherwise it is in the image
  // buffer, if there is one.
  if (sequence->last.access == direct) return sequence->destination;
  return sequence->imageBuffer ? GetPortPixMap(sequence->imageBuffer) : nullptr;
}

OSErr getOfStage(ICMSequence stage, OSType selector, void* out) {
  // ICMSequenceGetInfo passes the stage after the sequence that was asked. Where there is none,
  // out stays untouched and the call still succeeds.
  if (!stage) return noErr;
  switch (selector) {
    case sequenceOverlayIsInUse:
      return answer(out, stage->overlayIsInUse);
    case sequenceBufferIsPCI:
      return answer(out, stage->imageBufferFlags[0]);
    default:
      return answer(out, stage->imageBufferFlags[1]);
  }
}

OSErr setPreferredCodecs(ICMSequence sequence, Handle codecs) {
  Handle& kept = sequence->shared->preferredCodecs;
  // An equal list changes nothing, which spares the sequence a new choice of codec.
  if (codecs == kept || EqualHandles_priv(codecs, kept)) return noErr;
  if (codecs) {
    // The copy is made before the old list goes, so a failure leaves the old one in use. The
    // caller keeps its own handle. Null skips the copy and clears the list.
    if (const OSErr error = QRMemHandToHand(&codecs)) return error;
  }
  if (Handle old = std::exchange(kept, codecs)) QRMemDisposeHandle(old);
  sequence->changes |= mustChooseCodec;
  return noErr;
}

}  // namespace

std::uint32_t stateOf(const ICMSequenceRecord& sequence) {
  const struct {
    bool holds;
    std::uint32_t bit;
  } states[] = {{sequence.parent || sequence.nextStage, 0x2000},
                {sequence.isPreparing, 0x100000},
                {sequence.codecMayBeBusy, 0x200000},
                {sequence.codecIsInCall, 0x400000},
                {sequence.framesAreOutstanding, 0x1000000},
                {sequence.bufferIsNew, 0x10000000},
                {sequence.compression.previousBuffer != nullptr, 0x20000000},
                {sequence.imageBuffer != nullptr, 0x40000000},
                {sequence.hasDrawn, 0x80000000}};
  // Stored change bits and bits worked out now share one word. With changes at 0, a lone sequence
  // that has an image buffer and has drawn gives 0x40000000 | 0x80000000 = 0xC0000000; a stage
  // before or after it adds 0x2000.
  std::uint32_t word = sequence.changes;
  for (const auto& each : states) word |= each.holds ? each.bit : 0;
  return word;
}

OSErr ICMSequenceGetInfo(ICMSequence sequence, OSType selector, void* out) {
  const CodecManager& manager = *InitCodecManager();
  if (!out) return paramErr;
  // Answered before the sequence is looked at, so even one that has ended gets this reply.
  if (selector == sequenceManager) return answer(out, OSType{'icm2'});
  // Null asks the manager itself: for the start of the list, or for the trace that is set for no
  // sequence in particular.
  if (!sequence) {
    switch (selector) {
      case sequenceNext:
        return answer(out, nextSequence(nullptr));
      case sequenceFrameTrace:
        return answer(out, manager.frameTrace);
      case sequenceFrameTraceRefCon:
        return answer(out, manager.frameTraceRefCon);
      default:
        return paramErr;
    }
  }
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  switch (selector) {
    case sequenceNext:
      return answer(out, nextSequence(sequence));
    case sequenceFrameTrace:
      return answer(out, sequence->frameTrace);
    case sequenceFrameTraceRefCon:
      return answer(out, sequence->frameTraceRefCon);
    case sequenceDrawnPixels:
      return answer(out, drawnPixels(sequence));
    case sequenceLastClip:
      return answer(out, sequence->last.clip);
    case sequenceBufferIsPCI:
    case sequenceOverlayIsInUse:
    case sequenceBufferIsAGP:
      return getOfStage(sequence->nextStage, selector, out);
    case sequenceShowsOverlay:
      return answer(out, lastStage(sequence)->showsOverlay);
    case sequenceScreenAccess:
      return answer(out, sequence->last.access);
    case sequenceMatrix:
      return answer(out, sequence->matrix);
    case sequenceLastGamma:
      return answer(out, sequence->last.gamma);
    case sequenceWeight:
      return answer(out, sequence->weight);
    case sequenceTypeName:
      return answer(out, sequence->typeName);
    case sequenceSourceGamma:
      return answer(out, sequence->gamma.source);
    case sequenceDestinationGamma:
      return answer(out, sequence->gamma.destination);
    case sequenceSources:
      return answer(out, firstSource(sequence));
    case sequenceSourceRect:
      return answer(out, sequence->sourceRect);
    case sequenceUUID:
      return answer(out, sequence->shared->uuid);
    case sequencePreferredCodecs:
      return copyPreferredCodecs(sequence, out);
    case sequencePort:
      return answer(out, sequence->port);
    case sequenceDecodeLatency:
      // The codec writes its answer into out itself; without a codec nothing is written and an
      // error comes back.
      if (!sequence->codec) return codecNotOpened;
      return static_cast<OSErr>(ImageCodecGetDecompressLatency(sequence->codec, out));
    case sequenceFrameFlags:
      return answer(out, sequence->flags);
    case sequenceImageBuffer:
      return answer(out, sequence->imageBuffer);
    case sequenceCodecCapabilities:
      // This is the address of the record's own field, not a copy, so it is good only while the
      // sequence lives.
      return answer(out, &sequence->capabilities);
    case sequenceBuddyTag:
      return answer(out, sequence->shared->buddyTag);
    case sequenceChanges:
      return answer(out, stateOf(*sequence));
    case sequenceCodec:
      return answer(out, sequence->codec);
    case sequenceCodecType:
      return answer(out, sequence->codecType);
    case sequenceDescription:
      return answer(out, sequence->description);
    case sequenceKind:
      return answer(out, sequence->kind);
    case sequenceFrameNumber:
      return answer(out, sequence->frameNumber);
    case sequenceIdentifiesFrames:
      // The answer is a bool here and for sequenceDecodesAhead, and false while no codec is open.
      return answer(out, sequence->codec && sequence->capabilities.moreFlags & codecIdentifiesFrames);
    case sequenceDecodesAhead:
      return answer(out,
                    sequence->codec && CallComponentCanDo(sequence->codec, ImageCodecDecodeBandSelector));
    default:
      return paramErr;
  }
}

OSErr ICMSequenceSetInfo(ICMSequence sequence, OSType selector, const void* data, std::int32_t size) {
  CodecManager& manager = *InitCodecManager();
  // Handled before the test for null data, because null has a meaning here: it sets the UUID to
  // zeros. Otherwise data must point to a whole KMUUID.
  if (selector == sequenceUUID) {
    if (!isValid(sequence)) return paramErr;
    sequence->shared->uuid = data ? *static_cast<const KMUUID*>(data) : KMUUID{};
    return noErr;
  }
  const auto set = [&](auto& value) -> OSErr {
    // The size must match the field exactly, so a client with another idea of the type changes
    // nothing.
    if (size != sizeof value) return paramErr;
    std::memcpy(static_cast<void*>(&value), data, sizeof value);
    return noErr;
  };
  if (!data) return paramErr;
  if (!sequence) {
    if (selector == sequenceOverlays) {
      CGrafPtr port = nullptr;
      if (size != sizeof port) return paramErr;
      std::memcpy(&port, data, sizeof port);
      drawOverlaysForPort(port);
      return noErr;
    }
    if (selector == sequenceFrameTrace) return set(manager.frameTrace);
    return selector == sequenceFrameTraceRefCon ? set(manager.frameTraceRefCon) : paramErr;
  }
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  switch (selector) {
    case sequencePreferredCodecs: {
      if (size != sizeof(Handle)) return paramErr;
      Handle codecs;
      std::memcpy(&codecs, data, sizeof codecs);
      return setPreferredCodecs(sequence, codecs);
    }
    case sequenceFrameTrace:
      return set(sequence->frameTrace);
    case sequenceFrameTraceRefCon:
      return set(sequence->frameTraceRefCon);
    case sequenceBuddyTag:
      return set(sequence->shared->buddyTag);
    case sequenceWeight:
      return set(sequence->weight);
    case sequenceTypeName:
      return set(sequence->typeName);
    default:
      return paramErr;
  }
}

OSErr ICMSequenceGetChainMember(ICMSequence sequence, ICMSequence* member, std::uint32_t which) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !member) return paramErr;
  // Only the two low bits choose, so 5 means the same as 1. At the ends of a chain the neighbour
  // is missing: the member before the first and the one after the last come back as null with
  // noErr.
  switch (which & 3) {
    case firstMember:
      *member = sequence->shared->owner;
      break;
    case memberBefore:
      *member = sequence->parent;
      break;
    case nextMember:
      *member = sequence->nextStage;
      break;
    case lastMember:
      *member = lastStage(sequence);
      break;
  }
  return noErr;
}
