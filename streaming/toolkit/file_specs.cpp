#include <algorithm>
#include <string>

#include "host/clock.h"
#include "host/memory.h"
#include "streaming/toolkit/files.h"
#include "streaming/toolkit/texts.h"

namespace {

constexpr int longestClassicName = 31;

// Opens the data fork, has room made for it, and reads it.
template <class Make>
OSErr readWhole(const FSSpec* file, Size* size, Make make) {
  std::int16_t fork = 0;
  if (const OSErr error = FSpOpenDF(file, openForReading, &fork)) return error;
  std::int64_t length = 0;
  OSErr error = GetEOF(fork, &length);
  char* const room = error ? nullptr : make(static_cast<Size>(length));
  if (error == noErr)
    error = room ? FSReadFork(fork, fromStart, 0, static_cast<Size>(length), room, size) : memFullErr;
  FSClose(fork);
  if (error != noErr) *size = 0;
  return error;
}

}  // namespace

bool FileExists(const FSSpec* file) { return FSpGetFInfo(file, nullptr) == noErr; }

bool FileIsInExtensionFolder(ConstStr255Param name) {
  char text[256];
  CopyPToCStr(name, text);
  return FileIsInExtensionFolderCStr(text);
}

bool FileIsInExtensionFolderCStr(const char* name) {
  FSSpec file;
  const std::string path = std::string("/System/Library/Kinemo/") + name;
  return NativePathNameToFSSpec(path.c_str(), &file) == noErr && FileExists(&file);
}

std::int16_t OpenFileInExtensionFolder(const char* name, std::int8_t permission) {
  Str255 classicName;
  CopyCToPStrn(name, classicName, longestClassicName);
  for (const OSType kind : {OSType{'extn'}, OSType{'kmex'}}) {
    std::int16_t volume = 0, fork = 0;
    std::int32_t folder = 0;
    FSSpec file;
    if (FindFolder(onSystemDisk, kind, false, &volume, &folder) == noErr &&
        FSMakeFSSpec(volume, folder, classicName, &file) == noErr &&
        FSpOpenDF(&file, permission, &fork) == noErr) {
      return fork;
    }
  }
  return -1;
}

OSErr GetBytesFromFileInExtensionFolder(const char* name, void* buffer, Size* count, Size defaultCount) {
  const std::int16_t fork = OpenFileInExtensionFolder(name, openForReading);
  if (fork == -1) return fnfErr;
  if (*count == 0) *count = defaultCount;
  const OSErr error = FSRead(fork, count, buffer);
  FSClose(fork);
  return error;
}

OSErr GetFileContents(const FSSpec* file, Ptr* bytes, Size* size) {
  *bytes = nullptr;
  *size = 0;
  const OSErr error = readWhole(file, size, [&](Size length) { return *bytes = NewPtr(length); });
  if (error != noErr && *bytes) {
    DisposePtr(*bytes);
    *bytes = nullptr;
  }
  return error;
}

OSErr GetFileContentsInHandle(const FSSpec* file, Handle* bytes, Size* size) {
  *bytes = nullptr;
  *size = 0;
  OwnedHandle handle;
  const OSErr error = readWhole(file, size, [&](Size length) -> char* {
    handle = OwnedHandle(NewHandle(length));
    if (!handle) return nullptr;
    HLock(handle);
    return *Handle{handle};
  });
  if (error != noErr) return error;
  HUnlock(handle);
  *bytes = handle.release();
  return noErr;
}

OSErr GetFileExtension(const FSSpec* file, OSType* extension) {
  const auto* const name = reinterpret_cast<const char*>(file->name + 1);
  const char* const end = name + file->name[0];
  const char* point = end;
  while (point > name && point[-1] != '.') --point;
  if (point == name || end - point > 4) return paramErr;
  *extension = StringToOSType(point, static_cast<std::int32_t>(end - point), 0, nullptr);
  return noErr;
}

OSErr MakeTempFSSpec(ConstStr255Param baseName, OSType extension, FSSpec* file) {
  std::int16_t volume = 0;
  std::int32_t folder = 0;
  if (const OSErr error = FindFolder(onAppropriateDisk, 'temp', true, &volume, &folder)) return error;
  const std::string digits = std::to_string(TickCount());
  const std::size_t room = longestClassicName - digits.size();
  std::string name(reinterpret_cast<const char*>(baseName + 1), std::min<std::size_t>(baseName[0], room));
  name += digits;
  if (extension) {
    char code[5] = "";
    ostypecat(code, extension);
    name += '.' + std::string(code, std::find(code, code + 4, ' '));
  }
  OSErr error = noErr;
  for (int tries = 0; tries < 100; ++tries) {
    Str255 classicName;
    CopyCToPStr(name.c_str(), classicName);
    error = FSMakeFSSpec(volume, folder, classicName, file);
    if (error == fnfErr) return noErr;
    ++name.back();
    if (name.back() == ':' || name.back() == '/') ++name.back();
  }
  return error ? error : dupFNErr;
}

std::int64_t FSpGetFileSize(const FSSpec* file) {
  FSRef item;
  FSCatalogInfo info;
  OSErr error = FSpMakeFSRef(file, &item);
  if (error == noErr) error = FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr);
  return error == noErr ? info.dataSize : error;
}

bool FolderExists(std::int16_t volume, std::int32_t parent, ConstStr255Param name, std::int32_t* folder) {
  FSSpec spec;
  return FSMakeFSSpec(volume, parent, name, &spec) == noErr && FolderExistsSpec(&spec, folder);
}

bool FolderExistsSpec(const FSSpec* spec, std::int32_t* folder) {
  FSRef item;
  FSCatalogInfo info;
  if (FSpMakeFSRef(spec, &item) != noErr || !KMSFileUtil_IsFolder(&item) ||
      FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr) != noErr) {
    return false;
  }
  if (folder) *folder = info.node;
  return true;
}

OSErr MakeFolderIfNecessary(std::int16_t volume, std::int32_t parent, ConstStr255Param name,
                            std::int32_t* folder) {
  return FolderExists(volume, parent, name, folder) ? noErr : DirCreate(volume, parent, name, folder);
}

OSErr MakeFolderIfNecessarySpec(const FSSpec* spec, std::int32_t* folder) {
  return MakeFolderIfNecessary(spec->volume, spec->folder, spec->name, folder);
}

OSErr FlushVolume(std::int16_t volume) {
  FlushVol(nullptr, volume);
  return noErr;
}

OSErr HaldenGetFileType(const FSSpec* file, OSType* type) {
  FilewellInfo info{};
  const OSErr error = FSpGetFInfo(file, &info);
  if (error == noErr) *type = info.type;
  return error;
}

OSErr HaldenSetFileType(const FSSpec* file, OSType type) {
  FilewellInfo info{};
  if (const OSErr error = FSpGetFInfo(file, &info)) return error;
  info.type = type;
  return FSpSetFInfo(file, &info);
}
