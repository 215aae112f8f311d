/*
 * Draws one fixed scene into whichever port is current: shapes, then text, then copied pixels,
 * then a comment that goes along with the drawing calls. Colours, pen and text settings stay in
 * the port from one step to the next, so the order of the steps is part of the picture. The pixel
 * copies switch to worlds of their own for a while and come back to the caller's port before they
 * copy into it.
 */
#include "tests/host/grevel/scene.h"

#include <cstdlib>

namespace {

void drawShapes() {
  constexpr Pattern checks{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}};
  constexpr Rect frames[] = {{4, 4, 24, 40}, {4, 44, 25, 81}, {4, 84, 24, 120}};
  constexpr RGBColor red{0xC000, 0x2000, 0x4000}, yellow{0xE000, 0xF000, 0x8000};
  RGBForeColor(&red);
  RGBBackColor(&yellow);
  PaintRect(&frames[0]);
  PaintOval(&frames[1]);
  BackPat(&checks);
  EraseRect(&frames[2]);
  PenState pen{{0, 0}, {2, 3}, penCopy, checks};
  SetPenState(&pen);
  ForeColor(blackColor);
  FrameRect(&frames[1]);
  FrameOval(&frames[2]);
  pen.mode = penXor;
  SetPenState(&pen);
  FrameArc(&frames[0], -30, 200);
  MoveTo(2, 30);
  LineTo(150, 20);
  LineBy(-40, 33);
  // Without this the polygon below would be painted with the checked pattern and the exclusive or
  // that the last pen state left behind.
  ResetPen();

  BeginPolygon();
  MoveTo(10, 40);
  LineTo(50, 70);
  LineTo(60, 35);
  LineTo(10, 40);
  const PolyHandle polygon = EndPolygon();
  PaintPolygon(polygon);
  ForeColor(whiteColor);
  FramePolygon(polygon);
  DisposePolygon(polygon);

  const RgnHandle region = NewRgn();
  OpenRgn();
  constexpr Rect outer{40, 70, 70, 110}, inner{45, 75, 60, 100};
  FrameOval(&outer);
  FrameRect(&inner);
  CloseRgn(region);
  ForeColor(blackColor);
  PaintRgn(region);
  // Five pixels further down and right the region still overlaps its painted self, so the erasing
  // cuts into the black before the outline is drawn.
  OffsetRgn(region, 5, 5);
  EraseRgn(region);
  FrameRgn(region);
  DisposeRgn(region);

  GVProcs standard;
  SetStdCProcs(&standard);
  constexpr Rect round{72, 100, 92, 150};
  standard.rRect(paintVerb, &round, 12, 9);
}

void drawLetters() {
  const char text[] = "Pack my box with five dozen liquor jugs, 0123456789!";
  CGrafPtr port;
  GetPort(&port);
  TextSettings settings{applicationFont, plainFace, 0, 1};
  SetPortText(port, &settings);
  MoveTo(3, 84);
  DrawText(text, 0, 20);
  settings = {systemFont, boldFace | underlineFace, 9, 0};
  SetPortText(port, &settings);
  MoveTo(3, 96);
  // Starts at byte 5 and stops before the closing null: sizeof is 53, so 47 bytes are drawn, and 5
  // + 47 = 52.
  DrawText(text, 5, sizeof text - 6);
  const std::string dots(300, '.');  // more than one piece
  settings = {systemFont, italicFace, 5, 1};
  SetPortText(port, &settings);
  MoveTo(3, 100);
  DrawText(dots.data(), 0, 300);
}

// Pixels of every kind, copied into the current port.
void copyPixels() {
  CGrafPtr port;
  GDHandle device;
  GetGWorld(&port, &device);
  std::uint8_t bits[8] = {0x3C, 0x42, 0xA5, 0x81, 0xA5, 0x99, 0x42, 0x3C};
  const BitMap face{reinterpret_cast<Ptr>(bits), 1, {0, 0, 8, 8}};
  const RgnHandle mask = NewRgn();
  std::int16_t left = 4;
  // The six copies stand side by side: left goes 4, 29, 54 and so on to 129, and the last copy
  // ends at 152, inside the scene's clip at 158.
  for (const std::int16_t depth : {1, 2, 4, 8, 16, 32}) {
    GWorldPtr world;
    constexpr Rect bounds{10, 10, 30, 43};
    if (NewGWorld(&world, depth, &bounds, nullptr, nullptr, 0) != noErr) std::abort();
    SetGWorld(world, nullptr);
    EraseRect(&bounds);
    for (std::int16_t i = 0; i < 16; ++i) {
      // Blue wraps around in 16 bits: for i = 6 the product 0x12000 becomes 0x2000.
      const RGBColor color{static_cast<std::uint16_t>(i * 0x1111),
                           static_cast<std::uint16_t>(0xFFFF - i * 0x1111),
                           static_cast<std::uint16_t>(i * 0x3000)};
      RGBForeColor(&color);
      const Rect stripe{static_cast<std::int16_t>(10 + i), static_cast<std::int16_t>(10 + i), 30,
                        static_cast<std::int16_t>(14 + 2 * i)};
      PaintRect(&stripe);
    }
    // Back to the caller's port first, because its clip and colours are to govern the copy.
    SetGWorld(port, device);
    const BitMap* to = *GetPortPixMap(port);
    constexpr Rect from{11, 13, 27, 36};
    const Rect same{102, left, 118, static_cast<std::int16_t>(left + 23)};
    // Used for depth 4 alone, where it lets 12 of the 23 columns and 7 of the 16 rows through.
    SetRectRgn(mask, left, 103, static_cast<std::int16_t>(left + 12), 110);
    CopyBits(*GetPortPixMap(world), to, &from, &same, copyMode, depth == 4 ? mask : nullptr);
    DisposeGWorld(world);
    left += 25;
  }
  constexpr Rect small{52, 120, 60, 128}, large{30, 126, 50, 156};
  constexpr RGBColor green{0, 0x8000, 0};
  RGBForeColor(&green);
  CopyBits(&face, *GetPortPixMap(port), &face.bounds, &small, copyMode, nullptr);
  CopyBits(&face, *GetPortPixMap(port), &face.bounds, &large, transparentMode, nullptr);
  DisposeRgn(mask);
}

}  // namespace

void drawScene() {
  constexpr Rect clip{2, 2, 117, 158};
  ClipRect(&clip);
  drawShapes();
  drawLetters();
  copyPixels();
  const Handle note = NewHandleClear(5);
  PicComment(100, 5, note);
  DisposeHandle(note);
}
