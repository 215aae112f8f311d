// Draws into a window on the simulated screen and saves what the screen shows:
//   grevel_example screen.ppm
#include <cstdio>
#include <cstring>

#include "host/grevel.h"

namespace {

void write(const char* text, std::int16_t h, std::int16_t v) {
  MoveTo(h, v);
  DrawText(text, 0, static_cast<std::int16_t>(std::strlen(text)));
}

void drawShapes() {
  constexpr RGBColor blue{0x2000, 0x5000, 0xC000}, orange{0xFFFF, 0x9000, 0x2000};
  // Sides are given as top, left, bottom, right: the square is 80 by 80, 20 from the left.
  constexpr Rect square{30, 20, 110, 100}, circle{30, 120, 110, 200}, dial{30, 220, 110, 300};
  RGBForeColor(&blue);
  PaintRect(&square);
  RGBForeColor(&orange);
  PaintOval(&circle);
  PenState pen;
  GetPenState(&pen);
  pen.size = {6, 6};
  SetPenState(&pen);
  // The arc covers 240 degrees and leaves 120 open.
  FrameArc(&dial, -120, 240);
  // Pen and colour stay with the port, so both are set back before the text and later drawing.
  ResetPen();
  ForeColor(blackColor);
  write("Shapes", 20, 20);
}

// Draws into a world of its own and copies that, enlarged, into the window.
OSErr drawWorld(CGrafPtr window) {
  constexpr Rect bounds{0, 0, 32, 32}, enlarged{150, 20, 246, 116};
  GWorldPtr world;
  if (const OSErr error = NewGWorld(&world, 8, &bounds, nullptr, nullptr, 0)) return error;
  SetGWorld(world, nullptr);
  EraseRect(&bounds);
  for (std::int16_t i = 0; i < 32; i += 4) {
    // The red grows with each line from 0 to 28 * 0x800 = 0xE000, which still fits 16 bits.
    const RGBColor color{static_cast<std::uint16_t>(i * 0x800), 0x8000, 0x4000};
    RGBForeColor(&color);
    MoveTo(i, 0);
    LineTo(31, i);
  }
  // Drawing has to leave the world before it is disposed of, and the text below belongs in the
  // window.
  SetGWorld(window, nullptr);
  // The size of the target sets the scale: 96 / 32 = 3.
  CopyBits(*GetPortPixMap(world), *GetPortPixMap(window), &bounds, &enlarged, copyMode, nullptr);
  DisposeGWorld(world);
  write("A world, three times as large", 20, 140);
  return GVError();
}

// Records the shapes once and draws them in two sizes.
OSErr drawPicture() {
  constexpr Rect frame{0, 0, 120, 320}, half{260, 20, 320, 180}, quarter{260, 200, 290, 280};
  const PicHandle picture = OpenPicture(&frame);
  if (!picture) return GVError();
  drawShapes();
  ClosePicture();
  // The frame of 120 by 320 is fitted into 60 by 160, then into 30 by 80.
  DrawPicture(picture, &half);
  DrawPicture(picture, &quarter);
  KillPicture(picture);
  return GVError();
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) {
    std::fprintf(stderr, "grevel_example FILE.ppm\n");
    return 2;
  }
  // Both are 340 high and 360 wide; the first is on the screen, the second counts from the
  // window's own corner.
  constexpr Rect place{40, 60, 380, 420}, content{0, 0, 340, 360};
  const CGrafPtr window = NewScreenPort(&place);
  if (!window) return 1;
  SetPort(window);
  EraseRect(&content);
  FrameRect(&content);
  drawShapes();
  OSErr error = drawWorld(window);
  // Later steps run only while nothing has failed, so the first error is the one reported.
  if (error == noErr) error = drawPicture();
  DisposePort(window);
  if (error == noErr) error = SavePixMap(*(**GetMainDevice()).pixMap, arguments[1]);
  if (error != noErr) std::fprintf(stderr, "error %d\n", error);
  return error == noErr ? 0 : 1;
}
