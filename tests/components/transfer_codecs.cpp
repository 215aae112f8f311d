// Uncompressed images through image sequences look as if Grevel had copied them.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

namespace {

// Images are drawn from one offscreen World into another by draw(), which runs a decompression
// sequence for a single frame. The tests then compare pixels with those of CopyBits, with known
// bytes, or with the source after a way through another format and back to 32 bits. A new World
// makes itself the current port, and painting goes to that port, so the order in which worlds are
// made and set matters. A Rect is top, left, bottom, right: the worlds are 40 high and 50 wide.
constexpr Rect bounds{0, 0, 40, 50};
constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF}, half{0x8000, 0x8000, 0x8000};

class World {
 public:
  explicit World(OSType format) {
    EXPECT_EQ(KMNewGWorld(&world_, format, &bounds, nullptr, nullptr, 0), noErr);
    SetGWorld(world_, nullptr);
  }
  ~World() { DisposeGWorld(world_); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;

  // Stripes, each in a colour of its own.
  void paint() {
    // Ten stripes of five columns fill the width. The factors keep the colours within 16 bits: red
    // ends at 63000, green falls from 60000 to 15000, and blue alternates between none and full.
    for (std::int16_t i = 0; i < 10; ++i) {
      const Rect stripe{0, static_cast<std::int16_t>(5 * i), 40, static_cast<std::int16_t>(5 * i + 5)};
      const RGBColor color{static_cast<std::uint16_t>(i * 7000), static_cast<std::uint16_t>(60000 - i * 5000),
                           static_cast<std::uint16_t>(i % 2 * 0xFFFF)};
      RGBForeColor(&color);
      PaintRect(&stripe);
    }
    // The foreground goes back to black, because CopyBits tints what it copies with another
    // foreground colour.
    const RGBColor black{};
    RGBForeColor(&black);
  }
  PixMapHandle map() const { return GetPortPixMap(world_); }
  operator CGrafPtr() const { return world_; }
  // Takes whole rows, including any padding at their ends, so places in the string are counted by
  // row bytes and not by width.
  std::string bytes() const {
    return {GetPixBaseAddr(map()), static_cast<std::size_t>(KMGetPixMapHandleRowBytes(map())) * 40};
  }
  // Takes the column first, whereas a Point begins with the row.
  RGBColor at(std::int16_t h, std::int16_t v) const {
    RGBColor color;
    GetPixel(*map(), h, v, &color);
    return color;
  }

 private:
  GWorldPtr world_ = nullptr;
};

// Describes the source's pixels, then begins a sequence, sets the mode and draws one frame,
// skipping what follows the first error. That error is returned, and the sequence and the
// description are released either way. The target is passed as a port and need not be the current
// one.
OSErr draw(const World& from, const World& to, const MatrixRecord& matrix, std::int16_t mode,
           RgnHandle mask) {
  ImageDescriptionHandle description = nullptr;
  EXPECT_EQ(MakeImageDescriptionForPixMap(from.map(), &description), noErr);
  ICMSequence sequence = nullptr;
  OSErr error = DecompressSequenceBegin(&sequence, description, to, nullptr, nullptr, &matrix, mode, mask, 0,
                                        0x200, anyCodec);
  // The colour is the weight for blendMode, here one half, and for transparentMode the colour that
  // is left out, white.
  if (error == noErr) error = SetDSequenceTransferMode(sequence, mode, mode == blendMode ? &half : &white);
  if (error == noErr) {
    error = DecompressSequenceFrameS(sequence, GetPixBaseAddr(from.map()), (*description)->dataSize, 0,
                                     nullptr, nullptr);
  }
  CDSequenceEnd(sequence);
  DisposeHandle(reinterpret_cast<Handle>(description));
  return error;
}

}  // namespace

TEST(TransferCodecs, DrawLikeGrevel) {
  // The mask lacks its upper left corner, so it is no plain rectangle and cannot be replaced by
  // its bounds. SetRectRgn takes left before top, so the corner is 6 wide and 5 high.
  const OwnedRgn corner(NewRgn()), mask(NewRgn());
  SetRectRgn(mask.get(), 3, 4, 33, 30);
  SetRectRgn(corner.get(), 3, 4, 9, 9);
  DiffRgn(mask.get(), corner.get(), mask.get());
  // As it is, at half the size, and at twice the size, which reaches beyond the port.
  constexpr Rect places[] = {bounds, {5, 10, 25, 35}, {0, 0, 80, 100}};
  for (const OSType source : {8, 16, 32}) {
    World from(source);
    from.paint();
    for (const OSType format : {32, 16, 8}) {
      for (const std::int16_t mode : {copyMode, blendMode, transparentMode}) {
        for (const Rect& place : places) {
          // What reaches beyond the port may take two codecs, and colours are rounded twice.
          if (mode != copyMode && place.right > bounds.right) continue;
          for (const RgnHandle region : {RgnHandle{}, mask.get()}) {
            SCOPED_TRACE(std::to_string(source) + " to " + std::to_string(format) + ", mode " +
                         std::to_string(mode) + ", width " + std::to_string(place.right - place.left) +
                         (region ? ", masked" : ""));
            const World drawn(format), copied(format);
            // Both begin with the same ground, since masks, blending and transparency let some of
            // it show through.
            for (const World* world : {&drawn, &copied}) {
              SetGWorld(*world, nullptr);
              EraseRect(&bounds);
            }
            MatrixRecord matrix;
            RectMatrix(&matrix, &bounds, &place);
            ASSERT_EQ(draw(from, drawn, matrix, mode, region), noErr);
            SetGWorld(copied, nullptr);
            // CopyBits finds its weight for blending in the port. What it leaves out in
            // transparentMode is the background colour, white unless it was changed, as in draw().
            SetPortOpColor(copied, &half);
            CopyBits(*from.map(), *copied.map(), &bounds, &place, mode, region);
            // Counting first gives one message for each case instead of up to 2000.
            int different = 0;
            for (std::int16_t v = 0; v < 40; ++v) {
              for (std::int16_t h = 0; h < 50; ++h) different += !(drawn.at(h, v) == copied.at(h, v));
            }
            EXPECT_EQ(different, 0);
          }
        }
      }
    }
  }
}

TEST(TransferCodecs, TellHowLargeAnImageIs) {
  const TestDescription description('raw ', 13, 5, 24);
  std::int32_t size = 0;
  for (const std::int32_t stated : {0, 200}) {
    description->dataSize = stated;
    EXPECT_EQ(GetCompressedImageSize(description, "", 0, nullptr, &size), noErr);
    // Without a stated size, the size is 13 pixels of 3 bytes in 5 rows, 195 bytes. A stated one,
    // here 200, is taken as it is.
    EXPECT_EQ(size, stated ? stated : 13 * 3 * 5);
  }
}

TEST(TransferCodecs, TurnAndMirror) {
  World from(32);
  from.paint();
  MatrixRecord turned = identityMatrix, mirrored = identityMatrix;
  // A quarter turn takes (x, y) to (-y, x), and the shift by 40 brings that back into view. Row i
  // then shows column i of the source; the source row does not matter, since stripes have one
  // colour from top to bottom.
  RotateMatrix(&turned, 90 * 0x10000, 0, 0);
  TranslateMatrix(&turned, 40 * 0x10000, 0);
  // Mirroring takes x to -x and the shift makes that 50 - x, so column 0 shows column 49.
  ScaleMatrix(&mirrored, -0x10000, 0x10000, 0, 0);
  TranslateMatrix(&mirrored, 50 * 0x10000, 0);
  const World one(32), other(32);
  ASSERT_EQ(draw(from, one, turned, copyMode, nullptr), noErr);
  ASSERT_EQ(draw(from, other, mirrored, copyMode, nullptr), noErr);
  for (std::int16_t i = 0; i < 40; ++i) {
    EXPECT_EQ(one.at(7, i), from.at(i, 7)) << i;
    EXPECT_EQ(other.at(i, 7), from.at(static_cast<std::int16_t>(49 - i), 7)) << i;
  }
}

// What a mask protects keeps its bytes, although they lose something on the way through colours.
// The right side is farther away than the left one.
TEST(TransferCodecs, DrawInPerspective) {
  World from(32);
  from.paint();
  MatrixRecord matrix = identityMatrix, mirrored = identityMatrix;
  // 0x40000000 is 1.0 in 2.30 fixed point, so the divisor grows from 1 at column 0 to 2 at column
  // 50, and the right edge lands at 25. The second matrix mirrors the picture and lets the divisor
  // grow from 1 at the top to 2 at the bottom.
  matrix.u = mirrored.u = 0x40000000 / 50;
  mirrored.a = -0x10000;
  mirrored.tx = 50 * 0x10000;
  mirrored.u = 0;
  mirrored.v = 0x40000000 / 40;
  for (const MatrixRecord& each : {matrix, mirrored}) {
    const World drawn(32);
    EraseRect(&bounds);
    ASSERT_EQ(draw(from, drawn, each, copyMode, nullptr), noErr);
    for (const std::int16_t v : {5, 20, 35}) {
      // These columns are the middles of stripes, so a sample that is a pixel off in the source
      // still meets the same colour.
      for (const std::int16_t h : {2, 12, 22, 32, 42}) {
        // Adding 0x8000 maps the centre of the pixel, not its corner; the shift by 16 then gives
        // the pixel in which it lands.
        FixedPoint point{h * 0x10000 + 0x8000, v * 0x10000 + 0x8000};
        ASSERT_EQ(TransformFixedPoints(&each, &point, 1), noErr);
        const auto x = static_cast<std::int16_t>(point.x >> 16), y = static_cast<std::int16_t>(point.y >> 16);
        EXPECT_EQ(drawn.at(x, y), from.at(h, v)) << h << ", " << v;
      }
    }
  }
}

TEST(TransferCodecs, TouchOnlyWhatTheyDraw) {
  World from(32), to('2vuy');
  // The other world was made last and is the current port, so this one must be set before
  // painting.
  SetGWorld(from, nullptr);
  from.paint();
  char* const pixels = GetPixBaseAddr(to.map());
  const std::ptrdiff_t rowBytes = KMGetPixMapHandleRowBytes(to.map());
  // Neighbouring bytes get different values, so a pixel that was written shows up against the old
  // contents.
  for (std::ptrdiff_t i = 0; i < 40 * rowBytes; ++i) pixels[i] = static_cast<char>(i * 37);
  const std::string before = to.bytes();
  const OwnedRgn mask(NewRgn()), more(NewRgn());
  SetRectRgn(mask.get(), 10, 10, 20, 20);
  // A second, separate piece makes the region more than a rectangle.
  SetRectRgn(more.get(), 30, 30, 34, 34);
  UnionRgn(mask.get(), more.get(), mask.get());
  ASSERT_EQ(draw(from, to, identityMatrix, copyMode, mask.get()), noErr);
  const std::string after = to.bytes();
  for (std::int16_t v = 0; v < 40; ++v) {
    // Two pixels share four bytes in '2vuy', so they are compared in pairs. The region's left and
    // right edges are even columns, and no pair is half inside.
    for (std::int16_t h = 0; h < 50; h += 2) {
      const auto place = static_cast<std::size_t>(v * rowBytes + h * 2);
      EXPECT_EQ(after.compare(place, 4, before, place, 4) != 0, PtInRgn({v, h}, mask.get())) << h << " " << v;
    }
  }
}

// A green that only the right shares of brightness keep, or some near to them.
TEST(TransferCodecs, KnowHowFilmsMixTheirColours) {
  const struct {
    std::uint16_t matrix;
    double red, blue;  // in the brightness
  } cases[] = {{1, 0.2126, 0.0722}, {6, 0.299, 0.114}, {7, 0.212, 0.087}, {9, 0.2627, 0.0593}};
  constexpr int green = 200;
  for (const auto& [matrix, red, blue] : cases) {
    // Red and blue are zero, so brightness is the share of green alone and both colour differences
    // are negative. Matrix 1 gives 0.7152 * 200 = 143.04, which becomes 139 in the range from 16
    // to 235, with 60 for cb and 48 for cr.
    const double luma = (1 - red - blue) * green;
    const auto byte = [](double value) { return static_cast<char>(std::lround(value)); };
    const char y = byte(16 + luma * 219 / 255), cb = byte(128 - luma / (2 * (1 - blue)) * 224 / 255),
               cr = byte(128 - luma / (2 * (1 - red)) * 224 / 255);
    const char pixels[] = {cb, y, cr, y};
    const TestDescription film('2vuy', 2, 1);
    const ColorParameters colors{'nclc', 1, 1, matrix};
    ASSERT_EQ(ICMImageDescriptionSetProperty(film, 'idsc', 'nclc', sizeof colors, &colors), noErr);
    const World shown(32);
    constexpr Rect all{0, 0, 1, 2};
    ASSERT_EQ(DecompressImage(pixels, film, shown.map(), &all, &all, copyMode, nullptr), noErr);
    EXPECT_NEAR(shown.at(0, 0).green >> 8, green, 12) << matrix;
  }
}

// Red as it lies in memory, and stripes there and back again.
TEST(TransferCodecs, ReadAndWriteEveryFormat) {
  constexpr int losesColors = -1;
  // The first bytes of a red image in hexadecimal, and how far a colour may be off, in steps of 8
  // bits, after the way back. Formats marked losesColors are checked for their bytes only.
  const struct {
    OSType format;
    const char* red;
    int tolerance;
  } cases[] = {{'BGRA', "0000ffff", 0},
               {'b64a', "ffffffff00000000", 0},
               {'2vuy', "5a51f051", 3},
               {'yuvs', "515a51f0", 3},
               {'v210', "6919053c46a56514c01b951646016f14", 3},
               {'v216', "345a7b5100f07b51", 3},
               {'yuvu', "51da5170", 3},
               {'yuv2', "51da5170", 3},
               {'r408', "ff415af0", 3},
               {'v408', "5a51f0eb", 3},
               {'v308', "f0515a", 3},
               {'v410', "a46514f0", 3},
               {'y420', "51515151", 3},
               {'RGBA', "ff0000ff", 0},
               {'ABGR', "ff0000ff", 0},
               {'24BG', "0000ff", 0},
               {'b48r', "ffff00000000", 0},
               {'b32a', "4c8bffff", losesColors},
               {'b16g', "4c8b", losesColors},
               {'L555', "007c", 8},
               {'L565', "00f8", 8},
               {'5551', "01f8", 8},
               {'B565', "f800", 8}};
  World red(32), stripes(32);
  SetGWorld(red, nullptr);
  constexpr RGBColor pureRed{0xFFFF, 0, 0};
  RGBForeColor(&pureRed);
  PaintRect(&bounds);
  SetGWorld(stripes, nullptr);
  stripes.paint();
  constexpr Rect inside{7, 9, 22, 30};
  const OwnedRgn mask(NewRgn());
  RectRgn(mask.get(), &inside);
  for (const auto& each : cases) {
    // In big-endian order the four characters of the code read from left to right. No zero follows
    // them, so the length is given.
    const Big<OSType> name = each.format;
    SCOPED_TRACE(std::string(reinterpret_cast<const char*>(&name), 4));
    const World there(each.format), back(32);
    ASSERT_EQ(draw(red, there, identityMatrix, copyMode, nullptr), noErr);
    std::string bytes = there.bytes();
    // This format begins with a PlaneRecord. What lies before the offset it names is dropped, so
    // the comparison starts with pixels.
    if (each.format == 'y420') bytes.erase(0, reinterpret_cast<const PlaneRecord*>(bytes.data())->offset);
    std::string start;
    for (std::size_t i = 0; i < std::strlen(each.red) / 2; ++i) {
      constexpr char digits[] = "0123456789abcdef";
      // The mask with 15 also removes the sign bits that a negative char brings along.
      start += digits[bytes[i] >> 4 & 15];
      start += digits[bytes[i] & 15];
    }
    EXPECT_EQ(start, each.red);
    if (each.tolerance == losesColors) continue;
    // The target is still red from the first drawing, so the stripes must appear inside the mask
    // and red must remain outside it.
    ASSERT_EQ(draw(stripes, there, identityMatrix, copyMode, mask.get()), noErr);
    ASSERT_EQ(draw(there, back, identityMatrix, copyMode, nullptr), noErr);
    // In the middle of each stripe, where no pixel shares its colours with another stripe.
    for (std::int16_t h = 2; h < 50; h = static_cast<std::int16_t>(h + 5)) {
      const bool isDrawn = h >= inside.left && h < inside.right;
      const RGBColor got = back.at(h, 10), wanted = (isDrawn ? stripes : red).at(h, 10);
      EXPECT_NEAR(got.red >> 8, wanted.red >> 8, each.tolerance) << h;
      EXPECT_NEAR(got.green >> 8, wanted.green >> 8, each.tolerance) << h;
      EXPECT_NEAR(got.blue >> 8, wanted.blue >> 8, each.tolerance) << h;
    }
  }
}

namespace {

// Numbers up to 40 are depths, where 34, 36 and 40 are greys of 2, 4 and 8 bits; the rest are
// four-character codes. The test below tells the two kinds apart by comparing with 40, so a new
// entry must fit that.
constexpr OSType everyFormat[] = {1,      2,      4,      8,      16,     32,     34,     36,     40,
                                  'BGRA', 'b64a', '2vuy', 'yuvs', 'a2vy', 'r408', 'v408', 'v210', 'v216',
                                  'yuvu', 'yuv2', 'v308', 'v410', 'RGBA', 'ABGR', '24BG', 'y420', 'b48r',
                                  'b32a', 'b16g', 'L555', 'L565', '5551', 'B565'};
// Four-character codes are large numbers and pass the first comparison, so those without colours
// have to be named one by one.
bool hasColors(OSType format) {
  return format >= 8 && format != 34 && format != 36 && format != 40 && format != 'b32a' && format != 'b16g';
}

struct Stripe {
  std::int16_t left, right;
  RGBColor color;
};
// The inner edges 12, 24 and 36 stay even when halved to 6, 12 and 18, so pixels that share
// colours in pairs never straddle two stripes.
constexpr Stripe blackToBlue[] = {
    {0, 12, {}}, {12, 24, white}, {24, 36, {0xFFFF, 0, 0}}, {36, 50, {0, 0, 0xFFFF}}};

std::string nameOf(OSType format) {
  const Big<OSType> name = format;
  return format < 100 ? std::to_string(format) : std::string(reinterpret_cast<const char*>(&name), 4);
}

}  // namespace

// The others are measured in tests/imagesession/every_format.cpp.
TEST(TransferCodecs, LeadFromDepthsToEveryFormatAndBack) {
  const World painted(32);
  for (const Stripe& stripe : blackToBlue) {
    const Rect place{0, stripe.left, 40, stripe.right};
    RGBForeColor(&stripe.color);
    PaintRect(&place);
  }
  MatrixRecord halved = identityMatrix;
  ScaleMatrix(&halved, 0x8000, 0x8000, 0, 0);
  for (const OSType source : everyFormat) {
    const World from(source);
    ASSERT_EQ(draw(painted, from, identityMatrix, copyMode, nullptr), noErr) << nameOf(source);
    for (const OSType format : everyFormat) {
      // Pairs of two four-character codes are left out here; at least one side is a depth.
      if (source > 40 && format > 40) continue;
      const World whole(format), half(format), back(32);
      // The halved picture fills only the upper left quarter, 25 by 20, so row 10 still lies in
      // it. The stripe from 12 to 24 is then read at column 9 instead of 18.
      for (const World* const to : {&whole, &half}) {
        const bool isHalved = to == &half;
        SCOPED_TRACE(nameOf(source) + " to " + nameOf(format) + (isHalved ? ", halved" : ""));
        ASSERT_EQ(draw(from, *to, isHalved ? halved : identityMatrix, copyMode, nullptr), noErr);
        ASSERT_EQ(draw(*to, back, identityMatrix, copyMode, nullptr), noErr);
        for (const Stripe& stripe : blackToBlue) {
          // Comparing red with blue is enough for these four colours: black and white pass, red
          // and blue do not. The latter are checked only if both formats keep colours.
          const bool isGrey = stripe.color.red == stripe.color.blue;
          if (!isGrey && !(hasColors(source) && hasColors(format))) continue;
          const int middle = (stripe.left + stripe.right) / 2;
          const RGBColor got = back.at(static_cast<std::int16_t>(isHalved ? middle / 2 : middle), 10);
          constexpr int tolerance = 12;
          EXPECT_NEAR(got.red >> 8, stripe.color.red >> 8, tolerance) << middle;
          EXPECT_NEAR(got.green >> 8, stripe.color.green >> 8, tolerance) << middle;
          EXPECT_NEAR(got.blue >> 8, stripe.color.blue >> 8, tolerance) << middle;
        }
      }
    }
  }
}

// Between two codecs a turned picture lies in a buffer that it does not fill.
TEST(TransferCodecs, LeaveTheCornersOfTurnedPicturesFree) {
  World black(32);
  SetGWorld(black, nullptr);
  PaintRect(&bounds);
  MatrixRecord turned = identityMatrix;
  // Halved to 25 by 20, turned by 45 degrees and moved right by 20, the picture is a tilted
  // rectangle within columns 6 to 37 and rows 0 to 31, roughly.
  ScaleMatrix(&turned, 0x8000, 0x8000, 0, 0);
  RotateMatrix(&turned, 45 * 0x10000, 0, 0);
  TranslateMatrix(&turned, 20 * 0x10000, 0);
  for (const OSType source : {OSType{32}, OSType{'2vuy'}, OSType{'b64a'}}) {
    const World from(source);
    ASSERT_EQ(draw(black, from, identityMatrix, copyMode, nullptr), noErr);
    for (const OSType format : {OSType{32}, OSType{8}, OSType{'yuvs'}, OSType{'RGBA'}}) {
      SCOPED_TRACE(nameOf(source) + " to " + nameOf(format));
      const World red(32), to(format), back(32);
      SetGWorld(red, nullptr);
      constexpr RGBColor pureRed{0xFFFF, 0, 0};
      RGBForeColor(&pureRed);
      PaintRect(&bounds);
      ASSERT_EQ(draw(red, to, identityMatrix, copyMode, nullptr), noErr);
      ASSERT_EQ(draw(from, to, turned, copyMode, nullptr), noErr);
      ASSERT_EQ(draw(to, back, identityMatrix, copyMode, nullptr), noErr);
      EXPECT_LT(back.at(20, 14).red >> 8, 12);
      // Row before column: these points lie within the box around the turned picture but outside
      // the picture itself, so the red ground must still be there. Column 20 in row 14, tested
      // above, is inside it.
      for (const Point& corner : {Point{2, 8}, Point{2, 36}, Point{30, 8}}) {
        EXPECT_GT(back.at(corner.h, corner.v).red >> 8, 243) << corner.h << ' ' << corner.v;
      }
    }
  }
}
