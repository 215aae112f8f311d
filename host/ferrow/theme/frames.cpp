/*
 * Draws the theme's frames, group boxes, separators and tick marks, and finds the colour between
 * two others. The drawing calls hold a PenAndColors, so the port has its own colours and pen again
 * when they return.
 */
#include "host/ferrow/theme/look.h"

OSErr DrawThemeFocusRect(const Rect* rect, bool hasFocus) {
  const PenAndColors port;
  RGBColor background;
  GetBackColor(&background);
  // The rings lie 1 to 3 pixels outside the rectangle, the outermost in the paler colour. Without
  // focus they take the background colour, which wipes a former ring away.
  for (int out = 1; out <= 3; ++out) {
    frame(inset(*rect, -out), !hasFocus ? background : out == 3 ? selection : accent);
  }
  return 0;
}

OSErr DrawThemeListBoxFrame(const Rect* rect, ThemeDrawState state) {
  const PenAndColors port;
  frame(inset(*rect, -1), edgeOf(state));
  return 0;
}
OSErr DrawThemeEditTextFrame(const Rect* rect, ThemeDrawState state) {
  return DrawThemeListBoxFrame(rect, state);
}

OSErr DrawThemePrimaryGroup(const Rect* rect, ThemeDrawState state) {
  const PenAndColors port;
  box(*rect, grey(0xE4), state == themeActive ? grey(0xC4) : grey(0xD4));
  return 0;
}

OSErr DrawThemeSeparator(const Rect* rect, ThemeDrawState) {
  const PenAndColors port;
  // The longer side gives the direction; a square gets an upright line.
  const bool isFlat = rect->right - rect->left > rect->bottom - rect->top;
  const int middle = isFlat ? (rect->top + rect->bottom) / 2 : (rect->left + rect->right) / 2;
  if (isFlat) {
    line(middle, rect->left, middle, rect->right - 1, grey(0xC0));
  } else {
    line(rect->top, middle, rect->bottom - 1, middle, grey(0xC0));
  }
  return 0;
}

OSErr DrawThemeTickMark(const Rect* rect, ThemeDrawState state) {
  const PenAndColors port;
  fill(*rect, edgeOf(state));
  return 0;
}

bool GetGray(GDHandle, const RGBColor* background, RGBColor* foreground) {
  const auto middle = [](std::uint16_t a, std::uint16_t b) {
    // The sum is an int, so two parts of 0xFFFF do not overflow and give 0xFFFF again.
    return static_cast<std::uint16_t>((a + b) / 2);
  };
  const RGBColor between{middle(background->red, foreground->red),
                         middle(background->green, foreground->green),
                         middle(background->blue, foreground->blue)};
  // On a device with few colours the nearest one may be one of the two.
  RGBColor shown, back, front;
  // Each colour goes to its index and back, so that what the device really shows is compared. The
  // foreground changes only when the result is true.
  Index2Color(Color2Index(&between), &shown);
  Index2Color(Color2Index(background), &back);
  Index2Color(Color2Index(foreground), &front);
  if (shown == back || shown == front) return false;
  *foreground = between;
  return true;
}
