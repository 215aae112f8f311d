/*
 * Orders names by their letters without accents and case, and digits within them by the number
 * they form. Both names are first reduced to plain letters and then walked side by side up to the
 * first difference. Only if there is none do the full names decide.
 */
#include "host/mirel/strings/name_order.h"

#include <string>
#include <string_view>

#include "host/grevel/fonts/letter_parts.h"
#include "host/mirel/strings/text.h"

namespace {

bool isDigit(char16_t c) { return c >= '0' && c <= '9'; }

// Takes the digits at the beginning away, and answers them without zeros in front.
std::u16string_view takeNumber(std::u16string_view& text) {
  // If only zeros are left, the search finds nothing and the size stands in: "007" gives "7", and
  // "000" gives an empty number.
  const std::size_t zeros = std::min(text.find_first_not_of(u'0'), text.size());
  std::size_t end = zeros;
  while (end < text.size() && isDigit(text[end])) ++end;
  const std::u16string_view number = text.substr(zeros, end - zeros);
  text.remove_prefix(end);
  return number;
}

// Letters without their accents.
std::u16string plainLetters(MRStringRef name) {
  std::u16string plain;
  for (const LetterPart& part : partsOf(name->view())) {
    // Characters beyond 16 bits all become 0xFFFF, so they come last and are equal here.
    const char16_t unit = part.character < 0x10000 ? static_cast<char16_t>(part.character) : 0xFFFF;
    // Leaves out the combining accents from 0x300 to 0x36F.
    if (unit < 0x300 || unit >= 0x370) plain += smallLetter(unit);
  }
  return plain;
}

}  // namespace

int compareNames(MRStringRef a, MRStringRef b) {
  const std::u16string plainA = plainLetters(a), plainB = plainLetters(b);
  std::u16string_view restA = plainA, restB = plainB;
  while (!restA.empty() && !restB.empty()) {
    if (isDigit(restA[0]) && isDigit(restB[0])) {
      const std::u16string_view numberA = takeNumber(restA), numberB = takeNumber(restB);
      // Without zeros in front the longer number is the greater one, so no number is too long to
      // compare.
      if (numberA.size() != numberB.size()) return numberA.size() < numberB.size() ? -1 : 1;
      if (const int order = numberA.compare(numberB)) return order;
    } else if (restA[0] != restB[0]) {
      return restA[0] < restB[0] ? -1 : 1;
    } else {
      restA.remove_prefix(1);
      restB.remove_prefix(1);
    }
  }
  if (restA.empty() != restB.empty()) return restA.empty() ? -1 : 1;
  return MRStringCompare(a, b, kMRCompareCaseInsensitive);
}
