#include "host/text/marks.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr struct {
  char16_t first, last;
} marks[] = {
    {0x0300, 0x036F}, {0x0483, 0x0489},                                      // Latin, Greek, Cyrillic
    {0x0591, 0x05BD}, {0x05BF, 0x05BF}, {0x05C1, 0x05C2}, {0x05C4, 0x05C5},  // Hebrew
    {0x0610, 0x061A}, {0x064B, 0x065F}, {0x0670, 0x0670}, {0x06D6, 0x06DC},  // Arabic
    {0x06DF, 0x06E4}, {0x06E7, 0x06E8}, {0x06EA, 0x06ED}, {0x0E31, 0x0E31},  // Thai and Lao from here on
    {0x0E34, 0x0E3A}, {0x0E47, 0x0E4E}, {0x0EB1, 0x0EB1}, {0x0EB4, 0x0EBC}, {0x0EC8, 0x0ECE},
    {0x1AB0, 0x1AFF}, {0x1DC0, 0x1DFF}, {0x200D, 0x200D}, {0x20D0, 0x20FF}, {0x302A, 0x302F},
    {0x3099, 0x309A}, {0xDC00, 0xDFFF}, {0xFE00, 0xFE0F}, {0xFE20, 0xFE2F},
};

// The scripts of India lie one behind the other, 128 characters each, with the same signs at the same places.
bool isIndianSign(char16_t c) {
  if (c < 0x0900 || c >= 0x0D80) return false;
  const int place = c & 0x7F;
  return place <= 0x03 || place == 0x3C || (place >= 0x3E && place <= 0x4D) ||
         (place >= 0x55 && place <= 0x57) || place == 0x62 || place == 0x63;
}

bool isMark(char16_t c) {
  if (c < 0x0300) return false;
  const auto range = std::ranges::lower_bound(marks, c, {}, [](const auto& each) { return each.last; });
  return (range != std::end(marks) && range->first <= c) || isIndianSign(c);
}

}  // namespace

bool belongsToLetterBefore(std::u16string_view text, std::size_t place) {
  if (place == 0) return false;
  const char16_t c = text[place];
  if (isMark(c) || text[place - 1] == 0x200D) return true;
  // The colours of skin.
  return c == 0xD83C && place + 1 < text.size() && text[place + 1] >= 0xDFFB;
}
