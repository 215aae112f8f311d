#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "host/fast_loop.h"
#include "host/rastra.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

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

constexpr std::int32_t half = 1 << (weightBits - 1);
std::uint8_t rounded(std::int32_t sum) {
  return static_cast<std::uint8_t>(std::clamp((sum + half) >> weightBits, 0, 255));
}

// `background`: NULL to go on with the edge.
template <int channels>
void scaleEdge(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t i,
               const std::uint8_t* background, std::uint8_t* to) {
  std::int32_t sums[channels] = {};
  for (int k = 0; k < taps.width(); ++k) {
    const std::ptrdiff_t at = taps.start(i) + k;
    const bool isOutside = at < 0 || at >= length;
    const std::uint8_t* const sample = isOutside && background
                                           ? background
                                           : from + std::clamp<std::ptrdiff_t>(at, 0, length - 1) * channels;
    for (int c = 0; c < channels; ++c) sums[c] += sample[c] * taps.weights(i)[k];
  }
  for (int c = 0; c < channels; ++c) to[c] = rounded(sums[c]);
}

// A sample of the result from `width` samples that lie next to each other.
template <int channels>
inline void weigh(const std::uint8_t* samples, const std::int16_t* weights, int width, std::uint8_t* to) {
  std::int32_t sums[channels] = {};
  for (int k = 0; k < width; ++k) {
    for (int c = 0; c < channels; ++c) sums[c] += samples[k * channels + c] * weights[k];
  }
  for (int c = 0; c < channels; ++c) to[c] = rounded(sums[c]);
}

#ifdef __SSE2__
// All channels of two samples at a time.
template <>
inline void weigh<4>(const std::uint8_t* samples, const std::int16_t* weights, int width, std::uint8_t* to) {
  const auto sample = [&](int k) {
    std::int32_t bytes;
    std::memcpy(&bytes, samples + 4 * k, sizeof bytes);
    return _mm_cvtsi32_si128(bytes);
  };
  const __m128i zero = _mm_setzero_si128();
  __m128i sums = _mm_set1_epi32(half);
  for (int k = 0; k < width; k += 2) {
    const bool isPair = k + 1 < width;
    const __m128i both = _mm_unpacklo_epi8(sample(k), isPair ? sample(k + 1) : zero);
    const int second = isPair ? weights[k + 1] : 0;
    const __m128i factors = _mm_set1_epi32(second * 0x10000 + weights[k]);
    sums = _mm_add_epi32(sums, _mm_madd_epi16(_mm_unpacklo_epi8(both, zero), factors));
  }
  const __m128i words = _mm_packs_epi32(_mm_srai_epi32(sums, weightBits), zero);
  const std::int32_t bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, zero));
  std::memcpy(to, &bytes, sizeof bytes);
}
#endif

template <int channels>
void scaleRow(const std::uint8_t* from, std::ptrdiff_t length, const Taps& taps, std::size_t count,
              const std::uint8_t* background, std::uint8_t* to) {
  const int width = taps.width();
  for (std::size_t i = 0; i < count; ++i, to += channels) {
    const std::ptrdiff_t start = taps.start(i);
    if (start < 0 || start + width > length) {
      scaleEdge<channels>(from, length, taps, i, background, to);
      continue;
    }
    weigh<channels>(from + start * channels, taps.weights(i), width, to);
  }
}

FAST_LOOP void addRow(const std::uint8_t* __restrict row, std::int32_t weight, std::size_t length,
                      std::int32_t* __restrict sums) {
  for (std::size_t i = 0; i < length; ++i) sums[i] += row[i] * weight;
}
FAST_LOOP void roundRow(const std::int32_t* __restrict sums, std::size_t length,
                        std::uint8_t* __restrict row) {
  for (std::size_t i = 0; i < length; ++i) row[i] = rounded(sums[i]);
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

// The mean of the rows around each row of the result, then along it.
template <int channels>
OSErr scale(const RastraBuffer* source, const RastraBuffer* destination) {
  return withoutExceptions([&]() -> OSErr {
    if (!hasPixels(source) || !hasPixels(destination)) return paramErr;
    const std::size_t width = destination->width, length = std::size_t{source->width} * channels;
    const Taps across(width, static_cast<double>(width) / source->width, 0);
    const Taps down(destination->height, static_cast<double>(destination->height) / source->height, 0);
    std::vector<std::int32_t> sums(length);
    std::vector<std::uint8_t> mean(length);
    const auto last = static_cast<std::ptrdiff_t>(source->height) - 1;
    for (std::size_t v = 0; v < destination->height; ++v) {
      std::fill(sums.begin(), sums.end(), 0);
      for (int k = 0; k < down.width(); ++k) {
        const std::int32_t weight = down.weights(v)[k];
        const auto row = static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(down.start(v) + k, 0, last));
        if (weight != 0) addRow(rowOf(*source, row), weight, length, sums.data());
      }
      roundRow(sums.data(), length, mean.data());
      scaleRow<channels>(mean.data(), source->width, across, width, nullptr, changedRow(*destination, v));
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

OSErr RastraScale_Planar8(const RastraBuffer* source, const RastraBuffer* destination, void*, std::uint32_t) {
  return scale<1>(source, destination);
}
OSErr RastraScale_ARGB8888(const RastraBuffer* source, const RastraBuffer* destination, void*,
                           std::uint32_t) {
  return scale<4>(source, destination);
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
