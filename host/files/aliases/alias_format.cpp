#include "host/files/aliases/alias_format.h"

#include "host/memory.h"

namespace {

constexpr OSType aliasTag = 'hali';
constexpr std::uint16_t aliasVersion = 1;
constexpr std::uint16_t targetIsFolder = 1, targetIsThatFile = 2;

// A search puts the name behind the path of a folder, and must not leave that.
bool isPlainName(const std::string& name) {
  return !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
}

}  // namespace

std::string aliasBytes(const AliasContents& contents) {
  const std::string texts = contents.name + contents.volume + contents.path + contents.relativePath;
  AliasRecord record{};
  record.tag = aliasTag;
  record.version = aliasVersion;
  record.flags = static_cast<std::uint16_t>((contents.isFolder ? targetIsFolder : 0) |
                                            (contents.isBound ? targetIsThatFile : 0));
  record.length = static_cast<std::uint32_t>(sizeof record + texts.size());
  record.nameLength = static_cast<std::uint16_t>(contents.name.size());
  record.volumeLength = static_cast<std::uint16_t>(contents.volume.size());
  record.pathLength = static_cast<std::uint16_t>(contents.path.size());
  record.relativePathLength = static_cast<std::uint16_t>(contents.relativePath.size());
  record.fileNumber = contents.identity.number;
  record.madeSeconds = contents.identity.seconds;
  record.madeNanoseconds = contents.identity.nanoseconds;
  record.creationDate = contents.creationDate;
  return std::string(reinterpret_cast<const char*>(&record), sizeof record) + texts;
}

OSErr readAlias(Handle alias, AliasContents* contents, Size* length) {
  OSErr error;
  const auto size = static_cast<std::uint64_t>(QRMemGetHandleSize(alias, &error));
  if (error) return error;
  if (size < sizeof(AliasRecord)) return paramErr;
  const auto& record = *reinterpret_cast<const AliasRecord*>(*alias);
  const std::uint64_t needed = std::uint64_t{sizeof record} + record.nameLength + record.volumeLength +
                               record.pathLength + record.relativePathLength;
  if (record.tag != aliasTag || record.version != aliasVersion || record.length != needed || needed > size)
    return paramErr;

  const char* text = *alias + sizeof record;
  const auto next = [&](std::uint16_t count) {
    text += count;
    return std::string(text - count, count);
  };
  contents->isFolder = record.flags & targetIsFolder;
  contents->isBound = record.flags & targetIsThatFile;
  contents->identity = {record.fileNumber, record.madeSeconds, record.madeNanoseconds};
  contents->creationDate = record.creationDate;
  contents->name = next(record.nameLength);
  contents->volume = next(record.volumeLength);
  contents->path = next(record.pathLength);
  contents->relativePath = next(record.relativePathLength);
  const std::string_view texts(*alias + sizeof record, needed - sizeof record);
  if (texts.find('\0') != std::string_view::npos || !contents->path.starts_with('/') ||
      contents->relativePath.starts_with('/') || !isPlainName(contents->name))
    return paramErr;
  if (length) *length = static_cast<Size>(needed);
  return noErr;
}
