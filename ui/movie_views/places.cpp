// Where a movie view's parts lie, in the view, in the window and on the screen.
#include <algorithm>
#include <cmath>

#include "host/events.h"
#include "host/grevel.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/controller_views.h"
#include "movie/movie_pictures.h"
#include "movie/movie_regions.h"
#include "output/visual_context.h"
#include "ui/movie_views/content.h"
#include "ui/movie_views/gl_functions.h"
#include "ui/movie_views/movie.h"

namespace {

// Clamps before the cast, since a float outside the 16-bit range has no defined conversion, then
// cuts towards zero. Edges are cut, not sizes: x 10.7 with width 100.5 gives left 10 and right
// 111, thus 101 pixels. The Rect is filled in the order top, left, bottom, right.
Rect wholePixels(const UXRect& rect) {
  const auto whole = [](float value) {
    return static_cast<std::int16_t>(std::clamp(value, -32768.0F, 32767.0F));
  };
  return {whole(rect.origin.y), whole(rect.origin.x), whole(rect.origin.y + rect.height),
          whole(rect.origin.x + rect.width)};
}

// Spans of 0 to 100 and 80 to 150 share 80 to 100. Rectangles that merely touch give an empty one
// at 0, 0, and an empty one stays empty in further calls.
UXRect common(const UXRect& a, const UXRect& b) {
  const float left = std::max(a.origin.x, b.origin.x), top = std::max(a.origin.y, b.origin.y);
  const float right = std::min(a.origin.x + a.width, b.origin.x + b.width);
  const float bottom = std::min(a.origin.y + a.height, b.origin.y + b.height);
  return right > left && bottom > top ? UXRect{{left, top}, right - left, bottom - top} : UXRect{};
}

// Here the movie shares the window's port, so its box is the content view's frame in window
// coordinates. The place follows the view even if the box was refused; the error is returned
// afterwards.
OSErr placeInPort(UXMovieViewRecord& record, UXRect frame) {
  UXViewConvertRect(&frame, record.contentView, nullptr);
  const OSErr error = record.place.setBox(wholePixels(frame));
  record.place.followView();
  return error;
}

// From the content view's coordinates to those of a movie on a surface.
Point onSurface(const UXMovieViewRecord& record, UXPoint point) {
  Rect box{};
  UXRect bounds{};
  GetMovieBox_priv(record.movie(), &box);
  UXViewGetBounds(record.contentView, &bounds);
  // The box was scaled up by placeOnSurface, so a box 400 wide in a view 200 wide turns x 50 into
  // 100. A view without width or height leaves the value alone instead of dividing by zero.
  if (bounds.width > 0) point.x *= static_cast<float>(box.right - box.left) / bounds.width;
  if (bounds.height > 0) point.y *= static_cast<float>(box.bottom - box.top) / bounds.height;
  const Rect whole = wholePixels({point, 0, 0});
  return {whole.top, whole.left};
}

// The movie has the surface for itself.
OSErr placeOnSurface(UXMovieViewRecord& record, const UXRect& frame, const UXRect& clip) {
  // The box is in pixels and starts at 0, 0: a frame of 320 by 240 at scale 2 becomes 640 by 480.
  // The surface itself is told the unscaled size.
  const float scale = scaleFactor();
  const Rect box = wholePixels({{0, 0}, frame.width * scale, frame.height * scale});
  if (const OSErr error = record.place.setBox(box)) return error;
  record.place.showWhole();
  if (record.controller) MCSetClip(record.controller, nullptr, nullptr);
  // Stays zero without a valid window, so the surface then gets a window height of 0.
  Rect window{};
  if (IsValidWindow(record.window)) GetWindowBounds(record.window, contentRegion, &window);
  record.contentRecord->surface->setPlace({frame.width, frame.height}, record.contentRecord->clipRect, clip,
                                          static_cast<float>(window.bottom - window.top));
  return noErr;
}

// The point has to be in the view's own coordinates. Right and bottom edges are outside: with
// width 100, 99.5 is in and 100 is not, and an empty view contains nothing.
bool contains(UXViewRef view, UXPoint point) {
  UXRect bounds{};
  UXViewGetBounds(view, &bounds);
  return point.x >= 0 && point.y >= 0 && point.x < bounds.width && point.y < bounds.height;
}

}  // namespace

// The bar keeps the height the controller reports and the pictures get the rest. Bounds of 320 by
// 256 with a bar of 16 give pictures of 320 by 240 and a bar at y 240. A hidden bar or a missing
// controller counts as height 0.
void layOutMovieView(UXMovieViewRecord& record) {
  if (!record.view) return;
  UXRect bounds{};
  UXViewGetBounds(record.view, &bounds);
  Rect bar{};
  if (record.controllerVisible && record.controller) MCGetControllerBoundsRect(record.controller, &bar);
  const float barHeight = static_cast<float>(bar.bottom - bar.top);
  // Both are told of their new places, and the controller tells of its own.
  record.controllerBarSize = {bounds.width, barHeight};
  const UXRect content{{0, 0}, bounds.width, std::max(bounds.height - barHeight, 0.0F)};
  const UXRect controller{{0, bounds.height - barHeight}, bounds.width, barHeight};
  UXViewSetFrame(record.contentView, &content);
  // If the bar needs all the height, the pictures get height 0 and their view is hidden.
  UXViewSetVisible(record.contentView, content.width != 0 && content.height != 0);
  UXViewSetFrame(record.controllerView, &controller);
  // The controller may be newer than the view's place, which is the same as before.
  const Rect place = wholePixels({{0, 0}, bounds.width, barHeight});
  // The rectangle starts at 0, 0 because the bar has a view to itself. With a hidden bar it is
  // empty and is not passed on, so the controller keeps its height for the time it is shown again.
  if (record.controller && !EmptyRect(&place)) MCSetControllerBoundsRect(record.controller, &place);
}

// With a surface, only the surface learns of the window; the movie is not pointed at the port.
void UXMovieViewUpdateMoviePort(UXMovieViewRecord& record) {
  if (!record.movie() || !IsValidWindow(record.window)) return;
  if (record.contentRecord && record.contentRecord->surface) {
    record.contentRecord->surface->setWindow(record.window);
    return;
  }
  record.place.usePort();
  UpdateMovie_priv(record.movie());
}

// Starts with the view's own bounds and cuts them with those of each view around it. If a view
// further out shows only y 100 to 200 of a content view of 320 by 240, the result is 320 by 100 at
// y 100.
UXRect UXMovieViewGetClipRect(const UXMovieViewRecord& record) {
  UXRect clip{};
  UXViewGetBounds(record.contentView, &clip);
  for (UXViewRef each = UXViewGetSuperview(record.contentView); each; each = UXViewGetSuperview(each)) {
    UXRect around{};
    UXViewGetBounds(each, &around);
    UXViewConvertRect(&around, each, record.contentView);
    clip = common(clip, around);
  }
  return clip;
}

OSErr placeMovie(UXMovieViewRecord& record) {
  if (!record.movie() || !record.contentRecord || record.place.isElsewhere()) return noErr;
  UXRect frame{};
  UXViewGetBounds(record.contentView, &frame);
  // The record keeps the clip in the content view's coordinates, while the copy below is converted
  // to the window's. The surface needs both.
  record.contentRecord->clipRect = UXMovieViewGetClipRect(record);
  UXRect clip = record.contentRecord->clipRect;
  UXViewConvertRect(&clip, record.contentView, nullptr);
  return record.contentRecord->surface ? placeOnSurface(record, frame, clip) : placeInPort(record, frame);
}

OSErr UXMovieViewUpdateMovieBox(UXMovieViewRecord& record) {
  if (const OSErr error = placeMovie(record)) return error;
  // placeMovie also answers noErr when it had nothing to place, so its conditions are tested again
  // before drawing is asked for.
  if (!record.movie() || !record.contentRecord || record.place.isElsewhere()) return noErr;
  for (const UXViewRef each : {record.view, record.contentView, record.controllerView})
    UXViewSetNeedsDisplay(each, true);
  return noErr;
}

void UXMovieViewControllerNeedsDisplay(float x, float y, float width, float height, Word reference,
                                       bool now) {
  const UXViewRef view = reference.to<UXMovieViewRecord*>()->controllerView;
  const UXRect rect{{std::trunc(x), std::trunc(y)}, std::trunc(width), std::trunc(height)};
  UXViewSetNeedsDisplayInRect(view, &rect, true);
  // Otherwise the marked part waits for the next regular drawing.
  if (now && UXViewIsVisible(view)) UXViewRender(view);
}

// Turns a point from the controller's coordinates to the screen, or from the window to the part
// named in which. The port is switched for GetMouse and LocalToGlobal, which work in the current
// one, so a way out added further down must restore it too.
OSErr UXMovieViewTranslationCallback(std::uint32_t kind, std::uint32_t* which, Point* point, Word reference) {
  UXMovieViewRecord& record = *reference.to<UXMovieViewRecord*>();
  if (!IsValidWindow(record.window)) return paramErr;
  CGrafPtr before = nullptr;
  GetPort(&before);
  SetPortWindowPort(record.window);
  // Has to be read before which is overwritten below: on entry it names the part whose coordinates
  // are wanted, on return the part that the point lies in.
  const UXViewRef target = *which == inControllerBar ? record.controllerView : record.contentView;
  if (kind == translateMouse) GetMouse(point);
  UXPoint there{static_cast<float>(point->h), static_cast<float>(point->v)};
  if (kind == translateToScreen) {
    // The movie's coordinates are those of the port.
    if (target == record.controllerView) UXViewConvertPoint(&there, target, nullptr);
    *point = {static_cast<std::int16_t>(there.y), static_cast<std::int16_t>(there.x)};
    LocalToGlobal(point);
  } else {
    // Both are worked out because the point may lie in the other part by now. A press that began
    // in the bar and moved onto the pictures still gets bar coordinates, while which says movie.
    UXPoint inBar = there, inContent = there;
    UXViewConvertPoint(&inBar, nullptr, record.controllerView);
    UXViewConvertPoint(&inContent, nullptr, record.contentView);
    if (target == record.controllerView)
      *point = {static_cast<std::int16_t>(inBar.y), static_cast<std::int16_t>(inBar.x)};
    // Without a surface the point stays as it is, since the movie's box then lies in window
    // coordinates.
    if (target == record.contentView && record.contentRecord && record.contentRecord->surface)
      *point = onSurface(record, inContent);
    // The bar is asked first, and a hidden one is never hit.
    const bool isInBar = record.controllerVisible && contains(record.controllerView, inBar);
    *which = isInBar                                   ? inControllerBar
             : contains(record.contentView, inContent) ? inControllerMovie
                                                       : inNoControllerView;
  }
  SetPort(before);
  return noErr;
}
