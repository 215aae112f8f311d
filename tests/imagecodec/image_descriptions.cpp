/*
 * Checks the two calls that write a whole image description: one from a compressor's data, one for
 * an effect.
 */
#include "imagecodec/image_descriptions.h"

#include <gtest/gtest.h>

#include <cstring>

#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

TEST(ImageDescriptions, AreFilledInForCompressors) {
  const TestDescription description;
  // Gives the description an extension beforehand. The 86 bytes expected later show that filling
  // it in drops what was there.
  SetImageDescriptionGammaLevel(description, 0x20000);
  CodecInfo info{};
  std::memcpy(info.typeName, "\5Photo", 6);
  info.vendor = 'test';
  info.version = 2;
  const CompressedFormat format{'jpeg', 0x100, 0x200, 40};
  ASSERT_EQ(FillImageDescriptor(format, info, 320, 240, 72 << 16, 72 << 16, description), noErr);
  // Codec and size, then from the version on: the stored form.
  const unsigned char expected[86] = {0, 0, 0, 86, 'j', 'p', 'e', 'g', 0,   0,   0,   0,   0,   0,
                                      0, 0, 0, 2,  0,   0,   't', 'e', 's', 't', 0,   0,   1,   0,
                                      0, 0, 2, 0,  1,   64,  0,   240, 0,   72,  0,   0,   0,   72,
                                      0, 0, 0, 0,  0,   0,   0,   1,   5,   'P', 'h', 'o', 't', 'o'};
  EXPECT_EQ(description.size(), 86);
  // Stops after the name's last letter, at 50 + 6 = 56, as the rest of the 32-byte name field is
  // not compared. Depth and colour table ID lie behind it and are checked by themselves.
  EXPECT_EQ(std::memcmp(description.bytes(), expected, 56), 0);
  EXPECT_EQ(description->depth, 40);
  EXPECT_EQ(description->colorTableID, -1);
}

TEST(ImageDescriptions, AreMadeForEffects) {
  OwnedHandle made;
  // The owner's slot is passed under another type, so the new description is released with it.
  const auto out = reinterpret_cast<ImageDescriptionHandle*>(made.out());
  ASSERT_EQ(MakeImageDescriptionForEffect('fire', out), noErr);
  EXPECT_EQ(+(**out)->codec, OSType{'fire'});
  EXPECT_EQ((**out)->hRes, 72 << 16);
  OwnedHandle marker;
  ASSERT_EQ(GetImageDescriptionExtension(*out, marker.out(), 'idfm', 1), noErr);
  EXPECT_EQ(std::memcmp(*Handle{marker}, "fxat", 4), 0);
}
