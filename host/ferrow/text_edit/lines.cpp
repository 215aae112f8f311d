#include "host/ferrow/text_edit/lines.h"

#include <algorithm>
#include <cctype>

#include "host/grevel/letters/letters.h"
#include "host/grevel/port.h"
#include "host/grevel/text_direction.h"
#include "host/text/marks.h"

namespace {
bool isBlank(char16_t c) { return c == ' ' || c == '\t'; }

bool isLetter(char16_t c) {
  if (c < 0x80) return std::isalnum(c) || c == '_';
  if (c < 0x100) return c >= u'À' && c != u'×' && c != u'÷';
  return c < 0x2000 || c >= 0x2C00;  // signs lie between
}

enum class Kind { word, blank, other };
Kind kindOf(char16_t c) { return isBlank(c) ? Kind::blank : isLetter(c) ? Kind::word : Kind::other; }
}  // namespace

LineInUse::LineInUse(const TextLine& line) : face_(currentPort()->text.face) {
  if (line.runsToLeft) currentPort()->text.face |= runsToLeftFace;
}
LineInUse::~LineInUse() { currentPort()->text.face = face_; }

std::u16string_view visiblePart(std::u16string_view text, const TextLine& line) {
  return text.substr(static_cast<std::size_t>(line.start),
                     static_cast<std::size_t>(line.visibleEnd - line.start));
}

std::vector<TextLine> breakLines(std::u16string_view text, int width) {
  const TextSettings& font = currentPort()->text;
  const std::int64_t room = width > 0 ? LetterSize(font).lengthAcross(width) : INT64_MAX;
  std::vector<TextLine> lines;
  for (std::size_t first = 0;;) {
    const std::size_t end = std::min(text.find(u'\r', first), text.size());
    const std::u16string_view paragraph = text.substr(first, end - first);
    const auto letters = layOut(paragraph, LetterStyle(font));
    const bool isToLeft = runsToLeft(paragraph);
    std::size_t start = 0;
    do {
      const std::size_t next = endOfLine(paragraph, *letters, start, room);
      std::size_t visible = next;
      while (next < paragraph.size() && visible > start && isBlank(paragraph[visible - 1])) --visible;
      lines.push_back({static_cast<int>(first + start), static_cast<int>(first + next),
                       static_cast<int>(first + visible), isToLeft});
      start = next;
    } while (start < paragraph.size());
    if (end == text.size()) return lines;
    ++lines.back().end;
    first = end + 1;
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
  } while (offset < length && belongsToLetterBefore(text, static_cast<std::size_t>(offset)));
  return std::min(offset, length);
}

int letterBefore(std::u16string_view text, int offset) {
  do {
    --offset;
  } while (offset > 0 && belongsToLetterBefore(text, static_cast<std::size_t>(offset)));
  return std::max(offset, 0);
}
