/*
 * Draws the theme's buttons from lines, boxes and ovals. DrawThemeButton chooses a painter by kind
 * and works out what room is left for the label, then draws the focus ring and calls the label
 * procedure. The painters take their colours from the state and change them freely, since the
 * PenAndColors in DrawThemeButton puts them back.
 */
#include "host/ferrow/theme/look.h"

namespace {

constexpr int markSize = 14;

// A square at the left edge, in the middle of the height: between 10 and 30 its top is 10 + (20 -
// 14) / 2 = 13.
Rect markIn(const Rect& rect) {
  const int top = rect.top + (rect.bottom - rect.top - markSize) / 2;
  return {cut(top), rect.left, cut(top + markSize), cut(rect.left + markSize)};
}

void drawCheckBox(const Rect& rect, const ThemeButtonInfo& info) {
  const Rect mark = markIn(rect);
  box(mark, info.state == themePressed ? pressedFace : paper, edgeOf(info.state));
  const RGBColor& color = inkOf(info.state);
  if (info.value == 1) {
    // The same tick twice, one pixel lower the second time, makes its strokes thicker.
    for (int thick = 0; thick < 2; ++thick) {
      line(mark.top + 6 + thick, mark.left + 3, mark.top + 9 + thick, mark.left + 6, color);
      line(mark.top + 9 + thick, mark.left + 6, mark.top + 3 + thick, mark.left + 11, color);
    }
  } else if (info.value > 1) {  // some of what it stands for
    fill({cut(mark.top + 6), cut(mark.left + 3), cut(mark.top + 8), cut(mark.right - 3)}, color);
  }
}

void drawRadioButton(const Rect& rect, const ThemeButtonInfo& info) {
  const Rect mark = markIn(rect), dot = inset(mark, 4);
  RGBForeColor(info.state == themePressed ? &pressedFace : &paper);
  PaintOval(&mark);
  RGBForeColor(&edgeOf(info.state));
  FrameOval(&mark);
  if (!info.value) return;
  RGBForeColor(&inkOf(info.state));
  PaintOval(&dot);
}

void drawTriangle(const Rect& rect, const ThemeButtonInfo& info) {
  const int v = (rect.top + rect.bottom) / 2, h = (rect.left + rect.right) / 2;
  const RGBColor& color = info.state == themePressed ? accent : edgeOf(info.state);
  // Five lines of 9, 7, 5, 3 and 1 pixels form the triangle. It points down when the value is set,
  // otherwise to the right.
  for (int i = 0; i < 5; ++i) {
    if (info.value) {
      line(v - 2 + i, h - 4 + i, v - 2 + i, h + 4 - i, color);
    } else {
      line(v - 4 + i, h - 2 + i, v + 4 - i, h - 2 + i, color);
    }
  }
}

// Two small triangles that say that there is a menu.
void drawPopUpMarks(const Rect& rect, const RGBColor& color) {
  const int v = (rect.top + rect.bottom) / 2, h = rect.right - 11;
  for (int i = 0; i < 4; ++i) {
    line(v - 6 + i, h - i, v - 6 + i, h + i, color);
    line(v + 5 - i, h - i, v + 5 - i, h + i, color);
  }
}

void drawFaceOf(const Rect& rect, const ThemeButtonInfo& info, bool isRound) {
  // A faded button does not show that it is the default one.
  const bool isDefault = info.adornment & themeDefaultAdornment && !isFaded(info.state);
  const RGBColor& inside = info.state == themePressed ? pressedFace : isDefault ? selection : face;
  box(rect, inside, isDefault ? accent : edgeOf(info.state));
  // A second box one pixel further in doubles the border, for default push buttons only.
  if (isRound && isDefault) box(inset(rect, 1), inside, accent);
}

}  // namespace

OSErr DrawThemeButton(const Rect* rect, ThemeButtonKind kind, const ThemeButtonInfo* info,
                      const ThemeButtonInfo*, ThemeButtonLabelProcedure label, Word data) {
  const PenAndColors port;
  Rect inside = *rect;
  switch (kind) {
    case themeCheckBox:
      drawCheckBox(*rect, *info);
      // The label starts 5 pixels behind the mark: from a left edge of 10 at 29.
      inside.left = cut(inside.left + markSize + 5);
      break;
    case themeRadioButton:
      drawRadioButton(*rect, *info);
      inside.left = cut(inside.left + markSize + 5);
      break;
    case themeDisclosureButton:
      drawTriangle(*rect, *info);
      break;
    case themePopupButton:
      drawFaceOf(*rect, *info, false);
      drawPopUpMarks(*rect, inkOf(info->state));
      inside = {rect->top, cut(rect->left + 8), rect->bottom, cut(rect->right - 18)};
      break;
    default:
      drawFaceOf(*rect, *info, kind == themePushButton);
      inside = inset(*rect, 3);
  }
  if (info->adornment & themeFocusAdornment) DrawThemeFocusRect(rect, true);
  if (label) {
    // The painters leave the colour of their last stroke, so the label's has to be set here.
    RGBForeColor(&inkOf(info->state));
    label(&inside, kind, info, data, 32, true);
  }
  return 0;
}
