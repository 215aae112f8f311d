/*
 * Checks how pixel maps are copied, scaled, clipped and masked, and how regions and quads are
 * mapped by matrices. Several tests take away the transfer codecs and register a decompressor made
 * of prepare and draw. It keeps its last parameters in seen and counts its calls in drawn, so a
 * test can tell whether a copy went through a codec or was done some other way. These globals
 * outlast a test and are seldom reset, so the expected counts hold when a test starts in a fresh
 * process. Much of the painting relies on the World made last being the current port.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/codec_parameters.h"
#include "kinemo/kinemo.h"
#include "tests/support/delivered_codecs.h"

namespace {

// A decompressor that notes what it is to draw, and paints the destination rectangle red.
CodecDecompressParams seen;
int drawn = 0;
// The depth that prepare asks for. A test sets it to 16 so that the decompressor does not fit a
// destination of 32 bits.
std::int16_t wantedPixelSize = 32;
// Read while draw runs, because seen keeps only the pointer to the mask and not its bits.
bool maskCornerIsSet = false;

OSErr prepare(Word, CodecDecompressParams* parameters) {
  // It gets ready for a mask only when there is one.
  const std::uint32_t flags = parameters->maskBits ? std::uint32_t{codecCanMask} : 0;
  *parameters->capabilities = {flags, wantedPixelSize, 0, 0};
  return noErr;
}
// Writes no pixels, so what a test finds in the destination after a call of draw was there before.
OSErr draw(Word, CodecDecompressParams* parameters) {
  // A shallow copy: the pointers in it are later compared or tested for null, but not followed.
  seen = *parameters;
  ++drawn;
  // In a bitmap the highest bit of the first byte is the pixel at the top left.
  if (parameters->maskBits) maskCornerIsSet = *parameters->maskBits->baseAddr & 0x80;
  return noErr;
}
constexpr ComponentOperation operations[] = {{ImageCodecPreDecompressSelector, receiveCall<prepare>},
                                             {ImageCodecBandDecompressSelector, receiveCall<draw>}};

class World {
 public:
  // Leaves the new world as the current port. A PaintRect that follows a declaration of several
  // worlds thus goes into the last of them.
  World(OSType depth, std::int16_t width, std::int16_t height) {
    // A Rect is ordered top, left, bottom, right, so the height comes before the width.
    const Rect bounds{0, 0, height, width};
    KMNewGWorld(&world, depth, &bounds, nullptr, nullptr, 0);
    SetGWorld(world, nullptr);
    EraseRect(&bounds);
  }
  ~World() { DisposeGWorld(world); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;

  PixMap* map() const { return *GetPortPixMap(world); }

  GWorldPtr world = nullptr;
};

// Covers a world 40 wide and 20 high.
constexpr Rect whole{0, 0, 20, 40};

}  // namespace

TEST(CopyBits, GoesThroughTheCodecWhereThatCanDoIt) {
  removeTransferCodecs();
  // With the other transfer codecs gone, this one is there to be chosen for 'raw ' pixels.
  RegisterComponent({{'imdc', 'raw ', 'test', 0, 0}, 1, "Raw", operations, {}});
  const World from(32, 40, 20), to(32, 80, 40);
  const Rect twice{0, 0, 40, 80};
  // The bit 0x80 must be gone from the mode when the codec sees it: seen.transferMode is plain
  // ditherMode.
  EXPECT_EQ(CodecCopyBits(from.map(), to.map(), &whole, &twice, ditherMode | 0x80, nullptr), noErr);
  ASSERT_EQ(drawn, 1);
  // The lines are counted in the source, which has 20, and not in the destination, which has 40.
  EXPECT_EQ(seen.stopLine, 20);
  EXPECT_EQ(seen.accuracy, 0x200u);
  EXPECT_EQ(seen.transferMode, ditherMode);
  EXPECT_EQ(seen.maskRegion, nullptr);
  EXPECT_EQ(seen.destination.baseAddr, GetPixBaseAddr(GetPortPixMap(to.world)));

  // A mask that is a rectangle becomes a smaller copy; any other one a bitmap.
  const OwnedRgn mask(NewRgn()), corner(NewRgn());
  // SetRectRgn takes left, top, right, bottom. The right edge of 200 is cut to the 80 columns of
  // the destination, and half of {10, 20, 30, 80} gives the source {5, 10, 15, 40}.
  SetRectRgn(mask.get(), 20, 10, 200, 30);
  CodecCopyBits(from.map(), to.map(), &whole, &twice, copyMode, mask.get());
  EXPECT_EQ(seen.destinationRect, (Rect{10, 20, 30, 80}));
  EXPECT_EQ(seen.sourceRect, (Rect{5, 10, 15, 40}));
  // Cuts one pixel out of the rectangle and then adds the pixel at 0, 0. The region is no
  // rectangle any more, and the first bit of its bitmap must be set.
  SetRectRgn(corner.get(), 20, 10, 21, 11);
  DiffRgn(mask.get(), corner.get(), mask.get());
  SetRectRgn(corner.get(), 0, 0, 1, 1);
  UnionRgn(mask.get(), corner.get(), mask.get());
  CodecCopyBits(from.map(), to.map(), &whole, &twice, copyMode, mask.get());
  EXPECT_EQ(drawn, 3);
  EXPECT_TRUE(maskCornerIsSet);
  // This mask lies wholly outside the 80 by 40 pixels, so the codec is not called and the count
  // stays at 3.
  SetRectRgn(mask.get(), 100, 100, 200, 200);
  CodecCopyBits(from.map(), to.map(), &whole, &twice, copyMode, mask.get());
  EXPECT_EQ(drawn, 3);

  // Nothing is written, or read, where there are no pixels.
  const World other(32, 1, 1);
  // The tiny world is now the current port, and the copies must not be clipped to it. beyond has
  // the size of the source, so 10 lines and 20 columns of it remain inside. outside has none, and
  // larger starts one line above the source.
  const Rect beyond{30, 60, 50, 100}, outside{50, 90, 70, 130}, larger{-1, 0, 20, 40};
  CodecCopyBits(from.map(), to.map(), &whole, &beyond, copyMode, nullptr);
  EXPECT_EQ(drawn, 4);
  EXPECT_EQ(seen.destinationRect, (Rect{30, 60, 40, 80}));
  EXPECT_EQ(seen.sourceRect, (Rect{0, 0, 10, 20}));
  CodecCopyBits(from.map(), to.map(), &whole, &outside, copyMode, nullptr);
  // A source rectangle that leaves its map is not trimmed as a destination is: the codec gets no
  // call at all.
  CodecCopyBits(from.map(), to.map(), &larger, &whole, copyMode, nullptr);
  EXPECT_EQ(drawn, 4);
}

TEST(CopyBits, FallsBackToGrevel) {
  removeTransferCodecs();
  RegisterComponent({{'imdc', 'raw ', 'test', 0, 0}, 1, "Raw", operations, {}});
  const World from(32, 40, 20), indexed(4, 40, 20), video('2vuy', 40, 20), to(32, 40, 20);
  const RGBColor red{0xFFFF, 0, 0}, black{0, 0, 0};
  // Makes the source red and the destination black, then copies and reads a pixel. The foreground
  // colour belongs to a port, so the red set for the source does not reach the destination. Red in
  // the end can only have come with the copy.
  const auto copies = [&](const World& source, std::int16_t mode) {
    SetGWorld(source.world, nullptr);
    RGBForeColor(&red);
    PaintRect(&whole);
    SetGWorld(to.world, nullptr);
    PaintRect(&whole);
    CodecCopyBits(source.map(), to.map(), &whole, &whole, mode, nullptr);
    RGBColor color;
    GetPixel(to.map(), 3, 3, &color);
    return color.red > 0x8000 && color != black;
  };
  wantedPixelSize = 16;
  EXPECT_TRUE(copies(from, copyMode));
  wantedPixelSize = 32;
  EXPECT_TRUE(copies(indexed, copyMode));
  copies(video, copyMode);  // the codec would take it for colours of 16 bits
  EXPECT_TRUE(copies(from, blendMode | 0x80));
  EXPECT_EQ(drawn, 0);
  // Another resolution in the source map is enough to keep the codec out, though formats and sizes
  // agree.
  from.map()->hRes = 144 << 16;
  EXPECT_TRUE(copies(from, copyMode));
  EXPECT_EQ(drawn, 0);
}

// Each format is painted, read back and compared; the columns are even, since '2vuy' shares colours.
TEST(CopyBits, KnowsTheFormatsOfVideo) {
  for (const OSType format : {'BGRA', '2vuy', 'v308'}) {
    const World there(format, 40, 20), back(32, 40, 20), painted(32, 40, 20);
    constexpr RGBColor red{0xFFFF, 0, 0};
    constexpr Rect right{0, 20, 20, 40}, part{4, 10, 14, 30}, inner{6, 12, 12, 28};
    // painted was made last and is the current port, so the red goes there. Its left half stays
    // white.
    RGBForeColor(&red);
    PaintRect(&right);
    const OwnedRgn mask(NewRgn());
    RectRgn(mask.get(), &inner);
    // Becomes the current port with a black foreground of its own, which is why the next line
    // paints black and not red.
    const World black(32, 40, 20);
    PaintRect(&whole);
    CodecCopyBits(black.map(), there.map(), &whole, &whole, copyMode, nullptr);
    ASSERT_EQ(GVError(), noErr);
    CodecCopyBits(painted.map(), there.map(), &part, &part, copyMode, mask.get());
    ASSERT_EQ(GVError(), noErr);
    CodecCopyBits(there.map(), back.map(), &whole, &whole, copyMode, nullptr);
    ASSERT_EQ(GVError(), noErr);
    const struct {
      std::int16_t h, v;
      std::uint32_t color;
    } points[] = {{2, 2, 0}, {11, 8, 0}, {14, 8, 0xFFFFFF}, {26, 8, 0xFF0000}, {26, 13, 0}};
    for (const auto& [h, v, color] : points) {
      RGBColor seenThere{};
      GetPixel(back.map(), h, v, &seenThere);
      // Compared in steps of 8 bits, with some room for the rounding on the way through video
      // colours.
      EXPECT_NEAR(seenThere.red >> 8, static_cast<int>(color >> 16), 3) << format << " " << h << " " << v;
      EXPECT_NEAR(seenThere.green >> 8, static_cast<int>(color >> 8 & 0xFF), 3);
      EXPECT_NEAR(seenThere.blue >> 8, static_cast<int>(color & 0xFF), 3);
    }
  }
}

// Three columns, each 33 wide, of which the first ones lie outside.
TEST(CopyBits, KeepsTheSizeOfWhatIsPartlyOutside) {
  // The black column starts at -50 + 2 * 33.3, about 17, so pixel 14 is white and 19 is black. If
  // the source were first cut to the whole columns 1 and 2 and these stretched over the 50 visible
  // pixels, the edge would move to 25 and pixel 19 would be white.
  constexpr Rect from{0, 0, 3, 3}, to{0, -50, 100, 50}, last{0, 2, 3, 3};
  for (const OSType format : {OSType{32}, OSType{'BGRA'}}) {
    const World columns(32, 3, 3);
    PaintRect(&last);
    const World source(format, 3, 3), shown(32, 100, 100);
    CodecCopyBits(columns.map(), source.map(), &from, &from, copyMode, nullptr);
    CodecCopyBits(source.map(), shown.map(), &from, &to, copyMode, nullptr);
    RGBColor left{}, right{};
    GetPixel(shown.map(), 14, 50, &left);
    GetPixel(shown.map(), 19, 50, &right);
    EXPECT_EQ(left.red, 0xFFFF);
    EXPECT_EQ(right.red, 0);
  }
}

// Black and white columns become grey, whichever codecs lie between the formats.
TEST(CopyBits, LooksAtEveryPixelWhenItDithers) {
  constexpr Rect half{0, 0, 10, 20};
  const World columns(32, 40, 20);
  // Paints the even columns black, so each pair that is halved into one pixel has one black and
  // one white column.
  for (std::int16_t x = 0; x < 40; x += 2) {
    const Rect column{0, x, 20, static_cast<std::int16_t>(x + 1)};
    PaintRect(&column);
  }
  for (const OSType from : {OSType{32}, OSType{'BGRA'}, OSType{'b64a'}, OSType{'2vuy'}}) {
    for (const OSType to : {OSType{32}, OSType{'BGRA'}, OSType{'b48r'}, OSType{'v210'}}) {
      const World source(from, 40, 20), halved(to, 20, 10), seenThere(32, 20, 10);
      CodecCopyBits(columns.map(), source.map(), &whole, &whole, copyMode, nullptr);
      CodecCopyBits(source.map(), halved.map(), &whole, &half, ditherMode, nullptr);
      CodecCopyBits(halved.map(), seenThere.map(), &half, &half, copyMode, nullptr);
      RGBColor color{};
      GetPixel(seenThere.map(), 7, 5, &color);
      // Half of 255 is about 128. A copy that took only one pixel of each pair would give 0 or
      // 255.
      EXPECT_NEAR(color.green >> 8, 128, 2) << std::hex << from << " to " << to;
    }
  }
}

TEST(CopyBits, NeverForgetsTheMask) {
  removeTransferCodecs();
  RegisterComponent({{'imdc', 'raw ', 'test', 0, 0}, 1, "Raw", operations, {}});
  const World from(32, 40, 20), to(32, 40, 20);
  const OwnedRgn mask(NewRgn()), hole(NewRgn());
  SetRectRgn(mask.get(), 0, 0, 30, 15);
  SetRectRgn(hole.get(), 5, 5, 10, 10);
  // The hole makes the mask more than a rectangle, so the copy can't be done by merely making its
  // rectangles smaller.
  DiffRgn(mask.get(), hole.get(), mask.get());
  bool happened = true;
  // Raises n until a copy runs through without a failure. Each failure on the way may stop the
  // drawing, but must not let it happen without the mask.
  for (int n = 1; happened; ++n) {
    drawn = 0;
    {
      const MemoryFailure failure(n);
      CodecCopyBits(from.map(), to.map(), &whole, &whole, copyMode, mask.get());
      happened = failure.happened();
    }
    EXPECT_TRUE(drawn == 0 || seen.maskBits) << n;
  }
  // Tells of the last round only, since drawn is reset in each. There nothing failed, so the codec
  // must have been used.
  EXPECT_EQ(drawn, 1);
}

TEST(CopyBits, ReachesTheScreensWithinThePortsClip) {
  removeTransferCodecs();
  RegisterComponent({{'imdc', 'raw ', 'test', 0, 0}, 1, "Raw", operations, {}});
  const ScreenSetup screens[] = {{{0, 0, 100, 100}, 32}, {{0, 100, 100, 200}, 32}};
  ConfigureScreens(screens, 2);
  const World from(32, 40, 20);
  const Rect place{10, 20, 90, 180};
  const CGrafPtr port = NewScreenPort(&place);
  SetGWorld(port, nullptr);
  // In the coordinates of the port, whose left edge lies at 20 on the screens. The second screen
  // starts at 100 - 20 = 80 there, so onBoth, from 60 to 100, lies across the border.
  const Rect clip{0, 0, 60, 130}, onSecond{10, 100, 30, 140}, onBoth{10, 60, 30, 100};
  ClipRect(&clip);
  CodecCopyBits(from.map(), *GetPortPixMap(port), &whole, &onSecond, copyMode, nullptr);
  ASSERT_EQ(drawn, 1);
  // The right edge comes from the clip, 130 instead of 140.
  EXPECT_EQ(seen.destinationRect, (Rect{10, 100, 30, 130}));
  EXPECT_EQ(seen.destination.bounds.left, 80);
  // A copy that touches both screens does not go to this codec, so the count stays.
  CodecCopyBits(from.map(), *GetPortPixMap(port), &whole, &onBoth, copyMode, nullptr);
  EXPECT_EQ(drawn, 1);
  EXPECT_EQ(GetCursorState().hidden, 0);
  DisposePort(port);
}

namespace {

PixMap handed;
Rect handedFrom;
Rect handedMask;
// Stands in for a drawing procedure and copies what it is handed. The cast needs a source that is
// a PixMap. Without a mask, handedMask keeps its former value.
void note(const BitMap* source, const Rect* from, const Rect*, std::int16_t, RgnHandle mask) {
  handed = *static_cast<const PixMap*>(source);
  handedFrom = *from;
  if (mask) GetRegionBounds(mask, &handedMask);
}

}  // namespace

TEST(CopyBits, HandsProceduresASourceOfItsOwn) {
  const World from(16, 40, 20);
  const Rect part{5, 10, 15, 30};
  // The procedure gets a map that starts at the part itself: its bounds begin at 0, 0, and its
  // address is moved by 5 rows and by 10 pixels of 2 bytes, which makes the 20 below.
  DoCopyBits(from.map(), from.map(), &part, &part, copyMode, nullptr, false, note);
  EXPECT_EQ(handedFrom, (Rect{0, 0, 10, 20}));
  EXPECT_EQ(handed.bounds, handedFrom);
  EXPECT_EQ(handed.baseAddr - GetPixBaseAddr(GetPortPixMap(from.world)),
            5 * KMGetPixMapPtrRowBytes(from.map()) + 20);

  // The matte is dark in one part only.
  const World matte(8, 40, 20);
  PaintRect(&part);
  // Twice the size of whole, so the dark part {5, 10, 15, 30} becomes 100 + 2 * {5, 10, 15, 30},
  // the rectangle expected of the mask.
  const Rect to{100, 100, 140, 180};
  CheapCopyDeepMask(from.map(), matte.map(), from.map(), &whole, &whole, &to, copyMode, nullptr, note);
  EXPECT_EQ(handedMask, (Rect{110, 120, 130, 160}));
}

TEST(Regions, AreMappedLikePictures) {
  // The region spans 10 to 30 across and 10 to 20 down. It is scaled first and then moved by 5 to
  // the right: with 2 and 3 that gives 25 to 65 and 30 to 60. A negative scale swaps left and
  // right, and the bounds must still come out in order.
  const struct {
    Fixed horizontal, vertical;
    Rect mapped;
  } scales[] = {{1 << 16, 1 << 16, {10, 15, 20, 35}},
                {2 << 16, 3 << 16, {30, 25, 60, 65}},
                {-(1 << 16), 1 << 16, {10, -25, 20, -5}}};
  for (const bool hasHole : {false, true}) {
    for (const auto& scale : scales) {
      const OwnedRgn region(NewRgn()), hole(NewRgn());
      SetRectRgn(region.get(), 10, 10, 30, 20);
      SetRectRgn(hole.get(), 15, 12, 20, 16);
      // The hole lies inside, so it leaves the bounds alone, but the region must not be simplified
      // to a rectangle when it is mapped.
      if (hasHole) DiffRgn(region.get(), hole.get(), region.get());
      MatrixRecord matrix = identityMatrix;
      ScaleMatrix(&matrix, scale.horizontal, scale.vertical, 0, 0);
      TranslateMatrix(&matrix, 5 << 16, 0);
      EXPECT_EQ(TransformRgn(&matrix, region.get()), noErr);
      Rect bounds;
      GetRegionBounds(region.get(), &bounds);
      EXPECT_EQ(bounds, scale.mapped);
      EXPECT_EQ(IsRegionRectangular(region.get()), !hasHole);
    }
  }
}

TEST(Quads, AreMappedOntoEachOther) {
  const auto at = [](int x, int y) { return FixedPoint{x << 16, y << 16}; };
  const FixedPoint rect[] = {at(0, 0), at(0, 100), at(200, 100), at(200, 0)};
  // The corners correspond by index. Opposite sides are not parallel here, so scaling, skewing and
  // moving are not enough and the matrix needs its perspective part.
  const FixedPoint bent[] = {at(10, 20), at(30, 150), at(260, 90), at(180, 5)};
  MatrixRecord matrix;
  ASSERT_EQ(QuadToQuadMatrix(rect, bent, &matrix), noErr);
  // A copy, because TransformFixedPoints changes the points in place.
  FixedPoint points[] = {rect[0], rect[1], rect[2], rect[3]};
  TransformFixedPoints(&matrix, points, 4);
  for (int i = 0; i < 4; ++i) {
    EXPECT_NEAR(points[i].x / 65536.0, bent[i].x / 65536.0, 0.1) << i;
    EXPECT_NEAR(points[i].y / 65536.0, bent[i].y / 65536.0, 0.1) << i;
  }
  EXPECT_EQ(QuadToQuadMatrix(rect, nullptr, &matrix), paramErr);
}
