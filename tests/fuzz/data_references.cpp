// Where a film says that its data lies: an alias, or the text of a URL when the last byte is odd. Nothing is fetched.
#include "kinemo/data_references.h"

#include <cstdlib>
#include <string>

#include "host/aliases.h"
#include "host/memory.h"
#include "kinemo/kinemo.h"

namespace {

void ask(Handle dataRef, OSType type) {
  OwnedHandle name, path, folder, other;
  OSType folderType = 0;
  KMGetDataReferenceTargetName(dataRef, type, name.out());
  for (const std::int32_t style : {posixPathStyle, colonPathStyle, windowsPathStyle}) {
    KMGetDataReferenceFullPath(dataRef, type, style, path.out());
    // Each style starts with an empty handle, and the path of the one before is freed.
    path.reset();
  }
  // The way back: from the folder that was found, a reference to a file of 4 letters in it is
  // made.
  if (KMGetDataReferenceDirectoryDataReference(dataRef, type, 0, folder.out(), &folderType) == noErr)
    KMNewDataReferenceWithDirectory(folder, folderType, "film", 4, 0, other.out(), nullptr);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) { return EnterMovies(); }

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  OwnedHandle dataRef, again;
  OSType type = 'alis';
  // The last byte only chooses the kind, so it is left out of the alias or text.
  const auto length = static_cast<std::uint32_t>(size - 1);
  const auto* const bytes = reinterpret_cast<const char*>(data);
  if (data[length] % 2 == 0) {
    QRMemPtrToHand(data, dataRef.out(), static_cast<Size>(length));
    FSSpec file;
    bool changed = false;
    // The result is ignored, so that aliases that lead nowhere are asked about too.
    ResolveAlias(nullptr, dataRef, &file, &changed);
    ask(dataRef, type);
    return 0;
  }
  if (KMNewDataReferenceFromURL(bytes, length, 0, dataRef.out(), &type) == noErr) {
    ask(dataRef, type);
    // The same text serves a second time, as a path relative to the reference just made from it.
    KMNewDataReferenceFromRelativePath(dataRef, type, bytes, length, posixPathStyle, 0, again.out(), nullptr);
  }
  return 0;
}
