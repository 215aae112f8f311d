// What shows the images of halves_codec.h.
#pragma once

#include "halves_codec.h"

inline constexpr std::uint32_t red = 0xFFFF0000, green = 0xFF00FF00, blue = 0xFF0000FF, white = 0xFFFFFFFF;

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
