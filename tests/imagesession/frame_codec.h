// A frame-based compressor for tests. Its frames are eight bytes: the display number, and the first pixel.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <functional>
#include <vector>

#include "host/mirel/owned.h"
#include "kinemo/kinemo.h"

struct FrameCodec {
  std::size_t held = 0;             // how many frames it holds back
  bool hasTimes = false;            // it gives the frames decode times
  OSErr error = noErr;              // of the next frame
  int callsUntilError = 0;          // of any kind; 0: there is none
  std::vector<int> droppedNumbers;  // display numbers
  bool reorders = false;            // the last of those that it holds comes out first
  std::function<void()> onEncode = {};
  std::optional<MRTypeRef> attributes = {};  // of its buffers, instead of the right ones

  // What it has seen
  ICMCompressorSessionRef session = nullptr;
  std::deque<Owned<ICMCompressorSourceFrameRef>> frames;
  std::vector<bool> keyFrames;
  std::vector<std::uint32_t> passes;
  int prepared = 0, closed = 0, extendedOptions = 0;

  bool failsNow() { return callsUntilError > 0 && --callsUntilError == 0; }
  OSErr emit(ICMCompressorSourceFrameRef source);
  OSErr emitDownTo(std::size_t count);
};
extern FrameCodec codec;
inline constexpr OSErr codecsError = -5;

// 'fram', with extended frame options and passes.
Component addFrameCodec();

// A client.
struct Film {
  struct Frame {
    std::uint32_t decodeNumber, displayNumber, flags;
    TimeValue64 decodeTime, decodeDuration, displayTime;
  };
  std::vector<Frame> frames;
  std::vector<std::uint32_t> tracked;
  std::function<OSErr(ICMCompressionSessionRef, ICMEncodedFrame)> onFrame = {};

  Owned<ICMCompressionSessionOptionsRef> options;
  Owned<ICMCompressionSessionRef> session;

  Film();
  template <typename Value>
  void set(OSType property, Value value) {
    EXPECT_EQ(ICMCompressionSessionOptionsSetProperty(options, 'icso', property, sizeof value, &value),
              noErr);
  }
  OSErr begin(OSType type = 'fram', std::int32_t width = 8, std::int32_t height = 4);
  // A frame of 32 bits with one colour. A duration of 0 is not known.
  OSErr add(TimeValue64 time, TimeValue64 duration, std::uint32_t color = 0,
            ICMCompressionFrameOptionsRef frameOptions = nullptr);
  OSErr complete(TimeValue64 end = 0) { return ICMCompressionSessionCompleteFrames(session, true, 0, end); }
  std::vector<TimeValue64> decodeTimes() const;
  std::vector<TimeValue64> decodeDurations() const;
  std::vector<std::uint32_t> displayNumbers() const;
};

Owned<VIPixelBufferRef> coloredBuffer(std::int32_t width, std::int32_t height, std::uint32_t color);
