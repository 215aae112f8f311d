#include "foundation/resource_file.h"

#include <mutex>
#include <optional>
#include <string_view>

#include "foundation/app_globals.h"
#include "foundation/movies_error.h"
#include "host/files.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/resources.h"
#include "host/system.h"

namespace {

struct LibraryResources {
  ResourceReader main, localized;
};

// Expects the bundle's resource `name`.rsrc; a file that is missing or damaged leaves the reader closed.
void openBundleFile(MRBundleRef bundle, MRStringRef name, ResourceReader* reader) {
  const Owned<MRURLRef> url(MRBundleCopyResourceURL(bundle, name, MRLiteral("rsrc")));
  FSRef file;
  if (url && MRURLGetFSRef(url, &file)) reader->open(file);
}

const LibraryResources& libraryResources() {
  static const LibraryResources* resources = [] {
    auto* files = new LibraryResources;
    MRBundleRef bundle = GetKinemoBundleRef();
    if (!bundle) return files;
    const auto executable = static_cast<MRStringRef>(
        MRDictionaryGetValue(MRBundleGetInfoDictionary(bundle), MRLiteral("executable")));
    if (!executable) return files;
    openBundleFile(bundle, executable, &files->main);
    openBundleFile(bundle, MRLiteral("Localized"), &files->localized);
    if (!files->main.isOpen()) std::swap(files->main, files->localized);
    return files;
  }();
  return *resources;
}

Handle handleWith(const std::optional<std::string_view>& bytes, OSErr* error) {
  OSErr result = resNotFound;
  Handle handle = nullptr;
  if (bytes) {
    result = QRMemPtrToHand(bytes->data(), &handle, static_cast<Size>(bytes->size())) == noErr ? noErr
                                                                                               : memFullErr;
  }
  if (error) *error = result;
  return handle;
}

std::optional<std::string_view> find(OSType type, std::int16_t id) {
  const LibraryResources& files = libraryResources();
  if (files.localized.isOpen()) {
    if (auto bytes = files.localized.get(type, id)) return bytes;
  }
  if (files.main.isOpen()) return files.main.get(type, id);
  return std::nullopt;
}

}  // namespace

MRBundleRef GetKinemoBundleRef() {
  static const MRBundleRef bundle = []() -> MRBundleRef {
    if (MRBundleRef found = MRBundleFind(MRLiteral("velmar.Kinemo"))) {
      MRRetain(found);
      return found;
    }
    const Owned<MRURLRef> url(MRURLCreateWithFileSystemPath(
        nullptr, MRLiteral("/System/Library/Frameworks/Kinemo.framework"), kMRURLPOSIXPathStyle, false));
    MRBundleRef made = url ? MRBundleCreate(nullptr, url) : nullptr;
    if (!made) SystemLog(3, "Kinemo was unable to locate the velmar.Kinemo bundle.");
    return made;
  }();
  return bundle;
}

void InitDorvikResFile() { libraryResources(); }

Handle KMGetDorvikResource_priv(OSType type, std::int16_t id, std::int32_t, OSErr* error) {
  return handleWith(find(type, id), error);
}

Handle KMGetDorvikIndResource_priv(OSType type, std::int16_t index, std::int32_t, OSErr* error) {
  const LibraryResources& files = libraryResources();
  std::optional<std::string_view> bytes;
  if (files.main.isOpen()) {
    std::int32_t rest = index;
    if (files.localized.isOpen()) {
      bytes = files.localized.getIndexed(type, rest);
      rest -= files.localized.count(type);
    }
    if (!bytes) bytes = files.main.getIndexed(type, rest);
  }
  return handleWith(bytes, error);
}

std::int16_t KMCountDorvikResources_priv(OSType type, std::int32_t, OSErr* error) {
  const LibraryResources& files = libraryResources();
  std::int32_t count = 0;
  if (files.localized.isOpen()) count += files.localized.count(type);
  if (files.main.isOpen()) count += files.main.count(type);
  if (error) *error = count == 0 ? resNotFound : noErr;
  return static_cast<std::int16_t>(count);
}

OSErr KMGetDorvikIndString_priv(std::int16_t id, std::int16_t index, std::int32_t, Str255 text) {
  if (!text) return paramErr;
  text[0] = 0;
  const auto list = find('STR#', id);
  if (!list) return resNotFound;
  std::string_view rest = *list;
  if (rest.size() < 2) return paramErr;
  const std::int16_t count = *reinterpret_cast<const Big<std::int16_t>*>(rest.data());
  if (index < 1 || index > count) return paramErr;
  rest.remove_prefix(2);
  // The count may promise more strings than there are bytes for.
  for (std::int16_t i = 1; !rest.empty(); ++i) {
    const std::size_t size = 1 + static_cast<unsigned char>(rest[0]);
    if (size > rest.size()) break;
    if (i == index) {
      rest.copy(reinterpret_cast<char*>(text), size);
      return noErr;
    }
    rest.remove_prefix(size);
  }
  return paramErr;
}

OSErr StartUsingDorvikResFile_priv(std::int16_t* reference) {
  if (!reference) return paramErr;
  INIT_KinemoLib();
  OSErr error = resFNotFound;
  *reference = -1;
  if (MRBundleRef bundle = GetKinemoBundleRef()) {
    *reference = MRBundleOpenResourceFiles(bundle);
    error = ResourceError();
  }
  RSetMoviesError_priv(error);
  return error;
}

void StopUsingDorvikResFile_priv(std::int16_t reference) {
  if (MRBundleRef bundle = GetKinemoBundleRef()) MRBundleCloseResourceFiles(bundle, reference);
}
