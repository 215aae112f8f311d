// What all dialogs of the update service need.

#include "foundation/resource_file.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/grevel.h"
#include "host/pascal_text.h"
#include "update/dialogs/dialogs.h"
#include "update/texts.h"

ServiceDialog::ServiceDialog(std::int16_t id, std::uint32_t flags, void* state) {
  if (!resources_.areOpen()) return;
  dialog_ = KMGetNewDialog_priv(id, nullptr, inFrontOfAll, flags);
  if (dialog_ && state) SetWRefCon(GetDialogWindow(dialog_), state);
}
ServiceDialog::~ServiceDialog() {
  if (dialog_) KMCloseDialog_priv(dialog_);
}

void ServiceDialog::setText(std::int16_t item, std::u16string_view text) {
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog_, item, &control) == noErr)
    SetControlTitleWithMRString(control, stringOf(text));
}
void ServiceDialog::setTitle(std::int16_t item, std::u16string_view title) {
  if (!title.empty()) setText(item, title);
}
void ServiceDialog::setDrawing(std::int16_t item, DialogItemDrawProc procedure) {
  SetDialogItemDrawProc(dialog_, item, procedure);
}
void ServiceDialog::setCheck(std::int16_t item, bool isOn) {
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog_, item, &control) == noErr) SetControlValue(control, isOn);
}
void ServiceDialog::show() {
  ShowWindow(GetDialogWindow(dialog_));
  DrawDialog(dialog_);
}

std::int16_t ServiceDialog::run(ModalFilter filter) {
  std::int16_t item = 0;
  ModalDialog(filter, &item);
  return item;
}
std::int16_t ServiceDialog::runToButton(ModalFilter filter) {
  std::int16_t item = 0;
  do {
    item = run(filter);
  } while (item != 0 && item != 1 && item != 2);
  return item;
}

namespace {

void flash(DialogRef dialog, std::int16_t item) {
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog, item, &control) != noErr) return;
  constexpr std::uint32_t moment = 8;
  HiliteControl(control, buttonPart);
  Delay(moment);
  HiliteControl(control, 0);
}

// The item that a key stands for; 0: none.
std::int16_t itemOfKey(const EventRecord& event, std::int16_t cancelItem) {
  constexpr char enter = 3, returnCharacter = 13, escape = 27;
  const auto character = static_cast<char>(event.message.to<std::uint32_t>());
  if (character == enter || character == returnCharacter) return 1;
  const bool isCancel = character == escape || (character == '.' && event.modifiers & modifierCommand);
  return isCancel ? cancelItem : std::int16_t{0};
}

}  // namespace

std::int16_t ServiceDialog::runWithOwnLoop(std::int16_t cancelItem, std::int16_t checkItem, bool* check) {
  const WindowRef window = GetDialogWindow(dialog_);
  for (std::int16_t item = 0; canUserAnswer();) {
    EventRecord event;
    constexpr std::uint32_t sleep = 60;
    WaitNextEvent(everyEvent, &event, sleep);
    if (event.what == eventKeyDown || event.what == eventAutoKey) {
      item = itemOfKey(event, cancelItem);
      if (item != 0) {
        flash(dialog_, item);
        return item;
      }
    }
    WindowRef hit = nullptr;
    if (event.what == eventMouseDown && FindWindow(event.where, &hit) == inDrag && hit == window) {
      const Rect limits = (**GetMainDevice()).rect;
      DragWindow(window, event.where, &limits);
      continue;
    }
    DialogRef own = nullptr;
    if (!IsDialogEvent(&event) || !DialogSelect(&event, &own, &item) || own != dialog_) continue;
    if (item == 1 || (item == cancelItem && item != 0)) return item;
    if (check && item == checkItem) {
      *check = !*check;
      setCheck(checkItem, *check);
    }
  }
  return 0;
}

std::u16string updateText(std::int16_t list, std::int16_t index) {
  Str255 text{};
  dropError("without its text a button works too", KMGetDorvikIndString_priv(list, index, 0, text));
  return unitsOf(charactersOf(text), encodingRoman);
}

void setReplacements(std::string_view name, OSErr error) {
  constexpr unsigned char nothing[] = {0};
  ParamText(nothing, nothing, nothing, PascalText(std::to_string(error == noErr ? -1 : error)));
  ParamTextWithMRString(0, stringOf(textForDialog(name)));
}

void enableButton(DialogRef dialog, std::int16_t item, bool isEnabled) {
  ControlRef control = nullptr;
  if (GetDialogItemAsControl(dialog, item, &control) == noErr)
    HiliteControl(control, isEnabled ? 0 : inactivePart);
  if (item == 1) SetDialogDefaultItem(dialog, isEnabled ? 1 : 0);
  if (item == 2) SetDialogCancelItem(dialog, isEnabled ? 2 : 0);
}

bool hasStalled(const KMInstallPackage* package) {
  constexpr std::uint32_t patience = 15;
  const std::uint32_t start = KMInstallGetConnectionStartTime(package);
  std::uint32_t now = 0;
  GetDateTime(&now);
  return start != 0 && now > start && now - start > patience;
}
