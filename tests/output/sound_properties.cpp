/*
 * Creates sound descriptions, or builds them from atoms, and checks what their properties give
 * back, accept and refuse. The helpers take the buffer size from the type of the variable, insist
 * that asking about a property succeeds, or turn a string property into text that can be compared.
 * The encoder and decoder made for these tests are not unregistered, so a check that needs one to
 * be absent has to come before its registration.
 */
#include <gtest/gtest.h>

#include "host/mirel/owned.h"
#include "host/sound_codecs.h"
#include "host/text.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "kinemo/properties.h"
#include "output/sound_descriptions.h"
#include "tests/output/sound_descriptions.h"

namespace {

template <typename T>
OSErr get(const Sound& sound, OSType property, T* value) {
  return KMSoundDescriptionGetProperty(sound, 'sdes', property, sizeof *value, value, nullptr);
}

struct Info {
  std::uint32_t size, flags;
  bool operator==(const Info&) const = default;
};
Info inform(const Sound& sound, OSType propertyClass, OSType property) {
  Info info{};
  EXPECT_EQ(
      KMSoundDescriptionGetPropertyInfo(sound, propertyClass, property, nullptr, &info.size, &info.flags),
      noErr);
  return info;
}

std::string text(const Sound& sound, OSType propertyClass, OSType property) {
  Owned<MRStringRef> string;
  const OSErr error = KMSoundDescriptionGetProperty(sound, propertyClass, property, sizeof(MRStringRef),
                                                    string.out(), nullptr);
  char buffer[200] = "";
  // An error and a failed conversion both give "none", while a property that exists but is empty
  // gives "", so tests can tell the two apart.
  if (error != noErr || !MRStringGetCString(string, buffer, sizeof buffer, encodingUTF8)) return "none";
  return buffer;
}

OSErr initialize(Word, const AudioStreamBasicDescription* from, const AudioStreamBasicDescription* to) {
  return from->format == 'lpcm' && to->format == 'vari' ? noErr : paramErr;
}
std::int32_t getCodecProperty(Word, OSType property, std::uint32_t* size, std::uint32_t* value) {
  // Answers only for a buffer of exactly four bytes, so the caller has to ask with the right size.
  if (property != 'brat' || *size != sizeof *value) return 'prop';
  *value = 128000;
  return 0;
}
constexpr ComponentOperation encoder[] = {
    {audioCodecInitializeSelector, receiveCall<initialize>},
    {audioCodecGetPropertySelector, receiveCall<getCodecProperty>},
};

}  // namespace

TEST(SoundProperties, LayoutAndCookieCanBeSet) {
  // Forms a layout of variable length: the header says 2, and two descriptions follow directly.
  // That makes 12 + 2 * 20 = 52 bytes, the size expected of 'clay' below.
  struct {
    AudioChannelLayout header{0, 0, 2};
    AudioChannelDescription channels[2] = {{1, 0, {}}, {2, 0, {}}};
  } layout, read{};
  const std::string stream = elementaryStream();
  const AudioStreamBasicDescription format{44100, 'aac ', 2, 0, 1024, 0, 2, 0, 0};
  Sound sound;
  ASSERT_EQ(KMSoundDescriptionCreate(&format, &layout.header, sizeof layout, stream.data(),
                                     static_cast<std::uint32_t>(stream.size()), 'mvlo', sound.out()),
            noErr);
  // The description is stored as 'mp4a', though 'asbd' below still gives back the 'aac ' that went
  // in.
  EXPECT_EQ(sound->format, OSType{'mp4a'});
  EXPECT_EQ(inform(sound, 'sdes', 'clay'), (Info{52, propertyIsReadable | propertyIsWritable}));
  EXPECT_EQ(inform(sound, 'sdes', 'kuki'),
            (Info{static_cast<std::uint32_t>(stream.size()), propertyIsReadable | propertyIsWritable}));
  ASSERT_EQ(get(sound, 'clay', &read), noErr);
  EXPECT_EQ(read.channels[1].label, 2u);
  std::string cookie(stream.size(), '\0');
  std::uint32_t used = 0;
  ASSERT_EQ(KMSoundDescriptionGetProperty(sound, 'sdes', 'kuki', static_cast<std::uint32_t>(cookie.size()),
                                          cookie.data(), &used),
            noErr);
  EXPECT_EQ(cookie, stream);
  EXPECT_EQ(used, stream.size());
  AudioStreamBasicDescription known{};
  ASSERT_EQ(get(sound, 'asbd', &known), noErr);
  EXPECT_EQ(known, format);

  std::uint8_t small = 0;
  EXPECT_EQ(get(sound, 'clay', &small), bufferTooSmall);
  // The header promises two channels, which take 52 bytes, so 31 are refused. After the failed
  // call sound is null, and its earlier description can no longer be reached through it.
  EXPECT_EQ(KMSoundDescriptionCreate(&format, &layout.header, 31, nullptr, 0, 'mvlo', sound.out()),
            badPropertySize);
  EXPECT_EQ(SoundDescriptionHandle(sound), nullptr);
}

TEST(SoundProperties, ThatAreNotThereSaySo) {
  const Sound sound(packedSound('fl32', 1, 8)), packed(packedSound('ima4', 64, 68));
  // A layout that is absent can still be added, so asking about it succeeds, with size 0 and only
  // the writable flag.
  EXPECT_EQ(inform(sound, 'sdes', 'clay'), (Info{0, propertyIsWritable}));
  std::uint8_t value = 0;
  EXPECT_EQ(get(sound, 'kuki', &value), propertyNotAvailable);
  EXPECT_EQ(get(packed, 'kuki', &value), noSoundExtension);
  EXPECT_EQ(get(packed, 'none', &value), noSuchProperty);
  EXPECT_EQ(get(packed, 'asbd', &value), bufferTooSmall);
  EXPECT_EQ(KMSoundDescriptionSetProperty(packed, 'audi', 'clay', 1, &value), -2099);
  EXPECT_EQ(KMSoundDescriptionSetProperty(packed, 'sdes', 'asbd', 1, &value), propertyIsReadOnly);
  // 'brat' can be read but is unknown to the setter, while 'asbd' is known there and refused as
  // read-only.
  EXPECT_EQ(KMSoundDescriptionSetProperty(packed, 'sdes', 'brat', 1, &value), noSuchProperty);
}

TEST(SoundProperties, DecodersMakeMoreOfTheSameStream) {
  // 22,050 Hz, with high frequencies up to 44,100.
  const std::string settings =
      atom('frma', "mp4a") + atom('esds', bigEndian(0u) + elementaryStream("\x2B\x92\x08\x10")) + atom(0, "");
  const Sound sound(packedSound('mp4a', 1024, 0), atom('wave', settings));
  AudioStreamBasicDescription format{};
  ASSERT_EQ(get(sound, 'bsd ', &format), noErr);
  EXPECT_EQ(format.format, OSType{'aach'});
  RegisterComponent({{'adec', 'aach', 'test', 0, 0}, 1, "Test", {}, {}});
  // Goes in with only the rate filled in. The answer has to keep 44,100 and not fall back to the
  // stream's 22,050.
  format = {44100, 0, 0, 0, 0, 0, 0, 0, 0};
  ASSERT_EQ(get(sound, 'prsd', &format), noErr);
  EXPECT_EQ(format.sampleRate, 44100);
}

TEST(SoundProperties, ChannelsStayWhenTheStreamDoesNotCountThem) {
  // The length is given because the second byte is zero; made from the plain literal, the string
  // would end after the first.
  const std::string settings = atom('frma', "mp4a") +
                               atom('esds', bigEndian(0u) + elementaryStream(std::string("\x12\x00", 2))) +
                               atom(0, "");
  AudioStreamBasicDescription format{};
  ASSERT_EQ(get(Sound(packedSound('mp4a', 1024, 0), atom('wave', settings)), 'asbd', &format), noErr);
  EXPECT_EQ(format.channelsPerFrame, 2u);
}

TEST(SoundProperties, BitRateComesFromWhoeverKnowsIt) {
  std::uint32_t rate = 0;
  EXPECT_EQ(get(Sound(packedSound('ima4', 64, 68)), 'brat', &rate), noErr);
  // 68 bytes for every 64 frames at 44,100 Hz are 46,856.25 bytes a second. The fraction is
  // dropped before the step to bits: 46,856 * 8 = 374,848, not 374,850.
  EXPECT_EQ(rate, 374848u);
  EXPECT_EQ(get(Sound(packedSound('ima4', 64, 68), atom('brat', bigEndian(64000u))), 'brat', &rate), noErr);
  EXPECT_EQ(rate, 64000u);
  SoundDescriptionV1 varying = packedSound('vari', 1152, 1);
  // -2 marks packets of varying size, so the rate does not follow from the description and an
  // encoder has to be asked. Until one is registered, the call fails.
  varying.compressionID = -2;
  EXPECT_EQ(get(Sound(varying), 'brat', &rate), -206);
  RegisterComponent({{'aenc', 'vari', 'test', 0, 0}, 1, "Test", encoder, {}});
  EXPECT_EQ(get(Sound(varying), 'brat', &rate), noErr);
  EXPECT_EQ(rate, 128000u);
  const std::string settings =
      atom('frma', "mp4a") + atom('esds', bigEndian(0u) + elementaryStream("\x12\x10", 96000)) + atom(0, "");
  EXPECT_EQ(get(Sound(packedSound('mp4a', 1024, 0), atom('wave', settings)), 'brat', &rate), noErr);
  EXPECT_EQ(rate, 96000u);
}

TEST(SoundProperties, TellUsersAboutTheFormat) {
  EnterMovies();
  const Sound plain(plainSound('twos')), packed(packedSound('ima4', 64, 68));
  EXPECT_EQ(inform(plain, 'audi', 'sstr').flags, 0x68u);
  EXPECT_EQ(inform(packed, 'audi', 'sstr').flags, 0x60u);
  EXPECT_EQ(text(plain, 'sdes', 'sdtx'), "16-bit integer big-endian, stereo, 44.100 kHz");
  EXPECT_EQ(text(packed, 'sdes', 'sgti'), "Input: IMA 4:1, stereo, 44.100 kHz");
  EXPECT_EQ(text(packed, 'sdes', 'smtx'),
            "Format: IMA 4:1\rSample rate: 44.100 kHz\rChannels: stereo\rBit rate: 374848 bit/s");
  EXPECT_EQ(text(Sound(packedSound('ima4', 64, 68), atom('brat', bigEndian(64000u))), 'audi', 'bstr'),
            "64 kbit/s");
  // A code without a known name is shown in quotes, or in hexadecimal when it has bytes that
  // cannot be printed, such as the 0x00 in the next line.
  EXPECT_EQ(text(Sound(packedSound('zzzz', 64, 68)), 'audi', 'fstr'), "'zzzz'");
  EXPECT_EQ(text(Sound(packedSound(0x6D730099, 64, 68)), 'audi', 'fstr'), "0x6D730099");
  EXPECT_EQ(text(packed, 'audi', 'sstr'), "");
  SoundDescription silent = plainSound('twos', 8, 1);
  // A rate of 0 is left out of the summary. So is the byte order, which means nothing for 8-bit
  // samples.
  silent.sampleRate = 0;
  EXPECT_EQ(text(Sound(silent), 'audi', 'asum'), "8-bit integer, mono");
}
