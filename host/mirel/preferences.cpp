/*
 * Answers a request for one preference. The key VelmarLanguages is worked out from the environment
 * and ignores the application; other keys are looked up in a file in the user's preferences folder
 * that is named after the application or, without one, after the running program. The file is read
 * anew on each such request, and the caller owns the result.
 */
#include "host/mirel/preferences.h"

#include <algorithm>
#include <cstdlib>

#include "host/files.h"
#include "host/files/items.h"
#include "host/mirel/array.h"
#include "host/mirel/bundle.h"
#include "host/mirel/bundles/info_file.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/mirel/strings/utf8.h"
#include "host/mirel/urls/url_path.h"

namespace {

// The value of the first of the variables that has one. LANGUAGE is a list, the others name one locale.
std::string languagesOfEnvironment() {
  for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    if (const char* value = std::getenv(variable); value && *value) return value;
  }
  return "C";
}

MRArrayRef copyLanguages() {
  const Owned<MRMutableArrayRef> languages(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  if (!languages) return nullptr;
  const std::string list = languagesOfEnvironment();
  // For "de_DE.UTF-8:C" the first round cuts at 11 and drops 12 characters with the colon, giving
  // "de_DE"; the second finds no colon, takes the rest and gives "en". The min keeps remove_prefix
  // within the text at the last name.
  for (std::string_view rest = list; !rest.empty();) {
    const std::size_t end = std::min(rest.find(':'), rest.size());
    std::string_view name = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    name = name.substr(0, name.find_first_of(".@"));
    if (name.empty()) continue;
    if (name == "C" || name == "POSIX") name = "en";
    if (const Owned<MRStringRef> language(createString(nullptr, name)); language) {
      MRArrayAppendValue(languages, language);
    }
  }
  return MRArrayCreateCopy(nullptr, languages);
}

MRStringRef copyProgramName() {
  const Owned<MRURLRef> program(MRBundleCopyExecutableURL(MRBundleGetMainBundle()));
  return MRURLCopyLastPathComponent(program);
}

}  // namespace

MRTypeRef MRCopyPreference(MRStringRef key, MRStringRef application) {
  return withoutExceptions([&]() -> MRTypeRef {
    if (!key) return nullptr;
    if (MREqual(key, MRLiteral("VelmarLanguages"))) return copyLanguages();
    // Both branches yield a hold that `name` lets go of, hence the retain on the caller's string.
    const Owned<MRStringRef> name(application ? MRRetain(application) : copyProgramName());
    FSRef folder;
    const std::optional<std::string> file = utf8Of(name);
    if (!file || FSFindFolder(userDomain, 'pref', false, &folder) != noErr) return nullptr;
    const Owned<MRDictionaryRef> settings(
        readInfoFile(std::filesystem::path(itemPath(folder).c_str()) / exchangeColons(*file)));
    // The dictionary owns the value and goes at the end of this scope, so the value needs a hold
    // of its own.
    return MRRetain(MRDictionaryGetValue(settings, key));
  });
}
