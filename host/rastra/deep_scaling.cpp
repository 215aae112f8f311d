// Scaling images with 16 bits for each number: along the rows first, then across them.
#include <bit>
#include <vector>

#include "host/fast_loop.h"
#include "host/rastra.h"
#include "host/rastra/mixing.h"

namespace {

// Scales images of four 16-bit channels, whole or for a part of the result, in two passes. The
// source rows that the part needs are brought into the processor's byte order, lengthened at both
// ends, weighed along and kept as 16-bit rows. A row of the result is then the weighed sum of kept
// rows, and gets its byte order in memory back when it is written. Both passes gather 32-bit sums
// with weights from Taps and round them before going on.
constexpr std::size_t channels = 4;

using Number = std::uint16_t __attribute__((aligned(1), may_alias));

// Both ways: from and to the order of the bytes in memory.
FAST_LOOP void copyNumbers(const Number* __restrict from, std::size_t length, Number* __restrict to) {
  for (std::size_t i = 0; i < length; ++i)
    to[i] = std::endian::native == std::endian::big ? from[i] : __builtin_bswap16(from[i]);
}

FAST_LOOP void roundSums(const std::int32_t* __restrict sums, std::size_t length,
                         std::uint16_t* __restrict to) {
  // The weights of one result add up to 16384, so the greatest sum is 65535 * 16384. With
  // halfWeight added it still fits 32 bits, and the shift gives 65535 again, so no clamp is
  // needed.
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
    // The sums are set here, not added to, so unlike addWeighed this needs no cleared array.
    for (std::size_t c = 0; c < channels; ++c) sums[i * channels + c] = own[c];
  }
}

}  // namespace

OSErr RastraScale_ARGB16(const RastraBuffer* source, const RastraBuffer* destination, void*, std::uint32_t) {
  if (!destination) return paramErr;
  return RastraScalePart_ARGB16(source, destination->width, destination->height, 0, 0, destination);
}

OSErr RastraScalePart_ARGB16(const RastraBuffer* source, std::uint32_t width, std::uint32_t height,
                             std::uint32_t left, std::uint32_t top, const RastraBuffer* part) {
  return withoutExceptions([&]() -> OSErr {
    if (!hasPart(source, width, height, left, top, part)) return paramErr;
    const std::size_t length = part->width * channels, sourceLength = source->width * channels;
    // Nothing is computed for equal sizes, so the bytes keep their order. If just one side is
    // equal, its Taps have the weights 16384 and 0 and change nothing.
    if (width == source->width && height == source->height) {
      for (std::size_t v = 0; v < part->height; ++v)
        std::memcpy(changedRow(*part, v), rowOf(*source, top + v) + left * channels * sizeof(Number),
                    length * sizeof(Number));
      return noErr;
    }
    // The shift makes a part get the same samples as the whole result would: with 50 from 100 and
    // first 10 it is 20, so result 0 lies around 21 in the source.
    const auto tapsOf = [](std::uint32_t count, std::uint32_t first, std::uint32_t all, std::uint32_t from) {
      const double scale = static_cast<double>(all) / from;
      return Taps(count, scale, first / scale);
    };
    const Taps across = tapsOf(part->width, left, width, source->width),
               down = tapsOf(part->height, top, height, source->height);
    const auto rowAt = [&](std::ptrdiff_t number) {
      return static_cast<std::size_t>(
          std::clamp<std::ptrdiff_t>(number, 0, static_cast<std::ptrdiff_t>(source->height) - 1));
    };
    using Row = std::vector<std::uint16_t>;
    const std::size_t margin = static_cast<std::size_t>(across.width()) * channels;
    // Starts never decrease, so the first and last result bound the rows needed. From 100 rows to
    // 50, the last result starts at 97 and is 4 wide; row 100 is clamped to 99, and endRow is 100.
    const std::size_t firstRow = rowAt(down.start(0)),
                      endRow = rowAt(down.start(part->height - 1) + down.width() - 1) + 1;
    Row row(sourceLength + 2 * margin), rows(length * (endRow - firstRow)), result(length);
    std::vector<std::int32_t> sums(length);
    for (std::size_t v = firstRow; v < endRow; ++v) {
      std::uint16_t* const first = &row[margin];
      copyNumbers(reinterpret_cast<const Number*>(rowOf(*source, v)), sourceLength, first);
      // At the edges the last pixels go on.
      for (std::size_t i = 0; i < margin; ++i) {
        // The margin is a whole number of pixels, so i % channels meets the right channel on both
        // sides.
        row[i] = first[i % channels];
        first[sourceLength + i] = first[sourceLength - channels + i % channels];
      }
      weighAlong(first, across, part->width, sums.data());
      roundSums(sums.data(), length, &rows[(v - firstRow) * length]);
    }
    for (std::size_t v = 0; v < part->height; ++v) {
      // addWeighed adds to what is there, and the first pass left its last row in these sums.
      std::fill(sums.begin(), sums.end(), 0);
      for (int k = 0; k < down.width(); ++k) {
        addWeighed(&rows[(rowAt(down.start(v) + k) - firstRow) * length], down.weights(v)[k], length,
                   sums.data());
      }
      roundSums(sums.data(), length, result.data());
      copyNumbers(result.data(), length, reinterpret_cast<Number*>(changedRow(*part, v)));
    }
    return noErr;
  });
}
