// URLs and the host's file references.
#include "host/errors.h"
#include "host/files.h"
#include "host/mirel/urls/file_url.h"

bool MRURLGetFSRef(MRURLRef url, FSRef* out) {
  return withoutExceptions([&]() -> bool {
    const std::optional<std::string> path = pathOfFileUrl(url);
    // c_str() loses nothing here, because pathOfFileUrl refuses paths with a zero byte in them.
    return path && out && FSPathMakeRef(path->c_str(), out, nullptr) == noErr;
  });
}

MRURLRef MRURLCreateFromFSRef(MRAllocatorRef allocator, const FSRef* item) {
  return withoutExceptions([&]() -> MRURLRef {
    if (!item) return nullptr;
    std::string path(512, '\0');
    OSErr error;
    // Doubles the buffer from 512 to 1024 and on until the path fits; another error ends the loop.
    while ((error = FSRefMakePath(item, path.data(), path.size())) == errNameTooLong)
      path.resize(path.size() * 2);
    if (error != noErr) return nullptr;
    path.resize(path.find('\0'));
    FSRef same;
    bool isFolder = false;
    // Asked only for isFolder, which decides on the closing "/" of the URL.
    FSPathMakeRef(path.c_str(), &same, &isFolder);
    return createFileUrl(allocator, path, isFolder);
  });
}
