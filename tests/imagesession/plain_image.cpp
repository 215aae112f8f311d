/*
 * Reads and writes single pixels of a buffer in many formats, driven by a table that spells out
 * the bits of each format. On construction, `findSamples` turns those strings into positions;
 * `placeOf` then finds the word, shift and width for one part of one pixel, and `read` and `write`
 * move the raw number. Above them, `at` and `set` convert to and from RGB, while `values` stays
 * with the stored kind of colour. The matrix attached to the buffer decides the conversion at the
 * time of each call.
 */
#include "plain_image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "host/errors.h"
#include "host/mirel/dictionary.h"
#include "imagesession/numbers.h"
#include "kinemo/kinemo.h"

// The bits of a block, in the order of the memory: words whose lowest byte comes first begin with their
// lowest bit, all others with their highest.
//
//   A R G B  alpha and colours      K  grey             a  alpha from 16 to 235
//   Y  brightness from 16 to 235    L  the same from 0  -  nothing
//   U V  blue and red, around the middle                u v  the same around 0
struct PlainPlane {
  // A block covers `pixels` across, and one row of bytes serves `rows` of the picture. With 2 and
  // 2, as for U in 'y420', four pixels share a sample.
  int pixels, rows, wordBytes;
  bool isLittle;
  // Letters, each followed by its number of bits. A letter that comes several times shares out the
  // pixels of the block evenly, in order.
  const char* bits;
};
struct PlainFormat {
  OSType format;
  std::vector<PlainPlane> planes;
};

namespace {

const std::vector<PlainFormat>& formats() {
  // It is never deleted, so the references that `find` hands out hold until the program ends.
  static const auto& all = *new std::vector<PlainFormat>{
      {16, {{1, 1, 2, false, "-1R5G5B5"}}},
      {24, {{1, 1, 1, false, "R8G8B8"}}},
      {32, {{1, 1, 1, false, "A8R8G8B8"}}},
      {'BGRA', {{1, 1, 1, false, "B8G8R8A8"}}},
      {'RGBA', {{1, 1, 1, false, "R8G8B8A8"}}},
      {'ABGR', {{1, 1, 1, false, "A8B8G8R8"}}},
      {'24BG', {{1, 1, 1, false, "B8G8R8"}}},
      {'b64a', {{1, 1, 2, false, "A16R16G16B16"}}},
      {'b48r', {{1, 1, 2, false, "R16G16B16"}}},
      {'b32a', {{1, 1, 2, false, "K16A16"}}},
      {'b16g', {{1, 1, 2, false, "K16"}}},
      {'L555', {{1, 1, 2, true, "B5G5R5-1"}}},
      {'5551', {{1, 1, 2, true, "A1B5G5R5"}}},
      {'L565', {{1, 1, 2, true, "B5G6R5"}}},
      {'B565', {{1, 1, 2, false, "R5G6B5"}}},
      {'2vuy', {{2, 1, 1, false, "U8Y8V8Y8"}}},
      {'yuvs', {{2, 1, 1, false, "Y8U8Y8V8"}}},
      {'yuvu', {{2, 1, 1, false, "Y8u8Y8v8"}}},
      {'yuv2', {{2, 1, 1, false, "Y8u8Y8v8"}}},
      {'a2vy', {{2, 1, 1, false, "U8Y8V8Y8"}, {1, 1, 1, false, "A8"}}},
      {'r408', {{1, 1, 1, false, "A8L8U8V8"}}},
      {'v408', {{1, 1, 1, false, "U8Y8V8a8"}}},
      {'v308', {{1, 1, 1, false, "V8Y8U8"}}},
      {'v410', {{1, 1, 4, true, "-2U10Y10V10"}}},
      {'v216', {{2, 1, 2, true, "U16Y16V16Y16"}}},
      {'v210', {{6, 1, 4, true, "U10Y10V10-2Y10U10Y10-2V10Y10U10-2Y10V10Y10-2"}}},
      {'y420', {{1, 1, 1, false, "Y8"}, {2, 2, 1, false, "U8"}, {2, 2, 1, false, "V8"}}}};
  return all;
}

const PlainFormat& find(OSType format) {
  // The format must be one of the table's; there is no result for others.
  return *std::find_if(formats().begin(), formats().end(),
                       [&](const PlainFormat& each) { return each.format == format; });
}

struct Shares {
  double red, blue;
};
// The parts of red and blue in the brightness. Green has the rest, so the three add up to 1.
Shares sharesOf(bool is709) { return is709 ? Shares{0.2126, 0.0722} : Shares{0.299, 0.114}; }

// Fractions of the whole scale, so they hold for any number of bits: black is 16 of 256 with 8
// bits and 64 of 1024 with 10.
constexpr double black = 16 / 256.0, brightness = 219 / 256.0, colors = 224 / 256.0;

}  // namespace

// These weights stay the same even if the buffer's matrix is the 709 one.
double greyOf(const Pixel& pixel) { return 0.299 * pixel.r + 0.587 * pixel.g + 0.114 * pixel.b; }

std::vector<OSType> plainFormats() {
  std::vector<OSType> all;
  for (const PlainFormat& each : formats()) all.push_back(each.format);
  return all;
}

std::string nameOf(OSType format) {
  // Codes of four letters have their first letter in the highest byte, so that byte must come
  // first in memory to read them as text.
  const Big<OSType> stored = format;
  return format < 100 ? std::to_string(format) : std::string(reinterpret_cast<const char*>(&stored), 4);
}

PlainImage::PlainImage(OSType format, int width, int height) : format_(find(format)) {
  EXPECT_NE(KMGetPixelSize(format), 0);  // some are described to the system only when somebody asks
  EXPECT_EQ(VIPixelBufferCreate(nullptr, width, height, format, nullptr, buffer_.out()), noErr)
      << nameOf(format);
  findSamples();
}

// Works on the caller's buffer itself, not on a copy, so `set` changes the pixels that the caller
// sees.
PlainImage::PlainImage(VIPixelBufferRef buffer)
    : format_(find(VIPixelBufferGetPixelFormatType(buffer))),
      buffer_(Owned<VIPixelBufferRef>::retained(buffer)) {
  findSamples();
}

void PlainImage::findSamples() {
  for (std::size_t plane = 0; plane < format_.planes.size(); ++plane) {
    int bit = 0;
    // strtol stops at the next letter, which is where the next part begins. "R5G6B5" gives R at
    // bit 0, G at 5, B at 11 and a block of 16 bits. Unused bits are recorded too, under '-', and
    // move the position on.
    for (const char* at = format_.planes[plane].bits; *at;) {
      const char part = *at++;
      char* end = nullptr;
      const int bits = static_cast<int>(std::strtol(at, &end, 10));
      samples_[static_cast<std::size_t>(part)].push_back({plane, bit, bits});
      bit += bits;
      at = end;
    }
    blockBits_.push_back(bit);
  }
}

bool PlainImage::is709() const {
  const MRTypeRef matrix = VIBufferGetAttachment(buffer_, kVIImageBufferYCbCrMatrixKey, nullptr);
  // Without a matrix attached, the older weights apply.
  return matrix && MREqual(matrix, kVIImageBufferYCbCrMatrix_ITU_R_709_2);
}

PlainImage::Place PlainImage::placeOf(char part, int x, int y) const {
  // The format must have this part, since the first sample tells the plane. Callers ask `hasPart`
  // before.
  const std::vector<Sample>& samples = samples_[static_cast<std::size_t>(part)];
  const std::size_t index = samples[0].plane;
  const PlainPlane& plane = format_.planes[index];
  // Picks the sample for a pixel within its block: 'v210' has three U for six pixels, so x = 4
  // takes number 4 * 3 / 6 = 2, the last.
  const Sample& sample = samples[static_cast<std::size_t>(x % plane.pixels) * samples.size() /
                                 static_cast<std::size_t>(plane.pixels)];
  const bool isPlanar = VIPixelBufferIsPlanar(buffer_);
  void* const base =
      isPlanar ? VIPixelBufferGetBaseAddressOfPlane(buffer_, index) : VIPixelBufferGetBaseAddress(buffer_);
  const std::size_t rowBytes =
      isPlanar ? VIPixelBufferGetBytesPerRowOfPlane(buffer_, index) : VIPixelBufferGetBytesPerRow(buffer_);
  // A sample must not cross the end of a word, because one word is all that is read or written for
  // it.
  const int wordBits = 8 * plane.wordBytes, first = sample.bit % wordBits;
  // Whole blocks first, then words within the block. For U at x = 10 in 'v210', that is one block
  // of 16 bytes and, for bit 84, two words of 4: byte 24 of the row, with shift 84 % 32 = 20.
  // Where bits count from the highest, the shift is what remains below the sample: 16 - 5 - 6 = 5
  // for G in 'B565'.
  return {static_cast<std::uint8_t*>(base) + static_cast<std::size_t>(y / plane.rows) * rowBytes +
              x / plane.pixels * blockBits_[index] / 8 + sample.bit / wordBits * plane.wordBytes,
          plane.wordBytes, plane.isLittle ? first : wordBits - first - sample.bits, sample.bits,
          plane.isLittle};
}

std::uint32_t PlainImage::read(char part, int x, int y) const {
  const Place place = placeOf(part, x, y);
  std::uint32_t word = 0;
  for (int i = 0; i < place.wordBytes; ++i) word |= std::uint32_t{place.word[i]} << place.byteShift(i);
  return word >> place.shift & place.mask();
}

void PlainImage::write(char part, int x, int y, double value) const {
  const Place place = placeOf(part, x, y);
  // Rounds to the nearest number and limits it to what the bits can hold, so a value out of range
  // cannot spill into the neighbouring samples.
  const auto number = static_cast<std::uint32_t>(std::lround(std::clamp(value, 0.0, double(place.mask()))))
                      << place.shift;
  const std::uint32_t others = ~(place.mask() << place.shift);
  for (int i = 0; i < place.wordBytes; ++i) {
    const int shift = place.byteShift(i);
    // Only the sample's own bits change; the other parts of the word keep theirs, so the order in
    // which parts are written does not matter.
    place.word[i] = static_cast<std::uint8_t>((place.word[i] & others >> shift) | number >> shift);
  }
}

double PlainImage::colorAt(char part, int x, int y) const {
  // Full range: the largest number is 255, so 31 of 5 bits gives 255.
  return read(part, x, y) * 255.0 / placeOf(part, x, y).mask();
}
double PlainImage::videoAt(char part, int x, int y) const {
  // Video levels scale by powers of two, hence the 1 added: 16 of 8 bits and 64 of 10 are both
  // 0.0625.
  return read(part, x, y) / (placeOf(part, x, y).mask() + 1.0);
}

std::array<double, 3> PlainImage::values(int x, int y) const {
  if (hasPart('K')) return {colorAt('K', x, y), colorAt('K', x, y), colorAt('K', x, y)};
  if (hasPart('R')) return {colorAt('R', x, y), colorAt('G', x, y), colorAt('B', x, y)};
  // 'L' starts at 0 and is raised to where 'Y' starts, so that formats of both kinds can be
  // compared.
  const double luma = hasPart('L') ? videoAt('L', x, y) + black : videoAt('Y', x, y);
  const auto color = [&](char middle, char signedOne) {
    if (hasPart(middle)) return videoAt(middle, x, y);
    const double value = videoAt(signedOne, x, y);
    // Signed numbers are read as unsigned ones: 250 stands for -6 and becomes 122 of 256, six
    // below the middle.
    return value < 0.5 ? value + 0.5 : value - 0.5;
  };
  return {luma * 256, color('U', 'u') * 256, color('V', 'v') * 256};
}

double PlainImage::step() const {
  // The distance between two neighbouring numbers on the scale of `values`. With 5 bits it is 255
  // / 31, about 8.2; video with 10 bits has 256 / 1024 = 0.25. Red stands for the other colours,
  // though green has one bit more in some formats.
  if (!isVideo()) return 255.0 / placeOf(hasPart('K') ? 'K' : 'R', 0, 0).mask();
  return 256 / (placeOf(hasPart('L') ? 'L' : 'Y', 0, 0).mask() + 1.0);
}

Pixel PlainImage::at(int x, int y) const {
  const double alpha = hasPart('A')   ? colorAt('A', x, y)
                       : hasPart('a') ? (videoAt('a', x, y) - black) / brightness * 255
                                      : 255;
  if (hasPart('R')) return {alpha, colorAt('R', x, y), colorAt('G', x, y), colorAt('B', x, y)};
  if (hasPart('K')) return {alpha, colorAt('K', x, y), colorAt('K', x, y), colorAt('K', x, y)};
  const double luma = (hasPart('L') ? videoAt('L', x, y) : videoAt('Y', x, y) - black) / brightness;
  const auto color = [&](char middle, char signedOne) {
    const double value = hasPart(middle) ? videoAt(middle, x, y) : videoAt(signedOne, x, y) + 0.5;
    // Taking off the whole part wraps signed values around: 250 / 256 + 0.5 is 1.477, which leaves
    // 0.477, just below the middle. The full range of 16 to 240 then becomes -0.5 to 0.5.
    return (value - std::floor(value) - 0.5) / colors;
  };
  const Shares shares = sharesOf(is709());
  // Undoes the differences to brightness that `set` stores. Green is what red and blue leave of
  // the brightness, so it needs both before they are limited.
  const double r = luma + 2 * (1 - shares.red) * color('V', 'v'),
               b = luma + 2 * (1 - shares.blue) * color('U', 'u'),
               g = (luma - shares.red * r - shares.blue * b) / (1 - shares.red - shares.blue);
  const auto limited = [](double value) { return std::clamp(value * 255, 0.0, 255.0); };
  return {alpha, limited(r), limited(g), limited(b)};
}

// Samples that several pixels share are overwritten by each of them, so the last pixel set decides
// their colour.
void PlainImage::set(int x, int y, const Pixel& pixel) const {
  const Shares shares = sharesOf(is709());
  const double r = pixel.r / 255, g = pixel.g / 255, b = pixel.b / 255, a = pixel.a / 255;
  const double luma = shares.red * r + (1 - shares.red - shares.blue) * g + shares.blue * b;
  // Pure blue with the older weights has a brightness of 0.114, so this is 0.5 + 0.886 / 2 / 0.886
  // * 0.875 = 0.9375, or 240 of 256.
  const double blue = 0.5 + (b - luma) / 2 / (1 - shares.blue) * colors,
               red = 0.5 + (r - luma) / 2 / (1 - shares.red) * colors;
  // Moves the middle to 0 and what lies below it to the upper half, as signed numbers are stored.
  const auto behind = [](double value) { return value < 0.5 ? value + 0.5 : value - 0.5; };
  const struct {
    char part;
    double value;
    bool isVideo;
  } parts[] = {{'A', a, false},
               {'R', r, false},
               {'G', g, false},
               {'B', b, false},
               {'K', greyOf(pixel) / 255, false},
               {'a', black + a * brightness, true},
               {'Y', black + luma * brightness, true},
               {'L', luma * brightness, true},
               {'U', blue, true},
               {'V', red, true},
               {'u', behind(blue), true},
               {'v', behind(red), true}};
  for (const auto& [part, value, isVideo] : parts) {
    // The scale must match `colorAt` or `videoAt`, or pixels would not read back as they were set.
    // With 8 bits, white is 235 for 'Y' but 255 for 'R'.
    if (hasPart(part)) write(part, x, y, value * (placeOf(part, x, y).mask() + (isVideo ? 1.0 : 0.0)));
  }
}

void PlainImage::fill(const std::function<Pixel(int, int)>& color) const {
  // Goes row by row, so in 'y420' the lower right pixel of each full block of four gives the block
  // its colour.
  for (int y = 0; y < height(); ++y) {
    for (int x = 0; x < width(); ++x) set(x, y, color(x, y));
  }
}

// A matrix has to be attached before the pixels are set. Afterwards it leaves the bytes alone but
// changes the colours that `at` makes of them.
void PlainImage::attach(MRStringRef key, MRTypeRef value) const {
  VIBufferSetAttachment(buffer_, key, value, kVIAttachmentModeShouldPropagate);
}
void PlainImage::attach(MRStringRef key, double number) const { attach(key, newNumber(number)); }

void PlainImage::setAperture(const std::array<int, 4>& sides) const {
  // In the order of `sides`: width, height, then the horizontal and vertical offsets.
  const MRStringRef keys[] = {kVIImageBufferCleanApertureWidthKey, kVIImageBufferCleanApertureHeightKey,
                              kVIImageBufferCleanApertureHorizontalOffsetKey,
                              kVIImageBufferCleanApertureVerticalOffsetKey};
  const Owned<MRMutableDictionaryRef> aperture(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (std::size_t i = 0; i < sides.size(); ++i) {
    MRDictionaryAddValue(aperture, keys[i], newNumber(std::int32_t{sides[i]}));
  }
  attach(kVIImageBufferCleanApertureKey, aperture);
}
