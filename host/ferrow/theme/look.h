// Colours and small steps that all elements are drawn with.
#pragma once

#include <string>
#include <string_view>

#include "host/cut.h"
#include "host/grevel/colors.h"
#include "host/grevel/geometry.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"
#include "host/theme.h"

constexpr RGBColor grey(int level) {
  const auto part = static_cast<std::uint16_t>(level * 0x101);
  return {part, part, part};
}
inline constexpr RGBColor ink = grey(0), fadedInk = grey(0x90), paper = grey(0xFF), edge = grey(0x78),
                          fadedEdge = grey(0xB8), face = grey(0xF6), pressedFace = grey(0xB0),
                          groove = grey(0xD0), accent{0x2E2E, 0x6E6E, 0xD2D2},
                          selection{0xB5B5, 0xD2D2, 0xFFFF};

constexpr Rect inset(const Rect& rect, int by) {
  return {cut(rect.top + by), cut(rect.left + by), cut(rect.bottom - by), cut(rect.right - by)};
}

// Puts back colours and pen at the end of its scope.
class PenAndColors {
 public:
  PenAndColors() {
    GetForeColor(&foreground_);
    GetBackColor(&background_);
    GetPenState(&pen_);
    ResetPen();
  }
  ~PenAndColors() {
    RGBForeColor(&foreground_);
    RGBBackColor(&background_);
    SetPenState(&pen_);
  }
  PenAndColors(const PenAndColors&) = delete;
  PenAndColors& operator=(const PenAndColors&) = delete;

 private:
  RGBColor foreground_, background_;
  PenState pen_;
};

void fill(const Rect& rect, const RGBColor& color);
void frame(const Rect& rect, const RGBColor& color);
void line(int v1, int h1, int v2, int h2, const RGBColor& color);
// With corners that are cut by one pixel.
void box(const Rect& rect, const RGBColor& inside, const RGBColor& border);

constexpr bool isFaded(ThemeDrawState state) { return state == themeInactive || state == themeUnavailable; }
constexpr const RGBColor& inkOf(ThemeDrawState state) { return isFaded(state) ? fadedInk : ink; }
constexpr const RGBColor& edgeOf(ThemeDrawState state) { return isFaded(state) ? fadedEdge : edge; }

// One line in the current font, in the middle of the height, cut where there is no room. -1: from the left, 0:
// in the middle, 1: to the right.
void drawLine(const Rect& rect, std::u16string_view text, int side, const RGBColor& color);
int widthOfLine(std::u16string_view text);
// With dots for what there is no room for, at its end or in its middle.
std::u16string shortened(std::u16string_view text, int room, bool inTheMiddle = false);
