// Texts in UTF-16, as fields, controls and menus keep them. Calls that pass bytes mean Halden Roman.
#pragma once

#include <string>
#include <string_view>

#include "host/mirel/object.h"

char16_t unitOf(char roman);
std::u16string unitsOf(std::string_view roman);
std::u16string unitsOf(MRStringRef text);  // empty without one
// With question marks for what Halden Roman lacks.
char romanOf(char16_t character);
std::string romanOf(std::u16string_view text);
