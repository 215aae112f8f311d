// What happens while the dialogs of the update service wait for the user: packages arrive.
#include <algorithm>

#include "host/clock.h"
#include "host/cursors.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "update/dialogs/dialogs.h"
#include "update/dialogs/scrolling_text.h"
#include "update/log.h"

namespace {

constexpr std::int16_t noItem = -1, endsCheck = 10000;
enum : std::int16_t {
  listIsLate = 13,
  packageStalled = 14,
  packageFailedAtStart = 15,
  packageFailed = 16,
  checkIsLate = 3,
  checkFailed = 4
};

// An item of a filter that has handled the event.
bool end(std::int16_t* item, std::int16_t value) {
  *item = value;
  return true;
}

void showProgress(DialogRef dialog, KMUpdateDialogState* state, std::int64_t available, std::int64_t size) {
  constexpr std::int16_t progressItem = 5;
  const double part = size > 0 ? static_cast<double>(available) / static_cast<double>(size) : 1;
  const double done = (part + static_cast<double>(state->packages->downloaded)) /
                      static_cast<double>(std::max<std::size_t>(1, state->packages->packages.size()));
  const auto progress = static_cast<Fixed>(std::min(done, 1.0) * fixedOne);
  if (progress == state->progress) return;
  state->progress = progress;
  constexpr std::int64_t controlMaximum = 5000;
  if (state->progressBar) {
    SetControl32BitValue(state->progressBar, static_cast<std::int32_t>(controlMaximum * progress / fixedOne));
  } else {
    packageInstallDrawProgressBar(dialog, progressItem, true);
  }
}

// Whether the user wants another try.
bool triesAgain(KMInstallPackage* package, std::int16_t text, std::string_view name, OSErr error) {
  if (displayPackageErrorDialog(updateTexts, text, name, error) != noErr) return false;
  dropError("the package keeps its error", KMInstallRetry(package));
  return true;
}

}  // namespace

bool packageCheckDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  if (KMStdDialogFilterProc_priv(dialog, event, item)) return true;
  auto* const state = stateOf<KMUpdateDialogState>(dialog);
  IdleControls(GetDialogWindow(dialog));
  if (KMInstallPackage* const package = state->packages->current()) {
    bool isDone = false;
    const OSErr error = KMInstallTask(package);
    if (error != noErr || (KMInstallPackageLoadDone(package, &isDone) == noErr && isDone)) {
      ++state->packages->downloaded;
    } else if (hasStalled(package)) {
      displayMissingErrorDialog(updateTexts, listIsLate);
      state->finish(transferStalled);
      return end(item, noItem);
    }
  }
  return state->packages->current() ? false : end(item, noItem);
}

bool packageListDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  const bool isHandled = KMStdDialogFilterProc_priv(dialog, event, item);
  auto* const state = stateOf<KMUpdateDialogState>(dialog);
  KMInstallPackage* const package = state->packages->current();
  if (isHandled || state->packages->isBlocked || state->isFinished() || !package) return isHandled;
  if (KMInstallTask(package) != noErr) {
    state->finish(transferFailed);
    return false;
  }
  std::int64_t size = 0, available = 0;
  if (KMInstallGetPackageSize(package, &size) == noErr) {
    if (KMInstallGetAvailablePackageSize(package, &available) == noErr && available >= size)
      ++state->packages->downloaded;
  } else if (hasStalled(package)) {
    state->finish(transferStalled);
  }
  return false;
}

bool packageDownloadDialogFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  if (KMStdDialogFilterProc_priv(dialog, event, item)) return true;
  auto* const state = stateOf<KMUpdateDialogState>(dialog);
  KMInstallPackage* const package = state->packages->current();
  if (!package) return end(item, noItem);
  const std::string& name = package->displayName;
  if (!state->messageIsShown) {
    constexpr std::int16_t messageItem = 4;
    setReplacements(name, noErr);
    ControlRef message = nullptr;
    if (GetDialogItemAsControl(dialog, messageItem, &message) == noErr) DrawOneControl(message);
    state->messageIsShown = true;
  }
  std::int64_t size = 0, available = 0;
  const OSErr error = KMInstallTask(package);
  const bool sizeIsKnown = KMInstallGetPackageSize(package, &size) == noErr;
  if (error != noErr) {
    if (triesAgain(package, sizeIsKnown ? packageFailed : packageFailedAtStart, name, error)) return false;
    state->finish(transferFailed);
    return end(item, noItem);
  }
  if (sizeIsKnown && KMInstallGetAvailablePackageSize(package, &available) == noErr) {
    showProgress(dialog, state, available, size);
    bool isDone = false;
    if (KMInstallPackageLoadDone(package, &isDone) == noErr && isDone) {
      ++state->packages->downloaded;
      state->messageIsShown = false;
    }
  } else if (!sizeIsKnown && hasStalled(package)) {
    if (triesAgain(package, packageStalled, name, noErr)) return false;
    state->finish(transferStalled);
    return end(item, noItem);
  }
  return false;
}

bool announcementFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  if (KMStdDialogFilterProc_priv(dialog, event, item)) return true;
  scrollText(dialog, *event, announcementBarItem);
  return false;
}

bool updateCheckSyncFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  if (announcementFilterProc(dialog, event, item)) return true;
  auto* const state = stateOf<KMUpdateCheckDialogState>(dialog);
  if (state->isLoaded || !state->package) return false;
  const auto showArrow = [&] {
    if (state->showsWatch) InitCursor();
    state->showsWatch = false;
  };
  const auto endWith = [&](std::int16_t text, OSErr error) {
    showArrow();
    displayMissingErrorDialog(checkTexts, text);
    state->error = error;
    return end(item, endsCheck);
  };

  CGrafPtr port;
  GetPort(&port);
  SetPort(GetDialogPort(dialog));
  Point mouse;
  GetMouse(&mouse);
  SetPort(port);
  const int under = FindDialogItem(dialog, mouse) + 1;
  constexpr int cancelItem = 2, checkItem = 4;
  if (under == cancelItem || under == checkItem) {
    showArrow();
  } else if (const CursHandle watch = state->showsWatch ? nullptr : GetCursor(watchCursor)) {
    SetCursor(*watch);
    state->showsWatch = true;
  }

  if (hasStalled(state->package)) return endWith(checkIsLate, transferStalled);
  if (KMInstallTask(state->package) != noErr) {
    UpdateLogFilePrintf("\tKM update check failed. (%d)\n", transferFailed);
    return endWith(checkFailed, transferFailed);
  }
  bool isDone = false;
  if (KMInstallPackageLoadDone(state->package, &isDone) != noErr || !isDone) return false;
  showArrow();
  UpdateLogFilePrintf("\tKM update check succeeded.\n");
  state->isLoaded = true;
  return end(item, endsCheck);
}
