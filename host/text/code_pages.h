// Encodings with one or two bytes for a character, as tables.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "host/types.h"

struct CodePage {
  static constexpr char16_t none = 0xFFFF;  // no character
  static constexpr char16_t lead = 0xFFFE;  // the first byte of two

  std::array<char16_t, 256> singles;
  std::vector<char16_t> pairs;        // by first and second byte; empty when there are none
  std::vector<std::uint16_t> byUnit;  // one byte, or two with the first one high; 0: not there
  char16_t pair(std::uint8_t first, std::uint8_t second) const { return pairs[first << 8 | second]; }
};

// NULL: no such encoding on this machine.
const CodePage* findCodePage(TextEncoding encoding);
