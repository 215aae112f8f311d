/*
 * Finds the greatest depth in a picture by playing it into a small world whose procedures draw
 * nothing and only note how deep the images are. depthOfPicture keeps a DepthScan on its stack and
 * points the thread's storage at it, since the procedures have no argument that could carry it.
 * Pixel maps count with depthOfPixels, compressed images with the depth in their description. The
 * earlier pointer is put back at the end, so that scans can be nested.
 */
#include "imagecodec/pictures/depth_scan.h"

#include <algorithm>
#include <utility>

#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/picture_opcodes/pixel_drawing.h"
#include "imagecodec/pictures/own_procedures.h"
#include "kinemo/picture_files.h"

// What this thread looks for, for the procedures of the port.
struct DepthScan {
  std::int16_t depth = 0;
};

namespace {

void note(std::int16_t depth) {
  std::int16_t& deepest = ICMGetPerThreadStorage()->depthScan->depth;
  deepest = std::max(deepest, depth);
}

void FilterStdBits(const BitMap* source, const Rect*, const Rect*, std::int16_t, RgnHandle) {
  if (!(source->rowBytes & pixelMapMark)) return;
  const PixMap& map = *static_cast<const PixMap*>(source);
  const std::int16_t depth = depthOfPixels(map);
  // 256 colours of its own are more than the usual ones can show.
  constexpr std::uint32_t lastUsualSeed = 128;
  // Greys do not get here as 8: with a table of seed 40, depthOfPixels has already answered 40.
  const bool hasOwnColors = depth == 8 && map.colorTable && (**map.colorTable).last == 255 &&
                            (**map.colorTable).seed > lastUsualSeed;
  note(hasOwnColors ? std::int16_t{16} : depth);
}

void FilterStdPix(const PixMap* source, const Rect* from, const MatrixRecord*, std::int16_t mode,
                  RgnHandle mask, const PixMap*, const Rect*, std::int16_t) {
  ImageInRecord image;
  // What cannot be read as a compressed image is judged as ordinary pixels.
  if (!image.read(*source)) return FilterStdBits(source, from, from, mode, mask);
  if (isImageDescription(image.description)) note((**image.description).depth);
}

// Draws nothing, and only looks at images.
void lookAtImagesOnly(GVProcs* procedures) {
  procedures->text = [](std::int16_t, const void*, Point, Point) {};
  procedures->line = [](Point) {};
  procedures->rect = procedures->oval = [](std::int8_t, const Rect*) {};
  procedures->rRect = [](std::int8_t, const Rect*, std::int16_t, std::int16_t) {};
  procedures->arc = [](std::int8_t, const Rect*, std::int16_t, std::int16_t) {};
  procedures->poly = [](std::int8_t, PolyHandle) {};
  procedures->rgn = [](std::int8_t, RgnHandle) {};
  procedures->bits = FilterStdBits;
  procedures->pixel = FilterStdPix;
}

}  // namespace

std::int16_t depthOfPixels(const BitMap& pixels) {
  if (!(pixels.rowBytes & pixelMapMark)) return 1;
  const PixMap& map = static_cast<const PixMap&>(pixels);
  const std::uint32_t seed =
      map.colorTable && map.pixelSize < 16 ? std::uint32_t{(**map.colorTable).seed} : 0;
  // A 4-bit map whose table has seed 36 gives 36; with seed 8 it gives 4.
  return seed > 32 && seed <= 40 ? static_cast<std::int16_t>(seed) : map.pixelSize;
}

std::int16_t depthOfPicture(PicHandle picture, std::int16_t reference) {
  constexpr Rect area{0, 0, 80, 80};
  constexpr std::int16_t usualDepth = 8;
  GWorldPtr made = nullptr;
  CodecThreadState* thread = ICMGetPerThreadStorage();
  // Without storage or a world the answer is a plain 8, which callers cannot tell from a real one.
  if (!thread || NewGWorld(&made, 1, &area, nullptr, nullptr, 0) != noErr) return usualDepth;
  const OwnedWorld world(made);
  const SavedWorld before;
  SetGWorld(made, nullptr);
  DepthScan scan;
  DepthScan* const outer = std::exchange(thread->depthScan, &scan);
  {
    OwnProcedures procedures;
    lookAtImagesOnly(&procedures);
    // The result is dropped: a picture that breaks off gives the greatest depth noted until then.
    // The block ends before the world goes, so the port gets its procedures back while it still
    // exists.
    kmDoDrawPictureFile(picture, reference, &area, ditherAsRecorded, nullptr, nullptr);
  }
  thread->depthScan = outer;
  return scan.depth;
}
