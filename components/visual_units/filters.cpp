// Units that change each image by itself: its colours ('vadj'), or its two fields ('dint').
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>

#include "host/big.h"
#include "host/errors.h"
#include "host/fixed.h"
#include "images.h"
#include "kinds.h"
#include "kinemo/errors.h"
#include "properties.h"

namespace {

// Gives the images of the first input to change() and keeps the last pair, so that the same input
// image asked for again gets the same result. hasChanged_ overrides that after a new setting or
// connection: hasNewImage() then says yes, and makeImage() works anew. AdjustmentUnit puts colours
// through one matrix, and FieldUnit averages lines. Both let prepare() supply readable pixels and
// a target, and hand the image on untouched where there is nothing to do.
class Filter : public Unit {
 public:
  using Unit::Unit;

  bool hasNewImage(const VITimeStamp* time) override {
    {
      const Lock lock(mutex_);
      if (hasChanged_) return true;
    }
    const Owned<KMVisualContext> input = firstInput();
    return input && KMVisualContextIsNewImageAvailable(input, time);
  }

  OSErr makeImage(const VITimeStamp* time, Image* image) override {
    const Owned<KMVisualContext> input = firstInput();
    if (!input) return noErr;
    Image from;
    if (const OSErr error = KMVisualContextCopyImageForTime(input, nullptr, time, from.out())) return error;
    {
      const Lock lock(mutex_);
      // An image that is asked for again is not made again.
      if (!std::exchange(hasChanged_, false) && from && from == lastFrom_) {
        *image = last_;
        return noErr;
      }
    }
    if (KMIsNullPixelBuffer(from)) {
      *image = from;
    } else if (const OSErr error = change(from, image)) {
      return error;
    }
    Image last = *image;
    const Lock lock(mutex_);
    // Swapped, not assigned: the earlier images leave with the locals, after the lock is gone.
    std::swap(lastFrom_, from);
    std::swap(last_, last);
    return noErr;
  }

 protected:
  virtual OSErr change(VIPixelBufferRef from, Image* image) = 0;

  // A setting is another one now.
  void settingChanged() {
    bool wasSeen = false;
    {
      const Lock lock(mutex_);
      hasChanged_ = true;
      // Before a first image has been made there is nothing to replace, so nobody is told. The
      // telling itself waits until the lock is let go.
      wasSeen = last_;
    }
    if (wasSeen) tellOfImage(nullptr);
  }

 private:
  void wasConnected() override {
    const Lock lock(mutex_);
    hasChanged_ = true;
  }

  bool hasChanged_ GUARDED_BY(mutex_) = false;
  Image lastFrom_ GUARDED_BY(mutex_), last_ GUARDED_BY(mutex_);
};

// The pixels of an image that can be read here, and another image for what they become.
OSErr prepare(ImageMaker* maker, VIPixelBufferRef from, Image* pixels, Image* image) {
  OSErr error = noErr;
  // Deep images are read in place, others are converted first. The target's depth follows that of
  // `from`, so callers can pick the number type for both by looking at the target.
  if (isDeep(from)) {
    *pixels = Image::retained(from);
  } else {
    error = maker->convert(from, pixels);
  }
  if (error == noErr) {
    error = maker->make(VIPixelBufferGetWidth(from), VIPixelBufferGetHeight(from), image,
                        isDeep(from) ? 'b64a' : 32);
  }
  if (error == noErr) copyAttachments(from, *image);
  return error;
}

// --- Colours

// Red, green and blue of the result, each as shares of the three and an offset.
using ColorMatrix = std::array<std::array<float, 4>, 3>;

// The result does `first` and then `then`. Column 3 carries the offsets along: an offset of 10,
// followed by a factor of 2 and an offset of 5, gives 25.
ColorMatrix concatenate(const ColorMatrix& first, const ColorMatrix& then) {
  ColorMatrix all{};
  for (std::size_t row = 0; row < 3; ++row) {
    all[row][3] = then[row][3];
    for (std::size_t i = 0; i < 3; ++i) {
      for (std::size_t column = 0; column < 4; ++column) all[row][column] += then[row][i] * first[i][column];
    }
  }
  return all;
}

struct Adjustment {
  float brightness = 0, contrast = 1, saturation = 1, hue = 0;
  bool operator==(const Adjustment&) const = default;

  ColorMatrix matrix() const {
    constexpr float red = 0.299F, green = 0.587F, blue = 0.114F;
    // Turns the colours round the greys.
    const double angle = hue * 3.14159265358979;
    // A hue of 1 is half a turn. The rows of the turn sum to 1, as c and three times `third` do,
    // so a grey stays as it is. 0.57735027 is one over the root of 3, the share of each colour in
    // a grey axis of length 1.
    const auto c = static_cast<float>(cosineOf(angle)), s = static_cast<float>(sineOf(angle));
    const float third = (1 - c) / 3, root = s * 0.57735027F;
    const ColorMatrix turned{{{c + third, third - root, third + root, 0},
                              {third + root, c + third, third - root, 0},
                              {third - root, third + root, c + third, 0}}};
    // The three weights sum to 1: at saturation 0 the rows all give the same grey, and at 1 the
    // colours are unchanged.
    const float grey = 1 - saturation;
    const ColorMatrix saturated{{{grey * red + saturation, grey * green, grey * blue, 0},
                                 {grey * red, grey * green + saturation, grey * blue, 0},
                                 {grey * red, grey * green, grey * blue + saturation, 0}}};
    // Contrast stretches about the middle, 127.5: at contrast 2 the offset is -127.5, so 100
    // becomes 72.5 and 127.5 stays. Offsets are meant for values up to 255, and adjust() scales
    // them for 16 bits.
    const float offset = 127.5F * (1 - contrast) + 255 * brightness;
    const ColorMatrix stretched{
        {{contrast, 0, 0, offset}, {0, contrast, 0, offset}, {0, 0, contrast, offset}}};
    return concatenate(concatenate(turned, saturated), stretched);
  }
};

class AdjustmentUnit : public Filter {
 public:
  using Filter::Filter;

  OSErr setProperty(OSType propertyClass, OSType property, std::uint32_t size, const void* value) override {
    if (isHint(propertyClass, property)) return size == 1 ? noErr : OSErr{bufferTooSmall};
    float Adjustment::*const field = propertyClass == 'visu' ? fieldOf(property) : nullptr;
    if (!field) return noSuchProperty;
    if (size != sizeof(float)) return bufferTooSmall;
    float number = 0;
    std::memcpy(&number, value, sizeof number);
    // NaN would never equal the stored number below, and adjust() could not turn it into an
    // integer.
    if (!std::isfinite(number)) return paramErr;
    {
      const Lock lock(mutex_);
      if (std::exchange(settings_.*field, number) == number) return noErr;
    }
    settingChanged();
    return noErr;
  }

 private:
  static float Adjustment::*fieldOf(OSType property) {
    switch (property) {
      case 'vbrt':
        return &Adjustment::brightness;
      case 'vcon':
        return &Adjustment::contrast;
      case 'vsat':
        return &Adjustment::saturation;
      case 'vhue':
        return &Adjustment::hue;
      default:
        return nullptr;
    }
  }

  OSErr change(VIPixelBufferRef from, Image* image) override {
    Adjustment settings;
    {
      const Lock lock(mutex_);
      settings = settings_;
    }
    // At the defaults the matrix would change nothing, so the image itself goes on, without a
    // copy.
    if (settings == Adjustment{}) {
      *image = Image::retained(from);
      return noErr;
    }
    Image pixels;
    if (const OSErr error = prepare(&maker_, from, &pixels, image)) return error;
    (isDeep(*image) ? adjust<Big<std::uint16_t>> : adjust<std::uint8_t>)(settings.matrix(), pixels, *image);
    return noErr;
  }

  template <typename Number>
  static void adjust(const ColorMatrix& matrix, VIPixelBufferRef from, VIPixelBufferRef to) {
    constexpr float most = sizeof(Number) == 1 ? 255 : 65535;
    const auto* row = static_cast<const char*>(VIPixelBufferGetBaseAddress(from));
    auto* changed = static_cast<char*>(VIPixelBufferGetBaseAddress(to));
    const auto count = static_cast<std::size_t>(VIPixelBufferGetWidth(from)) * 4;
    for (std::int32_t y = 0; y < VIPixelBufferGetHeight(from); ++y) {
      const auto* const source = reinterpret_cast<const Number*>(row);
      auto* const target = reinterpret_cast<Number*>(changed);
      for (std::size_t i = 0; i < count; i += 4) {
        const float red = source[i + 1], green = source[i + 2], blue = source[i + 3];
        target[i] = source[i];
        for (std::size_t part = 0; part < 3; ++part) {
          const auto& [r, g, b, offset] = matrix[part];
          const float value = r * red + g * green + b * blue + offset * (most / 255);
          // Adding 0.5 rounds: 72.5 becomes 73. The clamp must come before the cast, as a float
          // out of the integer's range has no defined conversion; 272.5 becomes 255 in 8 bits.
          target[i + 1 + part] = static_cast<std::uint16_t>(std::clamp(value + 0.5F, 0.0F, most));
        }
      }
      row += VIPixelBufferGetBytesPerRow(from);
      changed += VIPixelBufferGetBytesPerRow(to);
    }
  }

  Adjustment settings_ GUARDED_BY(mutex_);
  ImageMaker maker_;
};

// --- Fields

class FieldUnit : public Filter {
 public:
  using Filter::Filter;

  OSErr setProperty(OSType propertyClass, OSType property, std::uint32_t size, const void* value) override {
    if (propertyClass != 'dint' || (property != 'enbl' && property != 'blnd')) return noSuchProperty;
    if (size != 1) return bufferTooSmall;
    bool& setting = property == 'enbl' ? isEnabled_ : mixes_;
    // One byte, of which any value but 0 means on.
    const bool isOn = *static_cast<const char*>(value) != 0;
    {
      const Lock lock(mutex_);
      if (std::exchange(setting, isOn) == isOn) return noErr;
    }
    settingChanged();
    return noErr;
  }

 private:
  // Lines of the second field become means of their neighbours; mixed, each line meets the one below it.
  OSErr change(VIPixelBufferRef from, Image* image) override {
    bool isEnabled = false, mixes = false;
    {
      const Lock lock(mutex_);
      isEnabled = isEnabled_;
      mixes = mixes_;
    }
    const std::int32_t height = VIPixelBufferGetHeight(from);
    // A single line has no neighbour, and row() would reach to before the image.
    if (!isEnabled || height < 2) {
      *image = Image::retained(from);
      return noErr;
    }
    Image pixels;
    if (const OSErr error = prepare(&maker_, from, &pixels, image)) return error;
    (isDeep(*image) ? mixLines<Big<std::uint16_t>> : mixLines<std::uint8_t>)(pixels, *image, mixes);
    return noErr;
  }

  template <typename Number>
  static void mixLines(VIPixelBufferRef from, VIPixelBufferRef to, bool mixes) {
    const std::int32_t height = VIPixelBufferGetHeight(from);
    // Behind the last line comes the one before it.
    const auto row = [&](std::int32_t y) {
      const std::ptrdiff_t line = y < height ? y : height - 2,
                           rowBytes = std::ptrdiff_t(VIPixelBufferGetBytesPerRow(from));
      return reinterpret_cast<const Number*>(static_cast<const char*>(VIPixelBufferGetBaseAddress(from)) +
                                             line * rowBytes);
    };
    const auto count = static_cast<std::size_t>(VIPixelBufferGetWidth(from)) * 4;
    auto* changed = static_cast<char*>(VIPixelBufferGetBaseAddress(to));
    for (std::int32_t y = 0; y < height; ++y, changed += VIPixelBufferGetBytesPerRow(to)) {
      const bool isKept = !mixes && y % 2 == 0;
      // A kept line is averaged with itself, and (2n + 1) / 2 gives n again. row(y - 1) is asked
      // for only at odd y, so it never goes below 0.
      const Number *const a = mixes || isKept ? row(y) : row(y - 1), *const b = isKept ? a : row(y + 1);
      auto* const mixed = reinterpret_cast<Number*>(changed);
      // The target is another image because neighbours are still needed unchanged. The sum is an
      // int, so 16-bit values don't overflow, and halves go up: 10 and 11 give 11.
      for (std::size_t i = 0; i < count; ++i) mixed[i] = static_cast<std::uint16_t>((a[i] + b[i] + 1) / 2);
    }
  }

  // mutex_ covers these as well: setProperty() binds its reference before the lock, but reads and
  // writes through it only after.
  bool isEnabled_ = false, mixes_ = false;
  ImageMaker maker_;
};

}  // namespace

constinit const UnitKind adjustments{'vadj', "Visual Adjustment", makeUnit<AdjustmentUnit>, {}};
constinit const UnitKind fields{'dint', "Visual Fields", makeUnit<FieldUnit>, {}};
