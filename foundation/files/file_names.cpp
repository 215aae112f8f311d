#include "foundation/file_names.h"

#include <algorithm>
#include <cstring>

#include "host/errors.h"
#include "host/text.h"

const OSType gKMGenericFileTypes[6] = {'TEXT', 'DATA', 'BINA', 'BIN ', 'bin ', '????'};

bool KMIsGenericFileType(OSType type) {
  return std::find(std::begin(gKMGenericFileTypes), std::end(gKMGenericFileTypes), type) !=
         std::end(gKMGenericFileTypes);
}

OSErr KMGetFileNameExtensionMRString(MRStringRef name, OSType fileType, OSType* extension) {
  if (!extension) return noErr;
  *extension = 0;
  if (!name || (fileType && !KMIsGenericFileType(fileType))) return noErr;
  const MRRange place = KMParseFileNameExtensionMRString(name);
  *extension = KMExtractFileNameExtensionMRStringRange(name, place.location, place.length);
  return noErr;
}

OSType KMExtractFileNameExtensionMRStringRange(MRStringRef name, MRIndex location, MRIndex length) {
  if (length < 1 || length > 5) return 0;
  char code[4] = {' ', ' ', ' ', ' '};
  MRStringGetBytes(name, {location + 1, length - 1}, encodingASCII, '?', false, code, sizeof code, nullptr);
  OSTypeUpcase(code);
  return *reinterpret_cast<const Big<OSType>*>(code);
}

MRRange KMParseFileNameExtensionMRString(MRStringRef name) {
  const MRIndex length = MRStringGetLength(name);
  MRRange dot;
  if (!MRStringFind(name, MRLiteral("."), {0, length}, kMRCompareBackwards, &dot)) return {length, 0};
  return {dot.location, length - dot.location};
}

MRRange KMUpdateFileNameExtensionMRString(MRMutableStringRef name, MRIndex location, MRIndex length,
                                          OSType extension, MRIndex limit, bool* changed) {
  if (location == -1) {
    location = MRStringGetLength(name);
    length = 0;
  }
  const Owned<MRMutableStringRef> text(MRStringCreateMutable(nullptr, 0));
  if (extension) {
    char code[] = {'.', 0, 0, 0, 0, 0};
    const Big<OSType> bytes = extension;
    std::memcpy(code + 1, &bytes, sizeof bytes);
    MRStringAppendCString(text, code, encodingRoman);
    MRStringTrimWhitespace(text);
  }
  const MRIndex newLength = MRStringGetLength(text);
  const bool fits = std::int64_t{location} + newLength <= limit;
  if (fits) MRStringReplace(name, {location, length}, text);
  if (changed) *changed = fits;
  return {location, fits ? newLength : length};
}

void OSTypeUpcase(char* code) {
  for (int i = 0; i < 4; ++i) {
    if (code[i] >= 'a' && code[i] <= 'z') code[i] = static_cast<char>(code[i] - 'a' + 'A');
  }
}

void OSTypeDowncase(char* code) {
  for (int i = 0; i < 4; ++i) {
    if (code[i] >= 'A' && code[i] <= 'Z') code[i] = static_cast<char>(code[i] - 'A' + 'a');
  }
}

bool KMMRURLHasFileSchemeTag(MRURLRef url) {
  const Owned<MRStringRef> scheme(url ? MRURLCopyScheme(url) : nullptr);
  return scheme && MRStringCompare(scheme, MRLiteral("file"), 0) == 0;
}
