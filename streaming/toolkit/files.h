// Reading whole files, making names and folders, and walking through folders.
#pragma once

#include <vector>

#include "host/files.h"
#include "host/mirel/string.h"

// --- By FSSpec

bool FileExists(const FSSpec* file);
// The folder of the host that holds the library's extensions.
bool FileIsInExtensionFolder(ConstStr255Param name);
bool FileIsInExtensionFolderCStr(const char* name);
// Looks in both folders for extensions. -1 when the file opens in neither.
std::int16_t OpenFileInExtensionFolder(const char* name, std::int8_t permission);
// `count` says how many bytes are wanted, 0 for the default, and comes back as how many there were.
[[nodiscard]] OSErr GetBytesFromFileInExtensionFolder(const char* name, void* buffer, Size* count,
                                                      Size defaultCount);
// The whole data fork, in a block of the caller's.
[[nodiscard]] OSErr GetFileContents(const FSSpec* file, Ptr* bytes, Size* size);
[[nodiscard]] OSErr GetFileContentsInHandle(const FSSpec* file, Handle* bytes, Size* size);
// Filled up with blanks. paramErr when there is none, or one of more than four characters.
[[nodiscard]] OSErr GetFileExtension(const FSSpec* file, OSType* extension);
// A name that is free in the temporary folder. The file is not made.
[[nodiscard]] OSErr MakeTempFSSpec(ConstStr255Param baseName, OSType extension, FSSpec* file);
std::int64_t FSpGetFileSize(const FSSpec* file);  // or the error
bool FolderExists(std::int16_t volume, std::int32_t parent, ConstStr255Param name, std::int32_t* folder);
bool FolderExistsSpec(const FSSpec* spec, std::int32_t* folder);
[[nodiscard]] OSErr MakeFolderIfNecessary(std::int16_t volume, std::int32_t parent, ConstStr255Param name,
                                          std::int32_t* folder);
[[nodiscard]] OSErr MakeFolderIfNecessarySpec(const FSSpec* spec, std::int32_t* folder);
[[nodiscard]] OSErr FlushVolume(std::int16_t volume);
[[nodiscard]] OSErr HaldenGetFileType(const FSSpec* file, OSType* type);
[[nodiscard]] OSErr HaldenSetFileType(const FSSpec* file, OSType type);

// --- By reference

using KMSFileItem = FSRef;
enum FileItemFlags : std::uint32_t {
  fileItemIsFolder = 0x1,
  fileItemIsMade = 0x100,      // when it is missing
  fileItemIsReplaced = 0x200,  // when a file stands where a folder should, or the other way round
};

[[nodiscard]] OSErr KMSFileUtil_GetFSRefWithMRString(const FSRef* parent, MRStringRef name,
                                                     std::uint32_t flags, FSRef* item);
[[nodiscard]] OSErr KMSFileUtil_GetFSRefWithPath(const char* path, std::uint32_t flags, FSRef* item);
[[nodiscard]] OSErr KMSFileUtil_GetFSRefByParent(const char* path, std::uint32_t flags, FSRef* item);
[[nodiscard]] OSErr KMSFileItem_InitWithPieces(const KMSFileItem* parent, const char* name,
                                               std::uint32_t flags, KMSFileItem* item);
[[nodiscard]] OSErr KMSFileItem_InitWithPath(const char* path, std::uint32_t flags, KMSFileItem* item);
[[nodiscard]] OSErr KMSFileItem_InitWithFSRef(const FSRef* from, std::uint32_t flags, KMSFileItem* item);
[[nodiscard]] OSErr KMSFileItem_Copy(const KMSFileItem* from, KMSFileItem* to);
[[nodiscard]] OSErr KMSFileItem_CopyPath(const KMSFileItem* item, char** path);  // for KMSCString_Dispose
[[nodiscard]] OSErr KMSFileItem_FindFolder(std::int16_t where, OSType kind, bool create, KMSFileItem* folder);
[[nodiscard]] OSErr KMSFileItem_DeleteFile(const KMSFileItem* item);
[[nodiscard]] OSErr KMSFileItem_RemoveDirectory(const KMSFileItem* item);
bool KMSFileUtil_IsFolder(const FSRef* item);
[[nodiscard]] OSErr KMSFileUtil_OpenFileHalden(const FSRef* item, std::int8_t permission, std::int16_t* fork);
void KMSFileUtil_AppendTrailingPathDelimiterIfNecessary(char* path);
// With everything in it; the folder itself only when the caller says so.
[[nodiscard]] OSErr KMSFileUtil_DeleteFolder(const FSRef* folder, bool deleteSelf);
[[nodiscard]] OSErr KMSFileUtil_DeleteFolderItem(const KMSFileItem* folder, bool deleteSelf);

// --- An open data fork

using KMSFileHandler = std::int16_t;  // -1 while it is closed

void KMSFileHandler_Init(KMSFileHandler* handler);
void KMSFileHandler_Dispose(KMSFileHandler* handler);
[[nodiscard]] OSErr KMSFileHandler_OpenFile(KMSFileHandler* handler, const KMSFileItem* item,
                                            std::int8_t permission);
[[nodiscard]] OSErr KMSFileHandler_CloseFile(KMSFileHandler* handler);
bool KMSFileHandler_IsOpen(const KMSFileHandler* handler);
[[nodiscard]] OSErr KMSFileHandler_GetFileSize(const KMSFileHandler* handler, std::int64_t* size);
[[nodiscard]] OSErr KMSFileHandler_GetMark(const KMSFileHandler* handler, std::int64_t* position);
[[nodiscard]] OSErr KMSFileHandler_SetMark(const KMSFileHandler* handler, std::uint16_t mode,
                                           std::int64_t offset);
[[nodiscard]] OSErr KMSFileHandler_Read(const KMSFileHandler* handler, std::uint16_t mode,
                                        std::int64_t offset, Size count, void* buffer, Size* actual);
[[nodiscard]] OSErr KMSFileHandler_Write(const KMSFileHandler* handler, std::uint16_t mode,
                                         std::int64_t offset, Size count, const void* buffer, Size* actual);

// --- What lies in a folder, and in further ones that the caller adds on the way, the newest first

struct KMSFolderIterItems {
  std::uint32_t capacity;
  std::uint32_t count;  // of the last step
  std::vector<FSCatalogInfo> infos;
  std::vector<HFSUniStr255> names;
  std::vector<KMSFileItem> items;
};
[[nodiscard]] OSErr KMSFolderIterItems_Init(KMSFolderIterItems* items, std::uint32_t capacity);
void KMSFolderIterItems_Dispose(KMSFolderIterItems* items);
bool KMSFolderIterItems_ItemIsDirectory(const KMSFolderIterItems* items, std::uint32_t index);  // from 0
[[nodiscard]] OSErr KMSFolderIterItems_GetFileItem(const KMSFolderIterItems* items, std::uint32_t index,
                                                   KMSFileItem* item);

struct KMSFolderIterator {
  bool isDone;
  std::vector<KMSFileItem> pending;
  FSIterator current;
};
[[nodiscard]] OSErr KMSFolderIterator_Init(KMSFolderIterator* iterator, const KMSFileItem* folder);
void KMSFolderIterator_Dispose(KMSFolderIterator* iterator);
// False behind the last folder. A step may bring no items.
bool KMSFolderIterator_GetNext(KMSFolderIterator* iterator, KMSFolderIterItems* items);
[[nodiscard]] OSErr KMSFolderIterator_AddPending(KMSFolderIterator* iterator, const KMSFileItem* folder);
[[nodiscard]] OSErr KMSFolderIterator_AddPendingWithItemsIndex(KMSFolderIterator* iterator,
                                                               const KMSFolderIterItems* items,
                                                               std::uint32_t index);
