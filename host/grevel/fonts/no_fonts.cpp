// For machines that lack the libraries.
#ifndef HALDEN_HAS_FONTS
#include "host/grevel/fonts/fonts.h"

// Answers for the fonts without any library: haveFonts is false, which leads layOut and metricsOf
// to the built-in face.
bool haveFonts() { return false; }
LineMetrics metricsOfFont(LetterStyle) { return {}; }
bool runsToLeftInFonts(std::u16string_view) { return false; }
void layOutInFonts(std::u16string_view, LetterStyle, LaidLine&) {}
GlyphPicture drawGlyph(const PlacedGlyph&, LetterStyle, const LetterSize&, Point, const Rect&) { return {}; }
#endif
