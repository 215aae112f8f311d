// The panels in which the user chooses a file to open.
#pragma once

#include "host/files.h"

#pragma pack(push, 2)
struct StandardFileReply {
  bool good;  // a file was chosen; else the rest is not filled
  bool replacing;
  OSType type;
  FSSpec file;
  std::int16_t script;
  std::uint16_t flags;
  bool isFolder, isVolume;
  std::int32_t reserved1;
  std::int16_t reserved2;
};
#pragma pack(pop)

// Answers true to hide a file.
using FileFilter = bool (*)(const CatalogRecord* file);

extern "C" {

// Shows the files of these types; a count of -1 shows all. The filter may be NULL.
void StandardGetFilePreview(FileFilter filter, std::int16_t typeCount, const OSType* types,
                            StandardFileReply* reply);

}  // extern "C"
