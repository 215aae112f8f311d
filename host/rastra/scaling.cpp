#include <algorithm>
#include <cmath>
#include <memory>
#include <new>
#include <vector>

#include "host/rastra.h"

struct RastraFilter {
  double scale;
};

namespace {

constexpr int weightBits = 14;

// Which samples make up each sample of the result, and with which weights.
class Taps {
 public:
  // Result i lies around (i + 0.5) / scale + shift of the source.
  Taps(std::size_t count, double scale, double shift) : starts_(count) {
    const double reach = std::max(1.0, 1 / scale);
    width_ = static_cast<int>(std::ceil(2 * reach)) + 1;
    weights_.resize(count * static_cast<std::size_t>(width_));
    std::vector<double> exact(static_cast<std::size_t>(width_));
    for (std::size_t i = 0; i < count; ++i) {
      const double center = (static_cast<double>(i) + 0.5) / scale + shift - 0.5;
      const double first = std::floor(center - reach) + 1;
      starts_[i] = static_cast<std::ptrdiff_t>(std::clamp(first, -1e9, 1e9));
      double sum = 0;
      for (int k = 0; k < width_; ++k) {
        exact[k] = std::max(0.0, 1 - std::abs(first + k - center) / reach);
        sum += exact[k];
      }
      int left = 1 << weightBits, largest = 0;
      std::int16_t* const weights = &weights_[i * static_cast<std::size_t>(width_)];
      for (int k = 0; k < width_; ++k) {
        weights[k] = static_cast<std::int16_t>(std::lround(exact[k] / sum * (1 << weightBits)));
        left -= weights[k];
        if (weights[k] > weights[largest]) largest = k;
      }
      weights[largest] = static_cast<std::int16_t>(weights[largest] + left);  // one colour stays as it is
    }
  }

  int width() const { return width_; }
  std::ptrdiff_t start(std::size_t i) const { return starts_[i]; }
  const std::int16_t* weights(std::size_t i) const { return &weights_[i * static_cast<std::size_t>(width_)]; }

 private:
  int width_;
  std::vector<std::ptrdiff_t> starts_;
  std::vector<std::int16_t> weights_;
};

std::uint8_t rounded(std::int32_t sum) {
  return static_cast<std::uint8_t>(std::clamp((sum + (1 << (weightBits - 1))) >> weightBits, 0, 255));
}

// `background`: NULL to go on with the edge.
template <int channels>
void scaleRow(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t count,
              const std::uint8_t* background, std::uint8_t* to) {
  for (std::size_t i = 0; i < count; ++i) {
    std::int32_t sums[channels] = {};
    const std::int16_t* const weights = taps.weights(i);
    for (int k = 0; k < taps.width(); ++k) {
      const std::ptrdiff_t at = taps.start(i) + k;
      const bool isOutside = at < 0 || at >= length;
      const std::uint8_t* const sample =
          isOutside && background ? background
                                  : from + std::clamp<std::ptrdiff_t>(at, 0, length - 1) * channels;
      for (int c = 0; c < channels; ++c) sums[c] += sample[c] * weights[k];
    }
    for (int c = 0; c < channels; ++c) to[i * channels + c] = rounded(sums[c]);
  }
}

const std::uint8_t* rowOf(const RastraBuffer& buffer, std::size_t row) {
  return static_cast<const std::uint8_t*>(buffer.data) + row * buffer.rowBytes;
}
std::uint8_t* changedRow(const RastraBuffer& buffer, std::size_t row) {
  return static_cast<std::uint8_t*>(buffer.data) + row * buffer.rowBytes;
}

bool hasPixels(const RastraBuffer* buffer) {
  return buffer && buffer->data && buffer->width != 0 && buffer->height != 0;
}

// Rows first, into the scratch memory, then columns.
template <int channels>
OSErr scale(const RastraBuffer* source, const RastraBuffer* destination, void* scratch) {
  return withoutExceptions([&]() -> OSErr {
    if (!hasPixels(source) || !hasPixels(destination)) return paramErr;
    const std::size_t width = destination->width, length = width * channels;
    const Taps across(width, static_cast<double>(width) / source->width, 0);
    const Taps down(destination->height, static_cast<double>(destination->height) / source->height, 0);
    std::unique_ptr<std::uint8_t[]> own;
    if (!scratch) own = std::make_unique_for_overwrite<std::uint8_t[]>(length * source->height);
    std::uint8_t* const rows = scratch ? static_cast<std::uint8_t*>(scratch) : own.get();
    for (std::size_t v = 0; v < source->height; ++v) {
      scaleRow<channels>(rowOf(*source, v), source->width, across, width, nullptr, rows + v * length);
    }
    std::vector<std::int32_t> sums(length);
    const auto last = static_cast<std::ptrdiff_t>(source->height) - 1;
    for (std::size_t v = 0; v < destination->height; ++v) {
      std::fill(sums.begin(), sums.end(), 0);
      for (int k = 0; k < down.width(); ++k) {
        const std::int32_t weight = down.weights(v)[k];
        if (weight == 0) continue;
        const std::uint8_t* const row =
            rows + static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(down.start(v) + k, 0, last)) * length;
        for (std::size_t i = 0; i < length; ++i) sums[i] += row[i] * weight;
      }
      std::transform(sums.begin(), sums.end(), changedRow(*destination, v), rounded);
    }
    return noErr;
  });
}

template <int channels>
OSErr shear(const RastraBuffer* source, const RastraBuffer* destination, std::size_t x, std::size_t y,
            float translation, float slope, RastraResamplingFilter filter, const std::uint8_t* background) {
  return withoutExceptions([&]() -> OSErr {
    const bool isSound = hasPixels(source) && hasPixels(destination) && filter && x < source->width &&
                         y < source->height && destination->height <= source->height - y;
    if (!isSound) return paramErr;
    std::unique_ptr<Taps> taps;
    for (std::size_t v = 0; v < destination->height; ++v) {
      if (!taps || slope != 0) {
        const double moved =
            static_cast<double>(translation) + static_cast<double>(slope) * static_cast<double>(v);
        taps = std::make_unique<Taps>(destination->width, filter->scale, -moved / filter->scale);
      }
      scaleRow<channels>(rowOf(*source, y + v) + x * channels, static_cast<std::ptrdiff_t>(source->width - x),
                         *taps, destination->width, background, changedRow(*destination, v));
    }
    return noErr;
  });
}

}  // namespace

std::size_t RastraGetMinimumGeometryTempBufferSize(const RastraBuffer* source,
                                                   const RastraBuffer* destination, std::uint32_t,
                                                   std::uint32_t bytesPerPixel) {
  return std::size_t{destination->width} * source->height * bytesPerPixel;
}

OSErr RastraScale_Planar8(const RastraBuffer* source, const RastraBuffer* destination, void* scratch,
                          std::uint32_t) {
  return scale<1>(source, destination, scratch);
}
OSErr RastraScale_ARGB8888(const RastraBuffer* source, const RastraBuffer* destination, void* scratch,
                           std::uint32_t) {
  return scale<4>(source, destination, scratch);
}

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
  return shear<4>(source, destination, sourceX, sourceY, translation, slope, filter,
                  flags & rastraEdgeExtend ? nullptr : background);
}
