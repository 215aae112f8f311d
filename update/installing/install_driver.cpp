#include "update/installing/install_driver.h"

#include <algorithm>
#include <cstring>
#include <map>

#include "foundation/atom_writer.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "host/gardis.h"
#include "host/handle_contents.h"
#include "host/pascal_text.h"
#include "kinemo/error_numbers.h"
#include "update/deferred_actions.h"
#include "update/dialogs/dialogs.h"
#include "update/installing/installation.h"
#include "update/log.h"
#include "update/missing_software.h"
#include "update/packages/package_list.h"
#include "update/packages/signature.h"
#include "update/state.h"
#include "update/texts.h"
#include "update/update_check.h"

namespace {

using Request = KMMissingSoftwareRequest;

enum DiskProblem : std::int16_t { noRoomForDownloads = 23, noRoomForInstallation = 24, noRoomAtAll = 25 };
constexpr std::int16_t restartHereText = 18, restartText = 19, notAdministratorText = 26;

// One run.
class InstallRun {
 public:
  InstallRun(KMAtomContainer container, KMAtom parent, std::uint32_t flags, Request* request)
      : container_(container), parent_(parent), flags_(flags), request_(request) {}

  OSErr run(bool* check) {
    UpdateLogFilePrintf("downloadAndInstallNecessarySoftware\n");
    OSErr error = makePackages();
    if (error == noErr) error = checkMachine();
    if (error == noErr) error = askUser(check);
    if (error != noErr) return error;
    if (packages_.isNotAdministrator) {
      displayMissingErrorDialog(updateTexts, notAdministratorText);
      return noErr;
    }
    if (packages_.diskProblem != 0) {
      displayMissingErrorDialog(updateTexts, packages_.diskProblem);
      return logged("\tdisplayDiskPreflightErrorDialog FAILED (%d)\n", dskFulErr);
    }
    if (!(flags_ & hidesDownloads) && packages_.current()) {
      error = displayPackageDownloadDialog(&packages_);
      if (error != noErr) return logged("\tdisplayPackageDownloadDialog FAILED (%d)\n", error);
    }
    if (needsRestart_ && !request_) {
      error = handOverToUpdater();
      if (error != fnfErr) {
        if (error == noErr && isForSystem_) launchSystemUpdater();
        return error;
      }
      logged("\tSendDeferredOperationToUpdaterApp FAILED (%d)\n", error);
    }
    return installHere();
  }

 private:
  static OSErr logged(const char* line, OSErr error) {
    UpdateLogFilePrintf(line, error);
    return error;
  }

  // --- What is to be done

  OSErr makePackages() {
    const std::int16_t count = KMCountChildrenOfType_priv(container_, parent_, 'pckg');
    UpdateLogFilePrintf("Installing %ld packages\n", count);
    for (const std::int16_t i : upTo(count)) {
      KMAtomID id = 0;
      const KMAtom atom = KMFindChildByIndex_priv(container_, parent_, 'pckg', i, &id);
      if (const OSErr error = makePackage(atom, id); error != noErr) return error;
    }
    return noErr;
  }

  OSErr makePackage(KMAtom atom, KMAtomID id) {
    std::string name, text;
    if (getAtomText(container_, atom, 'punm', 255, &name)) {
      UpdateLogFilePrintf("Installing package '%s'\n", name.c_str());
      names_.push_back(name);
    }
    if (KMFindChildByID_priv(container_, atom, 'vpws', 1, nullptr)) {
      if (!request_ || !(request_->flags & Request::leavesSystemPackages)) isForSystem_ = true;
      return noErr;
    }
    downloadSize_ += sizeIn(atom, 'size');
    installSize_ += sizeIn(atom, 'isiz');
    const bool isLocal = KMFindChildByID_priv(container_, atom, 'spec', 1, nullptr) != 0;
    if (!getAtomText(container_, atom, isLocal ? 'spec' : 'url ', INT32_MAX, &text)) return noErr;
    OwnedHandle source;
    if (const OSErr error = makeTextHandle(text, source.out()); error != noErr)
      return logged("\tNewHandle FAILED (%d)\n", error);
    if (isLocal) {
      FSSpec file{};
      std::memcpy(&file, text.data(), std::min(text.size(), sizeof file));
      UpdateLogFilePrintf("\tFileSpec name '%P'\n", file.name);
      if (name.empty()) name = charactersOf(file.name);
    } else {
      UpdateLogFilePrintf("\tURL '%H'\n", Handle{source});
    }
    KMInstallPackage* package = nullptr;
    const OSErr error =
        KMInstallNewPackage(isLocal ? 'spec' : 'url ', source, request_ ? packageHasTimeHints : 0, &package);
    if (error != noErr) return logged("\tKMInstallNewPackage FAILED (%d)\n", error);
    packages_.packages.push_back(package);
    package->displayName = name;
    KMInstallSetPackageRefCon(package, id);
    if (getAtomText(container_, atom, 'csum', INT32_MAX, &text)) {
      UpdateLogFilePrintf("expected check sum = %s\n", text.c_str());
      KMInstallSetExpectedCheckSum(package, text);
    }
    constexpr std::size_t longestAction = 9;
    if (getAtomText(container_, atom, 'pact', longestAction, &text)) {
      UpdateLogFilePrintf("action = %s\n", text.c_str());
      needsRestart_ |= equalsIgnoringCase(text, "restart");
    }
    return noErr;
  }

  std::uint64_t sizeIn(KMAtom package, KMAtomType type) const {
    constexpr std::size_t digits = 8;
    std::string text;
    return getAtomText(container_, package, type, digits, &text) && text.size() == digits
               ? numberFromHexadecimal(text)
               : 0;
  }

  // --- Whether it can be done

  OSErr checkMachine() {
    if (HaldenOS_PreflightPrivileges() != noErr) {
      packages_.isNotAdministrator = packages_.isBlocked = true;
      return noErr;
    }
    std::int16_t downloadVolume = 0, installVolume = 0;
    std::uint32_t downloadRoom = 0, installRoom = 0;
    const char* line = "\tgetVolumeFreeSpace:tempFolder FAILED (%d)\n";
    OSErr error = getVolumeFreeSpace('temp', true, &downloadVolume, &downloadRoom);
    if (error == noErr) {
      line = "\tgetVolumeFreeSpace:kmExtFolder FAILED (%d)\n";
      error = getVolumeFreeSpace('plug', false, &installVolume, &installRoom);
    }
    if (error != noErr) {
      UpdateLogFilePrintf(line, error);
      return logged("\tpreflightDiskSpace FAILED (%d)\n", error);
    }
    const auto isShort = [](std::uint64_t needed, std::uint32_t room) {
      return room != UINT32_MAX && needed > room;
    };
    if (downloadVolume == installVolume) {
      if (isShort(downloadSize_ + installSize_, downloadRoom)) packages_.diskProblem = noRoomAtAll;
    } else {
      const bool downloads = isShort(downloadSize_, downloadRoom),
                 installation = isShort(installSize_, installRoom);
      packages_.diskProblem = downloads && installation ? noRoomAtAll
                              : downloads               ? noRoomForDownloads
                              : installation            ? noRoomForInstallation
                                                        : DiskProblem{};
    }
    packages_.isBlocked = packages_.diskProblem != 0;
    return noErr;
  }

  // --- Whether the user wants it

  OSErr askUser(bool* check) {
    if (flags_ & hidesPackageList) {
      if (!needsRestart_) return noErr;
      const OSErr error = displayRestartWarningDialog();
      return error == noErr ? error : logged("\tdisplayRestartWarningDialog FAILED (%d)\n", error);
    }
    const auto textIn = [&](KMAtomType type, std::int32_t most) {
      std::string text;
      getAtomText(container_, parent_, type, most, &text);
      return textForDialog(text);
    };
    PackageListTexts texts{textIn('mesg', INT32_MAX), textIn('oktl', 255), textIn('cltl', 255),
                           textIn('cxtl', 255)};
    if (needsRestart_ && flags_ & (restartsAfterwards | warnsOfRestart))
      texts.message = updateText(updateTexts, flags_ & restartsAfterwards ? restartText : restartHereText);
    const OSErr error = displayPackageListDialog(&packages_, names_, texts, check);
    return error == noErr ? error : logged("\tdisplayPackageListDialog FAILED (%d)\n", error);
  }

  // --- Doing it

  OSErr handOverToUpdater() {
    std::string files;
    for (KMInstallPackage* package : packages_.packages) {
      package->keepsFile = true;
      files.append(reinterpret_cast<const char*>(&package->file), sizeof package->file);
    }
    OwnedHandle data;
    OSErr error = makeTextHandle(files, data.out());
    if (error == noErr) error = SendDeferredOperationToUpdaterApp('inpf', data);
    if (error != noErr) {
      for (KMInstallPackage* package : packages_.packages) package->keepsFile = false;
    }
    return error;
  }

  static void launchSystemUpdater() {
    updateState().flags |= userWasTold;
    LaunchVelmarPatchwell();
  }

  OSErr installHere() {
    OSErr lastError = noErr;
    std::uint32_t installFlags = 0;
    bool anyIsLeft = false;
    for (KMInstallPackage* package : packages_.packages) {
      package->isSkipped = !mayInstall(package, &installFlags, &lastError);
      anyIsLeft |= !package->isSkipped;
    }
    const OSErr authorization = anyIsLeft ? HaldenOS_AuthenticateUser() : OSErr{noErr};
    if (authorization != noErr) {
      logged("downloadAndInstallNecessarySoftware: authorization not granted = %d\n", authorization);
    } else {
      for (KMInstallPackage* package : packages_.packages) {
        const OSErr error = package->isSkipped ? OSErr{noErr} : install(package, &installFlags);
        if (error == userCanceledErr) return error;
        if (error == packageIsOlder) lastError = error;
      }
    }
    if (isForSystem_) {
      launchSystemUpdater();
      return noErr;
    }
    displayPackageInstallCompletionDialog(container_, parent_, completionMode(), lastError, request_);
    return noErr;
  }

  std::uint32_t completionMode() const {
    const auto& all = packages_.packages;
    const auto isHalfInstalled = [](const KMInstallPackage* package) { return package->isHalfInstalled; };
    if (installedCount_ == 0 && std::any_of(all.begin(), all.end(), isHalfInstalled)) return isNotComplete;
    const bool wasRequestedByOther = request_ && request_->flags & Request::hasHandedOn;
    return wasRequestedByOther && installedCount_ == all.size() ? +wasRequested : 0u;
  }

  // The signature comes first: nothing else of the file is read before it holds.
  bool mayInstall(KMInstallPackage* package, std::uint32_t* installFlags, OSErr* lastError) {
    OSType type = 0, action = 0;
    bool isForThisSystem = false;
    if (const OSErr error = KMInstallGetPackageType(package, &type); error != noErr) {
      logged("\tKMInstallGetPackageType FAILED (%d)\n", error);
      return false;
    }
    if (type != 'pckg') {
      UpdateLogFilePrintf("\tpkgType does NOT match kKMInstallPackageType\n");
      return false;
    }
    bool isDone = false;
    OSErr error = KMInstallPackageLoadDone(package, &isDone);
    if (error == noErr) error = isDone ? KMInstallCheckSignature(package) : dataStillArriving;
    if (error != noErr) {
      *lastError = logged("\tpackage is not properly signed - it is damaged %ld\n", error);
      return false;
    }
    if (KMInstallGetPackageTargetOSType(package, &isForThisSystem) != noErr || !isForThisSystem) return false;
    if (KMInstallGetPackageActionType(package, &action) == noErr && action == packageNeedsRestart)
      *installFlags |= 1;
    return userAgrees(package);
  }

  // Each agreement is shown once.
  bool userAgrees(KMInstallPackage* package) {
    LicenseAgreement license;
    if (const OSErr error = KMInstallGetPackageLicenseAgreement(package, &license); error != noErr) {
      logged("\tKMInstallGetPackageLicenseAgreement FAILED (%d)\n", error);
      return true;
    }
    if (!license.exists) return true;
    const auto [answer, isNew] = answers_.try_emplace({license.vendor, license.number}, false);
    if (isNew && displayLicenseDialog(license, &answer->second) != noErr) answer->second = false;
    if (!answer->second) UpdateLogFilePrintf("\tUser disagreed with SLA ... smart move.\n");
    return answer->second;
  }

  OSErr install(KMInstallPackage* package, std::uint32_t* installFlags) {
    OSType action = 0;
    const OSErr error = KMInstallPackageInstall(package, &action, installFlags);
    if (error == userCanceledErr) return logged("\tKMInstallPackageInstall: user canceled (%d)\n", error);
    if (error != noErr) return error;
    ++installedCount_;
    const bool needsReopen = action == packageNeedsReopen, needsRestart = action == packageNeedsRestart;
    const Big<std::int16_t> result = needsRestart ? 3 : needsReopen ? 2 : 1;
    UpdateLogFilePrintf(needsReopen    ? "\tInstalled Package needs reopen, result = %d\n"
                        : needsRestart ? "\tInstalled Package needs restart, result = %d\n"
                                       : "\tInstalled Package needs no action, result = %d\n",
                        +result);
    const KMAtom atom =
        KMFindChildByID_priv(container_, parent_, 'pckg', KMInstallGetPackageRefCon(package), nullptr);
    if (const KMAtom old = atom ? KMFindChildByID_priv(container_, atom, 'rslt', 1, nullptr) : 0) {
      dropError("the log has it too", KMSetAtomData_priv(container_, old, sizeof result, &result));
    } else if (atom) {
      dropError("the log has it too",
                KMInsertChild_priv(container_, atom, 'rslt', 1, 0, sizeof result, &result, nullptr));
    }
    return noErr;
  }

  KMAtomContainer container_;
  KMAtom parent_;
  std::uint32_t flags_;
  Request* request_;

  KMInstallPackageList packages_;
  std::vector<std::string> names_;  // also of those that are installed by others
  std::uint64_t downloadSize_ = 0, installSize_ = 0;
  bool needsRestart_ = false, isForSystem_ = false;
  std::size_t installedCount_ = 0;
  std::map<std::pair<std::uint32_t, std::uint32_t>, bool> answers_;  // to license agreements
};

}  // namespace

OSErr downloadAndInstallNecessarySoftware(KMAtomContainer packages, KMAtom parent, bool* check,
                                          std::uint32_t flags, Request* request) {
  const OSErr error =
      withoutExceptions([&] { return InstallRun(packages, parent, flags, request).run(check); });
  if (error != noErr) UpdateLogFilePrintf("downloadAndInstallNecessarySoftware FAILED (%d)\n", error);
  return error;
}

OSErr installThesePackages(Handle names, Request* request) {
  UpdateLogFilePrintf("installThesePackages:\n");
  if (!names) {
    UpdateLogFilePrintf("installThesePackages: NO PACKAGES!\n");
    return paramErr;
  }
  return withoutExceptions([&] {
    OwnedHandle list;
    OwnedContainer all, wanted;
    OSErr error = getUpdateXML(list.out(), request, 0);
    if (error != noErr || !Handle{list}) return error;
    error = getPackageTagsAsAtomContainer(bytesIn(list), all.out());
    if (error != noErr) return error;
    const AtomView view(all);
    AtomWriter found;
    const std::string given(bytesIn(names));
    for (std::string_view rest = given; !rest.empty();) {
      Str255 name;
      copyText(rest.substr(1, static_cast<unsigned char>(rest[0])), name);
      rest.remove_prefix(std::min(rest.size(), std::size_t{1} + static_cast<unsigned char>(rest[0])));
      UpdateLogFilePrintf("\tpackage = '%P'\n", name);
      const KMAtom package = findPackageAtomByName(name, all, rootAtom);
      if (!package) {
        UpdateLogFilePrintf("\t\tNOT FOUND in list\n");
        continue;
      }
      found.copy(view, package, found.childCount() + 1);
    }
    error = KMNewAtomContainer_priv(wanted.out());
    if (error == noErr) error = setAtomChildren(wanted, rootAtom, found);
    if (error == noErr) error = removePackagesNotNeeded(wanted, missingFilesCount);
    if (error != noErr) return error;
    if (KMCountChildrenOfType_priv(wanted, rootAtom, 'pckg') == 0) {
      UpdateLogFilePrintf("\tno packages to install\n");
      return OSErr{noErr};
    }
    bool check = false;
    error = downloadAndInstallNecessarySoftware(wanted, rootAtom, &check, hidesPackageList | warnsOfRestart,
                                                request);
    if (error != noErr) UpdateLogFilePrintf("installThesePackages FAILED (%d)\n", error);
    return error;
  });
}

OSErr HaldenOS_PreflightPrivileges() { return IsAdministrator() ? OSErr{noErr} : permErr; }

OSErr HaldenOS_AuthenticateUser() {
  constexpr char question[] = "Do you want to install the new software for Kinemo?";
  Str255 text;
  copyText(question, text);
  return AuthorizeByUser(text);
}
