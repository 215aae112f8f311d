/*
 * Asks Fontconfig for fonts in order of fit, and picks for a character the first one that has it
 * and that HarfBuzz can open. A font's number is its place in one list plus 1, and that list only
 * grows, so a number stays good. The sorted lists by style and language are made on demand and
 * kept, while a file is opened only when a character first needs it. All this state is shared
 * without a lock, so callers must take turns.
 */
#ifdef HALDEN_HAS_FONTS
#include "host/grevel/fonts/machine_fonts.h"

#include <hb-ot.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

#include "host/grevel/fonts/fonts.h"
#include "host/lasting.h"

namespace {

// Those that fit a style, the best one first, by their numbers.
using FontList = std::vector<std::int32_t>;

// Adding a font may move the others in memory. A reference to one holds only until the next lookup
// that can add some; numbers hold on.
std::vector<MachineFont>& fonts() {
  static Lasting<std::vector<MachineFont>> all;
  return *all;
}

int numberIn(FcPattern* pattern, const char* object, int otherwise) {
  int value = otherwise;
  FcPatternGetInteger(pattern, object, 0, &value);
  return value;
}

// Only outlines and pictures that HarfBuzz can read the measures of. The list also has files that are for other
// users, or gone.
bool isUsable(FcPattern* pattern) {
  FcChar8 *format = nullptr, *file = nullptr;
  if (FcPatternGetString(pattern, FC_FILE, 0, &file) != FcResultMatch ||
      access(reinterpret_cast<const char*>(file), R_OK) != 0)
    return false;
  // Such a pattern stands for a whole range of weights or widths. The named instances of the same
  // file are listed by themselves, and pass.
  FcBool varies = FcFalse;
  if (FcPatternGetBool(pattern, FC_VARIABLE, 0, &varies) == FcResultMatch && varies) return false;
  if (FcPatternGetString(pattern, FC_FONTFORMAT, 0, &format) != FcResultMatch) return false;
  const auto* name = reinterpret_cast<const char*>(format);
  return std::strcmp(name, "TrueType") == 0 || std::strcmp(name, "CFF") == 0;
}

// Others may have removed or replaced it since the machine's list was made.
hb_font_t* openForShaping(const MachineFont& font) {
  hb_blob_t* const blob = hb_blob_create_from_file_or_fail(font.file.c_str());
  if (!blob) return nullptr;
  // The lower half of the index is the face in the file, the upper half the named instance counted
  // from 1, where HarfBuzz counts from 0: 0x20001 is face 1 with instance 1.
  hb_face_t* const face = hb_face_create(blob, static_cast<unsigned>(font.index & 0xFFFF));
  hb_font_t* shape = nullptr;
  // HarfBuzz makes an empty face, not NULL, of data that it cannot read, so the glyphs are
  // counted.
  if (hb_face_get_glyph_count(face) > 0) {
    shape = hb_font_create(face);
    hb_font_set_scale(shape, wholeSize, wholeSize);
    if (font.index >> 16 > 0)
      hb_font_set_var_named_instance(shape, static_cast<unsigned>((font.index >> 16) - 1));
  }
  // The font holds its own reference to the face, and the face to the blob, so both may go here.
  hb_face_destroy(face);
  hb_blob_destroy(blob);
  return shape;
}

// Merges the letters into those before as it asks, so each call changes the answer of the next
// ones.
bool addsLetters(FcPattern* pattern, FcCharSet* before) {
  FcCharSet* letters = nullptr;
  FcBool hasMore = FcFalse;
  return FcPatternGetCharSet(pattern, FC_CHARSET, 0, &letters) == FcResultMatch &&
         FcCharSetMerge(before, letters, &hasMore) && hasMore;
}

// Of one that is usable and has letters.
std::int32_t numberOf(FcPattern* pattern) {
  FcChar8* file = nullptr;
  FcCharSet* letters = nullptr;
  FcPatternGetString(pattern, FC_FILE, 0, &file);
  FcPatternGetCharSet(pattern, FC_CHARSET, 0, &letters);
  const auto* path = reinterpret_cast<const char*>(file);
  const int index = numberIn(pattern, FC_INDEX, 0);
  // The same face turns up in the lists of several styles; one number for it means that its file
  // is opened once.
  for (std::size_t i = 0; i < fonts().size(); ++i) {
    if (fonts()[i].file == path && fonts()[i].index == index) return static_cast<std::int32_t>(i + 1);
  }
  const bool isBold = numberIn(pattern, FC_WEIGHT, FC_WEIGHT_REGULAR) >= FC_WEIGHT_DEMIBOLD;
  const bool isItalic = numberIn(pattern, FC_SLANT, FC_SLANT_ROMAN) != FC_SLANT_ROMAN;
  FcBool hasColors = FcFalse;
  FcPatternGetBool(pattern, FC_COLOR, 0, &hasColors);
  // The set belongs to the pattern, which findFonts soon gives up, hence the copy.
  fonts().push_back({path, index, isBold, isItalic, hasColors == FcTrue, FcCharSetCopy(letters)});
  return static_cast<std::int32_t>(fonts().size());
}

// The fonts of a family, and all others that have letters which those before them lack.
FontList findFonts(const char* family, LetterStyle style, const char* language = nullptr) {
  FontList found;
  FcPattern* const wanted = FcPatternCreate();
  FcPatternAddString(wanted, FC_FAMILY, reinterpret_cast<const FcChar8*>(family));
  FcPatternAddInteger(wanted, FC_WEIGHT, style.face & boldFace ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR);
  FcPatternAddInteger(wanted, FC_SLANT, style.face & italicFace ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
  if (language) FcPatternAddString(wanted, FC_LANG, reinterpret_cast<const FcChar8*>(language));
  // Both substitutions have to come before the sorting, which relies on the values they fill in.
  FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
  FcDefaultSubstitute(wanted);
  FcResult result = FcResultMatch;
  // Not trimmed by Fontconfig: it could drop a font whose letters are all in an earlier one that
  // isUsable then refuses.
  FcFontSet* const all = FcFontSort(nullptr, wanted, FcFalse, nullptr, &result);
  FcCharSet* const letters = FcCharSetCreate();
  for (int i = 0; all && i < all->nfont; ++i) {
    // isUsable goes first, lest a font that is left out claim its letters.
    if (isUsable(all->fonts[i]) && addsLetters(all->fonts[i], letters))
      found.push_back(numberOf(all->fonts[i]));
  }
  FcCharSetDestroy(letters);
  if (all) FcFontSetDestroy(all);
  FcPatternDestroy(wanted);
  return found;
}

const FontList& fontsFor(LetterStyle style, const char* language) {
  static Lasting<std::map<std::pair<int, std::string_view>, FontList>> lists;
  // The key has only a view of the language, whose characters must therefore outlive the map.
  // References to the lists stay good when others are added.
  FontList& list = (*lists)[{style.face & (boldFace | italicFace), language ? language : ""}];
  if (list.empty()) list = findFonts("sans-serif", style, language);
  return list;
}

const FontList& emojiFonts() {
  static Lasting<FontList> list(findFonts("emoji", LetterStyle({})));
  return *list;
}

bool isOpen(std::int32_t number) {
  MachineFont& font = fonts()[static_cast<std::size_t>(number - 1)];
  // Marked as tried before the result is known, so a file that failed is not opened again.
  if (!std::exchange(font.isTried, true)) font.shape = openForShaping(font);
  return font.shape;
}

std::int32_t firstWith(char32_t letter, const FontList& list) {
  for (const std::int32_t number : list) {
    // The set of letters is asked first, which spares opening files that could not help.
    if (FcCharSetHasChar(machineFont(number).letters, letter) && isOpen(number)) return number;
  }
  return 0;
}

}  // namespace

// Takes numbers from 1 on; 0, the built-in face, has no entry here.
const MachineFont& machineFont(std::int32_t number) { return fonts()[static_cast<std::size_t>(number - 1)]; }

std::int32_t fontFor(char32_t letter, bool isEmoji, LetterStyle style, const char* language) {
  std::int32_t number = isEmoji ? firstWith(letter, emojiFonts()) : 0;
  const FontList& list = fontsFor(style, language);
  if (!number) number = firstWith(letter, list);
  if (number) return number;
  // No font has the letter, so the first that opens will show its sign for missing ones. If none
  // opens, the plain style without a language is tried, and that one ends the recursion.
  const auto first = std::ranges::find_if(list, isOpen);
  if (first != list.end()) return *first;
  // The plain one stays open once it is.
  const bool isPlain = !(style.face & (boldFace | italicFace)) && !language;
  return isPlain ? 0 : fontFor(letter, isEmoji, LetterStyle({}));
}

bool haveFonts() {
  // Decided at the first call and kept, so a later change of the environment has no effect.
  static const bool areThere = [] {
    const char* const chosen = std::getenv("HALDEN_FONTS");
    return !(chosen && std::strcmp(chosen, "built-in") == 0) && fontFor('a', false, LetterStyle({})) != 0;
  }();
  return areThere;
}

LineMetrics metricsOfFont(LetterStyle style) {
  hb_font_extents_t extents{};
  // HarfBuzz counts the descender upwards, mostly negative, hence the turned sign below. Call this
  // only where haveFonts is true, as there is no font 0 to measure.
  hb_font_get_h_extents(machineFont(fontFor('a', false, style)).shape, &extents);
  return {extents.ascender, -extents.descender, extents.line_gap};
}
#endif
