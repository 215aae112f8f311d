// Reports of missing software, and the requests of programs that install it.
#include "update/missing_software.h"

#include <cstring>

#include "foundation/app_globals.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "kinemo/threads.h"
#include "ui/interaction.h"
#include "update/deferred_actions.h"
#include "update/dialogs/dialogs.h"
#include "update/installing/install_driver.h"
#include "update/log.h"
#include "update/packages/package_list.h"
#include "update/preference_atoms.h"
#include "update/responses.h"
#include "update/state.h"
#include "update/texts.h"
#include "update/update_check.h"

namespace {

using Request = KMMissingSoftwareRequest;
constexpr std::uint32_t driverFlagsForFiles = hidesPackageList | hidesDownloads | warnsOfRestart;

// --- Recording what is missing

bool isInstalled(const ComponentDescription& wanted) {
  const ComponentDescription any{wanted.type, wanted.subtype, 0, 0, componentIsMissingSoftware};
  return FindNextComponent(nullptr, &any) != nullptr;
}

// As far as it goes; the rest is 0.
StoredDescription readDescription(std::string_view bytes) {
  StoredDescription description{};
  std::memcpy(&description, bytes.data(), std::min(bytes.size(), sizeof description));
  return description;
}

// A placeholder says itself what it stands for.
OSErr describePlaceholder(Component component, StoredDescription* description, Handle* message) {
  ComponentDescription own;
  if (const OSErr error = GetComponentInfo(component, &own, nullptr); error != noErr) return error;
  *description = storedDescription(own);
  if (own.flags & componentIsMissingSoftware) {
    OwnedHandle resource;
    if (GetComponentPublicResource(component, 'mdsc', 1, resource.out()) == noErr)
      *description = readDescription(bytesIn(resource));
    if (!*message) GetComponentPublicResource(component, 'mtxt', 1, message);
  }
  description->manufacturer = description->flags = description->flagsMask = 0;
  return noErr;
}

// The other things that a placeholder needs are recorded too.
void reportNeedsOf(Component component) {
  OwnedHandle resource;
  if (GetComponentPublicResource(component, 'thnd', 1, resource.out()) != noErr) return;
  std::string_view bytes = bytesIn(resource);
  Big<std::uint32_t> count;
  if (bytes.size() < sizeof count) return;
  std::memcpy(&count, bytes.data(), sizeof count);
  bytes.remove_prefix(sizeof count);
  for (std::uint32_t i = 0; i < count && bytes.size() >= sizeof(StoredDescription); ++i) {
    const StoredDescription d = readDescription(bytes);
    bytes.remove_prefix(sizeof d);
    const ComponentDescription wanted{d.type, d.subtype, d.manufacturer, componentIsMissingSoftware,
                                      componentIsMissingSoftware};
    // One that needs itself is in the list by then.
    if (const Component other = FindNextComponent(nullptr, &wanted))
      dropError("what is in the list already stays",
                KMReportMissingSoftware_priv(other, nullptr, nullptr, recordQuietly));
  }
}

// Whether the user has heard of it within the last two hours.
bool wasToldOf(const MissingItem& item) {
  const PreferenceAtoms stored('miss');
  const KMAtom atom = stored.exists() ? findMissingItem(stored.container(), stored.atom(), item) : 0;
  const KMAtom place = atom ? KMFindChildByID_priv(stored.container(), atom, 'ldat', 1, nullptr) : 0;
  Big<std::uint32_t> date;
  if (!place ||
      KMCopyAtomDataToPtr_priv(stored.container(), place, false, sizeof date, &date, nullptr) != noErr)
    return false;
  constexpr std::uint32_t twoHours = 7200;
  std::uint32_t now = 0;
  GetDateTime(&now);
  return date <= now && now - date <= twoHours;  // the clock may have been ahead
}

OSErr reportMissing(Word target, Word description, Handle message, std::uint32_t flags) {
  if (!KMIsUserInteractionAllowed_priv()) return noErr;
  MissingItem item;
  Component placeholder = nullptr;
  OwnedHandle ownMessage;
  if (flags & itemHasName) {
    if (target == Word() || description == Word()) return paramErr;
    item.type = target.to<OSType>();
    item.name = description.to<const char*>();
  } else {
    item.isComponent = true;
    if (const auto* wanted = description.to<const ComponentDescription*>()) {
      if (isInstalled(*wanted)) return noErr;
      item.description = storedDescription(*wanted);
      if (!(flags & keepFlagsMask)) item.description.flagsMask = 0;
    } else {
      placeholder = target.to<Component>();
      if (!placeholder) return paramErr;
      Handle text = message;
      const OSErr error = describePlaceholder(placeholder, &item.description, &text);
      if (text != message) ownMessage.reset(text);
      if (error != noErr) return error;
      message = text;
    }
    // The player itself is no codec.
    if (item.description.type == 'imdc' && item.description.subtype == 'KNPL') return noErr;
  }
  if (!(flags & recordAgain) && wasToldOf(item)) return noErr;

  KMAtomContainer& list = updateState().missing;
  OSErr error = list ? OSErr{noErr} : KMNewAtomContainer_priv(&list);
  bool isNew = false;
  if (error == noErr) error = addMissingItem(list, rootAtom, item, message, 0, &isNew);
  if (error != noErr || !isNew) return error;
  if (placeholder) reportNeedsOf(placeholder);
  constexpr double delay = 1;
  if (!(flags & recordQuietly)) updateState().report.arm(elResponseSuccess, delay);
  return noErr;
}

// --- Requests

OSErr installFileList(Handle files, Request* request) {
  if (!files) return paramErr;
  OwnedContainer packages;
  const OSErr error = getPackageFSSpecAsAtomContainer(files, packages.out());
  bool check = false;
  return error != noErr
             ? error
             : downloadAndInstallNecessarySoftware(packages, rootAtom, &check, driverFlagsForFiles, request);
}

OSErr installDeferredFiles(KMAtomContainer container, KMAtom operation, Request* request) {
  if (!KMFindChildByID_priv(container, operation, 'dfdt', 1, nullptr)) return paramErr;
  OwnedHandle files;
  OSErr error = getDeferredFiles(container, operation, files.out());
  if (error != noErr) return error;
  error = installFileList(files, request);
  std::string_view all = bytesIn(files);
  for (; all.size() >= sizeof(FSSpec); all.remove_prefix(sizeof(FSSpec))) {
    FSSpec file;
    std::memcpy(&file, all.data(), sizeof file);
    FSpDelete(&file);
  }
  return error;
}

OSErr runDeferredOperation(KMAtomContainer container, Request* request) {
  const KMAtom updater = container ? KMFindChildByID_priv(container, rootAtom, 'updt', 1, nullptr) : 0;
  const KMAtom run = container ? KMFindChildByID_priv(container, updater, 'run!', 1, nullptr) : 0;
  const KMAtom atom = run ? KMFindChildByID_priv(container, run, 'dfop', 1, nullptr) : 0;
  Big<OSType> operation;
  if (!request || request->version != 1 || !atom ||
      KMCopyAtomDataToPtr_priv(container, atom, false, sizeof operation, &operation, nullptr) != noErr)
    return paramErr;
  switch (operation) {
    case 'fufs':
      return performFullUpdateFromServer(nullptr, request);
    case 'cuss':
      doMovieUpdateCheckSync(request);
      return noErr;
    case 'imsw':
      installMissingSoftware(true);
      return noErr;
    case 'inpf':
      return installDeferredFiles(container, run, request);
    default:
      return paramErr;
  }
}

OSErr forgetMissingSoftware() {
  KMAtomContainer& list = updateState().missing;
  if (list) KMDisposeAtomContainer_priv(std::exchange(list, nullptr));
  return SetKinemoPreference_priv('miss', nullptr);
}

OSErr serveSelector(Word target, Request* request, OSType selector) {
  switch (selector) {
    case 'inpf':
      return installFileList(target.to<Handle>(), request);
    case 'gful':
      return target == Word() ? OSErr{paramErr} : getUpdateXML(target.to<Handle*>(), request, 0);
    case 'gmpl':
      return target == Word() ? OSErr{paramErr} : getMissingPackageNames(target.to<Handle*>(), request);
    case 'dfop':
      return runDeferredOperation(target.to<KMAtomContainer>(), request);
    case 'rmms':
      return forgetMissingSoftware();
    case 'sdlg':
      return noErr;
    case 'inpl':
      return installThesePackages(target.to<Handle>(), request);
    default:
      return paramErr;
  }
}

void offerFullUpdate() {
  constexpr std::int16_t id = -19088, updateButton = 1, logoItem = 3;
  {
    ServiceDialog dialog(id, dialogHasDefaultItem | dialogHasCancelItem | dialogTracksCursor);
    if (!dialog.isThere()) return;
    dialog.setDrawing(logoItem, updateCheckDrawKMPict);
    dialog.show();
    if (dialog.runToButton() != updateButton) return;
  }
  bool isConnected = false;
  dropError("then it is not connected",
            GuaranteeConnectedToNetwork(&isConnected, nullptr, 'fufs', nullptr, 0));
  if (isConnected) dropError("it has told the user", performFullUpdateFromServer(nullptr, nullptr));
}

// The one who asked to be told may ask again while it is told.
void tellRequestingApplication(bool wasTold) {
  UpdateState& state = updateState();
  if (state.requestingApplication == 0) return;
  if (!wasTold && !(state.flags & userWasTold))
    displayPackageInstallCompletionDialog(nullptr, rootAtom, hasSaidEnough, noErr, nullptr);
  AppGlobals* const application =
      GetAppGlobalsInterruptSafe_priv(std::exchange(state.requestingApplication, 0u));
  if (!application) return;
  const auto procedure = std::exchange(application->softwareDoneProc, nullptr);
  const Word refCon = std::exchange(application->softwareDoneRefCon, Word());
  std::uint32_t nothing = 0;
  if (procedure) procedure('done', 0, 0, &nothing, 0, refCon);
}

void doWhatIsPending() {
  if (EnterMovies_priv() != noErr) return;
  const bool wasTold = updateState().flags & userWasTold;
  installMissingSoftware(false);
  tellRequestingApplication(wasTold);
  if (!wasTold) updateState().flags &= ~userWasTold;
  ExitMovies_priv();
}

OSErr serveFlags(Word target, Word description, Word message, std::uint32_t flags) {
  if (flags & doDeferredActions) {
    runDeferredActions();
  } else if (flags & getFullList) {
    return target == Word() ? OSErr{paramErr} : getUpdateXML(target.to<Handle*>(), nullptr, 0);
  } else if (flags & installNamed) {
    return installThesePackages(target.to<Handle>(), nullptr);
  } else if (flags & installFiles) {
    return installFileList(target.to<Handle>(), nullptr);
  } else if (flags & requestInstallation && flags & installMissingNow) {
    offerFullUpdate();
  } else if (flags & requestInstallation) {
    constexpr double delay = 2;
    updateState().installRequest.arm(elResponseRevLock, delay);
  } else if (flags & doPendingWork) {
    doWhatIsPending();
  } else if (flags & installMissingNow) {
    installMissingSoftware(false);
  } else {
    return reportMissing(target, description, message.to<Handle>(), flags);
  }
  return noErr;
}

void respond(EventLoopResponse* response, std::uint32_t flags) {
  response->disarm();
  if (EnterMovies_priv() != noErr) return;
  dropError("nobody waits for it", KMReportMissingSoftware_priv(nullptr, nullptr, nullptr, flags));
  ExitMovies_priv();
}

}  // namespace

UpdateState& updateState() {
  static constinit UpdateState state;
  return state;
}

bool isUpdateThread() { return IsMainThread() && KMGetThreadGuardMode() == 0; }

void elResponseSuccess(EventLoopTimerRef, void*) {
  respond(&updateState().report, doPendingWork | installMissingNow);
}
void elResponseRevLock(EventLoopTimerRef, void*) {
  respond(&updateState().installRequest, doPendingWork | installMissingNow);
}
void elResponseDeferredAction(EventLoopTimerRef, void*) {
  respond(&updateState().deferredAction, doDeferredActions | doPendingWork | requestBySelector);
}

OSErr KMReportMissingSoftware_priv(Word target, Word description, Word message, std::uint32_t flags) {
  if (!isUpdateThread()) return noErr;
  return withoutExceptions([&] {
    UpdateLogFileCheck_priv();
    UpdateLogFilePrintf("KMReportMissingSoftware:\n");
    const auto selector = message.to<OSType>();
    if (flags & requestBySelector) UpdateLogFilePrintf("\tselector: '%O'\n", selector);
    return flags & requestBySelector && !(flags & doDeferredActions)
               ? serveSelector(target, description.to<Request*>(), selector)
               : serveFlags(target, description, message, flags);
  });
}

OSErr KMGetMissingSoftwareNotificationInfo_priv(Word, std::uint32_t* pending,
                                                KMMissingSoftwareCallbackUPP procedure, Word refCon) {
  if (!pending) return noErr;
  UpdateState& state = updateState();
  AppGlobals* const application = isUpdateThread() ? GetAppGlobals_priv() : nullptr;
  const bool wasTold = state.flags & userWasTold;
  const bool waits =
      state.report.timer || (wasTold && (state.installRequest.timer || state.deferredAction.timer));
  *pending = application && waits;
  if (!*pending) return noErr;
  state.requestingApplication = application->applicationID;
  state.flags &= 0xFF000000;
  application->softwareDoneProc = procedure;
  application->softwareDoneRefCon = refCon;
  return noErr;
}
