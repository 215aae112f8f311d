/*
 * Turns the contents of an alias into one block of bytes and back. The block is a fixed head, then
 * entries for other programs, then four texts without separators. The writer stores the size of
 * the whole in the head, and the reader counts back from that size to find the texts, so it need
 * not understand the entries. Both sides must keep the texts in the same order: name, volume,
 * path, relative path.
 */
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

// What other programs look for behind the head of an alias: entries of their own, here with the path.
std::string entriesForOthers(const std::string& path) {
  // Counted from the start of the alias, so the 122 bytes of the head are followed by 28 zeros. A
  // path of 5 bytes makes 28 + 4 + 5 + 1 + 4 = 42 bytes here, where the 1 pads the path to an even
  // length.
  constexpr std::size_t start = 150;
  const struct {
    Big<std::uint16_t> type, size;
  } pathEntry{2, static_cast<std::uint16_t>(path.size())}, end{0xFFFF, 0};
  const auto bytesOf = [](const auto& entry) {
    return std::string(reinterpret_cast<const char*>(&entry), sizeof entry);
  };
  return std::string(start - sizeof(AliasRecord), '\0') + bytesOf(pathEntry) + path +
         std::string(path.size() % 2, '\0') + bytesOf(end);
}

}  // namespace

std::string aliasBytes(const AliasContents& contents) {
  const std::string entries = entriesForOthers(contents.path);
  const std::string texts = contents.name + contents.volume + contents.path + contents.relativePath;
  // The braces zero the reserved bytes too. replaceAlias compares aliases byte by byte, so equal
  // contents must give equal bytes.
  AliasRecord record{};
  record.tag = aliasTag;
  record.version = aliasVersion;
  record.flags = static_cast<std::uint16_t>((contents.isFolder ? targetIsFolder : 0) |
                                            (contents.isBound ? targetIsThatFile : 0));
  record.length = static_cast<std::uint32_t>(sizeof record + entries.size() + texts.size());
  record.nameLength = static_cast<std::uint16_t>(contents.name.size());
  record.volumeLength = static_cast<std::uint16_t>(contents.volume.size());
  record.pathLength = static_cast<std::uint16_t>(contents.path.size());
  record.relativePathLength = static_cast<std::uint16_t>(contents.relativePath.size());
  record.fileNumber = contents.identity.number;
  record.madeSeconds = contents.identity.seconds;
  record.madeNanoseconds = contents.identity.nanoseconds;
  record.creationDate = contents.creationDate;
  record.changedSeconds = contents.changedSeconds;
  record.dataMark = contents.dataMark;
  return std::string(reinterpret_cast<const char*>(&record), sizeof record) + entries + texts;
}

OSErr readAlias(Handle alias, AliasContents* contents, Size* length) {
  OSErr error;
  const auto size = static_cast<std::uint64_t>(QRMemGetHandleSize(alias, &error));
  if (error) return error;
  if (size < sizeof(AliasRecord)) return paramErr;
  const auto& record = *reinterpret_cast<const AliasRecord*>(*alias);
  const std::size_t textSize =
      std::size_t{record.nameLength} + record.volumeLength + record.pathLength + record.relativePathLength;
  // The handle may be longer than the alias, since other data can follow it, but the head and all
  // texts must fit into the stated length.
  if (record.tag != aliasTag || record.version != aliasVersion || record.length > size ||
      record.length < sizeof record + textSize)
    return paramErr;

  // With a length of 200 and 40 bytes of text, the texts start at byte 160.
  const std::string_view texts(*alias + record.length - textSize, textSize);
  const char* text = texts.data();
  const auto next = [&](std::uint16_t count) {
    text += count;
    return std::string(text - count, count);
  };
  contents->isFolder = record.flags & targetIsFolder;
  contents->isBound = record.flags & targetIsThatFile;
  contents->identity = {record.fileNumber, record.madeSeconds, record.madeNanoseconds};
  contents->creationDate = record.creationDate;
  contents->changedSeconds = record.changedSeconds;
  contents->dataMark = record.dataMark;
  contents->name = next(record.nameLength);
  contents->volume = next(record.volumeLength);
  contents->path = next(record.pathLength);
  contents->relativePath = next(record.relativePathLength);
  // A zero byte would cut a path short in system calls. The contents are already filled when this
  // check fails, so they count only after noErr.
  if (texts.find('\0') != std::string_view::npos || !contents->path.starts_with('/') ||
      contents->relativePath.starts_with('/') || !isPlainName(contents->name))
    return paramErr;
  if (length) *length = static_cast<Size>(record.length);
  return noErr;
}
