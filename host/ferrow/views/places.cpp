// Views in views: their places and states.
#include <algorithm>

#include "host/ferrow/views/view.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/region_storage.h"

namespace {

// A view counts as inside itself, so UXViewAddSubview also refuses a view as its own parent.
bool isInside(UXViewRef view, UXViewRef outer) {
  for (; view; view = view->superview) {
    if (view == outer) return true;
  }
  return false;
}

template <typename State>
bool areAll(UXViewRef view, State state) {
  // A null view gives true, so UXViewIsEnabled and UXViewIsActive check the view first.
  for (; view; view = view->superview) {
    if (!(view->*state)) return false;
  }
  return true;
}

std::vector<UXViewRef> viewsIn(UXViewRef view) {
  std::vector<UXViewRef> all = view->subviews;
  // The list grows while it is walked, hence the index: push_back may invalidate iterators. Views
  // come level by level, without the view itself: with B and C in A, and D in B, A gives B, C, D.
  for (std::size_t i = 0; i < all.size(); ++i) {
    for (const UXViewRef each : all[i]->subviews) all.push_back(each);
  }
  return all;
}

void tellViewsIn(UXViewRef view, EventType type) {
  withoutExceptions([&] {
    for (const UXViewRef each : viewsIn(view)) {
      // The list was made before the first event, and a handler may dispose of views that are
      // still to come.
      if (IsValidView(each)) tell(each, type);
    }
  });
}

void invalidate(UXViewRef view) {
  const WindowRef window = UXViewGetWindow(view);
  if (!window || !UXViewIsVisible(view)) return;
  const bool isKnown = withoutExceptions([&] {
    const OwnRegion region;
    if (visiblePart(view, region)) InvalWindowRgn(window, region);
    return true;
  });
  const Rect whole = wholePixels(placeOf(view));
  // If working out the region threw, the whole rectangle is marked, so that no old pixels stay.
  if (!isKnown) InvalWindowRect(window, &whole);
}

// A state that also counts for the views in it.
OSErr setState(UXViewRef view, bool OpaqueControl::*state, bool value, EventType type) {
  if (!IsValidView(view)) return paramErr;
  if (view->*state == value) return noErr;
  view->*state = value;
  // Hiding or disabling a view gives up the focus; deactivating it does not.
  if (!value && state != &OpaqueControl::isActivated) forgetFocus(view);
  tellAll(view, type);
  if (IsValidView(view)) invalidate(view);
  return noErr;
}

}  // namespace

OSErr tell(UXViewRef view, EventType type) {
  Event event{type};
  put(event, directObject, controlType, view);
  return sendTo(*view, event);
}
void tellAll(UXViewRef view, EventType type) {
  tell(view, type);
  if (IsValidView(view)) tellViewsIn(view, type);
}

EventTarget* OpaqueControl::around() { return superview ? static_cast<EventTarget*>(superview) : window; }

Rect wholePixels(const UXRect& rect) {
  const auto whole = [](float value) {
    // Clamped to the 16-bit range of a Rect, then cut towards zero: 10.7 gives 10, -0.5 gives 0
    // and 40000 gives 32767.
    return cut(static_cast<std::int64_t>(std::clamp(value, -32768.f, 32767.f)));
  };
  // Edges are converted rather than sizes, so neighbours meet without a gap: a view at 0.5 with
  // width 10 ends at 10, where one at 10.5 begins.
  return {whole(rect.origin.y), whole(rect.origin.x), whole(rect.origin.y + rect.height),
          whole(rect.origin.x + rect.width)};
}

UXRect placeOf(UXViewRef view) {
  UXRect place{{0, 0}, view->frame.width, view->frame.height};
  for (; view; view = view->superview) {
    place.origin.x += view->frame.origin.x;
    place.origin.y += view->frame.origin.y;
    // Only the root has a window, and its port need not begin at 0: a view at 10 in one at 20, in
    // a port that begins at -5, is at 25. Without a window nothing is added.
    if (!view->window) continue;
    const Point corner = cornerInPort(*view->window);
    place.origin.x += corner.h;
    place.origin.y += corner.v;
  }
  return place;
}

// --- The root

UXViewRef UXViewGetRoot(WindowRef window) {
  return withoutExceptions([&]() -> UXViewRef {
    if (!IsValidWindow(window)) return nullptr;
    if (!window->root && UXObjectCreate(nullptr, nullptr, &window->root) == noErr) {
      window->root->window = window;
      window->root->id = windowContentViewID;
      window->root->features = viewHoldsViews;
      // The window may have become active before its root was made, so the root takes over that
      // state.
      window->root->isActivated = window->isHilited;
      layOutRoot(window->root);
    }
    return window->root;
  });
}

void layOutRoot(UXViewRef root) {
  const Rect& content = root->window->content;
  const UXRect frame{{0, 0}, static_cast<float>(widthOf(content)), static_cast<float>(heightOf(content))};
  // The frame begins at 0 wherever the window is, so moving a window without resizing it sends no
  // events from here.
  UXViewSetFrame(root, &frame);
}

OSErr UXViewFindByID(UXViewRef start, std::uint32_t id, UXViewRef* view) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidView(start) || !view) return paramErr;
    std::vector<UXViewRef> all = viewsIn(start);
    // The start comes first, then level by level: of several views with the same id the one
    // nearest to the start wins.
    all.insert(all.begin(), start);
    const auto found = std::ranges::find(all, id, &OpaqueControl::id);
    *view = found == all.end() ? nullptr : *found;
    return *view ? OSErr{noErr} : OSErr{paramErr};
  });
}

// --- The tree

OSErr UXViewAddSubview(UXViewRef parent, UXViewRef view) {
  return withoutExceptions([&]() -> OSErr {
    // A view put into itself or into a view in it would close a circle, and the loops along
    // superview would never end.
    if (!IsValidView(parent) || !IsValidView(view) || isInside(parent, view)) return paramErr;
    // Memory is asked for before anything changes: if this throws, the view keeps its old place
    // and gets no extra hold.
    parent->subviews.reserve(parent->subviews.size() + 1);
    // This hold becomes the new parent's. It also keeps the view alive while the old parent's
    // hold, perhaps the last, is released.
    UXViewRetain(view);
    const WindowRef before = UXViewGetWindow(view);
    UXViewRemoveFromSuperview(view);
    // Handlers told of the removal may have disposed of the parent. The view then stays without a
    // superview.
    if (!IsValidView(parent)) {
      UXViewRelease(view);
      return paramErr;
    }
    view->superview = parent;
    parent->subviews.push_back(view);
    if (UXViewGetWindow(view) != before) tellAll(view, controlWindowChanged);
    if (IsValidView(view)) invalidate(view);
    return noErr;
  });
}

OSErr UXViewRemoveFromSuperview(UXViewRef view) {
  if (!IsValidView(view)) return paramErr;
  const UXViewRef parent = view->superview;
  if (!parent) return noErr;
  // Marked while the view is still in the tree, because its window and place are found through
  // superview.
  invalidate(view);
  forgetFocus(view);
  const bool hadWindow = UXViewGetWindow(view);
  std::erase(parent->subviews, view);
  view->superview = nullptr;
  if (hadWindow) tellAll(view, controlWindowChanged);
  // The parent's hold goes last, as the events need the view. Whoever uses the view afterwards
  // needs a hold of their own.
  UXViewRelease(view);
  return noErr;
}

UXViewRef UXViewGetSuperview(UXViewRef view) { return IsValidView(view) ? view->superview : nullptr; }
UXViewRef UXViewGetFirstSubview(UXViewRef view) {
  // Subviews are kept from back to front, but callers walk from the front: for a, b, c this gives
  // c, and UXViewGetNextView then b, a and null.
  return IsValidView(view) && !view->subviews.empty() ? view->subviews.back() : nullptr;
}
UXViewRef UXViewGetNextView(UXViewRef view) {
  if (!IsValidView(view) || !view->superview) return nullptr;
  const auto& all = view->superview->subviews;
  const auto place = std::ranges::find(all, view);
  return place == all.begin() ? nullptr : place[-1];
}
WindowRef UXViewGetWindow(UXViewRef view) {
  if (!IsValidView(view)) return nullptr;
  while (view->superview) view = view->superview;
  return view->window;
}
EventTargetRef GetControlEventTarget(UXViewRef view) { return IsValidView(view) ? view : nullptr; }

// --- Places

void UXViewGetFrame(UXViewRef view, UXRect* frame) { *frame = IsValidView(view) ? view->frame : UXRect{}; }
void UXViewGetBounds(UXViewRef view, UXRect* bounds) {
  UXViewGetFrame(view, bounds);
  bounds->origin = {0, 0};
}

OSErr UXViewSetFrame(UXViewRef view, const UXRect* frame) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidView(view) || !frame) return paramErr;
    if (view->frame == *frame) return noErr;
    tellAll(view, controlPixelsMoving);
    if (!IsValidView(view)) return noErr;
    // Marked before and after the change: once for the place the view leaves, once for the one it
    // takes.
    invalidate(view);
    view->frame = *frame;
    invalidate(view);
    tellAll(view, controlPixelsMoved);
    if (IsValidView(view)) tell(view, controlBoundsChanged);
    // The frames of the views in it count from this view and stay as they are, so they hear of a
    // new place instead of new bounds.
    if (IsValidView(view)) tellViewsIn(view, controlPlaceChanged);
    return noErr;
  });
}

OSErr UXViewConvertPoint(UXPoint* point, UXViewRef from, UXViewRef to) {
  if (!point || (from && !IsValidView(from)) || (to && !IsValidView(to))) return paramErr;
  const auto origin = [&](UXViewRef view, UXViewRef other) {
    // Null stands for the root of the other view's window, which may be made here. If there is no
    // window either, the origin is 0.
    if (!view) view = UXViewGetRoot(UXViewGetWindow(other));
    return view ? placeOf(view).origin : UXPoint{0, 0};
  };
  const UXPoint a = origin(from, to), b = origin(to, from);
  // Both origins are in the same coordinates: (5, 5) in a view at (30, 40) becomes (25, 35) in one
  // at (10, 10).
  point->x += a.x - b.x;
  point->y += a.y - b.y;
  return noErr;
}
OSErr UXViewConvertRect(UXRect* rect, UXViewRef from, UXViewRef to) {
  return rect ? UXViewConvertPoint(&rect->origin, from, to) : OSErr{paramErr};
}
void UXViewGetPortRect(UXViewRef view, Rect* rect) {
  *rect = IsValidView(view) ? wholePixels(placeOf(view)) : Rect{};
}

OSErr UXViewGetOptimalBounds(UXViewRef view, UXRect* bounds) {
  if (!IsValidView(view) || !bounds) return paramErr;
  // These bounds remain the answer when no handler sets the parameter.
  UXViewGetBounds(view, bounds);
  Event event{controlOptimalBounds};
  put(event, directObject, controlType, view);
  sendTo(*view, event);
  *bounds = get(event, optimalBoundsParameter, floatRectType, *bounds);
  return noErr;
}

// --- States

bool UXViewIsVisible(UXViewRef view) {
  return IsWindowVisible(UXViewGetWindow(view)) && areAll(view, &OpaqueControl::isVisible);
}
OSErr UXViewSetVisible(UXViewRef view, bool visible) {
  // Has to come before the state changes, since invalidate marks nothing for a hidden view.
  if (IsValidView(view) && !visible) invalidate(view);
  return setState(view, &OpaqueControl::isVisible, visible, controlVisibilityChanged);
}
bool UXViewIsEnabled(UXViewRef view) { return IsValidView(view) && areAll(view, &OpaqueControl::isEnabled); }
OSErr UXViewSetEnabled(UXViewRef view, bool enabled) {
  return setState(view, &OpaqueControl::isEnabled, enabled, controlEnabledChanged);
}
bool UXViewIsActive(UXViewRef view) { return IsValidView(view) && areAll(view, &OpaqueControl::isActivated); }
OSErr UXViewSetActivated(UXViewRef view, bool active) {
  return setState(view, &OpaqueControl::isActivated, active, active ? controlActivate : controlDeactivate);
}

OSErr UXViewChangeFeatures(UXViewRef view, std::uint64_t set, std::uint64_t clear) {
  if (!IsValidView(view)) return paramErr;
  // Clearing comes first, so a feature in both masks ends up set.
  view->features = (view->features & ~clear) | set;
  return noErr;
}

// --- What needs drawing

OSErr UXViewSetNeedsDisplay(UXViewRef view, bool needed) {
  UXRect bounds;
  UXViewGetBounds(view, &bounds);
  if (!needed) return UXViewSetNeedsDisplayInRect(view, &bounds, false);
  if (!IsValidView(view)) return paramErr;
  invalidate(view);
  return noErr;
}
OSErr UXViewSetNeedsDisplayInRect(UXViewRef view, const UXRect* rect, bool needed) {
  if (!IsValidView(view) || !rect) return paramErr;
  const WindowRef window = UXViewGetWindow(view);
  if (!window || !UXViewIsVisible(view)) return noErr;
  UXRect place = placeOf(view);
  place = {{place.origin.x + rect->origin.x, place.origin.y + rect->origin.y}, rect->width, rect->height};
  Rect pixels = wholePixels(place), whole = wholePixels(placeOf(view));
  // Cut to the view, so a rectangle that sticks out marks nothing beside it. One wholly outside is
  // no error.
  if (!SectRect(&pixels, &whole, &pixels)) return noErr;
  return needed ? InvalWindowRect(window, &pixels) : ValidWindowRect(window, &pixels);
}
OSErr UXViewReshapeStructure(UXViewRef view) {
  if (!IsValidView(view)) return paramErr;
  // The ring around a view that loses the focus is no longer part of its structure.
  constexpr float ring = 4;
  const UXRect place = placeOf(view);
  const Rect around = wholePixels({{place.origin.x - ring, place.origin.y - ring},
                                   place.width + 2 * ring,
                                   place.height + 2 * ring}),
             inside = wholePixels(place);
  const WindowRef window = UXViewGetWindow(view);
  if (!window || !UXViewIsVisible(view)) return noErr;
  // What the view shows is still the same, and a film takes long to draw.
  return withoutExceptions([&] {
    const OwnRegion changed, same;
    RectRgn(changed, &around);
    RectRgn(same, &inside);
    // Leaves only the ring: a view of 100 by 50 at (20, 30) gives the area from (16, 26) to (124,
    // 84) without the view itself.
    DiffRgn(changed, same, changed);
    return InvalWindowRgn(window, changed);
  });
}
