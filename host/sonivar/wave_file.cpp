/*
 * Writes samples as a WAVE file whose header is brought up to date in place. The constructor
 * writes a header for no samples, write() appends, and flush() writes the header again with the
 * size reached by then.
 */
#include "host/sonivar/wave_file.h"

#include <algorithm>
#include <bit>

namespace {

// The numbers of a WAVE file are little-endian.
void append(std::string& bytes, std::uint32_t value, int size) {
  // The lowest byte goes first: 44 in four bytes becomes 2C 00 00 00.
  for (; size > 0; --size, value >>= 8) bytes += static_cast<char>(value & 0xFF);
}

}  // namespace

WaveFile::WaveFile(const char* path, double sampleRate, std::uint32_t channels)
    : file_(path, std::ios::binary | std::ios::trunc), sampleRate_(sampleRate), channels_(channels) {
  writeHeader();
}

void WaveFile::writeHeader() {
  constexpr std::uint32_t headerSize = 36, isFloat = 3;
  // The limit keeps the sum with headerSize within 32 bits. For 512 stereo frames size is 4096 and
  // the sum 4132.
  const auto size = static_cast<std::uint32_t>(std::min<std::uint64_t>(size_, UINT32_MAX - headerSize));
  const auto rate = static_cast<std::uint32_t>(sampleRate_);
  std::string header = "RIFF";
  append(header, headerSize + size, 4);
  header += "WAVEfmt ";
  append(header, 16, 4);
  append(header, isFloat, 2);
  append(header, channels_, 2);
  append(header, rate, 4);
  append(header, rate * channels_ * 4, 4);
  append(header, channels_ * 4, 2);
  append(header, 32, 2);
  header += "data";
  append(header, size, 4);
  writeBytes(header);
}

// All at once: `put` of some 32-bit machines loses bytes of 0xFF.
void WaveFile::writeBytes(const std::string& bytes) {
  file_.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
}

void WaveFile::write(const float* samples, std::size_t count) {
  std::string bytes;
  bytes.reserve(4 * count);
  for (std::size_t i = 0; i < count; ++i) append(bytes, std::bit_cast<std::uint32_t>(samples[i]), 4);
  writeBytes(bytes);
  size_ += bytes.size();
}

void WaveFile::flush() {
  // The header has the same 44 bytes each time, so it covers no samples. Afterwards the position
  // must return to the end, where write() goes on.
  file_.seekp(0);
  writeHeader();
  file_.seekp(0, std::ios::end);
  file_.flush();
}
