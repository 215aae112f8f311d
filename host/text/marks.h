// Which units of UTF-16 belong to the letter before them.
#pragma once

#include <cstddef>
#include <string_view>

// Accents, vowel signs and the like; second halves of characters; what follows a joiner in an emoji.
bool belongsToLetterBefore(std::u16string_view text, std::size_t place);
