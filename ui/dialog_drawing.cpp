/*
 * Small drawing and text helpers for dialogs: replacing text in a Pascal string, fitting a
 * picture, and drawing disclosure triangles and alert icons. The drawing goes into the current
 * port. DrawOpenClose leaves the triangle to the theme where that is recent enough and otherwise
 * uses DrawATriangle. The functions share no state.
 */
#include "ui/dialog_drawing.h"

#include <algorithm>
#include <cstring>

#include "host/clock.h"
#include "host/cut.h"
#include "host/files.h"
#include "host/fixed.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "host/system.h"
#include "host/theme.h"
#include "kinemo/movie_errors.h"

// The work is done on a mutable copy of the text. `text` is written just when something was
// replaced, so a failure leaves it as it was.
std::int16_t ZeroStringSub(Str255 text, ConstStr255Param key, ConstStr255Param replacement) {
  const Owned<MRStringRef> before = nameFromStored(charactersOf(text)),
                           mark = nameFromStored(charactersOf(key)),
                           other = nameFromStored(charactersOf(replacement));
  if (!before || !mark || !other) return 0;
  const Owned<MRMutableStringRef> changed(MRStringCreateMutableCopy(nullptr, before));
  if (!changed) return 0;
  const MRIndex count = MRStringFindAndReplace(changed, mark, other, {0, MRStringGetLength(before)}, 0);
  if (count > 0) copyStoredName(changed, text);
  return static_cast<std::int16_t>(count);
}

void AspectDrawPicture(PicHandle picture, const Rect* destination) {
  const Rect frame = (**picture).frame;
  // An empty frame would make the ratios below divide by zero.
  const int height = frame.bottom - frame.top, width = frame.right - frame.left;
  if (height <= 0 || width <= 0) return;
  const int roomDown = destination->bottom - destination->top,
            roomAcross = destination->right - destination->left;
  // The smaller ratio lets both sides fit. A picture 100 wide and 50 high in a room of 200 by 200
  // has ratios 2 and 4, and becomes 200 by 100.
  const Fixed scale =
      std::min(FixRatio(static_cast<std::int16_t>(roomDown), static_cast<std::int16_t>(height)),
               FixRatio(static_cast<std::int16_t>(roomAcross), static_cast<std::int16_t>(width)));
  // Needs 64 bits: a length of 20000 at scale 2.0 is already beyond 32 before the shift.
  const auto scaled = [&](int length) { return static_cast<int>(std::int64_t{length} * scale >> 16); };
  const Rect place = rectOf(destination->top + roomDown / 2 - scaled(height) / 2,
                            destination->left + roomAcross / 2 - scaled(width) / 2,
                            destination->bottom - roomDown / 2 + scaled(height) / 2,
                            destination->right - roomAcross / 2 + scaled(width) / 2);
  DrawPicture(picture, &place);
}

void DrawATriangle(TrianglePosition position, const Rect* rect) {
  const int middle = rect->top + (rect->bottom - rect->top) / 2;
  struct Corners {
    int h, v;
    std::int16_t steps[3][2];
  };
  // Start and steps are relative to the left edge and the middle row. The open one runs from (0,
  // -2) to (12, -2), (6, 4) and back, so it points down.
  const Corners corners = position == triangleClosed ? Corners{4, -6, {{6, 6}, {-6, 6}, {0, -11}}}
                          : position == triangleOpen ? Corners{0, -2, {{12, 0}, {-6, 6}, {-6, -6}}}
                                                     : Corners{10, -4, {{0, 8}, {-8, 0}, {8, -8}}};
  BeginPolygon();
  MoveTo(static_cast<std::int16_t>(rect->left + corners.h), static_cast<std::int16_t>(middle + corners.v));
  for (const auto& step : corners.steps) LineBy(step[0], step[1]);
  const PolyHandle triangle = EndPolygon();
  if (!triangle) return;
  RGBColor before{};
  GetForeColor(&before);
  constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF}, black{};
  RGBForeColor(&white);
  // Filled before it is framed, so that the black outline stays on top. The caller's foreground
  // colour is put back afterwards.
  PaintPolygon(triangle);
  RGBForeColor(&black);
  FramePolygon(triangle);
  RGBForeColor(&before);
  DisposePolygon(triangle);
}

void DrawOpenClose(const Rect* rect, bool wasOpen, bool isOpen) {
  std::uint32_t appearance = 0;
  constexpr std::uint32_t withoutButtons = 0x010F;
  if (Gestalt('apvr', &appearance) == noErr && appearance > withoutButtons) {
    // A change is drawn in the pressed state. A further call with both flags equal draws the
    // triangle at rest.
    const ThemeButtonInfo before{themeActive, wasOpen, themeDefaultAdornment},
        now{wasOpen == isOpen ? themeActive : themePressed, isOpen, themeDefaultAdornment};
    DrawThemeButton(rect, themeDisclosureButton, &now, &before, nullptr, nullptr);
  } else if (wasOpen == isOpen) {
    DrawATriangle(isOpen ? triangleOpen : triangleClosed, rect);
  } else {
    // Shows the halfway triangle briefly and leaves the rectangle empty, so the final position
    // needs another call with both flags equal.
    EraseRect(rect);
    DrawATriangle(triangleHalfway, rect);
    Delay(3);
    EraseRect(rect);
  }
}

void plotErrorIcon(std::int32_t kind, const Rect* rect) {
  constexpr OSType icons[] = {0, 'note', 'caut', 'stop'};
  // The kind is the index into `icons`, so the table has to follow the order of the kinds; the 0
  // just fills the first place.
  if (kind < errorIsNote || kind > errorIsStop) return;
  IconRef icon = nullptr;
  if (GetIconRef(onSystemDisk, 'hlds', icons[kind], &icon) != noErr) return;
  PlotIconRef(rect, icon);
  ReleaseIconRef(icon);
}
