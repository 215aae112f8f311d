// Letters with accents as the parts that they consist of. Any thread may ask, also where there are no fonts.
#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

struct LetterPart {
  char32_t character;
  std::size_t first, end;  // the units that it comes from
};
// In the one order that equal letters have.
std::vector<LetterPart> partsOf(std::u16string_view text);
