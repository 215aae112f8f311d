/*
 * Carries what codecs report as drawn from stage to stage, and turns clips into masks for them.
 * askForDrawn hands the codec a bitmap before it draws, and keepDrawn, given the same parameters
 * afterwards, makes a region of it. findDrawn joins these regions along the chain, and setMask
 * limits a later stage without an image buffer to the result. The bitmaps and regions live in the
 * stage's DrawnPart between calls.
 */
#include "imagesequence/decompression/drawn_parts.h"

#include "host/grevel/regions.h"
#include "host/grevel/shapes.h"
#include "kinemo/errors.h"
#include "movie/handles.h"

OSErr askForDrawn(ICMSequence stage, CodecDecompressParams* parameters) {
  // With a clip, setMask needs the same maskBits field for its own mask, so the codec isn't asked.
  if (!(stage->capabilities.flags & codecMasksItself) || !stage->imageBuffer || stage->work.clip)
    return noErr;
  const Rect& to = parameters->destinationRect;
  const OwnedRgn all(NewRgn());
  if (!all) return memFullErr;
  RectRgn(all.get(), &to);
  stage->drawn.bits.bounds = to;
  // The bitmap's bounds start at zero: a destination from (10, 20) to (110, 60) gives 100 by 40.
  // keepDrawn moves the region back by 10 and 20.
  OffsetRect(&stage->drawn.bits.bounds, static_cast<std::int16_t>(-to.left),
             static_cast<std::int16_t>(-to.top));
  CreateMaskBitMap(all.get(), &stage->drawn.bits, &to);
  if (!stage->drawn.bits.baseAddr) return memFullErr;
  parameters->maskBits = &stage->drawn.bits;
  parameters->conditionFlags |= codecConditionOwnMask;
  return noErr;
}

void keepDrawn(ICMSequence stage, const CodecDecompressParams& parameters) {
  if (!stage->imageBuffer) return;
  // The old region goes first, so a failure below leaves NULL, which stands for all.
  replaceRegion(&stage->drawn.part, nullptr);
  if (!(parameters.conditionFlags & codecConditionOwnMask)) return;
  const Rect& to = parameters.destinationRect;
  OwnedRgn drawn(NewRgn());
  if (!drawn || BitMapToRegion(drawn.get(), &stage->drawn.bits) != noErr) return;
  OffsetRgn(drawn.get(), to.left, to.top);
  Rect bounds;
  GetRegionBounds(drawn.get(), &bounds);
  // A region that fills the whole rectangle is not stored, since NULL says the same and spares
  // later stages the work.
  if (!IsRegionRectangular(drawn.get()) || bounds != to) stage->drawn.part = drawn.release();
}

OwnedRgn findDrawn(ICMSequence root, ICMSequence stage) {
  OwnedRgn drawn;
  for (ICMSequence each = root;; each = each->nextStage) {
    // The region so far is first brought into this stage's pixels, and only then cut with the
    // stage's own part. If that fails it is dropped, which means all.
    if (drawn && ComplexTransformRgn(&each->work.matrix, drawn.get()) != noErr) drawn.reset();
    if (each->imageBuffer && each->drawn.part) {
      if (drawn) {
        SectRgn(each->drawn.part, drawn.get(), drawn.get());
      } else {
        drawn.reset(NewRgn());
        if (drawn) CopyRgn(each->drawn.part, drawn.get());
      }
    }
    if (each == stage) return drawn;
  }
}

OSErr setMask(ICMSequence root, ICMSequence stage, const StageBand& band, CodecDecompressParams* parameters) {
  // Only a new state, a band or a changed region forces the mask to be built again; otherwise the
  // one of the last call is used.
  bool isOther = stage->news || !(band.isFirst && band.isLast);
  if (!stage->imageBuffer && stage->parent) {
    OwnedRgn drawn;
    if (stage->capabilities.flags & codecCanMask) drawn = findDrawn(root, stage);
    if (drawn && stage->work.clip) SectRgn(stage->work.clip, drawn.get(), drawn.get());
    // The old part counts too: when it disappears, the mask made from it no longer fits.
    isOther |= drawn || stage->drawn.part;
    replaceRegion(&stage->drawn.part, drawn.release());
  }
  const bool isInPart = !stage->imageBuffer && stage->drawn.part;
  const RgnHandle clip = isInPart ? stage->drawn.part : stage->work.clip;
  if (!clip) return noErr;
  MaskBitMap& mask = stage->drawn.mask;
  const Rect& to = parameters->destinationRect;
  if (isOther || !mask.baseAddr) {
    mask.bounds = to;
    OffsetRect(&mask.bounds, static_cast<std::int16_t>(-to.left), static_cast<std::int16_t>(-to.top));
    CreateMaskBitMap(clip, &mask, &to);
  }
  if (!mask.baseAddr) return memFullErr;
  parameters->maskBits = &mask;
  parameters->maskRegion = clip;
  return noErr;
}
