// Chinese and Japanese write many of the same characters in different forms.
#pragma once

#include <string_view>

// Those that Chinese and Japanese have in common, with their punctuation.
constexpr bool isHan(char32_t c) {
  return (c >= 0x2E80 && c < 0x3040) || (c >= 0x3400 && c < 0xA000) || (c >= 0xF900 && c < 0xFB00) ||
         (c >= 0xFF00 && c < 0xFF61) || (c >= 0x20000 && c < 0x40000);
}

// The language whose forms a text wants, as fontconfig names it. NULL: the text does not show it.
const char* hanLanguageOf(std::u16string_view text);
