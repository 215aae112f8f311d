/*
 * Checks the answers of KMInternalGetAudioInfo and the text that the audio print functions write.
 * The queries that should succeed go through ask, which checks status and size, and the printers
 * go through printed, which turns output for a FILE stream into a string. The sound is described
 * either by a sound description or by a media, whose answers the tests set beforehand in
 * mediaSounds.
 */
#include "kinemo/audio_info.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "host/mirel/owned.h"
#include "host/system.h"
#include "output/sound_descriptions.h"
#include "tests/output/sound_descriptions.h"
#include "tests/output/sound_movie.h"

namespace {

// T must have exactly the size that the library reports for the question, or the size check fails.
// The value starts out zeroed and is returned even after a failed check, as EXPECT_EQ does not
// stop the test.
template <typename T>
T ask(Media media, SoundDescriptionHandle description, OSType question) {
  T value{};
  std::uint32_t size = 0;
  EXPECT_EQ(KMInternalGetAudioInfo(media, description, question, &value, &size), noErr);
  EXPECT_EQ(size, sizeof value);
  return value;
}

template <typename Print>
std::string printed(Print print) {
  char* text = nullptr;
  std::size_t size = 0;
  // open_memstream brings text and size up to date only on a flush or close, so fclose has to come
  // before the copy. The buffer then belongs to the caller and is freed once copied.
  std::FILE* const stream = open_memstream(&text, &size);
  print(stream);
  std::fclose(stream);
  const std::string copy(text, size);
  std::free(text);
  return copy;
}

}  // namespace

TEST(AudioInfo, TellsAboutADescription) {
  const Sound sound(plainSound('twos'));
  EXPECT_EQ(ask<double>(nullptr, sound, 'srat'), 44100);
  EXPECT_EQ(ask<std::uint32_t>(nullptr, sound, 'ccnt'), 2u);
  EXPECT_EQ(ask<std::uint32_t>(nullptr, sound, 'ssiz'), 16u);
  // Two channels of 16 bits take 2 * 2 = 4 bytes, and a packet of this plain format is a single
  // frame.
  EXPECT_EQ(ask<std::uint32_t>(nullptr, sound, 'b/pk'), 4u);
  EXPECT_EQ(ask<std::uint32_t>(nullptr, sound, 'f/pk'), 1u);
  // The caller owns the returned string, hence Owned. The temporary Sound lives until the whole
  // expression is done.
  const Owned<MRStringRef> name(ask<MRStringRef>(nullptr, Sound(packedSound('ima4', 64, 68)), 'frmt'));
  EXPECT_TRUE(MREqual(name, MRLiteral("IMA 4:1")));
  double value = 0;
  // An address that is not null is enough here, since a media together with a description is to be
  // refused with paramErr.
  const auto media = reinterpret_cast<Media>(&value);
  EXPECT_EQ(KMInternalGetAudioInfo(media, sound, 'srat', &value, nullptr), paramErr);
  EXPECT_EQ(KMInternalGetAudioInfo(nullptr, nullptr, 'srat', &value, nullptr), -9402);
  // An unknown question is no error. The value is still 0 afterwards, so neither this call nor the
  // refused ones left anything in it.
  EXPECT_EQ(KMInternalGetAudioInfo(nullptr, sound, 'none', &value, nullptr), noErr);
  EXPECT_EQ(value, 0);
}

TEST(AudioInfo, BelievesTheMediaHandler) {
  const SoundMovie movie;
  Media const media = GetTrackMedia(movie.add());
  const Sound sound(plainSound('twos'));
  // Just the handle is stored, so sound has to outlive the questions to the media.
  mediaSounds[0].description = reinterpret_cast<Handle>(SoundDescriptionHandle(sound));
  mediaSounds[0].rate = 44100;
  EXPECT_EQ(ask<double>(media, nullptr, 'srat'), 44100);
  EXPECT_EQ(ask<std::uint32_t>(media, nullptr, 'ssiz'), 16u);
  mediaSounds[0].rate = 96000;
  // The description still says two channels at 44,100 Hz, but the handler's own rate and channel
  // count win over it.
  mediaSounds[0].channels = 1;
  EXPECT_EQ(ask<double>(media, nullptr, 'srat'), 96000);
  EXPECT_EQ(ask<std::uint32_t>(media, nullptr, 'ccnt'), 1u);
}

TEST(AudioPrinting, DescribesFormats) {
  struct {
    // The flags are sums of bits: 14 is 2 for big-endian, 4 for signed integer and 8 for packed.
    // 0x29 is 1 for float, 8 for packed and 0x20 for deinterleaved. 0x14 lacks the packed bit, so
    // its 24 bits in 4 bytes are called unpacked.
    AudioStreamBasicDescription format;
    const char* text;
  } const cases[] = {
      {{44100, 'lpcm', 14, 4, 1, 4, 2, 16, 0},
       "KM ASBD:   2 ch,  44100 Hz, 'lpcm' (0x0000000E) 16-bit big-endian signed integer\n"},
      {{48000, 'lpcm', 0x29, 4, 1, 4, 2, 32, 0},
       "KM ASBD:   2 ch,  48000 Hz, 'lpcm' (0x00000029) 32-bit little-endian float, deinterleaved\n"},
      {{48000, 'lpcm', 0x14, 4, 1, 4, 1, 24, 0},
       "KM ASBD:   1 ch,  48000 Hz, 'lpcm' (0x00000014) 24-bit little-endian signed integer, unpacked in 4 "
       "bytes high-aligned\n"},
      {{48000, 'flac', 3, 0, 4096, 0, 2, 0, 0},
       "KM ASBD:   2 ch,  48000 Hz, 'flac' (0x00000003) from 24-bit source\n"},
      {{8000, 'ima4', 0, 34, 64, 0, 1, 0, 0},
       "KM ASBD:   1 ch,   8000 Hz, 'ima4' (0x00000000) 0 bits/channel, 34 bytes/packet, 64 frames/packet, 0 "
       "bytes/frame\n"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(printed([&](std::FILE* stream) { PrintBasicDescription(&each.format, stream); }), each.text);
  }
}

TEST(AudioPrinting, DescribesEverythingElse) {
  AudioTimeStamp time{};
  time.sampleTime = 12;
  time.rateScalar = 1;
  // The flags below leave the host time out, so this 5 must not be printed.
  time.hostTime = 5;
  time.flags = sampleTimeIsValid | rateScalarIsValid;
  const std::string text = printed([&](std::FILE* stream) { PrintAudioTimeStamp(&time, stream); });
  // The comparison starts at the first line break, which leaves the heading unchecked.
  EXPECT_EQ(text.substr(text.find('\n')), "\n\tmSampleTime = 12.000000\n\tmRateScalar = 1.000000\n");
  LogRecorder log;
  SyslogPrintAudioTimeStamp(&time);
  // The heading and the two valid fields make three lines.
  EXPECT_EQ(log.lines().size(), 3u);

  const std::string cookie = "0123456789abcdefgh";
  // The 18 bytes make four groups of four and a rest of two, "gh", printed as 0x6768. The prefix
  // is repeated on both lines.
  EXPECT_EQ(printed([&](std::FILE* stream) { PrintMagicCookie(cookie.data(), stream, 18, "-", "Cookie"); }),
            "-Cookie (size = 18)\n-\t0x30313233 0x34353637 0x38396162 0x63646566 0x6768\n");
  EXPECT_EQ(printed([&](std::FILE* stream) { PrintMagicCookie(nullptr, stream, 18, "", ""); }), "");
  const std::string large(10000, 'x');
  // However large the cookie, its text ends at 512 characters.
  EXPECT_EQ(printed([&](std::FILE* stream) { PrintMagicCookie(large.data(), stream, 10000, "", ""); }).size(),
            512u);

  const AudioChannelLayout layout{audioLayoutStereo, 0, 0};
  EXPECT_EQ(printed([&](std::FILE* stream) { PrintAudioChannelLayout(&layout, stream, "", "Layout"); }),
            "Layout Tag=(101L<<16) | 2, Num Chan Descs=0\n");
  const OSType sources[] = {'ispk', 'hdpn'};
  const std::string list = printed([&](std::FILE* stream) { PrintHALDeviceDataSources(sources, 2, stream); });
  EXPECT_EQ(list.substr(list.find('\n')), "\n\tispk\n\thdpn\n");
}
