// Showing, hiding and ordering windows; sheets, groups and levels.
#include <algorithm>

#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/lasting.h"
#include "host/window_server.h"

namespace {

std::vector<WindowGroupRef>& groups() {
  static Lasting<std::vector<WindowGroupRef>> all;
  return *all;
}
bool isGroup(WindowGroupRef group) { return std::ranges::count(groups(), group) > 0; }

void setVisible(WindowRef window, bool isVisible) {
  if (!IsValidWindow(window) || window->isVisible == isVisible) return;
  if (isVisible) noteChoice();
  rearrange([&] {
    window->isVisible = isVisible;
    window->isMinimized = false;
  });
  tellWindow(window, isVisible ? windowShown : windowHidden);
  if (IsValidWindow(window) && window->root) tellAll(window->root, controlVisibilityChanged);
}

// In the middle of the parent, right under its title.
Point sheetCorner(const OpaqueWindow& sheet, const OpaqueWindow& parent) {
  const int left = parent.content.left + (widthOf(parent.content) - widthOf(sheet.content)) / 2;
  return {parent.content.top, cut(left)};
}

}  // namespace

OSErr tellWindow(WindowRef window, EventType type) {
  if (!IsValidWindow(window)) return paramErr;
  Event event{type};
  put(event, directObject, windowType, window);
  return sendTo(*window, event);
}

void ShowWindow(WindowRef window) { setVisible(window, true); }
void HideWindow(WindowRef window) { setVisible(window, false); }
bool IsWindowVisible(WindowRef window) { return IsValidWindow(window) && window->isVisible; }

void BringToFront(WindowRef window) {
  if (!IsValidWindow(window)) return;
  noteChoice();
  rearrange([&] {
    placeWindow(window, inFrontOfAll);
    const auto& all = allWindows();
    for (std::size_t i = 0; i < all.size(); ++i) {
      if (all[i]->sheetParent == window) placeWindow(all[i], inFrontOfAll);
    }
  });
}
void SelectWindow(WindowRef window) { BringToFront(window); }

void HiliteWindow(WindowRef window, bool active) {
  if (!IsValidWindow(window) || window->isHilited == active) return;
  window->isHilited = active;
  drawFrame(*window, window->shownStructure);
  if (window->root) UXViewSetActivated(window->root, active);
}
bool IsWindowHilited(WindowRef window) { return IsValidWindow(window) && window->isHilited; }

WindowRef FrontWindow() {
  const auto isFront = [](WindowRef each) { return each->isVisible && each->takesKeys; };
  const auto found = std::ranges::find_if(allWindows(), isFront);
  return found == allWindows().end() ? nullptr : *found;
}
WindowRef GetFrontWindowOfAll() { return allWindows().empty() ? nullptr : allWindows().front(); }

OSErr ShowSheetWindow(WindowRef sheet, WindowRef parent) {
  if (!IsValidWindow(sheet) || !IsValidWindow(parent)) return paramErr;
  for (WindowRef each = parent; IsValidWindow(each); each = each->sheetParent) {
    if (each == sheet) return paramErr;
  }
  sheet->sheetParent = parent;
  const Point corner = sheetCorner(*sheet, *parent);
  MoveWindow(sheet, corner.h, corner.v, true);
  ShowWindow(sheet);
  return noErr;
}
OSErr HideSheetWindow(WindowRef sheet) {
  if (!IsValidWindow(sheet) || !sheet->sheetParent) return paramErr;
  sheet->sheetParent = nullptr;
  HideWindow(sheet);
  return noErr;
}
WindowRef GetSheetWindowParent(WindowRef sheet) {
  return IsValidWindow(sheet) ? sheet->sheetParent : nullptr;
}

OSErr CreateWindowGroup(std::uint32_t, WindowGroupRef* group) {
  if (!group) return paramErr;
  *group = nullptr;
  return withoutExceptions([&]() -> OSErr {
    groups().reserve(groups().size() + 1);
    groups().push_back(*group = new OpaqueWindowGroup{{}, PVWindowLevelForKey(normalLevelKey)});
    return noErr;
  });
}
OSErr ReleaseWindowGroup(WindowGroupRef group) {
  if (!isGroup(group)) return paramErr;
  std::erase(groups(), group);
  const auto itsWindow = [&] {
    const auto found = std::ranges::find(allWindows(), group, &OpaqueWindow::group);
    return found == allWindows().end() ? nullptr : *found;
  };
  while (const WindowRef window = itsWindow()) SetWindowGroup(window, nullptr);
  delete group;
  return noErr;
}
OSErr SetWindowGroupLevel(WindowGroupRef group, std::int32_t level) {
  if (!isGroup(group)) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    const std::vector<WindowRef> all = allWindows();
    rearrange([&] {
      group->level = level;
      // Back to front, so that those of one level keep their order.
      for (auto each = all.rbegin(); each != all.rend(); ++each) {
        if ((**each).group == group) placeWindow(*each, inFrontOfAll);
      }
    });
    return noErr;
  });
}
OSErr SetWindowGroup(WindowRef window, WindowGroupRef group) {
  if (!IsValidWindow(window) || (group && !isGroup(group))) return paramErr;
  rearrange([&] {
    window->group = group;
    placeWindow(window, inFrontOfAll);
  });
  return noErr;
}
