/*
 * Turns image description structures into the dictionaries, numbers and strings that image buffers
 * carry as attachments. Geometry is scaled on the way, and input that has no sensible result gives
 * null. Field information yields up to two separate objects, a count and a detail.
 */
#include "imagecodec/attachments.h"

#include <gtest/gtest.h>

#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/vistrel.h"

namespace {

double numberIn(MRDictionaryRef dictionary, MRStringRef key) {
  // No test here expects -1, so a read that writes nothing fails the comparison.
  double value = -1;
  MRNumberGetValue(static_cast<MRNumberRef>(MRDictionaryGetValue(dictionary, key)), kMRNumberFloat64, &value);
  return value;
}

}  // namespace

TEST(Attachments, ScaleTheGeometry) {
  // Each measure is a numerator with its denominator. The width is 704/2 = 352, halved to 176; the
  // height 480/1 doubles to 960; the horizontal offset -3/2 is halved to -0.75.
  const CleanAperture aperture{704u, 2u, 480u, 1u, -3, 2u, 0, 1u};
  const Owned<MRDictionaryRef> clean(icmCreateCleanApertureDictionaryFromStruct(aperture, 0.5, 2));
  EXPECT_EQ(numberIn(clean, kVIImageBufferCleanApertureWidthKey), 176);
  EXPECT_EQ(numberIn(clean, kVIImageBufferCleanApertureHeightKey), 960);
  EXPECT_EQ(numberIn(clean, kVIImageBufferCleanApertureHorizontalOffsetKey), -0.75);
  EXPECT_EQ(icmCreateCleanApertureDictionaryFromStruct(aperture, 0, 1), nullptr);

  // 10:11 scaled by 3:6 is 30:66, which comes out in lowest terms as 5:11.
  const Owned<MRDictionaryRef> ratio(icmCreatePixelAspectRatioDictionaryFromStruct({10u, 11u}, 3, 6));
  EXPECT_EQ(numberIn(ratio, kVIImageBufferPixelAspectRatioHorizontalSpacingKey), 5);
  EXPECT_EQ(numberIn(ratio, kVIImageBufferPixelAspectRatioVerticalSpacingKey), 11);
  EXPECT_EQ(icmCreatePixelAspectRatioDictionaryFromStruct({10u, 0u}, 1, 1), nullptr);
}

TEST(Attachments, TellTheOrderOfFields) {
  // No fields give neither object, and one field gives only the count. With two fields the detail
  // depends on the second number, and one without a matching string leaves the detail null.
  const struct {
    FieldInformation fields;
    bool hasCount;
    MRStringRef detail;
  } cases[] = {{{0, 9}, false, nullptr},
               {{1, 9}, true, nullptr},
               {{2, 9}, true, kVIImageBufferFieldDetailSpatialFirstLineEarly},
               {{2, 6}, true, kVIImageBufferFieldDetailSpatialFirstLineLate},
               {{2, 2}, true, nullptr}};
  for (const auto& each : cases) {
    Owned<MRNumberRef> count;
    Owned<MRStringRef> detail;
    icmCreateFieldCountNumberAndDetailStringFromStruct(each.fields, count.out(), detail.out());
    EXPECT_EQ(count.get() != nullptr, each.hasCount);
    // Compares pointers, so the constant itself has to come back and not an equal string.
    EXPECT_EQ(detail.get(), each.detail);
  }
}
