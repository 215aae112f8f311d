// Movies with sound that a test makes up.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "host/fixed.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"

// The level of each frame in each channel.
using SoundOf = std::function<double(std::uint32_t frame, std::uint32_t channel)>;

// The phase is worked out anew from the frame number, so no error adds up over a long sound. The
// channel is ignored: all channels get the same wave. At 441 Hz and a rate of 44100 a period takes
// 100 frames, and frame 25 has the full level.
inline SoundOf tone(double frequency, double rate, double level = 0.5) {
  return [=](std::uint32_t frame, std::uint32_t) {
    return level * sineOf(2 * 3.14159265358979323846 * frequency * frame / rate);
  };
}

// Describes plain sound of 16 bits. A layout may be an AudioChannelLayout with its descriptions.
inline OwnedHandle describePlainSound(std::uint32_t rate, std::uint32_t channels,
                                      const AudioChannelLayout* layout = nullptr) {
  // Each sample takes two bytes and a packet is one frame, so packet and frame have the same size:
  // 4 bytes for stereo.
  const std::uint32_t size = 2 * channels;
  const AudioStreamBasicDescription format{static_cast<double>(rate),
                                           'lpcm',
                                           audioIsSigned | audioIsPacked | audioIsBigEndian,
                                           size,
                                           1,
                                           size,
                                           channels,
                                           16,
                                           0};
  SoundDescriptionHandle description = nullptr;
  // Without a layout its size has to be 0 too.
  const auto layoutSize = static_cast<std::uint32_t>(layout ? audioChannelLayoutSize(layout->count) : 0);
  EXPECT_EQ(KMSoundDescriptionCreate(&format, layout, layoutSize, nullptr, 0, 'mvlo', &description), noErr);
  return OwnedHandle(reinterpret_cast<Handle>(description));
}

// Adds a track with 16-bit sound in memory, from its beginning on.
inline Track addSoundTrack(Movie movie, std::uint32_t rate, std::uint32_t channels, std::uint32_t frames,
                           const SoundOf& sound, const AudioChannelLayout* layout = nullptr) {
  // Big-endian in memory, as the description promises with audioIsBigEndian; frame by frame, with
  // the channels of a frame side by side.
  std::vector<Big<std::int16_t>> samples;
  for (std::uint32_t frame = 0; frame < frames; ++frame) {
    // A level has to stay between -1 and 1, or the cast to 16 bits would change it. 0.5 becomes
    // 16383.5 and is rounded away from zero, to 16384.
    for (std::uint32_t channel = 0; channel < channels; ++channel)
      samples.push_back(static_cast<std::int16_t>(std::lround(sound(frame, channel) * 32767)));
  }
  const OwnedHandle description = describePlainSound(rate, channels, layout);
  const Handle data = NewHandle(0);  // the movie's data outlives the test's own
  OwnedHandle reference;
  // A reference of type 'hndl' is a handle that contains the data's handle. So the bytes of the
  // handle itself are copied here, not what it refers to.
  PtrToHand(&data, reference.out(), sizeof data);

  const Track track = NewMovieTrack(movie, 0, 0, 0x100);
  // The time scale is the sample rate, so one unit of media time is one frame, and frame counts
  // serve as durations below.
  const Media media = NewTrackMedia(track, 'soun', static_cast<TimeScale>(rate), reference, 'hndl');
  EXPECT_NE(media, nullptr) << GetMoviesError();
  EXPECT_EQ(BeginMediaEdits(media), noErr);
  // The size is in bytes, the count in frames: each frame is a sample that lasts one unit.
  EXPECT_EQ(AddMediaSample2(media, samples.data(), static_cast<Size>(2 * samples.size()), 1, 0,
                            reinterpret_cast<SampleDescriptionHandle>(Handle{description}),
                            static_cast<std::int32_t>(frames), 0, nullptr),
            noErr);
  EXPECT_EQ(EndMediaEdits(media), noErr);
  // Only now does the track get a duration; before this the sound is in the media but is not
  // played. 0x10000 is a media rate of 1.
  EXPECT_EQ(InsertMediaIntoTrack(track, 0, 0, static_cast<TimeValue>(frames), 0x10000), noErr);
  return track;
}
