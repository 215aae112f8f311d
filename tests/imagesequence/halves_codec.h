// Images for tests: a frame is two pixels, the colours of its left and its right half. Their decompressor
// does what the test lets it do, and notes what it was asked.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

// A pixel format for tests: like 32 bits, but inverted. Only a codec of its own type reads it.
inline constexpr OSType invertedFormat = 'invt';

struct HalvesCodec {
  CodecCapabilities can{.flags = codecCanScale | codecCanMask | codecCanExtract, .wantedPixelSize = 32};
  std::int16_t ownWidth = 0, ownHeight = 0;  // with codecChoosesSize
  OSErr answer = noErr;                      // of each frame
  bool holdsFrames = false;                  // the test completes them
  bool holdsUntilFlushed = false;            // and it says that it is busy with them
  bool completesWhenAsked = false;           // or flushed, or closed
  double seconds = 0;                        // that a frame takes, on a stopped clock
  bool swapsBelow = false;                   // the halves change places in the lower half of the image
  bool writesInverted = false;               // and nothing else
  bool isForGraphics = false;         // the test completes the frames with buffers of the graphics processor
  bool isTransparentAbove = false;    // in the upper half, when it is asked for that
  std::function<void()> onBusy = {};  // when it is asked whether it is
  std::thread::id closedBy = {};
  int asked = 0, drawn = 0, flushed = 0;
  std::vector<OSType> toldOfOutput;  // properties of the class 'avad'
  CodecDecompressParams last;        // what came with the last frame
  ICMFrameTimeRecord lastTime;

  Component component = nullptr;
};

struct Halves {
  Big<std::uint32_t> left, right;
};

// Registers one more decompressor for such images, which lives until the end of the test's process.
HalvesCodec& addHalvesCodec(OSType manufacturer = 'test');

struct HalvesDescription : TestDescription {
  explicit HalvesDescription(std::int16_t width = 20, std::int16_t height = 10)
      : TestDescription('half', width, height, 32) {}
};
