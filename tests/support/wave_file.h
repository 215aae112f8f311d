// Reads back the sound that was written into a WAVE file of floats.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <fstream>
#include <string>
#include <vector>

struct Wave {
  std::uint32_t sampleRate = 0, channels = 0;
  std::size_t frames = 0;      // in the file
  std::vector<float> samples;  // interleaved
};

// All of it, or only its last frames: who looks again and again at sound that grows needs no more.
inline Wave readWave(const std::string& path, std::size_t lastFrames = SIZE_MAX) {
  constexpr std::size_t headerSize = 44, sampleSize = sizeof(float);
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  const auto fileSize = static_cast<std::size_t>(std::max<std::streamoff>(file.tellg(), 0));
  const auto read = [&](std::size_t place, std::size_t size) {
    std::string bytes(size, '\0');
    file.seekg(static_cast<std::streamoff>(place)).read(bytes.data(), static_cast<std::streamsize>(size));
    return bytes;
  };
  const auto numberIn = [](const std::string& bytes, std::size_t at) {
    std::uint32_t value = 0;
    for (std::size_t i = 4; i-- > 0;) value = value << 8 | static_cast<std::uint8_t>(bytes[at + i]);
    return value;
  };
  const std::string header = read(0, headerSize);
  if (fileSize < headerSize || numberIn(header, 40) != fileSize - headerSize) {
    ADD_FAILURE() << path << " is not complete";
    return {};
  }
  Wave wave{numberIn(header, 24), numberIn(header, 20) >> 16, 0, {}};
  const std::size_t frameSize = sampleSize * wave.channels;
  wave.frames = (fileSize - headerSize) / frameSize;
  const std::size_t wanted = std::min(lastFrames, wave.frames) * frameSize;
  const std::string bytes = read(fileSize - wanted, wanted);
  for (std::size_t at = 0; at < wanted; at += sampleSize)
    wave.samples.push_back(std::bit_cast<float>(numberIn(bytes, at)));
  return wave;
}
