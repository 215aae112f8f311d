
/*
 * Draws the knob as a disc with a pointer, a small dial for several turns, and marks around it.
 * drawKnob records the disc as a picture, drawSmooth replays that at four times the size offscreen
 * and copies it down into the window, and the marks are then drawn straight into the window.
 * Angles become line vectors in SetupForAngleDraw, and Pointer clips those lines to the oval. The
 * clip is part of the port's state, so a Pointer has to be gone before anything outside its oval
 * is drawn.
 */
#include "host/angles.h"
#include "host/fixed.h"
#include "ui/controls/knob.h"
#include "ui/controls/knob_colors.h"

void SetupForAngleDraw(const Rect* rect, std::int16_t angle, std::int16_t* dx, std::int16_t* dy,
                       Fixed* slope) {
  const std::int16_t width = asPlace(rect->right - rect->left), height = asPlace(rect->bottom - rect->top);
  // Straight up and down have no finite slope, so they are set apart.
  if (angle == 0 || angle == 180) {
    *dx = 0;
    *slope = angle == 0 ? fixedOne : -fixedOne;
  } else {
    const bool isRight = angle < 180;
    *dx = isRight ? asPlace(width / 2) : asPlace(-((width + 1) / 2));
    // Measures from the horizontal and mirrors the left half, so that a positive slope means up on
    // both sides. In a square of 40, an angle of 45 gives 20 across and 20 up. An angle of 1 gives
    // over 1100 up, far past the edge, which is why Pointer clips.
    const auto turned = static_cast<std::int16_t>(isRight ? angle - 90 : 270 - angle);
    *slope = FixMul(FixRatio(height, width), SlopeFromAngle(turned));
  }
  *dy = asPlace(-(FixMul(*slope, FixRatio(width, 2)) >> 16));
}

namespace {

struct Colors {
  explicit Colors(bool dim) {
    // The outline starts as black because GetControlColor may leave it as it is.
    GetControlColor(0, &outline, dim);
    const struct {
      RGBColor* color;
      std::int16_t part;
      std::uint16_t ratio;
    } shades[] = {{&body, 7, 2},   {&highlight, 7, 0}, {&shadow, 7, 4},
                  {&above, 13, 2}, {&middle, 13, 7},   {&below, 13, 9}};
    for (const auto& shade : shades) SetUpRatioColor(shade.part, shade.ratio, shade.color, dim);
  }
  RGBColor outline{}, body, highlight, shadow, above, middle, below;
};
constexpr RGBColor red{0xFFFF, 0, 0};

Point middleOf(const Rect& rect) {
  return {asPlace(rect.top + (rect.bottom - rect.top) / 2),
          asPlace(rect.left + (rect.right - rect.left) / 2)};
}

// The frame is gathered into the region and not drawn. Empty when there is no memory.
OwnedRgn ovalOf(const Rect& rect) {
  OwnedRgn oval{NewRgn()};
  if (!oval) return oval;
  OpenRgn();
  FrameOval(&rect);
  CloseRgn(oval.get());
  return oval;
}

// A line from the middle to the edge, which ends at the oval.
class Pointer {
 public:
  // Expects an angle from 0 to 359. The old clip is saved first, then narrowed by the oval, so
  // drawing stays inside both. If a region is missing, the clip is left alone and the line is not
  // cut.
  Pointer(const Rect& rect, std::int32_t angle)
      : middle_(middleOf(rect)), oval_(ovalOf(rect)), clip_(NewRgn()) {
    Fixed slope = 0;
    SetupForAngleDraw(&rect, static_cast<std::int16_t>(angle), &dx_, &dy_, &slope);
    if (!clip_ || !oval_) return;
    GetClip(clip_.get());
    SectRgn(oval_.get(), clip_.get(), oval_.get());
    SetClip(oval_.get());
  }
  ~Pointer() {
    if (clip_ && oval_) SetClip(clip_.get());
  }
  Pointer(const Pointer&) = delete;
  Pointer& operator=(const Pointer&) = delete;

  void draw(int offset, const RGBColor& color) const {
    RGBForeColor(&color);
    MoveTo(asPlace(middle_.h + offset), asPlace(middle_.v + offset));
    LineBy(dx_, dy_);
  }

 private:
  const Point middle_;
  const OwnedRgn oval_, clip_;
  std::int16_t dx_ = 0, dy_ = 0;
};

// Light from the upper left, or on a sunken dial from the lower right.
void frameArcs(const Rect& rect, const RGBColor& upper, const RGBColor& lower) {
  RGBForeColor(&upper);
  // Angles run clockwise from the top: this arc spans -113 to 23, the other 67 to 203. The 44
  // degrees between them, at the upper right and lower left, stay plain.
  FrameArc(&rect, -113, 136);
  RGBForeColor(&lower);
  FrameArc(&rect, 67, 136);
}

// The remainder of a negative number is negative, hence the added turn: -30 becomes 330, and 725
// becomes 5.
std::int32_t wrapped(std::int64_t angle) {
  return static_cast<std::int32_t>((angle % wholeTurn + wholeTurn) % wholeTurn);
}

void drawTurns(Rect dial, std::int64_t value, std::int64_t range, const Colors& colors) {
  InsetRect(&dial, 8, 8);
  if (EmptyRect(&dial)) return;
  RGBForeColor(&colors.shadow);
  FrameOval(&dial);
  InsetRect(&dial, 1, 1);
  frameArcs(dial, colors.shadow, colors.highlight);
  // The whole range is one turn of this dial: 360 out of 1440 points to 90. The caller ensures a
  // range above 360. The temporary restores the clip at the end of the statement.
  Pointer(dial, wrapped(value * wholeTurn / range)).draw(0, red);
  InsetRect(&dial, 5, 5);
  dial.right = asPlace(dial.right + 1);
  dial.bottom = asPlace(dial.bottom + 1);
  RGBForeColor(&red);
  PaintOval(&dial);
}

void drawDisc(ControlRef control, Rect disc) {
  const Colors colors(isDimmed(control));
  const int shift = dialogControlData(control)->isFixed ? 16 : 0;
  const std::int64_t value = GetExtendedControlValue(control) >> shift;
  // Widened first, since the distance between two 32-bit limits may not fit in 32 bits.
  const std::int64_t range =
      (std::int64_t{GetExtendedControlMax(control)} - GetExtendedControlMin(control)) >> shift;
  RGBForeColor(&colors.body);
  PaintOval(&disc);
  InsetRect(&disc, 1, 1);
  frameArcs(disc, colors.highlight, colors.shadow);
  // A range of exactly one turn needs no counter.
  if (range > wholeTurn) drawTurns(disc, value, range, colors);
  {
    // The middle line comes last and covers the overlap of the other two. The block ends before
    // the outline is drawn, which lies one pixel outside the pointer's clip.
    const Pointer pointer(disc, wrapped(value));
    pointer.draw(-1, colors.above);
    pointer.draw(1, colors.below);
    pointer.draw(0, colors.middle);
  }
  InsetRect(&disc, -1, -1);
  RGBForeColor(&colors.outline);
  FrameOval(&disc);
}

// Four times as large at first, so that its edges are smooth.
void drawSmooth(CGrafPtr port, const Rect& disc, PicHandle picture, const RGBColor& background) {
  const Rect large{disc.top, disc.left, asPlace(disc.top + 4 * (disc.bottom - disc.top)),
                   asPlace(disc.left + 4 * (disc.right - disc.left))};
  GWorldPtr world = nullptr;
  constexpr std::uint32_t temporaryMemory = 4;
  // Without memory for the large image the picture is drawn directly, with plain edges.
  if (NewGWorld(&world, 32, &large, nullptr, nullptr, temporaryMemory) != noErr) {
    DrawPicture(picture, &disc);
    return;
  }
  GDHandle device;
  GetGWorld(&port, &device);
  SetGWorld(world, nullptr);
  RGBBackColor(&background);
  // The corners around the disc are copied too, so they need the window's background.
  EraseRect(&large);
  DrawPicture(picture, &large);
  SetGWorld(port, device);
  // CopyBits tints the image with the current colours unless they are black and white.
  ForeColor(blackColor);
  BackColor(whiteColor);
  CopyBits(*GetPortPixMap(world), *GetPortPixMap(port), &large, &disc, ditherMode, nullptr);
  DisposeGWorld(world);
}

void drawLine(int h, int v, int dh, int dv) {
  MoveTo(asPlace(h), asPlace(v));
  LineBy(asPlace(dh), asPlace(dv));
}

void drawMarks(const Rect& disc) {
  ForeColor(blackColor);
  const Point middle = middleOf(disc);
  drawLine(middle.h, disc.top - 5, 0, 3);
  drawLine(middle.h, disc.bottom + 1, 0, 3);
  drawLine(disc.left - 5, middle.v, 3, 0);
  drawLine(disc.right + 1, middle.v, 3, 0);
  const std::int16_t width = asPlace(disc.right - disc.left), height = asPlace(disc.bottom - disc.top);
  const Fixed corner = SlopeFromAngle(45), half = FixRatio(width, 2);
  // For a square disc of 40 the corner slope is -1.0, so ox and oy are 17. The upper right mark
  // runs from 16 to 18 pixels out both ways, while the oval reaches about 14 there.
  const int ox = -(FixMul(FixMul(FixRatio(width, height), corner), half) >> 16) - 3;
  const int oy = -3 - (FixMul(FixMul(FixRatio(height, width), corner), half) >> 16);
  drawLine(middle.h + ox - 1, middle.v - oy + 1, 2, -2);
  drawLine(middle.h + ox - 2, middle.v + oy - 2, 2, 2);
  drawLine(middle.h - ox + 1, middle.v - oy + 1, -2, -2);
  drawLine(middle.h - ox + 1, middle.v + oy - 1, -2, 2);
}

}  // namespace

void drawKnob(ControlRef control) {
  const ControlPort port(control);
  Rect disc;
  GetControlBounds(control, &disc);
  InsetRect(&disc, 3, 3);
  if (EmptyRect(&disc)) return;
  // If no picture can be opened, only the marks appear.
  if (const PicHandle picture = OpenPicture(&disc)) {
    drawDisc(control, disc);
    ClosePicture();
    RGBColor background{0xFFFF, 0xFFFF, 0xFFFF};
    GetWindowBackground(GetControlOwner(control), &background);
    drawSmooth(port.port(), disc, picture, background);
    KillPicture(picture);
  }
  drawMarks(disc);
}
