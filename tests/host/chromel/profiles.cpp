/*
 * Makes a display profile from a dictionary of gammas and colour coordinates, then reads the
 * finished bytes to check the colours in them. describe() takes red's x from the caller, so one
 * helper yields both a description that is refused and one that is accepted. The profile is
 * updated before its handle is read. The red, green and blue colours are then summed by component
 * and compared with the connection space's white.
 */
#include <gtest/gtest.h>

#include <map>

#include "host/chromel.h"
#include "host/memory.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"

namespace {

Owned<MRMutableDictionaryRef> describe(double redX) {
  Owned<MRMutableDictionaryRef> display(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  MRDictionarySetValue(display, MRLiteral("profileType"), MRLiteral("displayRGB"));
  MRDictionarySetValue(display, MRLiteral("description"), MRLiteral("Test"));
  const std::map<const char*, double> numbers = {
      {"gammaR", 2.2},     {"gammaG", 2.2},        {"gammaB", 1.8},      {"phosphorRx", redX},
      {"phosphorRy", .33}, {"phosphorGx", .3},     {"phosphorGy", .6},   {"phosphorBx", .15},
      {"phosphorBy", .06}, {"whitePointx", .3127}, {"whitePointy", .329}};
  for (const auto& [key, value] : numbers) {
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberFloat64, &value));
    MRDictionarySetValue(display, MRStringMakeConstant(key), number);
  }
  return display;
}

}  // namespace

TEST(Profiles, AddUpToWhite) {
  const OwnedHandle bytes(QRMemNewHandle(0));
  CMProfileRef profile;
  ASSERT_EQ(CMNewProfile(&profile, bytes), noErr);
  // The refused description must leave the profile usable, since the next call fills the same one.
  EXPECT_EQ(CMMakeProfile(profile, describe(0)), paramErr);
  ASSERT_EQ(CMMakeProfile(profile, describe(.64)), noErr);
  ASSERT_EQ(CMUpdateProfile(profile), noErr);
  CMCloseProfile(profile);

  struct Tag {
    Big<OSType> type;
    Big<std::uint32_t> offset, size;
  };
  const char* start = *Handle{bytes};
  // The tag table follows the header and a four-byte count of its entries.
  const auto* tags = reinterpret_cast<const Tag*>(start + sizeof(CMProfileHeader) + 4);
  double sum[3] = {};
  for (int i = 0; i < 9; ++i) {
    ASSERT_LE(tags[i].offset + tags[i].size, static_cast<std::uint32_t>(QRMemGetHandleSize(bytes)));
    const OSType type = tags[i].type;
    if (type != 'rXYZ' && type != 'gXYZ' && type != 'bXYZ') continue;
    // The numbers follow a four-byte type and four reserved bytes. They are 16.16 fixed point:
    // 63190 / 65536 is 0.9642.
    const auto* color = reinterpret_cast<const Big<Fixed>*>(start + tags[i].offset + 8);
    for (int j = 0; j < 3; ++j) sum[j] += color[j] / 65536.0;
    // The published value of this red in the connection space.
    if (type != 'rXYZ') continue;
    EXPECT_NEAR(color[0] / 65536.0, 0.4361, 0.001);
  }
  EXPECT_NEAR(sum[0], 0.9642, 0.0001);
  EXPECT_NEAR(sum[1], 1, 0.0001);
  EXPECT_NEAR(sum[2], 0.8249, 0.0001);
}
