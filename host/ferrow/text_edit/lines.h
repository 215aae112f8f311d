// The lines of a text, its words and letters.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// Lines have a width, in the current port's font. A carriage return ends a line, and so does a blank
// behind which there is no room for the next word.
struct TextLine {
  int start, end;  // with the blanks at its end
  int visibleEnd;  // without those behind which the line was broken, and without the carriage return
  bool runsToLeft;

  int sideOfStart() const { return runsToLeft ? 1 : -1; }  // as drawLine takes it
};
// The current port draws and measures text as a part of the line while this lives.
class LineInUse {
 public:
  explicit LineInUse(const TextLine& line);
  ~LineInUse();
  LineInUse(const LineInUse&) = delete;
  LineInUse& operator=(const LineInUse&) = delete;

 private:
  const std::uint8_t face_;
};
std::u16string_view visiblePart(std::u16string_view text, const TextLine& line);
// Always at least one, and one more behind a last carriage return. A width of 0 or less: as wide as it takes.
std::vector<TextLine> breakLines(std::u16string_view text, int width);

// The word around an offset: letters and digits, or else blanks, that hang together, or one other character.
struct TextRange {
  int start, end;
};
TextRange wordAt(std::u16string_view text, int offset);

// Where the next letter begins, and the one before an offset. Marks and second halves of characters belong to
// the letter in front of them.
int letterAfter(std::u16string_view text, int offset);
int letterBefore(std::u16string_view text, int offset);
