// What a movie sounds like.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "kinemo/kinemo.h"

// So many frames from a time on, in the movie's own rate: its first channel.
inline std::vector<float> extractSound(Movie movie, TimeValue time, std::uint32_t frames) {
  MovieAudioExtraction extraction = nullptr;
  EXPECT_EQ(MovieAudioExtractionBegin(movie, 0, &extraction), noErr);
  AudioStreamBasicDescription format{};
  EXPECT_EQ(MovieAudioExtractionGetProperty(extraction, 'xaud', 'asbd', sizeof format, &format, nullptr),
            noErr);
  const std::uint32_t channels = format.channelsPerFrame;
  // Only the sample layout changes to interleaved floats; rate and channels stay as the extraction
  // gave them.
  format.formatFlags = audioIsFloat | audioIsPacked | audioIsNativeEndian;
  format.bitsPerChannel = 32;
  format.bytesPerFrame = format.bytesPerPacket = 4 * channels;
  EXPECT_EQ(MovieAudioExtractionSetProperty(extraction, 'xaud', 'asbd', sizeof format, &format), noErr);
  const TimeRecord start{time, GetMovieTimeScale(movie), nullptr};
  EXPECT_EQ(MovieAudioExtractionSetProperty(extraction, 'xmov', 'time', sizeof start, &start), noErr);
  // 100 frames of 2 channels need 200 floats, which are 800 bytes.
  std::vector<float> samples(std::size_t{frames} * channels);
  AudioBufferList buffer{
      1, {{channels, static_cast<std::uint32_t>(samples.size() * sizeof(float)), samples.data()}}};
  // Takes the number of frames wanted and leaves the number delivered, which then sets the length
  // of the answer.
  EXPECT_EQ(MovieAudioExtractionFillBuffer(extraction, &frames, &buffer, nullptr), noErr);
  MovieAudioExtractionEnd(extraction);
  // Works in place, since the source is never before the target: with 2 channels, samples[3] comes
  // from samples[6], which is not yet overwritten.
  for (std::uint32_t i = 0; i < frames; ++i) samples[i] = samples[std::size_t{i} * channels];
  samples.resize(frames);
  return samples;
}
