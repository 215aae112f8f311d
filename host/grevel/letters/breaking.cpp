// Where lines end.
#include "host/grevel/letters/letters.h"
#include "host/text/marks.h"

namespace {

bool isBlank(char16_t c) { return c == ' ' || c == '\t' || c == 0x3000; }

// Letters of languages that put no blanks between words: a line may end behind each.
bool isWordByItself(char16_t c) {
  return (c >= 0x2E80 && c < 0xA4D0) || (c >= 0xF900 && c < 0xFB00) || (c >= 0xFF01 && c < 0xFFE0);
}

// What no line begins with, and what none ends with.
bool clingsToBefore(char16_t c) {
  constexpr std::u16string_view all =
      u"!%),.:;?]}"
      u"¢°’”‰′″℃、。々〉》」』】〕〗〙〛〜ぁぃぅぇぉっゃゅょゎァィゥェォッャュョヮヵヶ・ーヽヾ！％），．：；"
      u"？］｝～";
  return all.find(c) != all.npos;
}
bool clingsToNext(char16_t c) {
  constexpr std::u16string_view all = u"([{‘“〈《「『【〔〖〘〚（［｛";
  return all.find(c) != all.npos;
}

bool beginsWord(std::u16string_view text, std::size_t place) {
  const char16_t before = text[place - 1], c = text[place];
  return (isWordByItself(before) || isWordByItself(c)) && !clingsToBefore(c) && !clingsToNext(before);
}

}  // namespace

std::size_t endOfLine(std::u16string_view text, const LaidLine& line, std::size_t first, std::int64_t room) {
  std::size_t wordEnd = first;
  for (std::size_t end = first; end < text.size(); ++end) {
    if (isBlank(text[end])) {  // blanks may hang over
      wordEnd = end + 1;
      continue;
    }
    if (end == first || belongsToLetterBefore(text, end)) continue;
    if (beginsWord(text, end)) wordEnd = end;
    // A letter counts with all that belongs to it.
    std::size_t next = end + 1;
    while (next < text.size() && belongsToLetterBefore(text, next)) ++next;
    if (line.widths[next] - line.widths[first] > room) return wordEnd > first ? wordEnd : end;
  }
  return text.size();
}
