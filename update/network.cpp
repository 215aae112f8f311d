// Whether the server can be reached.
#include "update/deferred_actions.h"
#include "update/dialogs/dialogs.h"
#include "update/installing/install_package.h"
#include "update/log.h"
#include "update/update_check.h"

OSErr GuaranteeConnectedToNetwork(bool* connected, KMMissingSoftwareRequest* request, OSType operation,
                                  bool* notifies, std::uint32_t flags) {
  *connected = true;
  if (request && request->network & request->isConnected) return noErr;
  constexpr std::int32_t unknown = -2, isConnected = 1;
  enum : std::int16_t { noStatusText = 21, noNetworkText = 22 };
  std::int32_t status = unknown;
  const OSErr error = getNetworkStatus(&status);
  if (error != noErr)
    UpdateLogFilePrintf("\tUnable to open component '%O'/'%O', (%d)\n", 'nets', 'nets', error);
  if (error != noErr || status == unknown) {
    *connected = false;
    UpdateLogFilePrintf(error != noErr ? "\t... Streaming is not available\n"
                                       : "\t... network stack not available\n");
    if (!(flags & connectionErrorsAreQuiet)) {
      UpdateLogFilePrintf("\tTell the user they are not connected ...\n");
      displayMissingErrorDialog(updateTexts, error != noErr ? noStatusText : noNetworkText);
    }
    return error;
  }
  if (status >= isConnected) return noErr;

  *connected = false;
  if (!request) {
    const OSErr handedOn = SendDeferredOperationToUpdaterApp(operation, nullptr);
    if (handedOn != fnfErr) return handedOn;  // else there is no such program, and this one asks
  }
  constexpr std::int16_t id = -19079, connectButton = 1, cancelButton = 2, logoItem = 3, checkItem = 4;
  bool check = true;
  if (notifies) check = *notifies;
  std::int16_t item = 0;
  {
    ServiceDialog dialog(id, dialogHasDefaultItem | dialogHasCancelItem | dialogTracksCursor);
    if (!dialog.isThere()) return resNotFound;
    dialog.setDrawing(logoItem, updateCheckDrawKMPict);
    dialog.setCheck(checkItem, check);
    dialog.show();
    item = dialog.runWithOwnLoop(cancelButton, checkItem, &check);
  }
  if (notifies) *notifies = check;
  if (request) request->network |= request->isConnected;
  *connected = item == connectButton;
  return *connected ? OSErr{noErr} : userCanceledErr;
}
