// What clients set between two frames.
#include <utility>

#include "imagesequence/image_buffer.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"

namespace {

constexpr std::uint32_t allFlags = 0x6F6;
// What the choice of the codec depends on. The second one asks for no overlay.
constexpr std::uint32_t codecFlags = 0x462, withoutOverlay = 0x20;

// An overlay lies over the window; what is drawn otherwise must not show beside it.
void removeOverlay(ICMSequence sequence) {
  ICMSequence last = sequence;
  while (last->nextStage) last = last->nextStage;
  if (last->showsOverlay && last->parent) RemoveChannelBandWorld(last->parent);
}

template <typename Value>
OSErr set(ICMSequence sequence, Value ICMSequenceRecord::*field, Value value) {
  if (!isValid(sequence)) return paramErr;
  sequence->*field = value;
  return noErr;
}

template <typename Value>
OSErr get(ICMSequence sequence, Value ICMSequenceRecord::*field, Value* value) {
  if (!isValid(sequence) || !value) return paramErr;
  *value = sequence->*field;
  return noErr;
}

}  // namespace

OSErr SetDSequenceFlags(ICMSequence sequence, std::uint32_t flags, std::uint32_t mask) {
  if (!isValid(sequence)) return paramErr;
  if (mask & sequenceFlushesWindow) sequence->shared->flushesWindow = flags & sequenceFlushesWindow;
  const std::uint32_t changed = (sequence->settings ^ flags) & mask & allFlags;
  sequence->settings ^= changed;
  if (changed & codecFlags) sequence->changes |= mustChooseCodec;
  if (changed & sequenceKeepsClip) sequence->clipIsKept = false;
  if (changed & sequenceKeepsMatrix) fitMatrixAnew(sequence);
  if (changed & flags & withoutOverlay) removeOverlay(sequence);
  return noErr;
}

OSErr SetDSequenceMask(ICMSequence sequence, RgnHandle mask) {
  if (!isValid(sequence)) return paramErr;
  sequence->mask = mask;
  sequence->clipIsKept = false;
  sequence->changes |= maskChanged;
  return noErr;
}

OSErr SetDSequenceMatte(ICMSequence sequence, PixMapHandle matte, const Rect* matteRect) {
  if (!isValid(sequence)) return paramErr;
  sequence->matte = matte;
  if (matte) sequence->matteRect = matteRect ? *matteRect : (*matte)->bounds;
  sequence->changes |= matteChanged;
  return noErr;
}

OSErr SetDSequenceTimeCode(ICMSequence sequence, void* format, void* timeCode) {
  if (!isValid(sequence)) return paramErr;
  sequence->timeCodeFormat = format;
  sequence->timeCode = timeCode;
  return noErr;
}

OSErr SetDSequenceTransferMode(ICMSequence sequence, std::int16_t mode, const RGBColor* color) {
  if (!isValid(sequence)) return paramErr;
  if (sequence->mode != mode) {
    RemoveChannelBandWorld(sequence);
    sequence->mode = mode;
    sequence->changes |= mustChooseCodec;
  }
  if (color) sequence->opColor = *color;
  sequence->changes |= modeChanged;
  return noErr;
}

OSErr SetDSequenceDataProc(ICMSequence sequence, const ICMDataProcRecord* procedure,
                           std::int32_t bufferSize) {
  if (!isValid(sequence)) return paramErr;
  sequence->dataProc = procedure ? *procedure : ICMDataProcRecord{};
  sequence->dataSize = bufferSize;
  return noErr;
}

OSErr SetDSequenceAccuracy(ICMSequence sequence, std::uint32_t accuracy) {
  if (!isValid(sequence)) return paramErr;
  for (ICMSequence stage = sequence; stage; stage = stage->nextStage) {
    if (std::exchange(stage->accuracy, accuracy) != accuracy) stage->changes |= accuracyChanged;
    setSourceAccuracy(stage, accuracy);
  }
  return noErr;
}

OSErr CDSequenceInvalidate(ICMSequence sequence, RgnHandle) {
  return set(sequence, &ICMSequenceRecord::screenIsValid, false);
}

OSErr CDSequenceSetTimeBase(ICMSequence sequence, TimeBase base) {
  const OSErr error = set(sequence, &ICMSequenceRecord::timeBase, base);
  if (error == noErr && sequence->codec) ImageCodecSetTimeBase(sequence->codec, base);
  return error;
}

OSErr GetDSequenceImageBuffer(ICMSequence sequence, GWorldPtr* world) {
  if (!isValid(sequence) || !world || !(sequence->changes & hasImageBuffer)) return paramErr;
  *world = sequence->imageBuffer;
  return noErr;
}

OSErr GetDSequenceScreenBuffer(ICMSequence sequence, GWorldPtr* world) {
  if (!isValid(sequence) || !sequence->screenIsValid) return paramErr;
  return GetDSequenceImageBuffer(sequence, world);
}

OSErr SetCSequenceQuality(ICMSequence sequence, std::uint32_t spatialQuality, std::uint32_t temporalQuality) {
  if (!isValid(sequence)) return paramErr;
  sequence->spatialQuality = spatialQuality;
  sequence->temporalQuality = temporalQuality;
  return noErr;
}

OSErr SetCSequenceFrameNumber(ICMSequence sequence, std::int32_t number) {
  return set(sequence, &ICMSequenceRecord::frameNumber, number);
}

OSErr GetCSequenceFrameNumber(ICMSequence sequence, std::int32_t* number) {
  if (!isValid(sequence)) return paramErr;
  if (number) *number = sequence->frameNumber;
  return noErr;
}

OSErr SetCSequenceDataRateParams(ICMSequence sequence, const ICMDataRateParams* parameters) {
  return parameters ? set(sequence, &ICMSequenceRecord::dataRate, *parameters) : paramErr;
}

OSErr GetCSequenceDataRateParams(ICMSequence sequence, ICMDataRateParams* parameters) {
  return get(sequence, &ICMSequenceRecord::dataRate, parameters);
}

OSErr SetCSequencePrev(ICMSequence sequence, PixMapHandle previous, const Rect* previousRect) {
  if (!isValid(sequence)) return paramErr;
  sequence->previousFrame = previous;
  if (previousRect) {
    sequence->previousRect = *previousRect;
  } else if (previous) {
    sequence->previousRect = (*previous)->bounds;
  }
  return noErr;
}

OSErr SetCSequenceFlushProc(ICMSequence sequence, const ICMFlushProcRecord* procedure,
                            std::int32_t bufferSize) {
  if (!isValid(sequence)) return paramErr;
  sequence->flushProc = procedure ? *procedure : ICMFlushProcRecord{};
  sequence->dataSize = bufferSize;
  return noErr;
}

OSErr SetCSequenceKeyFrameRate(ICMSequence sequence, std::int32_t rate) {
  return set(sequence, &ICMSequenceRecord::keyFrameRate, rate);
}

OSErr GetCSequenceKeyFrameRate(ICMSequence sequence, std::int32_t* rate) {
  return get(sequence, &ICMSequenceRecord::keyFrameRate, rate);
}

OSErr SetCSequencePreferredPacketSize(ICMSequence sequence, std::uint32_t size) {
  return set(sequence, &ICMSequenceRecord::packetSize, size);
}

OSErr GetCSequencePrevBuffer(ICMSequence sequence, GWorldPtr* world) {
  if (!isValid(sequence) || !world || !(sequence->changes & hasPreviousBuffer)) return paramErr;
  *world = sequence->previousBuffer;
  return noErr;
}

OSErr SetSequenceProgressProc(ICMSequence sequence, const ICMProgressProcRecord* procedure) {
  if (!isValid(sequence)) return paramErr;
  if (sequence->ownProgress) CloseComponent(std::exchange(sequence->ownProgress, nullptr));
  sequence->progress = {};
  if (procedure == defaultProgress) {
    if (SetDefaultProgressProc(&sequence->progress)) {
      sequence->ownProgress = sequence->progress.refCon.to<ComponentInstance>();
    }
  } else if (procedure) {
    sequence->progress = *procedure;
  }
  return noErr;
}
