#include <algorithm>
#include <string>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "streaming/toolkit/files.h"
#include "streaming/toolkit/texts.h"

namespace {

bool isWanted(const FSRef& item, std::uint32_t flags) {
  return KMSFileUtil_IsFolder(&item) == ((flags & fileItemIsFolder) != 0);
}

OSErr remove(const FSRef& item) {
  return KMSFileUtil_IsFolder(&item) ? KMSFileUtil_DeleteFolder(&item, true) : FSDeleteObject(&item);
}

// Deletes everything in the folder.
OSErr empty(const FSRef& folder) {
  KMSFolderIterItems items{};
  KMSFolderIterator iterator{};
  OSErr error = KMSFolderIterItems_Init(&items, 1);
  if (error == noErr) error = KMSFolderIterator_Init(&iterator, &folder);
  while (error == noErr && KMSFolderIterator_GetNext(&iterator, &items)) {
    if (items.count > 0) error = remove(items.items[0]);
  }
  KMSFolderIterator_Dispose(&iterator);
  return error;
}

}  // namespace

OSErr KMSFileUtil_GetFSRefWithMRString(const FSRef* parent, MRStringRef name, std::uint32_t flags,
                                       FSRef* item) {
  return withoutExceptions([&]() -> OSErr {
    std::u16string characters(static_cast<std::size_t>(MRStringGetLength(name)), 0);
    MRStringGetCharacters(name, {0, MRStringGetLength(name)}, characters.data());
    const auto* const text = reinterpret_cast<const UniChar*>(characters.data());
    OSErr error = FSMakeFSRefUnicode(parent, characters.size(), text, 0xFFFF, item);
    if (error == noErr && flags & fileItemIsReplaced && !isWanted(*item, flags)) {
      if (const OSErr kept = remove(*item)) return kept;
      error = fnfErr;
    }
    if (error != fnfErr) return error;
    if (!(flags & fileItemIsMade)) return fnfErr;
    return flags & fileItemIsFolder ? FSCreateDirectoryUnicode(parent, characters.size(), text, item)
                                    : FSCreateFileUnicode(parent, characters.size(), text, 0, nullptr, item);
  });
}

OSErr KMSFileUtil_GetFSRefWithPath(const char* path, std::uint32_t flags, FSRef* item) {
  return KMSFileItem_InitWithPath(path, flags, item);
}

OSErr KMSFileUtil_GetFSRefByParent(const char* path, std::uint32_t flags, FSRef* item) {
  std::string folder = path;
  while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
  const std::size_t slash = folder.rfind('/');
  if (slash == folder.npos) return paramErr;
  const std::string name = folder.substr(slash + 1);
  folder.resize(std::max<std::size_t>(slash, 1));
  FSRef parent;
  if (const OSErr error = FSPathMakeRef(folder.c_str(), &parent, nullptr)) return error;
  const Owned<MRStringRef> last(
      MRStringCreateWithCString(nullptr, name.c_str(), GetApplicationTextEncoding()));
  return last ? KMSFileUtil_GetFSRefWithMRString(&parent, last.get(), flags, item) : paramErr;
}

OSErr KMSFileItem_InitWithPieces(const KMSFileItem* parent, const char* name, std::uint32_t flags,
                                 KMSFileItem* item) {
  constexpr OSErr noName = -5409;
  const Owned<MRStringRef> text(MRStringCreateWithCString(nullptr, name, encodingASCII));
  return text ? KMSFileUtil_GetFSRefWithMRString(parent, text.get(), flags, item) : noName;
}

OSErr KMSFileItem_InitWithPath(const char* path, std::uint32_t flags, KMSFileItem* item) {
  OSErr error = FSPathMakeRef(path, item, nullptr);
  if (error == noErr) {
    if (!(flags & fileItemIsReplaced) || isWanted(*item, flags)) return noErr;
    if (const OSErr kept = remove(*item)) return kept;
    error = fnfErr;
  }
  if (!(flags & fileItemIsMade)) return error;
  return KMSFileUtil_GetFSRefByParent(path, flags, item) == noErr ? noErr : fnfErr;
}

OSErr KMSFileItem_InitWithFSRef(const FSRef* from, std::uint32_t, KMSFileItem* item) {
  return KMSFileItem_Copy(from, item);
}

OSErr KMSFileItem_Copy(const KMSFileItem* from, KMSFileItem* to) {
  *to = *from;
  return noErr;
}

OSErr KMSFileItem_CopyPath(const KMSFileItem* item, char** path) {
  char text[1024];
  *path = nullptr;
  const OSErr error = FSRefMakePath(item, text, sizeof text);
  return error ? error : KMSCString_NewFromCString(text, path);
}

OSErr KMSFileItem_FindFolder(std::int16_t where, OSType kind, bool create, KMSFileItem* folder) {
  return FSFindFolder(where, kind, create, folder);
}

OSErr KMSFileItem_DeleteFile(const KMSFileItem* item) { return FSDeleteObject(item); }
OSErr KMSFileItem_RemoveDirectory(const KMSFileItem* item) { return FSDeleteObject(item); }

bool KMSFileUtil_IsFolder(const FSRef* item) {
  FSCatalogInfo info;
  return FSGetCatalogInfo(item, catalogNodeFlags, &info, nullptr, nullptr, nullptr) == noErr &&
         info.nodeFlags & itemIsFolder;
}

OSErr KMSFileUtil_OpenFileHalden(const FSRef* item, std::int8_t permission, std::int16_t* fork) {
  return FSOpenFork(item, permission, fork);
}

void KMSFileUtil_AppendTrailingPathDelimiterIfNecessary(char* path) {
  const std::size_t length = std::strlen(path);
  if (length == 0 || path[length - 1] != '/') charcat(path, '/');
}

OSErr KMSFileUtil_DeleteFolder(const FSRef* folder, bool deleteSelf) {
  const OSErr error = empty(*folder);
  return error == noErr && deleteSelf ? FSDeleteObject(folder) : error;
}

OSErr KMSFileUtil_DeleteFolderItem(const KMSFileItem* folder, bool deleteSelf) {
  return KMSFileUtil_DeleteFolder(folder, deleteSelf);
}

void KMSFileHandler_Init(KMSFileHandler* handler) { *handler = -1; }
void KMSFileHandler_Dispose(KMSFileHandler* handler) {
  dropError("there may be none", KMSFileHandler_CloseFile(handler));
}

OSErr KMSFileHandler_OpenFile(KMSFileHandler* handler, const KMSFileItem* item, std::int8_t permission) {
  if (!handler) return noErr;
  dropError("there may be none", KMSFileHandler_CloseFile(handler));
  const OSErr error = FSOpenFork(item, permission, handler);
  if (error != noErr) *handler = -1;
  return error;
}

OSErr KMSFileHandler_CloseFile(KMSFileHandler* handler) {
  const OSErr error = KMSFileHandler_IsOpen(handler) ? FSCloseFork(*handler) : noErr;
  *handler = -1;
  return error;
}

bool KMSFileHandler_IsOpen(const KMSFileHandler* handler) { return *handler != -1; }

OSErr KMSFileHandler_GetFileSize(const KMSFileHandler* handler, std::int64_t* size) {
  return FSGetForkSize(*handler, size);
}
OSErr KMSFileHandler_GetMark(const KMSFileHandler* handler, std::int64_t* position) {
  return FSGetForkPosition(*handler, position);
}
OSErr KMSFileHandler_SetMark(const KMSFileHandler* handler, std::uint16_t mode, std::int64_t offset) {
  return FSSetForkPosition(*handler, mode, offset);
}
OSErr KMSFileHandler_Read(const KMSFileHandler* handler, std::uint16_t mode, std::int64_t offset, Size count,
                          void* buffer, Size* actual) {
  return FSReadFork(*handler, mode, offset, count, buffer, actual);
}
OSErr KMSFileHandler_Write(const KMSFileHandler* handler, std::uint16_t mode, std::int64_t offset, Size count,
                           const void* buffer, Size* actual) {
  return FSWriteFork(*handler, mode, offset, count, buffer, actual);
}
