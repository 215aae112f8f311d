// A license agreement to read and to agree to.
#include "update/dialogs/dialogs.h"
#include "update/dialogs/scrolling_text.h"
#include "update/installing/installation.h"
#include "update/texts.h"

namespace {

constexpr std::int16_t textItem = 4, scrollItem = 5;

bool packageLicenseDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  const bool isHandled = KMStdDialogFilterProc_priv(dialog, event, item);
  if (!isHandled) scrollText(dialog, *event, scrollItem);
  return isHandled;
}

void packageLicenseDrawTextBox(DialogRef dialog, std::int16_t item) {
  drawScrollingText(dialog, item, scrollItem);
}

}  // namespace

OSErr displayLicenseDialog(const LicenseAgreement& license, bool* agrees) {
  constexpr std::int16_t id = -19085, logoItem = 3, agreeButton = 1, disagreeButton = 2;
  *agrees = false;
  ServiceDialog dialog(id, dialogHasCancelItem | dialogTracksCursor);
  if (!dialog.isThere()) return resNotFound;
  ScrollingText text;
  if (const OSErr error = text.show(dialog, textItem, scrollItem, textForDialog(license.text))) return error;
  dialog.setDrawing(logoItem, updateCheckDrawKMPict);
  dialog.setDrawing(textItem, packageLicenseDrawTextBox);
  dialog.setTitle(agreeButton, textForDialog(license.agreeTitle));
  dialog.setTitle(disagreeButton, textForDialog(license.disagreeTitle));
  dialog.show();
  *agrees = dialog.runToButton(packageLicenseDialogFilterProc) == agreeButton;
  return noErr;
}
