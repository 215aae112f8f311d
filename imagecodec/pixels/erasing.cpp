#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "imagecodec/pixels/plain_pixels.h"

namespace {

struct DisposesPixPat {
  void operator()(PixPatHandle pattern) const { DisposePixPat(pattern); }
};

// Grevel erases pixels that it knows, as the current port would be.
void eraseLikePort(GWorldPtr world, const Rect& rect) {
  const std::unique_ptr<PixPat*, DisposesPixPat> pattern(NewPixPat());
  CGrafPtr port;
  RGBColor fore, back;
  GetPort(&port);
  GetForeColor(&fore);
  GetBackColor(&back);
  if (pattern) GetPortBackPixPat(port, pattern.get());
  const SavedWorld before;
  SetGWorld(world, nullptr);
  RGBForeColor(&fore);
  RGBBackColor(&back);
  if (pattern) SetPortBackPixPat(world, pattern.get());
  EraseRect(&rect);
}

}  // namespace

void EraseInAnyFormat(RgnHandle region) {
  CGrafPtr port;
  GetPort(&port);
  const PixMap* const pixels = *GetPortPixMap(port);
  if (!hasOwnFormat(pixels)) return EraseRgn(region);
  Rect part;
  GetRegionBounds(region, &part);
  GWorldPtr made = nullptr;
  if (!SectRect(&part, &pixels->bounds, &part) || KMNewGWorld(&made, 32, &part, nullptr, nullptr, 0) != noErr)
    return;
  const OwnedWorld world(made);
  eraseLikePort(made, part);
  DoCopyBits(*GetPortPixMap(made), pixels, &part, &part, copyMode, region, false, nullptr);
}
