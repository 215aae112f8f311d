#include "host/ferrow/text_edit/lines.h"

#include <algorithm>
#include <cctype>

#include "host/grevel/text.h"

namespace {
bool isBlank(char16_t c) { return c == ' ' || c == '\t'; }

bool isLetter(char16_t c) {
  if (c < 0x80) return std::isalnum(c) || c == '_';
  if (c < 0x100) return c >= u'À' && c != u'×' && c != u'÷';
  return c < 0x2000 || c >= 0x2C00;  // signs lie between
}

bool belongsToLetterBefore(char16_t c) { return (c >= 0x300 && c < 0x370) || (c >= 0xDC00 && c < 0xE000); }

enum class Kind { word, blank, other };
Kind kindOf(char16_t c) { return isBlank(c) ? Kind::blank : isLetter(c) ? Kind::word : Kind::other; }
}  // namespace

std::u16string_view visiblePart(std::u16string_view text, const TextLine& line) {
  return text.substr(static_cast<std::size_t>(line.start),
                     static_cast<std::size_t>(line.visibleEnd - line.start));
}

std::vector<TextLine> breakLines(std::u16string_view text, int width) {
  const int length = static_cast<int>(text.size());
  std::vector<TextLine> lines;
  int start = 0;
  for (;;) {
    int used = 0, end = start, wordEnd = start;  // what fits in whole words
    for (; end < length && text[static_cast<std::size_t>(end)] != '\r'; ++end) {
      const char16_t letter = text[static_cast<std::size_t>(end)];
      if (isBlank(letter)) {
        used += UnicodeTextWidth(&letter, 1);
        wordEnd = end + 1;  // blanks may hang over
        continue;
      }
      used += UnicodeTextWidth(&letter, 1);
      if (width > 0 && used > width && end > start && !belongsToLetterBefore(letter)) {
        if (wordEnd > start) end = wordEnd;
        break;
      }
    }
    const bool isReturn = end < length && text[static_cast<std::size_t>(end)] == '\r';
    int visible = end;
    while (!isReturn && visible > start && isBlank(text[static_cast<std::size_t>(visible - 1)])) --visible;
    lines.push_back({start, end + isReturn, visible});
    start = end + isReturn;
    if (start >= length && !isReturn) return lines;
  }
}

TextRange wordAt(std::u16string_view text, int offset) {
  const int length = static_cast<int>(text.size());
  if (length == 0) return {0, 0};
  const auto kindAt = [&](int place) { return kindOf(text[static_cast<std::size_t>(place)]); };
  int start = std::clamp(offset, 0, length - 1);
  // Offsets lie between letters: that behind a word belongs to its last letter too.
  if (start > 0 && kindAt(start) != Kind::word && kindAt(start - 1) == Kind::word) --start;
  int end = start + 1;
  const Kind kind = kindAt(start);
  if (kind == Kind::other) return {start, end};
  while (start > 0 && kindAt(start - 1) == kind) --start;
  while (end < length && kindAt(end) == kind) ++end;
  return {start, end};
}

int letterAfter(std::u16string_view text, int offset) {
  const int length = static_cast<int>(text.size());
  do {
    ++offset;
  } while (offset < length && belongsToLetterBefore(text[static_cast<std::size_t>(offset)]));
  return std::min(offset, length);
}

int letterBefore(std::u16string_view text, int offset) {
  do {
    --offset;
  } while (offset > 0 && belongsToLetterBefore(text[static_cast<std::size_t>(offset)]));
  return std::max(offset, 0);
}
