#include "update/other_applications.h"

#include <algorithm>
#include <cstring>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/aliases.h"
#include "host/clock.h"
#include "host/descriptors.h"
#include "host/drop_error.h"
#include "host/launching.h"
#include "host/mirel/mirel.h"
#include "host/system.h"
#include "host/text.h"
#include "kinemo/errors.h"
#include "moviefile/folders.h"
#include "update/preference_atoms.h"

namespace {

constexpr std::uint32_t noReply = 1, neverInteract = 0x10, canSwitchLayer = 0x40;
constexpr std::int32_t defaultTimeout = -1;

struct Tab {
  OSType code;
  const char* anchor;
};
constexpr Tab tabs[] = {
    {'plgn', "KMPlugin"}, {'cspd', "KMStreaming"}, {'updt', "KMUpdate"}, {'advt', "KMAdvanced"}};

struct PlayerAppInfo {
  OSType signature;
  const char* identifier;
};
constexpr PlayerAppInfo KMPlayerAppInfo[] = {{'KNPL', "velmar.kinemoplayer"},
                                             {'KNPL', "velmar.Kinemo Player"}};

// Names an object by its kind and name, inside another one or at the top.
OSErr makeNamedObject(OSType kind, const char* name, const VEDesc* container, VEDesc* object) {
  const OSType byName = 'name';
  OSErr error = VECreateRecord(object);
  if (error == noErr) error = VEPutParamPtr(object, 'form', 'enum', &byName, sizeof byName);
  if (error == noErr) error = VEPutParamPtr(object, 'want', 'type', &kind, sizeof kind);
  if (error == noErr)
    error = VEPutParamPtr(object, 'seld', 'TEXT', name, static_cast<Size>(std::strlen(name)));
  if (error == noErr) {
    error = container ? VEPutParamDesc(object, 'from', container)
                      : VEPutParamPtr(object, 'from', 'null', nullptr, 0);
  }
  object->type = 'obj ';
  return error;
}

OSErr makeEvent(OSType eventClass, OSType id, OSType signature, VEDesc* event) {
  OwnedDesc target;
  OSErr error = VECreateDesc('sign', &signature, sizeof signature, &target);
  constexpr std::int16_t anyReturn = -1;
  if (error == noErr) error = VECreateVelmarEvent(eventClass, id, &target, anyReturn, 0, event);
  return error;
}

void showTab(const char* anchor) {
  OwnedDesc pane, place, event;
  OSErr error = makeNamedObject('xppb', "Kinemo", nullptr, &pane);
  if (error == noErr) error = makeNamedObject('xppa', anchor, &pane, &place);
  if (error == noErr) error = makeEvent('misc', 'mvis', 'sprf', &event);
  if (error == noErr) error = VEPutParamDesc(&event, '----', &place);
  if (error == noErr) VESend(&event, nullptr, noReply, 0, defaultTimeout);
}

OSErr putAlias(const FSSpec& item, OSType name, VEDesc* event) {
  OwnedHandle alias;
  const OSErr error = NewAliasMinimal(&item, alias.out());
  if (error != noErr) return error;
  const HandleLock lock(alias);
  return VEPutParamPtr(event, name, 'alis', *Handle{alias}, QRMemGetHandleSize(alias));
}

// The file's alias alone in a list.
OSErr putSelection(const FSSpec& file, VEDesc* event) {
  OwnedHandle alias;
  OwnedDesc item, list;
  OSErr error = NewAliasMinimal(&file, alias.out());
  if (error == noErr) {
    const HandleLock lock(alias);
    error = VECreateDesc('alis', *Handle{alias}, QRMemGetHandleSize(alias), &item);
  }
  if (error == noErr) error = VECreateList(&list);
  if (error == noErr) error = VEPutDesc(&list, 0, &item);
  return error == noErr ? VEPutParamDesc(event, 'fsel', &list) : error;
}

void noteOpening() {
  std::uint32_t now = 0;
  GetDateTime(&now);
  PreferenceAtoms updater('updt', Preferences::toChange);
  if (updater.error() == noErr && updater.set('upd!', Big<std::uint32_t>(now)) == noErr)
    dropError("the opening is noted with the next one", updater.store());
}

OSErr openSystemUpdater() {
  constexpr OSErr noAddress = -10;
  const Owned<MRURLRef> url(MRURLCreateWithFileSystemPath(
      nullptr, MRLiteral("/System/Library/Quorel/Patchwell.app"), kMRURLPOSIXPathStyle, true));
  if (!url) return noAddress;
  FSRef application;
  return MRURLGetFSRef(url, &application) ? LSOpenApplication(&application) : OSErr{fnfErr};
}

}  // namespace

OSErr findProcess(OSType signature, OSType type, ProcessSerialNumber* process) {
  ProcessSerialNumber each = noProcess;
  while (GetNextProcess(&each) == noErr) {
    ProcessInformation information;
    if (GetProcessInformation(&each, &information) != noErr) continue;
    if ((signature && information.signature == signature) || (type && information.type == type)) {
      *process = each;
      return noErr;
    }
  }
  return noSuchProcessErr;
}

OSErr FerrowOpenSystemApp(OSType folder, MRStringRef name, bool isApplication) {
  std::int16_t volume = 0;
  std::int32_t number = 0;
  FSRef parent, item;
  OSErr error = KMFindFolder_priv(onSystemDisk, folder, false, &volume, &number);
  if (error == noErr) error = FSMakeFolderRef(volume, number, &parent);
  if (error != noErr) return error;
  UniChar units[255];
  const MRIndex length = std::min<MRIndex>(MRStringGetLength(name), 255);
  MRStringGetCharacters(name, {0, length}, units);
  error = FSMakeFSRefUnicode(&parent, static_cast<std::size_t>(length), units, 0, &item);
  if (error != noErr) return error;
  return isApplication ? LSOpenApplication(&item) : LSOpenDocument(&item);
}

OSErr KMOpenControlPanel_priv(OSType wanted) {
  if (FerrowOpenSystemApp('sprf', MRLiteral("Kinemo.prefPane"), false) != noErr) return noErr;
  const auto* tab =
      std::find_if(std::begin(tabs), std::end(tabs), [&](const Tab& t) { return t.code == wanted; });
  if (tab != std::end(tabs)) showTab(tab->anchor);
  return noErr;
}

OSErr KMOpenSelection_priv(const FSSpec* file) {
  if (!file) return paramErr;
  ProcessSerialNumber browser;
  if (const OSErr error = findProcess('HLDS', 'FLWL', &browser); error != noErr) return error;
  OwnedDesc target, event;
  FSSpec folder = *file;
  folder.name[0] = 0;
  OSErr error = FSMakeFSSpec(file->volume, file->folder, nullptr, &folder);
  if (error == noErr) error = VECreateDesc('psn ', &browser, sizeof browser, &target);
  if (error == noErr) error = VECreateVelmarEvent('FLWL', 'sope', &target, -1, 0, &event);
  if (error == noErr) error = putAlias(folder, '----', &event);
  if (error == noErr) error = putSelection(*file, &event);
  if (error == noErr)
    error = VESend(&event, nullptr, noReply | neverInteract | canSwitchLayer, 0, defaultTimeout);
  FilewellInfo info;
  if (error == noErr && FSpGetFInfo(file, &info) == noErr && info.type == 'cdev')
    error = SetFrontProcess(&browser);
  return error;
}

OSErr KMOpenUpdater_priv(std::uint32_t flags) {
  if (flags & updaterIsTheSystems) return openSystemUpdater();
  if (flags & updaterOpeningIsNoted) noteOpening();
  return FerrowOpenSystemApp('kmex', MRLiteral("Kinemo Updater.app"), true);
}

OSErr SendGURLEventToProcess(OSType signature, const char* url) {
  OwnedDesc event;
  OSErr error = makeEvent('GURL', 'GURL', signature, &event);
  if (error == noErr) error = VEPutParamPtr(&event, '----', 'TEXT', url, static_cast<Size>(std::strlen(url)));
  return error == noErr ? VESend(&event, nullptr, noReply, 0, defaultTimeout) : error;
}

OSErr KMOpenURLInPlayer_priv(const char* url) {
  constexpr OSErr noEvents = -1750;
  std::uint32_t events = 0;
  if (Gestalt('evnt', &events) == noErr && !(events & 1)) return noEvents;
  for (const PlayerAppInfo& player : KMPlayerAppInfo) {
    ProcessSerialNumber running;
    if (findProcess(player.signature, 0, &running) != noErr) continue;
    const OSErr error = SetFrontProcess(&running);
    return error == noErr && url ? SendGURLEventToProcess(player.signature, url) : error;
  }
  OSErr error = fnfErr;
  for (const PlayerAppInfo& player : KMPlayerAppInfo) {
    const Owned<MRStringRef> identifier(MRStringCreateWithCString(nullptr, player.identifier, encodingASCII));
    FSRef application;
    error = LSFindApplicationForInfo(player.signature, identifier, &application);
    if (error == noErr) error = LSOpenApplication(&application);
    if (error == noErr) return url ? SendGURLEventToProcess(player.signature, url) : error;
  }
  return error;
}
