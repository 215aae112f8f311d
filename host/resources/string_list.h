// 'STR#' resources: the number of strings in 16 bits, then the strings, each behind its length byte.
#pragma once

#include <string_view>

#include "host/types.h"

// Copies a string, counted from 1. False, and an empty text, when the list does not hold it whole.
bool copyStringOfList(std::string_view list, std::int32_t index, Str255 text);
