/*
 * Takes a UTF-16 text apart into letters and accents, each with the range of units it came from,
 * and sorts the accents after a letter by combining class. Without the font libraries each unit
 * simply becomes one part.
 */
#include "host/grevel/fonts/letter_parts.h"

#ifdef HALDEN_HAS_FONTS
#include <hb.h>

#include <algorithm>

std::vector<LetterPart> partsOf(std::u16string_view text) {
  hb_unicode_funcs_t* const unicode = hb_unicode_funcs_get_default();
  std::vector<LetterPart> parts;
  for (std::size_t first = 0, end = 0; first < text.size(); first = end) {
    hb_codepoint_t letter = text[end++], accent = 0;
    if (letter >= 0xD800 && letter < 0xDC00 && end < text.size())
      letter = 0x10000 + ((letter - 0xD800) << 10) + (text[end++] - 0xDC00u);
    const auto begin = static_cast<std::ptrdiff_t>(parts.size());
    // Each step splits off the last accent, so inserting at `begin` restores the order: U+1EA5
    // gives U+0301, then U+00E2 gives U+0302, and the bare a comes first.
    while (hb_unicode_decompose(unicode, letter, &letter, &accent)) {
      if (accent) parts.insert(parts.begin() + begin, {accent, first, end});
    }
    parts.insert(parts.begin() + begin, {letter, first, end});
  }
  // Accents above and below a letter may have been typed in any order.
  const auto kind = [&](const LetterPart& part) {
    return hb_unicode_combining_class(unicode, part.character);
  };
  for (auto part = parts.begin(); part != parts.end();) {
    const auto isLetter = [&](const LetterPart& each) { return kind(each) == 0; };
    const auto accents = std::find_if_not(part, parts.end(), isLetter);
    part = std::find_if(accents, parts.end(), isLetter);
    // Stable, since accents of the same class must keep the order they were typed in.
    std::stable_sort(accents, part, [&](const auto& a, const auto& b) { return kind(a) < kind(b); });
  }
  return parts;
}

#else

std::vector<LetterPart> partsOf(std::u16string_view text) {
  std::vector<LetterPart> parts;
  for (std::size_t i = 0; i < text.size(); ++i) parts.push_back({text[i], i, i + 1});
  return parts;
}
#endif
