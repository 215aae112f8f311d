// What several of the library's dialogs draw and write alike.
#pragma once

#include "host/grevel.h"
#include "host/theme.h"
#include "host/types.h"

// What the current port is erased with for a while. Texts that are edited are drawn on what it had before.
class ThemeBrushInUse {
 public:
  explicit ThemeBrushInUse(ThemeBrush brush) {
    GetThemeDrawingState(&before_);
    SetThemeBackground(brush, 32, true);
  }
  ~ThemeBrushInUse() {
    if (before_) SetThemeDrawingState(before_, true);
  }
  ThemeBrushInUse(const ThemeBrushInUse&) = delete;
  ThemeBrushInUse& operator=(const ThemeBrushInUse&) = delete;

 private:
  ThemeDrawingState before_ = nullptr;
};

// Replaces the key wherever it stands; the text stays at 255 characters. How often, 0 also when memory is
// short.
std::int16_t ZeroStringSub(Str255 text, ConstStr255Param key, ConstStr255Param replacement);

// The picture in its own proportions, as large as fits, in the middle.
void AspectDrawPicture(PicHandle picture, const Rect* destination);

// Behind what is selected in a list.
inline constexpr RGBColor highlightColor{0xB500, 0xD500, 0xFF00};

enum TrianglePosition : std::int16_t { triangleClosed = 2, triangleOpen = 3, triangleHalfway = 4 };
// A disclosure triangle as it looked before themes.
void DrawATriangle(TrianglePosition position, const Rect* rect);
// A disclosure triangle on its way from one position to the other.
void DrawOpenClose(const Rect* rect, bool wasOpen, bool isOpen);

// The icon of the host's alerts for a MovieErrorKind; the others have none.
void plotErrorIcon(std::int32_t kind, const Rect* rect);
