// Conversion between uncompressed formats.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <vector>

#include "host/fixed.h"
#include "host/sound_codecs.h"

namespace {

// Sends short streams of samples through an AudioConverter and compares what comes out with bytes
// or tones worked out beforehand. One helper describes a format, Stream feeds the input when the
// converter asks for it, and convert pulls the output piece by piece until a call yields nothing.
// The tests build on one another's ground: exact bytes for each form of number, then rounding and
// limits, stereo against two mono conversions, other sample rates, and last the mixing of
// channels, where the converter is driven directly.
AudioStreamBasicDescription pcm(double rate, std::uint32_t channels, std::uint32_t bits, std::uint32_t flags,
                                std::uint32_t container = 0) {
  // Without a container the samples are packed in whole bytes, 24 bits in 3. A width such as 20
  // bits needs the container given, since 20 / 8 would leave only 2 bytes.
  const std::uint32_t size = container ? container : bits / 8;
  // When channels are interleaved a frame holds a sample of each, 4 bytes for 16-bit stereo;
  // otherwise each channel has a buffer of its own and a frame is one sample.
  const std::uint32_t frame = flags & audioIsNonInterleaved ? size : size * channels;
  return {rate, 'lpcm', flags, frame, 1, frame, channels, bits, 0};
}

// A stream that a converter reads in pieces of at most so many frames.
struct Stream {
  // The converter gets pointers into this vector, not a copy, so it must not change or move while
  // a conversion reads from it.
  std::vector<std::uint8_t> bytes;
  std::uint32_t frameSize, piece;
  // Counts bytes, not frames; setting it to 0 plays the stream again.
  std::size_t at = 0;
  int ends = 0;

  static std::int32_t read(AudioConverter*, std::uint32_t* packets, AudioBufferList* data,
                           AudioStreamPacketDescription**, Word refCon) {
    auto& stream = *refCon.to<Stream*>();
    // Only whole frames are given out. The packet count comes in as what is wanted and goes out as
    // what is there, and 0 with no error marks the end of the stream.
    const auto left = static_cast<std::uint32_t>((stream.bytes.size() - stream.at) / stream.frameSize);
    *packets = std::min({*packets, left, stream.piece});
    data->buffers[0].data = stream.bytes.data() + stream.at;
    data->buffers[0].size = *packets * stream.frameSize;
    stream.at += data->buffers[0].size;
    if (*packets == 0) ++stream.ends;
    return 0;
  }
};

std::vector<std::uint8_t> convert(const AudioStreamBasicDescription& from,
                                  const std::vector<std::uint8_t>& bytes,
                                  const AudioStreamBasicDescription& to, std::uint32_t piece,
                                  std::uint32_t inputPiece = UINT32_MAX) {
  AudioConverter* converter = nullptr;
  EXPECT_EQ(AudioConverterNew(&from, &to, &converter), 0);
  const std::unique_ptr<AudioConverter, void (*)(AudioConverter*)> owner(converter, AudioConverterDispose);
  Stream stream{bytes, from.bytesPerFrame, inputPiece};
  std::vector<std::uint8_t> all, part(std::size_t{piece} * to.bytesPerFrame);
  for (;;) {
    // The list is built anew for each call because its size goes in as the room and comes out as
    // the bytes written.
    AudioBufferList list{1, {{to.channelsPerFrame, static_cast<std::uint32_t>(part.size()), part.data()}}};
    std::uint32_t packets = piece;
    EXPECT_EQ(AudioConverterFillComplexBuffer(converter, Stream::read, &stream, &packets, &list, nullptr), 0);
    EXPECT_EQ(list.buffers[0].size, packets * to.bytesPerFrame);
    // Only an empty answer ends the loop; one shorter than the piece is kept and the converter
    // asked again.
    if (packets == 0) return all;
    all.insert(all.end(), part.begin(), part.begin() + packets * to.bytesPerFrame);
  }
}

// Makes mono floats in the machine's byte order at half of full level, which leaves room below the
// limits.
std::vector<std::uint8_t> tone(double rate, double frequency, std::uint32_t frames) {
  std::vector<float> samples(frames);
  for (std::uint32_t i = 0; i < frames; ++i)
    samples[i] = static_cast<float>(0.5 * sineOf(2 * 3.14159265358979 * frequency * i / rate));
  std::vector<std::uint8_t> bytes(4 * frames);
  std::memcpy(bytes.data(), samples.data(), bytes.size());
  return bytes;
}
constexpr std::uint32_t floats = audioIsFloat | audioIsPacked | audioIsNativeEndian;

}  // namespace

TEST(AudioConverters, ReadAndWriteEveryFormOfNumbers) {
  constexpr std::uint32_t isSigned = audioIsSigned | audioIsPacked, isBig = audioIsBigEndian;
  // Silence, a quarter, and the lowest level.
  const struct {
    // The three levels can be written exactly in each of these forms, so any form must turn into
    // any other without rounding. A quarter is 0xA0 in unsigned 8 bits, 32 of 128 steps above the
    // middle at 0x80, and 0x2000 in 16 bits, 8192 of 32768. In the 4-byte container the lowest
    // 24-bit level carries its sign into the spare byte, 0xFF.
    AudioStreamBasicDescription format;
    std::vector<std::uint8_t> bytes;
  } forms[] = {
      {pcm(8000, 1, 8, audioIsPacked), {0x80, 0xA0, 0}},
      {pcm(8000, 1, 8, isSigned), {0, 0x20, 0x80}},
      {pcm(8000, 1, 16, isSigned), {0, 0, 0, 0x20, 0, 0x80}},
      {pcm(8000, 1, 16, isSigned | isBig), {0, 0, 0x20, 0, 0x80, 0}},
      {pcm(8000, 1, 24, isSigned), {0, 0, 0, 0, 0, 0x20, 0, 0, 0x80}},
      {pcm(8000, 1, 24, isSigned | isBig), {0, 0, 0, 0x20, 0, 0, 0x80, 0, 0}},
      {pcm(8000, 1, 24, audioIsSigned | isBig, 4), {0, 0, 0, 0, 0, 0x20, 0, 0, 0xFF, 0x80, 0, 0}},
      {pcm(8000, 1, 20, audioIsSigned | audioIsAlignedHigh | isBig, 3), {0, 0, 0, 0x20, 0, 0, 0x80, 0, 0}},
      {pcm(8000, 1, 32, isSigned | isBig), {0, 0, 0, 0, 0x20, 0, 0, 0, 0x80, 0, 0, 0}},
      {pcm(8000, 1, 32, audioIsFloat | isBig), {0, 0, 0, 0, 0x3E, 0x80, 0, 0, 0xBF, 0x80, 0, 0}},
      {pcm(8000, 1, 64, audioIsFloat | isBig),
       {0, 0, 0, 0, 0, 0, 0, 0, 0x3F, 0xD0, 0, 0, 0, 0, 0, 0, 0xBF, 0xF0, 0, 0, 0, 0, 0, 0}},
  };
  for (const auto& from : forms) {
    for (const auto& to : forms) {
      EXPECT_EQ(convert(from.format, from.bytes, to.format, 2), to.bytes)
          << &from - forms << " to " << &to - forms;
    }
  }
}

// Several are written at once.
TEST(AudioConverters, RoundAndLimitEachSampleAlike) {
  // A step of 16 bits is 2 to the power of -15. The first level lies just under half a step and
  // gives 0, the second is exactly half and gives 1, and minus one and a half gives -2, so halves
  // go away from zero. 0.99999 is 32767.67 steps, which rounds to 32768 and is held at 32767. NAN
  // comes out as the lowest level.
  const float levels[] = {0x1.fffffep-17f, 0x1p-16f, -0x1.8p-15f, 0.99999f, 1.5f,
                          -1.5f,           INFINITY, NAN,         -0.25f};
  const std::int16_t expected[] = {0, 1, -2, 32767, 32767, -32768, 32767, -32768, -8192};
  std::vector<std::uint8_t> bytes(sizeof levels), written(sizeof expected);
  std::memcpy(bytes.data(), levels, sizeof levels);
  std::memcpy(written.data(), expected, sizeof expected);
  // Takes the machine's own byte order out of the native flag, because the expected numbers are
  // copied from memory as they lie there.
  const std::uint32_t order = floats & audioIsBigEndian;
  const auto to = pcm(8000, 1, 16, audioIsSigned | audioIsPacked | order);
  EXPECT_EQ(convert(pcm(8000, 1, 32, floats), bytes, to, std::size(levels)), written);
}

// Two channels that lie side by side are read and written together.
TEST(AudioConverters, KeepBothChannelsOfStereo) {
  constexpr std::uint32_t frames = 11, shorts = audioIsSigned | audioIsPacked;
  const struct {
    std::uint32_t bits, flags;
  } forms[] = {{16, shorts}, {16, shorts | audioIsBigEndian}, {32, floats}, {24, shorts}};
  // Weaves two mono streams into one, sample by sample. The sample size follows from the length:
  // 33 bytes for 11 frames are 3 bytes each.
  const auto sideBySide = [](const std::vector<std::uint8_t>& left, const std::vector<std::uint8_t>& right) {
    std::vector<std::uint8_t> both;
    const std::size_t size = left.size() / frames;
    for (std::size_t at = 0; at < left.size(); at += size) {
      for (const auto* const channel : {&left, &right})
        both.insert(both.end(), channel->begin() + at, channel->begin() + at + size);
    }
    return both;
  };
  for (const auto& from : forms) {
    for (const auto& to : forms) {
      const auto source = pcm(8000, 1, 32, floats), one = pcm(8000, 1, from.bits, from.flags),
                 other = pcm(8000, 1, to.bits, to.flags);
      // The two sides carry different tones, so exchanged or mixed channels would show. Each is
      // brought into the source form first, and the stereo result must equal the two mono
      // conversions woven together.
      const auto left = convert(source, tone(8000, 440, frames), one, frames),
                 right = convert(source, tone(8000, 1000, frames), one, frames);
      EXPECT_EQ(convert(pcm(8000, 2, from.bits, from.flags), sideBySide(left, right),
                        pcm(8000, 2, to.bits, to.flags), frames),
                sideBySide(convert(one, left, other, frames), convert(one, right, other, frames)))
          << from.bits << " to " << to.bits;
    }
  }
}

TEST(AudioConverters, KeepTheToneAtAnotherRate) {
  for (const double toRate : {48000.0, 22050.0, 8000.0}) {
    const auto from = pcm(44100, 1, 32, floats), to = pcm(toRate, 1, 32, floats);
    // The input lasts a tenth of a second, which makes 4800, 2205 and 800 frames at the three
    // rates.
    const auto frames = static_cast<std::uint32_t>(std::ceil(4410 * toRate / 44100));
    const std::vector<std::uint8_t> made = convert(from, tone(44100, 440, 4410), to, 4096),
                                    expected = tone(toRate, 440, frames);
    ASSERT_EQ(made.size(), expected.size());
    std::vector<float> a(frames), b(frames);
    std::memcpy(a.data(), made.data(), made.size());
    std::memcpy(b.data(), expected.data(), made.size());
    // At both ends silence begins.
    for (std::uint32_t i = frames / 5; i < frames * 4 / 5; ++i)
      ASSERT_NEAR(a[i], b[i], 0.001) << toRate << ' ' << i;
    // Taking 77 frames out and giving at most 13 in must yield the very same bytes, so the
    // converter has to carry its place and its remaining input from one call to the next.
    EXPECT_EQ(convert(from, tone(44100, 440, 4410), to, 77, 13), made) << "pieces make no difference";
  }
}

TEST(AudioConverters, MixChannelsByTheirPlace) {
  const auto mono = pcm(8000, 1, 8, audioIsSigned), stereo = pcm(8000, 2, 8, audioIsSigned);
  EXPECT_EQ(convert(mono, {1, 2}, stereo, 4), (std::vector<std::uint8_t>{1, 1, 2, 2}));

  AudioConverter* converter = nullptr;
  const auto surround = pcm(8000, 6, 8, audioIsSigned);
  ASSERT_EQ(AudioConverterNew(&surround, &stereo, &converter), 0);
  // The low 16 bits of the tag hold the number of channels, 6 here, which fits the source format.
  const AudioChannelLayout from{121 << 16 | 6, 0, 0}, to{audioLayoutStereo, 0, 0};  // L R C LFE Ls Rs
  EXPECT_EQ(AudioConverterSetProperty(converter, 'icl ', sizeof from, &from), 0);
  EXPECT_EQ(AudioConverterSetProperty(converter, 'ocl ', sizeof to, &to), 0);
  // Four bytes are too few for a layout, so the call must fail, and the stereo layout set before
  // has to stay in force for the mixing below.
  EXPECT_NE(AudioConverterSetProperty(converter, 'ocl ', 4, &to), 0);
  Stream stream{{10, 20, 0, 99, 0, 0, 0, 0, 100, 0, 0, 10}, 6, UINT32_MAX};
  std::uint8_t samples[8] = {};
  AudioBufferList list{1, {{2, sizeof samples, samples}}};
  std::uint32_t packets = 4;
  EXPECT_EQ(AudioConverterFillComplexBuffer(converter, Stream::read, &stream, &packets, &list, nullptr), 0);
  EXPECT_EQ(packets, 2u);
  // In the first frame left and right pass unchanged and the 99 of the LFE channel is left out. In
  // the second the centre goes to both sides at 0.707, 70.7 or 71, and the right surround adds
  // 7.07 to the right side only, 77.8 or 78.
  EXPECT_EQ(std::vector(samples, samples + 4), (std::vector<std::uint8_t>{10, 20, 71, 78}));

  // The converter has met the end of its input, so it is reset and the stream wound back before it
  // is used again.
  EXPECT_EQ(AudioConverterReset(converter), 0);
  stream.at = 0;
  packets = 4;
  // Two bytes hold a single stereo frame of 8 bits, so the room and not the 4 packets asked for
  // sets the limit.
  list.buffers[0].size = 2;
  EXPECT_EQ(AudioConverterFillComplexBuffer(converter, Stream::read, &stream, &packets, &list, nullptr), 0);
  EXPECT_EQ(packets, 1u) << "there is no more room";
  AudioConverterDispose(converter);
}
