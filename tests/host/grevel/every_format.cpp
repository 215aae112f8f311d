// Drawing into pixels of every format, compared with the same in 32 bits.
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "host/big.h"
#include "host/grevel/errors.h"
#include "host/pixel_formats.h"
#include "tests/host/grevel/scene.h"

namespace {

constexpr Rect all{0, 0, 16, 42};  // not a whole number of every format's blocks

// A world whose pixels lie in this format.
class WorldIn {
 public:
  // Makes an ordinary world of 32 bits, disposes of its pixels and puts memory of the wanted
  // format in their place. The pixel map is then changed to describe that memory, so all drawing
  // through the world meets the format.
  explicit WorldIn(const PixelFormat& format) {
    EXPECT_EQ(NewGWorld(&world_, 32, &all, nullptr, nullptr, 0), noErr);
    PixMap& map = **GetPortPixMap(world_);
    QRMemDisposeHandle(reinterpret_cast<Handle>(map.baseAddr));
    struct Place {
      Big<std::int32_t> offset, rowBytes;
    };
    const auto planes = static_cast<std::size_t>(format.planeCount());
    // Rows have room for 64 pixels, of which 42 are used. The rest keeps the filling 0x7F, by
    // which isUntouchedBehindItsRows notices writing past the end of a row.
    const std::size_t rowBytes = format.bytesOf(64);
    memory_.resize(planes * (rowBytes * all.bottom + sizeof(Place)), '\x7F');
    for (std::size_t i = 0; planes > 1 && i < planes; ++i) {
      // Formats with several planes begin with a table of big-endian offsets and row lengths, 8
      // bytes for each plane. With three planes the first one starts at 24, and the next one 16
      // rows later.
      const std::size_t offset = planes * sizeof(Place) + i * rowBytes * all.bottom;
      reinterpret_cast<Place*>(memory_.data())[i] = {static_cast<std::int32_t>(offset),
                                                     static_cast<std::int32_t>(rowBytes)};
    }
    map.baseAddr = memory_.data();
    map.version = 0;
    map.rowBytes = static_cast<std::int16_t>(rowBytes | pixelMapMark);
    map.pixelFormat = format.code;
    map.pixelSize = static_cast<std::int16_t>(format.bitsPerPixel());
  }
  // The pixels belong to memory_, so the map has to let go of them before the world is disposed
  // of.
  ~WorldIn() {
    (**GetPortPixMap(world_)).baseAddr = nullptr;
    DisposeGWorld(world_);
  }
  // A copy would dispose of the same world a second time.
  WorldIn(const WorldIn&) = delete;
  WorldIn& operator=(const WorldIn&) = delete;
  operator GWorldPtr() const { return world_; }

  // Also what no picture of 8 bits has, such as video that is brighter than white.
  void fillWithAnything(const PixelFormat& format) {
    const auto planes = static_cast<std::size_t>(format.planeCount());
    std::uint32_t random = 1;
    // Leaves the table of planes alone, without which the pixels couldn't be found. The numbers
    // start from 1 each time, so every run sees the same bytes. The top byte is taken because the
    // low bits of such a sequence repeat quickly.
    for (std::size_t i = planes > 1 ? 8 * planes : 0; i < memory_.size(); ++i)
      memory_[i] = static_cast<char>((random = random * 1664525 + 1013904223) >> 24);
  }

  bool isUntouchedBehindItsRows(const PixelFormat& format) const {
    // Looks only at formats with one plane; for the others the answer is true without a check.
    const std::size_t rowBytes = format.bytesOf(64), used = format.bytesOf(all.right);
    for (std::size_t i = 0; format.planeCount() == 1 && i < memory_.size(); ++i) {
      if (i % rowBytes >= used && memory_[i] != '\x7F') return false;
    }
    return true;
  }

 private:
  GWorldPtr world_ = nullptr;
  std::vector<char> memory_;
};

const BitMap* pixelsOf(GWorldPtr world) { return *GetPortPixMap(world); }

// Colours lie on even columns and rows, which video shares between pixels. What has none may lie anywhere.
void drawOn(GWorldPtr world, const BitMap* picture) {
  constexpr RGBColor red{0xFFFF, 0, 0}, black{}, white{0xFFFF, 0xFFFF, 0xFFFF};
  constexpr Rect left{2, 2, 10, 12}, right{4, 14, 12, 24}, ring{1, 25, 14, 40}, part{0, 0, 4, 6},
      place{10, 2, 14, 8};
  constexpr Pattern stripes{{0xFF, 0, 0xFF, 0, 0xFF, 0, 0xFF, 0}};
  SetGWorld(world, nullptr);
  RGBBackColor(&white);
  EraseRect(&all);
  RGBForeColor(&red);
  PaintRect(&left);
  RGBForeColor(&black);
  PenState pen{{0, 0}, {1, 1}, penCopy, stripes};
  SetPenState(&pen);
  PaintRect(&right);
  // The stripes have left black and white rows. Going over all of them in penXor tries that mode
  // on both.
  pen = {{0, 0}, {1, 1}, penXor, solidPattern};
  SetPenState(&pen);
  PaintRect(&right);
  // The oval and the letter are to be drawn without the pen of the stripes.
  ResetPen();
  FrameOval(&ring);
  MoveTo(28, 11);
  DrawUnicodeText(u"A", 1);
  CopyBits(picture, pixelsOf(world), &part, &place, copyMode, nullptr);
}

}  // namespace

// The same scene is drawn in 32 bits and in each format. Every pixel is then read in two ways:
// directly with GetPixel, and after CopyBits has brought it into 32 bits.
TEST(EveryFormat, CanBeDrawnInAndCopiedFrom) {
  const TestWorld plain(all), back(all), picture({0, 0, 4, 6});
  constexpr RGBColor green{0, 0xFFFF, 0};
  constexpr Rect half{0, 0, 2, 6};
  RGBForeColor(&green);
  PaintRect(&half);
  drawOn(plain, picture.map());
  for (const PixelFormat& format : pixelFormats()) {
    const WorldIn world(format);
    drawOn(world, picture.map());
    SetGWorld(back, nullptr);
    CopyBits(pixelsOf(world), back.map(), &all, &all, copyMode, nullptr);
    EXPECT_EQ(GVError(), noErr);
    std::string differing;
    for (std::int16_t v = 0; v < all.bottom; ++v) {
      for (std::int16_t h = 0; h < all.right; ++h) {
        RGBColor wanted, got, copied;
        GetPixel(plain.map(), h, v, &wanted);
        GetPixel(*GetPortPixMap(world), h, v, &got);
        GetPixel(back.map(), h, v, &copied);
        // Allows for what is lost in conversion: less than 12 steps of an 8-bit channel, each
        // 0x101 in 16 bits.
        const auto isNear = [](int a, int b) { return std::abs(a - b) < 12 * 0x101; };
        // A format of greys can't keep red or green, so pixels that have a colour aren't compared
        // with the plain world there.
        const bool isGrey = format.kind == PixelKind::greys && wanted.red != wanted.green;
        const bool isSame =
            isNear(wanted.red, got.red) && isNear(wanted.green, got.green) && isNear(wanted.blue, got.blue);
        // Between the two ways of reading there is no tolerance: both must give exactly the same
        // colour. The places are gathered in one string, so a format fails once and not for every
        // pixel.
        if (!(isSame || isGrey) || copied != got)
          differing += std::to_string(h) + "," + std::to_string(v) + " ";
      }
    }
    EXPECT_EQ(differing, "") << std::hex << format.code;
    EXPECT_TRUE(world.isUntouchedBehindItsRows(format)) << std::hex << format.code;
  }
}

TEST(EveryFormat, IsWhiteWhereItIsErased) {
  for (const PixelFormat& format : pixelFormats()) {
    WorldIn world(format);
    // Without this, pixels that EraseRect missed could pass for white by chance. White has to be
    // exact here, even for formats that lose something in other colours.
    world.fillWithAnything(format);
    SetGWorld(world, nullptr);
    EraseRect(&all);
    int others = 0;
    for (std::int16_t v = 0; v < all.bottom; ++v) {
      for (std::int16_t h = 0; h < all.right; ++h) {
        RGBColor got;
        GetPixel(*GetPortPixMap(world), h, v, &got);
        others += got != RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
      }
    }
    EXPECT_EQ(others, 0) << std::hex << format.code;
  }
}

TEST(EveryFormat, ThatNobodyKnowsIsRefused) {
  const TestWorld known(all), other(all);
  (**GetPortPixMap(other)).pixelFormat = 'none';
  // The unknown format is tried as source, as destination, and as the port that is painted in.
  CopyBits(other.map(), known.map(), &all, &all, copyMode, nullptr);
  EXPECT_EQ(GVError(), depthErr);
  CopyBits(known.map(), other.map(), &all, &all, copyMode, nullptr);
  EXPECT_EQ(GVError(), depthErr);
  // Clears the error of the copies, so the last check sees only what PaintRect reports.
  LMSetGVErr(noErr);
  SetGWorld(other, nullptr);
  PaintRect(&all);
  EXPECT_EQ(GVError(), depthErr);
}
