/*
 * Prints what a data handler tells of a file: name, folder, type, size and the handler itself,
 * then the atoms at its start. The handler is opened anew for this, and opening it and learning
 * the size must succeed. The calls after that go unchecked, so a missing type shows as "not set".
 * Small helpers turn handles and codes of four characters into strings, and the atoms are read
 * through the same handler.
 */
#include <host/aliases.h>
#include <host/memory.h>
#include <kinemo/calls/data_handler.h>
#include <kinemo/kinemo.h>

#include <cctype>
#include <cinttypes>
#include <cstdio>

#include "movie.h"

namespace {

std::string textOf(Handle handle) {
  return handle ? std::string(*handle, static_cast<std::size_t>(KMGetHandleSize(handle, nullptr))) : "";
}

// Takes the highest byte first, so 0x6D6F6F76 becomes "moov".
std::string codeOf(OSType code) {
  std::string text;
  for (int shift = 24; shift >= 0; shift -= 8) text += static_cast<char>(code >> shift & 0xFF);
  return text;
}

std::string nameOf(ComponentInstance handler) {
  const OwnedHandle name(KMNewHandle(0, nullptr));
  ComponentDescription description;
  GetComponentInfo(handler, &description, name);
  const std::string text = textOf(name);
  // The name is a Pascal string, whose first byte is its length and is dropped here.
  return text.empty() ? codeOf(description.subtype) : text.substr(1);
}

std::string folderOf(ComponentInstance handler) {
  OwnedHandle folder, path;
  OSType type = 0;
  if (KMGetDataHandlerDirectoryDataReference(handler, 0, folder.out(), &type) == noErr)
    KMGetDataReferenceFullPath(folder, type, posixPathStyle, path.out());
  return textOf(path);
}

// Movies and many other media files consist of atoms: a size, a type of four characters, and data.
void printAtoms(ComponentInstance handler, std::int64_t fileSize) {
  constexpr int most = 8;
  struct {
    Big<std::uint32_t> size;
    Big<OSType> type;
    Big<std::int64_t> largeSize;
  } header;
  std::int64_t offset = 0;
  for (int i = 0; i < most && offset + 8 <= fileSize; ++i) {
    // Fewer than 16 bytes may be left at the end, and an atom can be as short as 8.
    const Size count = fileSize - offset < 16 ? 8 : 16;
    if (DataHScheduleData64(handler, &header, &offset, count, 0, nullptr, nullptr) != noErr) return;
    std::int64_t size = header.size;
    if (size == 0) size = fileSize - offset;  // up to the end
    // A size of 1 says that the real one follows the type in 64 bits. If those were not read, the
    // size stays 1 and the check below ends the list.
    if (size == 1 && count == 16) size = header.largeSize;
    const std::string type = codeOf(header.type);
    const bool isText = std::isprint(static_cast<unsigned char>(type[0])) &&
                        std::isprint(static_cast<unsigned char>(type[1]));
    const bool isCutOff = size > fileSize - offset;
    // A size below 8 would not even cover the header. A first atom that is longer than the file
    // means that this is no file of atoms.
    if (size < 8 || !isText || (isCutOff && i == 0)) return;
    std::printf("  %s  %" PRId64 " bytes at %" PRId64 "%s\n", type.c_str(), size, offset,
                isCutOff ? ", but the file ends before" : "");
    offset += size;
  }
}

}  // namespace

OSErr describe(const easy::File& file) {
  OwnedHandle name;
  OwnedInstance handler;
  OSErr error = OpenADataHandler(file.dataRef, file.type, nullptr, 0, nullptr, dataRefCanRead, handler.out());
  std::int64_t size = 0;
  if (error == noErr) error = static_cast<OSErr>(DataHGetFileSize64(handler, &size));
  if (error != noErr) return error;
  OSType fileType = 0;
  DataHGetHaldenOSFileType(handler, &fileType);
  KMGetDataHandlerTargetName(handler, name.out());
  std::printf("name     %s\n", textOf(name).c_str());
  std::printf("folder   %s\n", folderOf(handler).c_str());
  std::printf("type     %s\n", fileType ? codeOf(fileType).c_str() : "not set");
  std::printf("size     %" PRId64 " bytes\n", size);
  std::printf("handler  %s\n", nameOf(handler).c_str());
  printAtoms(handler, size);
  return noErr;
}
