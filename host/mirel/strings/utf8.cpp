/*
 * Turns strings into UTF-8 held by std::string and back, giving nothing or NULL when the text does
 * not convert whole or is longer than an MRIndex can count.
 */
#include "host/mirel/strings/utf8.h"

#include <climits>

#include "host/mirel/string.h"
#include "host/text.h"

std::optional<std::string> utf8Of(MRStringRef string) {
  if (!string) return std::nullopt;
  const MRRange all{0, MRStringGetLength(string)};
  MRIndex size = 0;
  // The first pass counts the bytes and finds units without a UTF-8 form; the second fills a
  // string of that size.
  if (MRStringGetBytes(string, all, encodingUTF8, 0, false, nullptr, 0, &size) != all.length)
    return std::nullopt;
  std::string text(static_cast<std::size_t>(size), '\0');
  MRStringGetBytes(string, all, encodingUTF8, 0, false, text.data(), size, &size);
  return text;
}

MRStringRef createString(MRAllocatorRef allocator, std::string_view utf8) {
  if (utf8.size() > INT_MAX) return nullptr;
  return MRStringCreateWithBytes(allocator, utf8.data(), static_cast<MRIndex>(utf8.size()), encodingUTF8,
                                 false);
}
