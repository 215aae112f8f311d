// Installs the files of packages, and removes them, in one folder only: that of the user's plug-ins. The
// format is described beside this file.
#include <cstring>
#include <string>

#include "host/aliases.h"
#include "host/components.h"
#include "host/files.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "kinemo/calls/install_action.h"
#include "shared/storage.h"
#include "shared/whole_call.h"

namespace {

constexpr OSErr damagedAtom = -8987;

struct FileToInstall {
  OSType folder = 0;
  std::string name;
  Big<std::uint32_t> version;
  bool hasVersion = false;
  std::int16_t package = 0;
  std::int64_t dataOffset = 0;
  Size dataSize = -1;
};

struct Atom {
  Big<std::uint32_t> size;
  Big<OSType> type;
};

// The place of a name in the folder for plug-ins. fnfErr, and the place, when nothing is there.
OSErr findPlace(OSType folderKind, const std::string& name, FSSpec* place) {
  constexpr std::size_t longestName = 63;
  // A name with ":" would be taken for a path.
  if (folderKind != 'plug' || name.empty() || name.size() > longestName || name.front() == '.' ||
      name.find_first_of(std::string_view(":\0", 2)) != name.npos)
    return paramErr;
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  const OSErr error = FindFolder(onSystemDisk, folderKind, true, &volume, &folder);
  if (error != noErr) return error == fnfErr ? dirNFErr : error;
  return FSMakeFSSpec(volume, folder, PascalText(name), place);
}

OSErr readBytes(std::int16_t file, std::int64_t offset, std::int64_t size, std::string* bytes) {
  bytes->resize(static_cast<std::size_t>(size));
  return size == 0 ? OSErr{noErr}
                   : FSReadFork(file, fromStart, offset, static_cast<Size>(size), bytes->data(), nullptr);
}

OSErr readPart(FileToInstall* file, OSType type, std::int64_t offset, std::int64_t size) {
  std::string bytes;
  constexpr std::int64_t longestPart = 63;
  if (type == 'data') {
    file->dataOffset = offset;
    file->dataSize = static_cast<Size>(size);
    return noErr;
  }
  if (type != 'loca' && type != 'fnam' && type != 'vers') return noErr;
  if (size > longestPart || (type != 'fnam' && size != 4)) return damagedAtom;
  const OSErr error = readBytes(file->package, offset, size, &bytes);
  if (error != noErr) return error;
  if (type == 'fnam') {
    file->name = bytes;
  } else if (type == 'vers') {
    std::memcpy(&file->version, bytes.data(), sizeof file->version);
    file->hasVersion = true;
  } else {
    Big<OSType> folder;
    std::memcpy(&folder, bytes.data(), sizeof folder);
    file->folder = folder;
  }
  return noErr;
}

OSErr initialize(FileToInstall* file, std::int16_t package, std::intptr_t offset) {
  *file = {};
  file->package = package;
  Atom atom;
  std::int64_t fileSize = 0;
  OSErr error = FSGetForkSize(package, &fileSize);
  if (error == noErr) error = FSReadFork(package, fromStart, offset, sizeof atom, &atom, nullptr);
  if (error != noErr) return error;
  const std::int64_t end = offset + std::int64_t{atom.size.value()};
  if (end > fileSize) return damagedAtom;
  std::int64_t place = offset + static_cast<std::int64_t>(sizeof atom);
  while (error == noErr && place < end) {
    if (end - place < static_cast<std::int64_t>(sizeof atom)) return damagedAtom;
    error = FSReadFork(package, fromStart, place, sizeof atom, &atom, nullptr);
    const std::int64_t size = atom.size.value();
    if (error == noErr && (size < static_cast<std::int64_t>(sizeof atom) || size > end - place))
      return damagedAtom;
    if (error == noErr) {
      error = readPart(file, atom.type, place + static_cast<std::int64_t>(sizeof atom),
                       size - static_cast<std::int64_t>(sizeof atom));
    }
    place += size;
  }
  if (error == noErr) error = FSSetForkPosition(package, fromStart, end);
  return error;
}

// Whether all is there that the installation needs.
OSErr preInstall(FileToInstall* file, Word, Word) {
  FSSpec place;
  if (file->dataSize < 0) return damagedAtom;
  const OSErr error = findPlace(file->folder, file->name, &place);
  return error == fnfErr ? OSErr{noErr} : error;
}

OSErr storeVersion(const FSSpec& place, std::uint32_t version) {
  struct {
    Big<std::uint32_t> version;
    std::uint8_t others[4] = {};  // the region, and no texts
  } resource{version};
  OSErr error = FSpCreateResFile(&place, 0, 0, 0);
  if (error != noErr && error != dupFNErr) return error;
  const CurrentResourceFile current;
  const std::int16_t resources =
      HOpenResFile(place.volume, place.folder, place.name, openForReadingAndWriting);
  if (resources == -1) return ResourceError();
  OwnedHandle made;
  if (const Handle old = Get1Resource('vers', 1)) {
    RemoveResource(old);
    QRMemDisposeHandle(old);
  }
  error = QRMemPtrToHand(&resource, made.out(), sizeof resource);
  if (error == noErr) error = AddResource(made, 'vers', 1, nullptr);
  if (error == noErr) made.release();
  const OSErr closing = CloseResFile(resources);
  return error != noErr ? error : closing;
}

bool isOlderThanStored(std::uint32_t version, const FSSpec& place) {
  FSRef item;
  ResourceReader resources;
  if (FSpMakeFSRef(&place, &item) != noErr || resources.open(item) != noErr) return false;
  const auto resource = resources.get('vers', 1);
  Big<std::uint32_t> stored;
  if (!resource || resource->size() < sizeof stored) return false;
  std::memcpy(&stored, resource->data(), sizeof stored);
  return version < stored;
}

// A newer version is stored after the file, an older one before it. When all ends in between, the file seems
// older than it is, and is installed again: no harm is done. One that seems newer would stay for ever.
OSErr install(FileToInstall* file, Word, Word) {
  FSSpec place;
  std::string bytes;
  OSErr error = findPlace(file->folder, file->name, &place);
  if (error == noErr) {
    // What a link leads to is not ours to write.
    FSSpec target = place;
    bool isFolder = false, isLink = false;
    ResolveAliasFile(&target, false, &isFolder, &isLink);
    if (isLink) error = FSpDelete(&place);
  }
  if (error != noErr && error != fnfErr) return error;
  error = readBytes(file->package, file->dataOffset, file->dataSize, &bytes);
  if (error == noErr && file->hasVersion && isOlderThanStored(file->version, place))
    error = storeVersion(place, file->version);
  return error != noErr ? error : FSReplaceData(&place, bytes.data(), static_cast<Size>(bytes.size()), false);
}

OSErr postInstall(FileToInstall* file, Word, Word) {
  FSSpec place;
  const OSErr error = findPlace(file->folder, file->name, &place);
  return error != noErr || !file->hasVersion ? error : storeVersion(place, file->version);
}

OSErr getInfo(FileToInstall* file, OSType what, Handle* value) {
  FSSpec place;
  char path[4096];
  if (what != 'exnp' || !value) return paramErr;
  OSErr error = findPlace(file->folder, file->name, &place);
  if (error == noErr) error = FSSpecToNativePathName(&place, path, sizeof path);
  return error != noErr ? error : QRMemPtrToHand(path, value, static_cast<Size>(std::strlen(path)));
}

OSErr uninstall(FileToInstall*, ConstStr255Param name, OSType folder, Word, Word) {
  FSSpec place;
  const OSErr error = findPlace(folder, stringOf(name), &place);
  if (error == fnfErr) return noErr;
  return error != noErr ? error : FSpDelete(&place);
}

constexpr ComponentOperation operations[] = {
    {openComponentSelector, receiveCall<makeStorage<FileToInstall>>},
    {closeComponentSelector, receiveCall<deleteStorage<FileToInstall>>},
    {InstallActionInitSelector, receiveCall<initialize>},
    {InstallActionPreInstallSelector, receiveCall<preInstall>},
    {InstallActionInstallSelector, receiveCall<install>},
    {InstallActionPostInstallSelector, receiveCall<postInstall>},
    {InstallActionGetInfoSelector, receiveCall<getInfo>},
    {InstallActionUninstallSelector, receiveWhole<uninstall>},
};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  static const ComponentRegistration component = {
      {'inac', 'thng', 'vlmr', componentIsThreadSafe}, 0x00010000, "Plug-In Installer", operations};
  *count = 1;
  return &component;
}
