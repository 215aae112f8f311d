// Copies between all depths, against a plain reference that goes pixel by pixel.
#include "host/grevel/transfer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "host/grevel/pictures.h"
#include "host/grevel/shapes.h"
#include "host/grevel/simulatedscreen.h"
#include "host/grevel/worlds.h"
#include "host/memory.h"
#include "host/testing/memory.h"

namespace {

constexpr std::int16_t depths[] = {1, 2, 4, 8, 16, 32};

// A world with random pixels, or white.
class World {
 public:
  World(std::int16_t depth, const Rect& bounds, std::mt19937* random = nullptr) {
    if (NewGWorld(&world_, depth, &bounds, nullptr, nullptr, noNewDevice) != noErr) std::abort();
    // Goes over the bytes that fill up the rows too. White is all ones in 16 and 32 bits, but
    // index 0 in the depths with a colour table.
    for (Size i = 0; i < size(); ++i)
      pixels()[i] = random ? static_cast<char>((*random)()) : depth > 8 ? -1 : 0;
  }
  ~World() { DisposeGWorld(world_); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;

  operator CGrafPtr() const { return world_; }
  const PixMap& map() const { return **GetPortPixMap(world_); }
  char* pixels() const { return GetPixBaseAddr(GetPortPixMap(world_)); }
  // The upper two bits of rowBytes are not part of the length and are masked off. The result
  // counts whole rows, with what fills them up.
  Size size() const { return (map().rowBytes & 0x3FFF) * (map().bounds.bottom - map().bounds.top); }
  std::string bytes() const { return {pixels(), static_cast<std::size_t>(size())}; }
  RGBColor at(int h, int v) const {
    RGBColor color;
    GetPixel(&map(), static_cast<std::int16_t>(h), static_cast<std::int16_t>(v), &color);
    return color;
  }

 private:
  GWorldPtr world_;
};

int brightness(const RGBColor& color) {
  // The weights add up to 256 and 128 rounds, so white gives 255 and black 0. Pure blue gives (28
  // * 255 + 128) / 256 = 28.
  return (77 * (color.red >> 8) + 151 * (color.green >> 8) + 28 * (color.blue >> 8) + 128) / 256;
}

// The nearest colour that pixels of this map can have.
RGBColor asIn(const PixMap& map, const RGBColor& wanted) {
  if (map.pixelSize == 32) return wanted;
  if (map.pixelSize == 16) {
    // Keeps five bits and repeats the upper three of them below, so that the largest value becomes
    // 0xFF and not 0xF8. For 0x8000 this is 128 | 4 = 0x84, and the factor 0x101 makes it 0x8484.
    const auto cut = [](int c) { return static_cast<std::uint16_t>(((c >> 11 << 3) | c >> 13) * 0x101); };
    return {cut(wanted.red), cut(wanted.green), cut(wanted.blue)};
  }
  const ColorTable& table = **map.colorTable;
  // The table stores the index of its last entry, hence the one added for the count.
  const std::span entries(table.entries, static_cast<std::size_t>(table.last) + 1);
  const bool hasOnlyGreys = std::all_of(entries.begin(), entries.end(), [](const ColorSpec& entry) {
    return entry.red == entry.green && entry.red == entry.blue;
  });
  const int r = wanted.red >> 8, g = wanted.green >> 8, b = wanted.blue >> 8;
  // With greys alone the brightness decides, because the distance in red, green and blue would
  // rate a strong colour differently. Other tables use the squared distance in eight bits per
  // channel.
  const auto distance = [&](const ColorSpec& entry) {
    if (hasOnlyGreys) return std::abs((entry.red >> 8) - brightness(wanted));
    const int red = (entry.red >> 8) - r, green = (entry.green >> 8) - g, blue = (entry.blue >> 8) - b;
    return red * red + green * green + blue * blue;
  };
  // Of entries that are equally near, the first one wins.
  return std::min_element(table.entries, table.entries + table.last + 1,
                          [&](const ColorSpec& a, const ColorSpec& b) { return distance(a) < distance(b); })
      ->color();
}

// Which source coordinate lies under the middle of a destination pixel.
int under(int at, int to, int toSize, int from, int fromSize) {
  // The half makes it the middle of the pixel. When 10 columns from 10 on are spread over 36 from
  // -6 on, column -6 gives 10 + 0.13, so 10, and column 29 gives 10 + 9.86, so 19. The cast rounds
  // toward zero, which is wrong left of the destination, but the caller leaves those places out.
  return from + static_cast<int>((at - to + 0.5) * fromSize / toSize);
}

// Goes row by row from the top left, in the same order as expectedColors, so that the two lists
// can be compared directly.
std::vector<RGBColor> colorsOf(const World& world) {
  std::vector<RGBColor> colors;
  const Rect bounds = world.map().bounds;
  for (int v = bounds.top; v < bounds.bottom; ++v) {
    for (int h = bounds.left; h < bounds.right; ++h) colors.push_back(world.at(h, v));
  }
  return colors;
}

// What a plain copy should leave in `to`.
std::vector<RGBColor> expectedColors(const World& from, const World& to, const Rect& fromRect,
                                     const Rect& toRect, const Rect& clip, RgnHandle mask) {
  // Has to run before the copy, since places that are not copied keep the colour that the
  // destination has now.
  std::vector<RGBColor> colors;
  const Rect bounds = to.map().bounds, source = from.map().bounds;
  for (std::int16_t v = bounds.top; v < bounds.bottom; ++v) {
    for (std::int16_t h = bounds.left; h < bounds.right; ++h) {
      const Point place{v, h};
      const int x =
          under(h, toRect.left, toRect.right - toRect.left, fromRect.left, fromRect.right - fromRect.left);
      const int y =
          under(v, toRect.top, toRect.bottom - toRect.top, fromRect.top, fromRect.bottom - fromRect.top);
      const Point origin{static_cast<std::int16_t>(y), static_cast<std::int16_t>(x)};
      // A place whose origin falls outside of the source keeps its old pixel. This also ensures
      // that the source is not read beyond its bounds in the line below.
      const bool copied = PtInRect(place, &toRect) && PtInRect(place, &clip) && PtInRect(origin, &source) &&
                          (!mask || PtInRgn(place, mask));
      colors.push_back(copied ? asIn(to.map(), from.at(x, y)) : to.at(h, v));
    }
  }
  return colors;
}

class Transfers : public testing::Test {
 protected:
  // Tests make their own worlds current, so the port and device from before are kept here and set
  // again afterwards.
  void SetUp() override { GetGWorld(&port_, &device_); }
  void TearDown() override { SetGWorld(port_, device_); }

 private:
  CGrafPtr port_;
  GDHandle device_;
};

}  // namespace

TEST_F(Transfers, EveryDepthReachesEveryOther) {
  // The bounds start off zero and are 37 pixels wide, so rows in 1, 2 and 4 bits end in the middle
  // of a byte.
  constexpr Rect sourceBounds{-3, 5, 24, 42}, targetBounds{2, -7, 31, 30}, part{0, 9, 20, 38};
  const struct {
    const char* name;
    Rect from, to;
  } places[] = {
      {"same size", part, {6, -3, 26, 26}},
      {"larger", {2, 10, 12, 20}, {3, -6, 30, 29}},
      {"smaller", part, {6, 1, 15, 12}},
      {"other shape", part, {4, -2, 29, 5}},
      {"beyond all edges", {-8, 0, 30, 50}, {-2, -12, 36, 38}},
  };
  std::mt19937 random(11);
  const RgnHandle mask = NewRgn(), hole = NewRgn();
  // SetRectRgn takes left, top, right, bottom, unlike Rect. Taking the hole out gives a region
  // that is no rectangle, so that rows are copied in pieces.
  SetRectRgn(mask, -5, 5, 27, 28);
  SetRectRgn(hole, 3, 9, 8, 20);
  DiffRgn(mask, hole, mask);
  constexpr Rect clip{4, -4, 27, 25};
  for (const std::int16_t fromDepth : depths) {
    for (const std::int16_t toDepth : depths) {
      const World from(fromDepth, sourceBounds, &random);
      for (const auto& place : places) {
        for (const bool masked : {false, true}) {
          for (const bool current : {false, true}) {
            // A new destination for each case, as a copy into a used one could hide pixels that
            // were not written. The seed is fixed, so a failure can be repeated.
            const World to(toDepth, targetBounds, &random);
            if (current) {
              SetGWorld(to, nullptr);
              ClipRect(&clip);
            }
            // The clip belongs to the current port, so it counts only when the destination is that
            // port. Otherwise the map's own bounds are the limit.
            const std::vector<RGBColor> expected = expectedColors(
                from, to, place.from, place.to, current ? clip : targetBounds, masked ? mask : nullptr);
            CopyBits(&from.map(), &to.map(), &place.from, &place.to, copyMode, masked ? mask : nullptr);
            EXPECT_EQ(colorsOf(to), expected)
                << fromDepth << " to " << toDepth << ", " << place.name << (masked ? ", masked" : "")
                << (current ? ", current port" : "");
            // The destination is destroyed at the end of this round and must not be the current
            // port by then.
            SetGWorld(nullptr, nullptr);
          }
        }
      }
    }
  }
  DisposeRgn(mask);
  DisposeRgn(hole);
}

TEST_F(Transfers, SourceAndDestinationMayOverlap) {
  constexpr Rect bounds{0, 0, 20, 30};
  std::mt19937 random(12);
  const RgnHandle mask = NewRgn(), hole = NewRgn();
  SetRectRgn(mask, 0, 0, 30, 20);
  SetRectRgn(hole, 8, 4, 12, 16);
  DiffRgn(mask, hole, mask);
  for (const std::int16_t depth : depths) {
    // The moves go down and right, up and left, and sideways within the same rows. The last one
    // enlarges 12 by 22 pixels to 17 by 26. Whatever order the pixels are copied in, one of these
    // would overwrite pixels that are still to be read.
    for (const Rect& to : {Rect{3, 4, 15, 26}, Rect{0, 1, 12, 23}, Rect{2, 0, 14, 22}, Rect{1, 2, 18, 28}}) {
      constexpr Rect from{2, 2, 14, 24};
      const World world(depth, bounds, &random), copy(depth, bounds);
      // The copy keeps the old pixels, since the world is source and destination at once and
      // changes under the call. Both have the same depth and bounds, hence the same size.
      std::copy_n(world.pixels(), world.size(), copy.pixels());
      const std::vector<RGBColor> expected = expectedColors(copy, world, from, to, bounds, mask);
      CopyBits(&world.map(), &world.map(), &from, &to, copyMode, mask);
      EXPECT_EQ(colorsOf(world), expected) << depth << " to " << to.top << ", " << to.left;
    }
  }
  DisposeRgn(mask);
  DisposeRgn(hole);
}

// The destination's record has other coordinates than the current port, which shows the same pixels.
TEST_F(Transfers, AMaskFollowsThePixels) {
  constexpr Rect bounds{0, 0, 1, 6}, area{10, 20, 11, 26};
  const World from(32, bounds), to(32, bounds);
  std::fill_n(from.pixels(), from.size(), 0);
  SetGWorld(to, nullptr);
  PixMap record = to.map();
  // The record shares the pixels of `to` but calls its first column 20 and its row 10. The mask
  // from 22 to 24 is in these coordinates and so means columns 2 and 3 of the world.
  record.bounds = area;
  const RgnHandle mask = NewRgn();
  SetRectRgn(mask, 22, 10, 24, 11);
  const std::string before = to.bytes();
  {
    // While this object lives, the copy runs out of memory. It must then report that and leave the
    // destination as it was, rather than copy without the mask.
    const MemoryFailure failure(1);
    CopyBits(&from.map(), &record, &bounds, &area, copyMode, mask);
    EXPECT_EQ(GVError(), memFullErr);
    EXPECT_EQ(to.bytes(), before);
  }
  CopyBits(&from.map(), &record, &bounds, &area, copyMode, mask);
  DisposeRgn(mask);
  // The copy that succeeds must also clear the error left by the one that failed.
  EXPECT_EQ(GVError(), noErr);
  for (int h = 0; h < 6; ++h) EXPECT_EQ(to.at(h, 0).red, h == 2 || h == 3 ? 0 : 0xFFFF) << h;
}

TEST_F(Transfers, ModesMixLeaveOutAndDither) {
  constexpr Rect bounds{0, 0, 1, 4};
  const World from(32, bounds), to(32, bounds);
  // Four pixels of four bytes: one that carries no colour, then red, green and blue. The second
  // and fourth pixel differ in that first byte alone.
  const std::string source = "\x01\xFF\x80\x02\xFF\x10\x20\x30\xFF\xFF\xFF\xFF\x09\x10\x20\x30";
  // The length is given because the bytes contain nulls.
  const std::string old("\xFF\x00\x40\x00\xFF\x00\x00\x00\xFF\x00\x00\x00\xFF\x00\x00\x00", 16);
  const auto copied = [&](std::int16_t mode) {
    std::copy_n(source.data(), 16, from.pixels());
    std::copy_n(old.data(), 16, to.pixels());
    CopyBits(&from.map(), &to.map(), &bounds, &bounds, mode, nullptr);
    return to.bytes().substr(0, 16);
  };
  EXPECT_EQ(copied(copyMode), source);  // all four bytes
  // An unknown mode copies plainly, and so does dithering between equal depths.
  EXPECT_EQ(copied(99), source);
  EXPECT_EQ(copied(ditherMode), source);

  CGrafPtr port;
  GetPort(&port);
  // The weight of the source for each channel. In the first pixel red counts in full and gives
  // 0xFF, green by half gives (0x80 + 0x40) / 2 = 0x60, and blue not at all, so the old 0 stays.
  constexpr RGBColor share{0xFFFF, 0x8000, 0}, half{0x8000, 0x8000, 0x8000};
  SetPortOpColor(port, &share);
  EXPECT_EQ(copied(blendMode).substr(1, 3), std::string("\xFF\x60\x00", 3));
  // The weights and colours belong to the port that was current before the test, so they are set
  // back after use.
  SetPortOpColor(port, &half);

  constexpr RGBColor background{0x1000, 0x2000, 0x3000}, white{0xFFFF, 0xFFFF, 0xFFFF};
  // Matches the bytes 0x10, 0x20, 0x30. The second and fourth pixel are left out although their
  // first bytes are 0xFF and 0x09, so that byte must not take part in the comparison.
  RGBBackColor(&background);
  EXPECT_EQ(copied(transparentMode),
            source.substr(0, 4) + old.substr(4, 4) + source.substr(8, 4) + old.substr(12));
  RGBBackColor(&white);
}

TEST_F(Transfers, BitmapsTakeTheColoursOfThePort) {
  // 0x50 is 0101 in its upper four bits: a 1 takes the foreground, red, and a 0 the background,
  // blue.
  char bits[] = {'\x50', 0};
  constexpr Rect bounds{0, 0, 1, 4};
  const BitMap bitmap{bits, 2, bounds};
  const World to(32, bounds);
  constexpr RGBColor red{0xFFFF, 0, 0}, blue{0, 0, 0xFFFF}, black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};
  // Set in the current port, which is not the destination: the copy takes its colours from there.
  RGBForeColor(&red);
  RGBBackColor(&blue);
  CopyBits(&bitmap, &to.map(), &bounds, &bounds, copyMode, nullptr);
  RGBForeColor(&black);
  RGBBackColor(&white);
  EXPECT_EQ(colorsOf(to), (std::vector<RGBColor>{blue, red, blue, red}));
}

TEST_F(Transfers, DitheringKeepsTheMeanBrightness) {
  constexpr Rect large{0, 0, 300, 400}, small{0, 0, 77, 113};
  std::mt19937 random(13);
  const World from(32, large, &random);
  for (int i = 0; i < 300 * 400; ++i) {  // darker to the right, with noise
    // Counts on rows of 1600 bytes that follow each other without a gap. Byte 0 of a pixel is left
    // alone, as it holds no colour.
    char* pixel = from.pixels() + 4 * i;
    for (int channel = 1; channel < 4; ++channel) {
      // The noise adds 0 to 63 to a slope from 180 at the left down to 1 at the right, so the
      // values stay between 1 and 243 and do not overflow a byte.
      pixel[channel] =
          static_cast<char>(static_cast<unsigned char>(pixel[channel]) / 4 + 180 - i % 400 * 180 / 400);
    }
  }
  const auto mean = [](const World& world) {
    double sum = 0;
    const std::vector<RGBColor> colors = colorsOf(world);
    // Dividing by 257 turns 0xFFFF into 255, so the tolerance of 2 below is in steps of eight
    // bits.
    for (const RGBColor& color : colors) sum += color.red / 257.0 + color.green / 257.0 + color.blue / 257.0;
    return sum / (3 * static_cast<double>(colors.size()));
  };
  const double wanted = mean(from);
  for (const std::int16_t depth : depths) {
    const World same(depth, large), shrunken(depth, small);
    CopyBits(&from.map(), &same.map(), &large, &large, ditherMode, nullptr);
    CopyBits(&from.map(), &shrunken.map(), &large, &small, ditherMode, nullptr);
    EXPECT_NEAR(mean(same), wanted, 2) << depth;
    EXPECT_NEAR(mean(shrunken), wanted, 2) << depth;
  }
}

// Red, green and blue of the same brightness must not fall apart where there are only greys.
TEST_F(Transfers, GreysAreAsBrightAsTheColours) {
  constexpr Rect bounds{0, 0, 40, 40};
  const World from(32, bounds);
  CTabHandle const greys = GetCTable(40);
  for (const RGBColor& color : {RGBColor{0xFFFF, 0, 0}, RGBColor{0, 0x8000, 0}, RGBColor{0, 0, 0xFFFF},
                                RGBColor{0xFFFF, 0xC000, 0x4000}}) {
    SetGWorld(from, nullptr);
    RGBForeColor(&color);
    PaintRect(&bounds);
    for (const std::int16_t depth : {1, 2, 8}) {
      const World to(depth, bounds);
      // A second record of the same pixels. It can be given the grey table without changing the
      // world, which goes on to dispose of its own.
      PixMap shown = to.map();
      if (depth == 8) shown.colorTable = greys;
      CopyBits(&from.map(), &shown, &bounds, &bounds, ditherMode, nullptr);
      double sum = 0;
      for (std::int16_t i = 0; i < 1600; ++i) {
        RGBColor pixel;
        GetPixel(&shown, i % 40, i / 40, &pixel);
        // In a grey the three channels are equal, so green will do. For blue, with brightness 28,
        // the mean over 1600 pixels has to lie between 24 and 32.
        sum += pixel.green >> 8;
      }
      EXPECT_NEAR(sum / 1600, brightness(color), 4) << depth;
    }
  }
  DisposeHandle(reinterpret_cast<Handle>(greys));
}

TEST_F(Transfers, MattesSayHowMuchOfTheSourceCounts) {
  constexpr Rect bounds{0, 0, 1, 3}, wide{0, 0, 2, 6};
  const World from(32, bounds), to(32, bounds), matte(8, wide);
  std::copy_n("\xFF\x00\x00\x00\xFF\x00\x00\x00\xFF\x00\x00\x00", 12, from.pixels());
  const CTabHandle greys = GetCTable(40);
  ASSERT_NE(greys, nullptr);
  PixMap grey = matte.map();
  grey.colorTable = greys;
  // Gives the columns in pairs 0, 127 and 255. The matte is twice as large as the source, so each
  // pair in both rows covers one pixel. The second row starts 16 bytes after the first.
  for (int i = 0; i < 6; ++i) matte.pixels()[i] = matte.pixels()[i + 16] = static_cast<char>(i / 2 * 255 / 2);
  CopyDeepMask(&from.map(), &grey, &to.map(), &bounds, &wide, &bounds, copyMode, nullptr);
  EXPECT_EQ(to.at(0, 0).red, 0xFFFF);  // white: nothing of the source
  // In the grey table a higher index is darker, and darker lets more of the source through. Index
  // 127 of 255 mixes black into white about half and half, which leaves 128.
  EXPECT_NEAR(to.at(1, 0).red >> 8, 128, 2);
  EXPECT_EQ(to.at(2, 0).red, 0);
  // What is left out stays so, however little of the rest counts.
  constexpr RGBColor black{0, 0, 0}, white{0xFFFF, 0xFFFF, 0xFFFF};
  const std::string before = to.bytes();
  // The source is black throughout, so with a black background transparentMode leaves out all of
  // it, and the half-dark column of the matte must not mix anything in either.
  RGBBackColor(&black);
  CopyDeepMask(&from.map(), &grey, &to.map(), &bounds, &wide, &bounds, transparentMode, nullptr);
  RGBBackColor(&white);
  EXPECT_EQ(to.bytes(), before);

  // 0x40 is 010 in its first three bits, so only the middle pixel passes.
  char bits[] = {'\x40', 0};
  const BitMap mask{bits, 2, bounds};
  const World other(32, bounds);
  CopyMask(&from.map(), &mask, &other.map(), &bounds, &bounds, &bounds);
  EXPECT_EQ(other.at(0, 0).red, 0xFFFF);
  EXPECT_EQ(other.at(1, 0).red, 0);
  EXPECT_EQ(other.at(2, 0).red, 0xFFFF);

  // A picture keeps what the mask lets through.
  const World recorded(32, bounds);
  SetGWorld(recorded, nullptr);
  const PicHandle picture = OpenPicture(&bounds);
  CopyMask(&from.map(), &mask, &recorded.map(), &bounds, &bounds, &bounds);
  ClosePicture();
  // While the picture is open the call is recorded and not drawn, so the pixel is still white.
  // Playing it must give what the direct copy gave.
  EXPECT_EQ(recorded.at(1, 0).red, 0xFFFF);
  DrawPicture(picture, &bounds);
  EXPECT_EQ(recorded.bytes(), other.bytes());
  KillPicture(picture);
  // The table was lent to the record and not to the world, so it is disposed of here.
  DisposeHandle(reinterpret_cast<Handle>(greys));

  // Of what the matte lets through only what lies in the region.
  char moreBits[] = {'\x60', 0};
  const BitMap more{moreBits, 2, bounds};
  const RgnHandle region = NewRgn();
  SetRectRgn(region, 0, 0, 2, 1);
  for (const bool isRecorded : {false, true}) {
    const World world(32, bounds);
    SetGWorld(world, nullptr);
    // Runs once directly and once through a picture, since the picture has to keep the region
    // together with the mask.
    const PicHandle again = isRecorded ? OpenPicture(&bounds) : nullptr;
    CopyDeepMask(&from.map(), &more, &world.map(), &bounds, &bounds, &bounds, copyMode, region);
    if (isRecorded) {
      ClosePicture();
      DrawPicture(again, &bounds);
      KillPicture(again);
    }
    EXPECT_EQ(world.bytes(), other.bytes()) << isRecorded;
  }
  DisposeRgn(region);
}
