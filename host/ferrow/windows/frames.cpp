// Title bars and frames: where they are, and what they look like.
#include <algorithm>

#include "host/ferrow/menus/menu_bar.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/screens.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"

namespace {

constexpr int titleHeight = 22, floatingTitleHeight = 16, boxSize = 12, growSize = 15;
constexpr RGBColor line{0x8000, 0x8000, 0x8000}, activeBar{0xE000, 0xE000, 0xE000},
    inactiveBar{0xF400, 0xF400, 0xF400}, activeText{0, 0, 0}, inactiveText{0x8800, 0x8800, 0x8800};

int titleHeightOf(const OpaqueWindow& window) {
  return window.windowClass == floatingWindow ? floatingTitleHeight : titleHeight;
}

bool hasFrame(const OpaqueWindow& window) {
  return !isOnDesktop() && window.windowClass != overlayWindow && window.windowClass != plainWindow;
}

Rect titleBar(const OpaqueWindow& window) {
  if (!hasTitleBar(window)) return {};
  const Rect outside = structureOf(window);
  return {outside.top, outside.left, window.content.top, outside.right};
}

Rect closeBox(const OpaqueWindow& window) {
  if (!hasTitleBar(window) || !(window.attributes & windowHasCloseBox)) return {};
  const Rect bar = titleBar(window);
  const auto top = cut(bar.top + (heightOf(bar) - boxSize) / 2), left = cut(bar.left + 8);
  return {top, left, cut(top + boxSize), cut(left + boxSize)};
}

void drawCloseBox(const Rect& box) {
  FrameRect(&box);
  MoveTo(cut(box.left + 3), cut(box.top + 3));
  LineTo(cut(box.right - 4), cut(box.bottom - 4));
  MoveTo(cut(box.right - 4), cut(box.top + 3));
  LineTo(cut(box.left + 3), cut(box.bottom - 4));
}

// In the middle, but never under the close box.
void drawTitle(const Rect& bar, const Rect& box, const std::string& title) {
  const auto length = static_cast<std::int16_t>(title.size());
  FontMetrics font;
  GetFontMetrics(&font);
  const int width = TextWidth(title.data(), 0, length);
  const int first = box.right > box.left ? box.right + 8 : bar.left + 8;
  const int left = std::max(first, bar.left + (widthOf(bar) - width) / 2);
  const int free = heightOf(bar) - font.ascent - font.descent;
  MoveTo(cut(left), cut(bar.top + free / 2 + font.ascent));
  DrawText(title.data(), 0, length);
}

}  // namespace

bool hasTitleBar(const OpaqueWindow& window) {
  if (isOnDesktop()) return false;
  switch (window.windowClass) {
    case documentWindow:
    case floatingWindow:
    case movableModalWindow:
    case movableAlertWindow:
      return true;
    default:
      return false;
  }
}

Rect structureOf(const OpaqueWindow& window) {
  Rect rect = window.content;
  if (hasMenuStrip(window)) rect.top = cut(rect.top - menuBarHeight);
  if (!hasFrame(window)) return rect;
  InsetRect(&rect, -1, -1);
  if (hasTitleBar(window)) rect.top = cut(rect.top - titleHeightOf(window));
  return rect;
}

Rect partOf(const OpaqueWindow& window, std::uint16_t regionCode) {
  const Rect& content = window.content;
  switch (regionCode) {
    case titleBarRegion:
      return titleBar(window);
    case closeBoxRegion:
      return closeBox(window);
    case growRegion:
      if (isOnDesktop() || !(window.attributes & windowIsResizable)) return {};
      return {cut(content.bottom - growSize), cut(content.right - growSize), content.bottom, content.right};
    case structureRegion:
      return structureOf(window);
    case contentRegion:
      return content;
    default:
      return {};
  }
}

void drawFrame(const OpaqueWindow& window, const SpanList& area) {
  if (area.empty()) return;
  if (hasMenuStrip(window)) return drawMenuStrip(window);
  if (!hasFrame(window)) return;
  withoutExceptions([&] {
    ScreenPainter painter(area, &window);
    const Rect outside = structureOf(window), bar = titleBar(window);
    if (hasTitleBar(window)) {
      painter.fill(bar, window.isHilited ? activeBar : inactiveBar);
      const RGBColor& ink = window.isHilited ? activeText : inactiveText;
      RGBForeColor(&ink);
      const Rect box = closeBox(window);
      if (!EmptyRect(&box)) drawCloseBox(box);
      drawTitle(bar, box, window.title);
    }
    RGBForeColor(&line);
    FrameRect(&outside);
    MoveTo(window.content.left, cut(window.content.top - 1));
    LineTo(cut(window.content.right - 1), cut(window.content.top - 1));
  });
}
