/*
 * Checks how offscreen worlds are made, refused, drawn into, reshaped and disposed of. The tests
 * read the pixel map and device records behind a world directly and sometimes overwrite their
 * fields, so they rely on the layout of those records as well as on the calls. The current port
 * and device are state that the tests share: a test that makes a world current saves both with
 * GetGWorld and restores them, or expects disposal to bring them back.
 */
#include "host/grevel/worlds.h"

#include <gtest/gtest.h>

#include <string>

#include "host/grevel/devices.h"
#include "host/grevel/shapes.h"
#include "host/grevel/simulatedscreen.h"
#include "host/memory.h"
#include "host/testing/memory.h"

namespace {

// When the field holds the marker, the length stands in the extension instead. Otherwise the mask
// drops the top bit, so a field of 32 with that bit set reads as 32.
std::int32_t rowBytesOf(const PixMap& map) {
  if (static_cast<std::uint16_t>(map.rowBytes) != rowBytesInExtension) return map.rowBytes & 0x7FFF;
  return reinterpret_cast<PixMapExtension*>(*map.extension)->rowBytes;
}

std::uint32_t seedOf(const PixMap& map) { return (**map.colorTable).seed; }

}  // namespace

TEST(Worlds, HaveTheFormThatTheirArgumentsSay) {
  const CTabHandle own = GetCTable(8);
  // Seeds from GetCTSeed are at least 1024, so this one cannot be confused with the seeds 1, 4, 15
  // and 32 expected of worlds made without a table.
  const std::uint32_t seed = GetCTSeed();
  EXPECT_GE(seed, 1024u);
  EXPECT_NE(GetCTSeed(), seed);
  (**own).seed = seed;
  // The narrow bounds are 33 pixels wide, and rows are rounded up to 16 bytes: at depth 1 they
  // need 5 bytes and get 16, at depth 8 they need 33 and get 48, at depth 32 they need 132 and get
  // 144. The wide row needs exactly 4096 * 4 = 16384.
  constexpr Rect narrow{3, -5, 9, 28}, wide{0, 0, 2, 4096};
  const struct {
    std::int16_t depth;
    Rect bounds;
    CTabHandle colors;
    std::uint32_t flags;
    std::int32_t rowBytes;
    std::uint32_t seed;
    std::int16_t pixelSize;
  } cases[] = {
      {1, narrow, nullptr, 0, 16, 1, 1},     {33, narrow, nullptr, 12, 16, 1, 1},
      {4, narrow, nullptr, 2, 32, 4, 4},     {8, narrow, own, 0, 48, seed, 8},
      {8, narrow, own, 2, 48, seed, 8},      {16, narrow, nullptr, 0, 80, 15, 16},
      {32, narrow, nullptr, 0, 144, 32, 32}, {32, wide, nullptr, 0, 16384, 32, 32},
      {32, wide, nullptr, 2, 16384, 32, 32},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE("depth " + std::to_string(each.depth) + ", flags " + std::to_string(each.flags));
    GWorldPtr world;
    ASSERT_EQ(NewGWorld(&world, each.depth, &each.bounds, each.colors, nullptr, each.flags), noErr);
    const PixMap& map = **GetPortPixMap(world);
    const Rect bounds = map.bounds;
    Rect port;
    GetPortBounds(world, &port);
    EXPECT_EQ(bounds, each.bounds);
    EXPECT_EQ(port, each.bounds);
    EXPECT_EQ(rowBytesOf(map), each.rowBytes);
    EXPECT_EQ(+map.version, 2);
    EXPECT_EQ(+map.pixelSize, each.pixelSize);
    EXPECT_EQ(seedOf(map), each.seed);
    // The world must hold a table of its own, which is why the caller's can still be used for the
    // next case and disposed of at the end.
    EXPECT_NE(map.colorTable, each.colors);
    EXPECT_TRUE(IsPortOffscreen(world));

    const GDHandle device = GetGWorldDevice(world);
    if (each.flags & noNewDevice) {
      EXPECT_EQ(device, GetGDevice());
    } else {
      EXPECT_EQ((**device).reference, 0);
      EXPECT_EQ((**device).flags & (deviceIsActive | deviceIsScreen), 0);
      EXPECT_EQ((**(**device).pixMap).baseAddr, map.baseAddr);
      EXPECT_EQ(seedOf(**(**device).pixMap), each.seed);
    }
    CGrafPtr oldPort;
    GDHandle oldDevice, current;
    GetGWorld(&oldPort, &oldDevice);
    // The main device passed here must lose to the device that belongs to the world.
    SetGWorld(world, GetMainDevice());
    EXPECT_EQ(GetGDevice(), device);
    EraseRect(&each.bounds);
    RGBColor last{};
    // The last pixel shows that erasing reached the far corner, at 27, 8 for the narrow bounds.
    GetPixel(&map, static_cast<std::int16_t>(bounds.right - 1), static_cast<std::int16_t>(bounds.bottom - 1),
             &last);
    EXPECT_EQ(last, (RGBColor{0xFFFF, 0xFFFF, 0xFFFF}));
    DisposeGWorld(world);  // while it is current
    // The variable now receives the current port, so the disposed world can no longer be reached
    // through it.
    GetGWorld(&world, &current);
    EXPECT_EQ(world, oldPort);
    EXPECT_EQ(current, oldDevice);
  }
  DisposeHandle(reinterpret_cast<Handle>(own));
}

TEST(Worlds, AreNotMadeFromBadArguments) {
  constexpr Rect good{0, 0, 4, 4}, turned{4, 4, 0, 0}, huge{-32768, -32768, 32767, 32767};
  const auto error = [](std::int16_t depth, const Rect& bounds) {
    // Starting from a value that is not null proves that a failing call itself clears the result.
    auto world = reinterpret_cast<GWorldPtr>(-1);
    const OSErr result = NewGWorld(&world, depth, &bounds, nullptr, nullptr, 0);
    EXPECT_EQ(world, nullptr);
    EXPECT_EQ(GVError(), result);
    return result;
  };
  EXPECT_EQ(error(0, good), depthErr);
  EXPECT_EQ(error(24, good), depthErr);
  EXPECT_EQ(error(32, turned), paramErr);
  EXPECT_EQ(error(32, huge), memFullErr);
  // Each round fails a later request, until n exceeds the number that creation makes and the world
  // succeeds.
  for (int n = 1;; ++n) {  // whatever request fails, nothing leaks and nothing is left behind
    const MemoryFailure failure(n);
    GWorldPtr world;
    const OSErr result = NewGWorld(&world, 8, &good, nullptr, nullptr, 0);
    if (!failure.happened()) {
      EXPECT_EQ(result, noErr);
      DisposeGWorld(world);
      break;
    }
    EXPECT_EQ(result, memFullErr);
    EXPECT_EQ(world, nullptr);
  }
}

TEST(Worlds, GiveBackOnlyPixelsOfTheirOwn) {
  constexpr Rect tiny{0, 0, 1, 1}, bounds{0, 0, 8, 8};
  GWorldPtr world;
  ASSERT_EQ(NewGWorld(&world, 32, &tiny, nullptr, nullptr, 0), noErr);
  // The pixels are replaced by a client's memory, as the library does it.
  std::uint32_t pixels[8][8] = {};
  PixMap& map = **GetPortPixMap(world);
  PixMap& device = **(**GetGWorldDevice(world)).pixMap;
  // At this point baseAddr still holds a handle, which must be disposed of before it is
  // overwritten, since nothing else here keeps it.
  DisposeHandle(reinterpret_cast<Handle>(map.baseAddr));
  for (PixMap* each : {&map, &device}) {
    each->baseAddr = reinterpret_cast<Ptr>(pixels);
    // Version 0 accompanies a plain address; where baseAddr receives another handle below, the
    // version stays as it was.
    each->version = 0;
    each->bounds = bounds;
    each->rowBytes = static_cast<std::int16_t>(32 | pixelMapMark);
  }
  // The world was made for a single pixel, so its visible region is widened to the new 8 by 8
  // bounds before drawing.
  const RgnHandle all = NewRgn();
  RectRgn(all, &bounds);
  SetPortVisRgn(world, all);
  PortChanged(world);
  CGrafPtr port;
  GDHandle screen;
  GetGWorld(&port, &screen);
  SetGWorld(world, nullptr);
  EraseRect(&bounds);
  SetGWorld(port, screen);
  EXPECT_EQ(pixels[7][7], 0xFFFFFFFF);
  DisposeGWorld(world);

  // Or by another handle, which then goes with the world; the address sanitizer tells.
  ASSERT_EQ(NewGWorld(&world, 8, &bounds, nullptr, nullptr, 0), noErr);
  PixMap& second = **GetPortPixMap(world);
  DisposeHandle(reinterpret_cast<Handle>(second.baseAddr));
  // 8 rows of 8 one-byte pixels, each row rounded up to 16 bytes, take 128 bytes.
  second.baseAddr = reinterpret_cast<Ptr>(NewHandle(128));
  DisposeGWorld(world);

  // Pixels that are never to be touched.
  ASSERT_EQ(NewGWorld(&world, 32, &tiny, nullptr, nullptr, 0), noErr);
  PixMap& nowhere = **GetPortPixMap(world);
  DisposeHandle(reinterpret_cast<Handle>(nowhere.baseAddr));
  nowhere.baseAddr = reinterpret_cast<Ptr>(std::intptr_t{-1});
  nowhere.version = 0;
  nowhere.bounds = bounds;
  // A row of 4 bytes cannot hold eight 32-bit pixels. Painting has to leave such a map alone, as a
  // write through the address -1 would crash the test.
  nowhere.rowBytes = static_cast<std::int16_t>(4 | pixelMapMark);
  SetPortVisRgn(world, all);
  SetGWorld(world, nullptr);
  PaintRect(&bounds);
  SetGWorld(port, screen);
  DisposeGWorld(world);
  DisposeRgn(all);
}

TEST(Worlds, ChangeTheirFormInPlace) {
  constexpr Rect small{0, 0, 4, 4}, large{0, 0, 40, 50};
  GWorldPtr world;
  ASSERT_EQ(NewGWorld(&world, 8, &small, nullptr, nullptr, 0), noErr);
  const GWorldPtr same = world;
  const PixMapHandle map = GetPortPixMap(world);
  const GDHandle device = GetGWorldDevice(world);
  const Ptr pixels = (**map).baseAddr;
  EXPECT_EQ(UpdateGWorld(&world, 8, &small, nullptr, nullptr, 0), noErr);
  EXPECT_EQ((**map).baseAddr, pixels);  // nothing to do
  EXPECT_EQ(UpdateGWorld(&world, 5, &small, nullptr, nullptr, 0), depthErr);
  EXPECT_EQ((**map).baseAddr, pixels);
  EXPECT_EQ(UpdateGWorld(&world, 32, &large, nullptr, nullptr, 0), noErr);
  EXPECT_EQ(world, same);
  EXPECT_EQ(GetPortPixMap(world), map);
  EXPECT_EQ(GetGWorldDevice(world), device);
  const Rect bounds = (**map).bounds;
  EXPECT_EQ(bounds, large);
  EXPECT_EQ(+(**map).pixelSize, 32);
  EXPECT_EQ((**(**device).pixMap).baseAddr, (**map).baseAddr);

  // The current device goes along.
  CGrafPtr port;
  GDHandle screen;
  GetGWorld(&port, &screen);
  SetGWorld(world, nullptr);
  // Giving up its own device while the world is current must make the screen current, and the next
  // update must make the new device current in turn.
  EXPECT_EQ(UpdateGWorld(&world, 32, &large, nullptr, screen, noNewDevice), noErr);
  EXPECT_EQ(GetGDevice(), screen);
  EXPECT_EQ(UpdateGWorld(&world, 32, &large, nullptr, nullptr, 0), noErr);
  EXPECT_EQ(GetGDevice(), GetGWorldDevice(world));
  SetGWorld(port, screen);
  DisposeGWorld(world);
}

TEST(Worlds, OutliveTheDeviceThatTheyShare) {
  constexpr Rect bounds{0, 0, 4, 4};
  CGrafPtr port;
  GDHandle screen;
  GetGWorld(&port, &screen);
  GWorldPtr first, second;
  ASSERT_EQ(NewGWorld(&first, 8, &bounds, nullptr, nullptr, 0), noErr);
  ASSERT_EQ(NewGWorld(&second, 8, &bounds, nullptr, GetGWorldDevice(first), noNewDevice), noErr);
  DisposeGWorld(first);
  SetGWorld(second, nullptr);
  EXPECT_EQ(GetGDevice(), GetMainDevice());
  constexpr RGBColor red{0xFFFF, 0, 0};
  // A direct color value shows that the main device is in use, since an index into the 8-bit
  // device could not exceed 255.
  EXPECT_EQ(Color2Index(&red), 0xFF0000u);
  SetGWorld(port, screen);
  DisposeGWorld(second);
}
