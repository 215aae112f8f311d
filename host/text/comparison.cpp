/*
 * Orders, matches and capitalises one-byte text by a table of weights that is computed at compile
 * time. Comparing takes up to three passes, by letter, by marks and by case, and a later pass
 * counts only if the earlier ones found no difference. The calls for Pascal strings take the
 * length from byte 0 and share the same comparison, differing in which passes they ask for.
 */
#include <algorithm>
#include <array>

#include "host/text.h"

namespace {

// The letters of Halden Roman beyond ASCII: capital, small letter, and the plain letter that they belong to,
// or, when they are letters of their own, the one that they follow in the alphabet.
struct Letter {
  unsigned char capital, small, plain;
  bool isOwn = false;
};
constexpr Letter letters[] = {
    {0xC0, 0xE0, 'A'},       {0xC1, 0xE1, 'A'},       {0xC2, 0xE2, 'A'},       {0xC3, 0xE3, 'A'},
    {0xC4, 0xE4, 'A'},       {0xC5, 0xE5, 'A'},       {0xC7, 0xE7, 'C'},       {0xC8, 0xE8, 'E'},
    {0x85, 0xE9, 'E'},       {0xCA, 0xEA, 'E'},       {0xCB, 0xEB, 'E'},       {0xCC, 0xEC, 'I'},
    {0xCD, 0xED, 'I'},       {0xCE, 0xEE, 'I'},       {0xCF, 0xEF, 'I'},       {0xD1, 0xF1, 'N'},
    {0xD2, 0xF2, 'O'},       {0xD3, 0xF3, 'O'},       {0xD4, 0xF4, 'O'},       {0xD5, 0xF5, 'O'},
    {0xD6, 0xF6, 'O'},       {0xD8, 0xF8, 'O'},       {0x8A, 0x9A, 'S'},       {0xD9, 0xF9, 'U'},
    {0xDA, 0xFA, 'U'},       {0xDB, 0xFB, 'U'},       {0xDC, 0xFC, 'U'},       {0xDD, 0xFD, 'Y'},
    {0x9F, 0xFF, 'Y'},       {0x8E, 0x9E, 'Z'},       {0xC6, 0xE6, 'A', true}, {0xD0, 0xF0, 'D', true},
    {0x8C, 0x9C, 'O', true}, {0xDF, 0xDF, 'S', true}, {0xDE, 0xFE, 'T', true},
};

struct Weight {
  std::uint16_t letter;    // what decides first
  unsigned char capital;   // tells letters with different marks apart
  unsigned char unmarked;  // the capital without marks
  bool isSmall;
};

constexpr std::array<Weight, 256> weights = [] {
  std::array<Weight, 256> table{};
  for (int c = 0; c < 256; ++c) {
    const bool isSmall = c >= 'a' && c <= 'z';
    const unsigned char capital = isSmall ? c - 'a' + 'A' : c;
    // Doubling leaves an odd number free behind each letter: A has 0x82 and B 0x84, so 0xC6, a
    // letter of its own that follows A, gets 2 * 0x41 + 1 = 0x83 below.
    table[c] = {static_cast<std::uint16_t>(2 * capital), capital, capital, isSmall};
  }
  for (const Letter& each : letters) {
    const auto letter = static_cast<std::uint16_t>(2 * each.plain + each.isOwn);
    const unsigned char unmarked = each.isOwn ? each.capital : each.plain;
    table[each.small] = {letter, each.capital, unmarked, true};
    // Must come second: 0xDF is its own capital, and this entry, which says it is not small, is
    // the one that stays.
    table[each.capital] = {letter, each.capital, unmarked, false};
  }
  return table;
}();

// Returns -1, 0 or 1. Neither text needs a terminator.
int compare(const void* a, Size lengthA, const void* b, Size lengthB, bool caseCounts, bool marksCount) {
  const auto* textA = static_cast<const unsigned char*>(a);
  const auto* textB = static_cast<const unsigned char*>(b);
  const Size shared = std::min(lengthA, lengthB);
  const auto by = [&](auto part) {
    for (Size i = 0; i < shared; ++i) {
      const auto x = part(weights[textA[i]]), y = part(weights[textB[i]]);
      if (x != y) return x < y ? -1 : 1;
    }
    return 0;
  };
  int order = by([](const Weight& weight) { return weight.letter; });
  // Length decides before marks and case: 0xE9 alone comes before "ea", as both begin with the
  // letter E and the first is shorter. From here on the lengths are equal, so the later passes see
  // the whole texts.
  if (!order && lengthA != lengthB) order = lengthA < lengthB ? -1 : 1;
  // Plain e weighs 0 here and 0xE9 weighs 0x85, its capital, so e comes first. Letters of their
  // own weigh 0 too, the first pass having told them apart.
  if (!order && marksCount) {
    // A letter without marks comes before all others.
    order = by([](const Weight& weight) { return weight.capital == weight.unmarked ? 0 : weight.capital; });
  }
  // false is less than true, so a capital comes before its small letter.
  if (!order && caseCounts) order = by([](const Weight& weight) { return weight.isSmall; });
  return order;
}

}  // namespace

int RelString(ConstStr255Param a, ConstStr255Param b, bool caseCounts, bool marksCount) {
  return compare(a + 1, a[0], b + 1, b[0], caseCounts, marksCount);
}

bool EqualString(ConstStr255Param a, ConstStr255Param b, bool caseCounts, bool marksCount) {
  return a[0] == b[0] && RelString(a, b, caseCounts, marksCount) == 0;
}

int CompareText(const void* a, const void* b, Size lengthA, Size lengthB) {
  return compare(a, lengthA, b, lengthB, true, true);
}

// Returns 0 when the texts match and 1 when they differ, and so gives no order. Case is ignored,
// marks are not.
int IdenticalText(const void* a, const void* b, Size lengthA, Size lengthB) {
  return lengthA != lengthB || compare(a, lengthA, b, lengthB, false, true) != 0;
}

int IdenticalString(ConstStr255Param a, ConstStr255Param b) {
  return IdenticalText(a + 1, b + 1, a[0], b[0]);
}

// Changes the text in place and leaves the length byte alone. 0xE9 becomes 0x85 with its mark kept
// and a plain E without; a letter of its own, such as 0xE6, becomes 0xC6 either way.
void UpperString(unsigned char* text, bool keepMarks) {
  std::transform(text + 1, text + 1 + text[0], text + 1,
                 [=](unsigned char c) { return keepMarks ? weights[c].capital : weights[c].unmarked; });
}

// The tables here treat every byte as a whole character, so neither the text nor the position
// matters.
std::int16_t CharacterByteType(const void*, Size, std::int16_t) { return 0; }
