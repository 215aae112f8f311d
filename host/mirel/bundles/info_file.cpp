/*
 * Reads a text file line by line into a dictionary of strings. Lines without an equals sign or
 * with unreadable text are skipped, while a shortage of memory throws.
 */
#include "host/mirel/bundles/info_file.h"

#include <fstream>
#include <new>
#include <string>

#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/mirel/strings/utf8.h"
#include "host/text.h"
#include "host/text/encodings.h"

namespace {

std::string_view trimmed(std::string_view text) {
  // getline leaves the carriage return of a CR LF line end, so it counts as a blank.
  constexpr std::string_view blanks = " \t\r";
  const std::size_t begin = text.find_first_not_of(blanks);
  if (begin == text.npos) return {};
  return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

// NULL when it is no UTF-8.
MRStringRef textOf(std::string_view text) {
  const MRStringRef made = createString(nullptr, text);
  // A missing string may mean bad text or short memory. Decoding again without output tells them
  // apart.
  const auto isReadable = [&] {
    return decodeText(encodingUTF8, text.data(), text.size(), nullptr, 0).end == Conversion::finished;
  };
  if (!made && isReadable()) throw std::bad_alloc();
  return made;
}

}  // namespace

MRDictionaryRef readInfoFile(const std::filesystem::path& file) {
  Owned<MRMutableDictionaryRef> info(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  std::ifstream stream(file);
  for (std::string line; info && std::getline(stream, line);) {
    // The first equals sign divides: "a = b = c" has the key "a" and the value "b = c".
    const std::size_t equals = line.find('=');
    if (equals == line.npos) continue;
    const Owned<MRStringRef> key(textOf(trimmed(std::string_view(line).substr(0, equals))));
    const Owned<MRStringRef> value(textOf(trimmed(std::string_view(line).substr(equals + 1))));
    if (!key || !value) continue;
    MRDictionaryAddValue(info, key, value);
    // Adding reports no failure, so the key is looked up. For a repeated key this finds the
    // earlier value.
    if (!MRDictionaryGetValue(info, key)) throw std::bad_alloc();
  }
  if (!info) throw std::bad_alloc();
  return info.give();
}
