// What lies in front of a view.
#include <algorithm>

#include "host/ferrow/views/view.h"

namespace {

// A view counts as drawing when one of its handlers is registered for the draw event, whatever
// that handler then does.
bool drawsSomething(UXViewRef view) {
  const auto draws = [](const auto& handler) { return std::ranges::count(handler->types, controlDraw) > 0; };
  return std::ranges::any_of(view->handlers, draws) || std::ranges::any_of(view->classHandlers, draws);
}

// What the view and those in it hide of an area.
void addHidden(UXViewRef view, RgnHandle area, RgnHandle hidden) {
  if (!view->isVisible) return;
  const OwnRegion part, opaque;
  getPart(view, structurePart, part);
  SectRgn(part, area, part);
  if (EmptyRgn(part)) return;
  getPart(view, opaquePart, opaque);
  SectRgn(part, opaque, opaque);
  UnionRgn(hidden, opaque, hidden);
  // Works on a copy, as asking for parts runs handlers that may change the list. Passing part
  // rather than area keeps subviews from hiding what lies outside this view.
  for (const UXViewRef each : std::vector(view->subviews)) {
    if (IsValidView(each)) addHidden(each, part, hidden);
  }
}

// Later siblings lie in front. If a root holds A and B, and A holds C and D, then C has D and B in
// front of it.
std::vector<UXViewRef> viewsInFrontOf(UXViewRef view) {
  std::vector<UXViewRef> all;
  for (; view->superview; view = view->superview) {
    const auto& siblings = view->superview->subviews;
    all.insert(all.end(), std::ranges::find(siblings, view) + 1, siblings.end());
  }
  return all;
}

}  // namespace

// A view that draws nothing hides nothing, so its opaque part is empty. In other cases the region
// stays as getPart() filled it, the whole view, unless another handler changes it.
OSErr answerPartRegion(UXViewRef view, Event& event) {
  const auto region = get<RgnHandle>(event, regionParameter, regionType);
  if (get<std::int16_t>(event, partParameter, controlPartType) != opaquePart || !region ||
      drawsSomething(view))
    return eventNotHandledErr;
  SetEmptyRgn(region);
  return noErr;
}

OSErr UXViewGetUncoveredRegion(UXViewRef view, RgnHandle region) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidView(view) || !region) return paramErr;
    SetEmptyRgn(region);
    // An invisible view is no error: its uncovered region is empty.
    if (!UXViewIsVisible(view)) return noErr;
    const OwnRegion seen, content, hidden;
    if (!visiblePart(view, seen)) return noErr;
    getPart(view, contentPart, content);
    SectRgn(seen, content, seen);
    for (const UXViewRef each : viewsInFrontOf(view)) {
      if (IsValidView(each)) addHidden(each, seen, hidden);
    }
    DiffRgn(seen, hidden, region);
    return noErr;
  });
}
