/*
 * Tests what the format service tells about compressed sound and how it names formats and channel
 * layouts. The helpers build a descriptor byte by byte, and the tests hand it over either as bare
 * bytes or as the cookie of a format. Answers of varying length are fetched in two steps, first
 * the size and then the contents. Descriptors that are cut short must be refused.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "host/audio_formats.h"
#include "host/mirel/owned.h"

namespace {

// An elementary stream descriptor around the settings of a decoder.
std::string elementaryStream(const std::string& settings) {
  // The length takes two bytes of seven bits each. \x80 holds seven zero bits and says that
  // another byte follows, so contents of up to 127 bytes can be wrapped.
  const auto wrap = [](char tag, const std::string& contents) {
    return std::string{tag, '\x80', static_cast<char>(contents.size())} + contents;
  };
  // The parts lie inside one another, 5 in 4 in 3, and each length counts what is within. Two
  // bytes of settings make 5, then 21, then 27 bytes.
  return wrap(3, std::string(3, '\0') + wrap(4, "\x40\x15" + std::string(11, '\0') + wrap(5, settings)));
}

// If the size cannot be had, size stays 0 and the list is empty. The tests therefore check the
// size before they use an index, where a missing item would matter most.
std::vector<AudioFormatListItem> list(OSType format, const std::string& cookie) {
  const AudioFormatInfo info{
      {0, format, 0, 0, 0, 0, 0, 0, 0}, cookie.data(), static_cast<std::uint32_t>(cookie.size())};
  std::uint32_t size = 0;
  EXPECT_EQ(AudioFormatGetPropertyInfo('flst', sizeof info, &info, &size), 0);
  std::vector<AudioFormatListItem> items(size / sizeof(AudioFormatListItem));
  EXPECT_EQ(AudioFormatGetProperty('flst', sizeof info, &info, &size, items.data()), 0);
  return items;
}

}  // namespace

TEST(AudioFormatService, ReadsTheDescriptorOfMPEG4Sound) {
  const std::string plain = elementaryStream("\x12\x10");       // AAC, 44,100 Hz, stereo
  const std::string better = elementaryStream("\x2B\x92\x08");  // 22,050 Hz with high frequencies to 44,100
  AudioStreamBasicDescription description{};
  std::uint32_t size = sizeof description;
  const auto read = [&](const std::string& bytes) {
    return AudioFormatGetProperty('essd', static_cast<std::uint32_t>(bytes.size()), bytes.data(), &size,
                                  &description);
  };
  ASSERT_EQ(read(plain), 0);
  EXPECT_EQ(description, (AudioStreamBasicDescription{44100, 'aac ', 2, 0, 1024, 0, 2, 0, 0}));
  ASSERT_EQ(read(better), 0);
  // The first five bits of the settings come back as the flags: 0x2B begins with 00101, which is
  // 5, as 0x12 begins with 00010, the 2 above.
  EXPECT_EQ(description.formatFlags, 5u);
  // 5.1 with loudspeakers at the sides: the stream lists its channels itself.
  ASSERT_EQ(read(elementaryStream(std::string("\x12\0\x05\x08\x44\0\x20\0\xC4\0", 10))), 0);
  EXPECT_EQ(description.channelsPerFrame, 6u);
  // Tries each beginning of the descriptor, from no bytes to all but the last, and none may pass
  // for a whole one.
  for (std::size_t length = 0; length < plain.size(); ++length) {
    EXPECT_EQ(read(plain.substr(0, length)), '!dat') << length;
  }

  // Asked for the plain format, the list has the better reading first and the plain one at 22,050
  // Hz second. Asked for 'aach', it has just the better one, whose packets hold 2048 frames
  // because the rate is doubled.
  ASSERT_EQ(list('aac ', better).size(), 2u);
  EXPECT_EQ(list('aac ', better)[1].description.sampleRate, 22050);
  ASSERT_EQ(list('aach', better).size(), 1u);
  const AudioFormatListItem item = list('aach', better)[0];
  EXPECT_EQ(item.description, (AudioStreamBasicDescription{44100, 'aach', 0, 0, 2048, 0, 2, 0, 0}));
  EXPECT_EQ(item.layoutTag, audioLayoutStereo);
  // After the five bits of the kind and four of the rate, the next four tell the channels: 0100,
  // or 4. The low half of the layout tag repeats that number.
  const std::string withCentre = elementaryStream("\x12\x20");
  EXPECT_EQ(list('aac ', withCentre)[0].layoutTag, 116u << 16 | 4) << "centre, left, right, behind";
  ASSERT_EQ(list('ima4', "").size(), 1u);
  EXPECT_EQ(list('ima4', "")[0].description.format, OSType{'ima4'});
}

TEST(AudioFormatService, NamesFormatsAndLayouts) {
  // A refused question gives an empty text, which is how the unknown format 'none' shows below.
  const auto name = [](OSType property, const auto& specifier) {
    Owned<MRStringRef> made;
    std::uint32_t size = sizeof(MRStringRef);
    char text[64] = "";
    if (AudioFormatGetProperty(property, sizeof specifier, &specifier, &size, made.out()) == 0) {
      MRStringGetCString(made, text, sizeof text, 0x600);
    }
    return std::string(text);
  };
  EXPECT_EQ(name('fnam', AudioStreamBasicDescription{0, 'ima4', 0, 0, 0, 0, 0, 0, 0}), "IMA 4:1");
  EXPECT_EQ(name('fnam', AudioStreamBasicDescription{0, 'none', 0, 0, 0, 0, 0, 0, 0}), "");
  EXPECT_EQ(name('lonm', AudioChannelLayout{audioLayoutStereo, 0, 0}), "Stereo");
  EXPECT_EQ(name('lonm', AudioChannelLayout{audioLayoutByBitmap, 0x3F, 0}), "5.1 (L R C LFE Ls Rs)");
  // 0x104 has two bits set but makes no layout with a name, so its channels are counted. A single
  // bit, as in 0x4, is called mono whatever its place.
  EXPECT_EQ(name('lonm', AudioChannelLayout{audioLayoutByBitmap, 0x104, 0}), "2 channels");
  EXPECT_EQ(name('lonm', AudioChannelLayout{audioLayoutByBitmap, 0x4, 0}), "Mono");
}
