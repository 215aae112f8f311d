// Scaling images with 16 bits for each number: along the rows first, then across them.
#include <bit>
#include <vector>

#include "host/fast_loop.h"
#include "host/rastra.h"
#include "host/rastra/mixing.h"

namespace {

constexpr std::size_t channels = 4;

using Number = std::uint16_t __attribute__((aligned(1), may_alias));

// Both ways: from and to the order of the bytes in memory.
FAST_LOOP void copyNumbers(const Number* __restrict from, std::size_t length, Number* __restrict to) {
  for (std::size_t i = 0; i < length; ++i)
    to[i] = std::endian::native == std::endian::big ? from[i] : __builtin_bswap16(from[i]);
}

FAST_LOOP void roundSums(const std::int32_t* __restrict sums, std::size_t length,
                         std::uint16_t* __restrict to) {
  for (std::size_t i = 0; i < length; ++i)
    to[i] = static_cast<std::uint16_t>((sums[i] + halfWeight) >> weightBits);
}

FAST_LOOP void addWeighed(const std::uint16_t* __restrict row, std::int32_t weight, std::size_t length,
                          std::int32_t* __restrict sums) {
  for (std::size_t i = 0; i < length; ++i) sums[i] += row[i] * weight;
}

// Before and behind the row there are as many pixels as a result can reach.
FAST_LOOP void weighAlong(const std::uint16_t* __restrict row, const Taps& taps, std::size_t count,
                          std::int32_t* __restrict sums) {
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint16_t* const first = row + taps.start(i) * std::ptrdiff_t{channels};
    const std::int16_t* const weights = taps.weights(i);
    std::int32_t own[channels] = {};
    for (int k = 0; k < taps.width(); ++k) {
      for (std::size_t c = 0; c < channels; ++c) own[c] += first[k * channels + c] * weights[k];
    }
    for (std::size_t c = 0; c < channels; ++c) sums[i * channels + c] = own[c];
  }
}

}  // namespace

OSErr RastraScale_ARGB16(const RastraBuffer* source, const RastraBuffer* destination, void*, std::uint32_t) {
  return withoutExceptions([&]() -> OSErr {
    if (!hasPixels(source) || !hasPixels(destination)) return paramErr;
    const auto scaleOf = [](std::uint32_t to, std::uint32_t from) { return static_cast<double>(to) / from; };
    const Taps across(destination->width, scaleOf(destination->width, source->width), 0);
    const Taps down(destination->height, scaleOf(destination->height, source->height), 0);
    using Row = std::vector<std::uint16_t>;
    const std::size_t length = destination->width * channels, sourceLength = source->width * channels;
    const std::size_t margin = static_cast<std::size_t>(across.width()) * channels;
    Row row(sourceLength + 2 * margin), rows(length * source->height), result(length);
    std::vector<std::int32_t> sums(length);
    for (std::size_t v = 0; v < source->height; ++v) {
      std::uint16_t* const first = &row[margin];
      copyNumbers(reinterpret_cast<const Number*>(rowOf(*source, v)), sourceLength, first);
      // At the edges the last pixels go on.
      for (std::size_t i = 0; i < margin; ++i) {
        row[i] = first[i % channels];
        first[sourceLength + i] = first[sourceLength - channels + i % channels];
      }
      weighAlong(first, across, destination->width, sums.data());
      roundSums(sums.data(), length, &rows[v * length]);
    }
    for (std::size_t v = 0; v < destination->height; ++v) {
      std::fill(sums.begin(), sums.end(), 0);
      for (int k = 0; k < down.width(); ++k) {
        const auto from =
            std::clamp<std::ptrdiff_t>(down.start(v) + k, 0, static_cast<std::ptrdiff_t>(source->height) - 1);
        addWeighed(&rows[static_cast<std::size_t>(from) * length], down.weights(v)[k], length, sums.data());
      }
      roundSums(sums.data(), length, result.data());
      copyNumbers(result.data(), length, reinterpret_cast<Number*>(changedRow(*destination, v)));
    }
    return noErr;
  });
}
