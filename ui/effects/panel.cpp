// The open effect, and the panel that it builds in the dialog.
#include <algorithm>
#include <utility>

#include "host/cut.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/grevel/owned_rgn.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "ui/effects/parameter_dialog.h"

namespace {

OSErr result(Word answer) { return static_cast<OSErr>(answer.to<std::int32_t>()); }

// A menu for effects with several panels, above the panel.
void addPanelMenu(StandardParameterDialogRecord& record) {
  // Stays null if the effect does not answer, and the dialog then goes without a menu.
  MenuRef menu = nullptr;
  if (tellEffect(record, effectGetPanelMenu, &menu) != noErr || !menu) return;
  FontMetrics font{};
  GetFontMetrics(&font);
  const int width = std::max(GetMenuWidth(menu) + 5, 55),
            height = std::max(font.ascent + font.descent + font.leading + 4, 23);
  // Just above the panel but no higher than 2: a panel at 60 with a menu 23 high puts it at 35, a
  // panel at 20 would give -5 and gets 2.
  const int top = std::max(record.panelRect.top - height - 2, 2), left = record.panelRect.left + 5;
  Rect place = rectOf(top, left, top + height, left + width - 2);
  constexpr std::int16_t fixedWidth = 1016;
  const ControlRef button =
      NewControl(record.window(), &place, nullptr, true, 0, GetMenuID(menu), 0, fixedWidth, nullptr);
  if (!button) return;
  place.right = cut(place.right + 2);
  kmReplaceDialogItem(record.dialog, panelMenuItem, controlItem, button, &place);
  std::int32_t shown = 0;
  // An effect that does not say which panel is shown leaves the control at its first value.
  if (tellEffect(record, effectGetShownPanel, &shown) == noErr)
    SetControlValue(button, static_cast<std::int16_t>(shown));
  InvalWindowRect(record.window(), &place);
  // Set only once the control is in place, so SelectNewComponent takes away a menu only where
  // there is one.
  record.hasPanelMenu = true;
}

// While one panel takes the place of another, the user sees none of the steps.
class HiddenChange {
 public:
  // Saves the port and its clip, then clips to an empty rectangle so that drawing leaves no mark.
  // If no region can be had, the clip stays as it is and the steps are merely visible.
  explicit HiddenChange(CGrafPtr port) : clip_(NewRgn()) {
    GetPort(&before_);
    SetPort(port);
    if (!clip_) return;
    GetClip(clip_.get());
    constexpr Rect nothing{};
    ClipRect(&nothing);
  }
  ~HiddenChange() {
    // SetClip works on the current port, so the clip goes back before the earlier port does.
    if (clip_) SetClip(clip_.get());
    SetPort(before_);
  }
  HiddenChange(const HiddenChange&) = delete;
  HiddenChange& operator=(const HiddenChange&) = delete;

 private:
  CGrafPtr before_ = nullptr;
  const OwnedRgn clip_;
};

void enableSaving(const StandardParameterDialogRecord& record, bool isPossible) {
  ControlRef save = nullptr;
  GetDialogItemAsControl(record.dialog, saveButton, &save);
  if (save) HiliteControl(save, isPossible ? std::int16_t{0} : std::int16_t{inactivePart});
}

void showNoEffect(StandardParameterDialogRecord& record) {
  enableSaving(record, false);
  showNoEffectPreview(record);
}

// Opens the effect, builds its panel and only then hands it pictures, callouts and menu, since
// those calls go to the panel. After a failure nothing stays open and the dialog shows that there
// is no effect.
OSErr showEffect(StandardParameterDialogRecord& record, const EffectListEntry& entry) {
  OSErr error = openEffect(entry.type, entry.manufacturer, &record.effect);
  if (error == noErr) error = makeEffectPanel(record);
  if (error != noErr) {
    dropError("it goes in any case", closeEffect(record));
    showNoEffect(record);
    return error;
  }
  for (std::int32_t i = 0; i < 10; ++i) {
    // Effects count their sources from 1, the record from 0. Sources without a picture are passed
    // over.
    EffectSourcePicture picture{i + 1, record.picture(static_cast<std::size_t>(i))};
    if (picture.picture)
      dropError("not every effect uses it", tellEffect(record, dialogSetSourcePicture, &picture));
  }
  StandardSetupPanel(record);
  enableSaving(record, true);
  dropError("not every effect uses it", tellEffect(record, dialogSetEditCallout, &record.editCallout));
  dropError("not every effect uses it", tellEffect(record, dialogSetSampleTime, &record.sampleTime));
  if (record.editMenu)
    dropError("not every effect uses it",
              tellEffect(record, dialogSetEditMenu, GetMenuHandle(record.editMenu)));
  return noErr;
}

}  // namespace

// Without an open effect this answers noErr and leaves whatever the parameter points to untouched.
// Callers that expect an answer must therefore set a starting value, as addPanelMenu does.
OSErr tellEffect(const StandardParameterDialogRecord& record, std::int32_t action, Word parameter) {
  if (!record.effect) return noErr;
  return result(ImageCodecStandardParameterDialogDoAction(record.effect, record.panel, action, parameter));
}

OSErr openEffect(OSType type, OSType manufacturer, ComponentInstance* effect) {
  // Flags of 0 under this mask pass over components marked as missing software.
  const ComponentDescription wanted{'imdc', type, manufacturer, 0, componentIsMissingSoftware};
  // Stays the answer when no component matches. When several match and none opens, the error of
  // the last one is returned.
  OSErr error = noHandlerFound;
  for (Component each = nullptr; (each = FindNextComponent(each, &wanted));) {
    error = OpenAComponent(each, effect);
    // componentNotThreadSafeErr ends the search at once and goes to the caller; after other errors
    // the next match is tried.
    if (error == noErr || error == componentNotThreadSafeErr) return error;
  }
  return error;
}

// The effect must be open. Its parameter list comes first because the panel is built from it. On
// failure the caller cleans up with closeEffect, which copes with a panel that was never made.
OSErr makeEffectPanel(StandardParameterDialogRecord& record) {
  OSErr error = result(ImageCodecGetParameterList(record.effect, record.description.out()));
  if (error == noErr) {
    error = result(
        ImageCodecCreateStandardParameterDialog(record.effect, record.description.operator KMAtomContainer(),
                                                record.parameters.operator KMAtomContainer(), record.options,
                                                record.dialog, panelItem, &record.panel));
  }
  return error;
}

void StandardSetupPanel(StandardParameterDialogRecord& record) {
  if (record.showsPreview())
    dropError("not every effect draws a preview", tellEffect(record, effectSetPreviewItem, previewItem));
  dropError("not every effect uses it",
            tellEffect(record, effectSetUpdateProcedure, UpdateActivateEventProc));
  addPanelMenu(record);
}

// The panel is dismissed while its component is still open, and the description goes after the
// panel that was built from it. Both fields are cleared on the way, so a second call does nothing.
// Only the dismissal can give an error.
OSErr closeEffect(StandardParameterDialogRecord& record) {
  if (!record.effect) return noErr;
  OSErr error = noErr;
  if (const Word panel = std::exchange(record.panel, nullptr); panel)
    error = result(ImageCodecDismissStandardParameterDialog(record.effect, panel));
  record.description.reset();
  CloseComponent(std::exchange(record.effect, nullptr));
  return error;
}

void showNoEffectPreview(StandardParameterDialogRecord& record) {
  if (!record.showsPreview()) return;
  SetDialogItemDrawProc(record.dialog, previewItem, NoneEffectPreviewUserItem);
  const Rect place = itemRect(record.dialog, previewItem);
  InvalWindowRect(record.window(), &place);
}

OSErr SelectNewComponent(StandardParameterDialogRecord& record, std::int16_t row, bool keepsValues) {
  // Lives to the end of the method, so all the steps below happen under the empty clip.
  const HiddenChange change(GetDialogPort(record.dialog));
  if (std::exchange(record.hasPanelMenu, false)) {
    const Rect menu = itemRect(record.dialog, panelMenuItem);
    InvalWindowRect(record.window(), &menu);
    HideDialogItem(record.dialog, panelMenuItem);
  }
  // The values must be fetched before closeEffect ends the panel. makeEffectPanel hands the same
  // container to the next one, which is how settings outlive a rebuild.
  if (record.effect && record.panel && keepsValues) {
    dropError("the values before stay",
              tellEffect(record, effectGetValues, record.parameters.operator KMAtomContainer()));
  }
  dropError("it goes in any case", closeEffect(record));
  placeItem(record.dialog, panelItem, record.panelRect);
  // A row past the end becomes the last one: 9 of 5 rows gives 4. With no rows the index is 0, and
  // a null entry is dealt with below.
  const EffectListEntry* const entry =
      entryOfRow(record, std::clamp<std::int16_t>(row, 0, std::max<std::int16_t>(rowCount(record), 1) - 1));
  OSErr error = noErr;
  // Having no effect to show is not an error, so noErr is returned.
  if (!entry || entry->type == 0) {
    showNoEffect(record);
  } else {
    error = showEffect(record, *entry);
    // Called also when showEffect failed.
    if (record.editCallout.procedure) record.editCallout.procedure(record.editCallout.refCon);
  }
  // 0 to 32767 selects all of the item's text, which gives the keyboard back to the list after the
  // panel was replaced.
  if (record.list) SelectDialogItemText(record.dialog, listFocusItem, 0, 32767);
  Rect area = record.panelRect;
  InsetRect(&area, -12, -15);  // with its frame, as the preview
  Rect preview = itemRect(record.dialog, previewItem);
  InsetRect(&preview, -2, -2);
  // Nothing could be drawn during the change, so what it touched is marked here for the next
  // update.
  for (const Rect& each : {area, preview, itemRect(record.dialog, saveButton)})
    InvalWindowRect(record.window(), &each);
  return error;
}
