// Whether a package has anything newer than what is installed.
#include <algorithm>

#include "foundation/atom_writer.h"
#include "host/counting.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "host/text.h"
#include "moviefile/folders.h"
#include "update/log.h"
#include "update/packages/package_list.h"
#include "update/texts.h"

namespace {

OSErr getBundleVersion(const FSSpec& folder, std::uint32_t* version) {
  char path[512];
  if (const OSErr error = FSSpecToNativePathName(&folder, path, sizeof path); error != noErr) {
    UpdateLogFilePrintf("\t\t\tFSSpecToNativePathName FAILED (%d)\n", error);
    return error;
  }
  const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, path, GetApplicationTextEncoding()));
  if (!text) {
    UpdateLogFilePrintf("\t\t\tMRStringCreateWithCString FAILED with '%s'\n", path);
    return paramErr;
  }
  const Owned<MRURLRef> url(MRURLCreateWithFileSystemPath(nullptr, text, kMRURLPOSIXPathStyle, true));
  if (!url) {
    UpdateLogFilePrintf("\t\t\tMRURLCreateWithFileSystemPath FAILED with '%s'\n", path);
    return paramErr;
  }
  const Owned<MRBundleRef> bundle(MRBundleCreate(nullptr, url));
  if (!bundle) {
    UpdateLogFilePrintf("\t\t\tMRBundleCreate FAILED with '%s'\n", path);
    return fnfErr;
  }
  *version = MRBundleGetVersionNumber(bundle);
  return noErr;
}

// A final release ranks above any revision of its stage.
std::uint32_t rank(std::uint32_t version) {
  constexpr std::uint32_t finalRelease = 0x8000;
  return (version & 0xFFFF) == finalRelease ? version | 0xFF : version;
}

bool isNewerByVersion(const FSSpec& here, std::string_view listed) {
  std::uint32_t existing = 0;
  if (const OSErr error = getFileVersion(here, &existing); error != noErr) {
    UpdateLogFilePrintf("\t\t\tERROR getting file version (%d)\n", error);
    UpdateLogFilePrintf("\t\t\t\tserver file HAS a version, so we will install\n");
    return true;
  }
  const std::uint32_t server = numberFromHexadecimal(listed);
  UpdateLogFilePrintf("\t\t\tExisting file vers = 0x%lx\n", existing);
  UpdateLogFilePrintf("\t\t\tServer   file vers = 0x%lx\n", server);
  const bool isNewer = rank(server) > rank(existing);
  UpdateLogFilePrintf(isNewer ? "\t\t\tINSTALLATION desired (based on HaldenVers)\n"
                              : "\t\t\tNO installation needed (based on HaldenVers)\n");
  return isNewer;
}

bool isNewerByDate(const FSSpec& here, KMAtomContainer packages, KMAtom file) {
  constexpr std::size_t dateLength = 8;
  std::string listed;
  if (!KMFindChildByID_priv(packages, file, 'fmdt', 1, nullptr)) {
    UpdateLogFilePrintf("\t\t\tERROR no moddateAtom %d\n", paramErr);
    return false;
  }
  if (!getAtomText(packages, file, 'fmdt', dateLength, &listed) || listed.size() != dateLength) {
    UpdateLogFilePrintf("\t\t\tERROR getting moddateAtom %d\n", paramErr);
    return false;
  }
  FSRef item;
  FSCatalogInfo info;
  OSErr error = FSpMakeFSRef(&here, &item);
  if (error == noErr) error = FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  if (error != noErr) {
    UpdateLogFilePrintf("\t\t\tERROR getting file moddate %d\n", error);
    return false;
  }
  constexpr std::uint32_t slack = 48 * 60 * 60;
  const std::uint32_t existing = info.contentModDate.lowSeconds;
  UpdateLogFilePrintf("\t\t\tExisting file moddate = %8S\n", hexadecimal(existing).c_str());
  UpdateLogFilePrintf("\t\t\tServer   file moddate = %8S\n", listed.c_str());
  const bool isNewer = numberFromHexadecimal(listed) > std::uint64_t{existing} + slack;
  UpdateLogFilePrintf(isNewer ? "\t\t\tINSTALLATION desired (based on ModDate)\n"
                              : "\t\t\tNO installation needed (based on ModDate)\n");
  return isNewer;
}

bool isFileNeeded(KMAtomContainer packages, KMAtom file, std::uint32_t flags) {
  std::string name, location, version;
  Str255 fileName;
  const bool hasName = getAtomText(packages, file, 'fnam', 63, &name);
  copyText(name, fileName);
  UpdateLogFilePrintf("'%P'\n", fileName);
  if (!hasName || name.empty()) {
    UpdateLogFilePrintf("\t\t\tERROR getting filename...skipping (%d)\n", paramErr);
    return false;
  }
  if (!getAtomText(packages, file, 'loca', 4, &location) || location.size() != 4) {
    UpdateLogFilePrintf("\t\t\tERROR install location (%d)\n", paramErr);
    return false;
  }
  Big<OSType> folderKind;
  std::copy(location.begin(), location.end(), reinterpret_cast<char*>(&folderKind));
  UpdateLogFilePrintf("\t\t\tinstall location = '%O'\n", +folderKind);
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  if (const OSErr error = KMFindFolder_priv(onSystemDisk, folderKind, false, &volume, &folder);
      error != noErr) {
    UpdateLogFilePrintf("\t\t\tERROR finding install location (%d)\n", error);
    return false;
  }
  FSSpec here;
  const OSErr error = FSMakeFSSpec(volume, folder, fileName, &here);
  if (error == fnfErr) {
    UpdateLogFilePrintf("\t\t\tfile not found\n");
    if (flags & missingFilesCount) return true;
    UpdateLogFilePrintf("\t\t\tNO installation needed (NOT INSTALLED)\n");
    return false;
  }
  if (error != noErr) {
    UpdateLogFilePrintf("\t\t\tERROR creating FSSpec (%d)\n", error);
    return false;
  }
  constexpr std::size_t versionLength = 8;
  if (getAtomText(packages, file, 'vers', versionLength, &version) && version.size() == versionLength)
    return isNewerByVersion(here, version);
  return isNewerByDate(here, packages, file);
}

}  // namespace

OSErr getFileVersion(const FSSpec& file, std::uint32_t* version) {
  FSRef item;
  ResourceReader resources;
  if (const OSErr error = FSpMakeFSRef(&file, &item); error != noErr) return error;
  if (resources.open(item) != noErr) return getBundleVersion(file, version);
  const auto resource = resources.get('vers', 1);
  Big<std::uint32_t> stored;
  if (!resource || resource->size() < sizeof stored) return resNotFound;
  std::copy_n(resource->data(), sizeof stored, reinterpret_cast<char*>(&stored));
  *version = stored;
  return noErr;
}

bool isOlderThanInstalled(OSType folderKind, const std::string& name, std::uint32_t version) {
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  Str255 fileName;
  copyText(name, fileName);
  FSSpec here;
  std::uint32_t existing = 0;
  return KMFindFolder_priv(onSystemDisk, folderKind, false, &volume, &folder) == noErr &&
         FSMakeFSSpec(volume, folder, fileName, &here) == noErr && getFileVersion(here, &existing) == noErr &&
         rank(version) < rank(existing);
}

bool doesThisPackageNeedToBeInstalled(KMAtomContainer packages, KMAtom package, std::uint32_t flags) {
  UpdateLogFilePrintf("\tChecking Package:\n");
  std::string system;
  if (!getAtomText(packages, package, 'tos ', 255, &system)) return false;
  if (!equalsIgnoringCase(system, "haldenos")) {
    UpdateLogFilePrintf("\t\tPackage has wrong OS (%s) for this machine\n", system.c_str());
    return false;
  }
  const std::int16_t count = KMCountChildrenOfType_priv(packages, package, 'file');
  for (const std::int16_t i : upTo(count)) {
    UpdateLogFilePrintf("\t\tFile #%d - ", i);
    if (isFileNeeded(packages, KMFindChildByIndex_priv(packages, package, 'file', i, nullptr), flags))
      return true;
  }
  return false;
}

OSErr removePackagesNotNeeded(KMAtomContainer packages, std::uint32_t flags) {
  const AtomView view(packages);
  AtomWriter kept;
  for (const KMAtom atom : AtomChildren(view, rootAtom)) {
    if (view.at(atom).type != 'pckg' || doesThisPackageNeedToBeInstalled(packages, atom, flags))
      kept.copy(view, atom, view.at(atom).id);
  }
  return setAtomChildren(packages, rootAtom, kept);
}

OSErr getVolumeFreeSpace(OSType kind, bool create, std::int16_t* volume, std::uint32_t* freeBytes) {
  std::int32_t folder = 0;
  OSErr error = KMFindFolder_priv(onSystemDisk, kind, create, volume, &folder);
  if (error != noErr) {
    UpdateLogFilePrintf("\tKMFindFolder FAILED (%d)\n", error);
    return error;
  }
  VolumeInfo info;
  error = FSGetVolumeInfo(*volume, 0, &info, nullptr);
  if (error != noErr) {
    UpdateLogFilePrintf("\tPBHGetVInfoSync FAILED (%d)\n", error);
    return error;
  }
  *freeBytes = static_cast<std::uint32_t>(std::min<std::uint64_t>(info.freeBytes, UINT32_MAX));
  return noErr;
}
