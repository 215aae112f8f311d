/*
 * Gives a file new contents through a Replacement, which is told to take the file's place only
 * after all bytes were written without error.
 */
#include "host/files.h"
#include "host/files/replaced_path.h"
#include "host/files/replacement.h"

OSErr FSReplaceData(const FSSpec* file, const void* bytes, Size size, bool ownerOnly) {
  return withoutExceptions([&] {
    char path[4096];
    OSErr error = FSSpecToNativePathName(file, path, sizeof path);
    if (error != noErr) return error;
    std::string target = path;
    // With `ownerOnly` the path is used as it stands, even if it is a link.
    if (!ownerOnly) error = replacedPath(path, &target);
    if (error == fnfErr) error = noErr;  // it is a new one
    Replacement replacement(ownerOnly);
    if (error == noErr) error = replacement.begin(target, ownerOnly);
    if (error == noErr)
      error = replacement.write({static_cast<const char*>(bytes), static_cast<std::size_t>(size)});
    return error == noErr ? replacement.takePlace() : error;
  });
}
