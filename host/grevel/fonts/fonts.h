// The machine's fonts: all that the system asks of the libraries that know them. One thread at a time.
#pragma once

#include <string_view>

#include "host/grevel/letters/glyph_picture.h"
#include "host/grevel/letters/line.h"

// False: there are none, or the variable HALDEN_FONTS=built-in forbids them. Then nothing else is called.
bool haveFonts();

LineMetrics metricsOfFont(LetterStyle style);

// What its first letter says.
bool runsToLeftInFonts(std::u16string_view paragraph);

// Lays out a text, with letters of other fonts where the style's font lacks them.
void layOutInFonts(std::u16string_view text, LetterStyle style, LaidLine& line);

// A letter that begins so many quarters of a pixel behind a pixel's edge. What lies outside of the limits,
// which count from that pixel, may be left out.
GlyphPicture drawGlyph(const PlacedGlyph& glyph, LetterStyle style, const LetterSize& size, Point quarters,
                       const Rect& limits);
