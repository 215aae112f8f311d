// Scaling whole images. What becomes smaller is weighed, what becomes larger lies between two samples.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>
#include <vector>

#include "host/fast_loop.h"
#include "host/rastra.h"
#include "host/rastra/mixing.h"
#include "host/rastra/weighing.h"

namespace {

// Scales images of one or four 8-bit channels, whole or in part. Across handles the width and
// picks weighing, mixing or copying once for all rows. The height decides the rest: shrink first
// takes the mean of source rows and then scales that one row along, while stretch scales source
// rows along first and mixes two neighbours. Both clamp at the edges, so the outermost samples go
// on. The public functions pass through `scale`, which checks the buffers before anything is
// divided by their sizes.
FAST_LOOP void mixRows(const std::uint8_t* __restrict a, const std::uint8_t* __restrict b, unsigned share,
                       std::size_t length, std::uint8_t* __restrict to) {
  const auto second = static_cast<std::uint16_t>(share), first = static_cast<std::uint16_t>(256 - share);
  for (std::size_t i = 0; i < length; ++i) {
    // The greatest sum is 255 * 256 + 128 = 65408, so 16 bits are enough.
    const auto sum = static_cast<std::uint16_t>(a[i] * first + b[i] * second + 128);
    to[i] = static_cast<std::uint8_t>(sum >> 8);
  }
}

// Where results lie between two samples: `shares` counts 256ths of the second one.
struct Places {
  // Results `first` and on of `all`, from so many samples.
  Places(std::size_t first, std::size_t count, std::size_t all, std::size_t length)
      : samples(count), shares(count) {
    const double step = static_cast<double>(length) / static_cast<double>(all);
    for (std::size_t i = 0; i < count; ++i) {
      // The middles of results are laid over the middles of samples. From 4 samples to 8, result 1
      // lies at 0.25, which is sample 0 with share 64.
      const double place = (static_cast<double>(first + i) + 0.5) * step - 0.5;
      // The upper limit has share 0, so no sample behind the last is needed. From 4 to 8, result 7
      // would be at 832 and becomes 768: sample 3 alone.
      const auto parts =
          std::clamp<std::int64_t>(std::lround(place * 256), 0, static_cast<std::int64_t>(length - 1) * 256);
      samples[i] = static_cast<std::uint32_t>(parts >> 8);
      shares[i] = static_cast<std::uint32_t>(parts & 0xFF);
    }
  }
  std::vector<std::uint32_t> samples, shares;
};

template <int channels>
FAST_LOOP void mixAlong(const std::uint8_t* __restrict row, const std::uint32_t* __restrict samples,
                        const std::uint32_t* __restrict shares, std::size_t count,
                        std::uint8_t* __restrict to) {
  using Sample = std::conditional_t<channels == 4, std::uint32_t, std::uint8_t>;
  for (std::size_t i = 0; i < count; ++i) {
    Sample pair[2];
    // Behind the last sample nothing counts.
    const std::size_t next = samples[i] + (shares[i] != 0);
    std::memcpy(&pair[0], row + std::size_t{samples[i]} * channels, channels);
    std::memcpy(&pair[1], row + next * channels, channels);
    // The type of Sample picks the `between` for four channels or for one. All four channels are
    // treated alike, so their order in the number does not matter.
    const Sample mixed = between(pair[0], pair[1], shares[i]);
    std::memcpy(to + i * channels, &mixed, channels);
  }
}

// Rows of the result's width.
template <int channels>
class Across {
 public:
  // At most one of taps_ and places_ gets an entry, and `scale` tells from that which way to go.
  // With both empty the width is unchanged, and left_ says where the copying starts.
  Across(const RastraBuffer& source, std::size_t width, std::size_t left, std::size_t count)
      : length_(source.width), count_(count) {
    const double scale = static_cast<double>(width) / static_cast<double>(length_);
    if (width < length_) {
      taps_.emplace_back(count, scale, static_cast<double>(left) / scale);
    } else if (width > length_) {
      places_.emplace_back(left, count, width, length_);
    } else {
      left_ = left;
    }
  }
  // Writes count_ pixels to `to`. `row` must be a full source row, because the places inside it
  // are counted from its beginning, even for a part.
  void scale(const std::uint8_t* row, std::uint8_t* to) const {
    if (!taps_.empty()) {
      weighRow<channels>(row, static_cast<std::ptrdiff_t>(length_), taps_[0], count_, nullptr, to);
    } else if (!places_.empty()) {
      mixAlong<channels>(row, places_[0].samples.data(), places_[0].shares.data(), count_, to);
    } else {
      std::memcpy(to, row + left_ * channels, count_ * channels);
    }
  }

 private:
  std::size_t length_, count_, left_ = 0;
  std::vector<Taps> taps_;      // one when the rows become shorter
  std::vector<Places> places_;  // one when they become longer
};

// The mean of the rows around each row of the result, then along it.
template <int channels>
void shrink(const RastraBuffer& source, std::size_t height, std::size_t top, const Across<channels>& across,
            const RastraBuffer& part) {
  const std::size_t length = std::size_t{source.width} * channels;
  const double scale = static_cast<double>(height) / source.height;
  const Taps down(part.height, scale, static_cast<double>(top) / scale);
  // The number of rows is made even for weighRows. A width of 5 gives 6 rows; Taps stores weights
  // in whole fours with 0 behind the real ones, so the sixth has weight 0, but its pointer must
  // still lead to a row.
  std::vector<const std::uint8_t*> rows(static_cast<std::size_t>(down.width() + 1) / 2 * 2);
  std::vector<std::uint8_t> mean(length);
  const auto last = static_cast<std::ptrdiff_t>(source.height) - 1;
  for (std::size_t v = 0; v < part.height; ++v) {
    for (std::size_t k = 0; k < rows.size(); ++k) {
      const std::ptrdiff_t row = down.start(v) + static_cast<std::ptrdiff_t>(k);
      rows[k] = rowOf(source, static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(row, 0, last)));
    }
    // `mean` is as long as a source row, since `across` expects that length, and is used again for
    // each row of the result.
    weighRows(rows, down.weights(v), length, mean.data());
    across.scale(mean.data(), changedRow(part, v));
  }
}

// Each row of the source becomes as long as the result, then the rows between them are made.
template <int channels>
void stretch(const RastraBuffer& source, std::size_t height, std::size_t top, const Across<channels>& across,
             const RastraBuffer& part) {
  const std::size_t length = std::size_t{part.width} * channels;
  const Places down(top, part.height, height, source.height);
  // Neighbouring rows differ in parity, so making row n + 1 never overwrites row n, to which
  // `first` still points. The places only go forward, so going from rows 4 and 5 to 5 and 6 keeps
  // 5 and replaces 4, which is not needed again.
  struct Row {
    // No row has this number, so the first request fills the slot.
    std::size_t number = SIZE_MAX;
    std::vector<std::uint8_t> samples;
  } rows[2];  // of even and of odd numbers
  const auto rowAt = [&](std::size_t number) {
    Row& row = rows[number % 2];
    if (row.number != number) {
      row.samples.resize(length);
      across.scale(rowOf(source, number), row.samples.data());
      row.number = number;
    }
    return row.samples.data();
  };
  for (std::size_t v = 0; v < part.height; ++v) {
    const std::uint8_t* const first = rowAt(down.samples[v]);
    // With share 0 the next row is not asked for; behind the last source row there would be none.
    // An unchanged height always comes this way.
    if (down.shares[v] == 0) {
      std::memcpy(changedRow(part, v), first, length);
    } else {
      mixRows(first, rowAt(down.samples[v] + 1), down.shares[v], length, changedRow(part, v));
    }
  }
}

template <int channels>
OSErr scale(const RastraBuffer* source, std::size_t width, std::size_t height, std::size_t left,
            std::size_t top, const RastraBuffer* part) {
  return withoutExceptions([&]() -> OSErr {
    if (!hasPart(source, width, height, left, top, part)) return paramErr;
    // This stands after the check because Across divides by the source's width.
    const Across<channels> across(*source, width, left, part->width);
    // Equal heights go to `stretch`, which then copies rows that are already scaled along.
    const auto way = height < source->height ? shrink<channels> : stretch<channels>;
    way(*source, height, top, across, *part);
    return noErr;
  });
}

}  // namespace

// Room for all source rows at the result's width: 100 wide from 50 rows with 4 bytes is 20000.
// Both buffers are read without a test, so neither may be NULL. The scaling functions here do not
// use their temporary buffer.
std::size_t RastraGetMinimumGeometryTempBufferSize(const RastraBuffer* source,
                                                   const RastraBuffer* destination, std::uint32_t,
                                                   std::uint32_t bytesPerPixel) {
  return std::size_t{destination->width} * source->height * bytesPerPixel;
}

OSErr RastraScale_Planar8(const RastraBuffer* source, const RastraBuffer* destination, void*, std::uint32_t) {
  // hasPart would find a NULL too, but the sizes are read before it is called.
  if (!destination) return paramErr;
  return scale<1>(source, destination->width, destination->height, 0, 0, destination);
}
OSErr RastraScale_ARGB8888(const RastraBuffer* source, const RastraBuffer* destination, void*,
                           std::uint32_t) {
  if (!destination) return paramErr;
  return scale<4>(source, destination->width, destination->height, 0, 0, destination);
}
OSErr RastraScalePart_ARGB8888(const RastraBuffer* source, std::uint32_t width, std::uint32_t height,
                               std::uint32_t left, std::uint32_t top, const RastraBuffer* part) {
  return scale<4>(source, width, height, left, top, part);
}
