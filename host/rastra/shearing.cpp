// Scaling the rows only.
#include <cmath>
#include <memory>
#include <new>

#include "host/rastra.h"
#include "host/rastra/mixing.h"

// Scales rows and moves them sideways by an amount that may grow from row to row, while the height
// stays as it is. The filter holds no more than the scale; the weights are made as Taps during the
// call. A filter belongs to the caller, from RastraNewResamplingFilter until
// RastraDestroyResamplingFilter.
struct RastraFilter {
  double scale;
};

namespace {

template <int channels>
OSErr shear(const RastraBuffer* source, const RastraBuffer* destination, std::size_t x, std::size_t y,
            float translation, float slope, RastraResamplingFilter filter, const std::uint8_t* background) {
  return withoutExceptions([&]() -> OSErr {
    // y is compared with the height first, so the subtraction behind it cannot wrap.
    const bool isSound = hasPixels(source) && hasPixels(destination) && filter && x < source->width &&
                         y < source->height && destination->height <= source->height - y;
    if (!isSound) return paramErr;
    std::unique_ptr<Taps> taps;
    for (std::size_t v = 0; v < destination->height; ++v) {
      // Without a slope all rows are moved alike, and the first Taps serve for the whole image.
      if (!taps || slope != 0) {
        const double moved =
            static_cast<double>(translation) + static_cast<double>(slope) * static_cast<double>(v);
        // The shift counts source samples, hence the division, and its sign moves the image to the
        // right: with scale 1 and moved 3, result 3 comes from sample 0.
        taps = std::make_unique<Taps>(destination->width, filter->scale, -moved / filter->scale);
      }
      // The row begins at x, so samples to the left of x count as outside and are replaced by the
      // background or by the sample at x.
      weighRow<channels>(rowOf(*source, y + v) + x * channels, static_cast<std::ptrdiff_t>(source->width - x),
                         *taps, destination->width, background, changedRow(*destination, v));
    }
    return noErr;
  });
}

}  // namespace

// The negated comparison also refuses a scale that is no number. NULL comes back for a refused
// scale and when memory runs out, and `shear` answers a NULL filter with paramErr.
RastraResamplingFilter RastraNewResamplingFilter(float scale, std::uint32_t) {
  // So small a scale would need more samples than any image has.
  if (!(scale > 1e-5f) || !std::isfinite(scale)) return nullptr;
  return new (std::nothrow) RastraFilter{scale};
}
void RastraDestroyResamplingFilter(RastraResamplingFilter filter) { delete filter; }

OSErr RastraHorizontalShear_Planar8(const RastraBuffer* source, const RastraBuffer* destination,
                                    std::size_t sourceX, std::size_t sourceY, float translation, float slope,
                                    RastraResamplingFilter filter, std::uint8_t background,
                                    std::uint32_t flags) {
  return shear<1>(source, destination, sourceX, sourceY, translation, slope, filter,
                  flags & rastraEdgeExtend ? nullptr : &background);
}
OSErr RastraHorizontalShear_ARGB8888(const RastraBuffer* source, const RastraBuffer* destination,
                                     std::size_t sourceX, std::size_t sourceY, float translation, float slope,
                                     RastraResamplingFilter filter, const std::uint8_t background[4],
                                     std::uint32_t flags) {
  // weighAtEdge takes NULL as the wish to go on with the edge, so a NULL background acts like the
  // flag.
  return shear<4>(source, destination, sourceX, sourceY, translation, slope, filter,
                  flags & rastraEdgeExtend ? nullptr : background);
}
