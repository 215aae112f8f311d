/*
 * Moves pixels between a sequence's image buffers and its destination. One copy brings old pixels
 * into the root's buffer for codecs that build on them; the other takes the last stage's buffer,
 * whole or by bands, to the destination through clip, matte and drawn region. Where a stage has no
 * buffer, fillFirst paints its area once instead. A sequence with a session skips both copies.
 */
#include "imagesequence/decompression/frame_copies.h"

#include <algorithm>
#include <utility>

#include "host/grevel/owned_rgn.h"
#include "host/grevel/pictures.h"
#include "host/grevel/shapes.h"
#include "imagesequence/decompression/drawn_parts.h"
#include "imagesequence/screens/screen_access.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/matrices.h"

namespace {

// What the buffer has for the destination. It is a rectangle, also around an image that is turned.
OwnedRgn findDrawnAt(ICMSequence root, ICMSequence stage) {
  OwnedRgn drawn = findDrawn(root, stage);
  // For an upright copy the buffer is in the image's coordinates, so the region still has to go
  // through the matrix.
  if (isCopiedUpright(root)) {
    if (drawn) ComplexTransformRgn(&root->matrix, drawn.get());
    return drawn;
  }
  OwnedRgn image(NewRgn());
  if (!image) return drawn;
  // A turned image leaves corners of the buffer's rectangle uncovered. The source rectangle sent
  // through the matrix gives the image's true outline, which keeps those corners from being
  // copied.
  RectRgn(image.get(), &root->sourceRect);
  if (ComplexTransformRgn(&root->matrix, image.get()) != noErr) return drawn;
  if (drawn) SectRgn(image.get(), drawn.get(), image.get());
  return image;
}

}  // namespace

void copyFromDestination(ICMSequence root, const PixMap& pixels) {
  const bool needsPixels =
      root->capabilities.flags & codecNeedsOldPixels && !(root->flags & frameKeepsCodecs);
  // The copy runs backwards from destination to source rectangle, which works only if the matrix
  // is no more than such a copy.
  if (!needsPixels || !root->imageBuffer || root->session || !isCopiedUpright(root)) return;
  DoCopyBits(&pixels, *GetPortPixMap(root->imageBuffer), &root->destinationRect, &root->sourceRect,
             ditherMode, nullptr, false, nullptr);
}

void copyToDestination(ICMSequence root, const FrameWork& work, const StageBand& band) {
  if (root->session) return;  // it takes the image out of the buffer
  const ICMSequence stage = lastStage(root);
  const PixMap* buffer = *GetPortPixMap(stage->imageBuffer);
  Rect to = root->destinationRect;
  // An image that isn't copied upright already lies in the buffer as it will at the destination,
  // so both rectangles are the same.
  Rect from = isCopiedUpright(root) ? root->sourceRect : to;
  if (!(band.isFirst && band.isLast)) {
    from.top = static_cast<std::int16_t>(std::max<int>(from.top, band.top));
    from.bottom = static_cast<std::int16_t>(std::min<int>(from.bottom, band.bottom));
    if (EmptyRect(&from)) return;
    // The destination is found from image rows, before the source moves to buffer rows. For rows
    // 16 to 32 in a buffer that begins with row 16, a matrix that doubles gives 32 to 64, and the
    // source becomes 0 to 16.
    to = from;
    TransformRect(&root->matrix, &to, nullptr);
    OffsetRect(&from, 0, static_cast<std::int16_t>(-band.firstDrawnRow));
  }
  std::int16_t mode = root->mode;
  constexpr std::int16_t quickDither = 0xC0;
  if (!root->bits && mode == copyMode) {
    mode = root->accuracy > 0x200 ? std::int16_t{ditherMode} : quickDither;
  }
  const OwnedRgn drawn = findDrawnAt(root, stage);
  // Both limits apply where both exist. With neither, the clip is NULL and everything is copied.
  if (drawn && work.clip) SectRgn(work.clip, drawn.get(), drawn.get());
  const RgnHandle clip = drawn ? drawn.get() : work.clip;
  const bool shields = root->shared->shieldsCursor;
  // Switched off again after the copy, so a return added between the two would leave it on.
  if (shields) SetDAsync(root, true);
  if (root->matte && !root->bits && CheckPictureRecording()) {
    // Grevel alone would record a mask of dots.
    MatrixRecord matrix;
    RectMatrix(&matrix, &from, &to);
    StdPix(buffer, &from, &matrix, mode, clip, *root->matte, &root->matteRect, drawsThroughPortsBits);
  } else if (root->matte) {
    // The mode loses the bit 0x80 here, so the quick dither 0xC0 arrives as 0x40.
    CheapCopyDeepMask(buffer, *root->matte, work.pixels, &from, &root->matteRect, &to,
                      static_cast<std::int16_t>(mode & ~0x80), clip, root->bits);
  } else {
    const bool isUncompressed = root->codecType == 'raw ' || root->codecType == formatOf(*buffer);
    DoCopyBits(buffer, work.pixels, &from, &to, mode, clip, isUncompressed || root->endsInGrevel, root->bits);
  }
  if (shields) SetDAsync(root, false);
}

void fillFirst(ICMSequence stage) {
  if (stage->imageBuffer || stage->firstFill < 0) return;
  RGBColor before, color;
  GetForeColor(&before);
  // Taking the colour leaves -1 behind, so later calls return at the top and don't paint over
  // frames.
  Index2Color(static_cast<std::uint32_t>(std::exchange(stage->firstFill, std::int16_t{-1})), &color);
  RGBForeColor(&color);
  if (stage->work.clip) {
    PaintRgn(stage->work.clip);
  } else {
    PaintRect(&stage->work.destination);
  }
  RGBForeColor(&before);
}
