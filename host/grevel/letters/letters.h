// Text as letters at their places, and the letters as pixels. For all threads.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/grevel/letters/glyph_picture.h"
#include "host/grevel/letters/line.h"

// The latest lines are kept, so nobody needs to.
std::shared_ptr<const LaidLine> layOut(std::u16string_view text, LetterStyle style);

// Of a paragraph.
bool runsToLeft(std::u16string_view text);

LineMetrics metricsOf(LetterStyle style);
FontMetrics pixelsOf(const LineMetrics& metrics, const LetterSize& size);

// The letters of a line that begins at a point, as far as they lie within the limits.
std::vector<PlacedPicture> weightsOf(const LaidLine& line, LetterStyle style, const LetterSize& size,
                                     Point at, const Rect& limits);

// The end of the line that begins at a unit and has room for a width, with the blanks behind its last word:
// whole words, but at least one letter.
std::size_t endOfLine(std::u16string_view text, const LaidLine& line, std::size_t first, std::int64_t room);

// Where the caret before a unit stands.
std::int64_t placeIn(const LaidLine& line, std::size_t offset);
// The offset whose caret is nearest.
std::size_t offsetAt(std::u16string_view text, const LaidLine& line, std::int64_t place);

// What some units take of the line, from left to right, each part as its two edges.
std::vector<std::pair<std::int64_t, std::int64_t>> partsOf(const LaidLine& line, std::size_t first,
                                                           std::size_t end);
