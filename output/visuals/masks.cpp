// Masks: pixel buffers of alpha values, which say what of a track or movie is seen.
#include "host/cut.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "imagecodec/pixel_transfer.h"
#include "movie/handles.h"
#include "output/visuals/state.h"

namespace {

// The limit is inclusive: newMask takes a side of 32000 and refuses 32001 before anything is
// allocated.
constexpr std::int32_t largestMask = 32000;

// An entry whose number can't be made is left out without a word, and a dictionary that can't be
// made comes back empty. So callers have to test the result before they use it.
Owned<MRMutableDictionaryRef> numbers(std::initializer_list<std::pair<MRStringRef, std::int32_t>> entries) {
  Owned<MRMutableDictionaryRef> all(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (const auto& [key, value] : entries) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt32, &value));
    if (all && number) MRDictionarySetValue(all, key, number);
  }
  return all;
}

// The pool serves for this one buffer only: it takes the attributes, gives the buffer and is
// released here. An empty result stands for every failure, and newMask tests for it.
Owned<VIPixelBufferRef> create8bitAlphaPixelBuffer(std::int32_t width, std::int32_t height) {
  const auto format = numbers({{kVIPixelFormatBitsPerBlock, 8}});
  const auto attributes = numbers({{kVIPixelBufferWidthKey, width},
                                   {kVIPixelBufferHeightKey, height},
                                   {kVIPixelBufferBytesPerRowAlignmentKey, 64}});
  Owned<VIPixelBufferRef> buffer;
  if (!format || !attributes) return buffer;
  MRDictionarySetValue(attributes, kVIPixelBufferPixelFormatDescriptionKey, format);
  VIPixelBufferPoolRef pool = nullptr;
  if (VIPixelBufferPoolCreate(nullptr, nullptr, attributes, &pool) != noErr) return buffer;
  VIPixelBufferPoolCreatePixelBuffer(nullptr, pool, buffer.out());
  VIPixelBufferPoolRelease(pool);
  return buffer;
}

}  // namespace

Owned<VIPixelBufferRef> newMask(std::int32_t width, std::int32_t height, RgnHandle region, PixMapHandle matte,
                                Point origin) {
  if (width < 1 || height < 1 || width > largestMask || height > largestMask) return {};
  Owned<VIPixelBufferRef> mask = create8bitAlphaPixelBuffer(width, height);
  if (!mask) return {};
  // In this format white is 0 and black is 255.
  constexpr OSType greys = 40;
  const Rect bounds = rectOf(0, 0, height, width);
  GWorldPtr world = nullptr;
  // The rows are as long as the buffer says, not as the width would suggest. With the alignment of
  // 64 bytes asked for above, a width of 100 needs at least 128 bytes a row.
  const OSErr error =
      KMNewGWorldFromPtr(&world, greys, &bounds, nullptr, nullptr, 0, VIPixelBufferGetBaseAddress(mask),
                         static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(mask)));
  if (error != noErr) return {};
  {
    const SavedWorld saved;
    SetGWorld(world, nullptr);
    // This comes before SetOrigin, because bounds counts from 0,0. Afterwards the world has the
    // coordinates of the region: with an origin of h 100 and v 50, the point 100,50 is the first
    // pixel.
    EraseRect(&bounds);
    SetOrigin(origin.h, origin.v);
    if (!matte) {
      PaintRgn(region);
    } else {
      const Rect from = (*matte)->bounds;
      // Source and target are the same rectangle, so the matte keeps its place and size, and the
      // region limits what is copied.
      CodecCopyBits(*matte, *GetPortPixMap(world), &from, &from, copyMode, region);
    }
  }
  DisposeGWorld(world);
  return mask;
}

Owned<VIPixelBufferRef> movieMask(Movie movie) {
  const Rect& box = (*movie)->space.movieBox;
  RgnHandle shown = visualsOf(movie)->background.displayBounds.get();
  if (!shown || fillsBox(movie)) return {};
  return newMask(box.right - box.left, box.bottom - box.top, shown, nullptr, {box.top, box.left});
}
