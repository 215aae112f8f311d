// Reads back the sound that was written into a WAVE file of floats.
#pragma once

#include <gtest/gtest.h>

#include <bit>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

struct Wave {
  std::uint32_t sampleRate = 0, channels = 0;
  std::vector<float> samples;  // interleaved
};

inline Wave readWave(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(file), {}};
  const auto number = [&](std::size_t at) {
    std::uint32_t value = 0;
    for (std::size_t i = 4; i-- > 0;) value = value << 8 | static_cast<std::uint8_t>(bytes[at + i]);
    return value;
  };
  constexpr std::size_t headerSize = 44;
  if (bytes.size() < headerSize || number(40) != bytes.size() - headerSize) {
    ADD_FAILURE() << path << " is not complete";
    return {};
  }
  Wave wave{number(24), number(20) >> 16, {}};
  for (std::size_t at = headerSize; at < bytes.size(); at += 4)
    wave.samples.push_back(std::bit_cast<float>(number(at)));
  return wave;
}
