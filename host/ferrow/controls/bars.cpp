// Scroll bars, sliders and progress bars.
#include <algorithm>

#include "host/clock.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/windows/tracking.h"

namespace {

constexpr OSType viewSizeTag = 'view', indeterminateTag = 'inde';

// Serves scroll bars, sliders and progress bars, told apart by look_. Drawing, hit tests and
// dragging all go through describe(), so they agree on where the thumb is.
class Bar : public ControlState {
 public:
  Bar(UXViewRef view, ThemeTrackKind look) : ControlState(view), look_(look) {}

  void draw(const Rect& rect) override {
    const ThemeTrackDrawInfo info = describe(rect);
    DrawThemeTrack(&info);
  }
  std::int16_t partAt(const Rect& rect, Point local) override {
    // Without a part, a press on a progress bar is followed by nobody and makes no hit.
    if (look_ == themeProgressBar) return 0;
    const ThemeTrackDrawInfo info = describe(rect);
    return HitTestThemeTrack(&info, local);
  }

  // The thumb moves with the mouse. The other parts call the action while the mouse is in them.
  std::int16_t follow(Point start, std::uint32_t modifiers) override {
    if (partAt(place(), start) != thumbPart) return ControlState::follow(start, modifiers);
    // The action may dispose of the control. These two keep the view and this object alive until
    // the end.
    const UXViewRef held = UXViewRetain(view);
    const std::shared_ptr<ControlState> self = view->control;
    const std::int32_t first = value;
    followMouse([&](Point mouse) {
      if (!UXViewGetWindow(view)) return false;
      const Point now = localOf(mouse);
      // Reckoned from the value at the press and the whole way since, so that rounding does not
      // add up from move to move.
      const std::int32_t wanted = valueAfter(first, now.h - start.h, now.v - start.v);
      // The second test lets the first pass show the pressed thumb and call the action even if the
      // value is the same.
      if (wanted != value || !hilite) {
        hilite = thumbPart;
        value = wanted;
        show();
        if (action) action(view, thumbPart);
      }
      return true;
    });
    hilite = 0;
    if (UXViewGetWindow(view)) show();
    UXViewRelease(held);
    return thumbPart;
  }

  void idle() override {
    // describe() takes the phase from the clock, so drawing again is enough to move the stripe.
    if (isIndeterminate_) show();
  }

  OSErr setData(OSType tag, Size size, const void* data) override {
    if (tag == viewSizeTag && size >= 4) {
      viewSize_ = *static_cast<const std::int32_t*>(data);
    } else if (tag == indeterminateTag && size >= 1) {
      isIndeterminate_ = *static_cast<const bool*>(data);
    } else {
      return ControlState::setData(tag, size, data);
    }
    show();
    return noErr;
  }

 private:
  ThemeTrackDrawInfo describe(const Rect& rect) const {
    // A square place counts as upright.
    const bool isFlat = rect.right - rect.left > rect.bottom - rect.top;
    const auto attributes = static_cast<std::uint16_t>((isFlat ? trackIsHorizontal : 0) |
                                                       (hilite == inactivePart ? 0 : trackShowsThumb));
    return {isIndeterminate_ ? themeIndeterminateBar : look_,
            rect,
            minimum,
            maximum,
            value,
            attributes,
            drawState() == themePressed ? themeActive : drawState(),
            viewSize_,
            (kind & 15) == 0 ? thumbDownward : thumbPlain,
            static_cast<std::uint8_t>(TickCount() / 2),
            hilite};
  }

  // Turns the mouse's way into a value. A flat scroll bar of 200 by 16 with a thumb 16 wide has
  // 200 - 16 - 2 * 16 = 152 of room; for values from 0 to 100, a move of 38 adds 25.
  std::int32_t valueAfter(std::int32_t first, int dh, int dv) const {
    const ThemeTrackDrawInfo info = describe(place());
    const RgnHandle thumb = NewRgn();
    GetThemeTrackThumbRgn(&info, thumb);
    Rect rect;
    GetRegionBounds(thumb, &rect);
    DisposeRgn(thumb);
    const bool isFlat = info.attributes & trackIsHorizontal;
    const Rect& all = info.bounds;
    int room = isFlat ? all.right - all.left - (rect.right - rect.left)
                      : all.bottom - all.top - (rect.bottom - rect.top);
    if (look_ == themeScrollBar) room -= 2 * (isFlat ? all.bottom - all.top : all.right - all.left);
    if (room <= 0) return first;
    // Upright sliders grow upwards, while the mouse's v grows downwards.
    const std::int64_t step = isFlat ? dh : look_ == themeScrollBar ? dv : -dv;
    const std::int64_t range = std::int64_t{maximum} - minimum;
    // Rounds to the nearest, halves away from zero in both directions. The product may need 64
    // bits.
    const std::int64_t moved = (2 * step * range + (step < 0 ? -room : room)) / (2 * room);
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>(first + moved, minimum, std::max(minimum, maximum)));
  }

  const ThemeTrackKind look_;
  std::int32_t viewSize_ = 0;
  bool isIndeterminate_ = false;
};

}  // namespace

// The low four bits only choose a variant; describe() tests the same bits of the state's kind for
// the thumb's shape.
MadeControl makeBar(UXViewRef view, std::int16_t kind) {
  switch (kind & ~15) {
    case scrollBar:
    case scrollBarByLook:
      return std::make_shared<Bar>(view, themeScrollBar);
    case sliderControl:
      return std::make_shared<Bar>(view, themeMediumSlider);
    case progressBar:
      return std::make_shared<Bar>(view, themeProgressBar);
    default:
      return nullptr;
  }
}
