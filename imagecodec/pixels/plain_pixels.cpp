/*
 * Gives Grevel a 32-bit copy of pixels that only codecs can read, and brings back what was drawn
 * there. The constructor copies just the part of the rectangle inside the bounds; if there is
 * none, or no codec is needed, get() hands out the original pixels. putBack reads the destination
 * again, compares both copies and transfers the region that changed. Callers check error() before
 * they use get().
 */
#include "imagecodec/pixels/plain_pixels.h"

#include <cstring>
#include <vector>

#include "host/grevel/errors.h"
#include "host/grevel/owned_rgn.h"
#include "imagecodec/codec_manager.h"

namespace {

// Where two copies of some pixels, with 32 bits each, differ.
OSErr findChanges(const BitMap* before, const BitMap* after, RgnHandle changes) {
  return withoutExceptions([&]() -> OSErr {
    const PixMapForCodec old(*static_cast<const PixMap*>(before)), now(*static_cast<const PixMap*>(after));
    const Rect& all = after->bounds;
    // Rows of marks are whole 16-bit words: 33 pixels take 48 / 16 * 2 = 6 bytes.
    const int width = all.right - all.left, height = all.bottom - all.top, markBytes = (width + 15) / 16 * 2;
    std::vector<char> marks(static_cast<std::size_t>(markBytes) * static_cast<std::size_t>(height));
    char* marksOfRow = marks.data();
    for (int v = 0; v < height; ++v, marksOfRow += markBytes) {
      const std::ptrdiff_t row = std::ptrdiff_t{v} * KMGetPixMapPtrRowBytes(&now.record);
      for (int h = 0; h < width; ++h) {
        const std::ptrdiff_t pixel = row + 4 * h;
        if (std::memcmp(old.record.baseAddr + pixel, now.record.baseAddr + pixel, 4) == 0) continue;
        char& eight = marksOfRow[h / 8];
        // The leftmost pixel is the highest bit: h = 10 sets 0x20 in byte 1.
        eight = static_cast<char>(eight | 0x80 >> h % 8);
      }
    }
    const BitMap marked{marks.data(), static_cast<std::int16_t>(markBytes), all};
    return BitMapToRegion(changes, &marked);
  });
}

}  // namespace

PlainPixels::PlainPixels(const BitMap* pixels, const Rect& rect) : pixels_(pixels) {
  Rect part;
  if (!needsCodecs(pixels) || !SectRect(&rect, &pixels->bounds, &part)) return;
  GWorldPtr world = nullptr;
  error_ = KMNewGWorld(&world, 32, &part, nullptr, nullptr, 0);
  if (error_ != noErr) return;
  copy_.reset(world);
  // Otherwise an error from before the copy could be taken for one of DoCopyBits.
  LMSetGVErr(noErr);
  DoCopyBits(pixels, get(), &part, &part, copyMode, nullptr, false, nullptr);
  error_ = GVError();
}

// Not every colour of video comes back from 32 bits as it was, so only those go there that are new.
void PlainPixels::putBack(const BitMap* pixels, const Rect& rect, RgnHandle mask) const {
  const PlainPixels before(pixels, rect);
  const OwnedRgn changes(NewRgn());
  const bool areKnown =
      before.error() == noErr && changes && findChanges(before.get(), get(), changes.get()) == noErr;
  // If the comparison fails, everything under the mask goes back, changed or not.
  DoCopyBits(get(), pixels, &rect, &rect, copyMode, areKnown ? changes.get() : mask, false, nullptr);
}

StandIn::StandIn(GWorldPtr world) {
  RGBColor fore, back;
  // Both colours are read while the old port is current, since SetGWorld switches to a port with
  // colours of its own.
  GetForeColor(&fore);
  GetBackColor(&back);
  SetGWorld(world, nullptr);
  RGBForeColor(&fore);
  RGBBackColor(&back);
}
