#include "imagecodec/pixels/plain_pixels.h"

#include "host/grevel/errors.h"

PlainPixels::PlainPixels(const BitMap* pixels, const Rect& rect) : pixels_(pixels) {
  Rect part;
  if (!hasOwnFormat(pixels) || !SectRect(&rect, &pixels->bounds, &part)) return;
  GWorldPtr world = nullptr;
  error_ = KMNewGWorld(&world, 32, &part, nullptr, nullptr, 0);
  if (error_ != noErr) return;
  copy_.reset(world);
  LMSetGVErr(noErr);
  DoCopyBits(pixels, get(), &part, &part, copyMode, nullptr, false, nullptr);
  error_ = GVError();
}
