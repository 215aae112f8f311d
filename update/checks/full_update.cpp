// The server's list of packages, and installing all that is newer there.
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "kinemo/error_numbers.h"
#include "update/checks/check_preferences.h"
#include "update/dialogs/dialogs.h"
#include "update/installing/install_driver.h"
#include "update/log.h"
#include "update/packages/package_list.h"
#include "update/texts.h"
#include "update/update_check.h"

namespace {

using Request = KMMissingSoftwareRequest;
constexpr std::int16_t failedText = 12;

// For a moment nobody is told; then there is a dialog, or an end.
OSErr waitForList(KMInstallPackageList* packages, std::uint32_t flags) {
  enum : std::int16_t { waitsText = 1, lateText = 13 };
  KMInstallPackage* const package = packages->current();
  std::uint64_t start = HostNanoseconds();
  bool isConnected = false;
  for (bool isDone = false; !isDone;) {
    OSErr error = KMInstallTask(package);
    // What the connection itself takes does not count.
    if (!isConnected && KMInstallGetConnectionStartTime(package) != 0) {
      isConnected = true;
      start = HostNanoseconds();
    }
    if (error == noErr) {
      error = KMInstallPackageLoadDone(package, &isDone);
      if (error == dataStillArriving) error = noErr;
    }
    if (error != noErr) {
      UpdateLogFilePrintf("\tKMInstallTask FAILED (%d)\n", error);
      displayMissingErrorDialog(updateTexts, failedText);
      return transferFailed;
    }
    constexpr std::uint64_t second = 1'000'000'000;
    const std::uint64_t waited = (HostNanoseconds() - start) / second;
    if (flags & updateListMustComeSoon && waited > 15) {
      UpdateLogFilePrintf("\tInstallTask timed out\n");
      displayMissingErrorDialog(updateTexts, lateText);
      return transferStalled;
    }
    if (!(flags & updateListMustComeSoon) && waited >= 2 && !isDone)
      return displayPackageCheckDialog(packages, updateText(updateTexts, waitsText));
    constexpr std::uint64_t moment = 5000;
    if (!isDone) SleepMicroseconds(moment);
  }
  return noErr;
}

OSErr getList(Handle* text, Request* request, std::uint32_t flags) {
  UpdateLogFilePrintf("getUpdateXML:\n");
  bool connected = false;
  OSErr error = GuaranteeConnectedToNetwork(&connected, request, 0, nullptr, 0);
  if (error != noErr || !connected) {
    UpdateLogFilePrintf(connected ? "\tGuaranteeConnectedToNetwork FAILED (%d)\n"
                                  : "\tApparently we are not connected to the network\n",
                        error);
    return error;
  }
  OwnedHandle name;
  KMInstallPackageList packages;
  KMInstallPackage* package = nullptr;
  error = makeTextHandle("full", name.out());
  if (error == noErr) error = KMInstallNewPackage('list', name, request ? packageHasTimeHints : 0, &package);
  if (error != noErr) {
    UpdateLogFilePrintf("\tKMInstallNewPackage:list FAILED (%d)\n", error);
    return error;
  }
  packages.packages.push_back(package);
  error = waitForList(&packages, flags);
  if (error != noErr) return error;
  error = KMInstallGetPackageData(package, text);
  if (error == noErr && isPageForPeople(bytesIn(*text))) {
    QRMemDisposeHandle(std::exchange(*text, nullptr));
    error = transferFailed;
  }
  if (error != noErr) {
    UpdateLogFilePrintf("\tKMInstallGetPackageData FAILED (%d)\n", error);
    displayMissingErrorDialog(updateTexts, failedText);
  }
  return error;
}

// What the server does not say in its own words.
OSErr addTexts(KMAtomContainer packages) {
  constexpr struct {
    KMAtomType atom;
    std::int16_t text;
  } texts[] = {{'mesg', 5}, {'oktl', 2}, {'cltl', 3}, {'cxtl', 4}};
  OSErr error = noErr;
  for (const auto& each : texts) {
    if (error != noErr || KMFindChildByID_priv(packages, rootAtom, each.atom, 1, nullptr)) continue;
    Str255 text{};
    dropError("without its text a button works too",
              KMGetDorvikIndString_priv(updateTexts, each.text, 0, text));
    error = KMInsertChild_priv(packages, rootAtom, each.atom, 1, 0, text[0], text + 1, nullptr);
  }
  return error;
}

OSErr update(bool* dontNotify, Request* request) {
  OwnedHandle list;
  OwnedContainer packages;
  OSErr error = getUpdateXML(list.out(), nullptr, 0);
  if (error != noErr || !Handle{list}) return error;
  error = getPackageTagsAsAtomContainer(bytesIn(list), packages.out());
  if (error != noErr) return error;
  bool own = userWantsNoNews();
  if (!dontNotify) dontNotify = &own;
  constexpr std::uint32_t installedFilesOnly = 0;
  error = removePackagesNotNeeded(packages, installedFilesOnly);
  if (error == noErr && KMCountChildrenOfType_priv(packages, rootAtom, 'pckg') > 0) {
    bool wantsNews = !*dontNotify;
    error = addTexts(packages);
    if (error == noErr)
      error = downloadAndInstallNecessarySoftware(packages, rootAtom, &wantsNews, warnsOfRestart, request);
    *dontNotify = !wantsNews;
  }
  dropError("the user is asked once more", setDontUpdateNotify(*dontNotify));
  if (error == noErr)
    dropError("the server is asked once more", setNextCheckUpdateTime(secondsNow() + oneWeek));
  return error;
}

}  // namespace

OSErr getUpdateXML(Handle* text, Request* request, std::uint32_t flags) {
  *text = nullptr;
  return withoutExceptions([&] { return getList(text, request, flags); });
}

OSErr performFullUpdateFromServer(bool* dontNotify, Request* request) {
  return withoutExceptions([&] { return update(dontNotify, request); });
}
