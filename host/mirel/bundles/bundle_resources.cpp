// A bundle's resource files in the calling thread's chain.
#include <algorithm>
#include <vector>

#include "host/files.h"
#include "host/mirel/bundles/bundle_files.h"
#include "host/resources.h"
#include "host/resources/thread_files.h"
#include "host/thread_owned.h"

namespace {

// The main file below each localized one. Open resource files belong to their thread.
struct Pair {
  std::int16_t localized, main;
};
constinit thread_local ThreadOwned<std::vector<Pair>> ownPairs;

std::int16_t openFile(MRBundleRef bundle, const std::string& name) {
  const std::filesystem::path path = bundleFile(bundle, name);
  FSRef file;
  if (path.empty() || FSPathMakeRef(path.c_str(), &file, nullptr) != noErr) return -1;
  return FSOpenResFile(&file, openForReading);
}

}  // namespace

std::int16_t MRBundleOpenResourceFiles(MRBundleRef bundle) {
  std::int16_t main = -1, localized = -1;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    if (!bundle) return resFNotFound;
    // Reserved before a file is opened, so that push_back below cannot fail and leave two open
    // files without their pair.
    ownPairs.get().reserve(ownPairs.get().size() + 1);
    // The main file is opened first so that the localized one lies above it in the chain.
    main = openFile(bundle, resourceFileName(bundle));
    localized = openFile(bundle, "Localized.rsrc");
    if (localized != -1 && main != -1) ownPairs.get().push_back({localized, main});
    return localized == -1 && main == -1 ? resFNotFound : noErr;
  });
  if (error != noErr) {
    // Looking for the localized file may throw when the main one is already open; it must not stay
    // open behind an answer of -1.
    if (main != -1) CloseResFile(main);
    threadResources().error = error;
    return -1;
  }
  // The caller gets one reference for both files, and closing finds the main one through the pair.
  return localized == -1 ? main : localized;
}

void MRBundleCloseResourceFiles(MRBundleRef, std::int16_t reference) {
  if (reference == -1) return;
  CloseResFile(reference);
  std::vector<Pair>& pairs = ownPairs.get();
  const auto pair =
      std::find_if(pairs.begin(), pairs.end(), [&](const Pair& p) { return p.localized == reference; });
  // A main file opened alone has no pair and is closed already.
  if (pair == pairs.end()) return;
  CloseResFile(pair->main);
  pairs.erase(pair);
}
