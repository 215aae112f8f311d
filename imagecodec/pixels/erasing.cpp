/*
 * Erases a region of the current port even where only codecs can write its pixels: Grevel erases a
 * 32-bit world in the same coordinates, and DoCopyBits brings the result over, clipped to the
 * region.
 */
#include "host/grevel/owned_pattern.h"
#include "host/grevel/shapes.h"
#include "imagecodec/pixels/plain_pixels.h"

namespace {

// Grevel erases pixels that it knows, as the current port would be.
void eraseLikePort(GWorldPtr world, const Rect& rect) {
  const OwnedPixPat pattern(NewPixPat());
  CGrafPtr port;
  GetPort(&port);
  if (pattern) GetPortBackPixPat(port, pattern.get());
  // From here on the world is the current port, so the port that lends its pattern had to be asked
  // for before.
  const StandIn here(world);
  if (pattern) SetPortBackPixPat(world, pattern.get());
  EraseRect(&rect);
}

}  // namespace

void EraseInAnyFormat(RgnHandle region) {
  CGrafPtr port;
  GetPort(&port);
  const PixMap* const pixels = *GetPortPixMap(port);
  if (!needsCodecs(pixels)) return EraseRgn(region);
  Rect part;
  GetRegionBounds(region, &part);
  GWorldPtr made = nullptr;
  if (!SectRect(&part, &pixels->bounds, &part) || KMNewGWorld(&made, 32, &part, nullptr, nullptr, 0) != noErr)
    return;
  const OwnedWorld world(made);
  eraseLikePort(made, part);
  DoCopyBits(*GetPortPixMap(made), pixels, &part, &part, copyMode, region, false, nullptr);
}
