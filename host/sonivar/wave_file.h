// A WAVE file of 32-bit floats that grows while sound is played.
#pragma once

#include <fstream>
#include <string>

#include "host/types.h"

class WaveFile {
 public:
  WaveFile(const char* path, double sampleRate, std::uint32_t channels);
  void write(const float* samples, std::size_t count);
  // What is in the file is complete then.
  void flush();

 private:
  void writeHeader();
  void writeBytes(const std::string& bytes);

  std::ofstream file_;
  double sampleRate_;
  std::uint32_t channels_;
  std::uint64_t size_ = 0;
};
