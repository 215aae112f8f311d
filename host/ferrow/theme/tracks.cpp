// Scroll bars, sliders and progress bars.
#include <algorithm>

#include "host/controls.h"
#include "host/ferrow/theme/look.h"

namespace {

// A track lies along one axis, whichever that is.
struct Track {
  explicit Track(const ThemeTrackDrawInfo& info) : info(info), isFlat(info.attributes & trackIsHorizontal) {}
  int start() const { return isFlat ? info.bounds.left : info.bounds.top; }
  int end() const { return isFlat ? info.bounds.right : info.bounds.bottom; }
  int breadth() const {
    return isFlat ? info.bounds.bottom - info.bounds.top : info.bounds.right - info.bounds.left;
  }
  // The arrows are squares as long as the bar is broad, and appear only if at least one more
  // square fits between them: a bar 15 broad has them from a length of 45.
  bool hasArrows() const { return info.kind == themeScrollBar && end() - start() >= 3 * breadth(); }
  // Between the arrows.
  int first() const { return start() + (hasArrows() ? breadth() : 0); }
  int last() const { return end() - (hasArrows() ? breadth() : 0); }

  Rect part(int from, int to) const {
    return isFlat ? Rect{info.bounds.top, cut(from), info.bounds.bottom, cut(to)}
                  : Rect{cut(from), info.bounds.left, cut(to), info.bounds.right};
  }
  // Widened before subtracting, so that limits far apart do not overflow.
  std::int64_t range() const { return std::int64_t{info.maximum} - info.minimum; }
  // A scroll bar with nothing to scroll has no thumb, while a slider keeps its thumb even when the
  // range is empty.
  bool hasThumb() const {
    return info.attributes & trackShowsThumb && (info.kind != themeScrollBar || range() > 0) &&
           last() > first();
  }
  // A scroll bar's thumb takes the share of the room that the view takes of the whole: room 100,
  // range 300 and view size 100 give 100 * 100 / 400 = 25. It is at least 12 long, or fills the
  // room where that is shorter. Without a view size it is square. The division relies on thumb()
  // having checked hasThumb(), which makes the range positive.
  int thumbLength() const {
    if (info.kind != themeScrollBar) return 17;
    const int room = last() - first();
    if (info.viewSize <= 0) return std::min(room, breadth());
    const std::int64_t share = std::int64_t{room} * info.viewSize / (range() + info.viewSize);
    return static_cast<int>(std::clamp<std::int64_t>(share, std::min(room, 12), room));
  }
  // The thumb's start travels over the room less its own length, so at the maximum its end meets
  // last(). With room 100, length 25 and value 150 of 0 to 300, it starts 75 * 150 / 300 = 37
  // after first(). Values outside the limits count as the nearer limit.
  Rect thumb() const {
    if (!hasThumb()) return {};
    const int room = last() - first() - thumbLength();
    const std::int64_t value = std::clamp<std::int64_t>(std::int64_t{info.value} - info.minimum, 0,
                                                        std::max<std::int64_t>(range(), 0));
    std::int64_t place = range() > 0 ? room * value / range() : 0;
    if (!isFlat && info.kind == themeMediumSlider) place = room - place;  // more is further up
    return part(first() + static_cast<int>(place), first() + static_cast<int>(place) + thumbLength());
  }

  // A reference, not a copy: the caller's record must outlive the Track.
  const ThemeTrackDrawInfo& info;
  const bool isFlat;
};

// The arrow is four parallel lines that reach 0, 1, 2 and 3 to either side of the middle. A
// backward arrow starts with the tip; a forward one runs through the same steps in reverse and
// ends with it.
void drawArrow(const Rect& rect, bool isFlat, bool isBackward, bool isPressed, ThemeDrawState state) {
  box(rect, isPressed ? pressedFace : face, edgeOf(state));
  const int v = (rect.top + rect.bottom) / 2, h = (rect.left + rect.right) / 2;
  for (int i = 0; i < 4; ++i) {
    const int step = isBackward ? i : 3 - i;
    if (isFlat) {
      line(v - step, h - 2 + i, v + step, h - 2 + i, inkOf(state));
    } else {
      line(v - 2 + i, h - step, v - 2 + i, h + step, inkOf(state));
    }
  }
}

void drawScrollBar(const Track& track) {
  const ThemeTrackDrawInfo& info = track.info;
  box(info.bounds, track.hasThumb() ? groove : face, edgeOf(info.state));
  if (track.hasArrows()) {
    drawArrow(track.part(track.start(), track.first()), track.isFlat, true, info.pressedPart == upPart,
              info.state);
    drawArrow(track.part(track.last(), track.end()), track.isFlat, false, info.pressedPart == downPart,
              info.state);
  }
  if (track.hasThumb())
    box(track.thumb(), info.pressedPart == thumbPart ? accent : selection, edgeOf(info.state));
}

void drawSlider(const Track& track) {
  const ThemeTrackDrawInfo& info = track.info;
  const Rect& all = info.bounds;
  const int v = (all.top + all.bottom) / 2, h = (all.left + all.right) / 2;
  const Rect rail = track.isFlat ? Rect{cut(v - 2), all.left, cut(v + 2), all.right}
                                 : Rect{all.top, cut(h - 2), all.bottom, cut(h + 2)};
  box(rail, groove, edgeOf(info.state));
  if (!track.hasThumb()) return;
  Rect thumb = track.thumb();
  if (track.isFlat) {
    // thumb() spans the full breadth of the bounds; what is painted is narrowed to 8 on either
    // side of the rail's middle, without leaving the bounds.
    thumb.top = cut(std::max<int>(all.top, v - 8));
    thumb.bottom = cut(std::min<int>(all.bottom, v + 8));
  } else {
    thumb.left = cut(std::max<int>(all.left, h - 8));
    thumb.right = cut(std::min<int>(all.right, h + 8));
  }
  box(thumb, info.pressedPart ? accent : face, edgeOf(info.state));
  if (info.direction == thumbPlain) return;
  // A point towards the ticks.
  const bool isBack = info.direction == thumbUpward;
  const int middle = track.isFlat ? (thumb.left + thumb.right) / 2 : (thumb.top + thumb.bottom) / 2;
  for (int i = 0; i < 3; ++i) {
    if (track.isFlat) {
      // The far edge of a rectangle lies just outside it, so the last row is bottom - 1. The lines
      // grow by one on either side as they move inwards.
      const int row = isBack ? thumb.top + i : thumb.bottom - 1 - i;
      line(row, middle - i, row, middle + i, edgeOf(info.state));
    } else {
      const int column = isBack ? thumb.left + i : thumb.right - 1 - i;
      line(middle - i, column, middle + i, column, edgeOf(info.state));
    }
  }
}

void drawProgress(const Track& track) {
  const ThemeTrackDrawInfo& info = track.info;
  box(info.bounds, paper, edgeOf(info.state));
  const Rect inside = inset(info.bounds, 1);
  if (info.kind == themeIndeterminateBar) {
    constexpr int stripe = 16;
    // Starts a full period of 32 early, so that the shifted pattern still covers the left end, and
    // repeats when the phase has grown by 32. With inside.left 1 and phase 20 the first stripe
    // runs from -11 to 5 and is cut to 1 to 5; the next starts at 21.
    for (int h = inside.left - stripe * 2 + info.phase % (stripe * 2); h < inside.right; h += stripe * 2) {
      const Rect each{inside.top, cut(std::max<int>(h, inside.left)), inside.bottom,
                      cut(std::min<int>(h + stripe, inside.right))};
      // A stripe that lies wholly before the left edge is empty once cut.
      if (!EmptyRect(&each)) fill(each, isFaded(info.state) ? groove : accent);
    }
    return;
  }
  const std::int64_t done = std::clamp<std::int64_t>(std::int64_t{info.value} - info.minimum, 0,
                                                     std::max<std::int64_t>(track.range(), 0));
  // An empty range gives no filled part instead of a division by zero. Half of the range in a bar
  // 98 wide inside fills 49.
  const auto width = track.range() > 0 ? (inside.right - inside.left) * done / track.range() : 0;
  const Rect part{inside.top, inside.left, inside.bottom, cut(inside.left + static_cast<int>(width))};
  if (!EmptyRect(&part)) fill(part, isFaded(info.state) ? groove : accent);
}

}  // namespace

OSErr DrawThemeTrack(const ThemeTrackDrawInfo* info) {
  const PenAndColors port;
  const Track track(*info);
  switch (info->kind) {
    case themeScrollBar:
      drawScrollBar(track);
      break;
    case themeMediumSlider:
      drawSlider(track);
      break;
    default:
      drawProgress(track);
  }
  return 0;
}

OSErr GetThemeTrackThumbRgn(const ThemeTrackDrawInfo* info, RgnHandle thumb) {
  const Rect rect = Track(*info).thumb();
  // Without a thumb the rectangle is all zeros, and the region becomes empty.
  RectRgn(thumb, &rect);
  return 0;
}

// Returns the part under the point, or 0 outside the bounds. A scroll bar without a thumb gives 0
// over its arrows too, so it takes no presses. Where there are no arrows, first() and last() are
// the ends of the bar, and the two arrow tests cannot succeed for a point inside.
std::int16_t HitTestThemeTrack(const ThemeTrackDrawInfo* info, Point where) {
  const Track track(*info);
  if (!PtInRect(where, &info->bounds)) return 0;
  const int place = track.isFlat ? where.h : where.v;
  if (info->kind == themeScrollBar) {
    if (!track.hasThumb()) return 0;
    if (place < track.first()) return upPart;
    if (place >= track.last()) return downPart;
  }
  const Rect thumb = track.thumb();
  if (PtInRect(where, &thumb)) return thumbPart;
  // Whatever is left lies on the track beside the thumb, and the side nearer the start pages up.
  const bool isBefore = place < (track.isFlat ? thumb.left : thumb.top);
  return isBefore ? pageUpPart : pageDownPart;
}
