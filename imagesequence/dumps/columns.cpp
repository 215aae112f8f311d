/*
 * Builds one line of text in a static buffer and writes it out when PutLine ends it. Numbers are
 * first formatted into a small local text and then set flush right; other texts go in from the
 * left and are padded. Both ways end in PutChar, the one place that appends and checks for room.
 * The buffer has no lock, so callers on several threads have to take turns.
 */
#include "imagesequence/dumps/columns.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

struct Line {
  char text[256];
  int length;
};
Line line{};

// One byte stays free for the zero that PutLine sets, so a line holds 255 characters.
constexpr int mostCharacters = sizeof line.text - 1;
constexpr char unprintable = '.', ellipsis = '\xC9', returnMark = '\xA5';

// Compared as unsigned, since characters from 128 up may be negative as char and would be replaced
// too.
char visible(char c) { return static_cast<unsigned char>(c) < 32 ? unprintable : c; }

// A number whose digits end at the column.
void putRightTo(const char* digits, int column) {
  // For "#42" and column 10 this pads to 7, and the three characters end at 10. A negative or
  // passed position adds no blanks, so column 0 means no alignment.
  PutSpacesTo(column - static_cast<int>(std::strlen(digits)));
  PutCStr(digits);
}

}  // namespace

void PutLine() {
  line.text[line.length] = 0;
  std::fprintf(stderr, "%s\n", line.text);
  line.length = 0;
}

void PutChar(char c) {
  if (line.length < mostCharacters) line.text[line.length++] = c;
}
void PutSpace() { PutChar(' '); }
void PutSpacesTo(int column) {
  while (line.length < std::min(column, mostCharacters)) PutSpace();
}

void PutUHexZTo(std::uintptr_t value, int digits, int column) {
  char text[2 * sizeof value + 1];
  // Two digits for each byte, which together with the zero is what text can hold. The count is a
  // minimum: 0x1F with 4 digits gives 001F, but a longer value is not shortened.
  constexpr int most = 2 * sizeof value;
  std::snprintf(text, sizeof text, "%0*llX", std::min(digits, most), static_cast<unsigned long long>(value));
  putRightTo(text, column);
}
void PutUHexZ(std::uintptr_t value, int digits) { PutUHexZTo(value, digits, 0); }
void PutUHexWord(std::uint16_t value) { PutUHexZ(value, 4); }

void PutUDecTo(std::uint32_t value, int column) {
  char text[16];
  std::snprintf(text, sizeof text, "#%lu", static_cast<unsigned long>(value));
  putRightTo(text, column);
}
void PutUDec(std::uint32_t value) { PutUDecTo(value, 0); }
void PutNegativeDecTo(std::uint32_t magnitude, int column) {
  char text[16];
  std::snprintf(text, sizeof text, "#-%lu", static_cast<unsigned long>(magnitude));
  putRightTo(text, column);
}
void PutDecTo(std::int32_t value, int column) {
  const auto bits = static_cast<std::uint32_t>(value);
  // Negated as unsigned: for -2147483648 the magnitude 2147483648 would not fit the signed type.
  value < 0 ? PutNegativeDecTo(0 - bits, column) : PutUDecTo(bits, column);
}
void PutDec(std::int32_t value) { PutDecTo(value, 0); }

void PutOSType(OSType code) {
  for (int shift = 24; shift >= 0; shift -= 8) PutChar(visible(static_cast<char>(code >> shift)));
}
void PutBytesTo(const char* bytes, int count, int column) {
  for (int i = 0; i < count; ++i) PutChar(bytes[i]);
  PutSpacesTo(column);
}
void PutCStrTo(const char* text, int column) {
  PutBytesTo(text, static_cast<int>(std::strlen(text)), column);
}
void PutCStr(const char* text) { PutCStrTo(text, 0); }
void PutPStrTo(ConstStr255Param text, int column) {
  PutBytesTo(reinterpret_cast<const char*>(text) + 1, text[0], column);
}
void PutPStr(ConstStr255Param text) { PutPStrTo(text, 0); }

void PutBytesTruncTo(const char* bytes, int count, int column) {
  // From position 4 to column 10 there is room for 6 characters. A text of 6 goes in whole; of one
  // with 8, the first 5 and the ellipsis do.
  const int room = std::min(column, mostCharacters) - line.length;
  if (room <= 0) return;
  if (count <= room) return PutBytesTo(bytes, count, column);
  PutBytesTo(bytes, room - 1, 0);
  PutChar(ellipsis);
}
void PutCStrTruncTo(const char* text, int column) {
  PutBytesTruncTo(text, static_cast<int>(std::strlen(text)), column);
}
void PutPStrTruncTo(ConstStr255Param text, int column) {
  // The length byte of a Pascal string is at most 255, so the copy fits.
  char shown[255];
  std::replace_copy(text + 1, text + 1 + text[0], shown, '\r', returnMark);
  PutBytesTruncTo(shown, text[0], column);
}

void PutMemoryLine(const void* address) {
  const auto* bytes = static_cast<const std::uint8_t*>(address);
  PutUHexZ(reinterpret_cast<std::uintptr_t>(address), 8);
  PutCStr("  ");
  for (int i = 0; i < 16; i += 2) {
    // Put together from single bytes, so that the digits stand in the order of memory on any
    // processor. 16 bytes must be readable at the address.
    PutUHexWord(static_cast<std::uint16_t>(bytes[i] << 8 | bytes[i + 1]));
    PutCStr(i % 8 == 6 ? "  " : " ");
  }
  for (int i = 0; i < 16; ++i) PutChar(visible(static_cast<char>(bytes[i])));
  PutLine();
}
