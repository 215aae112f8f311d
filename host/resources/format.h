// Resource files: the record, the reader and the writer. What the bytes are is in format.md.
#pragma once

#include <string>
#include <vector>

#include "host/errors.h"
#include "host/types.h"

class WritingRight;

inline constexpr OSType resourceFileTag = 'hrsf';

inline constexpr std::uint32_t resourceFileHasFork = 1;  // in the flags

struct ResourceFileHeader {
  Big<OSType> tag;
  Big<std::uint32_t> version, flags;
  Big<OSType> type, creator;
  Big<std::uint32_t> count;
};

struct ResourceFileEntry {
  Big<OSType> type;
  Big<std::int16_t> id;
  Big<std::uint16_t> attributes;
  Big<std::uint32_t> nameOffset, nameLength, offset, length;
};

static_assert(sizeof(ResourceFileHeader) == 24 && sizeof(ResourceFileEntry) == 24);

struct Resource {
  OSType type;
  std::int16_t id;
  std::uint16_t attributes;
  std::string name, bytes;
};

struct ResourceFile {
  OSType type = 0, creator = 0;  // of the file that this one belongs to
  bool hasFork = false;
  std::vector<Resource> resources;

  // Without anything to keep, a side file need not be there.
  bool isEmpty() const { return type == 0 && creator == 0 && !hasFork; }
  const Resource* find(OSType type, std::int16_t id) const;
};

// Reads the whole file. fnfErr when there is none, eofErr when it is no resource file or a damaged one.
[[nodiscard]] OSErr readResourceFile(const std::string& path, ResourceFile* file);

// Reads the header alone, and how long the file is.
[[nodiscard]] OSErr readResourceFileHeader(const std::string& path, ResourceFileHeader* header,
                                           std::uint64_t* length);

// The whole file as bytes. dskFulErr when it would be too long for the format.
[[nodiscard]] OSErr resourceFileBytes(const ResourceFile& file, std::string* bytes);

// Puts the file in the place of the old one, if there is one, and in that of a link. Whoever
// holds the right to write the old one passes it, and has it for the new one afterwards.
[[nodiscard]] OSErr writeResourceFile(const std::string& path, const ResourceFile& file,
                                      WritingRight* right = nullptr);
