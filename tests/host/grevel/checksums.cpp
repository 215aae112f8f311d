// What is stored must have the same bytes on every machine: one list for all of them.
#include <gtest/gtest.h>

#include "tests/host/grevel/scene.h"

namespace {

// This is FNV-1a in 32 bits; the product is meant to wrap. The bytes are read as unsigned char,
// since a plain char above 0x7F would be negative on some machines and change the sum.
std::uint32_t checksum(const std::string& bytes) {
  std::uint32_t sum = 2166136261;
  for (const unsigned char c : bytes) sum = (sum ^ c) * 16777619;
  return sum;
}

std::string pixelsOfScene(std::int16_t depth) {
  const TestWorld world({0, 0, 120, 160}, depth);
  drawScene();
  return world.pixels();
}

// Copies the block with its length, so bytes of zero are kept and the handle may be disposed of
// afterwards.
std::string bytesOf(auto handle) {
  const auto plain = reinterpret_cast<Handle>(handle);
  return {*plain, static_cast<std::size_t>(GetHandleSize(plain))};
}

std::string pictureOfScene(std::int16_t depth) {
  const TestWorld world({0, 0, 120, 160}, depth);
  constexpr Rect frame{0, 0, 120, 160};
  const PicHandle picture = OpenPicture(&frame);
  drawScene();
  ClosePicture();
  const std::string bytes = bytesOf(picture);
  KillPicture(picture);
  return bytes;
}

// Collects two ovals and a triangle that overlap, then shrinks and maps the region. 220 rows
// become 77 and 700 columns become 1234, so the result depends on how each coordinate is rounded.
std::string regionOfRing() {
  constexpr Rect outer{-20, -300, 200, 400}, inner{30, 7, 101, 90}, target{0, 0, 77, 1234};
  const TestWorld world;
  const RgnHandle region = NewRgn();
  OpenRgn();
  FrameOval(&outer);
  FrameOval(&inner);
  MoveTo(0, 0);
  LineTo(350, 21);
  LineTo(20, 190);
  LineTo(0, 0);
  CloseRgn(region);
  InsetRgn(region, 2, 1);
  MapRgn(region, &outer, &target);
  const std::string bytes = bytesOf(region);
  DisposeRgn(region);
  return bytes;
}

}  // namespace

TEST(Checksums, AreTheSameOnAllMachines) {
  const struct {
    const char* name;
    std::string bytes;
    std::uint32_t sum;
  } list[] = {
      {"pixels 1", pixelsOfScene(1), 0x51549A17},   {"pixels 2", pixelsOfScene(2), 0x6F70A062},
      {"pixels 4", pixelsOfScene(4), 0x1EDADA31},   {"pixels 8", pixelsOfScene(8), 0xE5B04AB5},
      {"pixels 16", pixelsOfScene(16), 0x6BD5554A}, {"pixels 32", pixelsOfScene(32), 0x12D62B81},
      {"picture", pictureOfScene(32), 0x1F49879B},  {"region", regionOfRing(), 0x72D3283C},
  };
  // Each kind has its own sum, so a failure names the depth or the structure that differs.
  for (const auto& each : list) EXPECT_EQ(checksum(each.bytes), each.sum) << each.name;
}
