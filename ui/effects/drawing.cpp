// What the parameter dialog draws itself: frames, grips, the focus and the preview without an effect.
#include "host/resources.h"
#include "ui/dialog_drawing.h"
#include "ui/dialogs.h"
#include "ui/effects/parameter_dialog.h"

StandardParameterDialogRecord* gInfo = nullptr;

namespace {

Rect frameOfPanel(const StandardParameterDialogRecord& record) {
  Rect frame = record.panelRect;
  InsetRect(&frame, -10, -13);
  return frame;
}

// A dot that looks pressed in.
void drawGrip(const StandardParameterDialogRecord& record, std::int16_t item) {
  const Rect bar = itemRect(record.dialog, item);
  const auto h = static_cast<std::int16_t>((bar.left + bar.right) / 2 - 2),
             v = static_cast<std::int16_t>((bar.top + bar.bottom) / 2 - 2);
  Rect dot{v, h, static_cast<std::int16_t>(v + 4), static_cast<std::int16_t>(h + 4)};
  RGBColor before{};
  GetForeColor(&before);
  for (const std::uint16_t grey : {std::uint16_t{0x8888}, std::uint16_t{0xFFFF}}) {
    const RGBColor color{grey, grey, grey};
    RGBForeColor(&color);
    PaintOval(&dot);
    OffsetRect(&dot, 1, 1);
  }
  RGBForeColor(&before);
}

void drawParts(StandardParameterDialogRecord& record) {
  if (record.list) {
    SetThemeBackground(listBackground, 32, true);
    const Rect list = itemRect(record.dialog, effectListItem);
    EraseRect(&list);
    if (const RgnHandle visible = NewRgn()) {
      GetPortVisRgn(GetDialogPort(record.dialog), visible);
      LUpdate(visible, record.list);
      DisposeRgn(visible);
    }
    SetThemeBackground(record.brush, 32, true);
    DrawThemeListBoxFrame(&list, themeActive);
  }
  const Rect panel = frameOfPanel(record);
  KMFrameGrayRect_priv(&panel);
  if (record.list) drawGrip(record, horizontalBar);
  if (record.list || record.showsPreview()) drawGrip(record, verticalBar);
  ChangeAndDrawCurrentSelectedArea(record, false);
}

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
  const bool isOwn = event->message.to<WindowRef>() == record.window();
  if (event->what == eventUpdate && isOwn) drawParts(record);
  if (event->what == eventActivate && isOwn) activate(record, event->modifiers & modifierActive);
  constexpr std::uint32_t goesOn = 0x1;
  if (event->what == eventSystem && FrontWindow() == record.window())
    activate(record, event->message.to<std::uint32_t>() & goesOn);
  return noErr;
}

void ChangeAndDrawCurrentSelectedArea(StandardParameterDialogRecord& record, bool inactive) {
  if (!record.list) return;
  const std::int16_t focus = GetDialogKeyboardFocusItem(record.dialog);
  const bool isInList = focus == -1 || focus == listFocusItem;
  Rect frame = itemRect(record.dialog, effectListItem);
  frame.top = static_cast<std::int16_t>(frame.top - 1);
  DrawThemeFocusRect(&frame, isInList && !inactive && IsWindowHilited(record.window()));
}

void drawPreviewPicture(const StandardParameterDialogRecord& record, const Rect& place) {
  constexpr std::int16_t noEffect = -18911;
  PicHandle picture = record.pictures[0];
  const bool isResource = !picture;
  if (isResource) picture = reinterpret_cast<PicHandle>(GetResource('PICT', noEffect));
  if (!picture) return;
  AspectDrawPicture(picture, &place);
  if (isResource) ReleaseResource(reinterpret_cast<Handle>(picture));
}

void NoneEffectPreviewUserItem(DialogRef dialog, std::int16_t item) {
  if (!gInfo || gInfo->dialog != dialog) return;
  Rect place = itemRect(dialog, item);
  EraseRect(&place);
  KMFrameGrayRect_priv(&place);
  InsetRect(&place, 1, 1);
  drawPreviewPicture(*gInfo, place);
}
