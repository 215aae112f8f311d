// The built-in face, for machines without fonts.
#pragma once

#include <string_view>

#include "host/grevel/letters/glyph_picture.h"
#include "host/grevel/letters/line.h"

// Twelfths, because the face is drawn for size 12: there these come to 9, 3 and 1 pixels.
inline constexpr LineMetrics metricsOfFace{9 * wholeSize / 12, 3 * wholeSize / 12, wholeSize / 12};

void layOutInFace(std::u16string_view text, LetterStyle style, LaidLine& line);
GlyphPicture drawInFace(char16_t letter, LetterStyle style, const LetterSize& size, const Rect& limits);
