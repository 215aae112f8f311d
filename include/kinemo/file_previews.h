// Previews: small pictures and movies that stand for a file, and the panels in which files are chosen by
// them.
//
// A preview is a resource of its file, and 'pnot' 0 names it.
#pragma once

#include "host/dialogs.h"
#include "host/files.h"

// What the user has chosen. `good` is false when nothing was; the rest then stays as it was.
#pragma pack(push, 2)
struct StandardFileReply {
  bool good;
  bool replacing;
  OSType type;
  FSSpec file;
  std::int16_t script;
  std::uint16_t flags;
  bool isFolder, isVolume;
  std::int32_t reserved1;
  std::int16_t reserved2;
};
struct SFReply {
  bool good, copy;
  OSType type;
  std::int16_t volume, version;
  Str63 name;
};
#pragma pack(pop)

extern "C" {

// Puts a preview in the place of the one that the file has. The reference is that of its open resource fork.
// The handle belongs to the file afterwards; with NULL the file has no preview any more.
OSErr AddFilePreview(std::int16_t reference, OSType type, Handle data);
// Lets a plug-in make the preview. The reference is of either fork. `progress` is a record of whom to tell,
// NULL, or -1 for the library's own window. paramErr when no plug-in knows such files.
OSErr MakeFilePreview(std::int16_t reference, Word progress);

// Let the user choose a file of these types; a count of 0 or less shows all. 'MooV' stands for every film and
// sound that opens, whoever has made it, and is then the type in the reply. The filter, which may be NULL,
// hides a file by answering true.
void StandardGetFilePreview(FileFilter filter, std::int16_t typeCount, const OSType* types,
                            StandardFileReply* reply);
// The older forms, in which only the types count.
void CustomGetFilePreview(Word fileFilter, std::int16_t typeCount, const OSType* types,
                          StandardFileReply* reply, std::int16_t dialog, Point place, Word dialogHook,
                          Word modalFilter, Word activeList, Word activateProc, Word data);
void SFGetFilePreview(Point place, ConstStr255Param prompt, Word fileFilter, std::int16_t typeCount,
                      const OSType* types, Word dialogHook, SFReply* reply);
void SFPGetFilePreview(Point place, ConstStr255Param prompt, Word fileFilter, std::int16_t typeCount,
                       const OSType* types, Word dialogHook, SFReply* reply, std::int16_t dialog,
                       Word modalFilter);

}  // extern "C"
