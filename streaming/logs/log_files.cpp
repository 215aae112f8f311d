/*
 * Turns the name of a log into a file specification and makes the folders needed on the way.
 * findLogFile cleans and shortens the name, findLogFolder chooses the parent folder, and
 * findFolder finds or makes the KMSLogs folder inside it. The log itself is not created here, so a
 * missing file counts as success.
 */
#include "streaming/logs/log_files.h"

#include <algorithm>

#include "foundation/debug_keys.h"
#include "host/stored_names.h"
#include "kinemo/streaming.h"

namespace {

// A folder inside another one, which is made when it is missing.
OSErr findFolder(std::int16_t volume, std::int32_t parent, ConstStr255Param name, std::int32_t* folder) {
  FSSpec spec;
  const OSErr error = FSMakeFSSpec(volume, parent, name, &spec);
  // fnfErr means that the parent is there and only the item is missing, so it can be made. Other
  // errors go back to the caller.
  if (error == fnfErr) return DirCreate(volume, parent, name, folder);
  FSRef item;
  FSCatalogInfo info{};
  if (error != noErr || FSpMakeFSRef(&spec, &item) != noErr) return error == noErr ? OSErr{fnfErr} : error;
  const OSErr failed = FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  *folder = info.node;
  return failed;
}

OSErr findLogFolder(std::int16_t* volume, std::int32_t* folder) {
  static constexpr unsigned char name[] = "\7KMSLogs";
  char path[256] = "";
  KMDebugKeysGetString_priv("kms_log_path", sizeof path, path, "", nullptr, logKeyMode);
  FSRef item;
  FSCatalogInfo info{};
  // An empty path, one that leads nowhere or one that names a file falls through to the
  // preferences folder.
  if (path[0] && FSPathMakeRef(path, &item, nullptr) == noErr &&
      FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr) == noErr &&
      info.nodeFlags & itemIsFolder) {
    *volume = info.volume;
    return findFolder(info.volume, info.node, name, folder);
  }
  std::int32_t preferences = 0;
  const OSErr error = FindFolder(onAppropriateDisk, 'pref', true, volume, &preferences);
  return error == noErr ? findFolder(*volume, preferences, name, folder) : error;
}

}  // namespace

OSErr findLogFile(std::string name, FSSpec* file) {
  // Names are no paths.
  std::replace(name.begin(), name.end(), ':', '-');
  constexpr MRIndex longest = 63;
  const Owned<MRStringRef> whole = nameFromStored(name);
  if (!whole) return memFullErr;
  // Keeps the end of a long name, where extensions and file numbers are: of 70 characters the
  // first 7 are dropped.
  const MRIndex length = MRStringGetLength(whole), cut = std::max<MRIndex>(length - longest, 0);
  const Owned<MRStringRef> end(MRStringCreateWithSubstring(nullptr, whole, {cut, length - cut}));
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  OSErr error = findLogFolder(&volume, &folder);
  FSRef item;
  if (error == noErr) error = FSMakeFolderRef(volume, folder, &item);
  if (error == noErr) error = FSMakeFSSpecWithMRString(&item, end, file);
  return error == fnfErr ? OSErr{noErr} : error;
}
