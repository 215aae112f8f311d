// For texts whose lines are drawn one by one.
#pragma once

#include "host/types.h"

// Whether a paragraph runs to the left, as Hebrew and Arabic do: its first letter tells.
bool UnicodeTextRunsToLeft(const UniChar* text, std::int32_t count);

// Beside the faces of a port's text: each line belongs to such a paragraph, whatever it begins with itself.
inline constexpr std::uint8_t runsToLeftFace = 0x80;
