#include "host/mirel/bundles/info_file.h"

#include <fstream>
#include <string>

#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/mirel/strings/utf8.h"

namespace {

std::string_view trimmed(std::string_view text) {
  constexpr std::string_view blanks = " \t\r";
  const std::size_t begin = text.find_first_not_of(blanks);
  if (begin == text.npos) return {};
  return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

}  // namespace

MRDictionaryRef readInfoFile(const std::filesystem::path& file) {
  Owned<MRMutableDictionaryRef> info(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  std::ifstream stream(file);
  for (std::string line; info && std::getline(stream, line);) {
    const std::size_t equals = line.find('=');
    if (equals == line.npos) continue;
    const Owned<MRStringRef> key(createString(nullptr, trimmed(std::string_view(line).substr(0, equals))));
    const Owned<MRStringRef> value(createString(nullptr, trimmed(std::string_view(line).substr(equals + 1))));
    if (key && value) MRDictionaryAddValue(info, key, value);
  }
  return info.give();
}
