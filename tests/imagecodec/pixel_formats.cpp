/*
 * Checks how pixel formats are looked up, registered by codecs, and chosen between two codecs. The
 * tests add components whose open routine counts itself in codecsOpened, and in one case registers
 * 'test', so a lookup of an unknown format can be seen to open codecs and then to succeed or fail.
 * The counter is not reset here, yet two tests count from zero, so each of them needs a process of
 * its own.
 */
#include "kinemo/pixel_formats.h"

#include <gtest/gtest.h>

#include <cstring>
#include <iterator>

#include "host/grevel/errors.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

namespace {

int codecsOpened = 0;

OSErr registerWhenOpened(Word, ComponentInstance) {
  ++codecsOpened;
  const ICMPixelFormatInfo info{40, 1, {12}, 0x18000};
  return ICMSetPixelFormatInfo('test', &info);
}
constexpr ComponentOperation registering[] = {{openComponentSelector, receiveCall<registerWhenOpened>}};

OSErr countOpening(Word, ComponentInstance) {
  ++codecsOpened;
  return noErr;
}
constexpr ComponentOperation counting[] = {{openComponentSelector, receiveCall<countOpening>}};

// formats is a run of four-letter codes and becomes the component's 'cpix' resource; with an empty
// view the count is 0 and the component has no such resource.
Component addCodec(OSType type, OSType subtype, std::string_view formats,
                   std::span<const ComponentOperation> operations = {}) {
  const ComponentResource list{'cpix', 1, formats};
  return RegisterComponent(
      {{type, subtype, 'test', 0, 0}, 1, "Codec", operations, {&list, formats.empty() ? 0u : 1u}});
}

}  // namespace

TEST(PixelFormats, AreRegisteredOnceAndByCodecsThatAreAsked) {
  ICMPixelFormatInfo info;
  // Filled with ones so that a field the lookup clears, such as reserved, can be told from one it
  // leaves alone.
  std::memset(&info, 0xFF, sizeof info);
  info.size = sizeof info;
  EXPECT_EQ(ICMGetPixelFormatInfo('test', &info), depthErr);
  EXPECT_EQ(ICMGetPixelFormatInfo(0, &info), depthErr);
  addCodec('imco', 'test', {}, registering);
  ASSERT_EQ(ICMGetPixelFormatInfo('test', &info), noErr);
  EXPECT_EQ(info.size, 40);
  EXPECT_EQ(info.bitsPerPixel[0], 12);
  EXPECT_EQ(info.reserved, 0u);
  EXPECT_EQ(KMGetPixelFormatGammaLevel('test'), 0x18000);
  EXPECT_EQ(codecsOpened, 1);

  EXPECT_EQ(ICMSetPixelFormatInfo('test', &info), paramErr);
  EXPECT_EQ(ICMSetPixelFormatInfo('dvhp', &info), paramErr);
  // size says how much the caller has room for: 8 bytes end before bitsPerPixel, so its -7 must
  // survive.
  info = {8};
  info.bitsPerPixel[0] = -7;
  ASSERT_EQ(ICMGetPixelFormatInfo(32, &info), noErr);
  EXPECT_EQ(info.flags, 0xA0u);
  EXPECT_EQ(info.size, 8);
  EXPECT_EQ(info.bitsPerPixel[0], -7);
}

TEST(PixelFormats, AreAskedForAgainOnlyWhenCodecsHaveCome) {
  addCodec('imdc', 'test', {}, counting);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(KMGetPixelSize('test'), 0);
  EXPECT_EQ(codecsOpened, 1);
  addCodec('imco', 'test', {}, registering);
  EXPECT_EQ(KMGetPixelSize('test'), 12);
  // Two more openings after the 1: the new codec makes the lookup ask again, the earlier one
  // included.
  EXPECT_EQ(codecsOpened, 3);
}

TEST(PixelFormats, TellDepthAndGammaForImages) {
  const struct {
    OSType format;
    std::int16_t depth;
  } depths[] = {{32, 32}, {'a2vy', 32}, {36, 36}, {24, 24}, {'2vuy', 24}, {'none', 24}};
  for (const auto& each : depths) {
    EXPECT_EQ(KMGetPixelFormatDepthForImageDescription(each.format), each.depth) << each.format;
  }
  // 0x238E4 is about 2.22 and 0x23333 about 2.2 in 16.16 fixed point; for '2vuy' one line fewer
  // than 648 makes the difference.
  EXPECT_EQ(KMGetPixelFormatGammaLevelForDimensions('2vuy', 840, 648), 0x238E4);
  EXPECT_EQ(KMGetPixelFormatGammaLevelForDimensions('2vuy', 840, 647), 0x23333);
  EXPECT_EQ(KMGetPixelFormatGammaLevelForDimensions('yuvs', 1920, 1080), 0x23333);

  Big<OSType> wanted[4];
  Big<OSType>* cursor = wanted;
  EXPECT_EQ(ICMListWantedPixelFormats(12, &cursor, 0), paramErr);
  EXPECT_EQ(ICMListWantedPixelFormats(8, &cursor, 40), noErr);
  EXPECT_EQ(ICMListWantedPixelFormats(16, &cursor, 40), noErr);
  // The refused depth 12 did not move the cursor; the other two calls moved it by one entry each.
  EXPECT_EQ(cursor - wanted, 2);
  EXPECT_EQ(wanted[0], 40u);
  EXPECT_EQ(wanted[1], 16u);
}

TEST(PixelFormats, AreSuggestedBetweenCodecs) {
  const TestDescription source('srce', 720, 480), dv('dvc ', 720, 480);
  const auto suggest = [](ImageDescriptionHandle description, OSType hint) {
    OSType format = 0;
    const OSErr error = SuggestIntermediatePixelFormatForRecompression(
        description, nullptr, 'dest', 320, 240, hint, false, nullptr, &format, nullptr, nullptr);
    return error == noErr ? format : static_cast<OSType>(error);
  };
  EXPECT_EQ(suggest(source, 'yuvs'), OSType{'yuvs'});
  EXPECT_EQ(suggest(source, 0), static_cast<OSType>(noCodec));
  addCodec('imdc', 'srce', "yuvs2vuy");
  addCodec('imco', 'dest', "yuvu2vuyyuvs");
  addCodec('imco', 'dest', "2vuynone");
  OSType format = 0;
  ASSERT_EQ(SuggestIntermediatePixelFormatForRecompression(source, nullptr, 'dest', 0, 0, 0, false, nullptr,
                                                           &format, nullptr, nullptr),
            noErr);
  // Only '2vuy' is in all three lists: the second 'dest' codec lacks 'yuvs'.
  EXPECT_EQ(format, OSType{'2vuy'});
  addCodec('imco', 'dest', {});
  // A codec without a list leaves nothing in common, and the answer falls back to 32.
  EXPECT_EQ(suggest(source, 0), 32u);

  std::uint32_t quality = 0;
  bool halfHeight = false;
  ASSERT_EQ(SuggestIntermediatePixelFormatForRecompression(dv, nullptr, 'dest', 500, 240, 0, true, nullptr,
                                                           nullptr, &quality, &halfHeight),
            noErr);
  EXPECT_EQ(quality, 0x3FFu);
  // 240 is half of the 480 lines of the source.
  EXPECT_TRUE(halfHeight);
}
