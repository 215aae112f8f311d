// What effects say of themselves: a tree of atoms whose values are written as text.
//
//   number of atoms (4 bytes), and for each: type, identifier, number of children, number of values (4 bytes
//   each), then its children or its values, never both
//   a value: its type (4 bytes) and, length byte first, its text; behind 'lstr' a length of 4 bytes and bytes
//
// All numbers are big-endian.
#pragma once

#include <string_view>

#include "ui/effects/effects_list.h"

// Fills in what the description has. paramErr for a damaged one.
[[nodiscard]] OSErr readEffectDescription(std::string_view bytes, EffectCacheEntry* entry);
