/*
 * Recognises the gamma level that stands for BT.709 and builds lookup tables that raise pixel
 * values to the power of source gamma over destination gamma. `update` fills the 8-bit table and
 * empties the 16-bit one, which `wide` builds again on request from the gammas and format that
 * `update` stored, so `update` has to come first.
 */
#include "imagesession/transfer/gamma.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "host/pixel_formats.h"
#include "kinemo/pixel_transfers.h"

namespace {

constexpr Fixed gamma709 = 145636, usualGamma = 144179;  // 2.2222 and 2.2
// One step of a Fixed, 1/65536, rounded up a little so that a difference of exactly one step still
// passes `<=`.
constexpr double lastPlace = 1.525879e-05;

struct Range {
  int low, high, most;
};
Range rangeOf(OSType code) {
  const PixelFormat* const format = findPixelFormat(code);
  if (!format || format->kind != PixelKind::video) return {0, 255, 255};
  // White lies at 219 or 235; `most` caps what may remain above it.
  return format->parts[1].range == PixelRange::fromZero ? Range{0, 219, 239} : Range{16, 235, 255};
}

}  // namespace

// Widened to 64 bits because the subtraction could overflow for a very negative level.
bool icmGammaLevelHas709YCbCrMatrix(Fixed gamma) { return std::abs(std::int64_t{gamma} - gamma709) <= 1; }
Fixed icmGammaLevelIgnoringYCbCrMatrix(Fixed gamma) {
  return icmGammaLevelHas709YCbCrMatrix(gamma) ? usualGamma : gamma;
}

bool icmGammaLevelHas709YCbCrMatrixDouble(double gamma) {
  return std::abs(gamma - gamma709 / 65536.0) <= lastPlace;
}
double icmGammaLevelIgnoringYCbCrMatrixDouble(double gamma) {
  return icmGammaLevelHas709YCbCrMatrixDouble(gamma) ? usualGamma / 65536.0 : gamma;
}

void GammaTable::update(double source, double destination, OSType format) {
  if (source == source_ && destination == destination_ && format == format_) return;
  source_ = source;
  destination_ = destination;
  format_ = format;
  // An unknown gamma or a difference below 0.01 leaves the table without correction, but it is
  // still filled, with values capped at `most`.
  isActive_ = source > 0 && destination > 0 && std::abs(source - destination) >= 0.01;
  const auto [low, high, most] = rangeOf(format);
  const double range = high - low;
  for (int i = 0; i < 256; ++i) {
    // `max` keeps the base of `pow` from being negative, and 0.5 makes the later truncation round.
    // From 1.8 to 2.2 with levels 16 to 235, 125 becomes 16 + 219 * (109 / 219)^0.818 = 139.7,
    // stored as 140.
    const double corrected = low + range * std::pow(std::max(i - low, 0) / range, source / destination) + 0.5;
    const int value = isActive_ && i >= low && i < high ? static_cast<int>(corrected) : std::min(i, most);
    values_[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(value);
  }
  wide_.clear();
}

const std::uint16_t* GammaTable::wide() {
  if (!wide_.empty()) return wide_.data();
  wide_.resize(65536);
  const bool isVideo = isVideoFormat(format_);
  const double low = isVideo ? 16 * 256 : 0, high = isVideo ? 235 * 256 : 65535,
               exponent = source_ / destination_;
  for (std::size_t i = 0; i < wide_.size(); ++i) {
    const auto value = static_cast<double>(i);
    // The ends and what lies beyond them map to themselves, so black and white stay put.
    const bool isWithin = value > low && value < high;
    const double corrected =
        isWithin ? low + (high - low) * std::pow((value - low) / (high - low), exponent) : value;
    wide_[i] = static_cast<std::uint16_t>(std::lround(corrected));
  }
  return wide_.data();
}
