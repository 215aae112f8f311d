// A pixel buffer that is read and written one pixel at a time, by a plain description of its bits: what
// transfers are measured by.
#pragma once

#include <array>
#include <functional>
#include <string>
#include <vector>

#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"

struct Pixel {
  double a, r, g, b;  // 0 to 255
};
double greyOf(const Pixel& pixel);

struct PlainFormat;
std::vector<OSType> plainFormats();
std::string nameOf(OSType format);

class PlainImage {
 public:
  PlainImage(OSType format, int width, int height);
  explicit PlainImage(VIPixelBufferRef buffer);

  VIPixelBufferRef buffer() const { return buffer_; }
  int width() const { return VIPixelBufferGetWidth(buffer_); }
  int height() const { return VIPixelBufferGetHeight(buffer_); }

  bool isGrey() const { return hasPart('K'); }
  bool isVideo() const { return !hasPart('K') && !hasPart('R'); }

  // What the pixel's bits say: red, green and blue from 0 to 255, or brightness, blue and red of video, of
  // 256.
  std::array<double, 3> values(int x, int y) const;
  // By how much the next possible value differs.
  double step() const;

  // With the matrix that the buffer states.
  Pixel at(int x, int y) const;
  void set(int x, int y, const Pixel& pixel) const;
  void fill(const std::function<Pixel(int, int)>& color) const;

  void attach(MRStringRef key, MRTypeRef value) const;
  void attach(MRStringRef key, double number) const;
  bool has(MRStringRef key) const { return VIBufferGetAttachment(buffer_, key, nullptr) != nullptr; }
  // Width, height, and how far its middle is right of and below that of the buffer.
  void setAperture(const std::array<int, 4>& sides) const;

 private:
  struct Sample {
    std::size_t plane;
    int bit, bits;  // in a block of its plane
  };
  struct Place {
    std::uint8_t* word;
    int wordBytes, shift, bits;
    bool isLittle;

    int byteShift(int byte) const { return 8 * (isLittle ? byte : wordBytes - 1 - byte); }
    std::uint32_t mask() const { return (1u << bits) - 1; }
  };
  void findSamples();
  bool is709() const;
  bool hasPart(char part) const { return !samples_[static_cast<std::size_t>(part)].empty(); }
  Place placeOf(char part, int x, int y) const;
  std::uint32_t read(char part, int x, int y) const;
  void write(char part, int x, int y, double value) const;
  // As a part of the largest number, and of the number behind it.
  double colorAt(char part, int x, int y) const;
  double videoAt(char part, int x, int y) const;

  const PlainFormat& format_;
  std::array<std::vector<Sample>, 128> samples_;  // of each part, from left to right
  std::vector<int> blockBits_;                    // of each plane
  Owned<VIPixelBufferRef> buffer_;
};
