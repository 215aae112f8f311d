// Images for tests: a frame is two pixels, the colours of its left and its right half. Their decompressor
// does what the test lets it do, and notes what it was asked.
#pragma once

#include <gtest/gtest.h>

#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

// A pixel format for tests: like 32 bits, but inverted. Only a codec of its own type reads it.
inline constexpr OSType invertedFormat = 'invt';

struct HalvesCodec {
  CodecCapabilities can{.flags = codecCanScale | codecCanMask | codecCanExtract, .wantedPixelSize = 32};
  OSErr answer = noErr;         // of each frame
  bool holdsFrames = false;     // the test completes them
  double seconds = 0;           // that a frame takes, on a stopped clock
  bool swapsBelow = false;      // the halves change places in the lower half of the image
  bool writesInverted = false;  // and nothing else
  int asked = 0, drawn = 0, flushed = 0;
  CodecDecompressParams last;  // what came with the last frame
  ICMFrameTimeRecord lastTime;

  Component component = nullptr;
};

struct Halves {
  Big<std::uint32_t> left, right;
};
inline constexpr std::uint32_t red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, white = 0xFFFFFFFF;

// Registers one more decompressor for such images, which lives until the end of the test's process.
HalvesCodec& addHalvesCodec(OSType manufacturer = 'test');

struct HalvesDescription : TestDescription {
  explicit HalvesDescription(std::int16_t width = 20, std::int16_t height = 10)
      : TestDescription('half', width, height, 32) {}
};

// A white world to draw into.
class Canvas {
 public:
  explicit Canvas(std::int16_t width = 100, std::int16_t height = 100, std::int16_t depth = 32);
  ~Canvas() { DisposeGWorld(world); }
  Canvas(const Canvas&) = delete;
  Canvas& operator=(const Canvas&) = delete;
  std::uint32_t at(std::int16_t h, std::int16_t v) const;

  GWorldPtr world = nullptr;
};
std::uint32_t pixelAt(const PixMap* map, std::int16_t h, std::int16_t v);

// A decompression sequence that ends with the object. Without a matrix the image lies at the origin.
class Sequence {
 public:
  Sequence(ImageDescriptionHandle description, CGrafPtr port, const MatrixRecord* matrix = nullptr,
           RgnHandle mask = nullptr, Component codec = anyCodec);
  ~Sequence() { CDSequenceEnd(sequence_); }
  Sequence(const Sequence&) = delete;
  Sequence& operator=(const Sequence&) = delete;
  operator ICMSequence() const { return sequence_; }

  OSErr draw(std::uint32_t left, std::uint32_t right, std::uint16_t flags = 0,
             ICMCompletionProcRecord* completion = nullptr, const ICMFrameTimeRecord* time = nullptr);
  template <typename Value>
  Value info(OSType selector) const {
    Value value{};
    EXPECT_EQ(ICMSequenceGetInfo(sequence_, selector, &value), noErr);
    return value;
  }

  std::uint16_t answers = 0;  // the out flags of the last frame

 private:
  ICMSequence sequence_ = nullptr;
};
