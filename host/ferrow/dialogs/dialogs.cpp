// Making dialogs and taking them down.
#include <algorithm>
#include <memory>

#include "host/events.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/ferrow/windows/window.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/resources.h"

namespace {

// By window. A dialog whose window was disposed of by itself goes when somebody looks.
std::vector<std::unique_ptr<OpaqueDialog>>& dialogs() {
  static Lasting<std::vector<std::unique_ptr<OpaqueDialog>>> all;
  // Each call may destroy records, so a pointer to one holds only as long as its window. The
  // records do not move when the vector grows, as it holds pointers to them.
  std::erase_if(*all, [](const auto& each) { return !IsValidWindow(each->window); });
  return *all;
}

void focusFirstText(OpaqueDialog& dialog) {
  for (const DialogItem& item : dialog.items) {
    // The disabled bit is masked off, so a disabled text field is chosen too.
    if ((item.kind & ~disabledItem) != editTextItem) continue;
    SetKeyboardFocus(dialog.window, item.control, focusNext);
    return;
  }
}

}  // namespace

bool isDialog(DialogRef dialog) {
  const auto& all = dialogs();
  // Compares addresses without following the pointer, so press and type can ask about a dialog
  // after running code that may have disposed of it.
  return std::any_of(all.begin(), all.end(), [&](const auto& each) { return each.get() == dialog; });
}

DialogRef NewFeaturesDialog(void*, const Rect* bounds, ConstStr255Param title, bool visible,
                            std::int16_t definition, WindowRef behind, bool hasCloseBox, Word refCon,
                            Handle items, std::uint32_t features) {
  // The list belongs to this function from here on, also when it returns early; showAlert hands
  // its handle over and does not dispose of it.
  const OwnedHandle owned(items);
  if (!canUserAnswer() || !bounds || !items) return nullptr;
  // Made invisible whatever the caller asked, so that the window appears only with its items in
  // place.
  const WindowRef window = NewColorWindow(bounds, title, false, definition, behind, hasCloseBox, refCon);
  if (!window) return nullptr;
  const DialogRef made = withoutExceptions([&] {
    SetThemeWindowBackground(window, dialogBackground, false);
    // The record goes in before its items. If addItems throws, made is null, the window is
    // disposed of below, and the record goes at the next look into dialogs().
    dialogs().push_back(std::make_unique<OpaqueDialog>(OpaqueDialog{{}, window, features}));
    const DialogRef dialog = dialogs().back().get();
    addItems(*dialog, items, 0, 0);
    focusFirstText(*dialog);
    if (visible) ShowWindow(window);
    return dialog;
  });
  if (!made) DisposeWindow(window);
  return made;
}

DialogRef NewColorDialog(void* storage, const Rect* bounds, ConstStr255Param title, bool visible,
                         std::int16_t definition, WindowRef behind, bool hasCloseBox, Word refCon,
                         Handle items) {
  return NewFeaturesDialog(storage, bounds, title, visible, definition, behind, hasCloseBox, refCon, items,
                           0);
}

void placeWhereUserIs(DialogRef dialog, PositionMethod onParentScreen, PositionMethod onMainScreen) {
  const WindowRef front = FrontWindow();
  // With no window in front there is no parent to follow, so the method for the main screen is
  // taken.
  RepositionWindow(GetDialogWindow(dialog), front, front ? onParentScreen : onMainScreen);
}

void DisposeDialog(DialogRef dialog) {
  if (isDialog(dialog)) DisposeWindow(dialog->window);
  // Called for its clearing alone: the window is no longer valid, so the record is destroyed now
  // and not at some later look.
  dialogs();
}

WindowRef GetDialogWindow(DialogRef dialog) { return isDialog(dialog) ? dialog->window : nullptr; }
CGrafPtr GetDialogPort(DialogRef dialog) {
  return isDialog(dialog) ? GetWindowPort(dialog->window) : nullptr;
}
DialogRef GetDialogFromWindow(WindowRef window) {
  for (const auto& each : dialogs()) {
    if (window && each->window == window) return each.get();
  }
  return nullptr;
}
Word GetDialogRefCon(DialogRef dialog) { return isDialog(dialog) ? GetWRefCon(dialog->window) : Word(); }

void DrawDialog(DialogRef dialog) {
  if (isDialog(dialog)) redraw(UXViewGetRoot(dialog->window));
}

static OSErr changeItemOf(DialogRef dialog, OSType tag, std::int16_t OpaqueDialog::*kept, std::int16_t item) {
  if (!isDialog(dialog)) return paramErr;
  // The old item is told false and the new one true: going from 1 to 2 tells 1 false, then 2 true.
  // A number of 0 has no item and is passed over, so setting 0 just clears the old one.
  for (const std::int16_t each : {dialog->*kept, item}) {
    const bool isIt = each == item;
    if (const DialogItem* const found = dialog->item(each))
      SetControlData(found->control, 0, tag, sizeof isIt, &isIt);
  }
  dialog->*kept = item;
  return noErr;
}
OSErr SetDialogDefaultItem(DialogRef dialog, std::int16_t item) {
  return changeItemOf(dialog, 'dflt', &OpaqueDialog::defaultItem, item);
}
OSErr SetDialogCancelItem(DialogRef dialog, std::int16_t item) {
  return changeItemOf(dialog, 'cncl', &OpaqueDialog::cancelItem, item);
}
OSErr SetDialogTracksCursor(DialogRef dialog, bool tracks) {
  if (!isDialog(dialog)) return paramErr;
  dialog->tracksCursor = tracks;
  return noErr;
}

std::int16_t GetDialogKeyboardFocusItem(DialogRef dialog) {
  UXViewRef focus = nullptr;
  if (!isDialog(dialog) || GetKeyboardFocus(dialog->window, &focus) != noErr || !focus) return -1;
  const std::int16_t item = dialog->numberOf(focus);
  // A focus that is not an item counts like no focus at all.
  return item ? item : std::int16_t{-1};
}
namespace {
void sendCommandKey(DialogRef dialog, char key) {
  UXViewRef focus = nullptr;
  if (isDialog(dialog) && GetKeyboardFocus(dialog->window, &focus) == noErr && focus) {
    // Backspace, 8, goes alone; the letters go with the command key, as if the user had typed the
    // shortcut.
    HandleControlKey(focus, 0, key, key == 8 ? 0 : std::uint32_t{modifierCommand});
  }
}
}  // namespace
void DialogCut(DialogRef dialog) { sendCommandKey(dialog, 'x'); }
void DialogCopy(DialogRef dialog) { sendCommandKey(dialog, 'c'); }
void DialogPaste(DialogRef dialog) { sendCommandKey(dialog, 'v'); }
void DialogDelete(DialogRef dialog) { sendCommandKey(dialog, 8); }
