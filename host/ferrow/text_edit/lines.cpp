#include "host/ferrow/text_edit/lines.h"

#include "host/grevel/text.h"

namespace {
bool isBlank(char c) { return c == ' ' || c == '\t'; }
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
