/*
 * Turns folders into bundles and answers questions about them from the Info file, read once at
 * creation, and from the files in the folder, looked up at each request. MRBundleCreate,
 * MRBundleFind and the main bundle all build on createBundle. A bundle with a program path uses
 * that instead of the "executable" entry, and looks up functions in the running process. Code is
 * loaded at the first request for a function.
 */
#include "host/mirel/bundle.h"

#include <dlfcn.h>

#include <algorithm>
#include <filesystem>
#include <set>
#include <utility>
#include <vector>

#include "host/files.h"
#include "host/files/folder_names.h"
#include "host/files/host_root.h"
#include "host/files/items.h"
#include "host/lasting.h"
#include "host/mirel/bundles/bundle_files.h"
#include "host/mirel/bundles/info_file.h"
#include "host/mirel/fields.h"
#include "host/mirel/owned.h"
#include "host/mirel/strings/utf8.h"
#include "host/mirel/urls/file_url.h"
#include "host/mutex.h"
#include "host/text.h"

namespace fs = std::filesystem;

// The instance starts as raw zeroed memory, while Fields has C++ members with constructors and
// destructors. The class record therefore begins and ends them through its init and finalize
// procedures.
struct MRBundle : MRObject {
  struct Fields {
    fs::path folder;
    fs::path program;  // of the main bundle only
    Owned<MRDictionaryRef> info;
    std::once_flag loading;
    void* code = nullptr;
  } fields;
};

namespace {

constexpr MRRuntimeClass bundleClass = {
    .name = "MRBundle", .init = beginFields<MRBundle>, .finalize = endFields<MRBundle>};

MRBundle* createBundle(MRAllocatorRef allocator, const fs::path& folder) {
  auto* bundle = createInstance<MRBundle>(allocator, MRBundleGetTypeID());
  // Copying the path or reading Info may throw; until give() is called, this owner releases the
  // half-made bundle.
  Owned<MRBundleRef> made(bundle);
  if (!bundle) return nullptr;
  bundle->fields.folder = folder;
  bundle->fields.info.reset(readInfoFile(folder / "Info"));
  static_cast<void>(made.give());
  return bundle;
}

std::string infoValue(MRBundleRef bundle, MRStringRef key) {
  const auto* value = static_cast<MRStringRef>(MRDictionaryGetValue(bundle->fields.info, key));
  return utf8Of(value).value_or("");
}

OSType codeOf(MRBundleRef bundle, MRStringRef key, OSType other) {
  const auto* value = static_cast<MRStringRef>(MRDictionaryGetValue(bundle->fields.info, key));
  unsigned char text[5];
  // Only a text of exactly four Roman characters is a code; the first byte is its length. "APPL"
  // becomes 0x4150504C, first character on top.
  if (!value || !MRStringGetPString(value, text, sizeof text, encodingRoman) || text[0] != 4) return other;
  return OSType{text[1]} << 24 | OSType{text[2]} << 16 | OSType{text[3]} << 8 | text[4];
}

// Reads digits off the front; what is too large is limited.
std::uint32_t takeNumber(std::string_view& text, std::uint32_t limit) {
  std::uint32_t number = 0;
  for (; !text.empty() && text[0] >= '0' && text[0] <= '9'; text.remove_prefix(1)) {
    // Limiting after each digit keeps the number from overflowing however many digits follow. With
    // a limit of 99, "1234" goes 1, 12, 99, 99, and all four digits are consumed.
    number = std::min(number * 10 + static_cast<std::uint32_t>(text[0] - '0'), limit);
  }
  return number;
}

std::uint32_t takeNextNumber(std::string_view& text, std::uint32_t limit) {
  // A missing part counts as 0 and leaves the text alone, so in "1.2b3" the "b3" is still there
  // for the stage.
  if (!text.starts_with('.')) return 0;
  text.remove_prefix(1);
  return takeNumber(text, limit);
}

std::uint32_t stageOf(char letter) {
  switch (letter) {
    case 'd':
      return 0x20;
    case 'a':
      return 0x40;
    case 'b':
      return 0x60;
    default:
      return 0x80;
  }
}

MRURLRef urlOfFile(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(path, error) ? createFileUrl(nullptr, path, false) : nullptr;
}

fs::path executablePath(MRBundleRef bundle) {
  // The main bundle's program is taken as it is, while a name from Info gives an empty path unless
  // it is a regular file in the folder.
  return bundle->fields.program.empty() ? bundleFile(bundle, infoValue(bundle, MRLiteral("executable")))
                                        : bundle->fields.program;
}

MRBundleRef createProgramBundle(const fs::path& program) {
  MRBundle* bundle = createBundle(nullptr, program.parent_path());
  if (!bundle) throw std::bad_alloc();
  Owned<MRBundleRef> made(bundle);
  bundle->fields.program = program;
  return made.give();
}

MRBundleRef& mainBundle() {
  std::error_code error;
  // Should this throw, the variable stays uninitialized and the next call tries again.
  static MRBundleRef bundle = createProgramBundle(fs::read_symlink("/proc/self/exe", error));
  return bundle;
}

}  // namespace

void setMainProgram(const fs::path& program) {
  // The new bundle is made before the exchange, so a failure leaves the old one in place.
  MRRelease(std::exchange(mainBundle(), createProgramBundle(program)));
}

fs::path bundleFile(MRBundleRef bundle, const std::string& name) {
  std::error_code error;
  const fs::path path = bundle->fields.folder / name;
  return !name.empty() && fs::is_regular_file(path, error) ? path : fs::path();
}

std::string resourceFileName(MRBundleRef bundle) {
  return infoValue(bundle, MRLiteral("executable")) + ".rsrc";
}

MRTypeID MRBundleGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&bundleClass);
  return type;
}

MRBundleRef MRBundleCreate(MRAllocatorRef allocator, MRURLRef folder) {
  return withoutExceptions([&]() -> MRBundleRef {
    FSRef item;
    std::error_code error;
    if (!MRURLGetFSRef(folder, &item) || !fs::is_directory(itemPath(item).c_str(), error)) return nullptr;
    return createBundle(allocator, itemPath(item).c_str());
  });
}

MRBundleRef MRBundleFind(MRStringRef identifier) {
  return withoutExceptions([&]() -> MRBundleRef {
    static Mutex mutex;
    // The list keeps its reference to each bundle found, and callers get the pointer without one
    // of their own. A later search for the same identifier gives the same bundle.
    static Lasting<std::vector<MRBundleRef>> found GUARDED_BY(mutex);
    if (!identifier) return nullptr;
    const auto isIt = [&](MRBundleRef bundle) {
      return MREqual(MRDictionaryGetValue(bundle->fields.info, MRLiteral("identifier")), identifier);
    };
    // Held through the whole search, so that two threads cannot both add a bundle for one
    // identifier.
    const Lock lock(mutex);
    const auto known = std::find_if(found->begin(), found->end(), isIt);
    if (known != found->end()) return *known;
    const fs::path all = hostRoot() / "System/Library/Frameworks";
    // The set sorts the folders: when two have the same identifier, the lower path wins, whatever
    // order the directory lists them in.
    std::set<fs::path> folders;
    FolderNames names(all);
    while (const char* const name = names.next()) folders.insert(all / name);
    for (const fs::path& folder : folders) {
      Owned<MRBundleRef> bundle(createBundle(nullptr, folder));
      if (!bundle || !isIt(bundle)) continue;
      // Room is made while the owner still holds the bundle. If push_back had to allocate after
      // give(), a failure would leak it.
      found->reserve(found->size() + 1);
      found->push_back(bundle.give());
      return found->back();
    }
    return nullptr;
  });
}

MRBundleRef MRBundleGetMainBundle() {
  return withoutExceptions([&] { return mainBundle(); });
}

MRDictionaryRef MRBundleGetInfoDictionary(MRBundleRef bundle) {
  return bundle ? bundle->fields.info.get() : nullptr;
}

void MRBundleGetPackageInfo(MRBundleRef bundle, OSType* type, OSType* creator) {
  const OSType usual = bundle && !bundle->fields.program.empty() ? 'APPL' : 'BNDL';
  if (type) *type = bundle ? codeOf(bundle, MRLiteral("type"), usual) : usual;
  if (creator) *creator = bundle ? codeOf(bundle, MRLiteral("creator"), '\?\?\?\?') : '\?\?\?\?';
}

std::uint32_t MRBundleGetVersionNumber(MRBundleRef bundle) {
  return withoutExceptions([&]() -> std::uint32_t {
    if (!bundle) return 0;
    const std::string version = infoValue(bundle, MRLiteral("version"));
    if (version.empty()) return 0;
    std::string_view rest = version;
    const std::uint32_t major = takeNumber(rest, 99), minor = takeNextNumber(rest, 9),
                        fix = takeNextNumber(rest, 9);
    const std::uint32_t stage = stageOf(rest.empty() ? 'f' : rest[0]);
    if (!rest.empty()) rest.remove_prefix(1);
    // Major takes two decimal digits in the top byte, minor and fix four bits each, then come a
    // byte for the stage and one for the number after its letter. "1.2.3b4" gives 0x01236004.
    // "10.4.11" gives 0x10498000: the fix is limited to 9, and a text that ends there counts as
    // stage 'f'.
    return (major / 10 << 4 | major % 10) << 24 | minor << 20 | fix << 16 | stage << 8 |
           takeNumber(rest, 255);
  });
}

MRURLRef MRBundleCopyExecutableURL(MRBundleRef bundle) {
  return withoutExceptions(
      [&]() -> MRURLRef { return bundle ? urlOfFile(executablePath(bundle)) : nullptr; });
}

MRURLRef MRBundleCopyResourceURL(MRBundleRef bundle, MRStringRef name, MRStringRef extension) {
  return withoutExceptions([&]() -> MRURLRef {
    const std::optional<std::string> first = utf8Of(name), second = utf8Of(extension);
    if (!bundle || !first) return nullptr;
    return urlOfFile(bundleFile(bundle, second ? *first + "." + *second : *first));
  });
}

void* MRBundleGetFunction(MRBundleRef bundle, MRStringRef name) {
  return withoutExceptions([&]() -> void* {
    const std::optional<std::string> symbol = utf8Of(name);
    if (!bundle || !symbol) return nullptr;
    // Loading fills in fields of a bundle that clients hold as constant.
    auto& fields = const_cast<MRBundle*>(bundle)->fields;
    // Threads that ask at the same time wait for one load. If dlopen fails, code stays NULL and
    // later calls do not try again.
    std::call_once(fields.loading, [&] {
      const fs::path code = executablePath(bundle);
      if (!code.empty())
        fields.code = dlopen(fields.program.empty() ? code.c_str() : nullptr, RTLD_NOW | RTLD_LOCAL);
    });
    return fields.code ? dlsym(fields.code, symbol->c_str()) : nullptr;
  });
}
