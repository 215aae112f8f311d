// Dragging the grey outline of a region, aligned to the screens' pixels.
#include "host/clock.h"
#include "host/events.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/shapes.h"
#include "imagecodec/codec_manager.h"
#include "kinemo/memory.h"
#include "kinemo/screen_alignment.h"

namespace {

// Lets the user drag a region's outline and reports how far it went. DragAlignedGrayRgn turns the
// limits into regions and polls the mouse until the button is up. Follow turns mouse positions
// into aligned steps, and Outline draws them by inverting, so each drawing has to be undone at the
// place where it was made. The caller's region itself is moved along and ends up as an outline.
constexpr std::int16_t penSize = 2;

void makeOutline(RgnHandle region) {
  const OwnedRgn inside(NewRgn());
  if (!inside) return;
  CopyRgn(region, inside.get());
  InsetRgn(inside.get(), penSize, penSize);
  DiffRgn(region, inside.get(), region);
}

// The outline on the screen. Drawing it again makes it disappear.
class Outline {
 public:
  // A rectangle stays whole while dragged, since framing its bounds is enough. Other shapes are
  // turned into their outline at once and painted.
  explicit Outline(RgnHandle region) : region_(region), isRect_(IsRegionRectangular(region)) {
    GetPenState(&pen_);
    constexpr Pattern grey{{0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55}};
    const PenState grayPen{pen_.location, {penSize, penSize}, penXor, grey};
    SetPenState(&grayPen);
    if (!isRect_) makeOutline(region_);
    show(true);
  }
  ~Outline() {
    // Erasing comes before the pen is put back, because the same pen has to draw the same pixels
    // again.
    show(false);
    if (isRect_) makeOutline(region_);
    SetPenState(&pen_);
  }
  Outline(const Outline&) = delete;
  Outline& operator=(const Outline&) = delete;

  void show(bool wanted) {
    // A second drawing in penXor would erase the first, so asking for the state that is already
    // there must draw nothing.
    if (wanted == isShown_) return;
    isShown_ = wanted;
    if (isRect_) {
      Rect bounds;
      GetRegionBounds(region_, &bounds);
      FrameRect(&bounds);
    } else {
      PaintRgn(region_);
    }
  }

  void move(int dh, int dv) {
    // Erased before the region moves, as afterwards the old place is no longer known.
    show(false);
    OffsetRgn(region_, static_cast<std::int16_t>(dh), static_cast<std::int16_t>(dv));
    show(true);
  }

  bool isShown() const { return isShown_; }

 private:
  RgnHandle region_;
  bool isRect_, isShown_ = false;
  PenState pen_;
};

// Whether the mouse may go nearly everywhere: then the whole desktop counts, whatever its shape.
bool allowsAllOfMainScreen(const Rect& limits) {
  // With a first screen of 640 by 480 and a menu bar of 20, this becomes left 6, top 56, right
  // 634, bottom 474. Limits that contain all of it pass.
  Rect most = (*GetDeviceList())->rect, common;
  most.top = static_cast<std::int16_t>(most.top + GetMBarHeight() + 30);
  InsetRect(&most, 6, 6);
  SectRect(&most, &limits, &common);
  return common == most;
}

// Used for both limits and slop, which then are equal, so that the pinning between the two doesn't
// occur.
void useDesktop(RgnHandle region) {
  CopyRgn(GetGrayRgn(), region);
  InsetRgn(region, 4, 4);
}

struct Follow {
  std::int16_t axis;
  const Rect* alignmentRect;  // NULL: no alignment
  const ICMAlignmentProcRecord* alignment;
  // The mouse position that fits the outline's present place, alignment included, and not where
  // the mouse really was.
  Point last;
  int dh = 0, dv = 0;  // from the start on

  void to(Point mouse, Outline& outline) {
    enum { sidewaysOnly = 1, upAndDownOnly = 2 };
    int h = axis == upAndDownOnly ? 0 : mouse.h - last.h, v = axis == sidewaysOnly ? 0 : mouse.v - last.v;
    if (alignmentRect && !CommandDown()) {
      Rect rect = *alignmentRect;
      OffsetRect(&rect, static_cast<std::int16_t>(dh + h), static_cast<std::int16_t>(dv + v));
      // With a left edge at 0 and steps of 4 pixels, a mouse 3 to the right gives 3, aligned to 4,
      // and last moves by 4 too. At 5 the next step is 1, aligned back to 0, and nothing is drawn.
      // Rounding therefore never adds up.
      const Rect before = rect;
      AlignScreenRect(&rect, alignment);
      h += rect.left - before.left;
      v += rect.top - before.top;
    }
    dh += h;
    dv += v;
    if (h || v) outline.move(h, v);
    last.h = static_cast<std::int16_t>(last.h + h);
    last.v = static_cast<std::int16_t>(last.v + v);
  }
};

}  // namespace

std::int32_t DragAlignedGrayRgn(RgnHandle region, Point start, const Rect* limits, const Rect* slop,
                                std::int16_t axis, void (*action)(), const Rect* alignmentRect,
                                const ICMAlignmentProcRecord* alignment) {
  if (!region || !limits || !slop) return 0;
  InitCodecManager();
  const OwnedRgn limitRgn(NewRgn()), slopRgn(NewRgn());
  if (!limitRgn || !slopRgn) return 0;
  if (allowsAllOfMainScreen(*limits)) {
    useDesktop(limitRgn.get());
    useDesktop(slopRgn.get());
  } else {
    RectRgn(limitRgn.get(), limits);
    RectRgn(slopRgn.get(), slop);
  }
  Follow follow{axis, alignmentRect, alignment, start};
  Point mouse;
  {
    Outline outline(region);
    do {
      GetMouse(&mouse);
      // Inside the limits the outline follows, and outside the slop it disappears. In between it
      // sticks to the nearest point of the limits; if it was hidden, it first comes back where it
      // was.
      if (PtInRgn(mouse, limitRgn.get())) {
        follow.to(mouse, outline);
      } else if (!PtInRgn(mouse, slopRgn.get())) {
        outline.show(false);
      } else if (outline.isShown()) {
        follow.to(PinRect(limits, mouse), outline);
      } else {
        outline.show(true);
      }
      if (action) action();
      Delay(2);
    } while (WaitMouseUp());
  }
  GetMouse(&mouse);
  // Both halves of this result are -32768. The region has been moved and made an outline all the
  // same.
  if (!PtInRgn(mouse, slopRgn.get())) return INT32_MIN | 0x8000;
  return Word(Point{static_cast<std::int16_t>(follow.dv), static_cast<std::int16_t>(follow.dh)})
      .to<std::int32_t>();
}
