// The end of an installation.
#include "foundation/app_globals.h"
#include "host/descriptors.h"
#include "host/handle_contents.h"
#include "kinemo/missing_software.h"
#include "update/dialogs/dialogs.h"
#include "update/installing/installation.h"
#include "update/log.h"
#include "update/state.h"
#include "update/texts.h"

namespace {

enum PackageResult : std::int16_t { needsNothing = 1, needsReopen = 2, needsRestart = 3 };

struct Results {
  int packages = 0, installed = 0;
  bool needReopen = false, needRestart = false;
};

Results readResults(KMAtomContainer packages, KMAtom parent) {
  Results results;
  if (!packages) return results;
  results.packages = KMCountChildrenOfType_priv(packages, parent, 'pckg');
  for (int i = 1; i <= results.packages; ++i) {
    const KMAtom package =
        KMFindChildByIndex_priv(packages, parent, 'pckg', static_cast<std::int16_t>(i), nullptr);
    const KMAtom atom = KMFindChildByID_priv(packages, package, 'rslt', 1, nullptr);
    Big<std::int16_t> result = 0;
    if (!atom || KMCopyAtomDataToPtr_priv(packages, atom, false, sizeof result, &result, nullptr) != noErr)
      continue;
    ++results.installed;
    results.needReopen |= result == needsReopen;
    results.needRestart |= result == needsRestart;
  }
  return results;
}

struct Text {
  std::int16_t list, entry;
};
Text chooseText(const Results& results, std::uint32_t mode, OSErr error) {
  enum : std::int16_t { all = 1, some = 4, none = 7, noneWithError = 12, noneIsNewer = 13 };
  Text text{completionTexts, all};
  if (results.installed == 0) {
    text.entry = error == noErr ? none : error == packageIsOlder ? noneIsNewer : noneWithError;
  } else {
    text.entry = results.installed == results.packages ? all : some;
    text.entry = static_cast<std::int16_t>(text.entry + (results.needRestart  ? 2
                                                         : results.needReopen ? 1
                                                                              : 0));
  }
  constexpr struct {
    std::uint32_t mode;
    std::int16_t entry;
  } special[] = {{isNotComplete, 8}, {2, 9}, {wasRequested, 20}, {hasSaidEnough, 10}};
  for (const auto& each : special) {
    if (!(mode & each.mode)) continue;
    text.entry = each.entry;
    if (each.mode == wasRequested) text.list = updateTexts;
  }
  return text;
}

// The program may have words of its own.
std::u16string readText(const Text& text) {
  const AppGlobals* const application = GetAppGlobals_priv();
  if (application && application->dialogTextProc) {
    std::uint32_t value = 0;
    OwnedHandle own;
    const ComponentResult result =
        application->dialogTextProc('dstr', text.entry, 0, &value, own.out(), application->dialogTextRefCon);
    if (result == noErr && !bytesIn(own).empty()) return unitsOf(bytesIn(own).substr(0, 255), encodingRoman);
  }
  return updateText(text.list, text.entry);
}

void restartMe() {
  UpdateLogFilePrintf("Attempting to restart the computer\n");
  constexpr OSType fileBrowser = 'HLDS';
  constexpr std::uint32_t noReply = 1, canSwitchLayer = 0x40, alwaysInteract = 0x30;
  OwnedDesc target, event;
  OSErr error = VECreateDesc('sign', &fileBrowser, sizeof fileBrowser, &target);
  const char* failed = "restartMe: VECreateDesc FAILED (%d)\n";
  if (error == noErr) {
    error = VECreateVelmarEvent('FLWL', 'rest', &target, -1, 0, &event);
    failed = "restartMe: VECreateVelmarEvent FAILED (%d)\n";
  }
  if (error == noErr) {
    error = VESend(&event, nullptr, noReply | alwaysInteract | canSwitchLayer, 0, -1);
    failed = "restartMe: VESend FAILED (%d)\n";
  }
  if (error != noErr) UpdateLogFilePrintf(failed, error);
  UpdateLogFileCloseWithPrejudice();
}

}  // namespace

void displayPackageInstallCompletionDialog(KMAtomContainer packages, KMAtom parent, std::uint32_t mode,
                                           OSErr error, KMMissingSoftwareRequest* request) {
  constexpr std::int16_t id = -19080, okButton = 1, logoItem = 2, textItem = 3, restartTitle = 17;
  const Results results = readResults(packages, parent);
  const std::u16string text = readText(chooseText(results, mode, error));
  setReplacements("", error);
  bool userHasAgreed = false;
  {
    ServiceDialog dialog(id, dialogHasDefaultItem | dialogTracksCursor | (request ? +dialogIsMovable : 0u));
    if (dialog.isThere()) {
      dialog.setDrawing(logoItem, updateCheckDrawKMPict);
      dialog.setText(textItem, text);
      if (results.needRestart) dialog.setTitle(okButton, updateText(updateTexts, restartTitle));
      dialog.show();
      std::int16_t item = request ? dialog.runWithOwnLoop(0, 0, nullptr) : std::int16_t{-1};
      while (item != okButton && item != 0) item = dialog.run();
      userHasAgreed = item == okButton;
    }
  }
  updateState().flags |= userWasTold;
  if (results.needRestart && userHasAgreed) restartMe();
}
