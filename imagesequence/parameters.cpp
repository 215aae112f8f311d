// What clients set between two frames.
#include <utility>

#include "imagecodec/image_descriptions.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"

namespace {

// SetDSequenceFlags changes just these bits in settings; a bit outside them has no effect there,
// even when mask names it.
constexpr std::uint32_t allFlags = 0x6F6;
// What the choice of the codec depends on. The second one asks for no overlay.
constexpr std::uint32_t codecFlags = 0x462, withoutOverlay = 0x20;

// An overlay lies over the window; what is drawn otherwise must not show beside it.
void removeOverlay(ICMSequence sequence) {
  const ICMSequence last = lastStage(sequence);
  // Removing the stage with the overlay goes through its parent, which loses its image buffer as
  // well. A sequence without a parent is left as it is.
  if (last->showsOverlay && last->parent) RemoveChannelBandWorld(last->parent);
}

}  // namespace

OSErr SetDSequenceFlags(ICMSequence sequence, std::uint32_t flags, std::uint32_t mask) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  if (mask & sequenceFlushesWindow) sequence->shared->flushesWindow = flags & sequenceFlushesWindow;
  // These are the bits that mask names and that differ from now. With settings 0x22, flags 0x40
  // and mask 0x60 the result is 0x60, and flipping those leaves 0x42: 0x20 is cleared, 0x40 set
  // and 0x02 untouched.
  const std::uint32_t changed = (sequence->settings ^ flags) & mask & allFlags;
  sequence->settings ^= changed;
  if (changed & codecFlags) sequence->changes |= mustChooseCodec;
  if (changed & sequenceKeepsClip) sequence->screens.clipIsKept = false;
  // fittedMatrix reads this bit from settings, so the new fit must come after settings has
  // changed.
  if (changed & sequenceKeepsMatrix) fitMatrixAnew(sequence);
  // Acts when the bit goes on, not when it is cleared.
  if (changed & flags & withoutOverlay) removeOverlay(sequence);
  return noErr;
}

OSErr SetDSequenceMask(ICMSequence sequence, RgnHandle mask) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->mask = mask;
  sequence->screens.clipIsKept = false;
  // Marked even for the handle that is already there, since the region behind it may have changed.
  sequence->changes |= maskChanged;
  return noErr;
}

OSErr SetDSequenceMatte(ICMSequence sequence, PixMapHandle matte, const Rect* matteRect) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->matte = matte;
  // Without a rectangle the whole matte counts. Taking the matte away leaves the old rectangle in
  // place.
  if (matte) sequence->matteRect = matteRect ? *matteRect : (*matte)->bounds;
  sequence->changes |= matteChanged;
  return noErr;
}

OSErr SetDSequenceTimeCode(ICMSequence sequence, void* format, void* timeCode) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->timeCodeFormat = format;
  sequence->timeCode = timeCode;
  return noErr;
}

OSErr SetDSequenceTransferMode(ICMSequence sequence, std::int16_t mode, const RGBColor* color) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  // The codec is chosen anew just for a different mode, but modeChanged is set in either case,
  // because the colour alone may have changed. A null colour keeps the earlier one.
  if (sequence->mode != mode) {
    sequence->mode = mode;
    sequence->changes |= mustChooseCodec;
  }
  if (color) sequence->opColor = *color;
  if (color) sequence->hasOpColor = true;
  sequence->changes |= modeChanged;
  return noErr;
}

OSErr SetDSequenceDataProc(ICMSequence sequence, const ICMDataProcRecord* procedure,
                           std::int32_t bufferSize) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  // Null takes the procedure away, and bufferSize then stands for the size of the data.
  sequence->dataProc = procedure ? *procedure : ICMDataProcRecord{};
  // The frame may be larger than the buffer, and nobody has said how large it is.
  sequence->dataSize = sequence->dataProc.procedure ? 0 : bufferSize;
  return noErr;
}

OSErr SetDSequenceAccuracy(ICMSequence sequence, std::uint32_t accuracy) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  for (ICMSequence stage = sequence; stage; stage = stage->nextStage) {
    // This stage and those after it get the accuracy, along with their sources; stages before it
    // are not touched. The change bit is set just where the value differs.
    if (std::exchange(stage->accuracy, accuracy) != accuracy) stage->changes |= accuracyChanged;
    setSourceAccuracy(stage, accuracy);
  }
  return noErr;
}

OSErr CDSequenceInvalidate(ICMSequence sequence, RgnHandle) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  // The region is ignored: the whole screen image counts as stale. GetDSequenceScreenBuffer then
  // returns paramErr until screenIsValid is set again.
  sequence->last.screenIsValid = false;
  return noErr;
}

OSErr CDSequenceSetTimeBase(ICMSequence sequence, TimeBase base) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->timeBase = base;
  if (sequence->codec) ImageCodecSetTimeBase(sequence->codec, base);
  return noErr;
}

OSErr GetDSequenceImageBuffer(ICMSequence sequence, GWorldPtr* world) {
  const KeptSequence kept = keep(sequence);
  // The world still belongs to the sequence: clients must not dispose of it, and their pointer is
  // good only until makeImageBuffer replaces it or RemoveChannelBandWorld drops it.
  if (!kept || !world || !sequence->imageBuffer) return paramErr;
  *world = sequence->imageBuffer;
  return noErr;
}

OSErr GetDSequenceScreenBuffer(ICMSequence sequence, GWorldPtr* world) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !sequence->last.screenIsValid) return paramErr;
  return GetDSequenceImageBuffer(sequence, world);
}

OSErr SetCSequenceQuality(ICMSequence sequence, std::uint32_t spatialQuality, std::uint32_t temporalQuality) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->compression.spatialQuality = spatialQuality;
  sequence->compression.temporalQuality = temporalQuality;
  const ImageDescriptionHandle description = sequence->description;
  // The qualities are stored for either kind of sequence, but the description is touched for
  // compression alone.
  if (sequence->kind != compressionSequence || !isImageDescription(description)) return noErr;
  if (temporalQuality != 0 && (*description)->temporalQuality == 0) {
    // Readers ask the description whether frames build on others, and begin anew where it changes.
    (*description)->temporalQuality = temporalQuality;
    // With the highest possible count any key frame interval looks used up, so the next frame can
    // start afresh.
    sequence->compression.framesSinceKey = INT32_MAX;
  }
  return noErr;
}

OSErr SetCSequenceFrameNumber(ICMSequence sequence, std::int32_t number) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->frameNumber = number;
  return noErr;
}

OSErr GetCSequenceFrameNumber(ICMSequence sequence, std::int32_t* number) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  // Null is accepted here and gets noErr, unlike in the other getters around it.
  if (number) *number = sequence->frameNumber;
  return noErr;
}

OSErr SetCSequenceDataRateParams(ICMSequence sequence, const ICMDataRateParams* parameters) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !parameters) return paramErr;
  sequence->compression.dataRate = *parameters;
  return noErr;
}

OSErr GetCSequenceDataRateParams(ICMSequence sequence, ICMDataRateParams* parameters) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !parameters) return paramErr;
  *parameters = sequence->compression.dataRate;
  return noErr;
}

OSErr SetCSequencePrev(ICMSequence sequence, PixMapHandle previous, const Rect* previousRect) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->compression.previousFrame = previous;
  // A rectangle from the caller goes before the bounds of the pixel map. With neither of the two,
  // the old rectangle stays.
  if (previousRect) {
    sequence->compression.previousRect = *previousRect;
  } else if (previous) {
    sequence->compression.previousRect = (*previous)->bounds;
  }
  return noErr;
}

OSErr SetCSequenceFlushProc(ICMSequence sequence, const ICMFlushProcRecord* procedure,
                            std::int32_t bufferSize) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->flushProc = procedure ? *procedure : ICMFlushProcRecord{};
  // A size of 0 means no limit. SetDSequenceDataProc writes the same field, there as a size of
  // data.
  sequence->dataSize = bufferSize ? bufferSize : INT32_MAX;  // as at first
  return noErr;
}

OSErr SetCSequenceKeyFrameRate(ICMSequence sequence, std::int32_t rate) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->compression.keyFrameRate = rate;
  return noErr;
}

OSErr GetCSequenceKeyFrameRate(ICMSequence sequence, std::int32_t* rate) {
  const KeptSequence kept = keep(sequence);
  if (!kept || !rate) return paramErr;
  *rate = sequence->compression.keyFrameRate;
  return noErr;
}

OSErr SetCSequencePreferredPacketSize(ICMSequence sequence, std::uint32_t size) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  sequence->compression.packetSize = size;
  return noErr;
}

OSErr GetCSequencePrevBuffer(ICMSequence sequence, GWorldPtr* world) {
  const KeptSequence kept = keep(sequence);
  // A sequence without a previous buffer gives paramErr. The world that is handed out remains the
  // sequence's own.
  if (!kept || !world || !sequence->compression.previousBuffer) return paramErr;
  *world = sequence->compression.previousBuffer;
  return noErr;
}

OSErr SetSequenceProgressProc(ICMSequence sequence, const ICMProgressProcRecord* procedure) {
  const KeptSequence kept = keep(sequence);
  if (!kept) return paramErr;
  // The component of an earlier default progress is closed first, or its instance would be lost
  // when the field is filled again.
  if (sequence->ownProgress) CloseComponent(std::exchange(sequence->ownProgress, nullptr));
  sequence->progress = {};
  // defaultProgress is a marker, compared by address and not read. The component behind it is
  // taken from refCon and kept, so that the next call or PurgeChannel can close it. A client's own
  // procedure leaves ownProgress null, and null as procedure means no progress calls.
  if (procedure == defaultProgress) {
    if (SetDefaultProgressProc(&sequence->progress)) {
      sequence->ownProgress = sequence->progress.refCon.to<ComponentInstance>();
    }
  } else if (procedure) {
    sequence->progress = *procedure;
  }
  return noErr;
}
