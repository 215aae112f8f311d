/*
 * Converts between Halden Roman and UTF-16. Single characters and Roman bytes go through the
 * tables of the code page, while whole texts in UTF-16 go through an MRString, which puts "?" for
 * what Roman lacks.
 */
#include "host/text/units.h"

#include <new>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"
#include "host/text/code_pages.h"

static const CodePage& romanPage() {
  static const CodePage& page = *findCodePage(encodingRoman);
  return page;
}

// The cast keeps bytes from 0x80 up from becoming negative indexes.
char16_t unitOf(char roman) { return romanPage().singles[static_cast<unsigned char>(roman)]; }

std::u16string unitsOf(std::string_view roman) {
  std::u16string units;
  units.reserve(roman.size());
  for (const char byte : roman) units += unitOf(byte);
  return units;
}

std::u16string unitsOf(MRStringRef text) {
  std::u16string units(static_cast<std::size_t>(text ? MRStringGetLength(text) : 0), u'\0');
  if (text) MRStringGetCharacters(text, {0, static_cast<MRIndex>(units.size())}, units.data());
  return units;
}

char romanOf(char16_t character) {
  const auto byte = static_cast<char>(romanPage().byUnit[character]);
  // The table gives 0 for a character that Roman lacks; reading the byte back tells this from a
  // real U+0000.
  return unitOf(byte) == character ? byte : '?';
}

std::string romanOf(std::u16string_view text) {
  const auto length = static_cast<MRIndex>(text.size());
  const Owned<MRStringRef> string(MRStringCreateWithCharacters(nullptr, text.data(), length));
  if (!string) throw std::bad_alloc();
  std::string roman(text.size(), '\0');
  MRIndex used = 0;
  MRStringGetBytes(string, {0, length}, encodingRoman, '?', false, roman.data(), length, &used);
  roman.resize(static_cast<std::size_t>(used));
  return roman;
}
