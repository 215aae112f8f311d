/*
 * Finds text even where one side writes an accented letter as a single character and the other as
 * a letter with separate accents. Both are taken apart into parts that remember their units; the
 * parts are compared, and the match is turned back into a range of units. Text with nothing from
 * 0xC0 upwards goes to MRStringFind instead.
 */
#include "host/same_letters.h"

#include <algorithm>
#include <vector>

#include "host/errors.h"
#include "host/grevel/fonts/letter_parts.h"
#include "host/mirel/strings/text.h"

namespace {

// False inside a letter: if two neighbouring parts both come from units 4 to 5, then 5 <= 4 fails.
// This keeps a plain "e" from matching half of an "é".
bool isBetweenLetters(const std::vector<LetterPart>& parts, std::size_t place) {
  return place == 0 || place == parts.size() || parts[place - 1].end <= parts[place].first;
}

}  // namespace

bool FindSameLetters(MRStringRef string, MRStringRef find, MRRange range, std::uint32_t options,
                     MRRange* found) {
  if (!string || !find) return false;
  // No letter with an accent is the same as one of these.
  if (std::ranges::all_of(find->view(), [](char16_t c) { return c < 0xC0; }))
    return MRStringFind(string, find, range, options, found);
  return withoutExceptionsOr(false, [&] {
    range = string->units.cut(range);
    const std::vector<LetterPart> sought = partsOf(find->view()),
                                  text = partsOf(string->view().substr(range.location, range.length));
    const auto small = [&](char32_t c) {
      return options & kMRCompareCaseInsensitive && c < 0x10000 ? smallLetter(static_cast<char16_t>(c)) : c;
    };
    const auto isAt = [&](std::size_t place) {
      const auto same = [&](const LetterPart& a, const LetterPart& b) {
        return small(a.character) == small(b.character);
      };
      return std::equal(sought.begin(), sought.end(), text.begin() + static_cast<std::ptrdiff_t>(place),
                        same) &&
             isBetweenLetters(text, place) && isBetweenLetters(text, place + sought.size());
    };
    // Must come before the subtraction, which would wrap around.
    if (sought.size() > text.size()) return false;
    const std::size_t last = text.size() - sought.size();
    for (std::size_t i = 0; i <= last; ++i) {
      const std::size_t place = options & kMRCompareBackwards ? last - i : i;
      if (!isAt(place)) continue;
      // Takes in the units of all matched parts, whatever order they stand in, so the range may
      // differ in length from the sought string.
      std::size_t first = text[place].first, end = 0;
      for (std::size_t part = place; part < place + sought.size(); ++part) {
        first = std::min(first, text[part].first);
        end = std::max(end, text[part].end);
      }
      if (found) *found = {range.location + static_cast<MRIndex>(first), static_cast<MRIndex>(end - first)};
      return true;
    }
    return false;
  });
}
