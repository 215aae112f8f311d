// Capital letters and what they become when case does not count.
//
// In each row the letters from `first` to `last`, one in `step`, differ by `distance` from the small ones; in
// the last column stands whether they are capitals. (Final sigma and the like are small and differ all the
// same.) Made from the Unicode data 14.0 with the simple mappings of single units.
#include <algorithm>
#include <iterator>

#include "host/mirel/string.h"
#include "host/mirel/strings/text.h"

namespace {

// One row stands for a run of letters with the same step and distance. A letter that fits no run
// has a row to itself, with `first` and `last` equal.
struct Letters {
  char16_t first, last;
  // With 2, capitals and small letters take turns: 0x0100 belongs to its row, but 0x0101, the
  // small one, lies between the steps and does not. It must not be 0, because find divides by it.
  std::uint8_t step;
  // Added to a unit to get the small one. It needs more than 16 bits with a sign, since the table
  // goes from -42319 to 35267. A distance of 0 is for letters that stay as they are, such as
  // 0x2102, which is a capital all the same.
  std::int32_t distance;
  // Cannot be told from the distance: 0x00B5 moves by 775 to 0x03BC without being a capital, while
  // 0x0130 is a capital and does not move.
  bool capitals;
};

// The rows must rise and must not overlap, because find does a binary search over `last`; a new
// row has to go in at its place. Several letters may end at the same one: 0x01C4 with distance 2
// and 0x01C5 with distance 1 both become 0x01C6. Some land in ASCII, as 0x017F does at "s" and
// 0x212A at "k". The distance need not lead to a small letter by Unicode's own classes: 0xAB70
// goes back to the capital 0x13A0, whose own distance is 0, so that the two still compare equal.
constexpr Letters letters[] = {
    {0x0041, 0x005A, 1, 32, true},     {0x00B5, 0x00B5, 1, 775, false},    {0x00C0, 0x00D6, 1, 32, true},
    {0x00D8, 0x00DE, 1, 32, true},     {0x0100, 0x012E, 2, 1, true},       {0x0130, 0x0130, 1, 0, true},
    {0x0132, 0x0136, 2, 1, true},      {0x0139, 0x0147, 2, 1, true},       {0x014A, 0x0176, 2, 1, true},
    {0x0178, 0x0178, 1, -121, true},   {0x0179, 0x017D, 2, 1, true},       {0x017F, 0x017F, 1, -268, false},
    {0x0181, 0x0181, 1, 210, true},    {0x0182, 0x0184, 2, 1, true},       {0x0186, 0x0186, 1, 206, true},
    {0x0187, 0x0187, 1, 1, true},      {0x0189, 0x018A, 1, 205, true},     {0x018B, 0x018B, 1, 1, true},
    {0x018E, 0x018E, 1, 79, true},     {0x018F, 0x018F, 1, 202, true},     {0x0190, 0x0190, 1, 203, true},
    {0x0191, 0x0191, 1, 1, true},      {0x0193, 0x0193, 1, 205, true},     {0x0194, 0x0194, 1, 207, true},
    {0x0196, 0x0196, 1, 211, true},    {0x0197, 0x0197, 1, 209, true},     {0x0198, 0x0198, 1, 1, true},
    {0x019C, 0x019C, 1, 211, true},    {0x019D, 0x019D, 1, 213, true},     {0x019F, 0x019F, 1, 214, true},
    {0x01A0, 0x01A4, 2, 1, true},      {0x01A6, 0x01A6, 1, 218, true},     {0x01A7, 0x01A7, 1, 1, true},
    {0x01A9, 0x01A9, 1, 218, true},    {0x01AC, 0x01AC, 1, 1, true},       {0x01AE, 0x01AE, 1, 218, true},
    {0x01AF, 0x01AF, 1, 1, true},      {0x01B1, 0x01B2, 1, 217, true},     {0x01B3, 0x01B5, 2, 1, true},
    {0x01B7, 0x01B7, 1, 219, true},    {0x01B8, 0x01B8, 1, 1, true},       {0x01BC, 0x01BC, 1, 1, true},
    {0x01C4, 0x01C4, 1, 2, true},      {0x01C5, 0x01C5, 1, 1, false},      {0x01C7, 0x01C7, 1, 2, true},
    {0x01C8, 0x01C8, 1, 1, false},     {0x01CA, 0x01CA, 1, 2, true},       {0x01CB, 0x01CB, 1, 1, false},
    {0x01CD, 0x01DB, 2, 1, true},      {0x01DE, 0x01EE, 2, 1, true},       {0x01F1, 0x01F1, 1, 2, true},
    {0x01F2, 0x01F2, 1, 1, false},     {0x01F4, 0x01F4, 1, 1, true},       {0x01F6, 0x01F6, 1, -97, true},
    {0x01F7, 0x01F7, 1, -56, true},    {0x01F8, 0x021E, 2, 1, true},       {0x0220, 0x0220, 1, -130, true},
    {0x0222, 0x0232, 2, 1, true},      {0x023A, 0x023A, 1, 10795, true},   {0x023B, 0x023B, 1, 1, true},
    {0x023D, 0x023D, 1, -163, true},   {0x023E, 0x023E, 1, 10792, true},   {0x0241, 0x0241, 1, 1, true},
    {0x0243, 0x0243, 1, -195, true},   {0x0244, 0x0244, 1, 69, true},      {0x0245, 0x0245, 1, 71, true},
    {0x0246, 0x024E, 2, 1, true},      {0x0345, 0x0345, 1, 116, false},    {0x0370, 0x0372, 2, 1, true},
    {0x0376, 0x0376, 1, 1, true},      {0x037F, 0x037F, 1, 116, true},     {0x0386, 0x0386, 1, 38, true},
    {0x0388, 0x038A, 1, 37, true},     {0x038C, 0x038C, 1, 64, true},      {0x038E, 0x038F, 1, 63, true},
    {0x0391, 0x03A1, 1, 32, true},     {0x03A3, 0x03AB, 1, 32, true},      {0x03C2, 0x03C2, 1, 1, false},
    {0x03CF, 0x03CF, 1, 8, true},      {0x03D0, 0x03D0, 1, -30, false},    {0x03D1, 0x03D1, 1, -25, false},
    {0x03D2, 0x03D4, 1, 0, true},      {0x03D5, 0x03D5, 1, -15, false},    {0x03D6, 0x03D6, 1, -22, false},
    {0x03D8, 0x03EE, 2, 1, true},      {0x03F0, 0x03F0, 1, -54, false},    {0x03F1, 0x03F1, 1, -48, false},
    {0x03F4, 0x03F4, 1, -60, true},    {0x03F5, 0x03F5, 1, -64, false},    {0x03F7, 0x03F7, 1, 1, true},
    {0x03F9, 0x03F9, 1, -7, true},     {0x03FA, 0x03FA, 1, 1, true},       {0x03FD, 0x03FF, 1, -130, true},
    {0x0400, 0x040F, 1, 80, true},     {0x0410, 0x042F, 1, 32, true},      {0x0460, 0x0480, 2, 1, true},
    {0x048A, 0x04BE, 2, 1, true},      {0x04C0, 0x04C0, 1, 15, true},      {0x04C1, 0x04CD, 2, 1, true},
    {0x04D0, 0x052E, 2, 1, true},      {0x0531, 0x0556, 1, 48, true},      {0x10A0, 0x10C5, 1, 7264, true},
    {0x10C7, 0x10C7, 1, 7264, true},   {0x10CD, 0x10CD, 1, 7264, true},    {0x13A0, 0x13F5, 1, 0, true},
    {0x13F8, 0x13FD, 1, -8, false},    {0x1C80, 0x1C80, 1, -6222, false},  {0x1C81, 0x1C81, 1, -6221, false},
    {0x1C82, 0x1C82, 1, -6212, false}, {0x1C83, 0x1C84, 1, -6210, false},  {0x1C85, 0x1C85, 1, -6211, false},
    {0x1C86, 0x1C86, 1, -6204, false}, {0x1C87, 0x1C87, 1, -6180, false},  {0x1C88, 0x1C88, 1, 35267, false},
    {0x1C90, 0x1CBA, 1, -3008, true},  {0x1CBD, 0x1CBF, 1, -3008, true},   {0x1E00, 0x1E94, 2, 1, true},
    {0x1E9B, 0x1E9B, 1, -58, false},   {0x1E9E, 0x1E9E, 1, -7615, true},   {0x1EA0, 0x1EFE, 2, 1, true},
    {0x1F08, 0x1F0F, 1, -8, true},     {0x1F18, 0x1F1D, 1, -8, true},      {0x1F28, 0x1F2F, 1, -8, true},
    {0x1F38, 0x1F3F, 1, -8, true},     {0x1F48, 0x1F4D, 1, -8, true},      {0x1F59, 0x1F5F, 2, -8, true},
    {0x1F68, 0x1F6F, 1, -8, true},     {0x1F88, 0x1F8F, 1, -8, false},     {0x1F98, 0x1F9F, 1, -8, false},
    {0x1FA8, 0x1FAF, 1, -8, false},    {0x1FB8, 0x1FB9, 1, -8, true},      {0x1FBA, 0x1FBB, 1, -74, true},
    {0x1FBC, 0x1FBC, 1, -9, false},    {0x1FBE, 0x1FBE, 1, -7173, false},  {0x1FC8, 0x1FCB, 1, -86, true},
    {0x1FCC, 0x1FCC, 1, -9, false},    {0x1FD8, 0x1FD9, 1, -8, true},      {0x1FDA, 0x1FDB, 1, -100, true},
    {0x1FE8, 0x1FE9, 1, -8, true},     {0x1FEA, 0x1FEB, 1, -112, true},    {0x1FEC, 0x1FEC, 1, -7, true},
    {0x1FF8, 0x1FF9, 1, -128, true},   {0x1FFA, 0x1FFB, 1, -126, true},    {0x1FFC, 0x1FFC, 1, -9, false},
    {0x2102, 0x2102, 1, 0, true},      {0x2107, 0x2107, 1, 0, true},       {0x210B, 0x210D, 1, 0, true},
    {0x2110, 0x2112, 1, 0, true},      {0x2115, 0x2115, 1, 0, true},       {0x2119, 0x211D, 1, 0, true},
    {0x2124, 0x2124, 1, 0, true},      {0x2126, 0x2126, 1, -7517, true},   {0x2128, 0x2128, 1, 0, true},
    {0x212A, 0x212A, 1, -8383, true},  {0x212B, 0x212B, 1, -8262, true},   {0x212C, 0x212D, 1, 0, true},
    {0x2130, 0x2131, 1, 0, true},      {0x2132, 0x2132, 1, 28, true},      {0x2133, 0x2133, 1, 0, true},
    {0x213E, 0x213F, 1, 0, true},      {0x2145, 0x2145, 1, 0, true},       {0x2160, 0x216F, 1, 16, false},
    {0x2183, 0x2183, 1, 1, true},      {0x24B6, 0x24CF, 1, 26, false},     {0x2C00, 0x2C2F, 1, 48, true},
    {0x2C60, 0x2C60, 1, 1, true},      {0x2C62, 0x2C62, 1, -10743, true},  {0x2C63, 0x2C63, 1, -3814, true},
    {0x2C64, 0x2C64, 1, -10727, true}, {0x2C67, 0x2C6B, 2, 1, true},       {0x2C6D, 0x2C6D, 1, -10780, true},
    {0x2C6E, 0x2C6E, 1, -10749, true}, {0x2C6F, 0x2C6F, 1, -10783, true},  {0x2C70, 0x2C70, 1, -10782, true},
    {0x2C72, 0x2C72, 1, 1, true},      {0x2C75, 0x2C75, 1, 1, true},       {0x2C7E, 0x2C7F, 1, -10815, true},
    {0x2C80, 0x2CE2, 2, 1, true},      {0x2CEB, 0x2CED, 2, 1, true},       {0x2CF2, 0x2CF2, 1, 1, true},
    {0xA640, 0xA66C, 2, 1, true},      {0xA680, 0xA69A, 2, 1, true},       {0xA722, 0xA72E, 2, 1, true},
    {0xA732, 0xA76E, 2, 1, true},      {0xA779, 0xA77B, 2, 1, true},       {0xA77D, 0xA77D, 1, -35332, true},
    {0xA77E, 0xA786, 2, 1, true},      {0xA78B, 0xA78B, 1, 1, true},       {0xA78D, 0xA78D, 1, -42280, true},
    {0xA790, 0xA792, 2, 1, true},      {0xA796, 0xA7A8, 2, 1, true},       {0xA7AA, 0xA7AA, 1, -42308, true},
    {0xA7AB, 0xA7AB, 1, -42319, true}, {0xA7AC, 0xA7AC, 1, -42315, true},  {0xA7AD, 0xA7AD, 1, -42305, true},
    {0xA7AE, 0xA7AE, 1, -42308, true}, {0xA7B0, 0xA7B0, 1, -42258, true},  {0xA7B1, 0xA7B1, 1, -42282, true},
    {0xA7B2, 0xA7B2, 1, -42261, true}, {0xA7B3, 0xA7B3, 1, 928, true},     {0xA7B4, 0xA7C2, 2, 1, true},
    {0xA7C4, 0xA7C4, 1, -48, true},    {0xA7C5, 0xA7C5, 1, -42307, true},  {0xA7C6, 0xA7C6, 1, -35384, true},
    {0xA7C7, 0xA7C9, 2, 1, true},      {0xA7D0, 0xA7D0, 1, 1, true},       {0xA7D6, 0xA7D8, 2, 1, true},
    {0xA7F5, 0xA7F5, 1, 1, true},      {0xAB70, 0xABBF, 1, -38864, false}, {0xFF21, 0xFF3A, 1, 32, true},
};

// Answers the row that a unit belongs to, or null when it has none, as with digits and ordinary
// small letters. The row is part of the constant table, so nobody has to free it.
const Letters* find(char16_t unit) {
  // Gives the first row that does not end before the unit. As the rows are sorted and apart, no
  // other row can hold it. For 0x0101 this is the row from 0x0100 to 0x012E, and for 0x005B it is
  // the one at 0x00B5.
  const Letters* row = std::lower_bound(std::begin(letters), std::end(letters), unit,
                                        [](const Letters& l, char16_t u) { return l.last < u; });
  // The three tests build on each other. The end must be ruled out before the row is read. The
  // comparison with `first` must come before the remainder, because with a step of 1 each
  // difference, even a negative one, leaves 0: 0x005B would pass as part of the row at 0x00B5. The
  // remainder then drops the letters between the steps, such as 0x0101.
  const bool there = row != std::end(letters) && unit >= row->first && (unit - row->first) % row->step == 0;
  return there ? row : nullptr;
}

}  // namespace

// One unit always gives one unit, which lets callers use places in the changed text for the
// original one. Surrogates have no row, so characters above 0xFFFF pass unchanged and their case
// still counts.
char16_t smallLetter(char16_t unit) {
  // A short way for ASCII that spares the search. It agrees with the table, whose only row below
  // 0x80 is the one from 0x0041 to 0x005A with distance 32.
  if (unit < 0x80) return unit >= 'A' && unit <= 'Z' ? unit + 32 : unit;
  const Letters* row = find(unit);
  // The sum is made as an int and only then cut to 16 bits: 0x1C88 plus 35267 is 0xA64B. A unit
  // without a row is answered as it came.
  return row ? static_cast<char16_t>(unit + row->distance) : unit;
}

// Having a row is not enough, because the table also holds letters that merely change when case
// does not count. 0x01C5 and the Roman numerals from 0x2160 have rows and are still not capitals.
// A unit without a row, such as "a", is none either.
bool MRCharacterIsUppercase(UniChar unit) {
  const Letters* row = find(unit);
  return row && row->capitals;
}
