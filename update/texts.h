// Small things about the texts of the update service.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/pascal_text.h"

// ASCII only, whatever the language.
bool equalsIgnoringCase(std::string_view a, std::string_view b);
std::size_t findIgnoringCase(std::string_view text, std::string_view pattern, std::size_t from = 0);

// As many digits as the width says, in lower case.
std::string hexadecimal(std::uint32_t value);
std::string hexadecimal(const void* bytes, std::size_t count);
// -1: no digit.
int valueOfDigit(char digit);
// 0 when a character is no digit.
std::uint32_t numberFromHexadecimal(std::string_view digits);

// "%" and two digits become a byte.
std::string percentDecoded(std::string_view text);
// Everything but letters, digits, "/", "-" and "_" becomes "%" and two digits.
std::string percentEncoded(std::string_view text);

// What vendors write, for a dialog: they write UTF-8 and end lines in any way, and in dialogs a carriage return
// ends them.
std::u16string textForDialog(std::string_view text);
std::u16string unitsOf(std::string_view text, TextEncoding encoding);  // empty if it has no such text
Owned<MRStringRef> stringOf(std::u16string_view text);
[[nodiscard]] OSErr makeTextHandle(std::string_view text, Handle* handle);

// A resource of the library's own as text; empty when there is none.
std::string libraryText(OSType type, std::int16_t id);
