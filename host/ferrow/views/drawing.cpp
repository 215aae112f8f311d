// Drawing the views of a window.
#include "host/ferrow/views/view.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/mapping.h"
#include "host/grevel/port.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"

namespace {

// Every view begins with a port as new, and programs find theirs as it was.
class PortLooks {
 public:
  // port_ must stay declared before clip_, which is built from it.
  PortLooks() : port_(currentPort()), clip_(*port_) {
    GetForeColor(&foreground_);
    GetBackColor(&background_);
    GetPenState(&pen_);
    GetPortText(port_, &text_);
  }
  ~PortLooks() {
    // The port comes first, because the colour and pen calls below act on the current port.
    SetPort(port_);
    RGBForeColor(&foreground_);
    RGBBackColor(&background_);
    SetPenState(&pen_);
    SetPortText(port_, &text_);
  }
  PortLooks(const PortLooks&) = delete;
  PortLooks& operator=(const PortLooks&) = delete;

  // Also makes the port current again, in case the view drawn before has changed it.
  void reset(const RGBColor& background) const {
    constexpr TextSettings plain{systemFont, plainFace, 0, 1};
    SetPort(port_);
    ForeColor(blackColor);
    RGBBackColor(&background);
    ResetPen();
    SetPortText(port_, &plain);
  }

 private:
  const CGrafPtr port_;
  RGBColor foreground_, background_;
  PenState pen_;
  TextSettings text_;
  const KeptClip clip_;
};

}  // namespace

// Offers the whole view, in its own coordinates, as the default that handlers may change; without
// an answer it stands, so the result of sendTo does not matter. The region is then moved to the
// port's coordinates: a view of 100 by 50 at 10, 20 offers 0 to 100 across and comes back as 10 to
// 110.
void getPart(UXViewRef view, std::int16_t part, RgnHandle region) {
  const Rect place = wholePixels(placeOf(view));
  SetRectRgn(region, 0, 0, cut(widthOf(place)), cut(heightOf(place)));
  Event event{controlPartRegion};
  put(event, directObject, controlType, view);
  put(event, partParameter, controlPartType, part);
  put(event, regionParameter, regionType, region);
  sendTo(*view, event);
  OffsetRgn(region, place.left, place.top);
}

namespace {

void sendDraw(UXViewRef view, RgnHandle part) {
  const UXRect place = placeOf(view);
  const Rect pixels = wholePixels(place);
  const OwnRegion local;
  // A copy is moved, because the caller goes on to use part for the subviews.
  CopyRgn(part, local);
  OffsetRgn(local, cut(-pixels.left), cut(-pixels.top));
  CGrafPtr port;
  GetPort(&port);
  const PVContextRef context = PVContextCreateWithPort(port);
  // Shifts the context to the view's corner, so that handlers draw from 0, 0 and the region
  // matches.
  PVContextTranslateCTM(context, place.origin.x, place.origin.y);
  Event event{controlDraw};
  put(event, directObject, controlType, view);
  put(event, contextParameter, contextType, context);
  put(event, regionParameter, regionType, RgnHandle{local});
  sendTo(*view, event);
  MRRelease(context);
}

// Draws a view before its subviews, and these in list order, so later ones end up in front. The
// area shrinks to the view's structure on the way down, which clips subviews to the views around
// them.
void draw(UXViewRef view, RgnHandle area, const PortLooks& port, const RGBColor& background) {
  if (!view->isVisible) return;
  const OwnRegion part;
  getPart(view, structurePart, part);
  SectRgn(part, area, part);
  if (EmptyRgn(part)) return;
  port.reset(background);
  SetClip(part);
  sendDraw(view, part);
  // The draw handler may have disposed of the view, and its subviews must then not be read.
  if (!IsValidView(view)) return;
  for (const UXViewRef each : std::vector(view->subviews)) {
    if (IsValidView(each)) draw(each, part, port, background);
  }
}

}  // namespace

// Cuts the view's structure by that of each view around it and tells whether something is left. It
// does not look at isVisible; that is for the caller to check.
bool visiblePart(UXViewRef view, RgnHandle region) {
  getPart(view, structurePart, region);
  const OwnRegion around;
  for (UXViewRef outer = view->superview; outer; outer = outer->superview) {
    getPart(outer, structurePart, around);
    SectRgn(region, around, region);
  }
  return !EmptyRgn(region);
}

void drawViews(UXViewRef root, RgnHandle region) {
  const WindowRef window = root->window;
  const CurrentPort use(window->port);
  const PortLooks port;
  // A copy, since it is used between handlers that run the program's code.
  const RGBColor background = window->background;
  port.reset(background);
  SetClip(region);
  EraseRgn(region);
  draw(root, region, port, background);
}

void redraw(UXViewRef view) {
  const WindowRef window = UXViewGetWindow(view);
  if (!window || !UXViewIsVisible(view)) return;
  withoutExceptions([&] {
    const OwnRegion part;
    // Starts at the root rather than at the view, so that what lies behind and in front within the
    // region is drawn again in order.
    if (visiblePart(view, part)) drawViews(window->root, part);
  });
}

OSErr UXViewRender(UXViewRef view) {
  if (!IsValidView(view)) return paramErr;
  redraw(view);
  return noErr;
}
