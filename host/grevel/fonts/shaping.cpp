// Laying out: FriBidi tells what runs in which direction, HarfBuzz which glyphs stand where.
#ifdef HALDEN_HAS_FONTS
#include <fribidi.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "host/grevel/fonts/fonts.h"
#include "host/grevel/fonts/han.h"
#include "host/grevel/fonts/machine_fonts.h"
#include "host/text/marks.h"

namespace {

// Letters that lie side by side, in one font, script and direction.
struct Run {
  std::size_t first, end;  // units of the text
  std::int32_t font;
  hb_script_t script;
  FriBidiLevel level;  // runs to the left when odd
};

// What ends lines, or means something to machines only, is as wide as a blank.
std::u16string shownPartOf(std::u16string_view text) {
  // Replaces unit by unit and keeps the length, so edges and widths still fit the original text.
  std::u16string shown(text);
  for (char16_t& c : shown) {
    if (c < ' ' || c == 0x7F) c = ' ';
  }
  return shown;
}

char32_t characterAt(std::u16string_view text, std::size_t place) {
  const char16_t first = text[place];
  // A first half at the very end stands for itself. Otherwise 0xD83D 0xDE00 gives 0x10000 + (0x3D
  // << 10) + 0x200 = 0x1F600.
  if (first < 0xD800 || first >= 0xDC00 || place + 1 == text.size()) return first;
  return 0x10000 + ((first - 0xD800u) << 10) + (text[place + 1] - 0xDC00u);
}

bool isEmojiAt(std::u16string_view text, std::size_t place, char32_t character) {
  const std::size_t next = place + (character >= 0x10000 ? 2 : 1);
  // U+FE0F asks for the emoji form of the character before it: U+2764 lies outside the range and
  // counts as emoji only with it.
  return (character >= 0x1F000 && character < 0x1FB00) || (next < text.size() && text[next] == 0xFE0F);
}

// By unit.
std::vector<FriBidiLevel> levelsOf(std::u16string_view text, bool runsToLeft) {
  std::vector<FriBidiLevel> levels(text.size());
  // Text of such units alone has level 0 throughout and needs no FriBidi. Units from 0x2000 on
  // take the long way, since marks of direction, halves of pairs and further Hebrew and Arabic
  // forms are among them.
  const auto runsToRight = [](char16_t c) { return c < 0x590 || (c >= 0x900 && c < 0x2000); };
  if (!runsToLeft && std::ranges::all_of(text, runsToRight)) return levels;
  const auto count = static_cast<FriBidiStrIndex>(text.size());
  // One entry for each unit, not each character, so that the levels can be looked up by unit.
  std::vector<FriBidiChar> characters(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) characters[i] = characterAt(text, i);
  std::vector<FriBidiCharType> types(text.size());
  std::vector<FriBidiBracketType> brackets(text.size());
  fribidi_get_bidi_types(characters.data(), count, types.data());
  fribidi_get_bracket_types(characters.data(), count, types.data(), brackets.data());
  for (std::size_t i = 1; i < text.size(); ++i) {
    // Second halves go with the first ones.
    if (text[i] >= 0xDC00 && text[i] < 0xE000) types[i] = FRIBIDI_TYPE_BN;
  }
  // With ON, FriBidi takes the direction from the first strong character and writes it back for
  // the call that reorders.
  FriBidiParType direction = runsToLeft ? FRIBIDI_PAR_RTL : FRIBIDI_PAR_ON;
  // Both return 0 on failure, and then everything runs to the right. Without a string or a map to
  // fill, the second call only gives blanks at the line's end the level of the paragraph.
  if (!fribidi_get_par_embedding_levels_ex(types.data(), brackets.data(), count, &direction, levels.data()) ||
      !fribidi_reorder_line(FRIBIDI_FLAGS_DEFAULT, types.data(), count, 0, direction, levels.data(), nullptr,
                            nullptr))
    std::ranges::fill(levels, FriBidiLevel{});
  return levels;
}

std::vector<Run> runsOf(std::u16string_view text, LetterStyle style) {
  std::vector<Run> runs;
  const std::vector<FriBidiLevel> levels = levelsOf(text, style.face & runsToLeftFace);
  hb_unicode_funcs_t* const unicode = hb_unicode_funcs_get_default();
  const char* const language = hanLanguageOf(text);
  for (std::size_t i = 0; i < text.size(); ++i) {
    // What belongs to a letter stays in its run, whatever its own font or script would be. There
    // is a run to extend, because unit 0 always begins one.
    if (i > 0 && belongsToLetterBefore(text, i)) {
      runs.back().end = i + 1;
      continue;
    }
    const char32_t character = characterAt(text, i);
    hb_script_t script = hb_unicode_script(unicode, character);
    const bool isNeutral = script == HB_SCRIPT_COMMON || script == HB_SCRIPT_INHERITED;
    const FriBidiLevel level = levels[i];
    // Blanks and signs keep to the letters before them, but those of emoji are very wide.
    std::int32_t font = 0;
    if (!runs.empty()) {
      Run& last = runs.back();
      const MachineFont& before = machineFont(last.font);
      if (character == ' ' && !before.hasColors && FcCharSetHasChar(before.letters, ' ')) font = last.font;
      // Neutral characters take the script before them, and a run of only neutral ones takes the
      // first real script that follows. In "(a" the bracket begins as common and turns Latin at
      // the "a", so both can be shaped as one run.
      if (isNeutral) {
        script = last.script;
      } else if (last.script == HB_SCRIPT_COMMON) {
        last.script = script;
      }
    } else if (isNeutral) {
      script = HB_SCRIPT_COMMON;
    }
    // Only Han characters ask for a language, as the same code has different forms in different
    // ones.
    if (!font)
      font = fontFor(character, isEmojiAt(text, i, character), style, isHan(character) ? language : nullptr);
    if (!font) font = fontFor('a', false, style);
    // HarfBuzz shapes a run with one font, script and direction, so a change in any of them starts
    // a new one.
    if (!runs.empty() && runs.back().font == font && runs.back().script == script &&
        runs.back().level == level) {
      runs.back().end = i + 1;
    } else {
      runs.push_back({i, i + 1, font, script, level});
    }
  }
  return runs;
}

// As they are seen, from left to right.
void order(std::vector<Run>& runs) {
  // Turns round each stretch of at least a level, from the highest level down to 1. Runs A B C D
  // with levels 0 1 2 1 stay as they are at level 2, where C is alone, and become A D C B at level
  // 1.
  int highest = 0;
  for (const Run& run : runs) highest = std::max<int>(highest, run.level);
  for (int level = highest; level > 0; --level) {
    for (std::size_t i = 0; i < runs.size(); ++i) {
      std::size_t end = i;
      while (end < runs.size() && runs[end].level >= level) ++end;
      std::reverse(runs.begin() + static_cast<std::ptrdiff_t>(i),
                   runs.begin() + static_cast<std::ptrdiff_t>(end));
      i = end;
    }
  }
}

// Gives the letters that share a glyph, or several, each an equal part of the room.
void setEdges(std::u16string_view text, std::size_t first, std::size_t end, std::int64_t left,
              std::int64_t right, bool runsToLeft, LaidLine& line) {
  // The first unit always counts as a letter, so the division is never by zero. Three letters from
  // 0 to 100 get the edges 0, 33, 66 and 100: each is reckoned from the whole, so rounding leaves
  // no gap and the last one meets the end.
  std::int64_t letters = 0, done = 0;
  for (std::size_t i = first; i < end; ++i) letters += i == first || !belongsToLetterBefore(text, i);
  const auto edgeAt = [&](std::int64_t place) {
    const std::int64_t part = (right - left) * place / letters;
    return runsToLeft ? right - part : left + part;
  };
  for (std::size_t i = first; i < end; ++i) {
    const bool isLetter = i == first || !belongsToLetterBefore(text, i);
    // A unit that belongs to the letter before does not raise the count, so it begins and ends at
    // one place and adds no width.
    const std::int64_t begin = edgeAt(done);
    done += isLetter;
    line.edges[i] = {begin, edgeAt(done)};
  }
}

// Appends the glyphs of a run; answers where it ends.
std::int64_t shape(std::u16string_view text, const Run& run, hb_buffer_t* buffer, std::int64_t h,
                   LaidLine& line) {
  const bool runsToLeft = run.level & 1;
  hb_buffer_clear_contents(buffer);
  // The whole text goes along with the run's part of it, so letters can join according to their
  // neighbours beyond the run, and the clusters are units of the whole text.
  hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(text.data()),
                      static_cast<int>(text.size()), static_cast<unsigned>(run.first),
                      static_cast<int>(run.end - run.first));
  hb_buffer_set_direction(buffer, runsToLeft ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
  hb_buffer_set_script(buffer, run.script);
  hb_buffer_set_language(buffer, hb_language_get_default());
  hb_shape(machineFont(run.font).shape, buffer, nullptr, 0);

  unsigned count = 0;
  const hb_glyph_info_t* const glyphs = hb_buffer_get_glyph_infos(buffer, &count);
  const hb_glyph_position_t* const places = hb_buffer_get_glyph_positions(buffer, &count);
  // Glyphs come from left to right, those of the same letters together.
  std::size_t behind = run.end;  // the end of the letters, where they run to the left
  for (unsigned i = 0; i < count;) {
    const std::size_t first = glyphs[i].cluster;
    const std::int64_t left = h;
    for (; i < count && glyphs[i].cluster == first; ++i) {
      // HarfBuzz counts offsets upwards, lines count downwards.
      line.glyphs.push_back({glyphs[i].codepoint, run.font, h + places[i].x_offset, -places[i].y_offset});
      h += places[i].x_advance;
    }
    // To the right, the letters of a cluster end where the next cluster begins. To the left,
    // clusters come in falling order: for units 4 to 6 they are 6, 5, 4, and each ends where the
    // one handled before it began.
    const std::size_t end = runsToLeft ? behind : i < count ? glyphs[i].cluster : run.end;
    setEdges(text, first, end, left, h, runsToLeft, line);
    behind = first;
  }
  return h;
}

}  // namespace

bool runsToLeftInFonts(std::u16string_view paragraph) {
  // The first strong character decides. Digits, blanks and signs are passed over, so a number
  // before Hebrew words does not make the paragraph run to the right.
  for (std::size_t i = 0; i < paragraph.size(); ++i) {
    const FriBidiCharType type = fribidi_get_bidi_type(characterAt(paragraph, i));
    if (FRIBIDI_IS_STRONG(type)) return FRIBIDI_IS_RTL(type);
  }
  return false;
}

void layOutInFonts(std::u16string_view original, LetterStyle style, LaidLine& line) {
  // One buffer for all calls, so only one thread at a time may lay out.
  static hb_buffer_t* const buffer = hb_buffer_create();
  const std::u16string text = shownPartOf(original);
  // Must come before shape, which writes the edges by unit and in the order of sight.
  line.edges.resize(text.size());
  std::vector<Run> runs = runsOf(text, style);
  order(runs);
  std::int64_t h = 0;
  for (const Run& run : runs) h = shape(text, run, buffer, h, line);
  // Adds up in the order of the text, wherever the units are seen. Edges {100, 67}, {67, 34}, {34,
  // 0} make the widths 0, 33, 66, 100. The line has to come in new, with just the 0 in its widths.
  for (const auto& [begin, end] : line.edges)
    line.widths.push_back(line.widths.back() + std::abs(end - begin));
}
#endif
