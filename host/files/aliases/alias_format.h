// Aliases as bytes: the record, the reader and the writer. What the bytes are is in alias_format.md.
#pragma once

#include <string>

#include "host/errors.h"
#include "host/files/file_identity.h"
#include "host/types.h"

struct AliasRecord {
  Big<OSType> tag;
  Big<std::uint16_t> version, flags;
  Big<std::uint32_t> length;
  Big<std::uint16_t> nameLength, volumeLength, pathLength, relativePathLength;
  Big<std::uint64_t> fileNumber;
  Big<std::int64_t> madeSeconds;
  Big<std::uint32_t> madeNanoseconds;
  Big<std::int64_t> changedSeconds;
  std::uint8_t reserved[66];
  Big<std::uint32_t> dataMark;
  Big<std::uint32_t> creationDate;
};
static_assert(sizeof(AliasRecord) == 122 && alignof(AliasRecord) == 1);

struct AliasContents {
  bool isFolder = false;
  bool isBound = false;  // to the file of this identity
  FileIdentity identity;
  std::uint32_t creationDate = 0;
  std::int64_t changedSeconds = 0;
  std::uint32_t dataMark = 0;  // of the file's length and a part of its data; 0: not known
  std::string name, volume, path, relativePath;
};

std::string aliasBytes(const AliasContents& contents);

// How many bytes of the handle are the alias is answered too. nilHandleErr without a handle, paramErr when it
// holds no sound alias.
[[nodiscard]] OSErr readAlias(Handle alias, AliasContents* contents, Size* length = nullptr);
