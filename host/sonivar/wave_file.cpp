#include "host/sonivar/wave_file.h"

#include <algorithm>
#include <bit>

WaveFile::WaveFile(const char* path, double sampleRate, std::uint32_t channels)
    : file_(path, std::ios::binary | std::ios::trunc), sampleRate_(sampleRate), channels_(channels) {
  putHeader();
}

// The numbers of a WAVE file are little-endian.
void WaveFile::put(std::uint32_t value, int bytes) {
  for (; bytes > 0; --bytes, value >>= 8) file_.put(static_cast<char>(value & 0xFF));
}

void WaveFile::putHeader() {
  constexpr std::uint32_t headerSize = 36, isFloat = 3;
  const auto size = static_cast<std::uint32_t>(std::min<std::uint64_t>(size_, UINT32_MAX - headerSize));
  const auto rate = static_cast<std::uint32_t>(sampleRate_);
  file_.write("RIFF", 4);
  put(headerSize + size, 4);
  file_.write("WAVEfmt ", 8);
  put(16, 4);
  put(isFloat, 2);
  put(channels_, 2);
  put(rate, 4);
  put(rate * channels_ * 4, 4);
  put(channels_ * 4, 2);
  put(32, 2);
  file_.write("data", 4);
  put(size, 4);
}

void WaveFile::write(const float* samples, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) put(std::bit_cast<std::uint32_t>(samples[i]), 4);
  size_ += 4 * count;
}

void WaveFile::flush() {
  file_.seekp(0);
  putHeader();
  file_.seekp(0, std::ios::end);
  file_.flush();
}
