/*
 * Carries 32-bit pictures between a Frame, whose pixels are plain integers, and drawing worlds,
 * whose pixels are big-endian. drawPixels and samplePicture each work through a temporary world
 * and make the earlier port current again before they dispose of it; samplePicture takes its
 * result out with readPixels.
 */
#include "pixels.h"

#include <algorithm>

#include "host/cut.h"
#include "kinemo/offscreen_worlds.h"

Frame emptyPicture(int width, int height) {
  return {width, height,
          std::vector<std::uint32_t>(static_cast<std::size_t>(width) * static_cast<std::size_t>(height))};
}

void readPixels(const PixMap& map, const char* first, int width, int height, Frame* picture) {
  for (int v = 0; v < height; ++v) {
    // The map's rows may be longer than width * 4 bytes, so each start is reckoned with the map's
    // own row length. The picture must already have its full size.
    const auto* row =
        reinterpret_cast<const Big<std::uint32_t>*>(first + std::ptrdiff_t{v} * KMGetPixMapPtrRowBytes(&map));
    std::copy_n(row, width, &picture->pixels[static_cast<std::size_t>(v) * static_cast<std::size_t>(width)]);
  }
}

void drawPixels(const Frame& picture, CGrafPtr port, const Rect& place) {
  const Rect bounds = rectOf(0, 0, picture.height, picture.width);
  // The world uses this memory as its pixels, so it has to last until DisposeGWorld.
  std::vector<Big<std::uint32_t>> pixels(picture.pixels.begin(), picture.pixels.end());
  GWorldPtr world = nullptr;
  if (KMNewGWorldFromPtr(&world, 32, &bounds, nullptr, nullptr, 0, pixels.data(), picture.width * 4) != noErr)
    return;
  CGrafPtr before = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&before, &device);
  SetGWorld(port, nullptr);
  CopyBits(reinterpret_cast<const BitMap*>(*GetPortPixMap(world)),
           reinterpret_cast<const BitMap*>(*GetPortPixMap(port)), &bounds, &place, 0, nullptr);
  SetGWorld(before, device);
  DisposeGWorld(world);
}

Frame samplePicture(PicHandle drawn, int source, int width, int height) {
  Frame picture = emptyPicture(width, height);
  const Rect bounds = rectOf(0, 0, height, width);
  GWorldPtr world = nullptr;
  if (KMNewGWorld(&world, 32, &bounds, nullptr, nullptr, 0) != noErr) return picture;
  CGrafPtr before = nullptr;
  GDHandle device = nullptr;
  GetGWorld(&before, &device);
  SetGWorld(world, nullptr);
  constexpr RGBColor skies[] = {{0x9000, 0xC800, 0xFF00}, {0x3000, 0x3000, 0x7000}},
                     shapes[] = {{0xE800, 0x3000, 0x2000}, {0xFF00, 0xE000, 0x8000}};
  if (drawn) {
    EraseRect(&bounds);
    DrawPicture(drawn, &bounds);
  } else {
    RGBForeColor(&skies[source % 2]);
    PaintRect(&bounds);
    RGBForeColor(&shapes[source % 2]);
    // At 80 by 60, source 0 gets a disc from 40 to 76 across and 12 to 48 down; for the others it
    // starts at 13.
    const Rect disc = rectOf(height / 5, width / (source ? 6 : 2), height * 4 / 5,
                             width / (source ? 6 : 2) + height * 3 / 5);
    PaintOval(&disc);
  }
  SetGWorld(before, device);
  const PixMapHandle map = GetPortPixMap(world);
  // The address of the pixels is good only while they are locked, and the world must last until
  // they are copied.
  LockPixels(map);
  readPixels(**map, GetPixBaseAddr(map), width, height, &picture);
  DisposeGWorld(world);
  return picture;
}
