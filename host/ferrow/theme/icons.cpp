// The signs of alerts, drawn at any size.
#include "host/errors.h"
#include "host/ferrow/theme/look.h"

struct OpaqueIcon {
  OSType type;
};

namespace {

// An IconRef points into this table, which lasts as long as the program, so ReleaseIconRef has
// nothing to free.
constexpr OpaqueIcon icons[] = {{'note'}, {'caut'}, {'stop'}, {'APPL'}, {'docu'}, {'fldr'}};

// Scales a grid of 32 by 32 to the rectangle: in one 64 pixels wide, 16 across lies 32 from the
// left. It only refers to the rectangle, which must outlive it.
struct Canvas {
  const Rect& rect;
  // A place in a square of 32.
  std::int16_t down(int v) const { return cut(rect.top + v * (rect.bottom - rect.top) / 32); }
  std::int16_t across(int h) const { return cut(rect.left + h * (rect.right - rect.left) / 32); }
  Rect part(int top, int left, int bottom, int right) const {
    return {down(top), across(left), down(bottom), across(right)};
  }
  // Corners are given as down, then across, and there must be at least one. The last line leads
  // back to the first corner and closes the shape.
  void shape(std::initializer_list<Point> corners, const RGBColor& color) const {
    BeginPolygon();
    const Point first = *corners.begin();
    MoveTo(across(first.h), down(first.v));
    for (const Point& corner : corners) LineTo(across(corner.h), down(corner.v));
    LineTo(across(first.h), down(first.v));
    const PolyHandle polygon = EndPolygon();
    // Without a polygon the shape is left out and the rest of the sign is still drawn.
    if (!polygon) return;
    RGBForeColor(&color);
    PaintPolygon(polygon);
    DisposePolygon(polygon);
  }
};

constexpr RGBColor yellow{0xFFFF, 0xCCCC, 0x2222}, red{0xD2D2, 0x2A2A, 0x2A2A}, blue{0x2E2E, 0x6E6E, 0xD2D2};

// An exclamation mark 16 units high: a bar of 10, a gap of 2 and a dot of 4.
void drawMark(const Canvas& canvas, int top, const RGBColor& color) {
  fill(canvas.part(top, 14, top + 10, 18), color);
  fill(canvas.part(top + 12, 14, top + 16, 18), color);
}

}  // namespace

OSErr GetIconRef(std::int16_t, OSType creator, OSType type, IconRef* icon) {
  *icon = nullptr;
  constexpr OSErr noSuchIcon = -2582;
  if (creator != 'hlds') return noSuchIcon;
  for (const OpaqueIcon& each : icons) {
    // Stays null when no type matches, and that decides the result below.
    if (each.type == type) *icon = &each;
  }
  return *icon ? noErr : noSuchIcon;
}
OSErr ReleaseIconRef(IconRef) { return noErr; }

OSErr PlotIconRef(const Rect* rect, IconRef icon) {
  if (!icon) return paramErr;
  const PenAndColors port;
  const Canvas canvas{*rect};
  switch (icon->type) {
    case 'caut':
      canvas.shape({{2, 16}, {30, 31}, {30, 1}}, yellow);
      drawMark(canvas, 11, ink);
      break;
    case 'stop':
      canvas.shape({{1, 10}, {1, 22}, {10, 31}, {22, 31}, {31, 22}, {31, 10}, {22, 1}, {10, 1}}, red);
      drawMark(canvas, 8, paper);
      break;
    case 'note': {
      const Rect disk = canvas.part(1, 1, 31, 31);
      RGBForeColor(&blue);
      PaintOval(&disk);
      // The dot comes above the bar here, which makes the letter i.
      fill(canvas.part(7, 14, 11, 18), paper);
      fill(canvas.part(13, 14, 25, 18), paper);
      break;
    }
    case 'fldr':
      box(canvas.part(6, 2, 28, 30), selection, blue);
      // The tab is painted after the body and covers part of its upper edge.
      box(canvas.part(3, 2, 8, 14), selection, blue);
      break;
    // Applications and documents have no case of their own and share this sheet of paper.
    default:
      box(canvas.part(1, 5, 31, 27), paper, edge);
      // Rows at 8, 13, 18 and 23 give four lines of writing.
      for (int row = 8; row < 26; row += 5) fill(canvas.part(row, 9, row + 1, 23), groove);
  }
  return noErr;
}
