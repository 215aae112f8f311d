// Pictures of images, and how much two drawings differ.
#pragma once

#include <string>

#include "descriptions.h"
#include "host/memory.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/single_images.h"
#include "painted_world.h"

// Compresses the pixels of a world and sets up record as a pixel map for the result. The
// description and the data live in the object beside it, so record is to be used no longer than
// the object exists.
class Image {
 public:
  Image(const PaintedWorld& world, OSType type) {
    std::int32_t size = 0;
    EXPECT_EQ(GetMaxCompressionSize(world.pixels(), nullptr, 0, 1024, type, anyCodec, &size), noErr);
    data_.resize(static_cast<std::size_t>(size));
    EXPECT_EQ(CompressImage(world.pixels(), nullptr, 1024, type, description, data_.data()), noErr);
    EXPECT_EQ(SetCompressedPixMapInfo(&record, description, data_.data(), 0, nullptr, nullptr), noErr);
  }
  const TestDescription description;
  PixMap record{};

 private:
  std::string data_;
};

// What `draw` draws, as a picture.
class Recorded {
 public:
  template <typename Draw>
  Recorded(Draw draw, const Rect& frame) {
    // Gives the recording a port, for the constructor only. Its 10 by 10 pixels need not match
    // frame, which is what the picture is opened with.
    const PaintedWorld port({0, 0, 10, 10}, 32, false);
    picture_ = OpenPicture(&frame);
    draw();
    EXPECT_EQ(GVError(), noErr);
    ClosePicture();
    EXPECT_EQ(GVError(), noErr);
  }
  ~Recorded() { KillPicture(picture_); }
  Recorded(const Recorded&) = delete;
  Recorded& operator=(const Recorded&) = delete;
  operator PicHandle() const { return picture_; }
  std::string bytes() const {
    const auto handle = reinterpret_cast<Handle>(picture_);
    return {*handle, static_cast<std::size_t>(GetHandleSize(handle))};
  }

 private:
  PicHandle picture_;
};

// The number of pixels in an area of two worlds with 32 bits.
inline int differences(const PaintedWorld& a, const PaintedWorld& b, const Rect& area) {
  // h and v are coordinates of the world, so the corner of its bounds is subtracted first: with a
  // top of 10, v = 12 is row 2. All 32 bits are compared, and the area must lie within both
  // worlds.
  const auto pixel = [](const PaintedWorld& world, int h, int v) {
    const Rect& all = (**world.pixels()).bounds;
    const std::ptrdiff_t row = std::ptrdiff_t{v - all.top} * KMGetPixMapHandleRowBytes(world.pixels());
    return reinterpret_cast<const std::uint32_t*>(GetPixBaseAddr(world.pixels()) + row)[h - all.left];
  };
  int count = 0;
  for (int v = area.top; v < area.bottom; ++v) {
    for (int h = area.left; h < area.right; ++h) count += pixel(a, h, v) != pixel(b, h, v);
  }
  return count;
}
