// Common keys: codes for what the storage formats say each in its own way.
#pragma once

#include <algorithm>
#include <span>
#include <string_view>

#include "host/types.h"

struct CommonKey {
  OSType code;
  std::string_view metaData;  // empty, or 0 in the other columns, for what a storage format cannot say
  OSType tunara, userData;
  std::string_view otherWord = {};  // the plain word that other programs use, if not as the name ends
};
extern const std::span<const CommonKey> gCommonKeys;

// The row that has a value in a column, or an empty one.
template <typename Value>
CommonKey findCommonKey(Value CommonKey::*column, std::type_identity_t<Value> value) {
  const auto row = std::ranges::find(gCommonKeys, value, column);
  return value == Value{} || row == gCommonKeys.end() ? CommonKey{} : *row;
}

// What other programs call it in a table of keys.
std::string_view plainWordOf(const CommonKey& key);

// What the name of an item says. Other programs write plain words, without a domain. 0 for what is no common
// key.
OSType commonKeyNamed(std::string_view name);
