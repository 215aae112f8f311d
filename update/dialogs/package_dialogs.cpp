// The dialogs around packages that arrive.
#include "host/drop_error.h"
#include "host/grevel.h"
#include "update/dialogs/dialogs.h"
#include "update/dialogs/drawing.h"
#include "update/texts.h"

namespace {

constexpr std::uint32_t usual = dialogHasDefaultItem | dialogHasCancelItem | dialogTracksCursor,
                        withoutCancel = dialogHasDefaultItem | dialogTracksCursor;
enum : std::int16_t { okButton = 1, cancelButton = 2, logoItem = 3 };

// A list of names, as large as the item and with a scroll bar in it.
class NameList {
 public:
  NameList(DialogRef dialog, std::int16_t item, const std::vector<std::string>& names) {
    Rect view = boundsOf(dialog, item);
    constexpr std::int16_t cellHeight = 16, scrollBarWidth = 16;
    const Point cell{cellHeight, static_cast<std::int16_t>(view.right - view.left)};
    view = {static_cast<std::int16_t>(view.top + 1), static_cast<std::int16_t>(view.left + 1),
            static_cast<std::int16_t>(view.bottom - 1),
            static_cast<std::int16_t>(view.right - scrollBarWidth)};
    const Rect cells{0, 0, 0, 1};
    if (CreateCustomList(&view, &cells, cell, nullptr, GetDialogWindow(dialog), true, false, false, true,
                         &list_) != noErr)
      return;
    LAddRow(static_cast<std::int16_t>(names.size()), 0, list_);
    for (std::size_t i = 0; i < names.size(); ++i) {
      LSetCellWithMRString(stringOf(textForDialog(names[i])), {static_cast<std::int16_t>(i), 0}, list_);
    }
  }
  ~NameList() {
    if (list_) LDispose(list_);
  }
  NameList(const NameList&) = delete;
  NameList& operator=(const NameList&) = delete;
  operator ListHandle() const { return list_; }

 private:
  ListHandle list_ = nullptr;
};

void scrollList(DialogRef dialog, ListHandle list) {
  if (!list) return;
  const DrawingInDialog drawing(dialog);
  SetPortText(GetDialogPort(dialog), &dialogText);
  BackColor(whiteColor);
  Point mouse;
  GetMouse(&mouse);
  Rect view;
  GetListViewBounds(list, &view);
  if (!PtInRect(mouse, &view)) LClick(mouse, 0, list);  // nothing is chosen here
}

// Asks what to do about the package that did not arrive.
void offerRetry(KMUpdateDialogState* state) {
  KMInstallPackage* const package = state->packages->current();
  if (!package) return;
  enum : std::int16_t { stalled = 14, failedAtStart = 15, failed = 16 };
  std::int64_t size = 0;
  const bool sizeIsKnown = KMInstallGetPackageSize(package, &size) == noErr;
  const std::int16_t text = state->result() != transferFailed ? stalled
                            : sizeIsKnown                     ? failed
                                                              : failedAtStart;
  if (displayPackageErrorDialog(updateTexts, text, package->displayName, package->status) != noErr) return;
  dropError("the package keeps its error", KMInstallRetry(package));
  state->outcome = 0;
}

}  // namespace

OSErr displayPackageCheckDialog(KMInstallPackageList* packages, std::u16string_view message) {
  constexpr std::int16_t id = -19087, messageItem = 4, progressItem = 5;
  KMUpdateDialogState state;
  state.packages = packages;
  ServiceDialog dialog(id, usual, &state);
  if (!dialog.isThere()) return resNotFound;
  dialog.setDrawing(logoItem, updateCheckDrawKMPict);
  dialog.setText(messageItem, message);
  addProgressBar(dialog, progressItem, true, &state);
  enableButton(dialog, okButton, false);
  dialog.show();
  std::int16_t item = 0;
  do {
    item = dialog.run(packageCheckDialogFilterProc);
    if (item == cancelButton || item == 0) return userCanceledErr;
  } while (packages->current() && !state.isFinished());
  const auto hasFailed = [](const KMInstallPackage* package) { return package->status != noErr; };
  if (!state.isFinished() && std::ranges::all_of(packages->packages, hasFailed)) {
    constexpr std::int16_t failedText = 12;
    displayMissingErrorDialog(updateTexts, failedText);
    return transferFailed;
  }
  return state.result();
}

OSErr displayPackageListDialog(KMInstallPackageList* packages, const std::vector<std::string>& names,
                               const PackageListTexts& texts, bool* check) {
  constexpr std::int16_t id = -19081, checkItem = 4, messageItem = 5, listItem = 6;
  KMUpdateDialogState state;
  state.packages = packages;
  state.text = texts.message;
  ServiceDialog dialog(id, usual, &state);
  if (!dialog.isThere()) return resNotFound;
  const NameList list(dialog, listItem, names);
  state.list = list;
  dialog.setDrawing(logoItem, updateCheckDrawKMPict);
  dialog.setDrawing(messageItem, packageInstallDrawPackageListTitle);
  dialog.setDrawing(listItem, packageInstallDrawPackageListBox);
  dialog.setTitle(okButton, texts.installTitle);
  dialog.setTitle(cancelButton, texts.cancelTitle);
  dialog.setTitle(checkItem, texts.checkTitle);
  dialog.setCheck(checkItem, *check);
  if (texts.checkTitle.empty()) HideDialogItem(dialog, checkItem);
  dialog.show();
  std::int16_t item = 0;
  do {
    item = dialog.run(packageListDialogFilterProc);
    if (item == checkItem) {
      *check = !*check;
      dialog.setCheck(checkItem, *check);
    }
    if (item == listItem) scrollList(dialog, list);
  } while (item != okButton && item != cancelButton && item != 0);
  if (item != okButton) return userCanceledErr;
  if (!packages->isBlocked && state.isFinished()) offerRetry(&state);
  return state.result();
}

OSErr displayPackageDownloadDialog(KMInstallPackageList* packages) {
  constexpr std::int16_t id = -19086, messageItem = 4, progressItem = 5, messageText = 11;
  KMUpdateDialogState state;
  state.packages = packages;
  setReplacements("", noErr);
  ServiceDialog dialog(id, usual, &state);
  if (!dialog.isThere()) return resNotFound;
  dialog.setDrawing(logoItem, updateCheckDrawKMPict);
  dialog.setText(messageItem, updateText(updateTexts, messageText));
  addProgressBar(dialog, progressItem, false, &state);
  enableButton(dialog, okButton, false);
  dialog.show();
  do {
    const std::int16_t item = dialog.run(packageDownloadDialogFilterProc);
    if (item == cancelButton || item == 0) return userCanceledErr;
  } while (packages->current() && !state.isFinished());
  return state.result();
}

OSErr displayRestartWarningDialog() {
  constexpr std::int16_t id = -19078;
  ServiceDialog dialog(id, usual);
  if (!dialog.isThere()) return resNotFound;
  dialog.setDrawing(logoItem, updateCheckDrawKMPict);
  dialog.show();
  return dialog.runToButton() == okButton ? OSErr{noErr} : userCanceledErr;
}

OSErr displayPackageErrorDialog(std::int16_t list, std::int16_t index, std::string_view name, OSErr error) {
  constexpr std::int16_t id = -19084, textItem = 3;
  setReplacements(name, error);
  ServiceDialog dialog(id, withoutCancel);
  if (!dialog.isThere()) return userCanceledErr;
  dialog.setText(textItem, updateText(list, index));
  dialog.show();
  return dialog.runToButton() == okButton ? OSErr{noErr} : userCanceledErr;
}

void displayMissingErrorDialog(std::int16_t list, std::int16_t index) {
  constexpr std::int16_t id = -19083, textItem = 3;
  ServiceDialog dialog(id, withoutCancel);
  if (!dialog.isThere()) return;
  dialog.setText(textItem, updateText(list, index));
  dialog.show();
  std::int16_t item = 0;
  do {
    item = dialog.run();
  } while (item != okButton && item != 0);
}
