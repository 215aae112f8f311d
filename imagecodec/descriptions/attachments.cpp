// Facts about images in the form of attachments of pixel buffers.
#include "imagecodec/attachments.h"

#include <initializer_list>
#include <numeric>

#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/vistrel.h"

namespace {

// One entry for createDictionary. A single T for the whole list lets one number kind fit all its
// values.
template <typename T>
struct KeyedNumber {
  MRStringRef key;
  T value;
};

// The kind has to match T, because MRNumberCreate reads the value through an untyped pointer:
// kMRNumberFloat64 goes with double and kMRNumberSInt64 with std::int64_t. The caller owns the
// result.
template <typename T>
MRDictionaryRef createDictionary(MRNumberKind kind, std::initializer_list<KeyedNumber<T>> numbers) {
  Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!dictionary) return nullptr;
  for (const auto& [key, value] : numbers) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kind, &value));
    // One number that cannot be made gives up the whole dictionary, so callers get either all the
    // entries or nullptr.
    if (!number) return nullptr;
    MRDictionaryAddValue(dictionary, key, number);
  }
  return dictionary.give();
}

}  // namespace

MRDictionaryRef icmCreateCleanApertureDictionaryFromStruct(const CleanAperture& aperture,
                                                           double horizontalScale, double verticalScale) {
  // The denominators are divided by below, so none may be 0. A width or height of 0 is refused as
  // well, but an offset numerator of 0 is valid and gives an offset of 0.
  const bool isSound = aperture.widthNumerator && aperture.widthDenominator && aperture.heightNumerator &&
                       aperture.heightDenominator && aperture.horizontalDenominator &&
                       aperture.verticalDenominator && horizontalScale != 0 && verticalScale != 0;
  if (!isSound) return nullptr;
  // Works in double, so fractions survive: a scale of 0.5 with 1401/2 gives 350.25. Each offset is
  // scaled by the same factor as the size along its axis.
  const auto scaled = [](double scale, double numerator, double denominator) {
    return scale * numerator / denominator;
  };
  return createDictionary<double>(
      kMRNumberFloat64,
      {{kVIImageBufferCleanApertureWidthKey,
        scaled(horizontalScale, aperture.widthNumerator, aperture.widthDenominator)},
       {kVIImageBufferCleanApertureHeightKey,
        scaled(verticalScale, aperture.heightNumerator, aperture.heightDenominator)},
       {kVIImageBufferCleanApertureHorizontalOffsetKey,
        scaled(horizontalScale, aperture.horizontalNumerator, aperture.horizontalDenominator)},
       {kVIImageBufferCleanApertureVerticalOffsetKey,
        scaled(verticalScale, aperture.verticalNumerator, aperture.verticalDenominator)}});
}

MRDictionaryRef icmCreatePixelAspectRatioDictionaryFromStruct(const PixelAspectRatio& ratio,
                                                              std::int64_t horizontalMultiplier,
                                                              std::int64_t verticalMultiplier) {
  std::int64_t horizontal = 0, vertical = 0;
  // The spacings are widened to 64 bits before they are multiplied, and a product that still
  // overflows gives nullptr instead of a wrapped ratio. Products of 0 are refused too, so the
  // divisor below cannot be 0.
  if (__builtin_mul_overflow(std::int64_t{ratio.horizontalSpacing}, horizontalMultiplier, &horizontal) ||
      __builtin_mul_overflow(std::int64_t{ratio.verticalSpacing}, verticalMultiplier, &vertical) ||
      horizontal == 0 || vertical == 0) {
    return nullptr;
  }
  // Brings the ratio to lowest terms: 10:11 with multipliers 2 and 4 becomes 20:44, the divisor is
  // 4, and 5:11 is stored.
  const std::int64_t divisor = std::gcd(horizontal, vertical);
  return createDictionary<std::int64_t>(
      kMRNumberSInt64, {{kVIImageBufferPixelAspectRatioHorizontalSpacingKey, horizontal / divisor},
                        {kVIImageBufferPixelAspectRatioVerticalSpacingKey, vertical / divisor}});
}

void icmCreateFieldCountNumberAndDetailStringFromStruct(const FieldInformation& fields, MRNumberRef* count,
                                                        MRStringRef* detail) {
  *count = nullptr;
  *detail = nullptr;
  // A count of 0 leaves both results null, which tells the caller that nothing is known about
  // fields.
  if (fields.count == 0) return;
  *count = MRNumberCreate(nullptr, kMRNumberSInt8, &fields.count);
  // A single field has no order, so only the number is given.
  if (fields.count == 1) return;
  // Other detail codes match neither list and leave the string null, although the count is still
  // given.
  const bool isEarly = fields.detail == 1 || fields.detail == 9;
  const bool isLate = fields.detail == 6 || fields.detail == 14;
  // Retained so that the caller can release the string just like the number it gets beside it.
  if (isEarly) *detail = MRRetain(kVIImageBufferFieldDetailSpatialFirstLineEarly);
  if (isLate) *detail = MRRetain(kVIImageBufferFieldDetailSpatialFirstLineLate);
}

// The string returned is a constant that is not retained here, so the caller must not release it.
// A code outside the list gives nullptr.
MRStringRef icmConvertChromaLocationKM2VI(std::uint8_t code) {
  switch (code) {
    case 0:
      return kVIImageBufferChromaLocation_Left;
    case 1:
      return kVIImageBufferChromaLocation_Center;
    case 2:
      return kVIImageBufferChromaLocation_TopLeft;
    case 3:
      return kVIImageBufferChromaLocation_Top;
    case 4:
      return kVIImageBufferChromaLocation_BottomLeft;
    case 5:
      return kVIImageBufferChromaLocation_Bottom;
    case 255:
      return kVIImageBufferChromaLocation_DV420;
    default:
      return nullptr;
  }
}
