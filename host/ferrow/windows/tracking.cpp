/*
 * Follows the mouse while its button is held, and shows a moving outline on the screens.
 * DragGrayRgn gives followMouse a step that turns each mouse place into a limited offset and
 * passes the shifted bounds to a DraggedRect. That draws by inverting pixels, so each outline must
 * be framed a second time to vanish, the last one by the destructor.
 */
#include "host/ferrow/windows/tracking.h"

#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/geometry.h"
#include "host/grevel/screens.h"
#include "host/grevel/shapes.h"

void followMouse(const std::function<bool(Point mouse)>& step) {
  const auto mouse = [] {
    Point place;
    withInput([&](InputState& input) { place = input.mouse; });
    return place;
  };
  EventRecord up;
  while (isMousePressed(&up)) {
    if (!step(mouse())) return;
    RunEventLoop(1.0 / 60);
  }
  step(up.what == eventMouseUp ? up.where : mouse());
}

void DraggedRect::moveTo(const Rect& rect) {
  if (rect == rect_) return;
  withoutExceptions([&] {
    const ScreenPainter painter(visibleArea(), pressedOnDesktop());
    const PenState thin{{0, 0}, {1, 1}, penXor, solidPattern};
    // With penXor, framing the old rectangle again restores its pixels. The pen and rect_ must
    // therefore match what was drawn before.
    SetPenState(&thin);
    if (!EmptyRect(&rect_)) FrameRect(&rect_);
    rect_ = rect;
    if (!EmptyRect(&rect_)) FrameRect(&rect_);
    ResetPen();
  });
}

std::int32_t DragGrayRgn(RgnHandle region, Point start, const Rect* limits, const Rect* slop,
                         std::int16_t axis, void (*action)()) {
  return withoutExceptionsOr<std::int32_t>(0, [&]() -> std::int32_t {
    enum { sidewaysOnly = 1, upAndDownOnly = 2 };
    Rect bounds;
    GetRegionBounds(region, &bounds);
    Point origin{0, 0};
    // The global place of the port's 0, 0. Region and limits are local, while the outline is
    // global.
    LocalToGlobal(&origin);
    Point moved{0, 0};
    bool isInside = true;
    DraggedRect outline;
    followMouse([&](Point mouse) {
      GlobalToLocal(&mouse);
      // Tested before the mouse is pinned to the limits, since pinning could bring a place outside
      // the slop back in.
      isInside = PtInRect(mouse, slop);
      mouse = PinRect(limits, mouse);
      moved = {static_cast<std::int16_t>(axis == sidewaysOnly ? 0 : mouse.v - start.v),
               static_cast<std::int16_t>(axis == upAndDownOnly ? 0 : mouse.h - start.h)};
      Rect global = bounds;
      OffsetRect(&global, static_cast<std::int16_t>(origin.h + moved.h),
                 static_cast<std::int16_t>(origin.v + moved.v));
      outline.moveTo(isInside ? global : Rect{});
      if (action) action();
      return true;
    });
    // Letting go outside the slop gives 0x80008000, which is -32768 in both halves. An exception
    // gives 0, the same as no movement.
    return isInside ? Word(moved).to<std::int32_t>() : INT32_MIN | 0x8000;
  });
}
