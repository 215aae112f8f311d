// Images that are turned, mirrored or seen in perspective.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "host/rastra.h"
#include "host/rastra/mixing.h"

namespace {

// Where in the source a point of the result comes from, in pixels.
struct Way {
  // The numbers are fixed point, with 16 fraction bits for x and y and 30 for z: 32768 becomes 0.5
  // in x, and 1073741824 becomes 1 in z. Dividing by powers of two is exact here, so isFlat may
  // compare with == .
  explicit Way(const MatrixRecord& m)
      : x{m.a / 65536.0, m.c / 65536.0, m.tx / 65536.0},
        y{m.b / 65536.0, m.d / 65536.0, m.ty / 65536.0},
        z{m.u / 1073741824.0, m.v / 1073741824.0, m.w / 1073741824.0} {}

  struct Line {
    double across, down, start;
    double at(double h, double v) const { return across * h + down * v + start; }
    // How fast this source coordinate changes across the result, in whatever direction; 2 means
    // that about every second sample would be passed over.
    double length() const { return std::hypot(across, down); }
    // `start` must be multiplied too, as the whole coordinate moves to an image of another size.
    void multiply(double factor) {
      across *= factor;
      down *= factor;
      start *= factor;
    }
  };
  bool isFlat() const { return z.across == 0 && z.down == 0 && z.start == 1; }
  Line x, y, z;
};

// 256ths of samples, counted from the middle of the first one. Beside the image its edge goes on.
std::int64_t limited(double place, std::uint32_t length) {
  // The limit lies exactly on the last sample with share 0. Of the 127.5, 128 is the half pixel to
  // the sample's middle and the missing 0.5 rounds: place 2.5 gives 512.5, so 512, which is sample
  // 2.
  const double most = (length - 1) * 256.0;
  // In this order a place that is no number becomes one.
  return static_cast<std::int64_t>(std::max(std::min(most, std::floor(place * 256 - 127.5)), 0.0));
}

#ifdef __SSE2__
// What `between` does, for eight words: a * (256 - share) + b * share. The sum fits where its parts may not.
inline __m128i betweenWords(__m128i a, __m128i b, int share) {
  // The difference may be negative and the products may wrap, but the true sum is at most 65408,
  // so it comes out right modulo 65536. With 200, 100 and share 128 it is 51200 - 12800 + 128 =
  // 38528, which gives 150.
  const __m128i more = _mm_mullo_epi16(_mm_sub_epi16(b, a), _mm_set1_epi16(static_cast<std::int16_t>(share)));
  const __m128i sum = _mm_add_epi16(_mm_slli_epi16(a, 8), _mm_add_epi16(more, _mm_set1_epi16(128)));
  return _mm_srli_epi16(sum, 8);
}

// Between two samples of a row and the two below them.
inline std::uint32_t betweenFour(const std::uint8_t* row, const std::uint8_t* below, int shareX, int shareY) {
  const __m128i zero = _mm_setzero_si128();
  // This reads eight bytes, two neighbouring pixels, so the caller must make sure that there is a
  // pixel to the right.
  const auto two = [&](const std::uint8_t* samples) {
    return _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples)), zero);
  };
  const __m128i upper = two(row), lower = two(below);
  // The left pixels of both rows stand in one register and the right ones in the other, so one
  // call mixes both rows along x. The upper row's result is then in the lower half, and the shift
  // below brings the other one beside it.
  const __m128i mixed =
      betweenWords(_mm_unpacklo_epi64(upper, lower), _mm_unpackhi_epi64(upper, lower), shareX);
  const __m128i result = betweenWords(mixed, _mm_srli_si128(mixed, 8), shareY);
  return static_cast<std::uint32_t>(_mm_cvtsi128_si32(_mm_packus_epi16(result, zero)));
}
#endif

// Four channels of 8 bits, or of 16.
template <typename Sample>
inline Sample sampleAt(const RastraBuffer& source, std::int64_t x, std::int64_t y) {
  // x and y must already be limited to the image. 640 means column 2 with share 128.
  const auto column = static_cast<std::size_t>(x >> 8), row = static_cast<std::size_t>(y >> 8);
  const auto shareX = static_cast<std::uint32_t>(x & 0xFF), shareY = static_cast<std::uint32_t>(y & 0xFF);
#ifdef __SSE2__
  // The last column has no right neighbour to load and takes the general way below, as samples of
  // 8 bytes do.
  if (sizeof(Sample) == 4 && column + 1 < source.width) {
    return betweenFour(rowOf(source, row) + 4 * column, rowOf(source, row + (shareY != 0)) + 4 * column,
                       static_cast<int>(shareX), static_cast<int>(shareY));
  }
#endif
  const auto read = [&](std::size_t v, std::size_t h) {
    Sample sample;
    std::memcpy(&sample, rowOf(source, v) + sizeof sample * h, sizeof sample);
    return sample;
  };
  if ((shareX | shareY) == 0) return read(row, column);
  // Behind the last sample nothing counts.
  const std::size_t next = column + (shareX != 0), below = row + (shareY != 0);
  return between(between(read(row, column), read(row, next), shareX),
                 between(read(below, column), read(below, next), shareX), shareY);
}

template <typename Sample>
void fillRow(const RastraBuffer& source, const Way& way, double h, double v, std::uint32_t count,
             std::uint8_t* to) {
  for (std::uint32_t i = 0; i < count; ++i, ++h) {
    // In perspective the divisor changes from pixel to pixel. Where it is 0 the quotients are
    // infinite or no number, and `limited` turns them into a place in the image.
    const double distance = way.isFlat() ? 1 : way.z.at(h, v);
    const auto sample = sampleAt<Sample>(source, limited(way.x.at(h, v) / distance, source.width),
                                         limited(way.y.at(h, v) / distance, source.height));
    std::memcpy(to + sizeof sample * i, &sample, sizeof sample);
  }
}

// The same for most images, in whole numbers.
template <typename Sample>
void fillFlatRow(const RastraBuffer& source, const Way& way, double h, double v, std::uint32_t count,
                 std::uint8_t* to) {
  constexpr double one = 1LL << 32;
  // Of the 32 fraction bits 8 remain, which are the 256ths that sampleAt expects.
  constexpr int shift = 24;
  const auto whole = [](double number) {
    // The clamp comes before the cast because a double beyond the range of the integer has no
    // defined conversion.
    return static_cast<std::int64_t>(std::clamp(number * one, -0x1p61, 0x1p61));
  };
  const std::int64_t stepX = whole(way.x.across), stepY = whole(way.y.across);
  const std::int64_t mostX = std::int64_t{source.width - 1} << 8,
                     mostY = std::int64_t{source.height - 1} << 8;
  // The same as the 127.5 in `limited`: 127.5 / 256 is 0.5 - 1 / 512.
  constexpr double middle = 0.5 - 1 / 512.0;
  std::int64_t x = whole(way.x.at(h, v) - middle), y = whole(way.y.at(h, v) - middle);
  // Adding steps replaces a multiplication for each pixel. A step is cut off by less than 2^-32,
  // so even after 65536 pixels the place is off by less than 2^-16 of a pixel.
  for (std::uint32_t i = 0; i < count; ++i, x += stepX, y += stepY) {
    const auto sample = sampleAt<Sample>(source, std::clamp<std::int64_t>(x >> shift, 0, mostX),
                                         std::clamp<std::int64_t>(y >> shift, 0, mostY));
    std::memcpy(to + sizeof sample * i, &sample, sizeof sample);
  }
}

// `back` leads from the result to the source, and left and top say where the part lies in the
// result. The source is first scaled down where the matrix would skip samples, then each row of
// the part is filled by sampling.
template <typename Sample>
OSErr transform(const RastraBuffer* source, const MatrixRecord* back, std::int32_t left, std::int32_t top,
                const RastraBuffer* part) {
  return withoutExceptions([&]() -> OSErr {
    if (!hasPixels(source) || !hasPixels(part) || !back) return paramErr;
    Way way(*back);
    // Of an image that becomes smaller every sample counts.
    RastraBuffer smaller = *source;
    // Owns the pixels of the smaller image, so it must outlive the filling below. Without
    // shrinking it stays empty and `smaller` points to the source's own data.
    std::vector<std::uint8_t> samples;
    const auto shrunk = [&](std::uint32_t length, const Way::Line& line) {
      constexpr double least = 1.01;
      const double step = line.length();
      // A length of 1000 with step 4 becomes 250, after which neighbouring results are about one
      // sample apart. At least 1 remains, as the scaling refuses empty images. In perspective the
      // step is not the same everywhere, so the length is kept.
      return way.isFlat() && step > least
                 ? std::max(1u, static_cast<std::uint32_t>(std::lround(length / step)))
                 : length;
    };
    smaller.width = shrunk(source->width, way.x);
    smaller.height = shrunk(source->height, way.y);
    if (smaller.width != source->width || smaller.height != source->height) {
      smaller.rowBytes = sizeof(Sample) * smaller.width;
      samples.resize(smaller.rowBytes * smaller.height);
      smaller.data = samples.data();
      const auto scale = sizeof(Sample) == 4 ? RastraScale_ARGB8888 : RastraScale_ARGB16;
      if (const OSErr error = scale(source, &smaller, nullptr, 0)) return error;
      // The factor comes from the rounded size, not from the step: 1000 with step 3 becomes 333,
      // and only 333 / 1000 makes the edges meet.
      way.x.multiply(static_cast<double>(smaller.width) / source->width);
      way.y.multiply(static_cast<double>(smaller.height) / source->height);
    }
    // The multiplications leave z alone, so isFlat still answers as it did for the shrinking.
    const auto fill = way.isFlat() ? fillFlatRow<Sample> : fillRow<Sample>;
    for (std::uint32_t v = 0; v < part->height; ++v)
      fill(smaller, way, left + 0.5, top + static_cast<double>(v) + 0.5, part->width, changedRow(*part, v));
    return noErr;
  });
}

}  // namespace

OSErr RastraTransform_ARGB8888(const RastraBuffer* source, const MatrixRecord* back, std::int32_t left,
                               std::int32_t top, const RastraBuffer* part) {
  // The type of the sample settles the rest: four bytes choose RastraScale_ARGB8888 and the 8-bit
  // mixing, eight bytes choose RastraScale_ARGB16 and the 16-bit mixing.
  return transform<std::uint32_t>(source, back, left, top, part);
}
OSErr RastraTransform_ARGB16(const RastraBuffer* source, const MatrixRecord* back, std::int32_t left,
                             std::int32_t top, const RastraBuffer* part) {
  return transform<std::uint64_t>(source, back, left, top, part);
}
