/*
 * Checks how sound descriptions are read into basic properties, converted between kinds and
 * versions, and completed by a decompressor. Many tests build a Sound, send it through read or
 * convert, and compare single fields or the stream format that formatOf makes of the result. A
 * small codec made of three functions plays the decompressor and leaves what it was told in opened
 * and given, which the test that registers it looks at afterwards. Both are globals that nothing
 * sets back, so another test with this codec would have to count from the values it finds.
 */
#include <gtest/gtest.h>

#include "host/sound_codecs.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "output/sound_descriptions.h"
#include "tests/output/sound_descriptions.h"

namespace {

// Passes the address and size of the input object itself, so a description goes in as its handle,
// not as the bytes behind it. The room offered is that of one handle, so this serves only target
// kinds that produce a description; one that fills a structure, such as 'asbd', needs a direct
// call.
template <typename From>
OSErr convert(const From& from, OSType fromKind, OSType toKind, Sound* to) {
  std::uint32_t size = sizeof(Handle);
  return KMConvertSoundDescription(&from, to->out(), fromKind, toKind, sizeof from, &size);
}
OSErr convert(const Sound& from, OSType toKind, Sound* to) {
  return convert(SoundDescriptionHandle(from), 'sdny', toKind, to);
}

SoundBasicProperties read(const Sound& sound) {
  SoundBasicProperties properties{};
  EXPECT_EQ(getSoundDescriptionBasicProperties(sound, &properties), noErr);
  return properties;
}
AudioStreamBasicDescription formatOf(const SoundBasicProperties& properties) {
  // Starts without values, so the conversion has to fill every field that a comparison reads.
  AudioStreamBasicDescription format;
  SoundBasicPropertiesToStreamBasicDescription(&properties, &format);
  return format;
}

constexpr SoundBasicProperties plain(double rate, std::uint32_t channels, std::uint32_t bits,
                                     std::uint32_t flags) {
  // One frame makes one packet: 2 channels of 16 bits give 2 * 16 / 8 = 4 bytes, 6 channels of 24
  // bits give 18.
  return {'lpcm', rate, channels, bits, flags, channels * bits / 8, 1};
}
constexpr std::uint32_t usual = audioIsSigned | audioIsPacked | audioIsBigEndian;

// Grows with each opening of the codec, which tells a remembered answer from a new question.
int opened = 0;
struct Given {
  std::uint32_t rate;
  std::uint16_t channels;
  std::string settings;
} given;
OSErr openCodec(Word, ComponentInstance) {
  ++opened;
  return noErr;
}
OSErr setInfo(Word, OSType selector, Word value) {
  if (selector == soundInfoRate) given.rate = value.to<std::uint32_t>();
  if (selector == soundInfoChannels) given.channels = value.to<std::uint16_t>();
  // The value is a bare pointer without a length. Eight bytes are taken because the test's 'wave'
  // extension holds exactly the eight letters "settings"; shorter settings would be read past
  // their end.
  if (selector == soundInfoSettings) given.settings = std::string(value.to<const char*>(), 8);
  return noErr;
}
// Answers with 160 frames to a packet and 33 bytes for one channel, which the test expects back as
// 66 for its two channels.
OSErr getInfo(Word, OSType selector, SoundCompressionInfo* info) {
  if (selector != soundInfoCompression) return paramErr;
  *info = {20, 'test', -1, 160, 33, 33, 2, 0};
  return noErr;
}
constexpr ComponentOperation codecOperations[] = {
    {openComponentSelector, receiveCall<openCodec>},
    {soundComponentSetInfoSelector, receiveCall<setInfo>},
    {soundComponentGetInfoSelector, receiveCall<getInfo>},
};

}  // namespace

TEST(SoundDescriptions, OfPlainSamplesAreRead) {
  // The format code outweighs the sample size where the two differ: 'in24' and 'fl64' are read as
  // 24 and 64 bits though the field says 16. A format of 0 reads like 'raw ', without the signed
  // flag, and 'NONE' at 16 bits reads like 'twos'.
  struct {
    OSType format;
    std::int16_t bits;
    std::uint32_t readBits, flags;
  } const cases[] = {
      {'twos', 16, 16, usual},
      {'sowt', 16, 16, audioIsSigned | audioIsPacked},
      {'raw ', 8, 8, audioIsPacked | audioIsBigEndian},
      {0, 8, 8, audioIsPacked | audioIsBigEndian},
      {'NONE', 16, 16, usual},
      {'in24', 16, 24, usual},
      {'fl64', 16, 64, audioIsFloat | audioIsPacked | audioIsBigEndian},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(formatOf(read(Sound(plainSound(each.format, each.bits)))),
              formatOf(plain(44100, 2, each.readBits, each.flags)))
        << each.format;
  }
  // An 'enda' of 1 makes the samples little-endian, but only beside a 'frma' that names the
  // description's own format. With "in32" inside an 'in24' description it is passed over and the
  // flags stay big-endian.
  const std::string little = atom('enda', bigEndian(std::uint16_t{1})) + atom(0, "");
  const Sound marked(packedSound('in24', 1, 6), atom('wave', atom('frma', "in24") + little));
  EXPECT_EQ(read(marked).formatFlags, audioIsSigned | audioIsPacked);
  const Sound others(packedSound('in24', 1, 6), atom('wave', atom('frma', "in32") + little));
  EXPECT_EQ(read(others).formatFlags, usual);
}

TEST(SoundDescriptions, OfCompressedSoundAreRead) {
  EXPECT_EQ(formatOf(read(Sound(packedSound('ima4', 64, 68)))),
            (AudioStreamBasicDescription{44100, 'ima4', 0, 68, 64, 0, 2, 0, 0}));
  SoundDescriptionV1 varying = packedSound('vbr ', 1152, 1);
  // With -2 the packets vary in size, so the 1 byte stored in the description must not come back
  // as their size.
  varying.compressionID = -2;
  EXPECT_EQ(read(Sound(varying)).bytesPerPacket, 0u);
  // Here the 3840 bytes are kept, but the 5 frames of the description are not believed.
  const Sound tape(packedSound('vdva', 5, 3840));
  EXPECT_EQ(read(tape).bytesPerPacket, 3840u);
  EXPECT_EQ(read(tape).framesPerPacket, 0u);

  // The stream descriptor outweighs the fields: 9 frames and 9 bytes become 1024 and 0. In 'esds'
  // four more bytes stand before the descriptor.
  const std::string settings =
      atom('frma', "mp4a") + atom('esds', bigEndian(0u) + elementaryStream()) + atom(0, "");
  EXPECT_EQ(formatOf(read(Sound(packedSound('mp4a', 9, 9), atom('wave', settings)))),
            (AudioStreamBasicDescription{44100, 'aac ', 2, 0, 1024, 0, 2, 0, 0}));
  EXPECT_EQ(read(Sound(packedSound('mp4a', 1024, 0))).format, OSType{'aac '});

  SoundBasicProperties properties;
  SoundDescription unknown = plainSound('twos');
  unknown.version = 3;
  EXPECT_EQ(getSoundDescriptionBasicProperties(Sound(unknown), &properties), noSoundDescription);
  unknown.version = 2;  // without the fields
  EXPECT_EQ(getSoundDescriptionBasicProperties(Sound(unknown), &properties), noSoundDescription);
}

TEST(SoundDescriptions, AskTheDecompressorOnce) {
  EnterMovies();
  RegisterComponent({{'sdec', 'test', 'test', 0, 0}, 1, "Test", codecOperations, {}});
  // The packet sizes are zero or absent in these two, so the numbers can only come from the codec.
  const Sound sound(packedSound('test', 0, 0), atom('wave', "settings")), bare(plainSound('test'));
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(read(sound).framesPerPacket, 160u);
    EXPECT_EQ(read(sound).bytesPerPacket, 66u);
  }
  EXPECT_EQ(opened, 1);
  EXPECT_EQ(given.rate, 44100u << 16);
  EXPECT_EQ(given.channels, 2);
  EXPECT_EQ(given.settings, "settings");
  for (int i = 0; i < 2; ++i) read(bare);  // has no settings, so it is another sound
  EXPECT_EQ(opened, 2);
  // Without a component for the format the read still succeeds, and the frames stay at zero.
  EXPECT_EQ(read(Sound(plainSound('none'))).framesPerPacket, 0u);
  ExitMovies();

  // This answer comes after ExitMovies and from the properties alone. Plain samples such as 'twos'
  // are refused.
  SoundBasicProperties properties{'HLD3', 22050, 2};
  EXPECT_EQ(KMGetAudioPacketInfo(&properties, nullptr), noErr);
  EXPECT_EQ(properties.framesPerPacket, 6u);
  EXPECT_EQ(properties.bytesPerPacket, 4u);
  properties.format = 'twos';
  EXPECT_EQ(KMGetAudioPacketInfo(&properties, nullptr), -2171);
}

TEST(SoundDescriptions, GetTheLowestVersionThatHoldsTheFormat) {
  Sound made;
  ASSERT_EQ(convert(plain(44100, 2, 16, usual), 'qsbp', 'sdlo', &made), noErr);
  EXPECT_EQ(made.size(), 52);
  EXPECT_EQ(made->format, OSType{'twos'});
  EXPECT_EQ(made->compressionID, -1);
  EXPECT_EQ(made->sampleRate, 44100u << 16);
  // The frame counts both channels, 2 * 2 = 4 bytes, while packet and sample count one channel.
  EXPECT_EQ(made.version1().bytesPerFrame, 4u);
  EXPECT_EQ(made.version1().bytesPerPacket, 2u);
  EXPECT_EQ(made.version1().bytesPerSample, 2u);

  // From properties, 'sdny' gives version 2 even where 'sdlo' finds version 1 enough.
  ASSERT_EQ(convert(plain(44100, 2, 16, usual), 'qsbp', 'sdny', &made), noErr);
  EXPECT_EQ(made.size(), 72);
  EXPECT_EQ(made->format, OSType{'lpcm'});
  EXPECT_EQ(made.version2().exactSampleRate, 44100);

  const SoundBasicProperties surround = plain(96000, 6, 24, usual);
  // 96,000 does not fit the 16 integer bits of sampleRate, so version 1 cannot hold this format.
  // The failure leaves a null handle, not the description made before.
  EXPECT_EQ(convert(surround, 'qsbp', 'sdv1', &made), noSoundDescription);
  EXPECT_EQ(SoundDescriptionHandle(made), nullptr);
  ASSERT_EQ(convert(surround, 'qsbp', 'sdlo', &made), noErr);
  EXPECT_EQ(formatOf(read(made)), formatOf(surround));

  const SoundBasicProperties little = plain(44100, 2, 24, audioIsSigned | audioIsPacked);
  ASSERT_EQ(convert(little, 'qsbp', 'sdv1', &made), noErr);
  EXPECT_EQ(made->format, OSType{'in24'});
  // The 'wave' atom has a head of 8 bytes and 30 of contents: 'frma' with 12, 'enda' with 10 and
  // the closing empty atom with 8.
  EXPECT_EQ(made.size(), 52 + 8 + 30);
  EXPECT_EQ(formatOf(read(made)), formatOf(little));

  // Refused are a format other than 'lpcm', a sound without channels, and plain samples with two
  // frames to a packet.
  struct {
    SoundBasicProperties given;
    OSErr error;
  } const refused[] = {{{'twos', 44100, 2, 16, usual, 4, 1}, -2171},
                       {plain(44100, 0, 16, usual), noSoundDescription},
                       {{'lpcm', 44100, 2, 16, usual, 4, 2}, noSoundDescription}};
  for (const auto& each : refused) EXPECT_EQ(convert(each.given, 'qsbp', 'sdny', &made), each.error);
}

TEST(SoundDescriptions, ChangeTheirVersionAndKeepTheirExtensions) {
  Sound made;
  const Sound old(plainSound('twos'));
  ASSERT_EQ(convert(old, 'sdny', &made), noErr);
  // From a description, 'sdny' keeps the version it finds, here the 36 bytes of version 0.
  EXPECT_EQ(made.size(), 36);
  ASSERT_EQ(convert(old, 'sdv1', &made), noErr);
  EXPECT_EQ(made.version1().samplesPerPacket, 1u);

  const Sound packed(packedSound('ima4', 64, 68), atom('wave', "settings"));
  ASSERT_EQ(KMSoundDescriptionConvert('mvny', packed, 'mvv2', made.out()), noErr);
  EXPECT_EQ(made->version, 2);
  OwnedHandle settings;
  EXPECT_EQ(GetSoundDescriptionExtension(made, settings.out(), 'wave'), noErr);
  EXPECT_EQ(bytesOf(settings), "settings");
  EXPECT_EQ(KMSoundDescriptionConvert('mvny', packed, 'none', made.out()), paramErr);

  // Claims version 2, but its size covers only the 36 bytes of the oldest fields. The size is
  // written after construction because Sound sets it to the full 72.
  SoundDescriptionV2 mislabelled{};
  static_cast<SoundDescription&>(mislabelled) = plainSound('twos');
  mislabelled.version = 2;
  const Sound marked(mislabelled);
  (*SoundDescriptionHandle(marked))->size = 36;
  ASSERT_EQ(convert(marked, 'sdlo', &made), noErr);
  EXPECT_EQ(made->format, OSType{'twos'});
}

TEST(SoundDescriptions, ConversionSaysHowMuchRoomItNeeds) {
  char room[40];
  const SoundDescriptionHandle none = nullptr;
  // Too little room is an error that also reports the size needed: 30 becomes 40. The second call
  // then has room enough and fails over the null description instead.
  std::uint32_t size = 30;
  EXPECT_EQ(KMConvertSoundDescription(&none, room, 'sdny', 'asbd', sizeof none, &size), paramErr);
  EXPECT_EQ(size, 40u);
  EXPECT_EQ(KMConvertSoundDescription(&none, room, 'sdny', 'asbd', sizeof none, &size), paramErr);
  EXPECT_EQ(KMConvertSoundDescription(&none, room, 'sdny', 'none', sizeof none, &size), paramErr);
  const SoundBasicProperties properties = plain(44100, 2, 16, usual);
  EXPECT_EQ(KMConvertSoundDescription(&properties, room, 'qsbp', 'mgck', sizeof properties, &size), paramErr);
}
