#include "host/ferrow/text_edit/lines.h"

#include <algorithm>
#include <cctype>

#include "host/grevel/text.h"

namespace {
bool isBlank(char c) { return c == ' ' || c == '\t'; }

// In Halden Roman.
bool isLetter(char c) {
  constexpr std::string_view early = "\x83\x85\x8A\x8C\x8E\x9A\x9C\x9E\x9F", late = "\xC9\xD7\xF7";
  const auto code = static_cast<unsigned char>(c);
  if (code < 0x80) return std::isalnum(code) || c == '_';
  return code < 0xC0 ? early.find(c) != early.npos : late.find(c) == late.npos;
}

enum class Kind { word, blank, other };
Kind kindOf(char c) { return isBlank(c) ? Kind::blank : isLetter(c) ? Kind::word : Kind::other; }
}  // namespace

std::vector<TextLine> breakLines(std::string_view text, int width) {
  const int length = static_cast<int>(text.size());
  std::vector<TextLine> lines;
  int start = 0;
  for (;;) {
    int used = 0, end = start, wordEnd = start;  // what fits in whole words
    for (; end < length && text[static_cast<std::size_t>(end)] != '\r'; ++end) {
      const char letter = text[static_cast<std::size_t>(end)];
      if (isBlank(letter)) {
        used += TextWidth(&letter, 0, 1);
        wordEnd = end + 1;  // blanks may hang over
        continue;
      }
      used += TextWidth(&letter, 0, 1);
      if (width > 0 && used > width && end > start) {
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

TextRange wordAt(std::string_view text, int offset) {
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
