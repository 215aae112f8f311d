// What the parameter dialog draws itself: frames, grips, the focus and the preview without an effect.
#include "host/grevel/owned_rgn.h"
#include "host/resources.h"
#include "ui/dialog_drawing.h"
#include "ui/dialogs.h"
#include "ui/effects/parameter_dialog.h"

// The record whose event is being answered. handle in events.cpp sets it before any drawing,
// because the procedures below that get just an event or a dialog have no other way to reach the
// record; while it is null they do nothing.
StandardParameterDialogRecord* gInfo = nullptr;

namespace {

// Negative insets enlarge the rectangle: a panel whose top left corner is at v 50, h 100 gets a
// frame that starts at v 37, h 90.
Rect frameOfPanel(const StandardParameterDialogRecord& record) {
  Rect frame = record.panelRect;
  InsetRect(&frame, -10, -13);
  return frame;
}

// Nothing is drawn over the menu of panels, which lies on the frame.
class ClipOutPopUp {
 public:
  // Without a panel menu, or when a region cannot be allocated, before_ stays null and the clip is
  // left as it was. The destructor takes a non-null before_ as the sign that there is something to
  // restore.
  explicit ClipOutPopUp(const StandardParameterDialogRecord& record) {
    const OwnedRgn rest(record.hasPanelMenu ? NewRgn() : nullptr);
    if (rest) before_.reset(NewRgn());
    if (!before_) return;
    GetClip(before_.get());
    const Rect menu = itemRect(record.dialog, panelMenuItem);
    RectRgn(rest.get(), &menu);
    // The difference goes into rest and not into before_, which must keep the old clip unchanged
    // for the destructor.
    DiffRgn(before_.get(), rest.get(), rest.get());
    SetClip(rest.get());
  }
  ~ClipOutPopUp() {
    if (before_) SetClip(before_.get());
  }
  ClipOutPopUp(const ClipOutPopUp&) = delete;
  ClipOutPopUp& operator=(const ClipOutPopUp&) = delete;

 private:
  OwnedRgn before_;
};

// A dot that looks pressed in. That of a hidden bar lies outside of the window, as the bar does.
void drawGrip(const StandardParameterDialogRecord& record, std::int16_t item) {
  Rect bar{};
  GetDialogItem(record.dialog, item, nullptr, nullptr, &bar);
  // Centres a dot of 4 by 4 pixels: for a bar from 100 to 110 the middle is 105, so the dot
  // reaches from 103 to 107.
  const auto h = static_cast<std::int16_t>((bar.left + bar.right) / 2 - 2),
             v = static_cast<std::int16_t>((bar.top + bar.bottom) / 2 - 2);
  Rect dot{v, h, static_cast<std::int16_t>(v + 4), static_cast<std::int16_t>(h + 4)};
  RGBColor before{};
  GetForeColor(&before);
  // Grey comes first and white a pixel further right and down. White covers most of the grey and
  // leaves a dark edge at the upper left.
  for (const std::uint16_t grey : {std::uint16_t{0x8888}, std::uint16_t{0xFFFF}}) {
    const RGBColor color{grey, grey, grey};
    RGBForeColor(&color);
    PaintOval(&dot);
    OffsetRect(&dot, 1, 1);
  }
  RGBForeColor(&before);
}

// Of the list, as high as the focus around it.
Rect frameOfList(const StandardParameterDialogRecord& record) {
  Rect frame = itemRect(record.dialog, effectListItem);
  frame.top = static_cast<std::int16_t>(frame.top - 1);
  return frame;
}

// Erases the list, then draws its rows and the scroll bar, which lies inside the erased rectangle.
// The inner blocks end the use of brush and clip before the next part starts. The focus comes
// last, since it is drawn on the frame of the list.
void drawParts(StandardParameterDialogRecord& record) {
  if (record.list) {
    const ThemeBrushInUse brush(listBackground);
    const Rect list = itemRect(record.dialog, effectListItem), frame = frameOfList(record);
    EraseRect(&list);
    if (const RgnHandle visible = NewRgn()) {
      GetPortVisRgn(GetDialogPort(record.dialog), visible);
      LUpdate(visible, record.list);
      DisposeRgn(visible);
    }
    if (const ControlRef bar = GetListVerticalScrollBar(record.list)) DrawOneControl(bar);
    DrawThemeListBoxFrame(&frame, themeActive);
  }
  {
    const ThemeBrushInUse brush(record.brush);
    const ClipOutPopUp clip(record);
    const Rect panel = frameOfPanel(record);
    KMFrameGrayRect_priv(&panel);
  }
  drawGrip(record, horizontalBar);
  drawGrip(record, verticalBar);
  ChangeAndDrawCurrentSelectedArea(record, false);
}

// Saving needs an effect, so its button stays inactive without one even in the active window. The
// panel is not drawn here but invalidated, and the next update event brings it up to date.
void activate(StandardParameterDialogRecord& record, bool isActive) {
  if (!record.list) return;
  ChangeAndDrawCurrentSelectedArea(record, !isActive);
  for (const std::int16_t item : {saveButton, openButton, panelMenuItem}) {
    ControlRef control = nullptr;
    GetDialogItemAsControl(record.dialog, item, &control);
    const bool isOn = isActive && (item != saveButton || record.effect);
    if (control) HiliteControl(control, isOn ? std::int16_t{0} : std::int16_t{inactivePart});
  }
  InvalWindowRect(record.window(), &record.panelRect);
}

}  // namespace

OSErr UpdateActivateEventProc(const EventRecord* event) {
  if (!gInfo) return noErr;
  StandardParameterDialogRecord& record = *gInfo;
  // The message is a window for update and activate events alone, so the result counts just where
  // the kind of event is tested with it.
  const bool isOwn = event->message.to<WindowRef>() == record.window();
  if (event->what == eventUpdate && isOwn) drawParts(record);
  if (event->what == eventActivate && isOwn) activate(record, event->modifiers & modifierActive);
  if (event->what == eventSystem && FrontWindow() == record.window()) {
    // The top byte tells a switch between applications from other system events, and bit 0 tells
    // its direction: 0x01000001 activates the dialog, 0x01000000 deactivates it.
    constexpr std::uint32_t isSwitch = 1, goesOn = 0x1;
    const auto message = event->message.to<std::uint32_t>();
    if (message >> 24 == isSwitch) activate(record, message & goesOn);
  }
  return noErr;
}

void ChangeAndDrawCurrentSelectedArea(StandardParameterDialogRecord& record, bool inactive) {
  if (!record.list) return;
  const std::int16_t focus = GetDialogKeyboardFocusItem(record.dialog);
  // A focus of -1 means that no text field has it, and then the list counts as focused, as
  // pressListKey also assumes.
  const bool isInList = focus == -1 || focus == listFocusItem,
             isShown = isInList && !inactive && IsWindowHilited(record.window());
  const ClipOutPopUp clip(record);
  const ThemeBrushInUse brush(record.brush);
  const Rect frame = frameOfList(record);
  DrawThemeFocusRect(&frame, isShown);
  // Taking the focus ring away also damages the frame beneath it, so the frame has to be drawn
  // again afterwards.
  if (!isShown) DrawThemeListBoxFrame(&frame, inactive ? themeInactive : themeActive);
}

void drawPreviewPicture(const StandardParameterDialogRecord& record, const Rect& place) {
  constexpr std::int16_t noEffect = -18911;
  PicHandle picture = record.picture(0);
  const bool isResource = !picture;
  if (isResource) picture = reinterpret_cast<PicHandle>(GetResource('PICT', noEffect));
  if (!picture) return;
  AspectDrawPicture(picture, &place);
  // A picture that came from the record is still the record's, so just the one loaded here is
  // released.
  if (isResource) ReleaseResource(reinterpret_cast<Handle>(picture));
}

void NoneEffectPreviewUserItem(DialogRef dialog, std::int16_t item) {
  if (!gInfo || gInfo->dialog != dialog) return;
  Rect place = itemRect(dialog, item), around = place;
  // The frame reaches a little over the item.
  const OwnedRgn clip(NewRgn());
  if (clip) GetClip(clip.get());
  // An empty clip means that nothing may show. ClipRect would replace it and let the frame
  // through, so the frame is skipped then.
  if (clip && !EmptyRgn(clip.get())) {
    InsetRect(&around, -2, -2);
    ClipRect(&around);
    const ThemeBrushInUse brush(gInfo->brush);
    KMFrameGrayRect_priv(&place);
    SetClip(clip.get());
  }
  const ThemeBrushInUse brush(listBackground);
  InsetRect(&place, 1, 1);
  EraseRect(&place);
  drawPreviewPicture(*gInfo, place);
}
