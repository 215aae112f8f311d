/*
 * Checks how descriptions of audio streams are completed, converted to a form movies can hold,
 * compared with the canonical mixing format and put into file byte order. Most tests work on
 * tables of a given and an expected description, changed in place and compared field for field.
 * The last one covers the translation of error codes.
 */
#include "output/stream_formats.h"

#include <gtest/gtest.h>

#include "host/errors.h"
#include "kinemo/audio_formats.h"

namespace {

constexpr std::uint32_t signedPacked = audioIsSigned | audioIsPacked;

}  // namespace

// An entirely open lpcm format becomes 16-bit stereo of 4 bytes a frame. Without interleaving a
// frame counts one channel only, so six channels of 24 bits still give 3 bytes. Samples that are
// not packed take a wider container: 24 bits fill 4 bytes, 8 for two channels. For a compressed
// format the fields that its codec has to know are cleared.
TEST(StreamFormats, FillOutWorksOutWhatWasLeftOpen) {
  struct {
    AudioStreamBasicDescription given, expected;
  } const cases[] = {
      {{44100, 'lpcm', 0, 0, 0, 0, 0, 0, 0},
       {44100, 'lpcm', signedPacked | audioIsNativeEndian, 4, 1, 4, 2, 16, 0}},
      {{44100, 'lpcm', signedPacked | audioIsNonInterleaved, 0, 0, 0, 6, 24, 0},
       {44100, 'lpcm', signedPacked | audioIsNonInterleaved, 3, 1, 3, 6, 24, 0}},
      {{44100, 'lpcm', audioIsAlignedHigh, 0, 0, 0, 2, 24, 0},
       {44100, 'lpcm', audioIsAlignedHigh, 8, 1, 8, 2, 24, 0}},
      {{44100, 'ima4', 7, 34, 64, 1, 2, 16, 0}, {44100, 'ima4', 0, 0, 0, 0, 2, 0, 0}},
  };
  for (const auto& each : cases) {
    AudioStreamBasicDescription description = each.given;
    FillOutBasicDescriptionFieldsCompletely(&description);
    // The difference of the pointers is the index of the case, which names it in a failure.
    EXPECT_EQ(description, each.expected) << &each - cases;
  }
}

TEST(StreamFormats, MoviesHoldInterleavedWholeBytes) {
  struct {
    AudioStreamBasicDescription given, expected;
  } const cases[] = {
      {{48000, 'lpcm', signedPacked | audioIsNonInterleaved, 3, 1, 3, 2, 24, 0},
       {48000, 'lpcm', signedPacked, 6, 1, 6, 2, 24, 0}},
      {{48000, 'lpcm', audioIsBigEndian, 8, 1, 8, 2, 20, 0},
       {48000, 'lpcm', signedPacked | audioIsBigEndian, 6, 1, 6, 2, 24, 0}},
      {{48000, 'lpcm', audioIsFloat | audioIsSigned, 2, 1, 2, 1, 16, 0},
       {48000, 'lpcm', audioIsFloat | audioIsPacked, 4, 1, 4, 1, 32, 0}},
      {{48000, 'lpcm', audioIsPacked, 1, 1, 1, 1, 8, 0}, {48000, 'lpcm', audioIsPacked, 1, 1, 1, 1, 8, 0}},
  };
  for (const auto& each : cases) {
    AudioStreamBasicDescription description = each.given;
    // A format passes beforehand only if the conversion would leave it as it is. So 20 bits in 4
    // bytes must be refused and become packed 24 bits, whereas unsigned 8-bit sound passes and
    // stays unsigned.
    EXPECT_EQ(StreamBasicDescriptionIsMovieSafe(&description), each.given == each.expected);
    StreamBasicDescriptionSetMovieSafe(&description);
    EXPECT_EQ(description, each.expected) << &each - cases;
    EXPECT_TRUE(StreamBasicDescriptionIsMovieSafe(&description)) << &each - cases;
  }
}

TEST(StreamFormats, MixedSoundIsCanonical) {
  AudioStreamBasicDescription description{};
  ASSERT_EQ(StreamBasicDescriptionSetCanonical(&description, 44100, 2), noErr);
  EXPECT_TRUE(StreamBasicDescriptionIsCanonical(&description));
  description.formatFlags &= ~audioIsNonInterleaved;
  EXPECT_FALSE(StreamBasicDescriptionIsCanonical(&description));
  // With a single channel, interleaved and separate channels are the same layout, so the missing
  // flag no longer matters.
  description.channelsPerFrame = 1;
  EXPECT_TRUE(StreamBasicDescriptionIsCanonical(&description));
  // Flipping the bit gives the byte order opposite to the canonical one, whichever the host uses.
  description.formatFlags ^= audioIsBigEndian;
  EXPECT_FALSE(StreamBasicDescriptionIsCanonical(&description));
}

TEST(StreamFormats, FilesHoldTheHighByteFirst) {
  const AudioStreamBasicDescription original{44100, 'lpcm', 14, 4, 1, 4, 2, 16, 0};
  AudioStreamBasicDescription description = original;
  ASSERT_EQ(EndianAudioStreamBasicDescription_NtoB(&description), &description);
  // The first 16 bytes hold the rate as a double, the format and the flags. 44100 is
  // 0x40E5888000000000, and the explicit length keeps the string from ending at its first zero.
  const std::string_view bytes(reinterpret_cast<const char*>(&description), 16);
  EXPECT_EQ(bytes, std::string_view("\x40\xE5\x88\x80\0\0\0\0lpcm\0\0\0\x0E", 16));
  EXPECT_EQ(*EndianAudioStreamBasicDescription_BtoN(&description), original);
}

// Some codes have a number of their own; one without, such as 'none', comes back unchanged, as
// does 0.
TEST(StreamFormats, ErrorsOfTheHostGetNumbers) {
  EXPECT_EQ(SonivarErrToHaldenErr('what'), -9070);
  EXPECT_EQ(SonivarErrToHaldenErr('fmt?'), -206);
  EXPECT_EQ(SonivarErrToHaldenErr('none'), 'none');
  EXPECT_EQ(SonivarErrToHaldenErr(0), 0);
}
