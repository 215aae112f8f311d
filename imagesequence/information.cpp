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

template <typename Value>
OSErr answer(void* out, const Value& value) {
  std::memcpy(out, &value, sizeof value);
  return noErr;
}

// The one that was made after this one; after NULL the first.
ICMSequence nextSequence(ICMSequence sequence) {
  const CodecManager& manager = *InitCodecManager();
  const MutexHold hold(manager.sequenceLock);
  return sequence ? sequence->next : manager.firstSequence;
}

OSErr copyPreferredCodecs(ICMSequence sequence, void* out) {
  Handle copy = sequence->shared->preferredCodecs;
  const OSErr error = copy ? QRMemHandToHand(&copy) : noErr;
  answer(out, error == noErr ? copy : nullptr);
  return error;
}

PixMapHandle drawnPixels(ICMSequence sequence) {
  if (sequence->last.access == direct) return sequence->destination;
  return sequence->imageBuffer ? GetPortPixMap(sequence->imageBuffer) : nullptr;
}

OSErr getOfStage(ICMSequence stage, OSType selector, void* out) {
  if (!stage) return noErr;
  switch (selector) {
    case 'iovl':
      return answer(out, stage->overlayIsInUse);
    case 'ipci':
      return answer(out, stage->imageBufferFlags[0]);
    default:
      return answer(out, stage->imageBufferFlags[1]);
  }
}

OSErr setPreferredCodecs(ICMSequence sequence, Handle codecs) {
  Handle& kept = sequence->shared->preferredCodecs;
  if (codecs == kept || EqualHandles_priv(codecs, kept)) return noErr;
  if (codecs) {
    if (const OSErr error = QRMemHandToHand(&codecs)) return error;
  }
  if (Handle old = std::exchange(kept, codecs)) QRMemDisposeHandle(old);
  sequence->changes |= mustChooseCodec;
  return noErr;
}

}  // namespace

OSErr ICMSequenceGetInfo(ICMSequence sequence, OSType selector, void* out) {
  const CodecManager& manager = *InitCodecManager();
  if (!out) return paramErr;
  if (selector == 'icm?') return answer(out, OSType{'icm2'});
  if (!sequence) {
    switch (selector) {
      case 'next':
        return answer(out, nextSequence(nullptr));
      case 'ftrp':
        return answer(out, manager.frameTrace);
      case 'ftrr':
        return answer(out, manager.frameTraceRefCon);
      default:
        return paramErr;
    }
  }
  if (!isValid(sequence)) return paramErr;
  switch (selector) {
    case 'next':
      return answer(out, nextSequence(sequence));
    case 'ftrp':
      return answer(out, sequence->frameTrace);
    case 'ftrr':
      return answer(out, sequence->frameTraceRefCon);
    case 'pixm':
      return answer(out, drawnPixels(sequence));
    case 'lclp':
      return answer(out, sequence->last.clip);
    case 'ipci':
    case 'iovl':
    case 'iagp':
      return getOfStage(sequence->nextStage, selector, out);
    case 'ovrl':
      return answer(out, lastStage(sequence)->showsOverlay);
    case 'lbuf':
      return answer(out, sequence->last.access);
    case 'mtrx':
      return answer(out, sequence->matrix);
    case 'lgam':
      return answer(out, sequence->last.gamma);
    case 'twei':
      return answer(out, sequence->weight);
    case 'tnam':
      return answer(out, sequence->typeName);
    case 'srcg':
      return answer(out, sequence->gamma.source);
    case 'dstg':
      return answer(out, sequence->gamma.destination);
    case 'srcl':
      return answer(out, firstSource(sequence));
    case 'srct':
      return answer(out, sequence->sourceRect);
    case 'uuid':
      return answer(out, sequence->shared->uuid);
    case 'punt':
      return copyPreferredCodecs(sequence, out);
    case 'port':
      return answer(out, sequence->port);
    case 'dlte':
      if (!sequence->codec) return codecNotOpened;
      return static_cast<OSErr>(ImageCodecGetDecompressLatency(sequence->codec, out));
    case 'cflg':
      return answer(out, sequence->flags);
    case 'bwrl':
      return answer(out, sequence->imageBuffer);
    case 'ccap':
      return answer(out, &sequence->capabilities);
    case 'budt':
      return answer(out, sequence->shared->buddyTag);
    case 'csts':
      return answer(out, sequence->changes.load());
    case 'codc':
      return answer(out, sequence->codec);
    case 'ctyp':
      return answer(out, sequence->codecType);
    case 'desc':
      return answer(out, sequence->description);
    case 'fncn':
      return answer(out, sequence->kind);
    case 'frnm':
      return answer(out, sequence->frameNumber);
    case 'ffid':
      return answer(out, sequence->codec && sequence->capabilities.moreFlags & codecIdentifiesFrames);
    case 'dndf':
      return answer(out,
                    sequence->codec && CallComponentCanDo(sequence->codec, ImageCodecDecodeBandSelector));
    default:
      return paramErr;
  }
}

OSErr ICMSequenceSetInfo(ICMSequence sequence, OSType selector, const void* data, std::int32_t size) {
  CodecManager& manager = *InitCodecManager();
  if (selector == 'uuid') {
    if (!isValid(sequence)) return paramErr;
    sequence->shared->uuid = data ? *static_cast<const KMUUID*>(data) : KMUUID{};
    return noErr;
  }
  const auto set = [&](auto& value) -> OSErr {
    if (size != sizeof value) return paramErr;
    std::memcpy(static_cast<void*>(&value), data, sizeof value);
    return noErr;
  };
  if (!data) return paramErr;
  if (!sequence) {
    if (selector == 'ovst') {
      CGrafPtr port = nullptr;
      if (size != sizeof port) return paramErr;
      std::memcpy(&port, data, sizeof port);
      drawOverlaysForPort(port);
      return noErr;
    }
    if (selector == 'ftrp') return set(manager.frameTrace);
    return selector == 'ftrr' ? set(manager.frameTraceRefCon) : paramErr;
  }
  if (!isValid(sequence)) return paramErr;
  switch (selector) {
    case 'punt': {
      if (size != sizeof(Handle)) return paramErr;
      Handle codecs;
      std::memcpy(&codecs, data, sizeof codecs);
      return setPreferredCodecs(sequence, codecs);
    }
    case 'ftrp':
      return set(sequence->frameTrace);
    case 'ftrr':
      return set(sequence->frameTraceRefCon);
    case 'budt':
      return set(sequence->shared->buddyTag);
    case 'twei':
      return set(sequence->weight);
    case 'tnam':
      return set(sequence->typeName);
    default:
      return paramErr;
  }
}

OSErr ICMSequenceGetChainMember(ICMSequence sequence, ICMSequence* member, std::uint32_t which) {
  if (!isValid(sequence) || !member) return paramErr;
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
