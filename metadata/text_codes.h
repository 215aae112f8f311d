// The language code of a text in user data also says how its bytes are read: a classic code, or none, means
// the classic encoding of the language; a packed one means Unicode, which is UTF-8 unless it begins with a
// mark.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "host/text.h"

inline constexpr std::int16_t undeterminedLanguage = 21956;  // the packed code of "und"

bool isClassicCode(std::int16_t language);
// The packed code of the same language.
std::int16_t packedCodeOf(std::int16_t language);

// How the client's bytes for a metadata item of this data type, or what is stored, are read.
TextEncoding encodingUnder(std::int16_t language, std::uint32_t dataType);
TextEncoding encodingUnder(std::int16_t language, std::string_view stored);

// Whether the bytes mean something in an encoding, as far as this machine knows it.
bool isTextIn(std::string_view text, TextEncoding encoding);

// The text as it is stored under a code. Nothing when that encoding lacks one of its characters.
std::optional<std::string> textUnder(std::int16_t language, std::string_view text, TextEncoding encoding);
