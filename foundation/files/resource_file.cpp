/*
 * Serves the library's own resources from up to two .rsrc files in its bundle, main and localized.
 * The first call that needs them opens them and publishes the pair, which later calls read without
 * a lock. Lookups by ID ask localized first and main second; counting and indexing run through
 * both as one sequence in the same order. StartUsingDorvikResFile_priv and its counterpart take
 * another path: they open the bundle's resource files through MRBundleOpenResourceFiles, for code
 * that needs a reference number.
 */
#include "foundation/resource_file.h"

#include <atomic>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "foundation/app_globals.h"
#include "foundation/movies_error.h"
#include "host/files.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/mutex.h"
#include "host/resources.h"
#include "host/system.h"

namespace {

// In the pair that is published, main is open and localized may not be.
struct LibraryResources {
  ResourceReader main, localized;
};

// Expects the bundle's resource `name`.rsrc; a file that is missing or damaged leaves the reader closed.
void openBundleFile(MRBundleRef bundle, MRStringRef name, ResourceReader* reader) {
  const Owned<MRURLRef> url(MRBundleCopyResourceURL(bundle, name, MRLiteral("rsrc")));
  FSRef file;
  if (url && MRURLGetFSRef(url, &file)) reader->open(file);
}

void openAll(LibraryResources* files) {
  const MRBundleRef bundle = GetKinemoBundleRef();
  const auto executable = static_cast<MRStringRef>(
      bundle ? MRDictionaryGetValue(MRBundleGetInfoDictionary(bundle), MRLiteral("executable")) : nullptr);
  // The main file is named after the bundle's executable; without that name Localized is not tried
  // either.
  if (!executable) return;
  openBundleFile(bundle, executable, &files->main);
  openBundleFile(bundle, MRLiteral("Localized"), &files->localized);
  // When Localized alone could be opened it becomes main, so one test of main tells whether there
  // is any file.
  if (!files->main.isOpen()) std::swap(files->main, files->localized);
}

// As long as there are none, memory may have been too short for them, and the next call tries again.
const LibraryResources& libraryResources() {
  static Mutex lock;
  static std::atomic<const LibraryResources*> opened;
  static Lasting<LibraryResources> none;
  // Once set, the pointer is neither changed nor freed, so this read needs no lock.
  if (const LibraryResources* const files = opened) return *files;
  const Lock hold(lock);
  // Another thread may have opened the files while this one waited.
  if (const LibraryResources* const files = opened) return *files;
  auto files = std::make_unique<LibraryResources>();
  openAll(files.get());
  if (!files->main.isOpen()) return *none;
  return *(opened = files.release());
}

// No bytes give null and resNotFound; any failure to make the handle gives memFullErr. An empty
// view still counts as found.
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

// Looks by identifier first, then at the system path, and keeps what it finds, so callers must not
// release it. While nothing is found each call looks again, but the failure is logged only once.
MRBundleRef GetKinemoBundleRef() {
  static Mutex lock;
  static MRBundleRef bundle GUARDED_BY(lock) = nullptr;
  const Lock hold(lock);
  if (bundle) return bundle;
  if (const MRBundleRef found = MRBundleFind(MRLiteral("velmar.Kinemo"))) return bundle = MRRetain(found);
  const Owned<MRURLRef> url(MRURLCreateWithFileSystemPath(
      nullptr, MRLiteral("/System/Library/Frameworks/Kinemo.framework"), kMRURLPOSIXPathStyle, false));
  if (url) bundle = MRBundleCreate(nullptr, url);
  static bool isTold GUARDED_BY(lock) = false;
  if (!bundle && !std::exchange(isTold, true))
    SystemLog(3, "Kinemo was unable to locate the velmar.Kinemo bundle.");
  return bundle;
}

void InitDorvikResFile() { libraryResources(); }

Handle KMGetDorvikResource_priv(OSType type, std::int16_t id, std::int32_t, OSErr* error) {
  return handleWith(find(type, id), error);
}

// With 3 localized resources of the type, index 5 misses there and asks main for 2. A resource in
// both files is met twice, just as KMCountDorvikResources_priv counts it twice.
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
  // A big-endian count, then strings of a length byte and that many characters. For 00 02 03 'abc'
  // 01 'd', index 2 skips the 4 bytes after the count and copies the 2 bytes 01 'd'.
  std::string_view rest = *list;
  if (rest.size() < 2) return paramErr;
  const std::int16_t count = *reinterpret_cast<const Big<std::int16_t>*>(rest.data());
  if (index < 1 || index > count) return paramErr;
  rest.remove_prefix(2);
  // The count may promise more strings than there are bytes for.
  for (std::int16_t i = 1; !rest.empty(); ++i) {
    // The cast keeps lengths over 127 positive where char is signed; at most 256 bytes result,
    // which Str255 holds.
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
    // ResourceError tells of the latest resource call, so no other may come between.
    error = ResourceError();
  }
  return recorded(error);
}

void StopUsingDorvikResFile_priv(std::int16_t reference) {
  if (MRBundleRef bundle = GetKinemoBundleRef()) MRBundleCloseResourceFiles(bundle, reference);
}
