/*
 * Gives one stage of a chain its codec and its work, and finds out whether the codec can do that
 * work. openCodec comes first, then setWork, then prepareCodec, which needs both the open codec
 * and the noted work. stage->news carries what has changed from the first two to prepareCodec,
 * which passes it on without clearing it. The codec's answer is then read from stage->capabilities
 * and compared with the work.
 */
#include "imagesequence/chain/stage.h"

#include <utility>

#include "imagecodec/codec_lookup.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

// The rows add up: modeChanged together with maskChanged gives both codecConditionNewTransferMode
// and codecConditionNewMask. A change that is in no row adds nothing.
std::uint32_t newsIn(std::uint32_t changes) {
  constexpr struct {
    std::uint32_t changes, conditions;
  } known[] = {{matrixChanged | matrixMoved | sourceRectChanged, codecConditionNewMatrix},
               {maskChanged | destinationChanged, codecConditionNewMask},
               {matteChanged, codecConditionNewMatte},
               {modeChanged, codecConditionNewTransferMode},
               {colorsChanged, codecConditionNewColors},
               {accuracyChanged, codecConditionNewAccuracy},
               {mustChooseCodec, codecConditionAllNew}};
  std::uint32_t news = 0;
  for (const auto& each : known) {
    if (changes & each.changes) news |= each.conditions;
  }
  return news;
}

bool writes(const CodecDecompressParams& answer, OSType format) {
  const auto size = static_cast<OSType>(answer.capabilities->wantedPixelSize);
  // Neither a size nor a list means that the codec sets no limits. Otherwise one entry has to be
  // like the format; a zero ends the list.
  if (size == 0 && !answer.wantedPixelFormats) return true;
  if (size != 0 && areAlike(size, format)) return true;
  for (const Big<OSType>* other = answer.wantedPixelFormats; other && *other != 0; ++other) {
    if (areAlike(*other, format)) return true;
  }
  return false;
}

// Whether the codec will do what the stage asks of it.
bool keepsWord(ICMSequence stage, const CodecDecompressParams& asked, OSType format) {
  const std::uint32_t can = stage->capabilities.flags;
  const StageWork& work = stage->work;
  const bool extracts = !(work.source == boundsOf(**stage->description));
  const bool masks = can & (codecCanMask | codecMasksItself) ||
                     (can & codecCanMaskRect && work.clip && IsRegionRectangular(work.clip)) ||
                     (can & codecCanMaskRows && work.clip && IsRegionRectangular(work.clip));
  const bool transforms = can & (codecCanScale | codecCanTransform | codecChoosesSize);
  // Dithering does not count as a transfer mode of its own, so copyMode | ditherMode is still
  // plain.
  const bool isPlain = (work.mode & ~ditherMode) == copyMode;
  const bool needsBuffer =
      can & codecNeedsBuffer || stage->capabilities.extendWidth > 0 || stage->capabilities.extendHeight > 0;
  const bool hasRoom = !needsBuffer || stage->imageBuffer || format == 'glop';
  // Each need has to be either absent or met by an ability, so a single shortfall is enough to
  // refuse the codec.
  return (!extracts || can & codecCanExtract) && (!work.clip || masks) &&
         (asked.scale == sameSize || transforms) && (isPlain || can & codecCanTransferMode) && hasRoom &&
         writes(asked, format);
}

// A clip that is there only so that the codec heeds transparent pixels; nothing has to be cut.
bool isWideOpen(RgnHandle clip) {
  Rect bounds;
  if (!clip || !IsRegionRectangular(clip)) return false;
  GetRegionBounds(clip, &bounds);
  return bounds.left <= -32000 && bounds.top <= -32000 && bounds.right >= 32000 && bounds.bottom >= 32000;
}

}  // namespace

void closeCodec(ICMSequence stage) {
  if (!stage->codec) return;
  // The parent's band world and the codec's memory go while the instance is still open. An
  // instance that was not opened for this stage is only forgotten, not closed.
  if (stage->parent && stage->parent->bufferCodec == stage->codec) RemoveBandWorld(stage->parent);
  disposeCodecMemory(stage, true);
  if (std::exchange(stage->codecIsOurs, false)) CloseComponent(stage->codec);
  stage->codec = nullptr;
  stage->codecComponent = nullptr;
}

OSErr openCodec(ICMSequence stage, Component codec) {
  if (stage->codec && stage->codecComponent == codec) return noErr;
  // The old codec goes first, so after a failure the stage has none.
  closeCodec(stage);
  OSErr error;
  bool isOpened;
  stage->codec = OpenCodecComponent(codec, stage->codecType, false, installedCodecs, &error, &isOpened);
  if (!stage->codec) return error;
  stage->codecComponent = codec;
  stage->codecIsOurs = isOpened;
  // A newly assigned codec has been told nothing about this stage, so everything is new to it.
  stage->news = codecConditionAllNew;
  if (stage->timeBase) ImageCodecSetTimeBase(stage->codec, stage->timeBase);
  return noErr;
}

void setWork(ICMSequence stage, ChainStage& step, std::uint32_t changes) {
  if (isWideOpen(step.clip.get())) step.clip.reset();
  // Ownership of the clip moves from the step to the stage; step.clip is empty from here on.
  replaceRegion(&stage->work.clip, step.clip.release());
  // What is in the image buffer lies in another place.
  const StageWork& old = stage->work;
  // old refers to stage->work itself, so the comparison has to come before the assignment at the
  // end.
  const bool isMoved =
      old.source != step.source || old.destination != step.destination || !(old.matrix == step.matrix);
  stage->news |= isMoved && stage->imageBuffer ? std::uint32_t{codecConditionAllNew} : newsIn(changes);
  stage->work = {step.source, step.destination, step.matrix, step.mode, stage->work.clip};
}

OSErr prepareCodec(ICMSequence stage, const ChainStage& step, const FrameWork& work) {
  stage->capabilities = {};
  // Only a stage without a parent gets the frame's data here; the others pass a null pointer.
  CodecParameters parameters(stage, work, wholeImage(stage, stage->parent ? nullptr : work.data));
  CodecDecompressParams& asked = parameters.record;
  asked.conditionFlags |= stage->news;
  if (const auto error = static_cast<OSErr>(ImageCodecPreDecompress(stage->codec, &asked))) return error;
  const std::uint32_t flags = stage->capabilities.flags, more = stage->capabilities.moreFlags;
  constexpr std::uint32_t onScreen = codecDrawsOnScreen | codecShowsOverlay;
  const OSType format = step.format == 'glop' ? step.format : formatOf(asked.destination);
  // A codec that draws on the screen leaves no buffer for a next stage to read.
  if (!keepsWord(stage, asked, format) || (flags & onScreen && stage->nextStage)) return codecCannotDoIt;
  stage->showsOverlay = flags & codecShowsOverlay || more & codecIsOverlay;
  stage->overlayIsInUse = more & codecOverlayIsInUse;
  enum : std::uint32_t { bufferIsAgp = 0x10, bufferIsPci = 0x20 };
  stage->imageBufferFlags[0] = (flags & onScreen && !(more & bufferIsAgp)) || more & bufferIsPci;
  stage->imageBufferFlags[1] = more & bufferIsAgp;
  stage->firstFill = asked.fillsFirst ? asked.fillColor : -1;
  return noErr;
}
