/*
 * Gives dialogs and alerts a light grey background and other brushes white, and sets it together
 * with a plain pattern.
 */
#include "host/theme.h"

RGBColor GetThemeBrushColor(ThemeBrush brush) {
  switch (brush) {
    case dialogBackground:
    case inactiveDialogBackground:
    case alertBackground:
    case modelessDialogBackground:
      return {0xEC00, 0xEC00, 0xEC00};
    default:
      return {0xFFFF, 0xFFFF, 0xFFFF};
  }
}

OSErr SetThemeBackground(ThemeBrush brush, std::int16_t, bool) {
  const RGBColor color = GetThemeBrushColor(brush);
  RGBBackColor(&color);
  BackPat(&plainPattern);
  return 0;
}
