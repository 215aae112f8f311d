// Names of items in their three forms: the bytes that Linux has, UTF-16, and Halden Roman in an FSSpec.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "host/files.h"

// The name that an item has in UTF-16 or in an FSSpec. One that has no such form, because it is too
// long or has other characters, is cut and gets the number of the item's path, as in "Holida#1f3.mov".
void unicodeName(std::string_view name, const std::string& path, HFSUniStr255* out);
void romanName(std::string_view name, const std::string& path, Str63 out);

// The number in such a cut name; 0 when it is no cut name.
std::int32_t numberInName(std::string_view name);

// The Linux name for a UTF-16 or Halden Roman name. bdNamErr for one that no item can have: empty, "." or
// "..", or with a ":" or a zero in it. errNameTooLong for one beyond 255 bytes.
[[nodiscard]] OSErr linuxName(std::size_t length, const UniChar* name, std::string* out);
[[nodiscard]] OSErr linuxName(std::string_view roman, std::string* out);
