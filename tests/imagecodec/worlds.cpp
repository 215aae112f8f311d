/*
 * Checks how pixel maps and worlds keep their format, row length and gamma, and that they give
 * back their memory. Long rows and gammas live in an extension block beside the pixel map, and the
 * accessor functions hide where a value is kept. A format that is not built in has to be
 * registered with ICMSetPixelFormatInfo before a world of it can be made. The tests for leaks make
 * one world first and count handles only afterwards, so that what is allocated once does not look
 * like a loss.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstddef>

#include "host/grevel.h"
#include "host/memory.h"
#include "host/testing/memory.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/kinemo.h"
#include "tests/imagecodec/descriptions.h"

namespace {

// Owns a world for the length of a scope. The constructor cannot return its error, so tests read
// it from the field; the world is disposed of in any case, and copies are forbidden because both
// would do so.
class World {
 public:
  World(OSType format, std::int16_t width, std::int16_t height, std::uint32_t flags = 0) {
    // A Rect names the bottom before the right, hence the height before the width.
    const Rect bounds{0, 0, height, width};
    error = KMNewGWorld(&world, format, &bounds, nullptr, nullptr, flags);
  }
  ~World() { DisposeGWorld(world); }
  World(const World&) = delete;
  World& operator=(const World&) = delete;

  PixMapHandle map() const { return GetPortPixMap(world); }

  GWorldPtr world = nullptr;
  OSErr error;
};

}  // namespace

TEST(PixelMapExtension, HoldsLongRowsAndGammas) {
  PixMap map{};
  EXPECT_EQ(KMSetPixMapPtrRowBytes(&map, 0), paramErr);
  // 16383 is 0x3FFF, the most that fits into the 14 bits below the flags. With the top bit set for
  // a pixel map it reads 0xBFFF, and no extension is needed.
  ASSERT_EQ(KMSetPixMapPtrRowBytes(&map, 16383), noErr);
  EXPECT_EQ(static_cast<std::uint16_t>(map.rowBytes), 0xBFFF);
  EXPECT_EQ(map.extension, nullptr);
  // One more does not fit. The field gets the mark 0xBF3F, the real number goes into an extension
  // that is allocated now, and the getter finds it there.
  ASSERT_EQ(KMSetPixMapPtrRowBytes(&map, 16384), noErr);
  EXPECT_EQ(static_cast<std::uint16_t>(map.rowBytes), 0xBF3F);
  EXPECT_EQ(KMGetPixMapPtrRowBytes(&map), 16384);
  ASSERT_EQ(KMSetPixMapPtrRequestedGammaLevel(&map, 0x20000), noErr);
  EXPECT_EQ(KMGetPixMapPtrRequestedGammaLevel(&map), 0x20000);
  // The requested level and the actual one are separate values, and setting one leaves the other
  // alone.
  EXPECT_EQ(KMGetPixMapPtrGammaLevel(&map), 0);

  // Somebody else's block, whose size tells that it is none of these.
  auto* extension = reinterpret_cast<PixMapExtension*>(*map.extension);
  // The block now claims a size that its handle does not have, and is refused. Once the handle is
  // resized to the same 36 bytes, it is accepted.
  extension->size = 36;
  EXPECT_EQ(KMSetPixMapPtrGammaLevel(&map, 1), paramErr);
  QRMemSetHandleSize(map.extension, 36);
  EXPECT_EQ(KMSetPixMapPtrGammaLevel(&map, 1), noErr);
  // The map is a plain record on the stack, so nobody else releases its extension.
  QRMemDisposeHandle(map.extension);
  map.extension = nullptr;
  // The field still holds the mark, but the number it referred to is gone.
  EXPECT_EQ(KMGetPixMapPtrRowBytes(&map), 0);
  EXPECT_EQ(KMGetPixMapHandleGammaLevel(nullptr), 0);
}

TEST(Worlds, HaveRowsAndGammaOfTheirFormat) {
  // Rows of '2vuy' take two bytes a pixel: 1920 * 2 = 3840. Those of 'v210' come in groups of 48
  // pixels and 128 bytes: 720 pixels are 15 groups, or 1920 bytes, and 721 need a 16th, which
  // gives 2048. The 100 bytes of a grey row are padded to 112. The gamma 0x238E4 is about 2.22 and
  // 0x23333 is 2.2.
  const struct {
    OSType format;
    std::int16_t width, height;
    std::int32_t rowBytes;
    Fixed gamma;
  } worlds[] = {{'2vuy', 1920, 1080, 3840, 0x238E4},
                {'2vuy', 720, 480, 1440, 0x23333},
                {'v210', 721, 2, 2048, 0},
                {'v210', 720, 2, 1920, 0},
                {32, 100, 10, 400, 0},
                {40, 100, 10, 112, 0}};
  const ICMPixelFormatInfo v210{sizeof v210, 0, {20}};
  ICMSetPixelFormatInfo('v210', &v210);
  ICMSetPixelFormatInfo(0x12345, &v210);  // neither a depth nor four characters
  for (const auto& each : worlds) {
    const World world(each.format, each.width, each.height);
    ASSERT_EQ(world.error, noErr);
    EXPECT_EQ(KMGetPixMapHandleRowBytes(world.map()), each.rowBytes);
    EXPECT_EQ(KMGetPixMapHandleGammaLevel(world.map()), each.gamma);
    EXPECT_EQ(KMGetPixMapHandleRequestedGammaLevel(world.map()), each.gamma);
  }
  // This number works only because it was registered above; 'none' was not.
  EXPECT_EQ(World(0x12345, 1, 1).error, noErr);
  EXPECT_EQ(World('none', 1, 1).error, depthErr);
  EXPECT_EQ(World(32, 1, 1, 0x3000).error, paramErr);
  EXPECT_EQ(World('2vuy', 1, 1, 0x3000).error, noErr);
  // Grey depths have a colour table. The temporary world lives until the end of the statement,
  // long enough for the comparison.
  EXPECT_EQ((**World(40, 1, 1).map()).colorTable != nullptr, true);
}

TEST(Worlds, LayOutPlanesBehindTheirRecords) {
  const ICMPixelFormatInfo planar{sizeof planar, 3, {8, 8, 8}, 0, {1, 2, 2}, {1, 2, 2}};
  ICMSetPixelFormatInfo('y420', &planar);
  { const World first('y420', 2, 2); }  // what Grevel keeps from then on
  const std::ptrdiff_t handles = HandlesInUse();
  {
    const World world('y420', 640, 480);
    ASSERT_EQ(world.error, noErr);
    // The planes take 656 * 480 = 314880 and twice 336 * 240 = 80640 bytes, with 32 in front
    // 476192 in all. Spread over 480 rows that is a little more than 992, rounded up to 996, and
    // 996 * 480 gives the 478080 of the block.
    EXPECT_EQ(KMGetPixMapHandleRowBytes(world.map()), 996);
    EXPECT_EQ(QRMemGetHandleSize(reinterpret_cast<Handle>((**world.map()).baseAddr)), 478080);
    const auto* planes = reinterpret_cast<const PlaneRecord*>(GetPixBaseAddr(world.map()));
    // Offset and row length of each plane. The first begins behind the records, each other one
    // where the plane before it ends.
    const std::int32_t expected[3][2] = {{32, 656}, {32 + 314880, 336}, {32 + 314880 + 80640, 336}};
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(+planes[i].offset, expected[i][0]);
      EXPECT_EQ(+planes[i].rowBytes, expected[i][1]);
    }
  }
  EXPECT_EQ(HandlesInUse(), handles);
}

TEST(Worlds, DrawIntoTheCallersPixels) {
  std::uint8_t pixels[8 * 64] = {};
  const Rect bounds{10, 20, 18, 28};
  GWorldPtr world = nullptr;
  ASSERT_EQ(KMNewGWorldFromPtr(&world, 32, &bounds, nullptr, nullptr, 0, pixels, 64), noErr);
  SetGWorld(world, nullptr);
  // One pixel, in the second row and third column of the bounds, so it begins at byte 64 + 2 * 4.
  // The bytes 4 before and 4 after it belong to its neighbours and must stay 0.
  const Rect part{11, 22, 12, 23};
  PaintRect(&part);
  const std::uint8_t black[] = {0xFF, 0, 0, 0};
  EXPECT_TRUE(std::equal(black, black + 4, pixels + 64 + 8));
  EXPECT_EQ(pixels[64 + 4], 0);
  EXPECT_EQ(pixels[64 + 12], 0);
  const Rect larger{0, 0, 30, 40};
  // 30 rows of 40 pixels cannot fit into the caller's 512 bytes, so the world has to get pixels of
  // its own.
  EXPECT_EQ(KMUpdateGWorld(&world, '2vuy', &larger, nullptr, nullptr, 0), noErr);
  EXPECT_EQ((**GetPortPixMap(world)).bounds, larger);
  EXPECT_EQ((**GetPortPixMap(world)).pixelFormat.to<OSType>(), OSType{'2vuy'});
  EXPECT_EQ(KMUpdateGWorld(&world, 32, &larger, nullptr, nullptr, 0), noErr);
  EXPECT_EQ((**GetPortPixMap(world)).pixelSize, 32);
  DisposeGWorld(world);
  ASSERT_EQ(KMNewGWorldFromPtr(&world, 24, &bounds, nullptr, nullptr, 0, pixels, 64), noErr);
  EXPECT_EQ((**GetPortPixMap(world)).pixelSize, 24);
  EXPECT_EQ(KMUpdateGWorld(&world, 24, &larger, nullptr, nullptr, 0), noErr);
  EXPECT_EQ((**GetPortPixMap(world)).bounds, larger);
  DisposeGWorld(world);
  EXPECT_EQ(KMNewGWorldFromPtr(&world, 32, &bounds, nullptr, nullptr, 0, nullptr, 64), paramErr);
  // The variable still held the world disposed of above; a failed call has to clear it.
  EXPECT_EQ(world, nullptr);
}

TEST(Worlds, ReleaseEverythingWithoutMemory) {
  { const World first('2vuy', 2, 2); }  // what Grevel keeps from then on
  const std::ptrdiff_t handles = HandlesInUse();
  bool happened = true;
  // Lets the creation fail at one point after the other, until a run ends in which the failure no
  // longer happened.
  for (int n = 1; happened; ++n) {
    GWorldPtr world = nullptr;
    // 20000 pixels are 40000 bytes a row, which needs the extension, so that is among the things
    // to be released.
    const Rect bounds{0, 0, 4, 20000};
    OSErr error;
    {
      // Ends with its block, so that the checks and the disposal below run with memory as usual.
      const MemoryFailure failure(n);
      error = KMNewGWorld(&world, '2vuy', &bounds, nullptr, nullptr, 0);
      happened = failure.happened();
    }
    EXPECT_EQ(error == noErr, world != nullptr);
    DisposeGWorld(world);
    EXPECT_EQ(HandlesInUse(), handles) << n;
  }
}

TEST(Worlds, SuitImagesAndAreDescribed) {
  // An image 30 wide and 20 high of depth 40, which stands for 8 bits of grey. The world has a
  // pixel size of 8 and a colour table with seed 40; the description made from it says depth 8 and
  // table 40.
  const TestDescription grey('jpeg', 30, 20, 40);
  GWorldPtr world = nullptr;
  ASSERT_EQ(NewImageGWorld(&world, grey, 0), noErr);
  const PixMapHandle map = GetPortPixMap(world);
  EXPECT_EQ((*map)->pixelSize, 8);
  EXPECT_EQ((*map)->bounds, (Rect{0, 0, 20, 30}));
  EXPECT_EQ(+(*(*map)->colorTable)->seed, 40u);
  OwnedHandle made;
  const auto out = reinterpret_cast<ImageDescriptionHandle*>(made.out());
  ASSERT_EQ(MakeImageDescriptionForPixMap(map, out), noErr);
  EXPECT_EQ(+(**out)->codec, OSType{'raw '});
  EXPECT_EQ((**out)->depth, 8);
  EXPECT_EQ((**out)->colorTableID, 40);
  // Rows of 30 bytes are padded to 32, and the padding counts.
  EXPECT_EQ((**out)->dataSize, 20 * 32);
  (*map)->bounds.right = 0;
  // Starts with a handle, so that the null below is seen to come from the call.
  ImageDescriptionHandle none = grey;
  EXPECT_EQ(MakeImageDescriptionForPixMap(map, &none), emptyImage);
  EXPECT_EQ(none, nullptr);
  DisposeGWorld(world);

  const World video('2vuy', 100, 10);
  ASSERT_EQ(MakeImageDescriptionForPixMap(video.map(), reinterpret_cast<ImageDescriptionHandle*>(made.out())),
            noErr);
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{made});
  std::int32_t rowBytes = 0;
  Fixed gamma = 0;
  ICMImageDescriptionGetProperty(description, 'idsc', 'rowb', sizeof rowBytes, &rowBytes, nullptr);
  GetImageDescriptionGammaLevel(description, &gamma);
  EXPECT_EQ(+(*description)->codec, OSType{'2vuy'});
  // 200 bytes of pixels are padded to 224. The width does not tell this, so the description has to
  // carry it.
  EXPECT_EQ(rowBytes, 224);
  EXPECT_EQ(gamma, 0x23333);
}

TEST(Worlds, HoldBandsThatFit) {
  GWorldPtr world = nullptr;
  BandWorld wanted{1920, 9000, 16, 16, 32, nullptr, nullptr, 0, false};
  ASSERT_EQ(GetNewGWorld(&world, wanted), noErr);
  // A band may be lower than what was asked for: 9000 rows are wanted, 5136 are given, a multiple
  // of 16.
  EXPECT_EQ((**GetPortPixMap(world)).bounds, (Rect{0, 0, 5136, 1920}));
  RGBColor color;
  GetPixel(*GetPortPixMap(world), 5, 5, &color);
  EXPECT_EQ(color, (RGBColor{0xFFFF, 0xFFFF, 0xFFFF}));
  const GWorldPtr before = world;
  wanted.height = 5136;
  EXPECT_EQ(GetNewGWorld(&world, wanted), noErr);
  // A world that already has the wanted size is kept, not made anew.
  EXPECT_EQ(world, before);
  wanted.height = 0;
  EXPECT_EQ(GetNewGWorld(&world, wanted), paramErr);
  // A failure leaves no world behind, not even the one from before, so there is nothing to dispose
  // of here.
  EXPECT_EQ(world, nullptr);
}

TEST(PixelMapExtension, IsLeftToCodecs) {
  const World world(16, 30, 10);
  PixMap copy;
  // The copy is made for codecs: it has a plain address and a plain row length without flag bits.
  // The call also changes the state of the pixels and returns the former one, which has to be
  // given back to DoSetPixelsState.
  const std::int32_t state = CleanUpPixMap(&copy, world.map());
  EXPECT_EQ(copy.baseAddr, GetPixBaseAddr(world.map()));
  EXPECT_EQ(copy.rowBytes, KMGetPixMapHandleRowBytes(world.map()));
  EXPECT_EQ(copy.version, 4);
  EXPECT_EQ(copy.pixelFormat, Word(16));
  const std::uint32_t locked = GetPixelsState(world.map());
  DoSetPixelsState(world.map(), state);
  EXPECT_NE(GetPixelsState(world.map()), locked);
}
