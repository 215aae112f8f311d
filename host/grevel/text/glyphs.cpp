/*
 * Builds the tables of the built-in face at compile time and finds letters in them. readFace reads
 * the drawn letters into a table by byte; readOthers then adds letters beyond it, partly made from
 * those of the first table, and sorts them by code. glyphOf looks into the first table, directly
 * or through the Roman code page, then searches the second, and falls back to the box. Mistakes in
 * the drawings that reach a throw stop the build.
 */
#include "host/grevel/text/glyphs.h"

#include <algorithm>
#include <string_view>

#include "host/grevel/text/other_letters.h"
#include "host/text.h"
#include "host/text/code_pages.h"

namespace {

constexpr int blankWidth = 4;

// By byte. What is no letter of Halden Roman is a box.
using Face = std::array<Glyph, 256>;

// Reads the letters of some blocks one after the other.
template <typename Blocks, typename See>
constexpr void readBlocks(const Blocks& blocks, See see) {
  // A block is one string for each row, with its letters side by side and one space between them.
  // Each row must have the same number of spaces, as the last row decides how many letters are
  // handed on. A row "#.#" sets the bits 0xA0 and the width 4, gap included.
  for (const auto& block : blocks) {
    std::array<Glyph, 20> glyphs{};
    std::size_t count = 0;
    for (int row = 0; row < glyphRows; ++row) {
      count = 0;
      int column = 0;
      for (const char c : std::string_view(block[row])) {
        if (c == ' ') {
          ++count;
          column = 0;
          continue;
        }
        if (c == '#') glyphs[count].rows[row] |= 0x80 >> column;
        glyphs[count].width = ++column + 1;
      }
    }
    for (std::size_t i = 0; i <= count; ++i) see(glyphs[i]);
  }
}

// A letter with a mark above it. Capitals get lower by two rows.
constexpr Glyph withMark(const Glyph& letter, bool isCapital, grevel::Mark mark) {
  Glyph made = letter;
  if (mark == grevel::cedilla) {
    // Rows 8 and 9 lie below the baseline, so these two marks leave the letter's own height alone.
    made.rows[8] |= 0x20;
    made.rows[9] |= 0x40;
    return made;
  }
  if (mark == grevel::ogonek) {
    made.rows[8] |= 0x10;
    made.rows[9] |= 0x18;
    return made;
  }
  if (isCapital) {
    // Rows 1 and 5 are dropped, which presses eight rows into six and frees the top two for the
    // mark. The rows come from `letter`, as `made` is overwritten on the way.
    constexpr int kept[] = {0, 2, 3, 4, 6, 7};
    for (int i = 0; i < 6; ++i) made.rows[2 + i] = letter.rows[kept[i]];
  }
  const int shift = letter.width <= 4 ? -1 : 0;  // narrow letters have it further left
  for (int row = 0; row < 2; ++row) {
    made.rows[row] = 0;
    int column = shift;
    for (const char c : std::string_view(grevel::markRows[mark][row])) {
      // With a shift of -1 the mark's first column falls away; shifting bits by a negative count
      // would be undefined.
      if (c == '#' && column >= 0) made.rows[row] |= 0x80 >> column;
      ++column;
    }
  }
  // A letter of a single column has width 2, too narrow for a mark, and gets 4.
  made.width = std::max(letter.width, letter.width <= 2 ? 4 : 0);
  return made;
}

constexpr Face readFace() {
  Face face{};
  std::size_t next = '!';
  readBlocks(grevel::glyphBlocks, [&](const Glyph& glyph) { face[next++] = glyph; });
  // From '!' to 0x7F there are 95 drawings, and the last of them is the box.
  if (next != 0x80) throw "the face has a letter too many or too few";
  const Glyph box = face[0x7F];
  // This overwrites the letters just read, which is why the blocks are read a second time below.
  face.fill(box);
  face[' '].width = face[0xA0].width = blankWidth;
  face[' '].rows = face[0xA0].rows = {};
  next = '!';
  readBlocks(grevel::glyphBlocks, [&](const Glyph& glyph) { face[next++] = glyph; });
  next = 0;
  readBlocks(grevel::symbolBlocks, [&](const Glyph& glyph) { face[grevel::symbolCodes[next++]] = glyph; });
  if (next != std::size(grevel::symbolCodes)) throw "a symbol has no code";
  for (const grevel::MarkedLetter& each : grevel::markedLetters) {
    // A plain char may be negative above 0x7F and would then index in front of the table.
    const auto letter = static_cast<unsigned char>(each.letter);
    face[each.code] = withMark(face[letter], letter < 'a', each.mark);
  }
  return face;
}
constexpr Face face = readFace();

// --- Letters beyond Halden Roman, in the order of their codes

struct OtherGlyph {
  char16_t code;
  Glyph glyph;
};

// The array needs its size before it is filled. In the lists of pairs each new code is followed by
// the letter it is made from, so two units count as one entry.
constexpr std::size_t countOthers() {
  const auto pairsIn = [](std::u16string_view pairs) { return pairs.size() / 2; };
  std::size_t count = std::u16string_view(grevel::otherLetters).size() + pairsIn(grevel::sameLetters);
  for (const auto& each : grevel::otherMarkedLetters) count += pairsIn(each.letters);
  return count;
}

constexpr bool isCapital(char16_t c) {
  return c <= 'Z' || (c >= u'Α' && c <= u'Ω') || (c >= u'Ѐ' && c <= u'Я');
}

constexpr auto readOthers() {
  std::array<OtherGlyph, countOthers()> all{};
  std::size_t count = 0;
  readBlocks(grevel::otherBlocks, [&](const Glyph& glyph) {
    all[count] = {grevel::otherLetters[count], glyph};
    ++count;
  });
  const auto find = [&](char16_t code) {
    if (code < 0x100) return face[code];  // here both have the same numbers
    // Only the entries filled so far are searched, so a pair can build on letters that came before
    // it, not on later ones.
    for (std::size_t i = 0; i < count; ++i) {
      if (all[i].code == code) return all[i].glyph;
    }
    throw "no such letter";
  };
  const auto addPairs = [&](std::u16string_view pairs, auto make) {
    for (std::size_t i = 0; i < pairs.size(); i += 2) {
      all[count] = {pairs[i], make(pairs[i + 1])};
      ++count;
    }
  };
  addPairs(grevel::sameLetters, find);
  for (const auto& each : grevel::otherMarkedLetters) {
    addPairs(each.letters,
             [&](char16_t letter) { return withMark(find(letter), isCapital(letter), each.mark); });
  }
  // glyphOf searches by halves and relies on this order.
  std::ranges::sort(all, {}, &OtherGlyph::code);
  return all;
}
constexpr auto others = readOthers();

// Marks that belong to the letter before them, the second halves of characters, and what only says how text
// runs.
constexpr bool isInvisible(char16_t c) {
  // Of a surrogate pair just the second half is here, so that the pair does not show two glyphs.
  return (c >= 0x300 && c < 0x370) || (c >= 0xDC00 && c < 0xE000) || (c >= 0x200B && c < 0x2010) ||
         c == 0xFEFF;
}

}  // namespace

const Glyph& glyphOf(unsigned char c) { return face[c]; }

const Glyph& glyphOf(char16_t c) {
  static constexpr Glyph nothing;
  if (c < 0x80) return face[c];
  if (isInvisible(c)) return nothing;
  static const CodePage& roman = *findCodePage(encodingRoman);
  // 0 stands for no such byte. It cannot be mistaken for the character 0, which has been answered
  // above.
  if (const std::uint16_t byte = roman.byUnit[c]) return face[byte];
  const auto found = std::ranges::lower_bound(others, c, {}, &OtherGlyph::code);
  // lower_bound gives the first code that is not smaller, which may be another letter's.
  return found != others.end() && found->code == c ? found->glyph : face[0x7F];
}
